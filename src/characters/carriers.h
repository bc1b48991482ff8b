// Finds what carries a character, also through people, cargo and other vehicles.
#pragma once

#include "foundation/math/vector.h"

class c_scene_object_character;
class c_scene_vehicle;
class mm_physics_scene;
struct mm_physics_scene_object;

// Returns whether the object is a part of a vehicle.
bool is_vehicle_part(const mm_physics_scene_object& object);
// Returns whether the object is neither fixed nor a part of a vehicle, such as people and cargo. It moves along with
// what it stands on.
bool is_loose(const mm_physics_scene_object& object);

// Returns whether the vehicle is below a point, with nothing fixed in between. Everything in between must be close to
// what is below it. `bottom` is the height of the vehicle's lowest point.
bool is_above_vehicle(mm_physics_scene& physics, const mm_vec3d& point, double bottom, uint32_t vehicle_id);

// Returns whether the character sits, climbs or stands on the vehicle, holds on to it, jumps on it, or is carried by
// something that stands on it.
bool is_aboard(mm_physics_scene& physics, const c_scene_object_character& character, const c_scene_vehicle& vehicle);
