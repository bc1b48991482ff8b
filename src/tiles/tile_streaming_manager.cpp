#include "tiles/tile_streaming_manager.h"

#include "foundation/io/archive.h"
#include "foundation/math/values.h"
#include "network/events/session_events.h"
#include "network/network_api.h"
#include "tiles/tile_grid.h"

void c_tile_inventory::serialize(mm_archive& archive)
{
    archive.serialize("c", tile);
    archive.serialize("c", coal);
    archive.serialize("u", uranium);
    archive.serialize("d", diesel);
    archive.serialize("j", jet_fuel);
}

void c_tile_streaming_manager::addon_node::serialize(mm_archive& archive)
{
    archive.serialize("pos", pos);
    archive.serialize_items("links", "l", links.size(),
                            [&](uint32_t i)
                            { archive.serialize("index", archive.is_writing() ? links[i] : links.emplace_back()); });
    archive.serialize("tags", tags);
}

void c_tile_streaming_manager::build_world_layout(uint32_t world_seed)
{
    seed = world_seed;
}

void c_tile_streaming_manager::update() {}

// A player belongs to a tile until he is well beyond its edge.
static void follow_to_tile(mm_network_peer& peer)
{
    constexpr double reach = 550;
    const mm_vec3d& position = peer.sync_position;
    if (std::abs(position.x - peer.tile_x * tile_side) > reach ||
        std::abs(position.z - peer.tile_z * tile_side) > reach)
    {
        const mm_vec2i tile = world_to_tile_index(position);
        peer.tile_x = tile.x;
        peer.tile_z = tile.y;
    }
}

void c_tile_streaming_manager::update_player_tiles(mm_network_api& network)
{
    for (const auto& peer : network.peers)
    {
        const bool is_in_world = peer->peer_id == 0 || (peer->state == mm_network_peer::joined && peer->character);
        if (is_in_world)
            follow_to_tile(*peer);
        c_event_list* const events = is_in_world && peer->waiting_to_spawn ? peer->get_events() : nullptr;
        if (!events)
            continue;
        queue_event_notify_ready_to_spawn(*events);
        peer->waiting_to_spawn = false;
    }
}

c_pseudo_data_tile* c_tile_streaming_manager::find_tile_at(const mm_vec3d& position) const
{
    return nullptr;
}

c_tile_inventory& c_tile_streaming_manager::get_tile_inventory(const mm_vec2i& tile)
{
    for (c_tile_inventory& inventory : tile_inventories)
    {
        if (inventory.tile == tile)
            return inventory;
    }
    return tile_inventories.push_back({tile});
}

mm_ring_queue<mm_vec2i> c_tile_streaming_manager::get_revealed_tiles() const
{
    mm_ring_queue<mm_vec2i> revealed;
    revealed_tiles.query_rect_cells(revealed, {revealed_tiles.min_cell, revealed_tiles.min_cell},
                                    {revealed_tiles.max_cell, revealed_tiles.max_cell});
    return revealed;
}

void c_tile_streaming_manager::reveal_all()
{
    for (int32_t x = revealed_tiles.min_cell; x <= revealed_tiles.max_cell; ++x)
    {
        for (int32_t z = revealed_tiles.min_cell; z <= revealed_tiles.max_cell; ++z)
            revealed_tiles.insert({x, z}, true);
    }
}

void c_tile_streaming_manager::serialize_progress(mm_archive& archive)
{
    archive.serialize("seed", seed);

    mm_ring_queue<mm_vec2i> revealed;
    if (archive.is_writing())
        revealed = get_revealed_tiles();
    archive.serialize_list("discovered_tiles", "tile", revealed);
    if (!archive.is_writing())
    {
        for (const mm_vec2i& tile : revealed)
            revealed_tiles.insert(tile, true);
    }

    archive.serialize_list("purchased_tiles", "tile", purchased_tiles);
    archive.serialize_list("addon_nodes", "node", addon_nodes);
    if (archive.begin_object("workbench"))
    {
        archive.serialize_list("inventories", "i", tile_inventories);
        archive.end_object();
    }
}
