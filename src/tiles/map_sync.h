// Sends the tiles and the map to a joining player.
#pragma once

#include "network/events/event.h"

class c_tile_streaming_manager;

// Sends the map's islands and the discovered tiles. A list on the wire holds only half of the world's tiles, so the
// rest follows as single events, or as one event if everything is discovered.
void send_map(const c_tile_streaming_manager& tiles, c_event_list& events);

// Sends the named tiles, then which tiles to load. Not for the server's own player.
void send_tiles(const c_tile_streaming_manager& tiles, c_event_list& events);
