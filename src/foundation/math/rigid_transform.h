// Places and transforms that the physics can bear, made of those that come from a file or the wire.
#pragma once

#include "foundation/math/matrix.h"

// Far beyond the world at most, and near enough for every part of it to compute with.
mm_vec3d limit_position(const mm_vec3d& position);

// A position that isn't finite becomes the origin, and a rotation that isn't one within 0.01 becomes none.
mm_mat4d make_rigid_transform(const mm_vec3d& position, const mm_quat& rotation);
mm_mat4d make_rigid_transform(const mm_mat4d& transform);
