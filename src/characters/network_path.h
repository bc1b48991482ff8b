// The path of a character that is played in another process, through the positions that its client reports.
//
// Reports arrive unevenly, but the character moves evenly: it follows each one for as long as its client took. Reports
// that come early wait, and are the reserve for late ones. The character moves a little slower while the next one is
// overdue, and a little faster while more wait than are needed.
#pragma once

#include <array>

#include "foundation/containers/ring_queue.h"
#include "serialisation/characters/network_position.h"

class c_network_path
{
public:
    static constexpr uint32_t memory_ticks = 48;

    // Stays there until the next report.
    void reset(const c_network_position& place);
    // `period` is the time since the client's previous report, in ticks.
    void add(const c_network_position& reported, uint32_t period);
    void advance(); // by one tick

    const c_network_position& get_previous() const { return previous; }
    const c_network_position& get_next() const { return next; }
    float get_share() const { return passed / static_cast<float>(period); } // from the previous position to the next
    c_network_position get_place() const;
    // Returns where its player's own screen shows it: at the newest report, moved on since then.
    c_network_position get_reported_place() const;
    // Returns what get_place returned so many ticks ago, or the oldest place that is remembered.
    const c_network_position& get_earlier_place(uint32_t ticks) const;

private:
    float get_unplayed_ticks() const;
    float choose_pace();
    void start_next();

    struct report
    {
        c_network_position place;
        uint32_t period;
    };

    c_network_position previous, next;
    uint32_t period = 1; // ticks from the previous position to the next
    float passed = 1;    // of these

    mm_ring_queue<report> waiting; // oldest first
    float spare = 0;               // the fewest ticks that were unplayed when a report came
    uint32_t reports_in_window = 0;
    float surplus = 0; // ticks of the reserve that are given up

    c_network_position newest; // report
    mm_vec3d newest_step;      // per tick, from the report before it
    uint32_t newest_period = 0;
    uint32_t newest_age = 0; // ticks

    std::array<c_network_position, memory_ticks> places; // of the last ticks, as a ring
    uint32_t tick = 0;                                   // writes the next one
};
