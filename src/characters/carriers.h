// Finds what carries a character, also through people, cargo and other vehicles.
#pragma once

class c_scene_object_character;
class c_scene_vehicle;
class mm_physics_scene;
struct mm_physics_scene_object;

// Returns whether the object is a part of a vehicle.
bool is_vehicle_part(const mm_physics_scene_object& object);
// Returns whether the object is neither fixed nor a part of a vehicle, such as people and cargo. It moves along with
// what it stands on.
bool is_loose(const mm_physics_scene_object& object);

// Returns whether the character sits, climbs or stands on the vehicle, holds on to it, jumps on it, or is carried by
// something that stands on it.
bool is_aboard(mm_physics_scene& physics, const c_scene_object_character& character, const c_scene_vehicle& vehicle);
