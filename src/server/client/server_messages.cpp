// Handles the server's messages, on a client and for the server's local player.
#include "server/client/session_client.h"

#include "characters/character_actions.h"
#include "foundation/io/archive.h"
#include "foundation/log.h"
#include "game/game_logic.h"
#include "game_states/game_state_set.h"
#include "game_states/simulation/simulation_state.h"
#include "network/events/interface_events.h"
#include "network/events/session_events.h"
#include "network/messages/messages.h"
#include "network/network_api.h"
#include "network/peer_data.h"
#include "platform/platform.h"
#include "platform/role.h"
#include "platform/settings/content_packs.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "render/base/ui/bitmap_font.h"
#include "scene/events/logic_to_game_events.h"
#include "scene/events/notification_kind.h"
#include "scene/objects/area_objects.h"
#include "scene/scene.h"
#include "scene/sky_state.h"
#include "scene/world_clock.h"
#include "serialisation/game_settings.h"
#include "server/application/application_state_game.h"
#include "server/input/input_router.h"
#include "tiles/definition/tile_definition.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "world_objects/pseudo_objects/pseudo_object.h"

namespace
{

void apply_handshake(const c_session& session, const c_network_message_server_to_client_handshake& reply)
{
    session.network.own_peer_id = static_cast<uint16_t>(reply.peer_id);
    session.network.host_peer->state = mm_network_peer::joined;
    if (g_is_server)
        return; // the server already has this world
    c_scene& scene = session.scene;
    scene.set_world_seed(reply.seed);
    get_content_pack_flags() = {(reply.content_mask & 1) != 0, (reply.content_mask & 2) != 0};
    mm_archive archive(e_archive_format::binary, false);
    archive.load_buffer(reply.game_settings);
    get_game_settings().serialize(archive);
    scene.clock->prepare();
    scene.sky_state->rebuild_keyframes();
}

const char* get_refusal_text(uint32_t reason)
{
    switch (reason)
    {
    case 0:
        return " (it needs a password)";
    case 1:
        return " (the password is wrong)";
    case 2:
        return " (the versions differ)";
    case 3:
        return " (it is full)";
    case 5:
        return " (the account isn't on its whitelist)";
    case 6:
        return " (the account is banned)";
    default:
        return "";
    }
}

void add_players(const c_session& session, const c_network_message_server_to_client_connected_players& message)
{
    mm_network_api& network = session.network;
    for (const c_connected_player& entry : message.players)
    {
        mm_network_peer_info& player =
            network.find_or_add_player(entry.peer_id, entry.name, entry.is_host, entry.is_admin, entry.is_authorized);
        player.platform_object = session.platform.create_audio_stream();
        player.is_announced = true;
        if (entry.peer_id == network.own_peer_id)
        {
            player.is_loopback = true;
            network.local_player = &player;
        }
    }
}

// Removes the player. Their character stays as a non-player character.
void remove_player(const c_session& session, uint16_t id)
{
    mm_network_api& network = session.network;
    c_logic_to_game_queue& logic_to_game = session.logic_to_game;
    if (const mm_network_peer_info* const player = network.find_player(id))
    {
        if (player->character)
            release_player_character(session.scene, *player->character);
        if (!player->is_host && player->is_announced)
            post_event(logic_to_game,
                       c_event_logic_to_game_notification{
                           get_localized_text(e_text::player_disconnected),
                           get_localized_text_arg(e_text::has_left_the_game, escape_style_tags(player->name)),
                           notification_player_left});
    }
    post_event(logic_to_game, c_event_logic_to_game_remove_peer_name{id});
    for (uint32_t i = 0; i < network.players.size(); ++i)
    {
        if (network.players[i]->peer_id == id)
            return network.players.remove_at_swap(i);
    }
}

} // namespace

