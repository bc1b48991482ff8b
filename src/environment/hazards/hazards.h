// Queries for radiation, temperature and oil deposits at a position.
#pragma once

#include "foundation/math/vector.h"

#include <cmath>
#include <cstdint>

class c_scene_emitter_registry;
class c_scene_ocean;
class c_scene_weather;
struct c_scene_oil_deposit;
struct c_vehicle_compartment;
struct lua_State;

// The level that harms nobody, since a character's dose falls as fast.
inline constexpr float tolerable_radiation = 0.2f;

// Returns the radiation level at a position. Inside a compartment, its own radiation counts and fallout does not. Pass
// null for a position outside any compartment. Stops adding sources above `enough`, which is faster.
float get_radiation_level(const mm_vec3d& position, const c_scene_emitter_registry& registry,
                          const c_vehicle_compartment* compartment, float compartment_radiation,
                          float enough = INFINITY);
// Returns the vehicle with the source that adds most to that level, or 0 if none does.
uint32_t find_radiating_vehicle(const mm_vec3d& position, const c_scene_emitter_registry& registry,
                                const c_vehicle_compartment* compartment);
void add_fallout(const mm_vec3d& position, c_scene_emitter_registry& registry, float amount);

void add_oil_deposit(const mm_vec3d& position, c_scene_emitter_registry& registry, float oil, float radius);
// Returns the richest deposit that contains the position, or null. Removes the empty deposits that it finds.
c_scene_oil_deposit* find_oil_deposit(const mm_vec3d& position, c_scene_emitter_registry& registry);
// Returns the richest deposit under a point on the ground, which a well there reaches, or null.
c_scene_oil_deposit* find_oil_below(const mm_vec3d& floor, c_scene_emitter_registry& registry);
// Pushes a Lua table of all deposits and returns its stack index.
int push_oil_deposits(lua_State* lua, const c_scene_emitter_registry& registry);

// Return degrees Celsius. The ambient temperature is that of air and water; the local one adds fires and heaters.
float get_ambient_temperature(const mm_vec3d& position, const c_scene_ocean& ocean, const c_scene_weather& weather,
                              bool sheltered);
float get_local_temperature(const mm_vec3d& position, const c_scene_emitter_registry& registry,
                            const c_scene_ocean& ocean, const c_scene_weather& weather, bool sheltered);
