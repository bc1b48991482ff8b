#include "characters/network_path.h"

#include <algorithm>
#include <utility>

#include "foundation/math/values.h"

void c_network_path::reset(const c_network_position& place)
{
    *this = {};
    previous = next = place;
}

float c_network_path::get_unplayed_ticks() const
{
    float ticks = static_cast<float>(period) - passed;
    for (const report& entry : waiting)
        ticks += static_cast<float>(entry.period);
    return ticks;
}

void c_network_path::add(const c_network_position& reported, uint32_t report_period)
{
    constexpr uint32_t window = 60; // reports; 5 s
    constexpr uint32_t max_waiting = 2;

    const float unplayed = get_unplayed_ticks();
    spare = std::min(spare, unplayed);
    if (++reports_in_window >= window)
    {
        surplus = std::max(spare - 1, 0.0f);
        spare = unplayed;
        reports_in_window = 0;
    }
    if (waiting.size() == max_waiting) // after a pause of the line
        waiting.pop_front();
    waiting.push_back({reported, report_period});
    if (passed >= static_cast<float>(period))
        start_next();
}

void c_network_path::start_next()
{
    const report started = waiting.pop_front();
    previous = std::exchange(next, started.place);
    passed = std::max(passed - static_cast<float>(period), 0.0f);
    period = started.period;
}

void c_network_path::advance()
{
    constexpr float hurry = 0.1f;

    const float extra = std::min(surplus, hurry);
    surplus -= extra;
    passed += 1 + extra;
    while (passed > static_cast<float>(period) && !waiting.empty())
        start_next();
    passed = std::min(passed, static_cast<float>(period));
}

c_network_position c_network_path::get_place() const
{
    if (previous.vehicle_id != next.vehicle_id || previous.body_index != next.body_index)
        return next;
    return {lerp(previous.position, next.position, get_share()), next.vehicle_id, next.body_index};
}
