#include "vehicle/body/surrounding_water.h"

#include "environment/ocean/scene_ocean.h"
#include "vehicle/body/scene_vehicle_body.h"

float get_surrounding_water_level(const c_scene_vehicle_body& body, const mm_vec3d& point, const c_scene_ocean& ocean)
{
    return body.is_hosted ? body.host_water_level : ocean.get_surface_height(point);
}
