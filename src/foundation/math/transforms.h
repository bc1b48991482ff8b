// Matrices for a single translation or scaling.
#pragma once

#include "foundation/math/matrix.h"

inline mm_mat4d make_translation(const mm_vec3d& position)
{
    mm_mat4d transform;
    mat4d_get_translation(transform) = position;
    return transform;
}

inline mm_mat4d make_scaling(double x, double y, double z)
{
    mm_mat4d transform;
    mat4d_set_scale(transform, x, y, z);
    return transform;
}

inline mm_mat4d make_scaling(double scale)
{
    return make_scaling(scale, scale, scale);
}
