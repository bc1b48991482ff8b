#include "server/client/update_playback.h"

#include <algorithm>
#include <utility>

uint32_t c_update_playback::take(uint32_t waiting, uint32_t now_ms)
{
    constexpr int32_t update_ms = 16;
    constexpr uint32_t settling_ms = 10000, settling_reserve = 4;
    constexpr uint32_t usual_reserve = 200 / update_ms;
    constexpr uint32_t long_step_ms = 200;
    constexpr uint32_t window_ms = 5000;
    constexpr uint32_t pause_ms = 1000; // between two updates that are given up
    constexpr uint32_t max_per_step = 10;

    const uint32_t since_last = now_ms - std::exchange(last_step_ms, now_ms);
    const auto elapsed = static_cast<int32_t>(std::min(since_last, max_per_step * update_ms));
    // The download of the world and a client that was busy also let updates wait, but say nothing about the line.
    if (!std::exchange(has_started, true) || since_last >= long_step_ms)
        settling_start_ms = now_ms;
    const uint32_t max_reserve = now_ms - settling_start_ms < settling_ms ? settling_reserve : usual_reserve;
    is_behind = false;
    if (waiting == 0)
    {
        unplayed_ms = 0;
        spare = 0;
        is_giving_up = false;
        window_start_ms = now_ms;
        return 0;
    }

    // Steps that come a little early or late play one update, too. A loop that runs slower or faster than the server's
    // plays more or none when it is a whole update behind or ahead.
    unplayed_ms += elapsed - update_ms;
    const int32_t correction = unplayed_ms / update_ms;
    unplayed_ms -= correction * update_ms;
    uint32_t count = std::min(static_cast<uint32_t>(std::max(1 + correction, 0)), waiting);

    const uint32_t left = waiting - count;
    spare = std::min(spare, left);
    if (left > max_reserve)
    {
        is_behind = true;
        count += left - max_reserve;
    }
    else if (now_ms - window_start_ms >= (is_giving_up ? pause_ms : window_ms))
    {
        is_giving_up = spare > 0;
        count += is_giving_up;
        spare = left - is_giving_up;
        window_start_ms = now_ms;
    }
    return std::min(count, max_per_step);
}
