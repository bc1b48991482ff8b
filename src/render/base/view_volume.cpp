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
