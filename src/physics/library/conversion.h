// Conversions between the engine's math types and Bullet's. Include from source files only: Bullet's headers are slow
// to compile.
#pragma once

#include <LinearMath/btTransform.h>

#include "foundation/math/matrix.h"

inline btVector3 to_bt_vector(const mm_vec3& v)
{
    return {v.x, v.y, v.z};
}

inline btVector3 to_bt_vector(const mm_vec3d& v)
{
    return {v.x, v.y, v.z};
}

inline mm_vec3d to_vec3d(const btVector3& v)
{
    return {v.x(), v.y(), v.z()};
}

inline mm_vec3 to_vec3(const btVector3& v)
{
    return {static_cast<float>(v.x()), static_cast<float>(v.y()), static_cast<float>(v.z())};
}

inline btTransform to_bt_transform(const mm_mat4d& m)
{
    return btTransform(btMatrix3x3(m[0], m[4], m[8], m[1], m[5], m[9], m[2], m[6], m[10]),
                       btVector3(m[12], m[13], m[14]));
}

inline mm_mat4d to_mat4d(const btTransform& transform)
{
    mm_mat4d m;
    for (int column = 0; column < 3; ++column)
        m.columns[column].xyz = to_vec3d(transform.getBasis().getColumn(column));
    m.columns[3].xyz = to_vec3d(transform.getOrigin());
    return m;
}
