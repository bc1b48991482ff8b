#include "vehicle/assembly/part_event_limit.h"

#include <algorithm>
#include <utility>

void c_part_event_limit::begin_tick()
{
    constexpr uint32_t patience = 600, max_excess = 2 * patience; // ticks
    constexpr uint32_t gain = 32; // so that parts that change together every few ticks count, too

    uint32_t active = 0;
    for (auto vehicle = vehicles.begin(); vehicle != vehicles.end();)
    {
        usage& used = vehicle->second;
        const uint32_t before = used.excess;
        active += used.events > 0 || used.is_refused;
        used.excess = used.is_refused ? std::min(before + gain, gain * max_excess) : before - (before > 0);
        if (before < gain * patience && used.excess >= gain * patience)
            excessive.push_back(vehicle->first);
        const bool is_idle = used.events == 0 && used.excess == 0;
        used.events = 0;
        used.is_refused = false;
        vehicle = is_idle ? vehicles.erase(vehicle) : std::next(vehicle);
    }
    share = std::max(max_events_per_tick / std::max(active, 1u), 1u);
}

bool c_part_event_limit::take(uint32_t vehicle_id)
{
    usage& used = vehicles[vehicle_id];
    used.is_refused |= used.events >= share;
    used.events += !used.is_refused;
    return !used.is_refused;
}

std::vector<uint32_t> c_part_event_limit::take_excessive_vehicles()
{
    return std::exchange(excessive, {});
}
