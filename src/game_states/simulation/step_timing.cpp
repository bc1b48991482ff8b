#include "game_states/simulation/step_timing.h"

#include <algorithm>

void c_step_timing::record_step(uint64_t now_ns, double planned_ns)
{
    // A single step may start late. When several do, the following ones are expected later, too.
    constexpr double shortest_ns = 8e6, longest_ns = 50e6;
    constexpr double start_share = 8, period_share = 32;

    const double late_ns = static_cast<double>(static_cast<int64_t>(now_ns - start_ns)) - period_ns;
    if (late_ns > longest_ns || late_ns < -period_ns)
        start_ns = now_ns;
    else
    {
        start_ns = now_ns - static_cast<int64_t>(late_ns * (1 - 1 / start_share));
        slowness += late_ns / period_ns / period_share;
    }
    period_ns = std::clamp(planned_ns * slowness, shortest_ns, longest_ns);
    ++step;
}

float c_step_timing::get_interpolation(uint64_t shown_step, uint64_t frame_ns) const
{
    if (shown_step >= step)
        return 1;
    const auto passed_ns = static_cast<double>(static_cast<int64_t>(frame_ns - start_ns));
    const double passed_steps = std::clamp(passed_ns / period_ns, 0.0, 1.0);
    const auto steps = static_cast<double>(step - shown_step);
    return static_cast<float>((steps - 1 + passed_steps) / steps);
}
