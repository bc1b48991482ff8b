// Events about a character's input, position, health, inventory and appearance.
#include "characters/character_actions.h"
#include "foundation/io/archive.h"
#include "foundation/math/rigid_transform.h"
#include "foundation/math/values.h"
#include "game/characters/attachments.h"
#include "game/characters/equipment.h"
#include "game/characters/following.h"
#include "game/characters/local_player.h"
#include "game/characters/survival.h"
#include "game/characters/walking.h"
#include "game/events/event_handlers.h"
#include "game/events/wildlife_event_handlers.h"
#include "game/game_logic.h"
#include "game/requests/reach.h"
#include "network/events/character_control_events.h"
#include "network/events/character_events.h"
#include "network/events/component_events.h"
#include "network/events/interface_events.h"
#include "network/events/session_events.h"
#include "network/network_api.h"
#include "network/requests/equipment_requests.h"
#include "network/requests/player_requests.h"
#include "physics/physics_scene_object.h"
#include "platform/role.h"
#include "scene/arrival.h"
#include "scene/events/logic_to_game_events.h"
#include "scene/occupants.h"
#include "scene/scene.h"
#include "scene/streaming/world_sync.h"
#include "serialisation/game_settings.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/components/crew/seat.h"
#include "vehicle/components/crew/seat_controls.h"
#include "world_objects/pseudo_objects/detach.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

// ---- Input and position of other players. The local character has newer values already ----

static c_scene_object_character* find_remote_character(const c_session& session, uint16_t peer_id)
{
    c_scene_object_character* const character = find_player_character(session.network, peer_id);
    return character && !character->is_local ? character : nullptr;
}

static void set_remote_look(const c_session& session, uint16_t peer_id, const mm_vec2& view)
{
    c_pseudo_object* const record = find_player_record(session.network, peer_id);
    if (!record || record->is_local_character)
        return;
    record->char_orientation = view;
    if (c_scene_object_character* const character = record->get_character())
        character->set_look(view);
}

void apply_event(const c_session& session, c_server_to_client_event_set_input& event)
{
    if (c_scene_object_character* const character = find_remote_character(session, event.peer_id))
        character->input = event.input;
    set_remote_look(session, event.peer_id, event.input.view);
}

void apply_event(const c_session& session, c_server_to_client_event_set_input_move& event)
{
    if (c_scene_object_character* const character = find_remote_character(session, event.peer_id))
    {
        character->input.move = event.move_0;
        character->input.view = event.move_1;
    }
    set_remote_look(session, event.peer_id, event.move_1);
}

void apply_event(const c_session& session, c_server_to_client_event_set_input_buttons& event)
{
    if (c_scene_object_character* const character = find_remote_character(session, event.peer_id))
    {
        character->input.buttons = event.buttons_low;
        character->input.buttons_extra = event.buttons_high;
        if (c_seat_controls* const controls = find_operated_controls(*character))
            controls->tapped_buttons |= event.buttons_low; // the release may come in the same tick
    }
}

void apply_event(const c_session& session, c_server_to_client_event_set_input_axis& event)
{
    c_scene_object_character* const character = find_remote_character(session, event.peer_id);
    if (character && event.axis_index < std::size(character->input.axes))
        character->input.axes[event.axis_index] = clamped(event.value, -1.0f, 1.0f);
}

void apply_event(const c_session& session, c_server_to_client_event_set_peer_transform& event)
{
    constexpr uint32_t relay_period = 10; // ticks
    mm_network_peer_info* const player = session.network.find_player(event.peer_id);
    if (g_is_server || !player) // the server gets positions directly from the players
        return;
    player->reported_position = event.position;
    player->attached_vehicle_id = event.vehicle_id;
    player->attached_body_index = event.body_index;
    player->has_transform = true;
    // The local player's is only sent while they wait to spawn on a vehicle.
    c_scene_object_character* const character = find_player_character(session.network, event.peer_id);
    if (character)
        character->receive_network_position({event.position, event.vehicle_id, event.body_index}, relay_period);

    const c_scene& scene = session.scene;
    mm_mat4d body;
    if (event.vehicle_id == 0)
        player->world_position = event.position;
    else if (scene.local_vehicles->get_body_transform(event.vehicle_id, event.body_index, body))
        player->world_position = body * event.position;
    else
        return;
    if (player->character && !character)
        scene.dynamics->move_object(*player->character, player->world_position);
}

