// The addon editor's picture: the scenery with the components, and their outlines over it.
#include "editor/mission/mission_editor_state.h"

#include "editor/mission/mission_editor_world.h"
#include "editor/panels/mission/mission_editor_panel.h"
#include "editor/vehicle/view/overlay_drawer.h"
#include "environment/ocean/scene_ocean.h"
#include "foundation/math/transforms.h"
#include "foundation/math/values.h"
#include "platform/platform.h"
#include "render/base/immediate_drawing.h"
#include "render/base/render_state.h"
#include "render/base/ui/ui.h"
#include "render/scene/draw_list_set.h"
#include "render/scene/draw_lists/render_resource_set.h"
#include "render/scene/draw_lists/world_draw_lists.h"
#include "render/scene/renderer.h"
#include "scene/scene.h"
#include "scripting/addons/addon_component_editing.h"

namespace
{
constexpr mm_color8 node_color = {60, 244, 244, 255}, sea_floor_color = {209, 186, 87, 255},
                    focus_color = {255, 0, 255, 128}, pivot_color = {255, 128, 0, 128},
                    border_color = {255, 255, 255, 230};
const mm_color8 parent_link_color = color8_from_hsv(0.6f, 0.75f, 0.95f);
constexpr mm_aabb handle_box = {{-0.5, -0.5, -0.5}, {0.5, 0.5, 0.5}};
constexpr float max_dash_distance = 75;

void add_line(c_overlay_list& overlays, const mm_vec3d& from, const mm_vec3d& to, double width, mm_color8 color)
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
    overlays.add({.mesh = mesh_unit_line, .transform = transform, .color = color, .is_double_sided = true});
}

// The dashes move along the line.
void add_dashed_line(c_overlay_list& overlays, const mm_vec3d& eye, const mm_vec3d& from, const mm_vec3d& to,
                     mm_color8 color, double offset)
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
            add_line(overlays, a, b, width, color);
    }
}

void add_dashed_box(c_overlay_list& overlays, const mm_vec3d& eye, const mm_mat4d& transform, const mm_aabb& box,
                    mm_color8 color, double offset)
{
    const auto get_corner = [&](uint32_t index)
    {
        return transform * mm_vec3d{index & 1 ? box.max.x : box.min.x, index & 2 ? box.max.y : box.min.y,
                                    index & 4 ? box.max.z : box.min.z};
    };
    for (uint32_t corner = 0; corner < 8; ++corner)
        for (const uint32_t axis : {1u, 2u, 4u})
            if (!(corner & axis))
                add_dashed_line(overlays, eye, get_corner(corner), get_corner(corner | axis), color, offset);
}

// The dashes are chords of the circle.
void add_dashed_circle(c_overlay_list& overlays, const mm_vec3d& eye, const mm_vec3d& center, double radius,
                       mm_color8 color, double offset)
{
    constexpr double max_radius = 100, dash = 1, period = 1.5, width = 0.125;
    if (!(radius > 0 && radius <= max_radius) || vec3d_length(center - eye) >= max_dash_distance)
        return;
    const auto get_point = [&](double way) {
        return center + mm_vec3d{std::cos(way / radius), 0, std::sin(way / radius)} * radius;
    };
    const double length = 2 * double{pi} * radius;
    for (double start = std::fmod(offset, period); start < length; start += period)
        add_line(overlays, get_point(start), get_point(std::min(start + dash, length)), width, color);
}

void add_marker(c_overlay_list& overlays, const mm_vec3d& center, double side, mm_color8 color)
{
    overlays.add({.mesh = mesh_gizmo_box,
                  .transform = make_translation(center) * make_scaling(side),
                  .color = color,
                  .is_on_top = true});
}

