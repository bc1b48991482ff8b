// What an operator sees of his server, once a second.
#pragma once

#include <cstdint>

#include "foundation/string.h"

class c_application_data;
class c_scene;

struct c_server_pace
{
    void count_turn(uint32_t now, uint32_t bytes_sent, uint32_t bytes_received); // totals

    uint32_t start = 0; // milliseconds
    uint32_t turns = 0;
    uint32_t tick_rate = 0;             // turns in the last whole second
    mm_string sent_rate, received_rate; // as texts

private:
    uint32_t last_measured = 0;
    uint32_t turns_of_second = 0;
    uint32_t last_sent = 0;
    uint32_t last_received = 0;
};

mm_string make_status_screen(const c_server_pace& pace, const c_application_data& application_data,
                             const c_scene& scene);

mm_string format_uptime(int32_t milliseconds); // days, hours, minutes and seconds: "00:01:05:09"
