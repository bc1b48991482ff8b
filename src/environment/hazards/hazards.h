// What the world does to whoever is at a place: radiation and temperature; and the oil that lies under it.
#pragma once

#include "foundation/math/vector.h"

class c_scene_emitter_registry;
class c_scene_ocean;
class c_scene_weather;
struct c_env_oil;
struct c_vehicle_compartment;
struct lua_State;

// In a vehicle's compartment what that holds counts, and no fallout. Outside there is none (null).
float get_radiation_level(const mm_vec3d& position, const c_scene_emitter_registry& registry,
                          const c_vehicle_compartment* room, float room_radiation);
void add_fallout(const mm_vec3d& position, c_scene_emitter_registry& registry, float amount);

void add_oil_deposit(const mm_vec3d& position, c_scene_emitter_registry& registry, float oil, float radius);
// The richest deposit below a place, to take from; null when there is none. Empty ones are removed on the way.
c_env_oil* find_oil_deposit(const mm_vec3d& position, c_scene_emitter_registry& registry);
// Pushes a table of all deposits and returns its place on the stack.
int push_oil_deposits(lua_State* lua, const c_scene_emitter_registry& registry);

// Degrees Celsius: of air and water, and with what burns and heats nearby.
float get_ambient_temperature(const mm_vec3d& position, const c_scene_ocean& ocean, const c_scene_weather& weather,
                              bool sheltered);
float get_local_temperature(const mm_vec3d& position, const c_scene_emitter_registry& registry,
                            const c_scene_ocean& ocean, const c_scene_weather& weather, bool sheltered);
