// The session's step: what players have sent, the world's tick, and what they are told of it.
#include "game_states/game_state_set.h"
#include "game_states/simulation_state.h"
#include "network/events/character_control_events.h"
#include "network/events/session_events.h"
#include "network/messages/messages.h"
#include "network/network_api.h"
#include "platform/application_data.h"
#include "platform/platform.h"
#include "platform/role.h"
#include "render/base/resources/deferred_resources.h"
#include "scene/events/game_to_logic_events.h"
#include "scene/events/logic_to_game_events.h"
#include "scene/scene.h"
#include "scene/streaming/world_sync.h"
#include "scene/world_clock.h"
#include "scripting/host/script_host.h"
#include "serialisation/game_settings.h"
#include "server/application/application_state_game.h"
#include "server/events/event_handlers.h"
#include "server/requests/request_table.h"
#include "server/shared_clock.h"
#include "server/vehicle_transponders.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"

static constexpr uint32_t updates_a_statistics = 15;

// Where his process says he is; when that's on a vehicle, where the vehicle has taken him.
static mm_vec3d get_sync_position(const mm_network_peer& peer, const c_vehicle_local_container& vehicles)
{
    mm_mat4d body;
    if (peer.attached_vehicle_id == 0 ||
        !vehicles.get_body_transform(peer.attached_vehicle_id, peer.attached_body_index, body))
        return peer.world_position;
    return body * peer.reported_position;
}

void c_application_state_game::logic_step(const c_session& session)
{
    ++scene->logic_step_count;
    if (g_is_server)
    {
        // An update falls due once a period. After a stall at most one is made up for.
        const uint32_t now = get_time_ms();
        const uint32_t period = 1000 / std::max(get_network_tick_rate(), 1u);
        if (now - logic_mark_ms > 2 * period)
            logic_mark_ms = now - 2 * period;
        if (now - logic_mark_ms > period)
        {
            server_network_update(session);
            logic_mark_ms += period;
            measure_tick_rate();
        }
    }
    else
        client_step(session);

    if (g_is_dedicated_server && simulation->player_list_dirty)
        post_event(logic_to_game_queue,
                   c_event_logic_to_game_refresh_player_list_ui{static_cast<int32_t>(get_network_tick_rate())});
    deferred_resources->discard(*resource_manager);
}

uint32_t c_application_state_game::get_network_tick_rate()
{
    const mm_ticket_lock guard(network_tick_lock);
    return network_tick_rate;
}

void c_application_state_game::set_network_tick_rate(uint32_t rate)
{
    const mm_ticket_lock guard(network_tick_lock);
    network_tick_rate = rate;
}

uint32_t c_application_state_game::get_measured_tick_rate()
{
    const mm_ticket_lock guard(measured_rate_lock);
    return measured_tick_rate;
}

void c_application_state_game::measure_tick_rate()
{
    if (update_arrivals.size() < 2)
        return;
    const uint32_t span_ms = std::max(update_arrivals.back().time_ms - update_arrivals[0].time_ms, 1u);
    const mm_ticket_lock guard(measured_rate_lock);
    measured_tick_rate = 1000 * (update_arrivals.size() - 1) / span_ms;
}

void c_application_state_game::server_network_update(const c_session& session)
{
    mm_network_api& network = session.network;
    const uint32_t now = get_time_ms();
    const uint32_t elapsed = std::min(now - last_update_ms, max_elapsed_ms);
    last_update_ms = now;

    if (network.host)
    {
        for (std::unique_ptr<mm_network_host_event> event; network.host->poll_event(event);)
            network.handle_host_event(*event);
        ++network.network_tick;
    }
    network.close_unreferenced_connections();
    run_own_player(session);

    for (mm_network_peer* const peer : network.joined_peers)
    {
        peer->open_update(network.network_tick, elapsed);
        peer->sync_position = get_sync_position(*peer, *scene->local_vehicles);
    }
    for (std::unique_ptr<c_event_game_to_logic> event; game_to_logic_queue.pop(event);)
        simulation->game_logic.handle_game_to_logic_event(session.platform, *event, logic_to_game_queue);

    handle_server_messages(session);
    process_peer_messages(session);
    for (const auto& message :
         message_list<c_network_message_client_to_server_request>(std::move(received_request_messages)))
    {
        if (mm_network_peer* const sender = network.find_joined_peer(message->peer_id))
            handle_client_request(session, *sender, message->requests);
    }
    while (!received_spawn_vehicle_messages.empty())
    {
        const auto message = received_spawn_vehicle_messages.pop_front();
        if (mm_network_peer* const sender = network.find_joined_peer(message->peer_id))
            handle_spawn_vehicle(session, *sender, *message);
    }
    hold_sleep_vote(network);
    apply_own_updates(session);
    keep_clocks_in_step(network, *scene->clock);

    advance_world(session);
    if (c_game_state* const state = game_states->get_settled_state())
        state->update({session.platform, session.application_data, *game_states, game_to_logic_queue},
                      logic_to_game_queue);
    scene->range_table->update(*scene, session.platform.file_system, network);

    send_player_states(network);
    keep_vehicle_transponders(*scene);
    remove_leaving_players(network);
    network.flush_server_queues();
}

