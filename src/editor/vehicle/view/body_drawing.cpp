// The edited vehicle's bodies, in the colors that the tool asks for, and the components that the select tool offers.
#include "editor/vehicle/view/editor_frame.h"
#include "foundation/math/transforms.h"
#include "foundation/math/values.h"
#include "render/scene/draw_lists/mesh_submission.h"
#include "vehicle/body/mesh/vehicle_body_drawing.h"
#include "vehicle/body/mesh/vehicle_body_meshes.h"
#include "vehicle/framework/definition/definition_library.h"
#include "vehicle/framework/mesh/component_geometry.h"
#include "vehicle/framework/mesh/component_resources.h"
#include "vehicle/framework/mesh/draw_item_collector.h"

namespace
{
struct body_look
{
    c_draw_style style = {.light_factor = editor_light_factor};
    bool is_see_through = false;
};

// Moves a channel toward a target, truncating toward the channel's value.
uint8_t blend_channel(uint8_t from, int32_t to, float share)
{
    return static_cast<uint8_t>(from + static_cast<int32_t>(static_cast<float>(to - from) * share));
}

mm_color8 get_merge_color(const c_editor_frame& frame, const c_scene_vehicle_body& body, uint32_t index)
{
    constexpr mm_color8 first_colors[] = {{255, 0, 0, 255},   {0, 255, 0, 255},   {0, 0, 255, 255},
                                          {255, 255, 0, 255}, {255, 0, 255, 255}, {0, 255, 255, 255}};
    constexpr mm_color8 pressed_color = {192, 120, 86, 255}, chosen_color = {230, 230, 230, 255};
    const c_vehicle_editor& editor = frame.editor;
    const auto get_channel = [&](uint32_t factor) { return static_cast<uint8_t>(factor * index % 255); };
    const mm_color8 color = index < std::size(first_colors)
                                ? first_colors[index]
                                : mm_color8{get_channel(41), get_channel(71), get_channel(52), 255};
    const bool is_hovered = editor.hovered_component && editor.hovered_component->body_id == body.unique_id;
    if (is_hovered && editor.is_pressed())
        return pressed_color;
    if (editor.merge_body == body.unique_id)
        return frame.time_ms % 500 > 250 ? chosen_color : color;
    if (is_hovered)
        return color;
    return {blend_channel(color.r, 230, 0.6f), blend_channel(color.g, 230, 0.6f), blend_channel(color.b, 230, 0.6f),
            255};
}

// Returns true if the tool's preview concerns only other bodies.
bool is_greyed(const c_vehicle_editor& editor, const c_scene_vehicle_body& body)
{
    const c_editor_placement& placement = editor.placement;
    if (editor.tool == e_editor_tool::place)
        return !placement.ghost_entries.empty() && placement.placement.origin.body_id != body.unique_id;
    return !placement.erase_targets.empty() &&
           std::ranges::none_of(placement.erase_targets,
                                [&](const c_editor_cell& cell) { return cell.body_id == body.unique_id; });
}

body_look get_body_look(const c_editor_frame& frame, const c_scene_vehicle_body& body, uint32_t index)
{
    const c_vehicle_editor& editor = frame.editor;
    const e_editor_tool tool = editor.tool;
    body_look look;
    look.is_see_through =
        tool == e_editor_tool::select || tool == e_editor_tool::logic ||
        (tool == e_editor_tool::selection_grid && !editor.grid.has_content && !editor.grid.is_vehicle_solid);
    if (look.is_see_through)
        look.style.color_1 = {0, 0, 0, 60};
    else if (tool == e_editor_tool::merge)
        look.style.color_1 = get_merge_color(frame, body, index);
    else if (is_greyed(editor, body))
        look.style.color_1 = {150, 150, 150, 255};
    else
        return look;
    look.style.is_force_color = true;
    return look;
}

c_draw_placement place_mesh(const mm_mat4d& transform, const mm_aabb& bounds)
{
    return {transform, transform, aabb_transform(transform, bounds)};
}

// Adds an opaque piece, cut by the section plane. The cut shows the inner faces in black.
void add_opaque(const c_editor_frame& frame, const c_draw_range& range, const c_draw_placement& at,
                const c_draw_style& style)
{
    frame.set.add_shadow_caster(range, at, style.cull_front);
    if (!frame.section)
        return frame.set.add_mesh_instance(range, at, style);
    c_draw_style inside = {.light_factor = style.light_factor, .color_1 = {0, 0, 0, 255}, .is_force_color = true};
    inside.cull_front = !style.cull_front;
    frame.set.add_clip_item(range, at, inside, *frame.section);
    frame.set.add_clip_item(range, at, style, *frame.section);
}

void add_glass(const c_editor_frame& frame, const c_draw_range& range, const c_draw_placement& at, mm_color8 color,
               bool cull_front = false)
{
    const c_draw_style style = {.light_factor = editor_light_factor, .color_1 = color, .cull_front = cull_front};
    if (frame.section)
        frame.set.add_glass_clip_item(frame.get_eye(), range, at, style, *frame.section);
    else
        frame.set.add_glass_item(frame.get_eye(), range, at, style);
}

void add_glow(const c_editor_frame& frame, const c_draw_range& range, const c_draw_placement& at,
              const c_draw_style& style)
{
    if (frame.section)
        frame.set.add_additive_clip_item(frame.get_eye(), range, at, style, *frame.section);
    else
        frame.set.add_sorted_mesh_instance(frame.get_eye(), range, at, style);
}

void add_body_record(const c_editor_frame& frame, const c_vehicle_body_mesh_record& record, const mm_mat4d& transform,
                     const body_look& look)
{
    const c_draw_placement at = place_mesh(transform, record.bounds);
    const c_draw_range opaque = {record.geometry[mesh_material_opaque].get()};
    if (look.is_see_through)
    {
        frame.set.add_shadow_caster(opaque, at);
        return add_glass(frame, opaque, at, look.style.color_1);
    }
    c_draw_style painted = look.style;
    painted.is_disable_color_replace = true;
    add_opaque(frame, opaque, at, painted);
    if (const c_geometry_handle& glass = record.geometry[mesh_material_glass].get(); glass.object)
        add_glass(frame, {glass}, at, glass_color);
    if (const c_geometry_handle& glow = record.geometry[mesh_material_additive].get();
        glow.object && !look.style.is_force_color)
        add_glow(frame, {glow}, at, look.style);
}

void add_moving_part(const c_editor_frame& frame, const c_mesh_render_instance& item, const body_look& look)
{
    const c_draw_range range = frame.get_range(item);
    const c_draw_placement at = get_placement(item);
    if (look.is_see_through)
    {
        if (item.layer == mesh_material_opaque)
            add_glass(frame, range, at, glass_color, item.cull_front);
        return;
    }
    c_draw_style style = {.light_factor = editor_light_factor,
                          .color_1 = item.colors.a,
                          .color_2 = item.colors.b,
                          .color_3 = item.colors.c,
                          .opacity = item.value,
                          .cull_front = item.cull_front};
    if (item.layer == mesh_material_glass)
        return add_glass(frame, range, at, glass_color, item.cull_front);
    if (item.layer == mesh_material_additive)
        return add_glow(frame, range, at, style);
    if (look.style.is_force_color && item.flag_1)
    {
        style.color_1 = look.style.color_1;
        style.is_force_color = true;
    }
    add_opaque(frame, range, at, style);
}

void add_body(const c_editor_frame& frame, c_scene_vehicle_body& body, uint32_t index)
{
    const mm_mat4d transform = frame.editor.document.vehicle->transform * mat4d_init_from_mat4(body.local_transform);
    const body_look look = get_body_look(frame, body, index);
    if (body.meshes)
        for (const c_vehicle_body_mesh_chunk& chunk : body.meshes->main_chunk_meshes.chunks)
            for (const c_vehicle_body_mesh_record& record : chunk.records)
                add_body_record(frame, record, transform, look);

    const bool has_arrows =
        frame.editor.document.options.toggles[show_direction_arrows] && frame.editor.tool != e_editor_tool::select;
    c_mesh_render_list parts;
    render_body(body, parts, transform, transform, {.is_forced = true}, has_arrows ? &parts : nullptr);
    for (const c_mesh_render_instance& part : parts)
        add_moving_part(frame, part, look);
}
} // namespace

