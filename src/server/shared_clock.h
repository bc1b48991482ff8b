// How the players' clocks follow the server's.
//
// The wire carries the time of day in whole minutes only. Who is told it in the middle of one lags by the rest, so all
// are told again whenever a minute begins: they show the server's minute at once, and its very tick from then on.
#pragma once

#include "network/events/event.h"

class c_world_clock;
class mm_network_api;

void queue_time_and_date(c_event_list& events, const c_world_clock& clock);

// Once an update: after the server has taken the events of the last one, and before its clock advances.
void keep_clocks_in_step(mm_network_api& network, const c_world_clock& clock);
