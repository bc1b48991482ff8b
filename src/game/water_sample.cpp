#include "environment/ocean/scene_ocean.h"
#include "game/game_logic.h"
#include "scene/scene.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/body/hull/vehicle_hull.h"

c_water_sample c_game_logic::sample_water_at(const mm_vec3d& point) const
{
    c_water_sample water;
    const float sea_level = scene.ocean->get_surface_height(point);
    water.in_vehicle_water =
        std::any_of(scene.local_vehicles->hulls.begin(), scene.local_vehicles->hulls.end(),
                    [&](const c_vehicle_hull* hull)
                    { return hull->get_water_level_at(point, water.water_level, water.compartment); });
    if (!water.in_vehicle_water)
        water.water_level = sea_level;
    water.underwater = water.water_level > point.y;
    water.below_ocean_surface = sea_level > point.y;
    water.depth = static_cast<float>(sea_level - point.y);
    return water;
}
