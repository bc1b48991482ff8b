// A transponder that other vehicles and the map can see, listed by the vehicle that carries it.
#pragma once

#include "foundation/math/vector.h"

class mm_archive;

struct c_active_transponder
{
    static constexpr uint32_t no_body = UINT32_MAX; // the vehicle itself

    uint32_t vehicle_global_id = 0;
    uint32_t body_id = 0;
    mm_vec3i voxel_position;
    bool is_transmitting = false;
    mm_vec3d position; // in the world

    void serialize(mm_archive& archive);
    bool operator==(const c_active_transponder&) const = default;
};
