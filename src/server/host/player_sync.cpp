// Sends the running world to a joining player, in the order that the client needs, and announces the player to the
// others.
#include "server/host/session_host.h"

#include "characters/character.h"
#include "characters/character_actions.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "environment/ocean/scene_ocean.h"
#include "environment/oil/scene_oil_spill.h"
#include "environment/weather/scene_weather.h"
#include "foundation/io/archive.h"
#include "game/events/event_handlers.h"
#include "game/requests/request_table.h"
#include "game/sync/shared_clock.h"
#include "network/creative_rules.h"
#include "network/events/character_control_events.h"
#include "network/events/character_events.h"
#include "network/events/environment_events.h"
#include "network/events/interface_events.h"
#include "network/events/map_events.h"
#include "network/events/object_events.h"
#include "network/events/session_events.h"
#include "network/events/tile_events.h"
#include "network/events/wildlife_events.h"
#include "network/messages/messages.h"
#include "network/network_api.h"
#include "platform/application_data.h"
#include "platform/role.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "render/base/ui/bitmap_font.h"
#include "scene/events/logic_to_game_events.h"
#include "scene/events/notification_kind.h"
#include "scene/scene.h"
#include "scene/streaming/stored_characters.h"
#include "scene/streaming/vehicle_sync.h"
#include "scene/world_clock.h"
#include "serialisation/game_data.h"
#include "serialisation/game_settings.h"
#include "server/application/application_state_game.h"
#include "server/client/session_client.h"
#include "server/host/absent_riders.h"
#include "tiles/map_sync.h"
#include "tiles/tile_streaming_manager.h"
#include "tiles/tree_manager.h"
#include "tiles/volcano_manager.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/definition/definition_library.h"
#include "wildlife/creatures/creature.h"
#include "wildlife/wildlife_manager.h"
#include "world_objects/mineral_manager.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"
#include "world_objects/ropes/ropes.h"

