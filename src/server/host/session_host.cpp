#include "server/host/session_host.h"

#include "characters/character.h"
#include "characters/character_actions.h"
#include "foundation/log.h"
#include "game/characters/attachments.h"
#include "game/events/event_handlers.h"
#include "game/game_logic.h"
#include "game/requests/object_budget.h"
#include "game/requests/request_table.h"
#include "game/sync/sensor_feeds.h"
#include "game/sync/shared_clock.h"
#include "game/sync/vehicle_transponders.h"
#include "game_states/game_state_set.h"
#include "game_states/simulation/simulation_state.h"
#include "network/events/character_control_events.h"
#include "network/events/object_events.h"
#include "network/events/session_events.h"
#include "network/events/wildlife_events.h"
#include "network/messages/messages.h"
#include "network/network_api.h"
#include "network/transport/network_object_host.h"
#include "platform/application_data.h"
#include "platform/p2p/p2p_service.h"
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
#include "server/client/session_client.h"
#include "server/host/absent_riders.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

static constexpr uint32_t updates_per_statistics = 15;

// Returns the peer's reported position in world space, following the vehicle that the peer is attached to.
static mm_vec3d get_sync_position(const mm_network_peer& peer, const c_vehicle_local_container& vehicles)
{
    mm_mat4d body;
    if (peer.attached_vehicle_id == 0 ||
        !vehicles.get_body_transform(peer.attached_vehicle_id, peer.attached_body_index, body))
        return peer.world_position;
    return body * peer.reported_position;
}

// Players' voices are heard around the local player.
static void place_audio_streams(const c_scene& scene, const mm_network_api& network)
{
    const c_scene_object_character* const character = scene.get_local_character();
    const mm_vec3d listener = character              ? character->get_position()
                              : network.local_player ? network.local_player->world_position
                                                     : mm_vec3d();
    for (const auto& player : network.players)
    {
        if (player->platform_object)
            player->platform_object->position = listener + vec3d_init_from_vec3(player->platform_object->offset);
    }
}

// A player who travels far at once sees moving vehicles in their places without waiting for the long intervals of their
// former distance to run out.
static void move_listener(mm_network_peer& peer, const mm_vec3d& position)
{
    constexpr double farthest_step = 100;
    if (vec3d_distance_squared(peer.sync_position, position) > farthest_step * farthest_step)
    {
        for (c_peer_vehicle& known : peer.loaded_vehicles)
            known.motion.next_send_tick = known.motion.interval = 0;
    }
    peer.sync_position = position;
}

c_session_host::c_session_host(c_application_state_game& owner, const c_session& hosted)
    : application(owner), session(hosted), is_wildlife_enabled(hosted.application_data.wildlife_enabled)
{
    auth_ticket_response.open<&c_session_host::on_callback_validate_auth_ticket_response>(
        get_p2p_service(), e_p2p_event::auth_ticket_response, *this);
}

c_session_host::~c_session_host() = default;

bool c_session_host::step()
{
    // One update is due per period. After a stall, at most one extra update runs to catch up.
    const uint32_t now = application.get_time_ms();
    const uint32_t period = 1000 / std::max(application.get_network_tick_rate(), 1u);
    if (now - logic_mark_ms > 2 * period)
        logic_mark_ms = now - 2 * period;
    if (now - logic_mark_ms <= period)
        return false;
    server_network_update();
    logic_mark_ms += period;
    return true;
}

// Releases the controls of a player whose client has been silent for a while, such as a helmsman's. Otherwise their
// vehicle would go on at full power until the connection times out.
static void pause_input_if_silent(const c_session& session, mm_network_peer& peer)
{
    constexpr uint32_t max_silence = 180; // ticks
    const c_scene_object_character* const character = peer.character ? peer.character->get_character() : nullptr;
    if (peer.is_loopback || peer.last_request_tick == 0 || peer.paused_input || !character ||
        session.network.network_tick - peer.last_request_tick < max_silence)
        return;
    peer.paused_input = character->input;
    session.network.send_to_all<c_server_to_client_event_set_input>(
        peer.peer_id, c_character_input{.view = character->input.view, .active = character->input.active});
}