// The tile's edges and its center.
void add_tile_border(c_overlay_list& overlays)
{
    constexpr double half = 500, width = 0.5;
    for (const double side : {-half, half})
    {
        add_line(overlays, {-half, 0, side}, {half, 0, side}, width, border_color);
        add_line(overlays, {side, 0, -half}, {side, 0, half}, width, border_color);
    }
    add_line(overlays, {-width / 2, 0, 0}, {width / 2, 0, 0}, width, border_color);
}

// Draws the shape of a component's kind in thin lines.
class c_component_outliner
{
public:
    c_component_outliner(mm_immediate_drawing& drawing, const mm_camera& camera, bool is_behind, float pulse)
        : drawing(drawing), camera(camera), is_behind(is_behind), pulse(pulse)
    {
    }

    // What the scenery covers is drawn darker and fainter.
    mm_color8 get_color(mm_color8 color, bool is_highlighted) const
    {
        color.a = 128;
        if (is_highlighted)
            color = color8_lerp(color, {255, 255, 255, 255}, pulse);
        return is_behind ? mm_color8{static_cast<uint8_t>(color.r / 2), static_cast<uint8_t>(color.g / 2),
                                     static_cast<uint8_t>(color.b / 2), 64}
                         : color;
    }

    void draw(const c_addon_component& component, const mm_mat4d& transform, const mm_aabb& bounds,
              bool is_highlighted) const
    {
        using enum e_addon_component_type;
        const e_addon_component_type type = component.component_type;
        const mm_color8 color = get_color(get_addon_component_editor_color(type), is_highlighted);
        mm_mat4d upright;
        mat4d_set_rotation(upright, {{{1, 0, 0}, {0, 0, 1}, {0, -1, 0}}});
        const mm_vec3d size = bounds.max - bounds.min;
        switch (type)
        {
        case zone:
        case cargo_zone:
            if (is_highlighted)
                drawing.draw_box(camera, transform, color, handle_box);
            else
                drawing.draw_box_solid(camera, transform, color, handle_box);
            if (type == zone && component.zone_type != addon_zone_box)
                drawing.draw_cylinder(camera, transform * upright, component.zone_radius, 2, 16, color);
            else
                drawing.draw_box(camera, transform, color, bounds);
            return;
        case object:
        case vehicle:
            return drawing.draw_box(camera, transform, color, bounds);
        case character:
        case animal:
        case creature:
        {
            drawing.draw_cylinder(camera, transform * upright, static_cast<float>(size.x), static_cast<float>(size.y),
                                  8, color);
            const auto [from, to] = get_marker(component);
            return drawing.draw_line_transformed(camera, transform, from, to, color);
        }
        default:
            return drawing.draw_box_solid(camera, transform, color, bounds);
        }
    }

    void draw_line(const mm_vec3d& from, const mm_vec3d& to, mm_color8 color) const
    {
        drawing.draw_line(camera, from, to, get_color(color, false));
    }
    void draw_box(const mm_vec3d& center, double side, mm_color8 color) const
    {
        drawing.draw_box_sized(camera, make_translation(center), {side, side, side}, get_color(color, false));
    }

private:
    // A character's facing, or a line above an animal's back.
    static std::pair<mm_vec3d, mm_vec3d> get_marker(const c_addon_component& component)
    {
        constexpr double length = 0.5;
        if (component.component_type == e_addon_component_type::character)
            return {{0, 0.5, 0}, {0, 0.5, length}};
        double height = 1.5;
        if (component.component_type == e_addon_component_type::animal)
            height = component.animal_type == addon_animal_whale       ? 8.5
                     : component.animal_type == addon_animal_megalodon ? 19
                     : component.animal_type == addon_animal_kraken    ? 17.25
                                                                       : height;
        return {{0, height, 0}, {0, height + length, 0}};
    }

    mm_immediate_drawing& drawing;
    const mm_camera& camera;
    const bool is_behind;
    const float pulse;
};
} // namespace

// ---- Components ----

float c_game_state_mission_editor::get_pulse() const
{
    return (std::sin(static_cast<float>(pulse_counter) * 0.25f) * 0.5f + 0.5f) * 0.5f;
}

