// What the place and erase tools are about to change: ghosts of the new parts, and red marks on what is in the way.
#include "editor/vehicle/view/editor_frame.h"
#include "foundation/math/transforms.h"
#include "foundation/math/values.h"
#include "render/scene/draw_lists/mesh_submission.h"
#include "vehicle/framework/definition/definition_library.h"
#include "vehicle/framework/mesh/component_geometry.h"

#include <map>
#include <set>

namespace
{
constexpr uint8_t blocked_opacity = 100, unavailable_opacity = 50;

// Returns red that pulses toward white. A steady mark would not show on a part painted in its color.
mm_color8 get_warning_color(const c_editor_frame& frame, uint8_t opacity = blocked_opacity)
{
    const auto white = static_cast<uint8_t>(255 * std::max(frame.get_pulse(), 0.0f));
    return {255, white, white, opacity};
}

// The parts being placed, one component for each definition, however many cells a drag has.
class ghost_parts
{
public:
    explicit ghost_parts(const c_editor_frame& frame) : frame(frame) {}

    // Returns null if the definition has no component class.
    c_editor_component* find(const c_vehicle_component_definition& definition)
    {
        const auto [entry, is_new] = components.try_emplace(&definition);
        if (is_new)
            entry->second = frame.editor.placement.make_component({{}, &definition});
        if (is_new && entry->second)
            entry->second->set_color(frame.editor.paint.color);
        return entry->second.get();
    }

private:
    const c_editor_frame& frame;
    std::map<const c_vehicle_component_definition*, std::unique_ptr<c_editor_component>> components;
};

bool is_in_drag_box(const c_editor_frame& frame, const mm_vec3i& voxel)
{
    const c_editor_placement& placement = frame.editor.placement;
    return frame.editor.is_pressed() &&
           c_voxel_box::between(placement.drag_box_start.origin.voxel, placement.drag_box_end.origin.voxel)
               .contains(voxel);
}

// Returns the pose in which a ghost is shown. A single one eases toward its cell.
mm_mat4d get_ghost_transform(const c_editor_frame& frame, const c_ghost_entry& entry, bool is_eased)
{
    const vehicle_editor_placement& placement = frame.editor.placement.placement;
    const mm_vec3d position =
        is_eased ? vec3d_init_from_vec3(placement.shown_position * voxel_size) : editing::to_meters(entry.cell.voxel);
    mm_mat4d rotation;
    mat4d_set_rotation(rotation, placement.shown_rotation);
    return frame.editor.document.get_body_transform(entry.cell.body_id) * make_translation(position) * rotation;
}

// Returns true for a whole side of a block that another cell of the drag covers.
bool is_between_ghosts(const c_mesh_render_instance& piece, const c_ghost_entry& entry,
                       const std::set<c_editor_cell>& cells)
{
    constexpr uint32_t whole_side = 1;
    const mm_vec3d& facing = piece.world_transform.columns[1].xyz;
    const mm_vec3i direction = {round_to_int(facing.x), round_to_int(facing.y), round_to_int(facing.z)};
    return piece.surface_shape == whole_side && cells.contains({entry.cell.voxel + direction, entry.cell.body_id});
}

void add_ghost(const c_editor_frame& frame, c_editor_component& part, const c_ghost_entry& entry,
               const std::set<c_editor_cell>& cells)
{
    const mm_mat4d transform = get_ghost_transform(frame, entry, cells.empty());
    c_mesh_render_list pieces = frame.build_component(part, transform);
    if (frame.editor.document.options.toggles[show_direction_arrows])
        render_editor_mesh(*part.definition, pieces, transform);
    if (part.as_composite()) // Its instruments are no part of its static mesh.
        part.as_dynamic()->render(pieces, transform, transform, {});
    for (const c_mesh_render_instance& piece : pieces)
    {
        if (is_between_ghosts(piece, entry, cells))
            continue;
        const c_draw_placement at = get_placement(piece);
        const c_draw_style style = {.light_factor = editor_light_factor,
                                    .color_1 = piece.colors.a,
                                    .color_2 = piece.colors.b,
                                    .color_3 = piece.colors.c,
                                    .opacity = piece.value,
                                    .is_force_color = !piece.mesh, // surfaces have no color of their own
                                    .cull_front = piece.cull_front};
        if (piece.layer == mesh_material_glass)
            frame.set.add_glass_item(frame.get_eye(), frame.get_range(piece), at,
                                     {.color_1 = glass_color, .cull_front = piece.cull_front});
        else if (piece.layer == mesh_material_additive)
            frame.set.add_sorted_mesh_instance(frame.get_eye(), frame.get_range(piece), at, style);
        else
            frame.set.add_mesh_instance(frame.get_range(piece), at, style);
    }
}

void add_mirrored_ghost(const c_editor_frame& frame, const c_editor_component& part, const mm_mat4d& transform)
{
    const mm_color8 paint = frame.editor.paint.color;
    const auto darken = [](uint8_t channel) { return static_cast<uint8_t>(channel - channel * 0.9f); };
    const mm_color8 color = {darken(paint.r), darken(paint.g), darken(paint.b), 255};
    for (const c_mesh_render_instance& piece : frame.build_component(part, transform))
        frame.set.add_glass_item(
            frame.get_eye(), frame.get_range(piece), get_placement(piece),
            {.light_factor = editor_light_factor, .color_1 = color, .cull_front = piece.cull_front});
}

// ---- Voxel faces ----

void draw_voxel_face(const c_editor_frame& frame, const mm_mat4d& body, const mm_vec3i& voxel,
                     const mm_vec3i& direction, mm_color8 color, bool is_on_top)
{
    mm_mat4d turn;
    mat4d_set_rotation_z_to_direction(turn, vec3i_to_vec3(direction));
    frame.overlays.add({.mesh = mesh_plane,
                        .transform = body * make_translation(editing::to_meters(voxel)) * turn *
                                     make_translation({0, 0, voxel_size / 2}),
                        .color = color,
                        .is_on_top = is_on_top});
}

// Draws the faces between the voxels and all others.
void draw_voxel_hull(const c_editor_frame& frame, const mm_mat4d& body, const std::set<c_editor_cell>& voxels,
                     mm_color8 color, bool is_on_top)
{
    for (const c_editor_cell& cell : voxels)
        for (uint32_t side = 0; side < 6; ++side)
            if (const mm_vec3i direction = voxel_direction_to_vector(side); !voxels.contains({cell.voxel + direction}))
                draw_voxel_face(frame, body, cell.voxel, direction, color, is_on_top);
}

void draw_voxel_outline(const c_editor_frame& frame, const mm_mat4d& body, const c_editor_component& component,
                        mm_color8 color)
{
    std::set<c_editor_cell> voxels;
    for (const c_vehicle_component_voxel& voxel : component.get_voxels())
        voxels.insert({component.to_body_voxel(voxel.position)});
    draw_voxel_hull(frame, body, voxels, color, /*is_on_top*/ false);
}

// Returns true if the part is taken by another one or outside the workbench at this voxel.
bool is_blocked(const c_editor_document& document, const mm_vec3i& voxel)
{
    return document.vehicle->find_component_at_voxel(voxel) || !document.is_in_workbench(voxel);
}

// Marks the voxels where a part can't be, and its faces that touch others without joining any.
void draw_ghost(const c_editor_frame& frame, const c_editor_component& ghost, const mm_mat4d& body)
{
    const c_editor_document& document = frame.editor.document;
    std::set<c_editor_cell> blocked;
    for (const mm_vec3i& voxel : frame.editor.placement.get_footprint(ghost))
        if (is_blocked(document, voxel))
            blocked.insert({voxel});
    draw_voxel_hull(frame, body, blocked, get_warning_color(frame), /*is_on_top*/ true);

    std::vector<std::pair<mm_vec3i, mm_vec3i>> unmatched;
    for (const c_vehicle_component_surface& surface : ghost.get_surfaces())
    {
        const mm_vec3i voxel = ghost.to_body_voxel(surface.position);
        const mm_vec3i facing = ghost.rotation * voxel_direction_to_vector(surface.orientation);
        const c_editor_component* const other = document.vehicle->find_component_at_voxel(voxel + facing);
        if (!other)
            continue;
        if (can_surfaces_join(&surface, other->find_surface_at(other->to_definition_voxel(voxel + facing),
                                                               vector_to_voxel_direction(editing::scaled(facing, -1)))))
            return;
        unmatched.emplace_back(voxel, facing);
    }
    for (const auto& [voxel, facing] : unmatched)
        draw_voxel_face(frame, body, voxel, facing, get_warning_color(frame), /*is_on_top*/ true);
}

// `ghost` is moved to the entry's cell.
void draw_ghost_entry(const c_editor_frame& frame, const c_ghost_entry& entry, c_editor_component& ghost)
{
    const mm_mat4d body = frame.editor.document.get_body_transform(entry.cell.body_id);
    ghost.voxel_position = entry.cell.voxel;
    if (c_editor_document::is_locked(*entry.definition))
        draw_voxel_outline(frame, body, ghost, get_warning_color(frame, unavailable_opacity));
    else
        draw_ghost(frame, ghost, body);
}

// Colors the face that a single part is placed against.
void draw_attachment_face(const c_editor_frame& frame, const c_ghost_entry& entry)
{
    constexpr mm_color8 attached_color = {0, 255, 255, 100};
    const vehicle_editor_placement& placement = frame.editor.placement.placement;
    const mm_vec3i direction = placement.adjacent.voxel - placement.hit.voxel;
    if (frame.editor.document.find(placement.hit) && editing::dot(direction, direction) == 1)
        draw_voxel_face(frame, frame.editor.document.get_body_transform(placement.hit.body_id), placement.hit.voxel,
                        direction,
                        frame.editor.placement.is_ghost_attached(entry) ? attached_color : get_warning_color(frame),
                        /*is_on_top*/ true);
}
} // namespace