void apply_event(const c_session& session, c_server_to_client_event_set_animation_state& event)
{
    mm_network_peer_info* const player = session.network.find_player(event.peer_id);
    if (player && !g_is_server)
        player->animation = event;
    c_scene_object_character* const character = find_remote_character(session, event.peer_id);
    if (!character)
        return;
    c_character_animation_state& animation = character->animation;
    animation.set_primary_animation(event.anim_primary);
    animation.set_secondary_animation(event.anim_secondary);
    animation.flags = {event.anim_flag_0, event.anim_flag_1, event.anim_flag_2, event.anim_flag_3};
    // The report may be from before the character got up where there is no room to stand.
    mm_physics_scene& physics = *session.scene.physics;
    const bool is_crouching = animation.flags[c_character_animation_state::flag_crouching] ||
                              (character->is_crouching && !character->has_headroom(physics));
    character->set_crouching(physics, character->can_crouch() && is_crouching);
}

void apply_event(const c_session& session, c_server_to_client_event_play_emote_index& event)
{
    if (c_scene_object_character* const character = find_player_character(session.network, event.peer_id))
        character->animation.play_emote(static_cast<uint32_t>(event.emote_index));
}

void apply_event(const c_session& session, c_server_to_client_event_set_throwing& event)
{
    if (c_scene_object_character* const character = find_player_character(session.network, event.peer_id))
        character->throwing = event.throwing;
}

void apply_event(const c_session& session, c_server_to_client_event_set_parachute_open& event)
{
    if (c_pseudo_object* const record = find_player_record(session.network, event.peer_id))
        apply_parachute_state(*record, event.open);
}

void apply_event(const c_session& session, c_server_to_client_event_set_master_data& event)
{
    c_pseudo_object* const record = find_player_record(session.network, event.peer_id);
    if (record && event.mode <= 3)
        record->char_render_mode = static_cast<int32_t>(event.mode);
}

// ---- Teleports ----

// Frees an object and moves it. The local player also reports the new position to the server.
static void place_object(const c_session& session, c_pseudo_object& record, const mm_vec3d& target,
                         bool snaps_to_ground)
{
    mm_physics_scene& physics = *session.scene.physics;
    const mm_vec3d position = limit_position(target);
    c_scene_object_character* const character = record.get_character();
    if (character)
        free_character(session, *character);
    detach_for_move(record, position, *session.scene.dynamics, physics);
    if (character)
    {
        character->place(physics, make_rigid_transform(position, {}));
        character->clear_velocity(physics);
        character->input.reset();
        character->reset_network_positions();
        character->snap_pending = snaps_to_ground;
        record.pseudo_damaged = false;
    }
    else if (record.live)
        record.live->set_position(physics, position);
    session.scene.dynamics->move_object(record, position);

    if (&record == session.scene.local_player)
        send_record<c_client_to_server_request_set_authoritative_transform>(session.network.requests, position,
                                                                            position, 0u, 0u);
    // Otherwise the server would relay the old position until the player's next report.
    if (mm_network_peer* const peer = g_is_server ? session.network.find_peer(record.char_network_peer_id) : nullptr;
        peer && peer->character == &record)
    {
        travel_to(*peer, position);
        peer->reported_position = peer->world_position = position;
        peer->attached_vehicle_id = peer->attached_body_index = 0;
        peer->vehicle_lead = {};
        peer->has_transform = true;
    }
}

void apply_event(const c_session& session, c_server_to_client_event_teleport_player& event)
{
    if (c_pseudo_object* const record = find_player_record(session.network, event.peer_id))
        place_object(session, *record, event.position, event.snap_pending);
}

void apply_event(const c_session& session, c_server_to_client_event_teleport_dynamic_object& event)
{
    c_pseudo_object* const object = session.scene.dynamics->find_object(event.object_id);
    if (!object)
        return;
    place_object(session, *object, event.position, event.snap_pending);
    session.scene.range_table->hurry_state_sync();
}

