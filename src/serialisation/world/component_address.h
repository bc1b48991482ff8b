// Identifies one component of one vehicle.
#pragma once

#include <cstdint>

#include "foundation/math/vector.h"

struct c_component_address
{
    uint32_t vehicle_id = 0;
    int32_t body_index = 0; // index in the vehicle's list of bodies
    mm_vec3i voxel;         // within the body

    template <class stream_type> void serialize(stream_type& stream)
    {
        stream.serialize(vehicle_id, body_index, voxel);
    }

    bool operator==(const c_component_address&) const = default;
};
