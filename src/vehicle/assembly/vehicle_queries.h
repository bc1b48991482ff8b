// Queries over the loaded vehicles, on the server and on clients.
#pragma once

#include <vector>

class c_vehicle_local_container;
struct c_vehicle_local_container_entry;
struct mm_oriented_box;

// Returns the vehicles that are ready and overlap the area, in loading order.
std::vector<c_vehicle_local_container_entry*> find_vehicles_in(const c_vehicle_local_container& container,
                                                               const mm_oriented_box& area);
