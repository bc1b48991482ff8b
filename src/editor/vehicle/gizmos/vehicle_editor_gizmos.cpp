#include "editor/vehicle/gizmos/vehicle_editor_gizmos.h"

#include "editor/vehicle/vehicle_editor.h"
#include "foundation/math/transforms.h"

namespace
{
// A voxel is centered on its position, but the selection grid's box starts there.
constexpr mm_vec3d grid_box_offset = {-voxel_size / 2, -voxel_size / 2, -voxel_size / 2};
} // namespace

c_gizmo_pointer c_vehicle_editor_gizmos::make_pointer(mm_vec2 position) const
{
    const mm_camera& camera = editor->camera.camera;
    return {camera, camera.screen_to_ray(position, editor->surroundings.aspect)};
}

// ---- Visibility and frames ----

bool c_vehicle_editor_gizmos::is_section_shown() const
{
    return editor->document.section && editor->document.section.is_widget_visible && editor->is_building_tool();
}

bool c_vehicle_editor_gizmos::is_symmetry_shown() const
{
    return editor->document.symmetry && editor->document.symmetry.is_widget_visible;
}

// The modifiers turn clicks on components into changes of the empty grid.
bool c_vehicle_editor_gizmos::is_grid_widget_shown() const
{
    const c_selection_grid& grid = editor->grid;
    const bool is_picking = (editor->ctrl_down || editor->shift_down) && editor->hovered_component && !grid.has_content;
    return editor->tool == e_editor_tool::selection_grid && !is_picking && !(grid.is_resizing && grid.has_content);
}

mm_mat4d c_vehicle_editor_gizmos::get_vehicle_center() const
{
    const mm_aabb bounds = editing::get_bounds(*editor->document.vehicle);
    return make_translation(editor->document.vehicle->transform * ((bounds.min + bounds.max) / 2));
}

mm_mat4d c_vehicle_editor_gizmos::get_grid_frame() const
{
    return editor->document.vehicle->transform * editor->grid.content_transform * editor->grid.transform *
           make_translation(grid_box_offset);
}

mm_mat4d& c_vehicle_editor_gizmos::get_grid_target() const
{
    return editor->grid.has_content ? editor->grid.content_transform : editor->grid.transform;
}

mm_mat4d c_vehicle_editor_gizmos::get_grid_widget_parent() const
{
    const c_selection_grid& grid = editor->grid;
    return editor->document.vehicle->transform * (grid.has_content ? grid.transform : grid.content_transform) *
           make_translation((grid.box.min + grid.box.max) / 2 + grid_box_offset);
}

// ---- Input ----

void c_vehicle_editor_gizmos::on_mouse_move(mm_vec2 pointer_position)
{
    if (editor->page != e_editor_page::main)
        return;
    const c_gizmo_pointer pointer = make_pointer(pointer_position);
    const mm_mat4d& vehicle = editor->document.vehicle->transform;
    if (is_section_shown() &&
        section_widget.update_pointer(pointer, vehicle, editor->document.section.transform, voxel_size))
        return editor->document.clamp_plane(editor->document.section);
    if (is_symmetry_shown() &&
        symmetry_widget.update_pointer(pointer, vehicle, editor->document.symmetry.transform, voxel_size))
        return editor->document.clamp_plane(editor->document.symmetry);
    if (is_grid_widget_shown())
        update_grid_widget(pointer);
    if (editor->tool == e_editor_tool::move)
        update_vehicle_widget(pointer);
}

void c_vehicle_editor_gizmos::update_grid_widget(const c_gizmo_pointer& pointer)
{
    c_selection_grid& grid = editor->grid;
    if (grid.is_resizing)
    {
        if (box_widget.update_pointer(pointer, get_grid_frame(), grid.box, voxel_size))
            grid.update_cells();
        return;
    }
    const mm_vec3i previous = grid.get_offset();
    if (!grid_widget.update_pointer(pointer, get_grid_widget_parent(), get_grid_target(), voxel_size))
        return;
    if (!grid.has_content)
        grid.update_cells();
    else if (grid.get_offset() != previous)
        grid.update_open_face_markers();
}

