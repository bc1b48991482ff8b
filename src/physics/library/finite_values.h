// Filters for values on their way into Bullet, where one NaN spreads to every body that it touches.
#pragma once

#include "foundation/math/matrix.h"
#include "foundation/math/values.h"

inline mm_vec3 finite_part(const mm_vec3& v)
{
    return {finite_or_zero(v.x), finite_or_zero(v.y), finite_or_zero(v.z)};
}

inline mm_vec3d finite_part(const mm_vec3d& v)
{
    const auto finite = [](double value) { return std::isfinite(value) ? value : 0; };
    return {finite(v.x), finite(v.y), finite(v.z)};
}

inline bool is_finite_transform(const mm_mat4d& transform)
{
    for (uint32_t i = 0; i < 16; ++i)
    {
        if (!std::isfinite(transform[i]))
            return false;
    }
    return true;
}

inline mm_mat4d finite_or_identity(const mm_mat4d& transform)
{
    return is_finite_transform(transform) ? transform : mm_mat4d();
}
