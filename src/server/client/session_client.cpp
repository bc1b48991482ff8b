#include "server/client/session_client.h"

#include "characters/character.h"
#include "game/events/event_handlers.h"
#include "game/game_logic.h"
#include "game/requests/workbench.h"
#include "game_states/game_state_set.h"
#include "game_states/simulation/simulation_state.h"
#include "network/messages/messages.h"
#include "network/network_api.h"
#include "platform/application_data.h"
#include "platform/role.h"
#include "platform/settings/content_packs.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "scene/events/game_to_logic_events.h"
#include "scene/events/logic_to_game_events.h"
#include "scene/events/notification_kind.h"
#include "scene/scene.h"
#include "server/application/application_state_game.h"

c_session_client::c_session_client(c_application_state_game& owner, const c_session& joined)
    : application(owner), session(joined)
{
}

c_session_client::~c_session_client() = default;

std::optional<uint32_t> c_session_client::measure_tick_rate() const
{
    if (update_arrivals.size() < 2)
        return std::nullopt;
    const uint32_t span_ms = std::max(update_arrivals.back().time_ms - update_arrivals[0].time_ms, 1u);
    return 1000 * (update_arrivals.size() - 1) / span_ms;
}

// Returns whether the server's updates have stopped arriving.
bool c_session_client::is_interrupted() const
{
    constexpr uint32_t max_silence_ms = 3000;
    return !update_arrivals.empty() && application.get_time_ms() - update_arrivals.back().time_ms >= max_silence_ms;
}

void c_session_client::client_step()
{
    client_network_update();

    mm_string& reason = session.network.disconnect_text;
    if (!reason.empty())
    {
        const bool was_disconnected = session.application_data.is_disconnected.exchange(true);
        if (!refusal.empty())
            reason = refusal;
        else if (!was_disconnected && application.get_game_state() == e_game_state::vehicle_editor)
            reason += "\n" + get_autosave_hint();
    }
    if (reason.empty() && is_interrupted())
        post_event(session.logic_to_game, c_event_logic_to_game_refresh_multiplayer_ui{
                                              .visible = true,
                                              .text = get_localized_text(e_text::connection_interrupted),
                                              .has_spinner = true,
                                              .is_busy = true});
    else
        post_event(session.logic_to_game, c_event_logic_to_game_refresh_multiplayer_ui{!reason.empty(), reason});
}

bool c_session_client::is_update_late()
{
    if (!received_update_lists.empty() || update_arrivals.empty())
        return false;
    mm_network_api& network = session.network;
    c_content_pack_mask content;
    content.set_from_flags();
    network.update_client(content.mask);
    if (!network.host_peer)
        return false;
    for (const std::unique_ptr<c_network_message>& message : network.host_peer->incoming)
    {
        if (message->type_id == network_record_id<c_network_message_server_to_client_update>)
            return false;
    }
    return true;
}

std::chrono::duration<double, std::milli> c_session_client::get_step_period() const
{
    return std::chrono::duration<double, std::milli>(g_is_server ? c_update_playback::usual_period_ms
                                                                 : playback.get_period_ms());
}

void c_session_client::client_network_update()
{
    mm_network_api& network = session.network;
    c_content_pack_mask content;
    content.set_from_flags();
    network.update_client(content.mask);
    for (std::unique_ptr<c_event_game_to_logic> event; application.game_to_logic_queue.pop(event);)
        session.logic.handle_game_to_logic_event(session, *event);
    handle_server_messages();
    if (!network.host_peer)
        return;

    if (!std::exchange(loaded_sent, true))
        queue_message_client_to_server_set_loaded(network.host_peer->list_queue);
    collect_local_requests(
        network, queue_message_client_to_server_request(network.host_peer->list_queue, network.own_peer_id).requests);
    for (std::unique_ptr<c_network_message>& message : network.pending_single_messages)
        network.host_peer->single_queue.push_back(std::move(message));
    network.pending_single_messages.clear();
    network.flush_client_queues();

    play_updates();
    handle_vehicle_messages();
    record_step();
    report_delay();
    if (c_game_state* const state = application.game_states->get_settled_state())
        state->update(application.get_state_context(), session.logic_to_game);
}

