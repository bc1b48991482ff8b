// Bounded waiting for a condition.
#pragma once

#include <chrono>
#include <cstdint>
#include <thread>

// Calls `step` until `is_reached` holds, at most `max_steps` times. Returns whether it holds.
template <class condition, class function>
[[nodiscard]] bool step_until(condition is_reached, function step, uint32_t max_steps)
{
    for (; max_steps > 0 && !is_reached(); --max_steps)
        step();
    return is_reached();
}

// The same for work on another thread: pauses between steps and gives up after about two minutes.
template <class condition, class function> [[nodiscard]] bool poll_until(condition is_reached, function step)
{
    const auto step_and_pause = [&]
    {
        step();
        std::this_thread::sleep_for(std::chrono::microseconds(500));
    };
    return step_until(is_reached, step_and_pause, 200'000);
}
