// The map for a joining player.
#pragma once

#include "network/events/event.h"

class c_tile_streaming_manager;

// A list on the wire holds only half of the world's tiles: those beyond it follow one by one, or all at once.
void send_map(const c_tile_streaming_manager& tiles, c_event_list& events);
