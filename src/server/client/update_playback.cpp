#include "server/client/update_playback.h"

#include <algorithm>
#include <utility>

static constexpr uint32_t usual_reserve = 9, max_reserve = 25; // updates

uint32_t c_update_playback::take(uint32_t waiting, uint32_t now_ms)
{
    constexpr uint32_t settling_ms = 10000, settling_reserve = 4;
    constexpr uint32_t long_step_ms = 200, busy_step_ms = 48;
    constexpr uint32_t max_per_step = 10;

    const uint32_t since_last = now_ms - std::exchange(last_step_ms, now_ms);
    // The download of the world and a client that was busy also let updates wait, but say nothing about the line.
    const bool is_first = !std::exchange(has_started, true);
    if (is_first || since_last >= long_step_ms)
        settling_start_ms = now_ms;
    if (!is_first && since_last >= busy_step_ms)
        held_up = std::min(held_up + since_last / static_cast<uint32_t>(usual_period_ms), max_reserve);
    const bool is_settling = now_ms - settling_start_ms < settling_ms;
    if (waiting > last_left)
        last_arrival_ms = now_ms;
    missed = 0;
    if (waiting == 0)
    {
        was_short = true;
        spare = last_left = held_up = 0;
        surplus = 0;
        window_start_ms = now_ms;
        period_ms = usual_period_ms;
        return 0;
    }

    // Steps that come a little early or late play one update, too. A loop that runs slower or faster than it should
    // plays more or none when it is a whole update behind or ahead.
    if (std::exchange(was_short, false))
        unplayed_ms = 0;
    else
        unplayed_ms += std::min(static_cast<float>(since_last), max_per_step * usual_period_ms) - period_ms;
    const auto correction = static_cast<int32_t>(unplayed_ms / usual_period_ms);
    unplayed_ms -= static_cast<float>(correction) * usual_period_ms;
    uint32_t count = std::min(static_cast<uint32_t>(std::max(1 + correction, 0)), waiting);

    const bool is_behind = waiting - count > (is_settling ? settling_reserve : max_reserve);
    if (is_behind)
        count = waiting - (is_settling ? settling_reserve : usual_reserve);
    count = std::min(count, max_per_step);
    const uint32_t expected = std::min(count, held_up);
    held_up -= expected;
    if (is_behind)
        missed = count - expected;
    last_left = waiting - count;
    period_ms = choose_period(last_left, now_ms);
    return count;
}

float c_update_playback::choose_period(uint32_t left, uint32_t now_ms)
{
    constexpr uint32_t window_ms = 10000;
    constexpr uint32_t silence_ms = 64;
    constexpr float slow = 1 / 1.2f, fast = 1.03f, hurried = 1.05f; // updates per usual period

    spare = std::min(spare, left);
    if (now_ms - window_start_ms >= window_ms)
    {
        surplus = static_cast<float>(std::exchange(spare, left));
        window_start_ms = now_ms;
    }
    if (left > usual_reserve)
        return usual_period_ms / hurried;
    if (surplus > 0)
    {
        surplus -= fast - 1;
        return usual_period_ms / fast;
    }
    return now_ms - last_arrival_ms > silence_ms ? usual_period_ms / slow : usual_period_ms;
}