static void release_movement_keys(c_scene_object_character& character)
{
    constexpr uint64_t keys = uint64_t{1} << character_button_left | uint64_t{1} << character_button_right |
                              uint64_t{1} << character_button_up | uint64_t{1} << character_button_down |
                              uint64_t{1} << character_button_jump;
    character.input.move = {};
    character.input.buttons &= ~keys;
    if (character.is_swimming()) // dives with it
        character.input.buttons &= ~(uint64_t{1} << character_button_crouch);
}

void c_session_client::play_updates()
{
    uint32_t due = playback.take(received_update_lists.size(), application.get_time_ms());
    has_played = due > 0;
    for (; due > 0 && !received_update_lists.empty(); --due)
    {
        // Missed time passes in a moment. The keys that are held now weren't meant for it.
        c_scene_object_character* const character = session.scene.get_local_character();
        if (due == playback.get_missed() && character)
            release_movement_keys(*character);
        const std::unique_ptr<c_network_message_server_to_client_update> update = received_update_lists.pop_front();
        session.network.network_tick = update->network_tick;
        apply_game_events(session, update->events);
        session.logic.tick(session.platform, session.network, session.logic_to_game, session.application_data);
        session.logic.reveal_map_once();
        remove_departed_players();
    }
}

void c_session_client::record_step()
{
    step_times.push_back(application.get_time_ms());
    if (step_times.size() > 100)
        step_times.pop_front();
    const float mean = step_times.size() < 2 ? 16
                                             : static_cast<float>(step_times.back() - step_times[0]) /
                                                   static_cast<float>(step_times.size() - 1);
    local_step_rate = std::max(static_cast<uint32_t>(1000 / std::max(mean, 1.0f)), 1u);
}

// Notifies the player, and repeats it, while this computer can't play the updates as fast as they arrive.
void c_session_client::report_delay()
{
    constexpr uint32_t noticeable_ms = 3000;
    constexpr uint32_t catching_up_ms = 5000; // after a short standstill
    constexpr uint32_t interval_ms = 30000;
    const uint32_t now_ms = application.get_time_ms();
    const auto delay_ms =
        static_cast<uint32_t>(static_cast<float>(received_update_lists.size()) * c_update_playback::usual_period_ms);
    if (delay_ms < noticeable_ms)
        next_delay_report_ms = now_ms + catching_up_ms;
    else if (static_cast<int32_t>(now_ms - next_delay_report_ms) >= 0)
    {
        next_delay_report_ms = now_ms + interval_ms;
        const mm_string seconds = mm_string::from_int(static_cast<int32_t>(delay_ms / 1000), "%d");
        post_event(session.logic_to_game,
                   c_event_logic_to_game_notification{get_localized_text(e_text::delayed),
                                                      get_localized_text_arg(e_text::client_is_behind, seconds),
                                                      notification_failure});
    }
}

void c_session_client::send_local_player_requests()
{
    mm_network_api& network = session.network;
    mm_network_peer* const host_peer = network.host_peer.get();
    if (!host_peer)
        return;
    if (host_peer->state == mm_network_peer::joined && !std::exchange(loaded_sent, true))
        queue_message_client_to_server_set_loaded(host_peer->list_queue);
    else if (host_peer->state == mm_network_peer::joined)
    {
        c_request_list requests;
        collect_local_requests(network, requests);
        if (!requests.empty())
            queue_message_client_to_server_request(host_peer->list_queue, network.own_peer_id).requests =
                std::move(requests);
        for (std::unique_ptr<c_network_message>& message : network.pending_single_messages)
            host_peer->single_queue.push_back(std::move(message));
        network.pending_single_messages.clear();
    }
    network.flush_client_queues();
}

void c_session_client::apply_received_updates()
{
    for (const auto& update : record_list<c_network_message_server_to_client_update>(std::move(received_update_lists)))
        apply_game_events(session, update->events);
}
