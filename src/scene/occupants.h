// Takes characters and creatures off seats and ladders, and calls the scripts. A ladder counts as a seat without a
// name. For the local player, game/characters/attachments.h also updates the interface.
#pragma once

#include "world_objects/pseudo_objects/detach.h"

#include <cstdint>
#include <functional>

class c_scene;
class c_scene_object_character;
class c_scene_object_creature;
class c_scene_vehicle_component_seat;
class mm_network_api;
class mm_string;
struct mm_vec3;

void call_seat_callbacks(const c_scene& scene, const c_scene_object_character& character, uint32_t vehicle_id,
                         const mm_string& seat_name, bool is_sitting_down);

// These do nothing if there is no seat or ladder to leave. `on_detached` runs before the scripts' callbacks.
void unseat_character(c_scene& scene, c_scene_object_character& character,
                      const std::function<void()>& on_detached = {});
void unseat_creature(c_scene& scene, c_scene_object_creature& creature);
void leave_ladder(c_scene& scene, c_scene_object_character& character, const mm_vec3& exit_velocity);

// Takes everybody off a vehicle that is about to leave the world. If it only unloads, their records keep their places.
void unseat_occupants(c_scene& scene, uint32_t vehicle_id, e_removal removal);

// Unseats the seat's occupant on the clients, where it would otherwise sit down again when the vehicle returns. Here it
// unseats only a creature; the caller unseats a character.
void vacate_seat(c_scene& scene, mm_network_api& network, const c_scene_vehicle_component_seat& seat);
