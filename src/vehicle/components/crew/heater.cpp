#include "vehicle/components/crew/heater.h"

#include "environment/hazards/scene_emitter_registry.h"
#include "foundation/io/archive.h"
#include "foundation/math/values.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/framework/component_tick.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/mesh/draw_item_collector.h"

void c_scene_vehicle_component_heater::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_crew_component::serialize(archive, context);
    if (!context.has_flag(context.running))
        return;
    archive.serialize("level", level);
    clamp(level, 0.0f, 1.0f);
}

void c_scene_vehicle_component_heater::update(const c_component_tick& context)
{
    constexpr float consumption = 0.002f, change_per_tick = 0.01f, lowest_level = 0.01f, radius = 10;
    const float target = switch_input.value ? draw_working_power(electric, consumption) : 0;
    level = clamped(target, level - change_per_tick, level + change_per_tick);
    if (level <= lowest_level)
        return heat_source.release();

    if (!heat_source)
        heat_source = context.emitters.add_heat_source();
    mat4d_get_translation(heat_source->transform) = get_world_position();
    heat_source->size.x = radius;
    heat_source->level = level;
}

auto c_scene_vehicle_component_heater::list_required_links() const -> std::vector<required_link>
{
    return {{&electric, electric_not_connected}, {&switch_input, "Missing On/Off"}};
}

void c_scene_vehicle_component_heater::render(c_mesh_render_list& list, const mm_mat4d& world_transform,
                                              const mm_mat4d& previous_transform,
                                              const c_component_render_options& options)
{
    constexpr mm_color8 glow = {0xFF, 0x81, 0x2D, 0xFF};
    c_moving_part_drawer(*this, list, world_transform, previous_transform)
        .add_lit(definition->mesh_0, glow, !is_in_world() ? 1 : level);
}
