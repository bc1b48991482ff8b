#include "environment/ocean/scene_ocean.h"
#include "environment/ocean/water_query.h"
#include "game/game_logic.h"
#include "scene/scene.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/body/hull/vehicle_hull.h"

c_water_sample c_game_logic::sample_water_at(const mm_vec3d& point) const
{
    c_water_sample water;
    const float sea_level = scene.ocean->get_surface_height(point);
    c_water_at_point compartment;
    water.in_vehicle_water = find_compartment_water(point, scene.local_vehicles->hulls, compartment);
    water.compartment = compartment.compartment;
    water.water_level = water.in_vehicle_water ? compartment.level : sea_level;
    water.underwater = water.water_level > point.y;
    water.below_ocean_surface = sea_level > point.y;
    water.depth = static_cast<float>(sea_level - point.y);
    return water;
}
