// The session's step: what players have sent, the world's tick, and what they are told of it.
#include "foundation/clock.h"
#include "game_states/simulation_state.h"
#include "network/network_api.h"
#include "platform/application_data.h"
#include "platform/role.h"
#include "scene/game_to_logic_events.h"
#include "scene/logic_to_game_events.h"
#include "scene/scene.h"
#include "server/application_state_game.h"
#include "server/game_state_set.h"
#include "vehicle/assembly/vehicle_local_container.h"

void c_application_state_game::logic_step(mm_platform& platform, c_application_data& application_data,
                                          mm_network_api& network)
{
    ++scene->logic_step_count;

    // An update falls due once a period. After a stall at most one is made up for.
    const uint32_t now = get_time_milliseconds();
    const uint32_t period = 1000 / std::max(network_tick_rate, 1u);
    if (now - logic_mark_ms > 2 * period)
        logic_mark_ms = now - 2 * period;
    if (now - logic_mark_ms > period)
    {
        server_network_update(platform, application_data, network);
        logic_mark_ms += period;
    }

    if (g_is_dedicated_server && simulation->player_list_dirty)
        post_event(logic_to_game_queue,
                   c_event_logic_to_game_refresh_player_list_ui{static_cast<int32_t>(network_tick_rate)});
}

// Where his process says he is; when that's on a vehicle, where the vehicle has taken him.
static mm_vec3d get_sync_position(const mm_network_peer& peer, const c_vehicle_local_container& vehicles)
{
    mm_mat4d body;
    if (peer.attached_vehicle_id == 0 ||
        !vehicles.get_body_transform(peer.attached_vehicle_id, peer.attached_body_index, body))
        return peer.world_position;
    return body * peer.reported_position;
}

void c_application_state_game::server_network_update(mm_platform& platform, c_application_data& application_data,
                                                     mm_network_api& network)
{
    const uint32_t now = get_time_milliseconds();
    const uint32_t elapsed = std::min(now - last_update_ms, max_elapsed_ms);
    last_update_ms = now;

    if (network.host)
    {
        for (std::unique_ptr<mm_network_host_event> event; network.host->poll_event(event);)
            network.handle_host_event(*event);
        ++network.network_tick;
    }
    network.close_unreferenced_connections();

    for (mm_network_peer* const peer : network.joined_peers)
    {
        peer->open_update(network.network_tick, elapsed);
        peer->sync_position = get_sync_position(*peer, *scene->local_vehicles);
    }
    for (std::unique_ptr<c_event_game_to_logic> event; game_to_logic_queue.pop(event);)
        simulation->game_logic.handle_game_to_logic_event(platform, *event);

    simulation->game_logic.tick(platform, network, logic_to_game_queue, application_data);

    const bool is_switching = game_states->indices.requested != game_states->indices.current;
    if (game_states->current && !is_switching)
        game_states->current->update({platform, application_data, game_states->indices, game_to_logic_queue},
                                     logic_to_game_queue);

    for (const uint32_t id : network.peers_to_remove)
        network.disconnect_peer(static_cast<uint16_t>(id), 0);
    network.peers_to_remove.clear();
    network.flush_server_queues();
}
