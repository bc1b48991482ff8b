// The selection grid: its outline, its content and the links that leave it.
#include "editor/vehicle/view/editor_frame.h"
#include "foundation/math/transforms.h"
#include "foundation/math/values.h"
#include "render/scene/draw_lists/mesh_submission.h"
#include "vehicle/body/mesh/vehicle_body_drawing.h"
#include "vehicle/body/mesh/vehicle_body_meshes.h"

namespace
{
constexpr mm_color8 content_color = {50, 64, 64, 255};

mm_mat4d get_content_frame(const c_editor_frame& frame)
{
    return frame.editor.document.vehicle->transform * frame.editor.grid.content_transform;
}

mm_aabb to_meters(const c_voxel_box& box)
{
    const mm_vec3d half = {voxel_size / 2, voxel_size / 2, voxel_size / 2};
    return {editing::to_meters(box.min) - half, editing::to_meters(box.max) + half};
}

// Shows what a click with a modifier key would select: the component alone, or together with the box.
void add_pick_outline(const c_editor_frame& frame)
{
    constexpr mm_color8 pressed_color = {230, 230, 230, 255}, fit_color = {192, 120, 86, 255},
                        extend_color = {10, 255, 20, 255};
    const c_vehicle_editor& editor = frame.editor;
    const c_editor_component* const hovered =
        editor.hovered_component ? editor.document.find(*editor.hovered_component) : nullptr;
    if (!hovered || !(editor.ctrl_down || editor.shift_down))
        return;
    const c_voxel_box wanted = editor.grid.get_box_around(const_cast<c_editor_component&>(*hovered), !editor.ctrl_down);
    if (wanted == editor.grid.cells)
        return;
    const mm_color8 color = editor.is_pressed() ? pressed_color : editor.ctrl_down ? fit_color : extend_color;
    const mm_color8 glow = editor.ctrl_down ? mm_color8{64, 32, 10, 255} : mm_color8{10, 64, 10, 255};
    add_dashed_box(frame, editor.document.vehicle->transform, to_meters(wanted), color);
    const c_editor_component& owner = editing::get_owner(const_cast<c_editor_component&>(*hovered));
    for (const c_mesh_render_instance& piece : frame.build_component(owner, editor.document.get_transform(owner)))
        if (piece.layer == mesh_material_opaque)
            frame.set.add_sorted_mesh_instance(
                frame.get_eye(), frame.get_range(piece), get_placement(piece),
                {.color_1 = glow, .is_force_color = true, .cull_front = piece.cull_front});
}

void add_content_piece(const c_editor_frame& frame, const c_draw_range& range, const c_draw_placement& at,
                       uint32_t layer, bool is_see_through, bool cull_front)
{
    const c_draw_style style = {.light_factor = editor_light_factor,
                                .color_1 = content_color,
                                .is_force_color = true,
                                .cull_front = cull_front};
    if (is_see_through || layer == mesh_material_additive)
        frame.set.add_sorted_mesh_instance(frame.get_eye(), range, at, style);
    else if (layer == mesh_material_glass)
        frame.set.add_glass_item(frame.get_eye(), range, at, {.color_1 = glass_color, .cull_front = cull_front});
    else
        frame.set.add_mesh_instance(range, at, style);
}
} // namespace

void add_grid_outline(const c_editor_frame& frame)
{
    const c_selection_grid& grid = frame.editor.grid;
    const float pulse = grid.has_content ? (frame.get_pulse() + 1) / 2 : 0;
    const auto channel = static_cast<uint8_t>(127 + 128 * pulse);
    if (!grid.has_content)
        add_pick_outline(frame);
    add_dashed_box(frame, frame.gizmos.get_grid_frame(), grid.box, {channel, channel, 255, 255});
}

void add_grid_content(const c_editor_frame& frame)
{
    const c_selection_grid& grid = frame.editor.grid;
    const bool is_see_through = grid.has_content && frame.get_pulse() < 0;
    for (const std::unique_ptr<c_scene_vehicle_body>& body : grid.content->bodies)
    {
        const mm_mat4d transform = get_content_frame(frame) * mat4d_init_from_mat4(body->local_transform);
        if (body->meshes)
            for (const c_vehicle_body_mesh_chunk& chunk : body->meshes->main_chunk_meshes.chunks)
                for (const c_vehicle_body_mesh_record& record : chunk.records)
                {
                    const c_draw_placement at = {transform, transform, aabb_transform(transform, record.bounds)};
                    frame.set.add_shadow_caster({record.geometry[mesh_material_opaque].get()}, at);
                    for (uint32_t layer = 0; layer < (is_see_through ? 1u : std::size(record.geometry)); ++layer)
                        if (record.geometry[layer].get().object)
                            add_content_piece(frame, {record.geometry[layer].get()}, at, layer, is_see_through, false);
                }
        c_mesh_render_list parts;
        render_body(*body, parts, transform, transform, {.is_forced = true},
                    frame.editor.document.options.toggles[show_direction_arrows] ? &parts : nullptr);
        for (const c_mesh_render_instance& part : parts)
            add_content_piece(frame, frame.get_range(part), get_placement(part), part.layer, is_see_through,
                              part.cull_front);
    }
}

void draw_grid_overlay(const c_editor_frame& frame)
{
    const c_selection_grid& grid = frame.editor.grid;
    const mm_mat4d content = get_content_frame(frame);
    const c_overlay_fade fade = get_node_fade(frame, *grid.content, content);
    const uint8_t alpha = frame.get_pulse() >= 0 ? 100 : 32;
    const auto get_color = [](e_logic_node_type type, uint8_t opacity)
    {
        const mm_color8 color = get_logic_node_type_color(type);
        return mm_color8{color.r, color.g, color.b, opacity};
    };
    frame.overlays.begin_layer();
    for (const c_vehicle_logic_node_link& link : grid.content->logic_node_links)
        draw_link_line(frame, content * editing::to_meters(link.voxel_pos_0),
                       content * editing::to_meters(link.voxel_pos_1), get_logic_link_width(link.type, false),
                       get_color(link.type, alpha), fade);
    for (const c_selection_grid::external_link& link : grid.external_links)
    {
        const mm_vec3d outside = frame.editor.document.vehicle->transform * editing::to_meters(link.outside);
        const mm_vec3d inside = content * editing::to_meters(link.inside);
        draw_link_line(frame, link.is_inside_first ? inside : outside, link.is_inside_first ? outside : inside,
                       get_logic_link_width(link.type, false), get_color(link.type, 255), fade);
        draw_logic_node(frame, outside, {.mode = link.outside_mode, .type = link.type},
                        c_editor_logic::node_size_blocked, get_color(link.type, 255), fade);
    }
    for (const c_editor_component* const component : editing::list_components(*grid.content))
        for (const c_logic_node_definition& node : component->get_logic_nodes())
            if (node.type != e_logic_node_type::power && node.type != e_logic_node_type::fluid)
                draw_logic_node(frame, content * editing::to_meters(component->to_body_voxel(node.position)), node,
                                node.mode == e_logic_node_mode::input ? c_editor_logic::node_size_transfer
                                                                      : c_editor_logic::node_size_output,
                                get_color(node.type, alpha), fade);
    frame.gizmos.render_grid_widget(frame.overlays);
}
