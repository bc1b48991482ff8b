// Which tiles are loaded: the server follows the players and no-sleep vehicles, and a client follows the server.
#include "foundation/io/state_file.h"
#include "foundation/log.h"
#include "network/account_budget.h"
#include "network/events/map_events.h"
#include "network/events/session_events.h"
#include "network/events/tile_events.h"
#include "network/network_api.h"
#include "platform/role.h"
#include "scene/scene.h"
#include "scene/streaming/world_sync.h"
#include "tiles/definition/tile_library.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_grid.h"
#include "tiles/tile_streaming_manager.h"
#include "tiles/tree_manager.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"

static constexpr int32_t active_tile_radius = 2; // a block of 5 x 5 tiles

void c_tile_streaming_manager::update(c_scene& scene, mm_network_api& network)
{
    if (g_is_server)
        update_server_tiles(scene, network);
    else
        update_client_tiles(scene, network);
}

// Putting a tile into the physics world or taking it out costs time, so these completions are spread over ticks. The
// islands take turns, so that none waits while others come and go.
void c_tile_streaming_manager::update_server_tiles(c_scene& scene, mm_network_api& network)
{
    constexpr uint32_t settle_ticks = 5;
    uint32_t ocean_completions_left = 32;
    if (settle_countdown > 0)
        --settle_countdown;
    const uint32_t count = tiles.size(), first = next_to_settle;
    for (uint32_t i = 0; i < count; ++i)
    {
        const uint32_t position = (first + i) % count;
        c_pseudo_data_tile* const tile = tiles[position];
        if (!tile->name.empty())
        {
            if (tile->update(scene, settle_countdown == 0))
            {
                settle_countdown = settle_ticks;
                next_to_settle = position + 1;
            }
            if (tile->is_simulating())
                tile->update_fuel_stations(scene, network);
        }
        else if (tile->is_wanted != tile->is_simulating() && ocean_completions_left > 0)
            ocean_completions_left -= tile->update(scene, /*may_complete*/ true);
    }
}

void c_tile_streaming_manager::update_client_tiles(c_scene& scene, mm_network_api& network)
{
    for (uint32_t i = 0; i < tiles.size();)
    {
        c_pseudo_data_tile& tile = *tiles[i];
        tile.update_client(scene, network);
        if (tile.is_active && !tile.is_simulating())
        {
            tile.is_active = false;
            active_tiles.remove_value(&tile);
        }
        if (!tile.name.empty() || tile.state != e_tile_state::stored)
        {
            ++i;
            continue;
        }
        tiles.remove_at(i);
        grid.erase(mm_vec2i(tile.index));
    }
}

bool c_tile_streaming_manager::is_any_tile_loading() const
{
    return std::any_of(active_tiles.begin(), active_tiles.end(),
                       [](const c_pseudo_data_tile* tile) { return !tile->is_simulating(); });
}

bool c_tile_streaming_manager::is_any_tile_loading(const mm_aabb& bounds) const
{
    const mm_vec2i low = world_to_tile_index(bounds.min), high = world_to_tile_index(bounds.max);
    const auto is_loading_there = [&](const c_pseudo_data_tile* tile)
    {
        const mm_vec2i& at = tile->index;
        return !tile->is_simulating() && at.x >= low.x && at.x <= high.x && at.y >= low.y && at.y <= high.y;
    };
    return std::any_of(active_tiles.begin(), active_tiles.end(), is_loading_there);
}

void c_tile_streaming_manager::update_visible_tiles(const mm_vec3d& view_position, float range, bool decay)
{
    constexpr int32_t keep_ticks = 60;
    const float range_in_tiles = clamped(range / float{tile_side}, 0.0f, 512.0f);
    const int32_t max_distance_squared = truncate_to_i32(std::ceil(range_in_tiles * range_in_tiles));
    const mm_vec2i center = world_to_tile_index(view_position);
    const auto keep_visible = [&](const mm_vec2i& index)
    {
        const mm_vec2i offset = index - center;
        c_pseudo_data_tile* const tile = find_tile_at_index(index);
        if (!tile || tile->name.empty() || offset.x * offset.x + offset.y * offset.y > max_distance_squared)
            return;
        tile->visible_ticks_left = keep_ticks;
        if (!std::exchange(tile->is_visible, true))
            visible_tiles.push_back(tile);
    };
    for_each_tile_around(center, truncate_to_i32(std::ceil(range_in_tiles)), keep_visible);

    for (uint32_t i = visible_tiles.size(); decay && i-- > 0;)
    {
        if (--visible_tiles[i]->visible_ticks_left <= 0)
            visible_tiles.take_at(i)->is_visible = false;
    }
}

