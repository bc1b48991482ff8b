#include "vehicle/components/machinery/tool.h"

#include "platform/role.h"
#include "vehicle/components/machinery/machinery_registry.h"
#include "vehicle/framework/component_tick.h"
#include "vehicle/framework/definition/component_definition.h"

void c_scene_vehicle_component_tool::on_vehicle_built(const c_vehicle_build_services& services, bool)
{
    tool_ray = std::make_shared<c_vehicle_tool_ray>();
    tool_ray->tool = get_address();
    tool_ray->mode = get_settings().tool_type;
    if (g_is_server)
        services.machinery.tool_rays.push_back(tool_ray);
}

void c_scene_vehicle_component_tool::update(const c_component_tick& context)
{
    constexpr float power_draw = 0.00005f;
    const mm_vec3d position = get_world_position();
    tool_ray->ray = {position, position + vec3d_init_from_vec3(get_world_up() * c_vehicle_tool_ray::reach)};
    tool_ray->owner_key = context.owner_key;
    tool_ray->pressed = read_bool(0) && draw_working_power(power_draw) > 0;
}
