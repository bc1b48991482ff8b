#include "editor/vehicle/gizmos/axis_gizmos.h"

#include "editor/vehicle/view/overlay_list.h"
#include "foundation/math/transforms.h"
#include "foundation/math/values.h"
#include "render/base/camera.h"

namespace
{
// Returns the box between two distances along an axis.
mm_aabb make_box_along(uint32_t axis, double from, double to, double half_width)
{
    mm_aabb box = {{-half_width, -half_width, -half_width}, {half_width, half_width, half_width}};
    box.min[axis] = min(from, to);
    box.max[axis] = max(from, to);
    return box;
}

// Places a gizmo with the parent's position and the world's axes.
mm_mat4d get_move_origin(const mm_mat4d& parent, const mm_mat4d& target)
{
    return make_translation(parent * mat4d_get_translation(target));
}
} // namespace

// ---- Moving ----

bool c_editor_widget_move::is_mirrored(const mm_camera& camera, uint32_t axis) const
{
    return face_to_camera && camera.forward[axis] > 0;
}

bool c_editor_widget_move::update_pointer(const c_gizmo_pointer& pointer, const mm_mat4d& parent, mm_mat4d& target,
                                          double step)
{
    if (is_dragging)
    {
        move_drag_point(pointer);
        const mm_vec3d moved = mat4d_transform_vector(mat4d_inverse(parent), get_drag_along_axis());
        target = drag_start_transform;
        mm_vec3d& position = mat4d_get_translation(target);
        for (uint32_t axis = 0; axis < 3; ++axis)
            position[axis] = snap(position[axis] + moved[axis], step);
        return true;
    }
    const mm_mat4d origin = get_move_origin(parent, target);
    picker picked(pointer.ray);
    for (uint32_t axis = 0; axis < 3; ++axis)
        if (axis_shown[axis])
            picked.test(axis, origin,
                        make_box_along(axis, 0, is_mirrored(pointer.camera, axis) ? -gizmo_size : gizmo_size,
                                       0.1 * gizmo_size));
    hovered_part = picked.nearest_part;
    return is_hovered();
}

bool c_editor_widget_move::handle_mouse_button(const c_gizmo_pointer& pointer, int32_t button, bool is_press,
                                               const mm_mat4d& parent, const mm_mat4d& target)
{
    if (button != 0 || is_press == is_dragging || !is_hovered())
        return false;
    is_dragging = false;
    if (!is_press)
        return true;
    begin_drag_along(pointer, parent * mat4d_get_translation(target), get_axis_direction(hovered_part));
    drag_start_transform = target;
    return true;
}

bool c_editor_widget_move::cancel_drag(mm_mat4d& target)
{
    if (!is_dragging)
        return false;
    is_dragging = false;
    target = drag_start_transform;
    return true;
}

void c_editor_widget_move::render(c_overlay_list& overlays, const mm_camera& camera, const mm_mat4d& parent,
                                  const mm_mat4d& target) const
{
    const double length = 175.0 * gizmo_size;
    const mm_mat4d origin = get_move_origin(parent, target);
    for (uint32_t axis = 0; axis < 3; ++axis)
        if (axis_shown[axis])
            overlays.add(
                {.mesh = mesh_move_arrow,
                 .transform =
                     origin * turn_y_to_axis(axis) *
                     make_scaling(0.1 * length, is_mirrored(camera, axis) ? -0.9 * length : 0.9 * length, 0.1 * length),
                 .color = get_axis_color(axis),
                 .is_shaded = true,
                 .is_on_top = true});
}

// ---- Rotating ----