// ---- Shared by the other sections ----

c_draw_placement get_placement(const c_mesh_render_instance& piece)
{
    constexpr double half = voxel_size / 2;
    const bool is_surface = !piece.mesh && !piece.own_geometry; // it has no bounds of its own
    return {piece.world_transform, piece.world_transform,
            is_surface ? aabb_transform(piece.world_transform, {{-half, -half, -half}, {half, half, half}})
                       : piece.bounds};
}

float c_editor_frame::get_pulse() const
{
    constexpr uint32_t period_ms = 1047;
    return std::sin(static_cast<float>(time_ms % period_ms) / period_ms * 2 * pi);
}

c_draw_range c_editor_frame::get_range(const c_mesh_render_instance& piece) const
{
    return {component_resources.get_geometry(piece), piece.first_index, piece.index_count};
}

void c_editor_frame::add_mesh(e_editor_mesh mesh, const mm_mat4d& transform, mm_color8 color, float light_factor) const
{
    for (const c_resource_submesh& piece : meshes.get_mesh(mesh).submeshes)
        set.add_mesh_instance({piece.geometry}, place_mesh(transform, piece.bounds),
                              {.light_factor = light_factor, .color_1 = color, .is_force_color = true});
}

c_mesh_render_list c_editor_frame::build_component(const c_editor_component& component, const mm_mat4d& transform) const
{
    const c_vehicle_component_definition& definition = *component.definition;
    const c_component_colors colors = {component.color_base, component.color_base_2, component.color_base_3};
    c_mesh_render_list pieces;
    component.build_static_geometry(pieces, transform, /*use_outlined*/ false, colors);
    const c_vehicle_component_definition* const child =
        definition.flags & component_flag_has_second_half
            ? editor.document.library.find_definition(definition.settings->child_name)
            : nullptr;
    if (child)
        build_component_geometry(child->get_variant(definition.mirror_bits), pieces,
                                 transform * make_translation(editing::to_meters(definition.voxel_location_child)),
                                 /*use_outlined*/ false, colors);
    return pieces;
}

