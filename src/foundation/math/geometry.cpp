#include "foundation/math/geometry.h"

#include <initializer_list>
#include <limits>
#include <utility>

#include "foundation/math/values.h"

namespace
{

double dot(const mm_vec3& a, const mm_vec3d& b)
{
    return vec3d_dot(vec3d_init_from_vec3(a), b);
}

} // namespace

mm_plane plane_from_points(const mm_vec3d& p0, const mm_vec3d& p1, const mm_vec3d& p2)
{
    return plane_init(p0, vec3_normalized(vec3_init_from_vec3d(vec3d_cross(p1 - p0, p2 - p0))));
}

mm_aabb aabb_transform(const mm_mat4d& matrix, const mm_aabb& box)
{
    // A corner is a sum of one product per axis, so the smallest sum is the sum of the smallest products.
    mm_aabb out;
    for (uint32_t axis = 0; axis < 3; ++axis)
    {
        const mm_vec3d at_min = matrix.columns[axis].xyz * box.min[axis];
        const mm_vec3d at_max = matrix.columns[axis].xyz * box.max[axis];
        out.min += vec3d_min(at_min, at_max);
        out.max += vec3d_max(at_min, at_max);
    }
    out.min += mat4d_get_translation(matrix);
    out.max += mat4d_get_translation(matrix);
    return out;
}

bool segment_plane_intersect(const mm_ray& segment, const mm_plane& plane, mm_vec3d& point)
{
    const mm_vec3d along = segment.to - segment.from;
    const float approach = static_cast<float>(dot(plane.normal, along));
    if (!(std::fabs(approach) > std::numeric_limits<float>::epsilon()))
        return false;
    const float start = static_cast<float>(dot(plane.normal, segment.from));
    point = segment.from + along * ((plane.distance - start) / approach);
    return true;
}

bool segment_box_hit(const mm_aabb& box, const mm_ray& segment, mm_ray_hit& hit)
{
    const mm_vec3d& from = segment.from;
    const mm_vec3d& to = segment.to;
    bool starts_inside = true;
    for (uint32_t axis = 0; axis < 3; ++axis)
    {
        if ((from[axis] < box.min[axis] && to[axis] < box.min[axis]) ||
            (from[axis] > box.max[axis] && to[axis] > box.max[axis]))
            return false;
        starts_inside = starts_inside && from[axis] > box.min[axis] && from[axis] < box.max[axis];
    }
    if (starts_inside)
    {
        hit = {from, {0, 1, 0}, 0};
        return true;
    }

    bool found = false;
    float nearest = std::numeric_limits<float>::max();
    for (uint32_t axis = 0; axis < 3; ++axis)
    {
        for (const bool is_max_face : {false, true})
        {
            const double face = is_max_face ? box.max[axis] : box.min[axis];
            const double start = from[axis] - face;
            const double end = to[axis] - face;
            if (!(end * start < 0))
                continue;
            const mm_vec3d point = from + (to - from) * (-start / (end - start));
            const uint32_t u = (axis + 1) % 3;
            const uint32_t v = (axis + 2) % 3;
            if (!(point[u] > box.min[u] && point[u] < box.max[u] && point[v] > box.min[v] && point[v] < box.max[v]))
                continue;
            const float distance = static_cast<float>(vec3d_distance_squared(from, point));
            if (distance < nearest)
            {
                found = true;
                nearest = distance;
                hit = {point, {}, distance};
                hit.normal[axis] = is_max_face ? 1.0f : -1.0f;
            }
        }
    }
    return found;
}

bool ray_hit_oriented_box(const mm_oriented_box& box, const mm_ray& segment, mm_ray_hit& hit)
{
    const mm_mat4d to_box = mat4d_inverse(box.transform);
    if (!segment_box_hit(box.local_box, {to_box * segment.from, to_box * segment.to}, hit))
        return false;
    hit.point = box.transform * hit.point;
    hit.normal = vec3_init_from_vec3d(mat4d_transform_vector(box.transform, vec3d_init_from_vec3(hit.normal)));
    return true;
}

bool oriented_box_contains_point(double x, double y, double z, const mm_oriented_box& box)
{
    const mm_vec3d p = mat4d_inverse_transform_point(box.transform, {x, y, z});
    const mm_aabb& local = box.local_box;
    return p.x >= local.min.x && p.x <= local.max.x && p.y >= local.min.y && p.y <= local.max.y && p.z >= local.min.z &&
           p.z <= local.max.z;
}

bool oriented_box_overlap(const mm_oriented_box& a, const mm_oriented_box& b)
{
    const mm_mat3 axes_a = mat4d_get_rotation(a.transform);
    const mm_mat3 axes_b = mat4d_get_rotation(b.transform);
    const mm_vec3 half_a = vec3_init_from_vec3d(a.local_box.max);
    const mm_vec3 half_b = vec3_init_from_vec3d(b.local_box.max);
    const mm_vec3 between =
        vec3_init_from_vec3d(mat4d_get_translation(b.transform) - mat4d_get_translation(a.transform));

    const auto separates = [&](const mm_vec3& axis)
    {
        float reach = 0;
        for (uint32_t i = 0; i < 3; ++i)
            reach += std::fabs(half_a[i] * vec3_dot(axes_a.columns[i], axis));
        for (uint32_t i = 0; i < 3; ++i)
            reach += std::fabs(half_b[i] * vec3_dot(axes_b.columns[i], axis));
        return std::fabs(vec3_dot(between, axis)) > reach;
    };

    for (const mm_vec3& axis : axes_a.columns)
        if (separates(axis))
            return false;
    for (const mm_vec3& axis : axes_b.columns)
        if (separates(axis))
            return false;
    // Parallel edges give the zero vector, which separates nothing.
    for (const mm_vec3& edge_a : axes_a.columns)
        for (const mm_vec3& edge_b : axes_b.columns)
            if (separates(vec3_cross(edge_a, edge_b)))
                return false;
    return true;
}