void c_session_client::keep_recent_messages(const c_network_message_server_to_client_update& update)
{
    constexpr uint32_t max_recent_messages = 4;
    const auto keep = [&](const mm_string& title, const mm_string& text)
    {
        recent_messages.push_back({application.get_time_ms(), title + ": " + text});
        if (recent_messages.size() > max_recent_messages)
            recent_messages.pop_front();
    };
    for (const auto& event : update.events)
    {
        if (event->type_id == network_record_id<c_server_to_client_event_chat_message>)
        {
            const auto& line = static_cast<const c_server_to_client_event_chat_message&>(*event);
            keep(line.sender_name, line.message);
        }
        else if (event->type_id == network_record_id<c_server_to_client_event_add_hud_notification>)
        {
            const auto& note = static_cast<const c_server_to_client_event_add_hud_notification&>(*event);
            keep(note.title, note.message);
        }
    }
}

// Repeats the latest messages to a player who is kicked or banned: the session ends before they can be read.
mm_string c_session_client::get_own_disconnect_text(uint32_t reason) const
{
    constexpr uint32_t max_message_age_ms = 30'000;
    mm_string text;
    switch (static_cast<e_leave_reason>(reason))
    {
    case e_leave_reason::poor_network:
        return get_localized_text(e_text::disconnected_by_poor_network);
    case e_leave_reason::auth_failed:
        return get_localized_text(e_text::disconnected_without_authorization);
    case e_leave_reason::kicked:
        text = "You were kicked from the server.";
        break;
    case e_leave_reason::banned:
        text = "You were banned from the server.";
        break;
    case e_leave_reason::gave_place:
        return "The server is full, and most of its players have your address.\n\n"
               "Your place went to a player from elsewhere, or to one whom the server's administrator has authorized.";
    default:
        return get_localized_text(e_text::disconnected);
    }
    for (const recent_message& message : recent_messages)
    {
        if (application.get_time_ms() - message.time_ms <= max_message_age_ms)
            text += "\n" + message.text;
    }
    return text;
}

void c_session_client::receive_update(std::unique_ptr<c_network_message_server_to_client_update> update)
{
    if (!g_is_server)
        keep_recent_messages(*update);
    update_arrivals.push_back({application.get_time_ms(), update->network_tick});
    if (update_arrivals.size() > 180)
        update_arrivals.pop_front();
    received_update_lists.push_back(std::move(update));
    for (uint32_t i = received_update_lists.size() - 1;
         i > 0 && received_update_lists[i - 1]->network_tick > received_update_lists[i]->network_tick; --i)
        std::swap(received_update_lists[i - 1], received_update_lists[i]);
}

// The server removes a player at the end of an update, and applies that update's events afterwards. The message follows
// that update.
void c_session_client::queue_departure(uint16_t peer_id)
{
    const uint32_t network_tick = update_arrivals.empty() ? 0 : update_arrivals.back().network_tick;
    departures.push_back({peer_id, network_tick});
    // A player who joined in the same update must not appear after leaving.
    for (const auto& update : received_update_lists)
    {
        for (uint32_t i = update->network_tick == network_tick ? update->events.size() : 0; i-- > 0;)
        {
            const c_server_to_client_event& event = *update->events[i];
            if (event.type_id == network_record_id<c_server_to_client_event_player_connected> &&
                static_cast<const c_server_to_client_event_player_connected&>(event).peer_id == peer_id)
                update->events.remove_at(i);
        }
    }
}

// Removes the players whose earlier updates have all been played.
void c_session_client::remove_departed_players()
{
    while (!departures.empty() &&
           (received_update_lists.empty() || received_update_lists[0]->network_tick >= departures[0].network_tick))
        remove_player(session, departures.pop_front().peer_id);
}