void add_vehicle_bodies(const c_editor_frame& frame)
{
    uint32_t index = 0;
    for (const std::unique_ptr<c_scene_vehicle_body>& body : frame.editor.document.vehicle->bodies)
        add_body(frame, *body, index++);
}

void add_highlight(const c_editor_frame& frame, const c_editor_component& component, const c_component_colors& colors,
                   bool keeps_look)
{
    for (const c_mesh_render_instance& piece :
         frame.build_component(component, frame.editor.document.get_transform(component)))
        if (piece.layer != mesh_material_glass)
            frame.set.add_mesh_instance(frame.get_range(piece), get_placement(piece),
                                        {.light_factor = editor_light_factor,
                                         .color_1 = colors.a,
                                         .color_2 = colors.b,
                                         .color_3 = colors.c,
                                         .is_force_color = !keeps_look || piece.flag_1,
                                         .cull_front = piece.cull_front});
}

void add_select_highlights(const c_editor_frame& frame)
{
    constexpr mm_color8 selectable = {64, 145, 180, 255}, chosen = {192, 120, 86, 255}, pressed = {230, 230, 230, 255};
    const c_vehicle_editor& editor = frame.editor;
    const auto find_owner = [&](const std::optional<c_editor_cell>& cell) -> const c_editor_component*
    {
        c_editor_component* const component = cell ? editor.document.find(*cell) : nullptr;
        return component ? &editing::get_owner(*component) : nullptr;
    };
    const c_editor_component* const hovered = find_owner(editor.hovered_component);
    const c_editor_component* const selected = find_owner(editor.selected_component);
    for (c_editor_component* const component : editing::list_components(*editor.document.vehicle))
    {
        if (!component->can_rename() || &editing::get_owner(*component) != component)
            continue;
        mm_color8 color = selectable;
        if (component == hovered)
            color = editor.is_pressed() ? pressed : chosen;
        else if (component == selected)
            color = chosen;
        add_highlight(frame, *component, {color, color, color}, component->as_microprocessor() != nullptr);
    }
}