void add_ghosts(const c_editor_frame& frame)
{
    const std::vector<c_ghost_entry>& entries = frame.editor.placement.ghost_entries;
    ghost_parts parts(frame);
    std::set<c_editor_cell> cells; // of a drag
    for (const c_ghost_entry& entry : entries)
        if (entries.size() > 1)
            cells.insert(entry.cell);
    for (const c_ghost_entry& entry : entries)
    {
        if (c_editor_component* const part = parts.find(*entry.definition))
            add_ghost(frame, *part, entry, cells);
        const std::optional<c_ghost_entry> mirrored = frame.editor.placement.get_mirror_image(entry);
        if (mirrored && !is_in_drag_box(frame, mirrored->cell.voxel))
            if (const c_editor_component* const part = parts.find(*mirrored->definition))
                add_mirrored_ghost(frame, *part, get_ghost_transform(frame, *mirrored, false));
    }
}

void draw_ghost_overlays(const c_editor_frame& frame)
{
    const std::vector<c_ghost_entry>& entries = frame.editor.placement.ghost_entries;
    ghost_parts parts(frame);
    for (const c_ghost_entry& entry : entries)
        if (c_editor_component* const part = parts.find(*entry.definition))
            draw_ghost_entry(frame, entry, *part);
    if (!entries.empty())
        draw_attachment_face(frame, entries[0]);
}