// Clients send their controls only when they change.
static void resume_input(const c_session& session, mm_network_peer& peer)
{
    peer.last_request_tick = session.network.network_tick;
    if (peer.paused_input)
        session.network.send_to_all<c_server_to_client_event_set_input>(peer.peer_id, *peer.paused_input);
    peer.paused_input.reset();
}

void c_session_host::server_network_update()
{
    mm_network_api& network = session.network;
    const uint32_t now = application.get_time_ms();
    const uint32_t elapsed = std::min(now - last_update_ms, max_elapsed_ms);
    last_update_ms = now;

    if (network.host)
    {
        for (std::unique_ptr<mm_network_host_event> event; network.host->poll_event(event);)
            network.handle_host_event(*event);
        ++network.network_tick;
    }
    network.close_unreferenced_connections();
    application.client->send_local_player_requests();

    for (mm_network_peer* const peer : network.joined_peers)
    {
        peer->open_update(network.network_tick, elapsed);
        keep_on_vehicle(*peer);
        if (peer->has_transform) // they have spawned, so their client finds the ground in front of the carrier
            free_from_carrier(*peer);
        move_listener(*peer, get_sync_position(*peer, *session.scene.local_vehicles));
    }
    for (std::unique_ptr<c_event_game_to_logic> event; application.game_to_logic_queue.pop(event);)
        session.logic.handle_game_to_logic_event(session, *event);

    application.client->handle_server_messages();
    process_peer_messages();
    for (mm_network_peer* const peer : network.joined_peers)
        handle_waiting_requests(session, *peer);
    for (const auto& message :
         record_list<c_network_message_client_to_server_request>(std::move(received_request_messages)))
    {
        mm_network_peer* const sender = network.find_joined_peer(message->peer_id);
        if (!sender)
            continue;
        resume_input(session, *sender);
        handle_client_request(session, *sender, message->requests);
    }
    for (mm_network_peer* const peer : network.joined_peers)
        pause_input_if_silent(session, *peer);
    application.client->handle_vehicle_messages();
    while (!received_spawn_vehicle_messages.empty())
    {
        const auto message = received_spawn_vehicle_messages.pop_front();
        if (mm_network_peer* const sender = network.find_joined_peer(message->peer_id))
            handle_spawn_vehicle(session, *sender, std::move(*message));
    }
    evaluate_sleep_vote(network);
    follow_wildlife_setting(network);
    application.client->apply_received_updates();
    keep_clocks_in_step(network, *session.scene.clock);

    advance_world();
    if (c_game_state* const state = application.game_states->get_settled_state())
        state->update(application.get_state_context(), session.logic_to_game);
    session.scene.range_table->update(session.scene, session.platform.file_system, network);
    lead_arrivals_out(session);

    send_player_states(network);
    update_audio_captures(session.scene, network);
    update_vehicle_snapshots(session.scene);
    keep_vehicle_transponders(session.scene);
    update_audio_sources(session.scene);
    place_audio_streams(session.scene, network);
    remove_leaving_players(network);
    session.logic.held_buttons.release_abandoned(session.scene, network);
    network.flush_server_queues();
}

// Ticks the world. A hosting player's world is paused while they are in another state, but tiles keep loading.
void c_session_host::advance_world()
{
    c_game_logic& logic = session.logic;
    if (g_is_dedicated_server || application.game_states->current == application.simulation)
    {
        logic.tick(session.platform, session.network, session.logic_to_game, session.application_data);
        session.logic.reveal_map_once();
        return;
    }
    session.scene.tiles->update(session.scene, session.network);
    session.scene.tiles->update_player_tiles(session.scene, session.network);
    logic.previous_network_tick = session.network.network_tick;
}

// Returns where the character is between its player's reports. They arrive unevenly, so the latest one would make it
// jerk on the other players' screens.
static c_network_position get_relayed_position(const mm_network_peer& peer)
{
    const c_scene_object_character* const character = peer.character->get_character();
    if (character && character->is_driven && !character->is_seated() && !character->is_held())
        return character->network_path.get_place();
    return {peer.reported_position, peer.attached_vehicle_id, peer.attached_body_index};
}