std::vector<const c_addon_component*> c_game_state_mission_editor::get_shown_components()
{
    std::vector<const c_addon_component*> shown;
    for (const c_addon_component& each : document->get_location()->components)
    {
        const bool is_hidden =
            (mode == e_mission_editor_mode::pick_parent && each.component_type != e_addon_component_type::vehicle &&
             each.id != selected) ||
            (mode == e_mission_editor_mode::link_nodes && each.component_type != e_addon_component_type::graph_node);
        if (!is_hidden)
            shown.push_back(&each);
    }
    return shown;
}

// Returns the component that a click would add, standing on the focus point.
c_addon_component c_game_state_mission_editor::get_next_component() const
{
    c_addon_component next = {.component_type = placement_type,
                              .spawn_bounds = placement_type == e_addon_component_type::vehicle
                                                  ? next_vehicle_bounds
                                                  : get_addon_component_default_bounds(placement_type)};
    c_addon_document::place_on_ground(next, vec3_init_from_vec3d(focus_point));
    return next;
}

void c_game_state_mission_editor::add_dashes(c_overlay_list& overlays, uint32_t time_ms)
{
    const mm_vec3d& eye = get_eye();
    const double offset = time_ms * 0.0025;
    using enum e_addon_component_type;
    for (const c_addon_component* const each : get_shown_components())
    {
        const e_addon_component_type type = each->component_type;
        const mm_mat4d transform = get_addon_component_transform(*each);
        const mm_vec3d& position = mat4d_get_translation(transform);
        mm_color8 color = get_addon_component_editor_color(type);
        if (each->id == selected)
            color = color8_lerp(color, {255, 255, 255, 255}, get_pulse());

        if (type == zone && each->zone_type != addon_zone_box)
            add_dashed_circle(overlays, eye, position, each->zone_radius, color, offset);
        else if (is_addon_zone(type))
            add_dashed_box(overlays, eye, transform, each->spawn_bounds, color, offset);
        if (type == cargo_zone)
            add_dashed_line(overlays, eye, position, transform * mm_vec3d{0, 0, 5}, color, offset);
        if (type == graph_node)
            for (const mm_aabb& box : {each->spawn_bounds, mm_aabb{{-1, -1, -1}, {1, 1, 1}}})
                add_dashed_box(overlays, eye, transform, box, node_color, offset);

        for (const uint32_t linked : each->graph_links)
            if (const c_addon_component* const node = document->find(linked))
                add_dashed_line(overlays, eye, mat4d_get_translation(get_addon_component_transform(*node)), position,
                                node_color, 0);
        if (const c_addon_component* const parent = document->find(each->vehicle_parent_id))
            add_dashed_line(overlays, eye, mat4d_get_translation(get_addon_component_transform(*parent)), position,
                            parent_link_color, offset);
        if (each->is_sea_floor_object)
            add_dashed_line(overlays, eye, position, {position.x, 0, position.z}, sea_floor_color, offset);
    }
}

