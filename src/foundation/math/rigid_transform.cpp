#include "foundation/math/rigid_transform.h"

#include <algorithm>
#include <cmath>

static constexpr double tolerance = 0.01;

static bool is_near(double value, double expected)
{
    return std::abs(value - expected) <= tolerance; // false for NaN
}

static bool is_rotation(const mm_mat4d& transform)
{
    for (uint32_t i = 0; i < 3; ++i)
        for (uint32_t j = 0; j <= i; ++j)
            if (!is_near(vec3d_dot(transform.columns[i].xyz, transform.columns[j].xyz), i == j))
                return false;
    return true;
}

static mm_mat4d make_translation(const mm_vec3d& position)
{
    mm_mat4d transform;
    if (std::isfinite(position.x + position.y + position.z))
        mat4d_get_translation(transform) = position;
    return transform;
}

mm_vec3d limit_position(const mm_vec3d& position)
{
    constexpr double limit = 1e6;
    return {std::clamp(position.x, -limit, limit), std::clamp(position.y, -limit, limit),
            std::clamp(position.z, -limit, limit)};
}

mm_mat4d make_rigid_transform(const mm_vec3d& position, const mm_quat& rotation)
{
    const mm_quat& q = rotation;
    mm_mat4d transform = make_translation(position);
    if (is_near(q.x * q.x + q.y * q.y + q.z * q.z + q.w * q.w, 1))
        quat_to_mat4d_rotation(rotation, transform);
    return transform;
}

mm_mat4d make_rigid_transform(const mm_mat4d& transform)
{
    mm_mat4d rigid = make_translation(mat4d_get_translation(transform));
    if (is_rotation(transform))
        for (uint32_t i = 0; i < 3; ++i)
            rigid.columns[i].xyz = transform.columns[i].xyz;
    return rigid;
}
