#include "physics/shapes/convex_hull.h"
#include "vehicle/body/voxels/vehicle_body_physics_cells.h"

namespace
{

constexpr float parallel = 0.99f; // planes whose normals have a larger cosine count as parallel
constexpr float no_crossing = 1.1920929e-7f;

bool are_parallel(const mm_plane& a, const mm_plane& b)
{
    return std::abs(vec3_dot(a.normal, b.normal)) >= parallel;
}

double height_of(const mm_plane& plane, const mm_vec3d& point)
{
    return vec3d_dot(vec3d_init_from_vec3(plane.normal), point);
}

// Moves a point along a direction onto the plane. Returns false if the direction is parallel to the plane.
bool move_to_plane(mm_vec3d& point, const mm_vec3& direction, const mm_plane& plane)
{
    const float approach = vec3_dot(direction, plane.normal);
    if (std::abs(approach) <= no_crossing)
        return false;
    point += vec3d_init_from_vec3(direction) * ((plane.distance - height_of(plane, point)) / approach);
    return true;
}

bool find_corner(const mm_plane& a, const mm_plane& b, const mm_plane& c, mm_vec3d& corner)
{
    if (are_parallel(a, b) || are_parallel(b, c) || are_parallel(c, a))
        return false;
    const mm_vec3 line = vec3_normalized(vec3_cross(a.normal, b.normal));
    corner = vec3d_init_from_vec3(a.normal) * a.distance;
    return move_to_plane(corner, vec3_normalized(vec3_cross(line, a.normal)), b) && move_to_plane(corner, line, c);
}

} // namespace

std::unique_ptr<btConvexShape> build_hull_from_planes(const std::vector<mm_plane>& planes)
{
    std::vector<mm_vec3d> corners;
    const auto add_corner = [&](const mm_vec3d& corner)
    {
        for (const mm_plane& plane : planes)
            if (height_of(plane, corner) > plane.distance + 0.00001)
                return;
        for (const mm_vec3d& other : corners)
            if (vec3d_distance_squared(corner, other) < 0.00001)
                return;
        corners.push_back(corner);
    };
    mm_vec3d corner;
    for (size_t a = 0; a < planes.size(); ++a)
        for (size_t b = a + 1; b < planes.size(); ++b)
            for (size_t c = b + 1; c < planes.size(); ++c)
                if (find_corner(planes[a], planes[b], planes[c], corner))
                    add_corner(corner);
    if (corners.size() <= 3)
        return nullptr;
    auto hull = std::make_unique<mm_physics_scene_object_convex_mesh::convex_hull>(corners, planes);
    hull->initializePolyhedralFeatures(0);
    return hull;
}
