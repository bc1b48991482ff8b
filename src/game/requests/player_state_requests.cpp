// Requests in which clients report or change their own player's state.
#include "characters/character.h"
#include "foundation/log.h"
#include "foundation/math/rigid_transform.h"
#include "game/characters/attachments.h"
#include "game/characters/character_context.h"
#include "game/requests/reach.h"
#include "game/requests/request_handlers.h"
#include "game/requests/request_table.h"
#include "network/events/character_control_events.h"
#include "network/events/character_events.h"
#include "network/events/session_events.h"
#include "network/network_api.h"
#include "network/requests/player_requests.h"
#include "network/requests/world_requests.h"
#include "physics/physics_scene_object.h"
#include "platform/platform.h"
#include "scene/arrival.h"
#include "scene/scene.h"
#include "scene/streaming/world_sync.h"
#include "scripting/host/script_host.h"
#include "serialisation/game_settings.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/body/scene_vehicle_body.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_notify_waiting_to_spawn&)
{
    session.scene.range_table->await_surroundings(sender.peer_id);
}

// Returns how far the vehicle that the player is on is ahead of what their client shows.
static mm_vec3d find_vehicle_lead(const c_scene& scene, const mm_network_peer& player)
{
    const c_scene_vehicle_body* const body =
        player.attached_vehicle_id != 0
            ? scene.local_vehicles->find_body(player.attached_vehicle_id, player.attached_body_index)
            : nullptr;
    if (!body || !body->physics_object)
        return {};
    const mm_physics_scene_object& object = *body->physics_object;
    const mm_vec3d offset = mat4d_transform_vector(object.transform, player.reported_position);
    // What the player throws starts after the physics step in flight, which moves the vehicle on.
    const mm_vec3 step = object.get_point_velocity(vec3_init_from_vec3d(offset)) / ticks_per_second;
    return object.transform.columns[3].xyz + offset + vec3d_init_from_vec3(step) - player.world_position;
}

void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_set_authoritative_transform& request)
{
    if (!sender.character)
        return;
    sender.reported_position = limit_position(request.local_position);
    sender.world_position = limit_position(request.position);
    sender.attached_vehicle_id = request.vehicle_id;
    sender.attached_body_index = request.body_index;
    sender.has_transform = true;
    sender.vehicle_lead = find_vehicle_lead(session.scene, sender);
    travel_to(sender, to_server_position(sender, sender.world_position));
    constexpr uint32_t report_period = 5; // ticks
    c_scene_object_character* const character = sender.character->get_character();
    if (!character)
        return session.scene.dynamics->move_object(*sender.character, sender.world_position);
    // The vehicle may have been removed since the client sent this.
    const bool is_on_vehicle =
        request.vehicle_id != 0 && session.scene.local_vehicles->find_body(request.vehicle_id, request.body_index);
    character->receive_network_position(
        is_on_vehicle ? c_network_position{sender.reported_position, request.vehicle_id, request.body_index}
                      : c_network_position{sender.world_position},
        report_period);
}

void handle_request(const c_session&, mm_network_peer& sender, c_client_to_server_request_set_animation_state& request)
{
    sender.animation = request;
}

// The session host evaluates the sleep vote in each update.
void handle_request(const c_session&, mm_network_peer& sender, c_client_to_server_request_set_sleep& request)
{
    sender.sleeping = request.sleeping;
}

void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_set_net_stats& request)
{
    std::copy(request.stats.begin(), request.stats.end(), sender.statistics.begin());
    // the client's lag in ticks
    sender.statistics[4] = session.network.network_tick - static_cast<uint32_t>(request.client_tick);
}

void handle_request(const c_session& session, mm_network_peer& sender, c_client_to_server_request_set_input& request)
{
    session.network.send_to_all<c_server_to_client_event_set_input>(sender.peer_id, request.input);
}

void handle_request(const c_session& session, mm_network_peer& sender, c_client_to_server_request_teleport& request)
{
    const mm_vec3d position = limit_position(request.position);
    session.network.send_to_all<c_server_to_client_event_teleport_player>(sender.peer_id, position, false);
}

// The server may still have to apply events that attach the character to a vehicle.
static void detach_after_earlier_events(c_event_list& events, uint16_t peer_id, uint32_t character_id)
{
    send_record<c_server_to_client_event_detach_character_from_seat>(events, peer_id, character_id);
    send_record<c_server_to_client_event_detach_character_from_ladder>(events, peer_id, character_id, mm_vec3());
    for (const bool is_right_hand : {false, true})
        send_record<c_server_to_client_event_attach_to_handle>(events, peer_id, c_component_address(),
                                                               /*attach*/ false, false, is_right_hand);
}

// The server isn't sent the teleport, so it frees the character here. The client reports its new position after
// arriving.
void handle_request(const c_session& session, mm_network_peer& sender, c_client_to_server_request_fast_travel& request)
{
    // The map's "Teleport Here" doesn't know the height of the ground.
    const bool is_allowed = get_difficulty_settings().fast_travel ||
                            (request.snap_pending && get_game_mode_settings().dev_goto) ||
                            may_ask(sender, e_request_right::world);
    if (!is_allowed)
        return;
    if (c_scene_object_character* const character = sender.character ? sender.character->get_character() : nullptr)
        free_character(session, *character);
    const mm_vec3d position = find_standing_place(session.scene, limit_position(request.position), sender.character);
    for (mm_network_peer* const peer : session.network.joined_peers)
    {
        c_event_list* const events = peer->get_events();
        if (events && peer == &sender)
            send_record<c_server_to_client_event_fast_travel>(*events, position, request.snap_pending);
        else if (events && !peer->is_loopback)
            send_record<c_server_to_client_event_teleport_player>(*events, sender.peer_id, position,
                                                                  request.snap_pending);
        else if (events && sender.character)
            detach_after_earlier_events(*events, sender.peer_id, sender.character->id);
    }
}

void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_set_map_state& request)
{
    if (!sender.is_loopback)
        sender.map_open = request.map_open;
    session.scene.scripts->call_on_toggle_map(sender.peer_id, request.map_open);
}

void handle_request(const c_session& session, mm_network_peer& sender, c_client_to_server_request_ban_steam_id& request)
{
    mm_network_api& network = session.network;
    if (!sender.is_admin && !sender.is_loopback)
        return;
    log_line("%s account %s by administrator %s, account %s", request.ban ? "Banned" : "Kicked",
             std::to_string(request.steam_id).c_str(), sender.name.c_str(), std::to_string(sender.steam_id).c_str());
    for (const auto& peer : network.peers) // includes peers that are still loading
    {
        if (peer->steam_id != request.steam_id || peer->is_loopback)
            continue;
        peer->leave_reason = request.ban ? e_leave_reason::banned : e_leave_reason::kicked;
        network.peers_to_remove.push_back(peer->peer_id);
    }
    if (!request.ban)
        return;
    const std::optional<c_player_account> player = network.find_account(request.steam_id);
    const bool is_known = player && player->steam_id == request.steam_id; // rather than a peer id
    network.store_ban(session.platform.file_system,
                      {.steam_id = request.steam_id, .name = is_known ? player->name : mm_string()});
}

void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_set_master_data& request)
{
    session.network.send_to_all<c_server_to_client_event_set_master_data>(sender.peer_id, request.mode);
}

void handle_request(const c_session&, mm_network_peer& sender, c_client_to_server_request_damage_player& request)
{
    if (sender.character && request.damage > 0 && std::isfinite(sender.character->pseudo_health - request.damage))
        sender.character->pseudo_health -= request.damage;
}
