#include "vehicle/components/crew/light.h"

#include "foundation/io/archive.h"
#include "foundation/math/values.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "render/base/resources/resource_target.h"
#include "render/base/resources/resource_texture.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/components/crew/indicator.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/mesh/draw_item_collector.h"
#include "vehicle/framework/property_rows.h"

// ---- Light sources ----

void c_light_source_component::update_transforms(const mm_mat4d& body_transform)
{
    const c_vehicle_component_definition& unmirrored = definition->get_variant(0);
    const mm_vec3 forward = mat4d_get_rotation(get_swivel()) * vec3_normalized(vec3i_to_vec3(unmirrored.light_forward));
    mm_mat4d local;
    mat4d_set_rotation_z_to_direction(local, forward * vec3i_to_vec3(definition->get_mirror_signs()));
    mat4d_get_translation(local) = vec3d_init_from_vec3(voxel_to_position(definition->light_position));

    const mm_mat4d current = body_transform * mat4d_init_from_mat4(get_local_transform()) * local;
    previous_transform = std::exchange(has_transform, true) ? transform : current;
    transform = current;
}

mm_color8 c_light_source_component::get_color() const
{
    return definition->settings->indicator_type == indicator_warning_light ? mm_color8{255, 32, 32, 255}
                                                                           : color_additive;
}

void c_light_source_component::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_crew_component::serialize(archive, context);
    if (context.has_flag(context.running))
        archive.serialize("is_on", is_on);
}

void c_light_source_component::update_light()
{
    constexpr float consumption = 0.001f;
    power = switch_input.value ? draw_working_power(electric, consumption) : 0;
    is_on = power > 0.01f;
}

auto c_light_source_component::list_required_links() const -> std::vector<required_link>
{
    return {{&electric, electric_not_connected}, {&switch_input, "Missing On/Off"}};
}

// ---- Lights ----

bool c_scene_vehicle_component_light::is_spot() const
{
    return definition->settings->light_type == 1;
}

void c_scene_vehicle_component_light::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_light_source_component::serialize(archive, context);
    if (context.has_flag(context.design))
        archive.serialize("is_infrared", is_infrared);
}

void c_scene_vehicle_component_light::create_resources(c_resource_manager_deferred& resources)
{
    if (!is_spot())
        return;
    const c_component_settings& settings = *definition->settings;
    spot = std::make_unique<spot_resources>();
    spot->camera.field_of_view = settings.light_fov;
    spot->camera.far_distance = settings.light_range;
    const float radius = std::tan(settings.light_fov / 2) * settings.light_range;
    mat4d_set_scale(spot->cone_transform, radius, radius, settings.light_range);
    if (!settings.light_ies_map.empty())
        resources.create_texture(settings.light_ies_map, spot->ies_texture.bind(resources), e_texture_filter::linear);
}

void c_scene_vehicle_component_light::build_property_panel(c_property_rows& rows)
{
    c_light_source_component::build_property_panel(rows);
    rows.add_checkbox(get_localized_text(e_text::infrared), &is_infrared);
}

void c_scene_vehicle_component_light::render(c_mesh_render_list& list, const mm_mat4d& world_transform,
                                             const mm_mat4d& previous_world_transform,
                                             const c_component_render_options& options)
{
    const mm_mat4d pose =
        c_moving_part_drawer::place(voxel_to_position(definition->get_variant(0).dynamic_body_position)) * get_swivel();
    c_moving_part_drawer(*this, list, world_transform, previous_world_transform)
        .add_lit(definition->mesh_0, get_color(), is_infrared ? 0 : get_intensity(!is_in_world()), pose);
}

mm_mat4d c_scene_vehicle_component_light_dynamic::get_swivel() const
{
    const c_component_settings& settings = *definition->settings;
    const float fraction = inverse_lerp_clamped(rotation_input.value, -1.0f, 1.0f);
    mm_mat4d swivel;
    mat4d_set_rotation_axis_angle(swivel, vec3d_init_from_vec3(vec3_normalized(settings.dynamic_rotation_axes)),
                                  lerp(settings.dynamic_min_rotation, settings.dynamic_max_rotation, fraction));
    return swivel;
}
