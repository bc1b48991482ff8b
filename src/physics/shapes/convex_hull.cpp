#include "physics/shapes/convex_hull.h"

#include "physics/library/conversion.h"
#include "physics/library/library_setup.h"

mm_physics_scene_object_convex_mesh::convex_hull::convex_hull(std::span<const mm_vec3d> points,
                                                              std::span<const mm_plane> faces)
    : btConvexHullShape(points.empty() ? nullptr : &points[0].x, static_cast<int>(points.size()), sizeof(mm_vec3d))
{
    for (const mm_plane& face : faces)
        add_face(points, face);
    for (uint32_t i = 0; faces.empty() && i < points.size(); ++i)
        edges.push_back(i);
}

void mm_physics_scene_object_convex_mesh::convex_hull::getEdge(int i, btVector3& a, btVector3& b) const
{
    a = getScaledPoint(static_cast<int>(edges[2 * i]));
    b = getScaledPoint(static_cast<int>(edges[2 * i + 1]));
}

// Sorts the points on the face around its outline, and adds the resulting edges and triangles.
void mm_physics_scene_object_convex_mesh::convex_hull::add_face(std::span<const mm_vec3d> points, const mm_plane& face)
{
    struct corner
    {
        uint32_t point;
        float angle;
    };
    std::vector<corner> corners;
    const auto position = [&](uint32_t i) { return vec3_init_from_vec3d(points[i]); };
    for (uint32_t i = 0; i < points.size(); ++i)
        if (std::abs(vec3_dot(position(i), face.normal) - face.distance) < 0.01)
            corners.push_back({i, 0});
    if (corners.size() < 3)
        return;

    const mm_vec3 side = std::abs(face.normal.y) > 0.9f ? mm_vec3{1, 0, 0} : mm_vec3{0, 1, 0};
    const mm_vec3 u = vec3_normalized(vec3_cross(face.normal, side));
    const mm_vec3 v = vec3_cross(u, face.normal);
    const auto along_u = [&](const corner& c) { return vec3_dot(u, position(c.point)); };
    const auto first = std::min_element(corners.begin(), corners.end(),
                                        [&](const corner& a, const corner& b) { return along_u(a) < along_u(b); });
    std::rotate(corners.begin(), first, first + 1);
    const mm_vec3 pivot = position(corners[0].point);
    for (size_t i = 1; i < corners.size(); ++i)
    {
        const mm_vec3 direction = vec3_normalized(position(corners[i].point) - pivot);
        corners[i].angle = vec2_signed_angle({vec3_dot(u, direction), vec3_dot(v, direction)}, {1, 0});
    }
    std::stable_sort(corners.begin() + 1, corners.end(),
                     [](const corner& a, const corner& b) { return a.angle < b.angle; });

    for (size_t i = 0; i < corners.size(); ++i)
    {
        const auto [low, high] = std::minmax({corners[i].point, corners[(i + 1) % corners.size()].point});
        bool known = false;
        for (uint32_t edge = 0; edge < edges.count() && !known; edge += 2)
            known = edges[edge] == low && edges[edge + 1] == high;
        if (!known)
        {
            edges.push_back(low);
            edges.push_back(high);
        }
    }
    for (size_t i = 2; i < corners.size(); ++i)
        for (const size_t corner : {size_t(0), i - 1, i})
            face_triangles.push_back(corners[corner].point);
}
