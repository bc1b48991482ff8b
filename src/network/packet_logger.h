// Traffic statistics per message, request and event type.
#pragma once

#include "foundation/string.h"
#include "network/events/event_list.h"
#include "network/messages/message_list.h"
#include "network/requests/request_list.h"

struct network_statistics_row
{
    mm_string name;
    uint32_t counters[7] = {};
};

// The index of a row is its type id; 0 is none.
struct c_network_packet_logger
{
#define COUNT_KIND(...) +1
    static constexpr uint32_t message_rows = 1 NETWORK_MESSAGES(COUNT_KIND);
    static constexpr uint32_t request_rows = 1 CLIENT_TO_SERVER_REQUESTS(COUNT_KIND);
    static constexpr uint32_t event_rows = 1 SERVER_TO_CLIENT_EVENTS(COUNT_KIND);
#undef COUNT_KIND

    network_statistics_row messages[4][message_rows];
    network_statistics_row requests[request_rows];
    network_statistics_row events[event_rows];
};

void fill_network_type_names(c_network_packet_logger& logger);
