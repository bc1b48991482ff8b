// The "server" functions for players, administration, and what players see: chat, map marks and popups.
#include "scripting/api/server_functions.h"

#include "characters/character.h"
#include "network/events/character_control_events.h"
#include "network/events/interface_events.h"
#include "network/events/map_events.h"
#include "network/events/object_events.h"
#include "network/events/session_events.h"
#include "network/network_api.h"
#include "network/requests/player_requests.h"
#include "scripting/operators/lua_tables.h"
#include "world_objects/pseudo_objects/pseudo_object.h"

static constexpr double map_mark_height = 50;

// Sends an event to one player, or to all of them.
template <class event, class... field>
static void send_to_addressed(const c_script_call& call, uint16_t peer_id, const field&... fields)
{
    if (peer_id == c_script_call::every_peer)
        call.network().send_to_all<event>(fields...);
    else if (mm_network_peer* const peer = call.network().find_peer(peer_id))
        peer->send<event>(fields...);
}

// ---- Messages ----

int server_announce(const c_script_call& call)
{
    if (call.count == 2 || call.count == 3)
        send_to_addressed<c_server_to_client_event_chat_message>(
            call, call.count == 3 ? call.peer_id(3) : call.every_peer, call.text(2), call.text(1));
    return 0;
}

int server_command(const c_script_call& call)
{
    if (call.count == 1)
        call.operators().execute_command(call.text(1));
    return 0;
}

int server_notify(const c_script_call& call)
{
    send_to_addressed<c_server_to_client_event_add_hud_notification>(call, call.peer_id(1), call.text(2), call.text(3),
                                                                     call.id(4));
    return 0;
}

int server_set_audio_mood(const c_script_call& call)
{
    send_to_addressed<c_server_to_client_event_set_audio_mood>(call, static_cast<uint16_t>(call.code(1)),
                                                               static_cast<int32_t>(call.code(2)));
    return 0;
}

// ---- Players ----

int server_get_players(const c_script_call& call)
{
    lua_State* const lua = call.lua;
    lua_newtable(lua);
    lua_Integer count = 0;
    for (const std::unique_ptr<mm_network_peer>& peer : call.network().peers)
    {
        lua_newtable(lua);
        set_lua_field(lua, "id", peer->peer_id);
        set_optional_text_field(lua, "name", peer->name);
        set_lua_field(lua, "admin", peer->is_admin);
        set_lua_field(lua, "auth", peer->is_authorized);
        set_lua_field(lua, "steam_id", peer->steam_id);
        if (peer->character)
            set_lua_field(lua, "object_id", peer->character->id);
        lua_rawseti(lua, -2, ++count);
    }
    return 1;
}

int server_get_player_name(const c_script_call& call)
{
    const mm_network_peer* const peer = call.network().find_peer(call.peer_id(1));
    if (!peer)
        return call.results("", false);
    return peer->name.empty() ? call.results(nullptr, true) : call.results(peer->name, true);
}

int server_get_player_pos(const c_script_call& call)
{
    const mm_network_peer* const peer = call.network().find_peer(call.peer_id(1));
    mm_mat4d transform;
    if (peer) // a player who has just joined hasn't reported a position yet
        mat4d_get_translation(transform) =
            peer->has_transform || !peer->character ? peer->world_position : peer->character->get_position();
    return call.results(transform, peer != nullptr);
}

int server_set_player_pos(const c_script_call& call)
{
    const std::optional<mm_mat4d> place = call.placement(2);
    if (!place)
        return call.results(false);
    call.network().send_to_all<c_server_to_client_event_teleport_player>(call.peer_id(1), mat4d_get_translation(*place),
                                                                         false);
    return call.results(call.network().find_joined_peer(call.peer_id(1)) != nullptr);
}

int server_get_player_character_id(const c_script_call& call)
{
    const mm_network_peer* const peer = call.network().find_peer(call.peer_id(1));
    return peer && peer->character ? call.results(peer->character->id, true) : call.results(-1, false);
}

int server_get_player_look_direction(const c_script_call& call)
{
    const mm_network_peer* const peer = call.network().find_peer(call.peer_id(1));
    const c_scene_object_character* const character =
        peer && peer->character ? peer->character->get_character() : nullptr;
    if (!character)
        return call.results(0.0, 0.0, 0.0, false);
    const float yaw = character->look_yaw, pitch = character->look_pitch;
    return call.results(std::sin(yaw) * std::cos(pitch), -std::sin(pitch), std::cos(yaw) * std::cos(pitch), true);
}

// ---- Administration ----

int server_kick_player(const c_script_call& call)
{
    call.network().kick_peer(call.peer_id(1));
    return 0;
}

int server_ban_player(const c_script_call& call)
{
    call.network().ban_peer(call.files(), call.peer_id(1));
    return 0;
}