void c_editor_widget_rotate::update_pointer(const c_gizmo_pointer& pointer, mm_mat4d& target)
{
    if (!is_dragging)
    {
        picker picked(pointer.ray);
        for (uint32_t axis = 0; axis < 3; ++axis)
            if (axis_shown[axis])
                picked.test(axis, target, make_box_along(axis, -0.05 * gizmo_size, 0.05 * gizmo_size, gizmo_size));
        hovered_part = picked.nearest_part;
        return;
    }
    move_drag_point(pointer);
    const mm_vec3d& center = mat4d_get_translation(target);
    const mm_vec3 from = vec3_init_from_vec3d(drag_start_point - center);
    const mm_vec3 to = vec3_init_from_vec3d(drag_point - center);
    constexpr float min_distance_squared = 0.0001f;
    if (!(vec3_length_squared(from) > min_distance_squared && vec3_length_squared(to) > min_distance_squared))
        return;
    const float angle = std::atan2(vec3_dot(vec3_cross(from, to), drag_axis), vec3_dot(from, to));
    mm_mat4d turn;
    mat4d_set_rotation_axis_angle(turn, vec3d_init_from_vec3(drag_axis), angle);
    mm_mat3 rotation = mat4d_get_rotation(turn) * mat4d_get_rotation(target);
    for (mm_vec3& column : rotation.columns)
        column = vec3_normalized(column);
    mat4d_set_rotation(target, rotation);
    drag_start_point = drag_point; // the next move turns from here
}

bool c_editor_widget_rotate::handle_mouse_button(const c_gizmo_pointer& pointer, int32_t button, bool is_press,
                                                 const mm_mat4d& target)
{
    if (button != 0)
        return false;
    is_dragging = false;
    if (is_press && is_hovered())
        begin_drag_around(pointer, mat4d_get_translation(target),
                          mat4d_get_rotation(target) * get_axis_direction(hovered_part));
    return is_dragging;
}

void c_editor_widget_rotate::render(c_overlay_list& overlays, const mm_mat4d& target) const
{
    for (uint32_t axis = 0; axis < 3; ++axis)
        if (axis_shown[axis])
            overlays.add({.mesh = mesh_rotate_ring,
                          .transform = target * turn_y_to_axis(axis) * make_scaling(2 * gizmo_size),
                          .color = get_axis_color(axis),
                          .is_shaded = true,
                          .is_on_top = true});
}

// ---- Scaling ----

void c_editor_widget_scale::update_pointer(const c_gizmo_pointer& pointer, const mm_mat4d& transform, mm_aabb& box)
{
    if (!is_dragging)
    {
        const double edge = handle_size * gizmo_size;
        picker picked(pointer.ray);
        for (uint32_t axis = 0; axis < 3; ++axis)
        {
            const double half = (box.max[axis] - box.min[axis]) / 2;
            if (axis_shown[axis])
                picked.test(axis, transform, make_box_along(axis, half - edge, half, edge / 2));
        }
        hovered_part = picked.nearest_part;
        return;
    }
    move_drag_point(pointer);
    const mm_vec3d& center = mat4d_get_translation(transform);
    const double distance = vec3d_distance(drag_point, drag_start_point);
    if (!(distance > 0.0001))
        return;
    const bool is_outward = vec3d_distance(center, drag_point) >= vec3d_distance(center, drag_start_point);
    box.max[hovered_part] += is_outward ? distance : -distance;
    box.min[hovered_part] -= is_outward ? distance : -distance;
    drag_start_point = drag_point;
}

bool c_editor_widget_scale::handle_mouse_button(const c_gizmo_pointer& pointer, int32_t button, bool is_press,
                                                const mm_mat4d& transform)
{
    if (button != 0)
        return false;
    is_dragging = false;
    if (is_press && is_hovered())
        begin_drag_along(pointer, mat4d_get_translation(transform),
                         mat4d_get_rotation(transform) * get_axis_direction(hovered_part));
    return is_dragging;
}

void c_editor_widget_scale::render(c_overlay_list& overlays, const mm_mat4d& transform, const mm_aabb& box) const
{
    const double edge = handle_size * gizmo_size, width = 0.05 * gizmo_size;
    for (uint32_t axis = 0; axis < 3; ++axis)
    {
        if (!axis_shown[axis])
            continue;
        const double half = (box.max[axis] - box.min[axis]) / 2;
        mm_vec3d handle;
        handle[axis] = half - edge / 2;
        const c_overlay_item part = {
            .mesh = mesh_gizmo_box, .color = get_axis_color(axis), .is_shaded = true, .is_on_top = true};
        c_overlay_item stem = part, cube = part;
        stem.transform =
            transform * turn_y_to_axis(axis) * make_scaling(width, half, width) * make_translation({0, 0.5, 0});
        cube.transform = transform * make_translation(handle) * make_scaling(edge);
        overlays.add(stem);
        overlays.add(cube);
    }
}