static void travel(const c_session& session, const mm_vec3d& position, bool snaps_to_ground)
{
    if (c_pseudo_object* const record = session.scene.local_player)
        place_object(session, *record, position, snaps_to_ground);
    if (const std::optional<float> yaw = find_arrival_yaw(session.scene, position))
        post_event(session.logic_to_game, c_event_logic_to_game_set_camera_orientation{*yaw, 0});
    post_event(session.logic_to_game, c_event_logic_to_game_hide_map{});
    session.logic.local_player->start_fade(session.logic_to_game, 120, 1, 0);
    // waits until the world around the destination has loaded
    session.host.request_game_state(e_game_state::spawning);
}

void apply_event(const c_session& session, c_server_to_client_event_fast_travel& event)
{
    travel(session, event.position, event.snap_pending);
}

// ---- Life and death ----

void apply_event(const c_session& session, c_server_to_client_event_respawn_character& event)
{
    c_pseudo_object* const record = find_player_record(session.network, event.peer_id);
    if (!record)
        return;
    record->pseudo_health = record->pseudo_oxygen = record->pseudo_dryness = 100;
    record->pseudo_temp = 15;
    record->pseudo_incapacitated_ticks = c_pseudo_object::unharmed_ticks;
    record->pseudo_damaged = false;
    record->pseudo_health_factor = record->pseudo_radiation = 0;
    record->pseudo_debuffs = 0;
    c_scene_object_character* const character = record->get_character();
    if (character)
    {
        character->end_ragdoll(*session.scene.physics);
        character->clear_damage_inputs();
    }
    if (record != session.scene.local_player)
        return place_object(session, *record, event.position, false);

    session.logic.local_player->respawn_requested = false;
    if (character)
        set_local_death_screen(session, *character, false);
    travel(session, event.position, false);
    send_record<c_client_to_server_request_sync_character_health>(
        session.network.requests, record->id, false, record->pseudo_health, record->pseudo_incapacitated_ticks,
        record->pseudo_oxygen, record->pseudo_temp);
}

void apply_event(const c_session& session, c_server_to_client_event_kill_character& event)
{
    c_pseudo_object* const record = session.scene.dynamics->find_object(event.character_id);
    if (!record)
        return;
    record->pseudo_health = 0;
    if (c_scene_object_character* const character = record->get_character())
    {
        free_character(session, *character);
        character->start_ragdoll(*session.scene.physics);
        character->previous_health = 0; // otherwise the next survival step would report the death again
    }
    const e_game_state state = session.host.get_game_state();
    const bool is_in_editor = state == e_game_state::vehicle_editor || state == e_game_state::character_editor;
    if (is_in_editor && record == session.scene.local_player)
        session.host.request_game_state(e_game_state::simulation);
}

static bool can_be_revived(const c_pseudo_object& record)
{
    return record.pseudo_health <= 0 && record.pseudo_incapacitated_ticks > 0;
}

static void revive(const c_session& session, c_pseudo_object& record)
{
    const int32_t ticks_left = std::exchange(record.pseudo_incapacitated_ticks, c_pseudo_object::unharmed_ticks);
    record.pseudo_damaged = false;
    record.pseudo_health = 10;
    c_scene_object_character* const character = record.get_character();
    if (!character)
        return;

    const mm_vec3d place =
        character->get_position() + mm_vec3d{0, character->is_ragdoll ? c_scene_object_character::half_height : 0, 0};
    character->end_ragdoll(*session.scene.physics);
    character->clear_damage_inputs();
    if (!character->is_seated()) // one on a stretcher stays there
        place_object(session, record, place, false);
    if (!character->is_local)
        return;
    session.logic.local_player->end_blackout(session.logic_to_game, ticks_left);
    set_local_death_screen(session, *character, false);
    send_character_health(session, *character); // replaces any report of its incapacitation that is still under way
}

void apply_event(const c_session& session, c_server_to_client_event_recover_character& event)
{
    c_pseudo_object* const record = session.scene.dynamics->find_object(event.character_id);
    if (!record)
        return;
    const c_scene_object_character* const character = record->get_character();
    if (event.revive && can_be_revived(*record))
        revive(session, *record);
    else if (record->pseudo_health > 0 && (character ? character->is_simulated_here() : g_is_server))
        record->pseudo_health_factor += clamped(event.value, 0.0f, record->pseudo_max_health);
}

