// The status screen that the operator sees, refreshed once per second.
#pragma once

#include <cstdint>

#include "foundation/string.h"
#include "network/transfer_rate.h"

class c_application_data;
class c_scene;

struct c_server_pace
{
    explicit c_server_pace(uint32_t now) : last_turn(now), last_measured(now) {} // all times are in milliseconds

    // Returns whether it has measured new rates, which it does once a second. The byte counts are totals.
    bool count_turn(uint32_t now, uint32_t bytes_sent, uint32_t bytes_received);

    uint64_t uptime = 0; // milliseconds; 64 bits because the clock wraps after 49 days
    uint32_t turns = 0;
    uint32_t tick_rate = 0; // frames in the last full second
    mm_string sent_rate = format_transfer_rate(0);
    mm_string received_rate = format_transfer_rate(0);

private:
    uint32_t last_turn;
    uint32_t last_measured;
    uint32_t turns_of_second = 0;
    uint32_t last_sent = 0;
    uint32_t last_received = 0;
};

mm_string make_status_screen(const c_server_pace& pace, const c_application_data& application_data,
                             const c_scene& scene);

mm_string format_uptime(uint64_t milliseconds); // days, hours, minutes and seconds: "00:01:05:09"
