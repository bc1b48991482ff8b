// The water at a point: that of the vehicle compartment that contains the point, or else the ocean.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/math/vector.h"

class c_scene_ocean;
class c_vehicle_hull;

struct c_water_at_point
{
    float level = 0;                      // far below the floor in a dry compartment
    mm_vec3 velocity;                     // m/s
    const c_vehicle_hull* hull = nullptr; // null in the open
    uint32_t compartment = 0;             // index within the hull
};

// Fills `water` from the first hull with a compartment that contains the point. Returns false if there is none.
bool find_compartment_water(const mm_vec3d& point, const mm_ring_queue<const c_vehicle_hull*>& hulls,
                            c_water_at_point& water);
c_water_at_point get_water_at(const mm_vec3d& point, const c_scene_ocean& ocean,
                              const mm_ring_queue<const c_vehicle_hull*>& hulls);
