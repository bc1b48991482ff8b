// Bounds the events that the parts of vehicles send to all players by themselves, such as magnets on a timer. Each tick
// has room for a few, which the vehicles share evenly. A part that gets none tries again in the next tick.
#pragma once

#include <cstdint>
#include <map>
#include <vector>

class c_part_event_limit
{
public:
    static constexpr uint32_t max_events_per_tick = 8; // of about 30 bytes

    void begin_tick();
    // Returns whether a part of the vehicle may send an event in this tick. For a part that holds something, this is
    // checked when it takes hold; letting go is always allowed.
    [[nodiscard]] bool take(uint32_t vehicle_id);
    // Returns the vehicles that have exceeded their share for about ten seconds, each once.
    std::vector<uint32_t> take_excessive_vehicles();

private:
    struct usage
    {
        uint32_t events = 0; // in this tick
        bool is_refused = false;
        uint32_t excess = 0; // grows while the vehicle is refused events, and shrinks otherwise
    };
    std::map<uint32_t, usage> vehicles; // by id
    std::vector<uint32_t> excessive;
    uint32_t share = max_events_per_tick;
};