void draw_mirrored_ghosts(const c_editor_frame& frame)
{
    ghost_parts parts(frame);
    for (const c_ghost_entry& entry : frame.editor.placement.ghost_entries)
        if (const std::optional<c_ghost_entry> mirrored = frame.editor.placement.get_mirror_image(entry))
            if (c_editor_component* const part = parts.find(*mirrored->definition))
                draw_ghost_entry(frame, *mirrored, *part);
}

// Draws a marker for each axis next to a single part, on the side that faces the camera. The panels name the keys.
void draw_rotation_labels(const c_editor_frame& frame)
{
    const c_vehicle_editor& editor = frame.editor;
    const c_editor_placement& placement = editor.placement;
    if (editor.surroundings.is_interface_hidden || !editor.document.options.toggles[show_rotation_labels] ||
        placement.ghost_entries.size() != 1)
        return;
    const c_ghost_entry& entry = placement.ghost_entries[0];
    const mm_vec3d center = editor.document.to_world(entry.cell);
    const double distance = vec3d_distance(center, frame.get_eye());
    const c_voxel_box box = c_voxel_box::between(placement.placement.rotation * entry.definition->voxel_min,
                                                 placement.placement.rotation * entry.definition->voxel_max);
    for (uint32_t axis = 0; axis < 3; ++axis)
    {
        const bool is_positive = editor.camera.camera.forward[axis] <= 0;
        const double offset = (std::abs((is_positive ? box.max : box.min)[axis]) + 0.5) * voxel_size;
        mm_vec3 direction;
        direction[axis] = is_positive ? 1.0f : -1.0f;
        mm_mat4d turn, quarter_turn;
        mat4d_set_rotation_z_to_direction(turn, direction);
        mat4d_set_rotation_x(quarter_turn, pi_f64 / 2); // the marker points along y
        frame.overlays.add({.mesh = mesh_rotation_marker,
                            .transform = make_translation(center + vec3d_init_from_vec3(direction) * offset) * turn *
                                         quarter_turn * make_scaling(0.5 * distance, 0.1 * distance, 0.5 * distance),
                            .color = get_palette_color(palette_slot_gizmo_red + axis),
                            .is_on_top = true});
    }
}

