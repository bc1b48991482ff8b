#include "characters/network_path.h"

#include <algorithm>
#include <utility>

#include "foundation/math/values.h"

void c_network_path::reset(const c_network_position& place)
{
    *this = {};
    previous = next = newest = place;
    places.fill(place);
    tick = memory_ticks; // places from before the reset are asked for, too
}

static bool has_same_frame(const c_network_position& a, const c_network_position& b)
{
    return a.vehicle_id == b.vehicle_id && a.body_index == b.body_index;
}

float c_network_path::get_unplayed_ticks() const
{
    float ticks = static_cast<float>(period) - passed;
    for (const report& entry : waiting)
        ticks += static_cast<float>(entry.period);
    return ticks;
}

static constexpr float least_reserve = 1; // ticks

void c_network_path::add(const c_network_position& reported, uint32_t report_period)
{
    constexpr uint32_t window = 150; // reports; 12 s
    constexpr uint32_t max_waiting = 64;
    constexpr double max_step = 1; // meters; a longer one is a teleport

    newest_step = (reported.position - newest.position) / static_cast<double>(report_period);
    if (!has_same_frame(reported, newest) || !(vec3d_length(newest_step) < max_step))
        newest_step = {};
    newest = reported;
    newest_period = report_period;
    newest_age = 0;

    const float unplayed = get_unplayed_ticks();
    spare = std::min(spare, unplayed);
    if (++reports_in_window >= window)
    {
        surplus = std::max(spare - least_reserve, 0.0f);
        spare = unplayed;
        reports_in_window = 0;
    }
    if (waiting.size() == max_waiting)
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

float c_network_path::choose_pace()
{
    constexpr float slow = 0.9f, fast = 1.02f, hurried = 1.03f;
    constexpr float usual_reserve = 25; // ticks

    const float unplayed = get_unplayed_ticks();
    if (unplayed > usual_reserve)
        return hurried;
    if (surplus > 0)
    {
        surplus -= fast - 1;
        return fast;
    }
    return unplayed < least_reserve ? slow : 1;
}

void c_network_path::advance()
{
    constexpr uint32_t max_waiting = 8, usually_waiting = 2;
    if (waiting.size() > max_waiting) // after a long pause of the line
    {
        while (waiting.size() > usually_waiting)
            waiting.pop_front();
    }
    passed += choose_pace();
    while (passed > static_cast<float>(period) && !waiting.empty())
        start_next();
    passed = std::min(passed, static_cast<float>(period));
    newest_age = std::min(newest_age + 1, newest_period);
    places[++tick % memory_ticks] = get_place();
}

c_network_position c_network_path::get_place() const
{
    if (!has_same_frame(previous, next))
        return next;
    return {lerp(previous.position, next.position, get_share()), next.vehicle_id, next.body_index};
}

c_network_position c_network_path::get_reported_place() const
{
    return {newest.position + newest_step * static_cast<double>(newest_age), newest.vehicle_id, newest.body_index};
}

const c_network_position& c_network_path::get_earlier_place(uint32_t ticks) const
{
    return places[(tick - std::min(ticks, memory_ticks - 1)) % memory_ticks];
}
