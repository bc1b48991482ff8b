// The operations that attach animals and creatures to characters, objects and vehicles.
//
// Each changes the live links of both sides and the records' attach_state together. Undoing a link that doesn't exist
// does nothing. None of them sends events or calls scripts.
#pragma once

#include "world_objects/pseudo_objects/detach.h"

class c_pseudo_object;
class c_scene;
class c_scene_object_animal;
class c_scene_object_character;
class c_scene_object_creature;
class c_scene_object_movable;
class c_scene_vehicle;
class c_scene_vehicle_component_seat;
class mm_physics_scene;

// ---- Sea animals. Taking hold of something first releases what the animal held ----

void animal_carry_character(c_scene& scene, c_scene_object_animal& animal, c_scene_object_character& character);
// Holds the vehicle's heaviest body at its present place relative to the animal.
void animal_drag_vehicle(mm_physics_scene& physics, c_scene_object_animal& animal, uint32_t vehicle_id,
                         c_scene_vehicle& vehicle);
void release_from_carrying_animal(mm_physics_scene& physics, c_scene_object_animal& animal); // a character or a vehicle

// ---- What a creature holds in its mouth ----

void creature_carry_character(c_scene& scene, c_scene_object_creature& creature, c_scene_object_character& character);
void release_from_carrying_creature(mm_physics_scene& physics, c_scene_object_creature& creature);
// Returns false if the creature holds something already or the object is held.
bool creature_pickup_movable(mm_physics_scene& physics, c_scene_object_creature& creature,
                             c_scene_object_movable& movable);
void creature_drop_movable(mm_physics_scene& physics, c_scene_object_creature& creature);

// ---- What holds a creature ----

// Returns false if the seat is taken or doesn't fit the creature.
bool attach_creature_to_seat(mm_physics_scene& physics, c_scene_object_creature& creature,
                             c_scene_vehicle_component_seat& seat);
void detach_creature_from_seat(mm_physics_scene& physics, c_scene_object_creature& creature);
// Returns false if the carrier isn't free or the creature is carried already. drop_carried_object undoes it.
bool pickup_creature(mm_physics_scene& physics, c_scene_object_character& carrier, c_scene_object_creature& creature);
// The creature's side of drop_carried_object.
void put_down_creature(mm_physics_scene& physics, c_scene_object_creature& creature, const mm_vec3d& position);

// ---- Everything ----

// Frees the creature from its seat and its carrier, and releases what it holds.
void detach_creature_from_all(mm_physics_scene& physics, c_scene_object_creature& creature);
// Undoes the live links between the record's animal or creature, if it has one, and a target that is about to be
// destroyed, which may be the record itself. The record's own attach_state is kept.
void detach_wildlife_from(mm_physics_scene& physics, c_pseudo_object& record, const c_detach_target& target);
