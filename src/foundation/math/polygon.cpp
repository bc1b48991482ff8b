#include "foundation/math/polygon.h"

#include "foundation/math/random.h"

// One pass of the Sutherland-Hodgman algorithm.
void clip_polygon_by_plane(std::vector<mm_vec3d>& polygon, const mm_plane& plane)
{
    const auto height_of = [&](const mm_vec3d& point)
    { return vec3d_dot(vec3d_init_from_vec3(plane.normal), point) - plane.distance; };
    std::vector<mm_vec3d> kept;
    for (size_t i = 0; i < polygon.size(); ++i)
    {
        const mm_vec3d& previous = polygon[(i + polygon.size() - 1) % polygon.size()];
        const double from = height_of(previous), to = height_of(polygon[i]);
        if ((from > 0) != (to > 0))
            kept.push_back(previous + (polygon[i] - previous) * (from / (from - to)));
        if (!(to > 0))
            kept.push_back(polygon[i]);
    }
    polygon = std::move(kept);
}

static float fan_triangle_area(std::span<const mm_vec3d> polygon, size_t i)
{
    return static_cast<float>(vec3d_length(vec3d_cross(polygon[i] - polygon[0], polygon[i + 1] - polygon[0])) / 2);
}

float polygon_area(std::span<const mm_vec3d> polygon)
{
    float area = 0;
    for (size_t i = 1; i + 1 < polygon.size(); ++i)
        area += fan_triangle_area(polygon, i);
    return area;
}

bool random_point_in_polygon(std::span<const mm_vec3d> polygon, mm_vec3d& out_point)
{
    if (polygon.empty())
        return false;
    if (polygon.size() < 3)
    {
        out_point = polygon[0] + (polygon.back() - polygon[0]) * random_range_f32(0, 1);
        return true;
    }
    size_t i = 1;
    float remaining = random_range_f32(0, polygon_area(polygon));
    while (i + 2 < polygon.size() && (remaining -= fan_triangle_area(polygon, i)) > 0)
        ++i;
    float u = random_range_f32(0, 1), v = random_range_f32(0, 1);
    if (u + v > 1)
    {
        u = 1 - u;
        v = 1 - v;
    }
    out_point = polygon[0] + (polygon[i] - polygon[0]) * u + (polygon[i + 1] - polygon[0]) * v;
    return true;
}
