#include "render/base/view_volume.h"

#include "render/base/camera.h"
#include "render/base/immediate_drawing.h"

#include <cfloat>

c_view_planes build_box_view_planes(const mm_camera_orthographic& camera)
{
    const auto bound = [&](const mm_vec3& axis, float extent, float side)
    {
        const mm_vec3d point = mat4d_get_translation(camera.transform) + vec3d_init_from_vec3(axis * extent);
        return plane_init(point, vec3_normalized(axis * side));
    };
    return {bound(camera.forward, camera.near_distance, 1), bound(camera.forward, camera.far_distance, -1),
            bound(camera.up, camera.top_bound, -1),         bound(camera.right, camera.right_bound, -1),
            bound(camera.up, camera.bottom_bound, 1),       bound(camera.right, camera.left_bound, 1)};
}

bool box_intersects_view_planes(const c_view_planes& planes, const mm_aabb& box)
{
    for (const c_view_plane& plane : planes)
    {
        double reach = 0; // of the corner furthest along the normal
        for (uint32_t axis = 0; axis < 3; ++axis)
            reach += plane.normal[axis] * (plane.normal[axis] > 0 ? box.max[axis] : box.min[axis]);
        if (plane.distance > reach)
            return false;
    }
    return true;
}

mm_vec3d intersect_three_planes(const c_view_plane& a, const c_view_plane& b, const c_view_plane& c)
{
    const float determinant = vec3_dot(a.normal, vec3_cross(b.normal, c.normal));
    if (!(std::abs(determinant) > FLT_EPSILON))
        return {};
    const auto term = [](const c_view_plane& own, const c_view_plane& next, const c_view_plane& last)
    { return vec3d_init_from_vec3(vec3_cross(next.normal, last.normal)) * own.distance; };
    return (term(a, b, c) + term(b, c, a) + term(c, a, b)) / double{determinant};
}

void draw_view_volume(const c_view_planes& planes, mm_immediate_drawing& drawing, const mm_camera& camera)
{
    constexpr mm_color8 edge_color = {255, 0, 255, 255}, slice_color = {100, 0, 100, 100};
    constexpr uint32_t sides[4][2] = {{5, 2}, {3, 2}, {3, 4}, {5, 4}}; // around the view direction
    mm_vec3d near[4], far[4];
    for (uint32_t i = 0; i < 4; ++i)
    {
        near[i] = intersect_three_planes(planes[0], planes[sides[i][0]], planes[sides[i][1]]);
        far[i] = intersect_three_planes(planes[1], planes[sides[i][0]], planes[sides[i][1]]);
    }
    const auto draw_slice = [&](double t, mm_color8 color)
    {
        const auto corner = [&](uint32_t i) { return near[i] + (far[i] - near[i]) * t; };
        drawing.draw_quad_outline(camera, {}, corner(0), corner(1), corner(2), corner(3), color);
    };
    draw_slice(0, edge_color);
    draw_slice(1, edge_color);
    for (double t = 0.01; t < 0.95; t *= 1.5)
        draw_slice(t, slice_color);
    for (uint32_t i = 0; i < 4; ++i)
        drawing.draw_line(camera, near[i], far[i], edge_color);
}
