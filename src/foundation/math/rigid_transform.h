// Sanitizes untrusted positions and transforms for the physics engine.
#pragma once

#include "foundation/math/matrix.h"

// Clamps each coordinate to 1,000 km, which is far outside the world but safe to compute with.
mm_vec3d limit_position(const mm_vec3d& position);

// Replaces a non-finite position with the origin, and a rotation that isn't valid within 0.01 with the identity.
mm_mat4d make_rigid_transform(const mm_vec3d& position, const mm_quat& rotation);
mm_mat4d make_rigid_transform(const mm_mat4d& transform);
