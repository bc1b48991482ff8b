// The duty cycle of damaged microcontrollers, logic blocks and gyros, which work for some ticks and then rest.
#pragma once

#include "foundation/math/vector.h"

struct c_part_time_cycle
{
    // The position decides the lengths of both parts of the cycle, so that neighbors fail at different times.
    void set_phase(const mm_vec3i& voxel)
    {
        phase = (7u * static_cast<uint32_t>(voxel.x) + 11u * static_cast<uint32_t>(voxel.y) +
                 13u * static_cast<uint32_t>(voxel.z) + 31744) %
                30;
    }

    // Advances one tick and returns whether the component works in it.
    bool step()
    {
        const uint32_t tick = counter + 1;
        counter = tick > phase + 5 * (phase % 5) + 10 ? 0 : tick;
        return tick <= phase + 5;
    }

    uint32_t phase = 0;
    uint32_t counter = 0;
};
