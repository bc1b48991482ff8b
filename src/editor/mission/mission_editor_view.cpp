// The addon editor's picture: the scenery, and outlines of the components over it.
#include "editor/mission/mission_editor_state.h"

#include "editor/mission/mission_editor_world.h"
#include "editor/panels/mission/mission_editor_panel.h"
#include "editor/vehicle/view/overlay_drawer.h"
#include "foundation/math/transforms.h"
#include "platform/platform.h"
#include "render/base/ui/ui.h"
#include "render/scene/draw_list_set.h"
#include "render/scene/draw_lists/render_resource_set.h"
#include "render/scene/draw_lists/world_draw_lists.h"
#include "render/scene/renderer.h"
#include "scene/scene.h"
#include "scripting/addons/addon_component_editing.h"

namespace
{
constexpr mm_color8 node_colour = {60, 244, 244, 255}, sea_floor_colour = {209, 186, 87, 255},
                    focus_colour = {255, 0, 255, 128}, border_colour = {255, 255, 255, 230};
constexpr float max_dash_distance = 75;

void add_line(c_overlay_list& overlays, const mm_vec3d& from, const mm_vec3d& to, double width, mm_color8 colour)
{
    const mm_vec3d way = to - from;
    const double length = vec3d_length(way);
    if (length < 0.0001)
        return;
    const mm_vec3 up = vec3_init_from_vec3d(way / length);
    const mm_vec3 side = vec3_normalized(vec3_cross(up, std::abs(up.y) < 0.9f ? mm_vec3{0, 1, 0} : mm_vec3{1, 0, 0}));
    const mm_vec3 front = vec3_cross(side, up);
    mm_mat4d transform;
    transform.columns[0].xyz = vec3d_init_from_vec3(side) * width;
    transform.columns[1].xyz = way;
    transform.columns[2].xyz = vec3d_init_from_vec3(front) * width;
    transform.columns[3].xyz = from;
    overlays.add({.mesh = mesh_unit_line, .transform = transform, .color = colour, .is_double_sided = true});
}

// The dashes move along the line.
void add_dashed_line(c_overlay_list& overlays, const mm_vec3d& eye, const mm_vec3d& from, const mm_vec3d& to,
                     mm_color8 colour, double offset)
{
    constexpr double dash = 1, period = 1.5, width = 0.125;
    const double length = vec3d_length(to - from);
    const mm_vec3d direction = length > 0 ? (to - from) / length : mm_vec3d{0, 0, 1};
    const double first = std::fmod(offset, period) - period;
    // Only those near the camera are drawn.
    const double middle = vec3d_dot(eye - from, direction);
    const double begin = first + std::max(0.0, std::floor((middle - max_dash_distance - first) / period)) * period;
    const double end = std::min(length, middle + max_dash_distance);
    for (double start = begin; start < end; start += period)
    {
        const mm_vec3d a = from + direction * std::max(start, 0.0),
                       b = from + direction * std::min(start + dash, length);
        if (vec3d_length(a - eye) < max_dash_distance)
            add_line(overlays, a, b, width, colour);
    }
}

void add_box(c_overlay_list& overlays, const mm_mat4d& transform, const mm_aabb& box, mm_color8 colour,
             const auto& add_edge)
{
    const auto get_corner = [&](uint32_t index)
    {
        return transform * mm_vec3d{index & 1 ? box.max.x : box.min.x, index & 2 ? box.max.y : box.min.y,
                                    index & 4 ? box.max.z : box.min.z};
    };
    for (uint32_t corner = 0; corner < 8; ++corner)
        for (const uint32_t axis : {1u, 2u, 4u})
            if (!(corner & axis))
                add_edge(get_corner(corner), get_corner(corner | axis), colour);
}

void add_cube(c_overlay_list& overlays, const mm_vec3d& center, double side, mm_color8 colour)
{
    overlays.add({.mesh = mesh_gizmo_box,
                  .transform = make_translation(center) * make_scaling(side),
                  .color = colour,
                  .is_shaded = true});
}
} // namespace

