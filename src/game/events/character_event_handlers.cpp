#include "foundation/io/archive.h"
#include "game/events/event_handlers.h"
#include "network/events/character_control_events.h"
#include "network/events/character_events.h"
#include "network/events/interface_events.h"
#include "network/events/session_events.h"
#include "network/network_api.h"
#include "network/requests/player_requests.h"
#include "platform/role.h"
#include "scene/events/logic_to_game_events.h"
#include "scene/scene.h"
#include "scene/streaming/world_sync.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

static c_pseudo_object* find_character(const c_session& session, uint32_t peer_id)
{
    const mm_network_peer_info* const player = session.network.find_player(static_cast<uint16_t>(peer_id));
    return player ? player->character : nullptr;
}

// ---- View direction and position ----

void apply_event(const c_session& session, c_server_to_client_event_set_input& event)
{
    if (c_pseudo_object* const character = find_character(session, event.peer_id))
        character->char_orientation = event.input.view;
}

void apply_event(const c_session& session, c_server_to_client_event_set_input_move& event)
{
    if (c_pseudo_object* const character = find_character(session, event.peer_id))
        character->char_orientation = event.move_1;
}

void apply_event(const c_session& session, c_server_to_client_event_set_peer_transform& event)
{
    mm_network_peer_info* const player = session.network.find_player(event.peer_id);
    if (g_is_server || !player) // the server gets positions directly from the players
        return;
    player->reported_position = event.position;
    player->attached_vehicle_id = event.vehicle_id;
    player->attached_body_index = event.body_index;
    player->has_transform = true;

    const c_scene& scene = session.scene;
    mm_mat4d body;
    if (event.vehicle_id == 0)
        player->world_position = event.position;
    else if (scene.local_vehicles->get_body_transform(event.vehicle_id, event.body_index, body))
        player->world_position = body * event.position;
    else
        return;
    if (player->character)
        scene.dynamics->move_object(*player->character, player->world_position);
}

void apply_event(const c_session& session, c_server_to_client_event_set_animation_state& event)
{
    mm_network_peer_info* const player = session.network.find_player(event.peer_id);
    if (player && !g_is_server)
        player->animation = event;
}

void apply_event(const c_session& session, c_server_to_client_event_set_parachute_open& event)
{
    c_pseudo_object* const character = find_character(session, event.peer_id);
    if (!character)
        return;
    if (event.open && !character->is_parachute_open)
        character->parachute_factor = 0;
    character->is_parachute_open = event.open;
}

void apply_event(const c_session& session, c_server_to_client_event_set_master_data& event)
{
    c_pseudo_object* const character = find_character(session, event.peer_id);
    if (character && event.mode <= 3)
        character->char_render_mode = static_cast<int32_t>(event.mode);
}

// ---- Teleports ----

// Moves the character. The local player also reports the new position to the server.
static void place(const c_session& session, c_pseudo_object& character, const mm_vec3d& position)
{
    session.scene.dynamics->move_object(character, position);
    if (&character == session.scene.local_player)
        record_sender<c_client_to_server_request_set_authoritative_transform>()(session.network.requests, position,
                                                                                position, 0u, 0u);
}

void apply_event(const c_session& session, c_server_to_client_event_teleport_player& event)
{
    if (c_pseudo_object* const character = find_character(session, event.peer_id))
        place(session, *character, event.position);
}

void apply_event(const c_session& session, c_server_to_client_event_teleport_dynamic_object& event)
{
    const c_scene& scene = session.scene;
    c_pseudo_object* const object = scene.dynamics->find_object(event.object_id);
    if (!object)
        return;
    place(session, *object, event.position);
    if (object->live)
        object->live->set_position(*scene.physics, event.position);
    scene.range_table->hurry_state_sync();
}

static void travel(const c_session& session, const mm_vec3d& position)
{
    if (c_pseudo_object* const character = session.scene.local_player)
        place(session, *character, position);
    post_event(session.logic_to_game, c_event_logic_to_game_hide_map{});
    // waits until the world around the destination has loaded
    session.host.request_game_state(e_game_state::spawning);
}

void apply_event(const c_session& session, c_server_to_client_event_fast_travel& event)
{
    travel(session, event.position);
}

// ---- Life and death ----