void c_session_host::send_player_states(mm_network_api& network)
{
    const bool sends_statistics = ++net_stats_counter > updates_per_statistics;
    const bool sends_transforms = ++peer_transform_counter >= peer_transform_period;
    if (sends_statistics)
        net_stats_counter = 0;
    if (sends_transforms)
        peer_transform_counter = 0;
    const uint32_t tick_rate = application.get_measured_tick_rate();
    for (mm_network_peer* const receiver : network.joined_peers)
    {
        c_event_list* const events = receiver->get_events();
        for (const mm_network_peer* const peer : network.joined_peers)
        {
            if (events && sends_statistics)
                send_record<c_server_to_client_event_set_net_stats>(*events, tick_rate, peer->peer_id, peer->statistics,
                                                                    peer->round_trip_ms);
            if (!events || !sends_transforms || peer == receiver || !peer->character ||
                (!peer->has_transform && peer->attached_vehicle_id == 0))
                continue;
            const c_network_position place = get_relayed_position(*peer);
            send_record<c_server_to_client_event_set_peer_transform>(*events, peer->peer_id, place.position,
                                                                     place.vehicle_id, place.body_index);
            c_server_to_client_event_set_animation_state animation;
            animation.peer_id = peer->peer_id;
            static_cast<c_relayed_animation_state&>(animation) = peer->animation;
            send_record<c_server_to_client_event_set_animation_state>(*events, std::move(animation));
        }
    }
}

// Fast-forwards the clock while all players sleep. An empty world doesn't sleep.
void c_session_host::evaluate_sleep_vote(mm_network_api& network)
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
    network.send_to_all<c_server_to_client_event_set_sleep>(answer);
}

// Call in the tick in which clients apply the change: one tick late is 400 ticks of world time.
void c_session_host::set_all_sleeping(bool all_sleeping)
{
    are_all_sleeping = all_sleeping;
    session.scene.clock->set_fast_forward(all_sleeping);
}

// A hosting player may change the setting while others are in the world.
void c_session_host::follow_wildlife_setting(mm_network_api& network)
{
    const bool is_enabled = session.application_data.wildlife_enabled;
    if (std::exchange(is_wildlife_enabled, is_enabled) != is_enabled)
        network.send_to_all<c_server_to_client_event_set_wildlife_enabled>(is_enabled);
}

void c_session_host::on_callback_validate_auth_ticket_response(const mm_p2p_event& event)
{
    if (event.result != 0)
        auth_failed_ids.push(std::make_unique<uint64_t>(event.account));
}

// Returns whether the world forgets a player who leaves. It keeps everybody's character, but new accounts cost nothing,
// so beyond a number it only keeps those who have played for a while.
static bool is_surplus_visitor(const c_scene& scene, const c_pseudo_object& character)
{
    constexpr int64_t max_short_visitors = 1000;
    constexpr uint32_t short_visit = 10 * 3750; // ticks: ten minutes
    const auto is_short_visitor = [](const c_pseudo_object& record)
    { return record.time_alive < short_visit && has_player_left(record); };
    return is_short_visitor(character) &&
           std::ranges::count_if(scene.dynamics->objects,
                                 [&](const auto& record) { return is_short_visitor(*record); }) > max_short_visitors;
}

// Returns whether the leaving player only looked in: without rights, for a few minutes, and with nothing to return to.
// Players whose connection broke, or who have already joined again, find their character as it was.
static bool has_only_looked_in(const c_scene& scene, const mm_network_api& network, const mm_network_peer& leaving)
{
    const c_pseudo_object& character = *leaving.character;
    const c_scene_object_character* const body = character.get_character();
    const auto is_free = [](const c_scene_object_character& person)
    {
        return person.is_grounded && person.get_support().vehicle_id == 0 && !person.follow.follower &&
               person.record->attach_state == c_character_attach_state();
    };
    const auto is_empty = [](const c_item_data& item) { return item.item == c_item_data::inventory_none; };
    const auto is_own = [&](const auto& vehicle) { return vehicle->spawner_account == leaving.steam_id; };
    return character.time_alive < short_visit_ticks && !leaving.is_stalled() && !leaving.removal_cause &&
           !network.settings.is_authorized(leaving.steam_id) && character.pseudo_health > 0 &&
           !character.is_incapacitated() && (!body || is_free(*body)) &&
           std::ranges::all_of(character.inventory.slots, is_empty) &&
           std::ranges::none_of(scene.vehicles->records, is_own);
}

