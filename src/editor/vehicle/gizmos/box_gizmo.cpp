#include "editor/vehicle/gizmos/box_gizmo.h"

#include "editor/vehicle/view/overlay_list.h"
#include "foundation/math/transforms.h"

mm_vec3 c_editor_box_widget::get_box_face_normal(uint32_t handle)
{
    return handle < 3 ? get_axis_direction(handle) : -get_axis_direction(handle - 3);
}

double& c_editor_box_widget::get_box_face_coordinate(uint32_t handle, mm_aabb& box)
{
    return handle < 3 ? box.max[handle] : box.min[handle - 3];
}

// Returns the frame of a handle, which points along +y from the center of its side.
mm_mat4d c_editor_box_widget::get_handle_transform(uint32_t handle, const mm_mat4d& parent, const mm_aabb& box)
{
    mm_aabb sides = box;
    mm_vec3d center = (box.min + box.max) / 2;
    center[handle % 3] = get_box_face_coordinate(handle, sides);
    const mm_mat4d frame = parent * make_translation(center) * turn_y_to_axis(handle % 3);
    return handle < 3 ? frame : frame * make_scaling(1, -1, -1); // half a turn
}

void c_editor_box_widget::resize(const mm_mat4d& parent, mm_aabb& box, double step) const
{
    const mm_mat4d to_parent = mat4d_inverse(parent);
    const mm_vec3d moved = mat4d_transform_vector(to_parent, get_drag_along_axis());
    box = drag_start_box;
    double& coordinate = get_box_face_coordinate(hovered_part, box);
    coordinate = snap(coordinate + moved[hovered_part % 3], step);
}

bool c_editor_box_widget::update_pointer(const c_gizmo_pointer& pointer, const mm_mat4d& parent, mm_aabb& box,
                                         double step)
{
    if (is_dragging)
    {
        move_drag_point(pointer);
        resize(parent, box, step);
        return true;
    }
    const double half = cap_size / 2.0;
    picker picked(pointer.ray);
    for (uint32_t handle = 0; handle < handle_count; ++handle)
        picked.test(handle, get_handle_transform(handle, parent, box),
                    {{-half, 0, -half}, {half, stem_length + half, half}});
    hovered_part = picked.nearest_part;
    return is_hovered();
}

bool c_editor_box_widget::handle_mouse_button(const c_gizmo_pointer& pointer, int32_t button, bool is_press,
                                              const mm_mat4d& parent, mm_aabb& box, double step)
{
    if (button != 0 || is_press == is_dragging || !is_hovered())
        return false;
    if (is_press)
    {
        const mm_vec3 axis = mat4d_get_rotation(parent) * get_box_face_normal(hovered_part);
        begin_drag_along(pointer, mat4d_get_translation(get_handle_transform(hovered_part, parent, box)), axis);
        drag_start_box = box;
        return true;
    }
    is_dragging = false;
    resize(parent, box, step);
    return true;
}

bool c_editor_box_widget::cancel_drag(mm_aabb& box)
{
    if (!is_dragging)
        return false;
    is_dragging = false;
    box = drag_start_box;
    return true;
}

void c_editor_box_widget::render(c_overlay_list& overlays, const mm_mat4d& parent, const mm_aabb& box) const
{
    constexpr uint32_t hovered_handle = 14, dragged_handle = 15;
    for (uint32_t handle = 0; handle < handle_count; ++handle)
    {
        const mm_color8 color = get_palette_color(handle != hovered_part ? uint32_t{palette_slot_gizmo_box}
                                                  : is_dragging          ? dragged_handle
                                                                         : hovered_handle);
        const mm_mat4d frame = get_handle_transform(handle, parent, box);
        overlays.add(
            {.mesh = mesh_gizmo_box,
             .transform = frame * make_scaling(stem_width, stem_length, stem_width) * make_translation({0, 0.5, 0}),
             .color = color,
             .is_shaded = true});
        overlays.add({.mesh = mesh_gizmo_box,
                      .transform = frame * make_translation({0, stem_length, 0}) * make_scaling(cap_size),
                      .color = color,
                      .is_shaded = true});
    }
}