// The server's own player takes part as a client does.
void c_application_state_game::run_own_player(const c_session& session)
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

void c_application_state_game::apply_own_updates(const c_session& session)
{
    for (const auto& update : message_list<c_network_message_server_to_client_update>(std::move(received_update_lists)))
        apply_game_events(session, update->events);
}

// The world of a player who hosts stands still while he doesn't see it, but the ground goes on loading.
void c_application_state_game::advance_world(const c_session& session)
{
    c_game_logic& logic = simulation->game_logic;
    if (g_is_dedicated_server || game_states->current == simulation)
    {
        logic.tick(session.platform, session.network, logic_to_game_queue, session.application_data);
        reveal_map_once();
        return;
    }
    scene->tiles->update();
    scene->tiles->update_player_tiles(session.network);
    logic.previous_network_tick = session.network.network_tick;
}

void c_application_state_game::reveal_map_once()
{
    if (get_game_mode_settings().clear_fow && !std::exchange(clear_fow_applied, true))
        scene->tiles->reveal_all();
}

void c_application_state_game::send_player_states(mm_network_api& network)
{
    const bool sends_statistics = ++net_stats_counter > updates_a_statistics;
    const bool sends_transforms = ++peer_transform_counter >= peer_transform_period;
    if (sends_statistics)
        net_stats_counter = 0;
    if (sends_transforms)
        peer_transform_counter = 0;
    const uint32_t tick_rate = get_measured_tick_rate();
    for (mm_network_peer* const told : network.joined_peers)
    {
        c_event_list* const events = told->get_events();
        for (const mm_network_peer* const peer : network.joined_peers)
        {
            if (events && sends_statistics)
                record_sender<c_server_to_client_event_set_net_stats>()(*events, tick_rate, peer->peer_id,
                                                                        peer->statistics, peer->round_trip_ms);
            if (!events || !sends_transforms || peer == told || !peer->character || !peer->has_transform)
                continue;
            record_sender<c_server_to_client_event_set_peer_transform>()(
                *events, peer->peer_id, peer->reported_position, peer->attached_vehicle_id, peer->attached_body_index);
            auto animation = std::make_unique<c_server_to_client_event_set_animation_state>();
            animation->peer_id = peer->peer_id;
            static_cast<c_character_animation_state&>(*animation) = peer->animation;
            events->push_back(std::move(animation));
        }
    }
}

// While all players sleep, time flies. Who has left doesn't count any more, and an empty world doesn't sleep.
void c_application_state_game::hold_sleep_vote(mm_network_api& network)
{
    uint32_t sleeping = 0, awake = 0;
    for (const mm_network_peer* const peer : network.joined_peers)
    {
        if (!peer->is_loopback)
            ++(peer->sleeping ? sleeping : awake);
    }
    const bool answer = sleeping != 0 && awake == 0;
    if (answer == are_all_sleeping)
        return;
    set_all_sleeping(answer);
    network.tell_all([&](c_event_list& events) { queue_event_set_sleep(events, answer); });
}

// In the tick in which the players' clocks take it: one tick later is 400 of the world's.
void c_application_state_game::set_all_sleeping(bool all_sleeping)
{
    are_all_sleeping = all_sleeping;
    scene->clock->set_fast_forward(all_sleeping);
}

void c_application_state_game::on_callback_validate_auth_ticket_response(const mm_p2p_event& event)
{
    if (event.result != 0)
        auth_failed_ids.push(std::make_unique<uint64_t>(event.account));
}

void c_application_state_game::remove_leaving_players(mm_network_api& network)
{
    const auto disconnect = [&](uint16_t id, uint32_t reason)
    {
        if (const mm_network_peer* const player = network.find_joined_peer(id)) // the scripts know no others
            scene->scripts->call_on_player_leave(*player);
        network.disconnect_peer(id, reason);
    };
    for (std::unique_ptr<uint64_t> account; auth_failed_ids.pop(account);)
    {
        const auto is_his = [&](const auto& peer) { return peer->steam_id == *account; };
        const auto peer = std::find_if(network.peers.begin(), network.peers.end(), is_his);
        if (peer != network.peers.end())
            disconnect((*peer)->peer_id, 4);
    }
    for (const uint32_t id : mm_ring_queue<uint32_t>(std::move(network.peers_to_remove)))
        disconnect(static_cast<uint16_t>(id), 0);

    for (c_pseudo_object* const character : mm_ring_queue<c_pseudo_object*>(std::move(network.departed_characters)))
    {
        character->char_type = e_char_type::npc;
        if (get_game_mode_settings().despawn_on_leave && character->live)
            character->mark_for_removal();
    }
}
