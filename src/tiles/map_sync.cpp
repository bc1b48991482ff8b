#include "tiles/map_sync.h"

#include "network/events/map_events.h"
#include "network/events/tile_events.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_streaming_manager.h"

static c_map_island describe_island(const c_pseudo_data_tile& tile)
{
    c_map_island island = {.name = tile.name,
                           .tile_x = tile.index.x,
                           .tile_y = tile.index.y,
                           .is_purchased = tile.is_purchased,
                           .purchase_cost = static_cast<int32_t>(tile.purchase_cost)};
    if (!tile.is_purchasable)
        return island;
    for (const c_pseudo_data_tile::marker_record& marker : tile.markers)
    {
        if (marker.kind == marker.fast_travel)
            island.fast_travel_points.push_back(marker.get_position());
    }
    island.purchase_points = island.fast_travel_points;
    for (const c_pseudo_data_tile::map_label_record& label : tile.map_labels)
        island.labels.push_back({label.position, label.text, static_cast<int32_t>(label.icon)});
    for (const c_pseudo_data_tile::fuel_station_record& station : tile.fuel_stations)
        island.fuel_stations.push_back(
            {station.position, static_cast<int32_t>(station.fluid_type), station.is_sell, 1 / station.price_factor});
    return island;
}

void send_tiles(const c_tile_streaming_manager& tiles, c_event_list& events)
{
    for (const c_pseudo_data_tile* tile : tiles.tiles)
    {
        if (!tile->name.empty())
            send_record<c_server_to_client_event_init_tile>(events, tile->index.x, tile->index.y, tile->name,
                                                            tile->is_purchased);
    }
    for (const c_pseudo_data_tile* tile : tiles.active_tiles)
        send_record<c_server_to_client_event_add_tile>(events, tile->index.x, tile->index.y, tile->is_purchased);
}

void send_map(const c_tile_streaming_manager& tiles, c_event_list& events)
{
    auto& map = send_record<c_server_to_client_event_initialise_map_data>(events, {}, {});
    for (const c_pseudo_data_tile* tile : tiles.tiles)
    {
        if (!tile->name.empty())
            map.islands.push_back(describe_island(*tile));
    }
    const mm_ring_queue<mm_vec2i> revealed = tiles.get_revealed_tiles();
    const auto side = static_cast<uint32_t>(tiles.revealed_tiles.max_cell - tiles.revealed_tiles.min_cell + 1);
    if (revealed.size() == side * side)
    {
        send_record<c_server_to_client_event_clear_fow>(events);
        return;
    }
    for (const mm_vec2i& tile : revealed)
    {
        if (map.discovered_tiles.size() < mm_byte_stream::max_list_count)
            map.discovered_tiles.push_back(tile);
        else
            send_record<c_server_to_client_event_reveal_tile>(events, tile.x, tile.y);
    }
}