void c_session_client::handle_server_messages()
{
    mm_network_api& network = session.network;
    if (!network.host_peer)
        return;
    for (std::unique_ptr<c_network_message>& message : c_network_message_list(std::move(network.host_peer->incoming)))
    {
        switch (message->type_id)
        {
        case network_record_id<c_network_message_server_to_client_handshake>:
            apply_handshake(session, static_cast<const c_network_message_server_to_client_handshake&>(*message));
            break;
        case network_record_id<c_network_message_server_to_client_fail_handshake>:
        {
            const auto& answer = static_cast<const c_network_message_server_to_client_fail_handshake&>(*message);
            log_line("The server refused the connection, for reason %u%s. Its version is %s.", answer.reason,
                     get_refusal_text(answer.reason), answer.version.c_str());
            refusal = mm_string("The server refused the connection") + get_refusal_text(answer.reason);
            break;
        }
        case network_record_id<c_network_message_server_to_client_update>:
            receive_update(take_message<c_network_message_server_to_client_update>(message));
            break;
        case network_record_id<c_network_message_server_to_client_set_network_tick>:
            if (!g_is_server)
            {
                const auto& start = static_cast<const c_network_message_server_to_client_set_network_tick&>(*message);
                network.network_tick = session.logic.previous_network_tick = start.network_tick;
                session.scene.clock->total_ticks = static_cast<int32_t>(start.total_ticks);
            }
            break;
        case network_record_id<c_network_message_server_to_client_connected_players>:
            add_players(session, static_cast<const c_network_message_server_to_client_connected_players&>(*message));
            break;
        case network_record_id<c_network_message_server_to_client_player_disconnected>:
        {
            const auto& leaving = static_cast<const c_network_message_server_to_client_player_disconnected&>(*message);
            if (leaving.peer_id != network.own_peer_id)
            {
                queue_departure(leaving.peer_id);
                break;
            }
            c_content_pack_mask content;
            content.set_from_flags();
            network.connection_state = e_connection_state::failed;
            network.disconnect_text = get_own_disconnect_text(leaving.reason);
            return network.end_session(content.mask);
        }
        case network_record_id<c_network_message_server_to_client_set_vehicle_data>:
        case network_record_id<c_network_message_server_to_client_use_workbench>:
            received_vehicle_messages.push_back(std::move(message));
            break;
        default:
            break;
        }
    }
    remove_departed_players();
}

void c_session_client::handle_vehicle_messages()
{
    while (!received_vehicle_messages.empty())
    {
        std::unique_ptr<c_network_message> message = received_vehicle_messages.pop_front();
        if (message->type_id == network_record_id<c_network_message_server_to_client_use_workbench>)
        {
            waiting_workbench = take_message<c_network_message_server_to_client_use_workbench>(message);
            open_waiting_workbench();
        }
        else
            session.scene.local_vehicles->set_vehicle_data(
                static_cast<c_network_message_server_to_client_set_vehicle_data&>(*message), *session.scene.tech_tree);
    }
    open_waiting_workbench();
}

void c_session_client::open_waiting_workbench()
{
    if (waiting_workbench && open_workbench(*waiting_workbench))
        waiting_workbench.reset();
}

// Opens the vehicle editor. The main thread switches in its next frame.
bool c_session_client::open_workbench(const c_network_message_server_to_client_use_workbench& message)
{
    const mm_network_peer_info* const player = session.network.local_player;
    if (!player || player->peer_id != message.peer_id)
        return true;
    const c_scene_tile_definition* const tile = session.scene.tiles->find_simulating_definition(message.position);
    if (!player->character || !tile)
        return false;
    c_scene_object* const object = tile->find_object(message.edit_grid_key);
    mm_buffer design;
    if (!object || !object->as_edit_grid() || !decompress_peer_data(message.data, design))
    {
        log_line("The workbench is unknown or its vehicle is unreadable");
        return true;
    }
    // The server takes the vehicle for the first press of the key, and answers another one without a vehicle.
    if (design.empty() && application.game_states->requested_index == e_game_state::vehicle_editor)
        return true;
    application.game_states->edit_request = {message.position, message.edit_grid_key, std::move(design)};
    application.game_states->requested_index = e_game_state::vehicle_editor;
    application.input->reset_character_input();
    return true;
}