void c_vehicle_editor_gizmos::update_vehicle_widget(const c_gizmo_pointer& pointer)
{
    const mm_mat4d center = get_vehicle_center();
    mm_mat4d target = center;
    if (vehicle_widget.update_pointer(pointer, {}, target, /*step*/ 0) && vehicle_widget.is_dragging)
        editor->document.clamp_vehicle_to_grid(editor->document.get_vehicle_offset() + mat4d_get_translation(target) -
                                               mat4d_get_translation(center));
}

bool c_vehicle_editor_gizmos::on_mouse_button(mm_vec2 pointer_position, int32_t button, bool is_press)
{
    const c_gizmo_pointer pointer = make_pointer(pointer_position);
    const mm_mat4d& vehicle = editor->document.vehicle->transform;
    c_selection_grid& grid = editor->grid;
    const auto pass_to =
        [&](c_editor_widget_move& widget, bool is_shown, const mm_mat4d& parent, const mm_mat4d& target)
    {
        // A drag also ends if the gizmo has disappeared.
        return (is_shown || widget.is_dragging) &&
               widget.handle_mouse_button(pointer, button, is_press && is_shown, parent, target);
    };
    if (pass_to(vehicle_widget, editor->tool == e_editor_tool::move, {}, get_vehicle_center()) ||
        pass_to(section_widget, is_section_shown(), vehicle, editor->document.section.transform) ||
        pass_to(symmetry_widget, is_symmetry_shown(), vehicle, editor->document.symmetry.transform) ||
        pass_to(grid_widget, is_grid_widget_shown() && !grid.is_resizing, get_grid_widget_parent(), get_grid_target()))
        return true;
    const bool is_box_shown = is_grid_widget_shown() && grid.is_resizing;
    if (!(is_box_shown || box_widget.is_dragging) ||
        !box_widget.handle_mouse_button(pointer, button, is_press && is_box_shown, get_grid_frame(), grid.box,
                                        voxel_size))
        return false;
    grid.update_cells();
    return true;
}

bool c_vehicle_editor_gizmos::cancel_drag()
{
    c_editor_document& document = editor->document;
    c_selection_grid& grid = editor->grid;
    mm_mat4d center = get_vehicle_center();
    const mm_vec3d dragged_center = mat4d_get_translation(center);
    if (vehicle_widget.cancel_drag(center))
        document.clamp_vehicle_to_grid(document.get_vehicle_offset() + mat4d_get_translation(center) - dragged_center);
    else if (section_widget.cancel_drag(document.section.transform))
        document.clamp_plane(document.section);
    else if (symmetry_widget.cancel_drag(document.symmetry.transform))
        document.clamp_plane(document.symmetry);
    else if (!grid_widget.cancel_drag(get_grid_target()) && !box_widget.cancel_drag(grid.box))
        return false;
    else if (grid.has_content)
        grid.update_open_face_markers();
    else
        grid.update_cells();
    return true;
}

// ---- Drawing ----

void c_vehicle_editor_gizmos::render_vehicle_widget(c_overlay_list& overlays) const
{
    if (editor->tool == e_editor_tool::move)
        vehicle_widget.render(overlays, editor->camera.camera, {}, get_vehicle_center());
}

void c_vehicle_editor_gizmos::render_section_widget(c_overlay_list& overlays) const
{
    section_widget.render(overlays, editor->camera.camera, editor->document.vehicle->transform,
                          editor->document.section.transform);
}

void c_vehicle_editor_gizmos::render_symmetry_widget(c_overlay_list& overlays) const
{
    symmetry_widget.render(overlays, editor->camera.camera, editor->document.vehicle->transform,
                           editor->document.symmetry.transform);
}

void c_vehicle_editor_gizmos::render_grid_widget(c_overlay_list& overlays) const
{
    if (!is_grid_widget_shown())
        return;
    if (editor->grid.is_resizing)
        box_widget.render(overlays, get_grid_frame(), editor->grid.box);
    else
        grid_widget.render(overlays, editor->camera.camera, get_grid_widget_parent(), get_grid_target());
}