int server_add_admin(const c_script_call& call)
{
    call.network().add_admin(call.files(), call.peer_id(1));
    return 0;
}

int server_remove_admin(const c_script_call& call)
{
    call.network().remove_admin(call.files(), call.peer_id(1));
    return 0;
}

int server_add_auth(const c_script_call& call)
{
    call.network().add_auth(call.files(), call.peer_id(1));
    return 0;
}

int server_remove_auth(const c_script_call& call)
{
    call.network().remove_auth(call.files(), call.peer_id(1));
    return 0;
}

int server_save(const c_script_call& call)
{
    send_record<c_client_to_server_request_send_chat_message>(
        call.network().requests, call.count == 0 ? mm_string("?save") : "?save " + call.text(1));
    return 0;
}

int server_http_get(const c_script_call& call)
{
    call.operators().http_get(c_lua_script::get_script(call.lua), call.code(1), call.text(2));
    return 0;
}

// ---- The map and popups. The first two arguments are the peer id and the id of the mark ----

// Reads four optional channels. One that is out of range becomes 255.
static mm_color8 read_map_color(const c_script_call& call, int first)
{
    const auto channel = [&](int offset, uint8_t fallback)
    {
        return lua_isnoneornil(call.lua, first + offset)
                   ? fallback
                   : static_cast<uint8_t>(std::min(call.id(first + offset), 255u));
    };
    return {channel(0, 220), channel(1, 0), channel(2, 0), channel(3, 255)};
}

int server_get_map_id(const c_script_call& call)
{
    return call.results(call.operators().get_map_id());
}

int server_add_map_object(const c_script_call& call)
{
    c_server_to_client_event_add_map_object event;
    static_cast<c_map_object&>(event) = {.position_type = call.integer(3),
                                         .marker_type = call.integer(4),
                                         .position = {call.number(5), map_mark_height, call.number(6)},
                                         .second_position = {call.number(7), map_mark_height, call.number(8)},
                                         .vehicle_id = call.id(9),
                                         .object_id = call.id(10),
                                         .label = call.text(11),
                                         .hover_label = call.text(13),
                                         .radius = call.number(12),
                                         .map_object_id = call.id(2),
                                         .color = read_map_color(call, 14)};
    send_to_addressed<c_server_to_client_event_add_map_object>(call, call.peer_id(1), event);
    return 0;
}

int server_remove_map_object(const c_script_call& call)
{
    send_to_addressed<c_server_to_client_event_remove_map_object>(call, call.peer_id(1), call.id(2));
    return 0;
}

int server_add_map_label(const c_script_call& call)
{
    c_server_to_client_event_set_map_label event;
    event.labels.push_back(
        {{call.number(5), map_mark_height, call.number(6)}, call.text(4), call.integer(3), call.id(2)});
    send_to_addressed<c_server_to_client_event_set_map_label>(call, call.peer_id(1), event);
    return 0;
}

int server_remove_map_label(const c_script_call& call)
{
    send_to_addressed<c_server_to_client_event_remove_map_label>(call, call.peer_id(1), call.id(2));
    return 0;
}

int server_add_map_line(const c_script_call& call)
{
    const std::optional<mm_mat4d> start = call.placement(3), end = call.placement(4);
    const auto at_sea_level = [](const mm_mat4d& place) { return mm_vec3d{place[12], 0, place[14]}; };
    if (start && end)
        send_to_addressed<c_server_to_client_event_add_map_line>(call, call.peer_id(1), at_sea_level(*start),
                                                                 at_sea_level(*end), call.number(5), call.id(2),
                                                                 read_map_color(call, 6));
    return 0;
}

int server_remove_map_line(const c_script_call& call)
{
    send_to_addressed<c_server_to_client_event_remove_map_line>(call, call.peer_id(1), call.id(2));
    return 0;
}

int server_set_popup(const c_script_call& call)
{
    send_to_addressed<c_server_to_client_event_set_popup>(
        call, call.peer_id(1), call.text(3), call.flag(4), /*is_in_world*/ true, call.text(5), call.number(6),
        call.number(7), call.number(8), call.number(9), call.id(2), call.id(10), call.id(11));
    return 0;
}

int server_set_popup_screen(const c_script_call& call)
{
    send_to_addressed<c_server_to_client_event_set_popup>(call, call.peer_id(1), call.text(3), call.flag(4),
                                                          /*is_in_world*/ false, call.text(5), call.number(6), 0.0f,
                                                          call.number(7), 0.0f, call.id(2), 0u, 0u);
    return 0;
}

int server_remove_popup(const c_script_call& call)
{
    send_to_addressed<c_server_to_client_event_remove_popup>(call, call.peer_id(1), call.id(2));
    return 0;
}

int server_remove_map_id(const c_script_call& call)
{
    server_remove_map_object(call);
    server_remove_map_label(call);
    server_remove_popup(call);
    return server_remove_map_line(call);
}
