// Follows something on a player's screen: where each frame draws it, between two logic steps.
#pragma once

#include <functional>
#include <utility>

#include "foundation/math/vector.h"
#include "game_states/simulation/step_timing.h"

class drawn_motion
{
public:
    explicit drawn_motion(std::function<mm_vec3d()> get_position) : get_position(std::move(get_position)) {}

    // Returns its position in the frame. Call it for each one, under the world lock.
    mm_vec3d draw(const c_step_timing& timing, uint64_t frame_ns)
    {
        if (timing.get_step() != step)
        {
            previous_step = std::exchange(step, timing.get_step());
            previous = std::exchange(current, get_position());
        }
        return previous + (current - previous) * static_cast<double>(timing.get_interpolation(previous_step, frame_ns));
    }

private:
    std::function<mm_vec3d()> get_position;
    uint64_t step = 0, previous_step = 0;
    mm_vec3d current, previous;
};