// ---- Server ----

void c_tile_streaming_manager::update_player_tiles(c_scene& scene, mm_network_api& network)
{
    release_distant_tiles(network);
    follow_players(network);
    follow_remote_vehicles(scene, network);
    answer_state_requests(scene, network);
}

void c_tile_streaming_manager::release_distant_tiles(mm_network_api& network)
{
    std::vector<mm_vec2i> centers;
    centers.reserve(network.peers.size() + vehicle_tiles.size());
    for (const auto& peer : network.peers)
    {
        if (peer->peer_id != 0)
            centers.push_back({peer->tile_x, peer->tile_z});
    }
    for (const auto& [place, tile] : vehicle_tiles)
        centers.push_back(tile);

    for (uint32_t i = 0; i < active_tiles.size();)
    {
        c_pseudo_data_tile& tile = *active_tiles[i];
        const auto is_near = [&](const mm_vec2i& center)
        { return max(std::abs(center.x - tile.index.x), std::abs(center.y - tile.index.y)) <= active_tile_radius; };
        if (std::any_of(centers.begin(), centers.end(), is_near))
        {
            ++i;
            continue;
        }
        tile.is_wanted = tile.is_active = false;
        active_tiles.remove_at(i);
        network.send_to_remote_peers<c_server_to_client_event_remove_tile>(tile.index.x, tile.index.y);
    }
}

void c_tile_streaming_manager::activate_tile(const mm_vec2i& index, mm_network_api& network)
{
    c_pseudo_data_tile* const tile = find_or_create_tile(index);
    if (!tile || tile->is_active)
        return;
    tile->is_wanted = tile->is_active = true;
    active_tiles.push_back(tile);
    network.send_to_remote_peers<c_server_to_client_event_add_tile>(index.x, index.y, tile->is_purchased);
}

void c_tile_streaming_manager::activate_tiles_around(const mm_vec2i& center, mm_network_api& network)
{
    const auto activate = [&](const mm_vec2i& index)
    {
        if (!revealed_tiles.contains(index))
        {
            revealed_tiles.insert(index, true);
            network.send_to_remote_peers<c_server_to_client_event_reveal_tile>(index.x, index.y);
        }
        activate_tile(index, network);
    };
    for_each_tile_around(center, active_tile_radius, activate);
}

// The margin beyond the tile's edge keeps someone who moves along a border from loading tiles over and over.
static bool has_left_tile(const mm_vec2i& tile, const mm_vec3d& position)
{
    constexpr double reach = 550;
    const mm_vec3d offset = position - tile_index_to_world(tile);
    return std::abs(offset.x) > reach || std::abs(offset.z) > reach;
}

void c_tile_streaming_manager::follow_players(mm_network_api& network)
{
    for (const auto& peer : network.peers)
    {
        const bool is_player = peer->peer_id != 0;
        if (is_player && (peer->state != mm_network_peer::joined || !peer->character))
            continue;
        if (std::exchange(peer->recompute_tile, false) ||
            has_left_tile({peer->tile_x, peer->tile_z}, peer->sync_position))
        {
            if (is_player && !network.get_budget(*peer).tile_changes.take(network.network_tick))
            {
                peer->recompute_tile = true;
                network.warn_about_peer(*peer, "moves too far too often; their surroundings load later");
                continue;
            }
            const mm_vec2i tile = world_to_tile_index(peer->sync_position);
            peer->tile_x = tile.x;
            peer->tile_z = tile.y;
            if (is_player)
                activate_tiles_around(tile, network);
        }
        if (c_event_list* const events = peer->waiting_to_spawn ? peer->get_events() : nullptr)
        {
            send_record<c_server_to_client_event_notify_ready_to_spawn>(*events);
            peer->waiting_to_spawn = false;
        }
    }
}

