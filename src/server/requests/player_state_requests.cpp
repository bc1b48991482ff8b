// What players' clients report of them.
#include "foundation/math/rigid_transform.h"
#include "game_states/simulation_state.h"
#include "network/events/character_control_events.h"
#include "network/events/session_events.h"
#include "network/network_api.h"
#include "platform/platform.h"
#include "scene/scene.h"
#include "scripting/host/script_host.h"
#include "serialisation/game_settings.h"
#include "server/application/application_state_game.h"
#include "server/requests/request_handlers.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

void notify_waiting_to_spawn(const c_session&, mm_network_peer& sender,
                             c_client_to_server_request_notify_waiting_to_spawn&)
{
    sender.waiting_to_spawn = true;
}

void set_authoritative_transform(const c_session& session, mm_network_peer& sender,
                                 c_client_to_server_request_set_authoritative_transform& request)
{
    if (!sender.character)
        return;
    sender.reported_position = limit_position(request.local_position);
    sender.world_position = limit_position(request.position);
    sender.attached_vehicle_id = request.vehicle_id;
    sender.attached_body_index = request.body_index;
    sender.has_transform = true;
    session.application.scene->dynamics->move_object(*sender.character, sender.world_position);
}

void set_animation_state(const c_session&, mm_network_peer& sender,
                         c_client_to_server_request_set_animation_state& request)
{
    sender.animation = request;
}

// The update holds the vote.
void set_sleep(const c_session&, mm_network_peer& sender, c_client_to_server_request_set_sleep& request)
{
    sender.sleeping = request.sleeping;
}

void set_net_stats(const c_session& session, mm_network_peer& sender, c_client_to_server_request_set_net_stats& request)
{
    std::copy(request.stats.begin(), request.stats.end(), sender.statistics.begin());
    sender.statistics[4] = session.network.network_tick - static_cast<uint32_t>(request.client_tick); // its lag
}

void set_input(const c_session& session, mm_network_peer& sender, c_client_to_server_request_set_input& request)
{
    session.network.tell_all([&](c_event_list& events)
                             { queue_event_set_input(events, sender.peer_id, request.input); });
}

void teleport(const c_session& session, mm_network_peer& sender, c_client_to_server_request_teleport& request)
{
    const mm_vec3d position = limit_position(request.position);
    session.network.tell_all([&](c_event_list& events)
                             { queue_event_teleport_player(events, sender.peer_id, position, false); });
}

// The server hears from him where he has arrived.
void fast_travel(const c_session& session, mm_network_peer& sender, c_client_to_server_request_fast_travel& request)
{
    const mm_vec3d position = limit_position(request.position);
    for (mm_network_peer* const peer : session.network.joined_peers)
    {
        c_event_list* const events = peer->get_events();
        if (events && peer == &sender)
            queue_event_fast_travel(*events, position, request.snap_pending);
        else if (events && !peer->is_loopback)
            queue_event_teleport_player(*events, sender.peer_id, position, request.snap_pending);
    }
}

void respawn_player(const c_session& session, mm_network_peer& sender, c_client_to_server_request_respawn_player&)
{
    if (!sender.character || !get_game_mode_settings().respawning)
        return;
    session.application.simulation->game_logic.on_request_respawn_player(session.network, sender);
    session.application.scene->scripts->call_on_player_respawn(sender.peer_id);
}

void notify_dead(const c_session& session, mm_network_peer& sender, c_client_to_server_request_notify_dead&)
{
    if (sender.character)
        session.application.simulation->game_logic.on_request_notify_dead(session.network, *sender.character);
}

void recover_character(const c_session& session, mm_network_peer&,
                       c_client_to_server_request_recover_character& request)
{
    session.application.simulation->game_logic.on_request_recover_character(session.network, request);
}

void sync_character_health(const c_session& session, mm_network_peer&,
                           c_client_to_server_request_sync_character_health& request)
{
    session.application.simulation->game_logic.on_request_sync_character_health(session.network, request);
}

void set_map_state(const c_session& session, mm_network_peer& sender, c_client_to_server_request_set_map_state& request)
{
    if (!sender.is_loopback)
        sender.map_open = request.map_open;
    session.application.scene->scripts->call_on_toggle_map(sender.peer_id, request.map_open);
}

void ban_steam_id(const c_session& session, mm_network_peer& sender, c_client_to_server_request_ban_steam_id& request)
{
    mm_network_api& network = session.network;
    if (!sender.is_admin && !sender.is_loopback)
        return;
    for (const auto& peer : network.peers) // also who is still loading the world
    {
        if (peer->steam_id == request.steam_id && !peer->is_loopback)
            network.peers_to_remove.push_back(peer->peer_id);
    }
    if (!request.ban)
        return;
    network.settings.blacklist.push_back(request.steam_id);
    save_server_config(network.settings, session.platform.file_system);
}

void set_master_data(const c_session& session, mm_network_peer& sender,
                     c_client_to_server_request_set_master_data& request)
{
    session.network.tell_all(
        [&](c_event_list& events)
        { record_sender<c_server_to_client_event_set_master_data>()(events, sender.peer_id, request.mode); });
}

void damage_player(const c_session&, mm_network_peer& sender, c_client_to_server_request_damage_player& request)
{
    if (sender.character && std::isfinite(sender.character->pseudo_health - request.damage))
        sender.character->pseudo_health -= request.damage;
}