bool ray_dir_sphere_intersect(const mm_ray_dir& ray, const mm_sphere& sphere, mm_ray_hit& hit)
{
    const mm_vec3d offset = ray.origin - sphere.center;
    const double a = vec3_length_squared(ray.direction);
    const double b = 2 * dot(ray.direction, offset);
    const double c = vec3d_dot(offset, offset) - sphere.radius * sphere.radius;
    const double discriminant = b * b - 4 * a * c;
    if (discriminant < 0)
        return false;

    // Avoid cancellation: compute the larger root first, and the other from the product of the roots.
    const double root = std::sqrt(discriminant);
    const double q = (b < 0 ? -b - root : root - b) / 2;
    double t0 = q / a;
    double t1 = c / q;
    if (t0 > t1)
        std::swap(t0, t1);
    if (t1 < 0)
        return false;

    const double t = t0 < 0 ? t1 : t0;
    hit.point = ray.origin + vec3d_init_from_vec3(ray.direction) * t;
    hit.normal = vec3_normalized(vec3_init_from_vec3d(hit.point - sphere.center));
    hit.distance = static_cast<float>(t);
    return true;
}

bool ray_dir_triangle_intersect(const mm_ray_dir& ray, const mm_triangle& triangle, mm_ray_hit& hit)
{
    const auto& [v0, v1, v2] = triangle.vertices;
    const mm_vec3d direction = vec3d_init_from_vec3(ray.direction);
    const mm_vec3d edge1 = v1.position - v0.position;
    const mm_vec3d edge2 = v2.position - v0.position;
    const mm_vec3d p = vec3d_cross(direction, edge1);
    const float determinant = static_cast<float>(vec3d_dot(edge2, p));
    if (!(determinant >= 1e-7f))
        return false;

    const mm_vec3d start = ray.origin - v0.position;
    const float weight2 = static_cast<float>(vec3d_dot(start, p)) / determinant;
    if (weight2 < 0 || weight2 > 1)
        return false;
    const mm_vec3d q = vec3d_cross(start, edge2);
    const float weight1 = static_cast<float>(vec3d_dot(direction, q)) / determinant;
    if (weight1 < 0 || weight1 + weight2 > 1)
        return false;
    const float t = static_cast<float>(vec3d_dot(edge1, q)) / determinant;
    if (t < 0)
        return false;

    const float weight0 = 1 - weight2 - weight1;
    hit.point = v0.position * weight0 + v2.position * weight2 + v1.position * weight1;
    hit.normal = v0.normal * weight0 + v2.normal * weight2 + v1.normal * weight1;
    hit.distance = t;
    return true;
}

void segment_closest_point(const mm_vec3d& point, const mm_ray& segment, float length, mm_vec3d& closest, float& t)
{
    const mm_vec3d along = segment.to - segment.from;
    t = static_cast<float>(vec3d_dot(along / length, point - segment.from)) / length;
    clamp(t, 0.0f, 1.0f);
    closest = segment.from + along * t;
}

void bounding_sphere_of_corners(const mm_vec3d (&corners)[8], mm_sphere& sphere)
{
    const auto distance_squared = [](const mm_vec3d& a, const mm_vec3d& b)
    { return static_cast<float>(vec3d_distance_squared(a, b)); };
    const auto farthest_from = [&](const mm_vec3d& start)
    {
        const mm_vec3d* farthest = &corners[0];
        for (const mm_vec3d& corner : corners)
            if (distance_squared(start, corner) > distance_squared(start, *farthest))
                farthest = &corner;
        return *farthest;
    };
    const auto span = [&](const mm_vec3d& a, const mm_vec3d& b) {
        sphere = {(a + b) / 2, std::sqrt(distance_squared(a, b)) * 0.5f};
    };
    const auto first_outside = [&]() -> const mm_vec3d*
    {
        for (const mm_vec3d& corner : corners)
            if (distance_squared(sphere.center, corner) > sphere.radius * sphere.radius * 1.001f)
                return &corner;
        return nullptr;
    };

    const mm_vec3d a = farthest_from(corners[0]);
    span(a, farthest_from(a));
    while (const mm_vec3d* outside = first_outside())
        span(*outside, sphere.center + vec3d_normalized(sphere.center - *outside) * sphere.radius);
}

bool segment2d_rect_crossing(mm_vec2& point, float x0, float y0, float x1, float y1, float e, float f, float g, float h)
{
    const mm_vec2 start = {x0, y0};
    const mm_vec2 along = {x1 - x0, y1 - y0};
    const mm_vec2 edges[4][2] = {{{e, f}, {g, f}}, {{e, h}, {g, h}}, {{e, f}, {e, h}}, {{g, f}, {g, h}}};
    for (const auto& [corner, end] : edges)
    {
        const mm_vec2 edge = end - corner;
        const float denominator = edge.x * along.y - edge.y * along.x;
        if (denominator == 0)
            continue;
        const float u = ((corner.y - y0) * along.x + (x0 - corner.x) * along.y) / denominator;
        const float w = ((corner.x - x0) * edge.y + (y0 - corner.y) * edge.x) / -denominator;
        if (u >= 0 && u <= 1 && w >= 0 && w <= 1)
        {
            point = start + along * w;
            return true;
        }
    }
    return false;
}