// It leaves whom it follows, and does nothing while it sits, is held or lies.
void apply_event(const c_session& session, c_server_to_client_event_set_character_move_target& event)
{
    c_scene_object_character* const character = session.scene.dynamics->find_character(event.character_id);
    if (!character || character->is_player())
        return;
    stop_following(*session.scene.physics, *character);
    start_walk(*character, event.target);
}

static float get_damage_factor(c_item_data::e_item outfit, bool is_blunt, bool is_severe)
{
    struct factors
    {
        float blunt, blunt_severe, piercing, piercing_severe;
    };
    // The bomb disposal suit, the chest rig, and the three armored vests.
    static constexpr factors armour[] = {
        {0.2f, 0.6f, 0.5f, 2}, {1, 3, 0.8f, 1.5f}, {1, 3, 0.8f, 3}, {1, 3, 0.6f, 1}, {1, 3, 0.4f, 0.5f}};
    const auto index = static_cast<uint32_t>(outfit - c_item_data::inventory_outfit_wep_bomb_disposal);
    const factors row = index < std::size(armour) ? armour[index] : factors{1, 3, 1, 3};
    if (is_blunt)
        return is_severe ? row.blunt_severe : row.blunt;
    return is_severe ? row.piercing_severe : row.piercing;
}

void apply_event(const c_session& session, c_server_to_client_event_damage_character& event)
{
    damage_wildlife(session, event);
    c_scene_object_character* const character = session.scene.dynamics->find_character(event.character_id);
    const c_difficulty_settings& settings = get_difficulty_settings();
    if (!character || !(character->is_player() ? settings.player_damage : settings.npc_damage))
        return;
    if (!event.is_burning)
        emit_blood_effect(session, character->get_body()->transform * vec3d_init_from_vec3(event.impact_point),
                          event.impact_direction, event.damage, 1, character->submersion >= 1);
    if (!character->has_survival_step())
        return;
    if (event.is_burning)
        character->damage_rates[damage_rate_burning] -= event.damage;
    else
        character->direct_damage +=
            event.damage *
            get_damage_factor(character->record->inventory.get_outfit_item().item, event.is_blunt, event.is_severe);
}

void apply_event(const c_session& session, c_server_to_client_event_sync_character_health& event)
{
    const c_scene& scene = session.scene;
    c_pseudo_object* const record = scene.dynamics->find_object(event.character_id);
    if (!record || record == scene.local_player) // the local player's health is authoritative here
        return;
    record->pseudo_health = event.health;
    if (record->type == e_dynamic_object_type::animal)
        return;
    record->pseudo_damaged = event.is_damaged;
    record->pseudo_incapacitated_ticks = event.incapacitated_ticks;
    record->pseudo_oxygen = event.oxygen;
    record->pseudo_temp = event.temperature;
}

void apply_event(const c_session& session, c_server_to_client_event_set_character_data& event)
{
    c_pseudo_object* const record = session.scene.dynamics->find_object(event.object_id);
    if (!record)
        return;
    if (event.health > 0 && can_be_revived(*record))
        revive(session, *record);
    record->pseudo_health = event.health;
    c_scene_object_character* const character = record->get_character();
    if (character && character->is_local)
        send_character_health(session, *character); // replaces any report of an earlier health that is still under way
    if (record->char_type == e_char_type::player)
        return;
    if (character && character->seat && !event.is_ai)
        character->seat->release_ai_inputs();
    record->is_ai = event.is_ai;
    record->char_type = event.is_interactable ? e_char_type::npc : e_char_type::inactive_npc;
    if (character && !event.is_interactable) // players can't lead or carry it any longer
    {
        if (character->is_following())
            leave_ladder(session.scene, *character, {});
        release_from_carrier(*session.scene.physics, *character);
    }
    update_character_controller(session.scene, *record);
}

// ---- Inventory ----

