#include "render/base/camera.h"

mm_vec2 mm_camera::project_to_screen(const mm_vec3d& point) const
{
    const mm_vec4d clip = view_projection_d * mm_vec4d{point, 1};
    return {static_cast<float>(clip.xyz.x / clip.w), static_cast<float>(clip.xyz.y / clip.w)};
}

bool mm_camera::is_behind_near_plane(const mm_vec3d& point) const
{
    const mm_vec3d ahead = vec3d_init_from_vec3(forward);
    return vec3d_dot(point - (mat4d_get_translation(transform) + ahead * near_distance), ahead) <= 0;
}

void mm_camera::update_view()
{
    const mm_mat3 axes = mat4d_get_rotation(transform);
    right = axes.columns[0];
    up = axes.columns[1];
    forward = axes.columns[2];

    view_d = {};
    for (uint32_t i = 0; i < 3; ++i)
        view_d.columns[i].xyz = {right[i], up[i], -forward[i]};
    view_d.columns[3].xyz = -mat4d_transform_vector(view_d, mat4d_get_translation(transform));
    view = mat4_init_from_mat4d(view_d);
    view_projection_d = mat4d_init_from_mat4(projection) * view_d;
    view_projection = projection * view;
}

// ---- Perspective ----

void mm_camera_perspective::update(float aspect)
{
    const float scale = 1 / std::tan(field_of_view / 2);
    const float depth = far_distance - near_distance;
    projection = {};
    projection(0, 0) = scale / aspect;
    projection(1, 1) = scale;
    projection(2, 2) = -(far_distance + near_distance) / depth;
    projection(2, 3) = -2 * far_distance * near_distance / depth;
    projection(3, 2) = -1;
    projection(3, 3) = 0;
    update_view();
}

mm_ray_dir mm_camera_perspective::screen_to_ray(mm_vec2 point, float aspect) const
{
    const float scale = std::tan(field_of_view / 2);
    return {mat4d_get_translation(transform),
            vec3_normalized(right * (scale * point.x * aspect) - up * (scale * point.y) + forward)};
}

// ---- Orthographic ----

void mm_camera_orthographic::set_bounds(float new_left, float new_right, float new_bottom, float new_top)
{
    left_bound = new_left;
    right_bound = new_right;
    bottom_bound = new_bottom;
    top_bound = new_top;
}

void mm_camera_orthographic::update(float aspect)
{
    const float width = right_bound - left_bound, height = top_bound - bottom_bound;
    const float depth = far_distance - near_distance;
    projection = {};
    projection(0, 0) = 2 / width;
    projection(1, 1) = 2 / height;
    projection(2, 2) = -2 / depth;
    projection(0, 3) = -(right_bound + left_bound) / width;
    projection(1, 3) = -(top_bound + bottom_bound) / height;
    projection(2, 3) = -(far_distance + near_distance) / depth;
    update_view();
}

mm_ray_dir mm_camera_orthographic::screen_to_ray(mm_vec2 point, float aspect) const
{
    const float across = left_bound + (right_bound - left_bound) * (point.x * 0.5f + 0.5f);
    const float upwards = bottom_bound + (top_bound - bottom_bound) * (point.y * 0.5f + 0.5f);
    return {mat4d_get_translation(transform) + vec3d_init_from_vec3(right * across + up * upwards), forward};
}
