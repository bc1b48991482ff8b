// Where another player's process last said his character is. A character keeps the newest two, and moves between them.
#pragma once

#include "foundation/math/vector.h"

struct c_network_position
{
    mm_vec3d position;       // in the body's space while he is on a vehicle
    uint32_t vehicle_id = 0; // 0: on none
    uint32_t body_index = 0;
};

inline c_network_position& copy_network_position(c_network_position& out, const c_network_position& in)
{
    return out = in;
}