void c_tile_streaming_manager::follow_remote_vehicles(c_scene& scene, mm_network_api& network)
{
    const auto previous = std::exchange(vehicle_tiles, {});
    for (const auto& record : scene.vehicles->records)
    {
        // One whose file has been read waits for its ground.
        const c_vehicle_local_container_entry* const entry = record->entry;
        if (!entry || (!entry->is_ready() && entry->state != e_vehicle_entry_state::file_loaded))
            continue;
        const std::vector<mm_vec3d> places = record->get_remote_places();
        for (size_t i = 0; i < places.size(); ++i)
        {
            const std::pair key(record->id, i);
            if (const auto known = previous.find(key);
                known != previous.end() && !has_left_tile(known->second, places[i]))
                vehicle_tiles.insert(*known);
            else
                activate_tiles_around(vehicle_tiles[key] = world_to_tile_index(places[i]), network);
        }
    }
}

void c_tile_streaming_manager::queue_tile_state_request(uint16_t peer_id, const mm_vec2i& index)
{
    if (const c_pseudo_data_tile* const tile = find_tile_at_index(index); tile && tile->is_active)
        state_requests.emplace(peer_id, index.x, index.y);
}

void c_tile_streaming_manager::answer_state_requests(const c_scene& scene, mm_network_api& network)
{
    std::map<const c_pseudo_data_tile*, mm_buffer> deltas; // all clients request a new tile at about the same time
    const auto settle = [&](const std::tuple<uint16_t, int32_t, int32_t>& request)
    {
        const auto [peer_id, x, z] = request;
        mm_network_peer* const peer = network.find_peer(peer_id);
        const c_pseudo_data_tile* const tile = find_tile_at_index({x, z});
        if (!peer || !tile->is_active) // the client requests the state again after the next add_tile
            return true;
        c_scene_tile_definition* const definition = tile->get_definition();
        c_event_list* const events = peer->get_events();
        if (!definition || !events)
            return false;
        const auto [delta, is_new] = deltas.try_emplace(tile);
        if (is_new && !definition->pristine_state.empty())
            encode_buffer_delta(definition->pristine_state, definition->write_state(*scene.physics), delta->second);
        send_record<c_server_to_client_event_update_tile_state>(*events, x, z, delta->second);
        const mm_vec3d center = tile_index_to_world(tile->index);
        constexpr mm_vec3d half = {tile_side / 2.0, 1e6, tile_side / 2.0};
        send_object_states(scene, {center - half, center + half}, *peer);
        return true;
    };
    std::erase_if(state_requests, settle);
}

// ---- Client ----

void c_tile_streaming_manager::on_event_initialise_island_positions(c_scene& scene,
                                                                    const mm_ring_queue<c_island_position>& positions)
{
    islands = positions;
    build_island_map(scene);
}

void c_tile_streaming_manager::on_event_init_tile(c_scene& scene, const mm_vec2i& index, const mm_string& name,
                                                  bool is_purchased)
{
    // Only names from the library are accepted, so the server cannot choose which file is opened.
    const c_tile_library_entry* const entry = find_tile_library_entry(name);
    if (!entry && !name.empty())
        log_once("The server's world uses the tile \"%s\", which is not installed.", name.c_str());
    c_pseudo_data_tile* const tile = entry ? find_or_create_tile(index) : nullptr;
    if (!tile)
        return;
    tile->is_purchased = is_purchased;
    if (!tile->name.empty())
        return;
    tile->name = name;
    tile->set_summary(entry->definition);
    tile->add_definition_static_meshes(entry->definition);
    scene.trees->add_tile_trees(index, entry->trees);
}

void c_tile_streaming_manager::on_event_add_tile(const mm_vec2i& index, bool is_purchased)
{
    if (c_pseudo_data_tile* const tile = find_or_create_tile(index))
    {
        tile->is_wanted = true;
        tile->is_state_requested = false;
        tile->is_purchased = is_purchased;
    }
}

void c_tile_streaming_manager::queue_tile_removal(const mm_vec2i& index)
{
    if (c_pseudo_data_tile* const tile = find_tile_at_index(index))
        tile->is_wanted = false;
}

void c_tile_streaming_manager::on_event_update_tile_state(c_scene& scene, const mm_vec2i& index, const mm_buffer& delta)
{
    c_pseudo_data_tile* const tile = find_tile_at_index(index);
    if (!tile || tile->state != e_tile_state::waiting_for_state)
        return;
    tile->apply_server_state(scene, delta);
    tile->is_active = true;
    active_tiles.push_back(tile);
}