namespace
{
// Draws an arrow at each port, the way that the contents flow.
void draw_port_arrows(const c_editor_frame& frame, const std::vector<c_round_port>& ports, const mm_mat4d& body)
{
    constexpr double mesh_length = 0.0063, mesh_radius = 0.0034, rim = 0.15; // `rim` is relative to the radius
    constexpr double length_factor = 0.08, radius_factor = 0.016;            // for each meter from the camera
    constexpr mm_color8 pipe_color = {255, 255, 255, 255}, rim_color = {20, 20, 20, 255};
    for (const c_round_port& port : ports)
    {
        const mm_vec3d facing = vec3d_init_from_vec3(vec3i_to_vec3(port.facing));
        const mm_vec3d face = editing::to_meters(port.beyond) - facing * (voxel_size / 2);
        const double distance = vec3d_distance(body * face, frame.get_eye());
        const double length = length_factor * distance, radius = radius_factor * distance;
        const bool is_inlet = port.node && port.node->mode == e_logic_node_mode::input;
        mm_mat4d turn, quarter_turn;
        mat4d_set_rotation_z_to_direction(turn, vec3i_to_vec3(port.facing) * (is_inlet ? -1.0f : 1.0f));
        mat4d_set_rotation_x(quarter_turn, pi_f64 / 2); // the arrow points along y
        const mm_mat4d tail = body * make_translation(face + facing * (is_inlet ? length : 0)) * turn * quarter_turn;
        const auto add_arrow = [&](double margin, mm_color8 color)
        {
            const double width = (radius + margin) / mesh_radius;
            frame.overlays.add({.mesh = mesh_move_arrow,
                                .transform = tail * make_translation({0, -margin, 0}) *
                                             make_scaling(width, (length + 3 * margin) / mesh_length, width),
                                .color = color,
                                .is_on_top = true});
        };
        add_arrow(rim * radius, rim_color);
        add_arrow(0, port.node ? get_logic_node_type_color(port.node->type) : pipe_color);
    }
}
} // namespace

// Shows the ports of the part that is placed, or of those that the select tool points at or has chosen.
void draw_port_arrows(const c_editor_frame& frame)
{
    const c_vehicle_editor& editor = frame.editor;
    const c_editor_placement& placement = editor.placement;
    if (editor.surroundings.is_interface_hidden || !editor.document.options.toggles[show_direction_arrows])
        return;
    if (editor.tool == e_editor_tool::place && !placement.ghost_entries.empty())
        draw_port_arrows(frame, placement.list_shown_ports(),
                         editor.document.get_body_transform(placement.ghost_entries[0].cell.body_id));
    if (editor.tool == e_editor_tool::select)
        for (const auto& cell : {editor.hovered_component, editor.selected_component})
            if (const c_editor_component* const part = cell ? editor.document.find(*cell) : nullptr;
                part && part->can_rename())
                draw_port_arrows(frame, placement.list_shown_ports(*part),
                                 editor.document.get_body_transform(cell->body_id));
}

void draw_erase_preview(const c_editor_frame& frame)
{
    const c_editor_document& document = frame.editor.document;
    std::set<const c_editor_component*> erased;
    for (const c_editor_cell& cell : frame.editor.placement.erase_targets)
    {
        const c_editor_component* const target = document.find(cell);
        if (!target)
            continue;
        erased.insert(target);
        if (const c_editor_component* const mirrored = document.find_mirrored_component(*target))
            erased.insert(mirrored);
    }
    for (const c_editor_component* const component : erased)
        draw_voxel_outline(frame, document.get_body_transform(component->body->unique_id), *component,
                           get_warning_color(frame, unavailable_opacity));
}

void draw_open_face_markers(const c_editor_frame& frame)
{
    for (const c_selection_grid::face_marker& marker : frame.editor.grid.open_face_markers)
        draw_voxel_face(frame, frame.editor.document.vehicle->transform, marker.voxel, marker.direction,
                        get_warning_color(frame),
                        /*is_on_top*/ true);
}
