// The logic tool's links and nodes, and the components that have them.
#include "editor/vehicle/view/editor_frame.h"
#include "foundation/math/transforms.h"
#include "foundation/math/values.h"
#include "vehicle/components/propulsion/rope_hook/rope_hook.h"

namespace
{
constexpr mm_color8 lit_color = {255, 255, 255, 255};
constexpr mm_color8 idle_link_color = {90, 90, 90, 255}; // of links between bodies that nothing joins

template <class function> void for_each_node(const c_scene_vehicle& vehicle, function visit)
{
    for (const c_editor_component* const component : editing::list_components(vehicle))
        for (uint32_t i = 0; i < component->get_logic_nodes().size(); ++i)
        {
            const c_logic_node_definition& node = component->get_logic_nodes()[i];
            visit(*component, node, c_editor_node{{component->to_body_voxel(node.position), component->body_id}, i});
        }
}

bool are_conflicting_hooks(const c_editor_component* a, const c_editor_component* b)
{
    const auto* const first = a ? const_cast<c_editor_component*>(a)->as_rope_hook() : nullptr;
    const auto* const second = b ? const_cast<c_editor_component*>(b)->as_rope_hook() : nullptr;
    return first && second && first->kinds_conflict(*second);
}

// Draws the link that the player drags out of a node, up to the pointer.
void draw_dragged_link(const c_editor_frame& frame, const mm_vec3d& start, mm_color8 color)
{
    const c_vehicle_editor& editor = frame.editor;
    const mm_ray_dir ray = editor.camera.camera.screen_to_ray(editor.get_pointer(), editor.surroundings.aspect);
    const mm_vec3d end = ray.origin + vec3d_init_from_vec3(ray.direction) * vec3d_distance(ray.origin, start);
    draw_link_line(frame, start, end, /*width*/ 1.6f, color, {});
}
} // namespace

void add_logic_highlights(const c_editor_frame& frame)
{
    constexpr uint32_t logic_category = 5;
    constexpr mm_color8 plain_color = {150, 150, 150, 255};
    const c_vehicle_editor& editor = frame.editor;
    const auto find_component = [&](const std::optional<c_editor_node>& node)
    { return node ? editor.document.find(node->cell) : nullptr; };
    const c_editor_component* const marked[] = {find_component(editor.logic.hovered),
                                                find_component(editor.logic.selected)};
    for (c_editor_component* const component : editing::list_components(*editor.document.vehicle))
    {
        if (std::ranges::none_of(component->get_logic_nodes(),
                                 [&](const c_logic_node_definition& node) { return editor.logic.shows(node.type); }))
            continue;
        const bool is_logic = component->definition->category == logic_category || component->as_microprocessor();
        mm_color8 color = is_logic ? component->color_base : plain_color;
        for (const c_editor_component* const lit : marked)
            if (lit && (lit == component || lit == editing::get_other_half(*component)))
            {
                color = color8_lerp(color, lit_color, 0.5f);
                break;
            }
        add_highlight(frame, *component, {color, component->color_base_2, component->color_base_3}, is_logic);
    }
}

c_overlay_fade get_node_fade(const c_editor_frame& frame, const c_scene_vehicle& vehicle, const mm_mat4d& transform)
{
    constexpr double min_range = 5, max_range = 50;
    double nearest = std::numeric_limits<float>::max(), farthest = 0;
    for_each_node(vehicle,
                  [&](const c_editor_component&, const c_logic_node_definition&, const c_editor_node& node)
                  {
                      const double distance =
                          vec3d_distance(frame.get_eye(), transform * editing::to_meters(node.cell.voxel));
                      nearest = min(nearest, distance);
                      farthest = max(farthest, distance);
                  });
    return {static_cast<float>(nearest),
            static_cast<float>(clamped(farthest, nearest + min_range, nearest + max_range))};
}

void draw_link_line(const c_editor_frame& frame, const mm_vec3d& from, const mm_vec3d& to, float width, mm_color8 color,
                    const c_overlay_fade& fade)
{
    constexpr double lift = 0.1, thickness = 0.006;
    constexpr double min_share = 1.0 / 600; // of the view's height; a line below a pixel would have gaps
    const mm_vec3d end = to + vec3d_init_from_vec3(vec3_normalized(vec3_init_from_vec3d(frame.get_eye() - to))) * lift;
    const double range = std::max(vec3d_distance(frame.get_eye(), from), vec3d_distance(frame.get_eye(), end));
    const double view_height = 2 * range * std::tan(frame.editor.camera.camera.field_of_view / 2);
    const double side = std::max(width * thickness, view_height * min_share);
    mm_mat4d line, quarter_turn;
    mat4d_set_rotation_z_to_direction(line, vec3_normalized(vec3_init_from_vec3d(end - from)));
    mat4d_get_translation(line) = from;
    mat4d_set_rotation_x(quarter_turn, pi_f64 / 2);
    frame.overlays.add({.mesh = mesh_unit_line,
                        .transform = line * quarter_turn * make_scaling(side, vec3d_distance(from, end), side),
                        .color = color,
                        .fade = fade});
}

