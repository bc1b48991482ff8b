#include "environment/ocean/water_query.h"

#include "environment/ocean/scene_ocean.h"
#include "vehicle/body/hull/vehicle_hull.h"

bool find_compartment_water(const mm_vec3d& point, const mm_ring_queue<const c_vehicle_hull*>& hulls,
                            c_water_at_point& water)
{
    for (const c_vehicle_hull* const hull : hulls)
    {
        if (!hull->get_water_level_at(point, water.level, water.compartment))
            continue;
        water.velocity = hull->get_velocity_at(point);
        water.hull = hull;
        return true;
    }
    return false;
}

c_water_at_point get_water_at(const mm_vec3d& point, const c_scene_ocean& ocean,
                              const mm_ring_queue<const c_vehicle_hull*>& hulls)
{
    c_water_at_point water;
    if (!find_compartment_water(point, hulls, water))
        water.level = ocean.get_surface_height_and_velocity(point, water.velocity);
    return water;
}
