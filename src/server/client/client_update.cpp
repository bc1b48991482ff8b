// The step of a client: it says what its player does, and plays what the server has sent, one logic tick for each of
// the server's updates.
#include "game_states/game_state_set.h"
#include "game_states/simulation_state.h"
#include "network/messages/messages.h"
#include "network/network_api.h"
#include "platform/application_data.h"
#include "platform/settings/content_packs.h"
#include "scene/events/game_to_logic_events.h"
#include "scene/events/logic_to_game_events.h"
#include "scene/scene.h"
#include "server/application/application_state_game.h"
#include "server/events/event_handlers.h"

void c_application_state_game::client_step(const c_session& session)
{
    client_network_update(session);

    const mm_string& reason = session.network.disconnect_text;
    post_event(logic_to_game_queue, c_event_logic_to_game_refresh_multiplayer_ui{!reason.empty(), reason});
    if (!reason.empty())
        session.application_data.is_disconnected = true;
}

void c_application_state_game::client_network_update(const c_session& session)
{
    mm_network_api& network = session.network;
    c_content_pack_mask content;
    content.set_from_flags();
    network.update_client(content.mask);
    for (std::unique_ptr<c_event_game_to_logic> event; game_to_logic_queue.pop(event);)
        simulation->game_logic.handle_game_to_logic_event(session.platform, *event, logic_to_game_queue);
    handle_server_messages(session);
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

    play_updates(session);
    handle_vehicle_messages();
    note_step();
    if (c_game_state* const state = game_states->get_settled_state())
        state->update({session.platform, session.application_data, *game_states, game_to_logic_queue},
                      logic_to_game_queue);
}

// At the pace at which they arrive, and faster the more of them wait.
void c_application_state_game::play_updates(const c_session& session)
{
    constexpr uint32_t usual_backlog = 4;
    const uint32_t now = get_time_ms();
    const uint32_t queued = received_update_lists.size();
    if (queued == 0)
    {
        playback_mark_ms = now;
        return;
    }
    const uint32_t extra = queued - std::min(queued, usual_backlog);
    uint32_t elapsed = std::min(now - playback_mark_ms, 100u);
    elapsed = static_cast<uint32_t>(uint64_t(elapsed) * (uint64_t(extra) * extra + 20) / 20);
    const float observed = std::clamp(std::trunc(mean_arrival_interval), 1.0f, 100.0f);
    const float hurry = std::min(static_cast<float>(extra) / 10, 1.0f);
    const auto period = static_cast<uint32_t>(hurry * (16 - observed) + observed);

    for (uint32_t left = std::min(elapsed / period, 10u); left > 0 && !received_update_lists.empty(); --left)
    {
        const std::unique_ptr<c_network_message_server_to_client_update> update = received_update_lists.pop_front();
        playback_mark_ms = now - std::max(static_cast<int32_t>(now - playback_mark_ms - period), 0);
        session.network.network_tick = update->network_tick;
        apply_game_events(session, update->events);
        simulation->game_logic.tick(session.platform, session.network, logic_to_game_queue, session.application_data);
        reveal_map_once();
    }
}

void c_application_state_game::note_step()
{
    step_times.push_back(get_time_ms());
    if (step_times.size() > 100)
        step_times.pop_front();
    const float mean = step_times.size() < 2 ? 16
                                             : static_cast<float>(step_times.back() - step_times[0]) /
                                                   static_cast<float>(step_times.size() - 1);
    local_step_rate = std::max(static_cast<uint32_t>(1000 / std::max(mean, 1.0f)), 1u);
}