static bool is_banned(const mm_network_api& network, const c_pseudo_object& character)
{
    return std::ranges::count(network.settings.blacklist, character.char_steam_id) != 0;
}

// Removes the characters of players who were banned after they had left, or by an edit of the settings.
void c_session_host::remove_banned_characters(mm_network_api& network)
{
    const uint32_t ban_count = network.settings.blacklist.size();
    if (std::exchange(checked_ban_count, ban_count) == ban_count)
        return;
    for (const auto& record : session.scene.dynamics->objects)
    {
        if (has_player_left(*record) && is_banned(network, *record))
            record->mark_for_removal();
    }
    session.scene.range_table->request_purge();
}

void c_session_host::remove_leaving_players(mm_network_api& network)
{
    std::vector<const c_pseudo_object*> short_visitors;
    const auto disconnect = [&](uint16_t id, e_leave_reason reason)
    {
        if (const mm_network_peer* const player = network.find_joined_peer(id)) // scripts only know joined players
        {
            session.scene.scripts->call_on_player_leave(*player);
            clean_up_after_player(session.scene, network, *player);
        }
        const mm_network_peer* const leaving = network.find_peer(id);
        if (leaving && leaving->state != mm_network_peer::connected && !leaving->is_loopback)
            log_line("Peer %u left%s%s: %s", id, leaving->removal_cause ? ", because " : "",
                     leaving->removal_cause ? leaving->removal_cause : "", leaving->name.c_str());
        if (leaving && leaving->character && has_only_looked_in(session.scene, network, *leaving))
            short_visitors.push_back(leaving->character);
        network.disconnect_peer(id, reason);
    };
    for (std::unique_ptr<uint64_t> account; auth_failed_ids.pop(account);)
    {
        const auto is_that_account = [&](const auto& peer) { return peer->steam_id == *account; };
        const auto peer = std::find_if(network.peers.begin(), network.peers.end(), is_that_account);
        if (peer == network.peers.end())
            continue;
        (*peer)->removal_cause = "their account can't be verified";
        disconnect((*peer)->peer_id, e_leave_reason::auth_failed);
    }
    for (const uint32_t id : mm_ring_queue<uint32_t>(std::move(network.peers_to_remove)))
    {
        const mm_network_peer* const peer = network.find_peer(static_cast<uint16_t>(id));
        disconnect(static_cast<uint16_t>(id), peer ? peer->leave_reason : e_leave_reason::disconnected);
    }

    for (c_pseudo_object* const character : mm_ring_queue<c_pseudo_object*>(std::move(network.departed_characters)))
    {
        c_attachment_vehicle kept_seat;
        if (c_scene_object_character* const body = character->get_character())
        {
            character->left_vehicle_id = body->get_support().vehicle_id;
            character->left_place = body->is_swimming() ? mm_vec3d() : body->get_position();
            kept_seat = find_seat_to_keep(session, *body);
            get_up(session, *body);
        }
        release_player_character(session.scene, *character);
        if (!character->live) // a player who left while loading; the clients already have a body for the character
            network.send_to_remote_peers<c_server_to_client_event_remove_object>(character->id);
        if (get_game_mode_settings().despawn_on_leave || is_banned(network, *character) ||
            std::ranges::count(short_visitors, character) != 0 || is_surplus_visitor(session.scene, *character))
        {
            character->mark_for_removal();
            session.scene.range_table->request_purge();
        }
        else if (kept_seat.is_attached)
            keep_in_seat(session, *character, kept_seat);
    }
    remove_banned_characters(network);
    update_absent_riders(session);
}
