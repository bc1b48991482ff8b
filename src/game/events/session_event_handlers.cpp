#include "game/characters/equipment.h"
#include "game/events/event_handlers.h"
#include "network/events/interface_events.h"
#include "network/events/session_events.h"
#include "network/network_api.h"
#include "platform/platform.h"
#include "platform/role.h"
#include "scene/events/logic_to_game_events.h"
#include "scene/events/notification_kind.h"
#include "scene/scene.h"
#include "scene/world_clock.h"
#include "world_objects/pseudo_objects/pseudo_object.h"

void apply_event(const c_session& session, c_server_to_client_event_chat_message& event)
{
    post_event(session.logic_to_game, c_event_logic_to_game_chat_message{event.sender_name, event.message});
}

void apply_event(const c_session& session, c_server_to_client_event_player_connected& event)
{
    session.network.find_or_add_player(event.peer_id, event.name, event.is_local, event.admin, event.authorised)
        .platform_object = session.platform.create_audio_stream();
}

void apply_event(const c_session& session, c_server_to_client_event_set_net_stats& event)
{
    if (mm_network_peer_info* const player = session.network.find_player(event.peer_id))
    {
        player->statistics = event.stats;
        player->round_trip_ms = event.round_trip_ms;
        session.host.mark_player_list_dirty();
    }
    if (!g_is_server)
        session.host.set_network_tick_rate(event.tick_rate);
}

void apply_event(const c_session& session, c_server_to_client_event_spawn_player& event)
{
    mm_network_api& network = session.network;
    c_pseudo_object* const character =
        session.scene.attach_player_object(network, event.peer_id, event.object_id, event.object_data);
    if (character && event.peer_id == network.own_peer_id)
    {
        session.host.request_game_state(e_game_state::spawning);
        session.scene.is_local_appearance_ready |= character->visual_data.is_generated;
        post_event(session.logic_to_game, c_event_logic_to_game_set_camera_orientation{character->char_orientation.x,
                                                                                       character->char_orientation.y});
        character->inventory.arrange_items();
        show_inventory(session, *character);
    }
    const mm_network_peer_info* const player = network.find_player(event.peer_id);
    if (!g_is_server && player && !player->is_host)
        post_event(session.logic_to_game, c_event_logic_to_game_add_peer_name{player->name, player->peer_id,
                                                                              player->peer_id != network.own_peer_id});
}

void apply_event(const c_session& session, c_server_to_client_event_notify_ready_to_spawn&)
{
    session.host.notify_ready_to_spawn();
}

void apply_event(const c_session& session, c_server_to_client_event_set_sleep& event)
{
    if (!g_is_server) // the server did this when it sent the event
        session.scene.clock->set_fast_forward(event.all_sleeping);
    const bool is_alone = session.network.players.size() <= 1; // a single player need not wait for others
    post_event(session.logic_to_game,
               c_event_logic_to_game_set_multiplayer_sleep_text_visible{!event.all_sleeping && !is_alone});
}

void apply_event(const c_session& session, c_server_to_client_event_update_peer_data& event)
{
    mm_network_api& network = session.network;
    mm_network_peer_info* const player = network.find_player(event.peer_id);
    if (!player)
        return;
    const auto set_rights = [&](mm_network_peer_info& changed)
    {
        changed.is_admin = event.admin;
        changed.is_authorized = event.authorised;
    };
    set_rights(*player);
    if (network.local_player && network.local_player->peer_id == event.peer_id)
        set_rights(*network.local_player);
}

void apply_event(const c_session& session, c_server_to_client_event_add_hud_notification& event)
{
    if (event.kind == notification_player_joined && !session.network.players.empty())
        session.network.players.back()->is_announced = true; // the event that adds the player comes first
    post_event(session.logic_to_game,
               c_event_logic_to_game_notification{event.title, event.message, static_cast<int32_t>(event.kind)});
}

void apply_event(const c_session& session, c_server_to_client_event_set_popup& event)
{
    c_event_logic_to_game_set_popup popup;
    popup.name = event.name;
    popup.flag_1 = event.is_shown;
    popup.flag_2 = event.is_in_world;
    popup.text = event.text;
    popup.position = {event.x, event.y, event.z};
    popup.value = event.render_distance;
    popup.ui_id = static_cast<int32_t>(event.popup_id);
    popup.value_2 = static_cast<int32_t>(event.vehicle_id);
    popup.value_3 = static_cast<int32_t>(event.object_id);
    post_event(session.logic_to_game, popup);
}

void apply_event(const c_session& session, c_server_to_client_event_remove_popup& event)
{
    post_event(session.logic_to_game, c_event_logic_to_game_remove_popup{static_cast<int32_t>(event.popup_id)});
}

void apply_event(const c_session& session, c_server_to_client_event_create_popup& event)
{
    post_event(session.logic_to_game, c_event_logic_to_game_create_popup{static_cast<int32_t>(event.popup_id)});
}
