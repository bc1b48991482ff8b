#include "vehicle/components/crew/monitor.h"

#include "foundation/io/archive.h"
#include "foundation/math/values.h"
#include "platform/role.h"
#include "render/base/resources/resource_target.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/mesh/draw_item_collector.h"

// ---- Geometry ----

mm_vec2i c_scene_vehicle_component_monitor::get_face_voxels() const
{
    const mm_vec3i extent = definition->voxel_max - definition->voxel_min;
    return {extent.x + 1, extent.z + 1};
}

mm_vec3 c_scene_vehicle_component_monitor::get_screen_center() const
{
    const bool faces_up = definition->get_mirror_signs().y > 0;
    const float depth = voxel_size / 2 - definition->settings->monitor_inset;
    mm_vec3 center = voxel_to_position(definition->voxel_min + definition->voxel_max) / 2;
    center.y = faces_up ? voxel_to_position(definition->voxel_max).y + depth
                        : voxel_to_position(definition->voxel_min).y - depth;
    return center;
}

mm_vec2 c_scene_vehicle_component_monitor::get_screen_size() const
{
    const mm_vec2i voxels = get_face_voxels();
    const float borders = 2 * definition->settings->monitor_border;
    return {static_cast<float>(voxels.x) * voxel_size - borders, static_cast<float>(voxels.y) * voxel_size - borders};
}

std::optional<mm_vec2> c_scene_vehicle_component_monitor::to_screen(const mm_vec3& point) const
{
    constexpr float max_depth = 0.05f;
    // A mirrored monitor turns its image instead of flipping it.
    const mm_vec3 signs = vec3i_to_vec3(definition->get_mirror_signs());
    const mm_vec3 offset = (point - get_screen_center()) * mm_vec3{signs.y * signs.z, 1, signs.z};
    const mm_vec2 size = get_screen_size();
    if (std::abs(offset.x) <= size.x / 2 && std::abs(offset.z) <= size.y / 2 && std::abs(offset.y) <= max_depth)
        return mm_vec2{0.5f + offset.x / size.x, 0.5f - offset.z / size.y};
    return std::nullopt;
}

// ---- Running ----

void c_scene_vehicle_component_monitor::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_crew_component::serialize(archive, context);
    if (!context.has_flag(context.running))
        return;
    for (uint32_t i = 0; i < std::size(touches); ++i)
    {
        bool is_touched = touches[i].has_value();
        mm_vec2 position = touches[i].value_or(mm_vec2());
        archive.serialize(i == 0 ? "is_touched_0" : "is_touched_1", is_touched);
        archive.serialize(i == 0 ? "touch_0" : "touch_1", position);
        if (!archive.is_writing())
            touches[i] = is_touched ? std::optional(position) : std::nullopt;
    }
    // As with buttons, nobody is left to release a touch that was saved.
    if (!archive.is_writing() && g_is_server)
        end_use();
}

void c_scene_vehicle_component_monitor::on_vehicle_built(const c_vehicle_build_services& services, bool)
{
    quality = services.vehicles.monitor_quality;
    const auto feeds_video = [&](const c_vehicle_logic_node_link& link) { return link.slot_1 == &video_input; };
    error_text = std::ranges::any_of(body->vehicle->logic_node_links, feeds_video) ? "" : "No signal";
}

void c_scene_vehicle_component_monitor::update(const c_component_tick&)
{
    constexpr float consumption = 0.0005f;
    brightness = switch_input.value ? draw_working_power(electric, consumption) : 0;
    for (uint32_t i = 0; i < std::size(touches); ++i)
    {
        const bool is_touched = brightness > 0 && touches[i];
        touch_output.value.set_bool(i, is_touched);
        touch_output.value.channels[2 * i] = is_touched ? touches[i]->x : 0;
        touch_output.value.channels[2 * i + 1] = is_touched ? touches[i]->y : 0;
    }
}

void c_scene_vehicle_component_monitor::use(bool press, const mm_vec3& point, bool release)
{
    if (release)
        return end_use();
    const std::optional<mm_vec2> position = to_screen(point);
    if (!position)
        return;
    const auto distance = [&](uint32_t i) { return touches[i] ? vec2_length_squared(*touches[i] - *position) : 3.0f; };
    const uint32_t nearest = distance(1) < distance(0);
    if (!press && is_use_point(point)) // a third touch has been ignored
        touches[nearest].reset();
    else if (!touches[0] || !touches[1])
        touches[touches[0].has_value()] = position;
}

bool c_scene_vehicle_component_monitor::is_use_point(const mm_vec3& point) const
{
    constexpr float tolerance = 0.01f;
    const std::optional<mm_vec2> position = to_screen(point);
    return position &&
           std::ranges::any_of(touches, [&](const std::optional<mm_vec2>& touch)
                               { return touch && vec2_length_squared(*touch - *position) < tolerance * tolerance; });
}

// ---- Presentation ----

void c_scene_vehicle_component_monitor::set_quality(c_resource_manager_deferred& resources, uint32_t setting)
{
    constexpr int32_t pixels_per_voxel = 32;
    release_resources(resources);
    quality = setting;
    const int32_t factor = setting == 1 ? 1 : setting == 3 ? 4 : 2;
    overlay_size = {get_face_voxels().x * pixels_per_voxel, get_face_voxels().y * pixels_per_voxel};
    video_size = {overlay_size.x * factor, overlay_size.y * factor};
    const auto create = [&](const mm_vec2i& size, c_owned_resource<c_resource_object_target>& target)
    {
        resources.create_target(static_cast<uint32_t>(size.x), static_cast<uint32_t>(size.y), e_target_format::rgba8,
                                e_target_format::none, target.bind(resources));
    };
    create(video_size, video_target);
    create(overlay_size, overlay_target);
}

void c_scene_vehicle_component_monitor::release_resources(c_resource_manager_deferred&)
{
    video_target = {};
    overlay_target = {};
}

auto c_scene_vehicle_component_monitor::list_required_links() const -> std::vector<required_link>
{
    return {{&electric, electric_not_connected}, {&switch_input, "Missing On/Off"}, {&video_input, "Missing Input"}};
}

mm_string c_scene_vehicle_component_monitor::get_tooltip_text(const mm_vec3& point, uint32_t detail) const
{
    return has_error() ? get_name() + "\n<3>" + error_text : c_crew_component::get_tooltip_text(point, detail);
}

void c_scene_vehicle_component_monitor::render(c_mesh_render_list&, const mm_mat4d& world_transform,
                                               const mm_mat4d& previous_transform,
                                               const c_component_render_options& options)
{
    if (!options.collector)
        return;
    const mm_vec3 signs = vec3i_to_vec3(definition->get_mirror_signs());
    mm_mat4d screen = c_moving_part_drawer::place(get_screen_center());
    mat4d_set_rotation(screen, {{{signs.y * signs.z, 0, 0}, {0, 0, signs.z}, {0, -signs.y, 0}}});
    const c_vehicle_logic_data_video& video = video_input.value;
    options.collector->screens.push_back({.transform = world_transform * screen,
                                          .previous_transform = previous_transform * screen,
                                          .size = get_screen_size(),
                                          .video_target = video_target.get(),
                                          .overlay_target = overlay_target.get(),
                                          .video = &video,
                                          .is_on = brightness > 0 && (video.signal > 0 || video.draw_source_count > 0),
                                          .brightness = brightness});
}
