// A character's position as reported by its player. Other processes move the character along them.
#pragma once

#include "foundation/math/vector.h"

struct c_network_position
{
    mm_vec3d position;       // in the body's space if vehicle_id is set, otherwise in the world
    uint32_t vehicle_id = 0; // 0: not on a vehicle
    uint32_t body_index = 0;
};