// Ends the effects of an item that a script takes away during its use, such as the zoom of raised binoculars. A player
// who replaces an item has done that already.
static void switch_off_replaced_item(const c_session& session, c_pseudo_object& record,
                                     const c_server_to_client_event_set_inventory_item& event)
{
    const auto slot = static_cast<uint32_t>(event.slot_index);
    if (!event.plays_sound || slot >= c_character_inventory::slot_count)
        return;
    c_item_data replaced = record.inventory.slots[slot];
    if (replaced.is_active && replaced.item != event.item.item)
    {
        replaced.is_active = false;
        apply_item_state(session, record, slot, replaced);
    }
}

void apply_event(const c_session& session, c_server_to_client_event_set_inventory_item& event)
{
    c_pseudo_object* const record = session.scene.dynamics->find_object(event.character_id);
    if (!record)
        return;
    switch_off_replaced_item(session, *record, event);
    record->set_inventory_item(static_cast<uint32_t>(event.slot_index), event.item);
    if (event.plays_sound && record == session.scene.local_player)
        send_record<c_client_to_server_request_play_equipment_sfx>(session.network.requests, event.item.item, "equip",
                                                                   true, 1.0f, 1.0f);
    show_inventory(session, *record);
}

void apply_event(const c_session& session, c_server_to_client_event_set_active_inventory_slot& event)
{
    if (c_pseudo_object* const record = session.scene.dynamics->find_object(event.character_id))
        set_character_active_item_slot(session, *record, static_cast<uint32_t>(event.slot_index));
}

// The player may have dropped the item, or put it into a locker, while the report of its state was under way. Then only
// the item's effects change.
void apply_event(const c_session& session, c_server_to_client_event_on_use_inventory_equipment& event)
{
    c_pseudo_object* const record = session.scene.dynamics->find_object(event.character_id);
    const auto slot = static_cast<uint32_t>(event.slot_index);
    if (!record || slot >= c_character_inventory::slot_count)
        return;
    const c_item_data before = record->inventory.slots[slot];
    apply_item_state(session, *record, slot, event.item);
    if (before.item == event.item.item)
        return;
    record->set_inventory_item(slot, before);
    show_inventory(session, *record);
}

void apply_event(const c_session& session, c_server_to_client_event_play_equipment_sfx& event)
{
    if (c_scene_object_character* const character = session.scene.dynamics->find_character(event.character_id))
        play_equipment_sound(session.scene, *character, c_item_data::e_item(event.item_type), event.sound_name,
                             event.play, event.volume, event.sound_param);
}

void apply_event(const c_session& session, c_server_to_client_event_transponder_locator_pulse& event)
{
    if (c_scene_object_character* const character = find_player_character(session.network, event.peer_id))
        receive_locator_pulse(session.scene, *character, session.network.network_tick);
}

void apply_event(const c_session& session, c_server_to_client_event_reload_handheld_equipment& event)
{
    constexpr int32_t max_reload_ticks = 600;
    c_scene_object_character* const character = session.scene.dynamics->find_character(event.character_id);
    if (!character)
        return;
    character->reload_ticks = static_cast<uint32_t>(clamped(event.item_type, 0, max_reload_ticks));
    character->reload_blend.set_target(1);
}

// ---- Appearance ----

void apply_event(const c_session& session, c_server_to_client_event_use_wardrobe& event)
{
    if (event.peer_id == session.network.own_peer_id)
        session.host.request_game_state(e_game_state::character_editor);
}

void apply_event(const c_session& session, c_server_to_client_event_leave_wardrobe& event)
{
    if (event.peer_id == session.network.own_peer_id)
    {
        session.scene.is_local_appearance_ready = true;
        // A seat's hat also sends this event: taking it off must not close the workbench's editor.
        if (session.host.get_game_state() == e_game_state::character_editor)
            session.host.request_game_state(e_game_state::simulation);
    }
    c_pseudo_object* const record = find_player_record(session.network, event.peer_id);
    mm_archive archive(e_archive_format::binary, false);
    if (!record || !archive.load_buffer(event.outfit_data))
        return;
    record->visual_data.serialize(archive);
    record->visual_data.is_generated = true;
    // The wardrobe sends no outfit, and the mesh of the worn one depends on the body.
    record->set_inventory_item(c_character_inventory::outfit_slot, record->inventory.get_outfit_item());
    if (c_scene_object_character* const character = record->get_character())
        character->load_body_model(*session.scene.skeletons, record->visual_data);
}