void apply_event(const c_session& session, c_server_to_client_event_respawn_character& event)
{
    c_pseudo_object* const character = find_character(session, event.peer_id);
    if (!character)
        return;
    character->pseudo_health = character->pseudo_oxygen = character->pseudo_dryness = 100;
    character->pseudo_temp = 15;
    character->pseudo_incapacitated_ticks = c_pseudo_object::unharmed_ticks;
    character->pseudo_damaged = false;
    character->pseudo_health_factor = character->pseudo_radiation = 0;
    character->pseudo_debuffs = 0;
    if (character != session.scene.local_player)
        return place(session, *character, event.position);

    travel(session, event.position);
    record_sender<c_client_to_server_request_sync_character_health>()(
        session.network.requests, character->id, false, character->pseudo_health, character->pseudo_incapacitated_ticks,
        character->pseudo_oxygen, character->pseudo_temp);
}

void apply_event(const c_session& session, c_server_to_client_event_kill_character& event)
{
    c_pseudo_object* const character = session.scene.dynamics->find_object(event.character_id);
    if (!character)
        return;
    character->pseudo_health = 0;
    const e_game_state state = session.host.get_game_state();
    const bool is_in_editor = state == e_game_state::vehicle_editor || state == e_game_state::character_editor;
    if (is_in_editor && character == session.scene.local_player)
        session.host.request_game_state(e_game_state::simulation);
}

void apply_event(const c_session& session, c_server_to_client_event_recover_character& event)
{
    c_pseudo_object* const character = session.scene.dynamics->find_object(event.character_id);
    if (!character || !event.revive || character->pseudo_health > 0 || character->pseudo_incapacitated_ticks <= 0)
        return;
    character->pseudo_damaged = false;
    character->pseudo_health = 10;
    character->pseudo_incapacitated_ticks = c_pseudo_object::unharmed_ticks;
}

void apply_event(const c_session& session, c_server_to_client_event_sync_character_health& event)
{
    const c_scene& scene = session.scene;
    c_pseudo_object* const character = scene.dynamics->find_object(event.character_id);
    if (!character || character == scene.local_player) // the local player's health is authoritative here
        return;
    character->pseudo_health = event.health;
    if (character->type != e_dynamic_object_type::character)
        return;
    character->pseudo_damaged = event.is_damaged;
    character->pseudo_incapacitated_ticks = event.incapacitated_ticks;
    character->pseudo_oxygen = event.oxygen;
    character->pseudo_temp = event.temperature;
}

void apply_event(const c_session& session, c_server_to_client_event_set_character_data& event)
{
    c_pseudo_object* const character = session.scene.dynamics->find_object(event.object_id);
    if (!character)
        return;
    character->pseudo_health = event.health;
    if (character->char_type == e_char_type::player) 
        return;
    character->is_ai = event.is_ai;
    character->char_type = event.is_interactable ? e_char_type::npc : e_char_type::inactive_npc;
}

// ---- Inventory ----

void show_inventory(const c_session& session, const c_pseudo_object& character)
{
    if (&character != session.scene.local_player)
        return;
    const c_character_inventory& inventory = character.inventory;
    c_event_logic_to_game_update_inventory_ui shown;
    std::copy(std::begin(inventory.slots), std::end(inventory.slots), shown.items);
    shown.active_slot = inventory.is_hand_empty ? 0 : static_cast<int32_t>(inventory.active_item_index);
    post_event(session.logic_to_game, shown);
}

void apply_event(const c_session& session, c_server_to_client_event_set_inventory_item& event)
{
    c_pseudo_object* const character = session.scene.dynamics->find_object(event.character_id);
    if (!character)
        return;
    character->set_inventory_item(static_cast<uint32_t>(event.slot_index), event.item);
    show_inventory(session, *character);
}

void apply_event(const c_session& session, c_server_to_client_event_set_active_inventory_slot& event)
{
    c_pseudo_object* const character = session.scene.dynamics->find_object(event.character_id);
    if (!character || static_cast<uint32_t>(event.slot_index) >= c_character_inventory::slot_count)
        return;
    character->inventory.active_item_index = static_cast<uint32_t>(event.slot_index);
    show_inventory(session, *character);
}

void apply_event(const c_session& session, c_server_to_client_event_on_use_inventory_equipment& event)
{
    if (c_pseudo_object* const character = session.scene.dynamics->find_object(event.character_id))
        character->set_inventory_item(static_cast<uint32_t>(event.slot_index), event.item);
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
        session.host.request_game_state(e_game_state::simulation);
    c_pseudo_object* const character = find_character(session, event.peer_id);
    mm_archive archive(e_archive_format::binary, false);
    if (!character || !archive.load_buffer(event.outfit_data))
        return;
    character->visual_data.serialize(archive);
    character->visual_data.is_generated = true;
}
