// Queries over the loaded vehicles, on the server and on clients.
#pragma once

#include <vector>

#include "foundation/math/geometry.h"

class c_vehicle_local_container;
struct c_vehicle_local_container_entry;

// Returns the box with its origin in its middle, as oriented_box_overlap needs it.
mm_oriented_box get_centered_box(const mm_mat4d& transform, const mm_aabb& bounds);

// Returns the vehicles that are ready and overlap the area, in loading order.
std::vector<c_vehicle_local_container_entry*> find_vehicles_in(const c_vehicle_local_container& container,
                                                               const mm_oriented_box& area);
