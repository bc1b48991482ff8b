// Boxes, planes, segments, rays, spheres and triangles, and the tests between them.
//
// Positions are double precision, directions and normals single precision. A test that finds nothing returns false and
// leaves its output alone, except where it says otherwise.
#pragma once

#include "foundation/math/matrix.h"

struct mm_aabb
{
    mm_vec3d min, max;

    constexpr bool operator==(const mm_aabb&) const = default;
};

// The points p with dot(normal, p) = distance; the normal is a unit vector.
struct mm_plane
{
    double distance = 0;
    mm_vec3 normal = {1, 0, 0};
};

// A segment between two points.
struct mm_ray
{
    mm_vec3d from;
    mm_vec3d to = {1, 0, 0};
};

struct mm_ray_dir
{
    mm_vec3d origin;
    mm_vec3 direction = {1, 0, 0};
};

struct mm_sphere
{
    mm_vec3d center;
    float radius = 1;
};

struct mm_triangle_vertex
{
    mm_vec3d position;
    mm_vec3 normal;
};

struct mm_triangle
{
    mm_triangle_vertex vertices[3] = {{{}, {0, 0, -1}}, {{}, {0, 0, -1}}, {{}, {0, 0, -1}}};
};

// A box given in its own frame and placed in the world by the transform.
struct mm_oriented_box
{
    mm_mat4d transform;
    mm_aabb local_box;
};

struct mm_ray_hit
{
    mm_vec3d point;
    mm_vec3 normal;
    float distance = 0; // each test documents its meaning
};

// Keep each operation on one line.
// clang-format off

// ---- construction ----

constexpr mm_aabb aabb_init_zero() { return {}; }
constexpr mm_aabb aabb_init(const mm_vec3d& min, const mm_vec3d& max) { return {min, max}; }
constexpr mm_plane plane_init_default() { return {}; }
constexpr mm_plane plane_init(const mm_vec3d& point, const mm_vec3& normal) {
    return {vec3d_dot(vec3d_init_from_vec3(normal), point), normal};
}
// The normal follows the right-hand rule on the order of the points.
mm_plane plane_from_points(const mm_vec3d& p0, const mm_vec3d& p1, const mm_vec3d& p2);
constexpr mm_ray ray_init_default() { return {}; }
constexpr mm_ray_dir ray_dir_init_default() { return {}; }
inline mm_ray_dir ray_dir_from_points(const mm_vec3d& from, const mm_vec3d& to) {
    return {from, vec3_normalized(vec3_init_from_vec3d(to - from))};
}
constexpr mm_sphere sphere_init_default() { return {}; }
constexpr mm_sphere sphere_init(const mm_vec3d& center, float radius) { return {center, radius}; }
constexpr mm_triangle triangle_init_default() { return {}; }
constexpr mm_triangle_vertex triangle_vertex_init_default() { return {}; }

// clang-format on

// ---- boxes and planes ----

// The box around the eight transformed corners.
mm_aabb aabb_transform(const mm_mat4d& matrix, const mm_aabb& box);
inline void aabb_set_transformed(mm_aabb& out, const mm_mat4d& matrix, const mm_aabb& box)
{
    out = aabb_transform(matrix, box);
}

// True when the whole box lies on the negative side of the plane; a box that touches the plane does not.
constexpr bool aabb_outside_plane(const mm_aabb& box, const mm_plane& plane)
{
    const mm_vec3& n = plane.normal;
    const mm_vec3d farthest = {n.x > 0 ? box.max.x : box.min.x, n.y > 0 ? box.max.y : box.min.y,
                               n.z > 0 ? box.max.z : box.min.z};
    return plane.distance > vec3d_dot(vec3d_init_from_vec3(n), farthest);
}

constexpr bool plane_point_above(const mm_vec3d& point, const mm_plane& plane, float margin)
{
    return vec3d_dot(vec3d_init_from_vec3(plane.normal), point) + margin > plane.distance;
}

// ---- hits ----

// Where the line through the segment crosses the plane, even beyond the segment's ends.
bool segment_plane_intersect(const mm_ray& segment, const mm_plane& plane, mm_vec3d& point);

// The first face that the segment enters; a start inside the box is itself the hit. The hit's distance is the squared
// distance from the segment's start.
bool segment_box_hit(const mm_aabb& box, const mm_ray& segment, mm_ray_hit& hit);

// As segment_box_hit, with point and normal in the world and the distance as measured in the box's frame.
bool ray_hit_oriented_box(const mm_oriented_box& box, const mm_ray& segment, mm_ray_hit& hit);

// Points on the surface count as inside.
bool oriented_box_contains_point(double x, double y, double z, const mm_oriented_box& box);

// Touching boxes overlap. Both boxes count as symmetric about their own origin: only local_box.max is read.
bool oriented_box_overlap(const mm_oriented_box& a, const mm_oriented_box& b);

// The hit's distance is the ray parameter. A ray from inside hits where it leaves.
bool ray_dir_sphere_intersect(const mm_ray_dir& ray, const mm_sphere& sphere, mm_ray_hit& hit);

// Hits only from the back, along the counter-clockwise normal. The hit's distance is the ray parameter; its normal is
// blended from the corners and not normalized.
bool ray_dir_triangle_intersect(const mm_ray_dir& ray, const mm_triangle& triangle, mm_ray_hit& hit);

// ---- helpers ----

// The segment's point nearest to point, and its parameter t in [0, 1]; length is the segment's length.
void segment_closest_point(const mm_vec3d& point, const mm_ray& segment, float length, mm_vec3d& closest, float& t);

// A sphere around eight points, not always the smallest.
void bounding_sphere_of_corners(const mm_vec3d (&corners)[8], mm_sphere& sphere);

// Where the segment (x0, y0) to (x1, y1) crosses the border of the rectangle with the opposite corners (e, f) and
// (g, h); of several crossings the first in the order of the edges, not the nearest.
bool segment2d_rect_crossing(mm_vec2& point, float x0, float y0, float x1, float y1, float e, float f, float g,
                             float h);