// Draws the outlines behind the scenery first, then the others.
void c_game_state_mission_editor::draw_outlines(mm_immediate_drawing& drawing)
{
    const c_addon_component* const selection = document->find(selected);
    for (const bool is_behind : {true, false})
    {
        mm_render_state::set_depth(true, false);
        mm_render_state::set_depth_func(is_behind ? e_compare_function::greater : e_compare_function::less_or_equal);
        const c_component_outliner outliner(drawing, camera, is_behind, get_pulse());
        for (const c_addon_component* const each : get_shown_components())
        {
            const bool is_parent =
                mode == e_mission_editor_mode::pick_parent && selection && selection->vehicle_parent_id == each->id;
            const mm_mat4d transform = get_addon_component_transform(*each);
            const mm_vec3d& position = mat4d_get_translation(transform);
            outliner.draw(*each, transform, each->spawn_bounds, each->id == selected || is_parent);
            if (const c_addon_component* const parent = document->find(each->vehicle_parent_id))
                outliner.draw_line(mat4d_get_translation(get_addon_component_transform(*parent)), position,
                                   parent_link_color);
            for (const uint32_t linked : each->graph_links) // The dashes only reach 75 m from the camera.
                if (const c_addon_component* const node = document->find(linked))
                    outliner.draw_line(mat4d_get_translation(get_addon_component_transform(*node)), position,
                                       node_color);
            if (each->is_sea_floor_object)
            {
                const mm_vec3d floor = {position.x, 0, position.z};
                outliner.draw_line(position, floor, sea_floor_color);
                outliner.draw_box(floor, 0.5, sea_floor_color);
            }
        }
        if (mode == e_mission_editor_mode::place)
        {
            const c_addon_component next = get_next_component();
            outliner.draw(next, get_addon_component_transform(next), next.spawn_bounds, true);
        }
    }
    mm_render_state::set_depth(true, true);
}

void c_game_state_mission_editor::draw_controls(const c_renderer& renderer)
{
    c_overlay_list overlays;
    add_marker(overlays, focus_point, 0.25, focus_color);
    add_marker(overlays, pivot, 0.25, pivot_color);
    if (selected != 0 && mode == e_mission_editor_mode::component)
    {
        overlays.begin_layer();
        if (gizmo == e_gizmo::move)
            move_gizmo.render(overlays, camera, {}, gizmo_transform);
        else if (gizmo == e_gizmo::rotate)
            rotate_gizmo.render(overlays, gizmo_transform);
        else
            scale_gizmo.render(overlays, gizmo_transform, gizmo_bounds);
    }
    drawer->draw(overlays, renderer, camera);
}

// ---- The frame ----

void c_game_state_mission_editor::add_world(c_draw_list_set& set)
{
    const mm_vec3d& eye = get_eye();
    world->draw_scenery(set, eye);
    for (const c_addon_component* const each : get_shown_components())
        world->draw_component(set, eye, *each);
    if (mode != e_mission_editor_mode::place)
        return;
    const mm_mat4d transform = get_addon_component_transform(get_next_component());
    if (placement_type == e_addon_component_type::vehicle)
        world->draw_next_vehicle(set, transform);
    else if (placement_type == e_addon_component_type::object)
        world->draw_object(set, eye, c_addon_component().dynamic_object_type, transform);
}

void c_game_state_mission_editor::render(const c_game_state_context& context, const c_frame_output& frame)
{
    mm_platform& platform = context.platform;
    const bool is_underwater = scene->ocean->get_surface_height(get_eye()) > get_eye().y;
    c_draw_list_set set;
    build_world_draw_lists(*scene->resources, *scene,
                           {.rotation = mat4d_get_rotation(camera.transform),
                            .position = get_eye(),
                            .camera_underwater = is_underwater,
                            .undersurface = is_underwater,
                            .editor_view = true,
                            .editor_world_visible = true},
                           {.field_of_view = camera.field_of_view}, set, frame.resources);
    const bool has_location = document->get_location();
    if (has_location)
        add_world(set);
    set.sort_by_distance();
    set.output = frame.target;
    frame.create_resources();
    frame.renderer.cull_draw_list_set(platform, set, camera);
    frame.renderer.render_frame(platform, set, get_frame_meshes(frame.resources), frame.renderer.main_targets, camera,
                                camera, camera);
    if (has_location)
    {
        copy_scene_depth(platform, frame.renderer.main_targets, frame.target);
        c_overlay_list overlays;
        add_tile_border(overlays);
        add_dashes(overlays, frame.get_time_ms());
        drawer->draw(overlays, frame.renderer, camera);
        draw_outlines(*platform.line_drawing);
        mm_render_state::clear_depth();
        draw_controls(frame.renderer);
    }
    ui->render();
}