namespace
{

void send_players(const mm_network_api& network, mm_network_peer& joining)
{
    auto message = std::make_unique<c_network_message_server_to_client_connected_players>();
    for (const mm_network_peer* const peer : network.joined_peers)
    {
        if (peer->peer_id == 0)
            continue;
        message->players.push_back({peer->peer_id, peer->name, peer->is_host, peer->is_admin, peer->is_authorized});
        if (peer->character)
            send_record<c_server_to_client_event_spawn_player>(
                *joining.get_events(), peer->peer_id, peer->character->id, pseudo_object_to_buffer(*peer->character));
    }
    joining.list_queue.push_back(std::move(message));
}

// Clients only send changes, so a joining one needs what the others hold at the moment. Animations are repeated anyway.
void send_player_inputs(const mm_network_api& network, mm_network_peer& joining)
{
    for (const mm_network_peer* const peer : network.joined_peers)
    {
        const c_scene_object_character* const character = peer->character ? peer->character->get_character() : nullptr;
        if (!character || peer == &joining)
            continue;
        c_character_input input = character->input;
        input.view = {character->look_yaw,
                      character->look_pitch}; // also of a player who hasn't moved since they spawned
        joining.send<c_server_to_client_event_set_input>(peer->peer_id, input);
        if (character->throwing)
            joining.send<c_server_to_client_event_set_throwing>(peer->peer_id, true);
    }
}

void send_time_and_weather(const c_session& session, const mm_network_peer& joining, c_event_list& events)
{
    const c_scene& scene = session.scene;
    const c_game_mode_settings& rules = get_game_mode_settings();
    if (!joining.is_loopback) // the rules may have changed since the answer to the handshake
    {
        send_record<c_server_to_client_event_set_daylight_hours>(events, rules.sunrise, rules.sunset,
                                                                 rules.day_night_length);
        queue_unlisted_rules(events);
    }
    queue_time_and_date(events, *scene.clock);
    send_record<c_server_to_client_event_set_weather_stepping>(events, !rules.override_weather);
    send_record<c_server_to_client_event_set_time_of_day_stepping>(events, !rules.override_time);
    send_record<c_server_to_client_event_set_wildlife_enabled>(events, session.application_data.wildlife_enabled);
    const c_ocean_tsunami& wave = scene.ocean->tsunami;
    send_record<c_server_to_client_event_spawn_rogue_wave>(events, wave.origin, wave.lifetime,
                                                           static_cast<uint32_t>(wave.state), wave.magnitude,
                                                           wave.scale, wave.base_time, static_cast<int32_t>(wave.type));
}

void send_environment(const c_scene& scene, c_event_list& events)
{
    c_server_to_client_event_load_tree_states trees;
    scene.trees->write_tree_states(trees.tree_states);
    send_record<c_server_to_client_event_load_tree_states>(events, std::move(trees));

    c_server_to_client_event_load_oil_spill_states oil;
    oil.oil_spill_data.resize(2 * c_scene_oil_spill::cell_count * sizeof(float));
    mm_byte_stream stream(oil.oil_spill_data, true);
    scene.oil_spill->serialize_data(stream);
    send_record<c_server_to_client_event_load_oil_spill_states>(events, std::move(oil));

    c_server_to_client_event_load_env_state state;
    state.hazards = write_binary(
        [&](mm_archive& archive)
        {
            scene.env_data->serialize_env_data(archive);
            scene.weather->serialize_tornadoes(archive);
            scene.trees->serialize_trunks(scene, archive);
        });
    state.ropes = write_binary([&](mm_archive& archive) { scene.ropes->serialize(archive); });
    state.wildlife = write_binary([&](mm_archive& archive) { scene.wildlife->serialize(archive, *scene.physics); });
    state.volcanoes = write_binary([&](mm_archive& archive) { scene.volcano_manager->serialize(archive); });
    state.minerals = write_binary([&](mm_archive& archive) { scene.mineral_manager->serialize(archive); });
    state.oil_spill = write_binary([&](mm_archive& archive) { scene.oil_spill->serialize_settings(archive); });
    send_record<c_server_to_client_event_load_env_state>(events, std::move(state));

    for (const std::unique_ptr<c_pseudo_object>& object : scene.dynamics->objects)
    {
        if (!object->live) // dormant objects are sent when they go live
            continue;
        send_record<c_server_to_client_event_add_object>(events, object->id, pseudo_object_to_buffer(*object));
        if (const c_scene_object_creature* const creature = object->live->creature.get())
            send_record<c_server_to_client_event_sync_creature_state>(events, creature->get_state());
    }
}

// Each chain is sent from its leader on, because a character that starts to follow loses its own followers.
void send_followers(const c_scene& scene, c_event_list& events)
{
    for (const c_pseudo_object* const object : scene.dynamics->live_objects)
    {
        const c_scene_object_character* leader = object->get_character();
        if (!leader || leader->is_following())
            continue;
        const uint16_t peer_id = leader->peer_id;
        for (; leader->follow.follower; leader = leader->follow.follower)
            send_record<c_server_to_client_event_character_follow_character>(events, peer_id, leader->record->id,
                                                                             leader->follow.follower->record->id);
    }
}

void send_research(const c_scene& scene, c_event_list& events)
{
    for (const c_active_research& research : scene.tech_tree->active_research)
        send_record<c_server_to_client_event_add_local_research>(events, static_cast<uint32_t>(research.type),
                                                                 static_cast<uint32_t>(research.tech_id),
                                                                 research.component_name, research.ticks);
    send_record<c_server_to_client_event_set_unlocked_research>(events, scene.game_data->unlocked_research);
    c_server_to_client_event_set_inventory components;
    for (const c_vehicle_component_definition* const definition : scene.tech_tree->definitions)
    {
        if (!(definition->flags &
              (component_flag_is_second_half | component_flag_not_researched | component_flag_is_hidden)))
            components.entries.push_back({mm_string(definition->name), definition->unlocked});
    }
    send_record<c_server_to_client_event_set_inventory>(events, std::move(components));
    for (const c_tile_inventory& stock : scene.tiles->tile_inventories)
        send_record<c_server_to_client_event_update_workbench_inventory>(events, stock.tile.x, stock.tile.y, stock.coal,
                                                                         stock.uranium, stock.diesel, stock.jet_fuel);
}

} // namespace

