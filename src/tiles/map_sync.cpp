#include "tiles/map_sync.h"

#include "network/events/map_events.h"
#include "tiles/tile_streaming_manager.h"

void send_map(const c_tile_streaming_manager& tiles, c_event_list& events)
{
    auto& map = record_sender<c_server_to_client_event_initialise_map_data>()(events, {}, {});
    const mm_ring_queue<mm_vec2i> revealed = tiles.get_revealed_tiles();
    const auto side = static_cast<uint32_t>(tiles.revealed_tiles.max_cell - tiles.revealed_tiles.min_cell + 1);
    if (revealed.size() == side * side)
    {
        queue_event_clear_fow(events);
        return;
    }
    for (const mm_vec2i& tile : revealed)
    {
        if (map.discovered_tiles.size() < mm_byte_stream::max_list_count)
            map.discovered_tiles.push_back(tile);
        else
            queue_event_reveal_tile(events, tile.x, tile.y);
    }
}
