// Measures how evenly something moves on the player's screen.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <string>
#include <vector>

#include "support/drawn_motion.h"

class motion_watch
{
public:
    motion_watch(std::string what, double length, std::function<mm_vec3d()> get_position)
        : name(std::move(what)), seconds(length), motion(std::move(get_position))
    {
    }

    // Call it for each frame, under the world lock. Returns false and prints the result when the time is over.
    bool add_frame(const c_step_timing& timing, uint64_t now_ns)
    {
        constexpr uint32_t unknown_frames = 3; // the earlier positions are missing
        const mm_vec3d position = motion.draw(timing, now_ns);
        if (++frame_count > unknown_frames)
            speeds.push_back(vec3d_distance(position, last_position) / (static_cast<double>(now_ns - last_ns) * 1e-9));
        else
            start_ns = now_ns;
        last_position = position;
        last_ns = now_ns;
        if (static_cast<double>(now_ns - start_ns) * 1e-9 < seconds)
            return true;
        print();
        return false;
    }

private:
    void print() const
    {
        std::vector<double> sorted = speeds;
        std::ranges::sort(sorted);
        const double usual = sorted[sorted.size() / 2];
        const auto get_percent_outside = [&](double slowest, double fastest)
        {
            const auto count = std::ranges::count_if(speeds, [&](double speed)
                                                     { return speed < slowest * usual || speed > fastest * usual; });
            return 100 * static_cast<double>(count) / static_cast<double>(speeds.size());
        };
        std::printf("motion of %s: %zu frames at %.2f m/s, %.1f %% still, %.1f %% double, %.1f %% uneven\n",
                    name.c_str(), speeds.size(), usual, get_percent_outside(0.25, INFINITY),
                    get_percent_outside(0, 1.75), get_percent_outside(0.8, 1.2));
    }

    std::string name;
    double seconds;
    drawn_motion motion;
    uint64_t start_ns = 0, last_ns = 0;
    uint32_t frame_count = 0;
    mm_vec3d last_position;
    std::vector<double> speeds;
};
