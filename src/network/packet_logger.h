// Traffic statistics per message, request and event type.
#pragma once

#include "foundation/string.h"

struct network_statistics_row
{
    mm_string name;
    uint32_t counters[7] = {};
};

// The index of a row is its type id; 0 is none.
struct c_network_packet_logger
{
    static constexpr uint32_t message_rows = 15;
    static constexpr uint32_t request_rows = 105;
    static constexpr uint32_t event_rows = 179;

    network_statistics_row messages[4][message_rows];
    network_statistics_row requests[request_rows];
    network_statistics_row events[event_rows];
};

void fill_network_type_names(c_network_packet_logger& logger);
