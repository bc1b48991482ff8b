// Where vehicles are, and where another one has room. Server only.
#pragma once

#include <optional>

#include "foundation/math/matrix.h"

class c_scene;
struct c_vehicle_record;
struct mm_oriented_box;

// Returns whether no vehicle overlaps the box, which is symmetric about its origin. Each body of a loaded vehicle
// counts on its own; of the others, the box around all bodies does.
bool is_clear_of_vehicles(const c_scene& scene, const mm_oriented_box& box);

// Returns `requested`, raised from the ground, if the vehicle has room there between the others. Otherwise returns the
// nearest such place within 100 m, with the same rotation, that can be reached past buildings and trees and is also
// ashore, or also on the water. Nothing is known about the ground of a tile that isn't loaded.
std::optional<mm_mat4d> find_vehicle_room(const c_scene& scene, const c_vehicle_record& vehicle,
                                          const mm_mat4d& requested);
