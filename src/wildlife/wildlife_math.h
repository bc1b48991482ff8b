// Small vector helpers shared by the wildlife code.
#pragma once

#include "foundation/math/matrix.h"
#include "foundation/math/values.h"

// Returns the vector from one world position to another.
inline mm_vec3 get_offset(const mm_vec3d& from, const mm_vec3d& to)
{
    return vec3_init_from_vec3d(to - from);
}

// Returns the unit vector along the horizontal part, or (1, 0, 0) if there is none.
inline mm_vec3 get_level_direction(const mm_vec3& v)
{
    return vec3_normalized({v.x, 0, v.z});
}

// Returns an axis of a transform in world space: 0 for x, 1 for y and 2 for z.
inline mm_vec3 get_axis(const mm_mat4d& transform, uint32_t index)
{
    return vec3_init_from_vec3d(transform.columns[index].xyz);
}

// Turns a vector about the vertical axis; a positive angle turns z towards x.
inline mm_vec3 turn_level(const mm_vec3& v, float angle)
{
    const float cosine = std::cos(angle), sine = std::sin(angle);
    return {v.x * cosine + v.z * sine, v.y, v.z * cosine - v.x * sine};
}

// Returns the angle by which turn_level aligns `from` with `to`.
inline float get_level_angle(const mm_vec3& from, const mm_vec3& to)
{
    return std::atan2(from.z * to.x - from.x * to.z, from.x * to.x + from.z * to.z);
}

// Returns how much of a range of `extent` meters, centered `height` above the surface, lies under water.
inline float get_submerged_share(float height, float extent)
{
    return clamped(0.5f - height / extent, 0.0f, 1.0f);
}