// Notifies the others of the player. Somebody without rights who joins and leaves in a loop, perhaps with new accounts,
// would cover their screens, so those of one address get only a few notifications. Clients show that a player has left
// only if they have shown that the player joined.
void c_session_host::announce(const mm_network_peer& joining)
{
    constexpr uint32_t ticks_per_minute = 3750, max_announcements = 4;
    const uint32_t minute = session.network.network_tick / ticks_per_minute;
    if (std::exchange(announcement_minute, minute) != minute)
        announcements.clear();
    const bool is_announced = !joining.is_host && (joining.is_admin || joining.is_authorized ||
                                                   ++announcements[joining.address] <= max_announcements);
    const mm_buffer character = joining.character ? pseudo_object_to_buffer(*joining.character) : mm_buffer();
    for (mm_network_peer* const peer : session.network.joined_peers)
    {
        c_event_list* const events = peer == &joining ? nullptr : peer->get_events();
        if (!events)
            continue;
        send_record<c_server_to_client_event_player_connected>(*events, joining.peer_id, joining.name, joining.is_host,
                                                               joining.is_admin, joining.is_authorized);
        if (is_announced)
            send_record<c_server_to_client_event_add_hud_notification>(
                *events, get_localized_text(e_text::player_joined),
                get_localized_text_arg(e_text::has_joined_the_game, escape_style_tags(joining.name)),
                notification_player_joined);
        if (joining.character)
            send_record<c_server_to_client_event_spawn_player>(*events, joining.peer_id, joining.character->id,
                                                               character);
    }
}

// Applies the events that are still on their way to the server's own world. That world lags one update behind the
// clients, so a player joining in between would get neither the event nor its result, and the broadcasts of the join
// would undo it.
void c_session_host::apply_pending_events()
{
    application.client->apply_received_updates();
    if (mm_network_peer* const local_peer = session.network.find_peer(0))
    {
        c_event_list* const open = local_peer->get_events();
        apply_game_events(session, c_event_list(std::move(open ? *open : local_peer->waiting_events)));
    }
}

// Another player may have lifted the character before its player returned, also before the server was restarted. Then
// the carrier takes it up again once both are loaded, which may be after the player has joined.
void c_session_host::free_from_carrier(const mm_network_peer& peer)
{
    const c_scene_object_character* const character = peer.character ? peer.character->get_character() : nullptr;
    c_scene_object_character* const carrier =
        character && character->carrier ? character->carrier->as_character() : nullptr;
    if (!carrier || peer.character->pseudo_health <= 0) // an incapacitated player may be carried
        return;
    drop_carried_object(*session.scene.physics, *carrier, /*place*/ true);
    session.network.send_to_remote_peers<c_server_to_client_event_pickup_movable_object>(
        carrier->record->id, peer.character->id, /*pick_up*/ false, mm_vec3());
}

// A player reports no position before they spawn. Until then, their character keeps its place on the vehicle below it,
// which may be under way.
void c_session_host::keep_on_vehicle(mm_network_peer& peer)
{
    c_scene_object_character* const character = peer.character ? peer.character->get_character() : nullptr;
    if (!character || peer.is_loopback || peer.has_transform || peer.attached_vehicle_id != 0)
        return;
    const c_network_position place = get_network_position(session.scene, *character);
    if (place.vehicle_id == 0)
        return;
    peer.reported_position = place.position;
    peer.attached_vehicle_id = place.vehicle_id;
    peer.attached_body_index = place.body_index;
    character->receive_network_position(place, /*period*/ 1);
    peer.send<c_server_to_client_event_set_peer_transform>(peer.peer_id, place.position, place.vehicle_id,
                                                           place.body_index);
}