void c_game_state_mission_editor::draw_components(c_overlay_list& overlays, uint32_t time_ms)
{
    constexpr float max_circle_radius = 100;
    constexpr double outline_width = 0.05, pi_d = 3.14159265358979;
    const mm_vec3d& eye = get_eye();
    const double dash_offset = time_ms * 0.0025;
    const float pulse = (std::sin(static_cast<float>(pulse_counter) * 0.25f) * 0.5f + 0.5f) * 0.5f;
    const auto add_dashes = [&](const mm_vec3d& from, const mm_vec3d& to, mm_color8 colour)
    { add_dashed_line(overlays, eye, from, to, colour, dash_offset); };
    const auto add_edge = [&](const mm_vec3d& from, const mm_vec3d& to, mm_color8 colour)
    { add_line(overlays, from, to, outline_width, colour); };

    // The tile's border
    for (const double side : {-500.0, 500.0})
    {
        add_line(overlays, {-500, 0, side}, {500, 0, side}, 0.5, border_colour);
        add_line(overlays, {side, 0, -500}, {side, 0, 500}, 0.5, border_colour);
    }
    using enum e_addon_component_type;
    for (const c_addon_component& each : document->get_location()->components)
    {
        const e_addon_component_type type = each.component_type;
        if ((mode == e_mission_editor_mode::pick_parent && type != vehicle && each.id != selected) ||
            (mode == e_mission_editor_mode::link_nodes && type != graph_node))
            continue;
        const mm_mat4d transform = get_addon_component_transform(each);
        const mm_vec3d& position = mat4d_get_translation(transform);
        mm_color8 colour = get_addon_component_editor_colour(type);
        if (each.id == selected)
            colour = color8_lerp(colour, {255, 255, 255, 255}, pulse);

        if (type == zone && each.zone_type != 0)
        {
            add_cube(overlays, position, 1, colour);
            constexpr uint32_t segments = 48;
            const auto get_point = [&](uint32_t i)
            {
                const double angle = 2 * pi_d * i / segments;
                return position + mm_vec3d{std::cos(angle), 0, std::sin(angle)} * each.zone_radius;
            };
            for (uint32_t i = 0; i < segments && each.zone_radius <= max_circle_radius; ++i)
                add_edge(get_point(i), get_point(i + 1), colour);
        }
        else if (is_addon_zone(type))
        {
            add_cube(overlays, position, 1, colour);
            add_box(overlays, transform, each.spawn_bounds, colour, add_dashes);
        }
        else if (type == vehicle || type == character || type == creature || type == animal || type == object)
            add_box(overlays, transform, each.spawn_bounds, colour, add_edge);
        else
            add_cube(overlays, position, 1, colour);

        for (const uint32_t linked : each.graph_links)
            if (const c_addon_component* const node = document->find(linked))
                add_dashes(mat4d_get_translation(get_addon_component_transform(*node)), position, node_colour);
        if (const c_addon_component* const parent = document->find(each.vehicle_parent_id))
            add_dashes(mat4d_get_translation(get_addon_component_transform(*parent)), position,
                       color8_from_hsv(0.6f, 0.75f, 0.95f));
        if (each.is_sea_floor_object)
        {
            const mm_vec3d floor = {position.x, 0, position.z};
            add_dashes(position, floor, sea_floor_colour);
            add_cube(overlays, floor, 0.5, sea_floor_colour);
        }
    }
    if (mode == e_mission_editor_mode::place)
    {
        mm_aabb bounds = get_addon_component_default_bounds(placement_type);
        const mm_vec3d raised = focus_point + mm_vec3d{0, (bounds.max.y - bounds.min.y) / 2, 0};
        add_box(overlays, make_translation(raised), bounds, get_addon_component_editor_colour(placement_type),
                add_edge);
    }
    add_cube(overlays, focus_point, 0.25, focus_colour);

    if (selected == 0 || mode != e_mission_editor_mode::component)
        return;
    overlays.begin_layer();
    if (gizmo == e_gizmo::move)
        move_gizmo.render(overlays, camera, {}, gizmo_transform);
    else if (gizmo == e_gizmo::rotate)
        rotate_gizmo.render(overlays, gizmo_transform);
    else
        scale_gizmo.render(overlays, gizmo_transform, gizmo_bounds);
}

void c_game_state_mission_editor::render(const c_game_state_context& context, const c_frame_output& frame)
{
    mm_platform& platform = context.platform;
    c_draw_list_set set;
    build_world_draw_lists(*scene->resources, *scene,
                           {.rotation = mat4d_get_rotation(camera.transform),
                            .position = get_eye(),
                            .editor_view = true,
                            .editor_world_visible = true},
                           {.field_of_view = camera.field_of_view}, set, frame.resources);
    c_overlay_list overlays;
    if (document->get_location())
    {
        world->draw(set, get_eye(), *document);
        draw_components(overlays, frame.get_time_ms());
    }
    set.sort_by_distance();
    set.output = frame.target;
    frame.create_resources();
    frame.renderer.cull_draw_list_set(platform, set, camera);
    frame.renderer.render_frame(platform, set, get_frame_meshes(frame.resources), frame.renderer.main_targets, camera,
                                camera, camera);
    drawer->draw(overlays, frame.renderer, camera);
    ui->render();
}