void draw_logic_node(const c_editor_frame& frame, const mm_vec3d& position, const c_logic_node_definition& node,
                     float size, mm_color8 color, const c_overlay_fade& fade, const std::optional<mm_color8>& rim_color)
{
    constexpr float rim_width = 0.01f;
    mm_mat4d facing = frame.editor.camera.camera.transform;
    mat4d_get_translation(facing) = position;
    c_overlay_item marker = {.fade = fade};
    marker.mesh = editing::is_transfer_type(node.type)    ? mesh_node_transfer
                  : node.mode == e_logic_node_mode::input ? mesh_node_input
                                                          : mesh_node_output;
    marker.transform = facing * make_scaling(size, size, size * 0.9 * (size - rim_width));
    marker.color = rim_color.value_or(mm_color8{static_cast<uint8_t>(color.r / 2), static_cast<uint8_t>(color.g / 2),
                                                static_cast<uint8_t>(color.b / 2), color.a});
    frame.overlays.add(marker);
    marker.transform = facing * make_scaling(size - rim_width);
    marker.color = color;
    frame.overlays.add(marker);
}

void draw_logic_overlay(const c_editor_frame& frame)
{
    const c_editor_document& document = frame.editor.document;
    const c_editor_logic& logic = frame.editor.logic;
    const c_scene_vehicle& vehicle = *document.vehicle;
    const c_logic_node_definition *const start = logic.find(logic.selected), *const hovered = logic.find(logic.hovered);
    const c_editor_component* const start_component = start ? document.find(logic.selected->cell) : nullptr;
    const c_overlay_fade fade = get_node_fade(frame, vehicle, vehicle.transform);
    const auto find_end = [&](const mm_vec3i& voxel, e_logic_node_type type)
    {
        const c_editor_component* const component = vehicle.find_component_at_voxel(voxel);
        for (uint32_t i = 0; component && i < component->get_logic_nodes().size(); ++i)
        {
            const c_logic_node_definition& node = component->get_logic_nodes()[i];
            if (node.type == type && component->to_body_voxel(node.position) == voxel)
                return vehicle.transform * logic.get_marker_place(*component, i);
        }
        return vehicle.transform * editing::to_meters(voxel);
    };

    std::vector<const c_vehicle_logic_node_link*> lit_links;
    frame.overlays.begin_layer();
    for (const c_vehicle_logic_node_link& link : vehicle.logic_node_links)
    {
        const c_editor_component* const ends[] = {vehicle.find_component_at_voxel(link.voxel_pos_0),
                                                  vehicle.find_component_at_voxel(link.voxel_pos_1)};
        if (!logic.shows(link.type) || (start && link.type != start->type) ||
            are_conflicting_hooks(start_component, ends[0]))
            continue;
        const bool works = !ends[0] || !ends[1] || document.can_connect(*ends[0], *ends[1], link.type);
        if (hovered && (link.voxel_pos_0 == logic.hovered->cell.voxel || link.voxel_pos_1 == logic.hovered->cell.voxel))
            lit_links.push_back(&link);
        else
            draw_link_line(frame, find_end(link.voxel_pos_0, link.type), find_end(link.voxel_pos_1, link.type),
                           get_logic_link_width(link.type, false),
                           works ? get_logic_node_type_color(link.type) : idle_link_color, fade);
    }

    struct lit_node
    {
        const c_logic_node_definition& node;
        mm_vec3d position;
        float size;
    };
    std::vector<lit_node> lit_nodes;
    const float pulse = (std::sin(logic.phase) + 1) / 2;
    for_each_node(vehicle,
                  [&](const c_editor_component& component, const c_logic_node_definition& node, const c_editor_node& id)
                  {
                      if (!logic.shows(node.type))
                          return;
                      const mm_color8 color = get_logic_node_type_color(node.type);
                      const mm_vec3d position = vehicle.transform * logic.get_marker_place(component, id.index);
                      const bool is_start = start && id == *logic.selected;
                      if (is_start)
                          draw_dragged_link(frame, position, color);
                      const bool is_considered = start && !is_start;
                      if (is_considered &&
                          (node.type != start->type || are_conflicting_hooks(start_component, &component)))
                          return;
                      const bool is_target = is_considered && logic.offers_link(*logic.selected, id);
                      const float size = is_considered && !is_target ? c_editor_logic::node_size_blocked
                                         : node.mode == e_logic_node_mode::input || editing::is_transfer_type(node.type)
                                             ? c_editor_logic::node_size_transfer
                                             : c_editor_logic::node_size_output;
                      const auto ends_here = [&](const c_vehicle_logic_node_link* link) {
                          return link->type == node.type &&
                                 (link->voxel_pos_0 == id.cell.voxel || link->voxel_pos_1 == id.cell.voxel);
                      };
                      if (is_start || id == logic.hovered || std::ranges::any_of(lit_links, ends_here))
                          return lit_nodes.push_back({node, position, size});
                      std::optional<mm_color8> rim;
                      if (is_target)
                          rim = color8_lerp({static_cast<uint8_t>(color.r / 2), static_cast<uint8_t>(color.g / 2),
                                             static_cast<uint8_t>(color.b / 2), 255},
                                            lit_color, pulse);
                      draw_logic_node(frame, position, node, size, color, fade, rim);
                  });

    constexpr mm_color8 lit_rim = {191, 191, 191, 255};
    frame.overlays.begin_layer(); // what belongs to the node under the pointer covers the others
    for (const c_vehicle_logic_node_link* const link : lit_links)
        draw_link_line(frame, find_end(link->voxel_pos_0, link->type), find_end(link->voxel_pos_1, link->type),
                       get_logic_link_width(link->type, true), lit_color, {});
    for (const lit_node& lit : lit_nodes)
        draw_logic_node(frame, lit.position, lit.node, lit.size, lit_color, {}, lit_rim);
}