void c_session_host::sync_new_peer(mm_network_peer& joining)
{
    mm_network_api& network = session.network;
    apply_pending_events();
    joining.state = mm_network_peer::joined;
    network.joined_peers.push_back(&joining);
    joining.is_admin |= network.settings.is_admin(joining.steam_id);
    joining.is_authorized |= network.settings.is_authorized(joining.steam_id);
    const char* rescue = nullptr;
    if (joining.peer_id != 0)
    {
        session.scene.assign_player_character(joining, joining.steam_id, session.scene.tiles->spawn_position);
        if (!may_ask(joining, e_request_right::world))
            joining.character->char_render_mode = c_pseudo_object::shown_normally;
        follow_vehicle(session.scene, *joining.character);
        free_from_carrier(joining);
        rescue = bring_ashore(session, *joining.character);
        joining.world_position = joining.sync_position = joining.character->get_position();
    }
    post_event(session.logic_to_game, c_event_logic_to_game_add_peer_name{joining.name, joining.peer_id,
                                                                          joining.peer_id != network.own_peer_id});

    send_record<c_network_message_server_to_client_set_network_tick>(
        joining.list_queue, network.network_tick - 1, static_cast<uint32_t>(session.scene.clock->total_ticks));
    if (!joining.update_message)
        joining.open_update(network.network_tick, 0);
    c_event_list& events = *joining.get_events();
    send_record<c_server_to_client_event_set_currency>(events, session.scene.game_data->currency,
                                                       session.scene.game_data->research_points);
    send_players(network, joining);
    send_time_and_weather(session, joining, events);
    if (!joining.is_loopback)
        send_record<c_server_to_client_event_initialise_island_positions>(events, session.scene.tiles->islands);
    if (g_is_dedicated_server && !joining.is_host)
    {
        const auto count = network.count_players();
        send_record<c_server_to_client_event_add_hud_notification>(
            events, get_localized_text(e_text::joined),
            count == 1 ? get_localized_text(e_text::one_player_connected)
                       : get_localized_text_arg(e_text::players_connected, std::to_string(count)),
            notification_warning);
    }
    if (rescue)
        send_record<c_server_to_client_event_add_hud_notification>(events, "Back ashore", rescue, notification_warning);
    for (const mm_string& note : session.scene.vehicles->take_owner_notes(joining.steam_id))
        send_record<c_server_to_client_event_add_hud_notification>(events, "While you were away",
                                                                   escape_style_tags(note), notification_warning);
    send_map(*session.scene.tiles, events);
    if (!joining.is_loopback)
        send_tiles(*session.scene.tiles, events);
    for (const std::unique_ptr<c_vehicle_local_container_entry>& entry : session.scene.local_vehicles->entries)
    {
        if (entry->is_ready())
            announce_vehicle(*entry, joining);
    }
    if (!joining.is_loopback)
    {
        send_environment(session.scene, events);
        send_followers(session.scene, events);
        send_player_inputs(network, joining);
    }
    send_research(session.scene, events);

    if (joining.peer_id != 0)
        announce(joining);
    keep_on_vehicle(joining); // before a script can teleport the player
    set_all_sleeping(false);
    for (mm_network_peer* const peer : network.joined_peers)
    {
        c_event_list* const receiver = peer->get_events();
        if (!receiver)
            continue;
        send_record<c_server_to_client_event_set_sleep>(*receiver, are_all_sleeping);
        c_server_to_client_event_sync_creative_menu_settings menu;
        menu.settings = get_creative_menu_settings();
        send_record<c_server_to_client_event_sync_creative_menu_settings>(*receiver, std::move(menu));
    }
    if (!joining.is_loopback) // on the server this would undo changes made before the event is applied
        session.scene.weather->tell(events);
}
