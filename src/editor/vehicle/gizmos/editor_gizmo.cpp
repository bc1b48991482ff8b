#include "editor/vehicle/gizmos/editor_gizmo.h"

#include "foundation/math/values.h"
#include "render/base/camera.h"

c_editor_gizmo::picker::picker(const mm_ray_dir& ray)
    : segment{ray.origin, ray.origin + vec3d_init_from_vec3(ray.direction) * 1000.0},
      nearest_distance(std::numeric_limits<float>::max())
{
}

void c_editor_gizmo::picker::test(uint32_t part, const mm_mat4d& transform, const mm_aabb& box)
{
    mm_ray_hit hit;
    if (!ray_hit_oriented_box({transform, box}, segment, hit) || !(hit.distance < nearest_distance))
        return;
    nearest_distance = hit.distance;
    nearest_part = part;
}

void c_editor_gizmo::begin_drag(const c_gizmo_pointer& pointer, const mm_vec3d& origin, const mm_vec3& normal)
{
    is_dragging = true;
    drag_plane = plane_init(origin, normal);
    move_drag_point(pointer);
    drag_start_point = drag_point;
}

void c_editor_gizmo::begin_drag_along(const c_gizmo_pointer& pointer, const mm_vec3d& origin, const mm_vec3& axis)
{
    drag_axis = axis;
    mm_vec3 across = vec3_cross(pointer.camera.forward, axis);
    across = vec3_length_squared(across) > 0 ? vec3_normalized(across) : mm_vec3{1, 0, 0};
    begin_drag(pointer, origin, vec3_cross(across, axis));
}

void c_editor_gizmo::begin_drag_around(const c_gizmo_pointer& pointer, const mm_vec3d& origin, const mm_vec3& axis)
{
    drag_axis = axis;
    begin_drag(pointer, origin, axis);
}

void c_editor_gizmo::move_drag_point(const c_gizmo_pointer& pointer)
{
    const mm_vec3d normal = vec3d_init_from_vec3(drag_plane.normal);
    const mm_vec3d direction = vec3d_init_from_vec3(pointer.ray.direction);
    const double slope = vec3d_dot(normal, direction);
    if (std::abs(slope) > std::numeric_limits<float>::epsilon())
        drag_point =
            pointer.ray.origin + direction * ((drag_plane.distance - vec3d_dot(normal, pointer.ray.origin)) / slope);
}

mm_vec3d c_editor_gizmo::get_drag_along_axis() const
{
    const mm_vec3d axis = vec3d_init_from_vec3(drag_axis);
    return axis * vec3d_dot(drag_point - drag_start_point, axis);
}

mm_vec3 c_editor_gizmo::get_axis_direction(uint32_t axis)
{
    mm_vec3 direction;
    direction[axis] = 1;
    return direction;
}

double c_editor_gizmo::snap(double value, double step)
{
    return step > 0 ? std::floor(value * (1 / step) + 0.5) * step : value;
}

mm_mat4d c_editor_gizmo::turn_y_to_axis(uint32_t axis)
{
    mm_mat4d turn;
    if (axis == 0)
        mat4d_set_rotation_z(turn, -pi_f64 / 2);
    else if (axis == 2)
        mat4d_set_rotation_x(turn, pi_f64 / 2);
    return turn;
}

mm_color8 c_editor_gizmo::get_axis_color(uint32_t axis) const
{
    constexpr uint32_t dragged_part = 16;
    if (axis != hovered_part)
        return get_palette_color(palette_slot_gizmo_red + axis);
    return get_palette_color(is_dragging ? dragged_part : palette_slot_gizmo_yellow);
}
