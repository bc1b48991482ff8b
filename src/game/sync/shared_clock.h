// Keeps the clients' clocks in step with the server's.
//
// The protocol carries the time of day in whole minutes, so a client that receives it mid-minute lags by the remainder.
// The server therefore resends the time at the start of every game minute.
#pragma once

#include "network/events/event.h"

class c_world_clock;
class mm_network_api;

void queue_time_and_date(c_event_list& events, const c_world_clock& clock);

// Call once per update, after the server has applied the previous update's events and before its clock advances.
void keep_clocks_in_step(mm_network_api& network, const c_world_clock& clock);
