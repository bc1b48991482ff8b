#include "game_states/simulation/step_timing.h"

#include <cmath>
#include <random>

TEST(drawn_frames, move_evenly_at_every_frame_rate)
{
    const double hertz[] = {30, 59.94, 60, 75, 144, 240};
    const struct
    {
        double planned_ms, period_ms, most_late_ms;
    } loops[] = {{16, 16, 0}, {16, 16, 1}, {19.2, 19.2, 1}, {16, 16.7, 1}, {16, 20, 1}, {16, 15.5, 1}};
    for (const auto& loop : loops)
    {
        for (const double frame_rate : hertz)
        {
            SCOPED_TRACE(std::to_string(loop.period_ms) + " ms, " + std::to_string(frame_rate) + " Hz");
            std::mt19937 random(1);
            c_step_timing timing;
            uint64_t shown = 0, previous = 0;
            double due_ms = 1000, step_ms = due_ms, last_place = 0, slowest = 1, fastest = 1;
            const double frame_ms = 1000 / frame_rate;
            for (double now_ms = 1003; now_ms < 20000; now_ms += frame_ms)
            {
                while (step_ms <= now_ms)
                {
                    timing.record_step(static_cast<uint64_t>(step_ms * 1e6), loop.planned_ms * 1e6);
                    due_ms += loop.period_ms;
                    step_ms = due_ms + std::uniform_real_distribution(0.0, loop.most_late_ms + 1e-9)(random);
                }
                if (timing.get_step() != shown)
                    previous = std::exchange(shown, timing.get_step());
                const double place = std::lerp(static_cast<double>(previous), static_cast<double>(shown),
                                               timing.get_interpolation(previous, static_cast<uint64_t>(now_ms * 1e6)));
                const double speed = (place - std::exchange(last_place, place)) / (frame_ms / loop.period_ms);
                if (now_ms < 3000) // it measures the period
                    continue;
                slowest = std::min(slowest, speed);
                fastest = std::max(fastest, speed);
            }
            EXPECT_GT(slowest, 0.8);
            EXPECT_LT(fastest, 1.2);
        }
    }
}
