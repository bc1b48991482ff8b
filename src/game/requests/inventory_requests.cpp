// Inventory requests. The server's own peer has no character, so the handlers check for one.
//
// Coal, ore and ammunition are worth money. Only the server moves them, and at the time of the request: an event that
// its own peer applied an update later could put back what another request has taken since.
#include "game/requests/inventory_requests.h"
#include "characters/character.h"
#include "foundation/math/rigid_transform.h"
#include "game/events/event_handlers.h"
#include "game/game_logic.h"
#include "game/interaction/interaction_rules.h"
#include "game/requests/object_budget.h"
#include "game/requests/reach.h"
#include "game/requests/request_handlers.h"
#include "game/requests/request_table.h"
#include "network/account_budget.h"
#include "network/events/character_control_events.h"
#include "network/events/character_events.h"
#include "network/events/component_events.h"
#include "network/events/interface_events.h"
#include "network/network_api.h"
#include "network/requests/equipment_requests.h"
#include "scene/scene.h"
#include "scene/streaming/world_sync.h"
#include "scripting/host/script_host.h"
#include "serialisation/characters/item_definition.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"
#include "world_objects/ropes/ropes.h"

// Applies an event now, rather than when the server's own peer receives it.
template <class event> static void apply_at_once(const c_session& session, event told)
{
    session.network.send_to_remote_peers<event>(told);
    apply_event(session, told);
}

void fill_slot(const c_session& session, const c_pseudo_object& character, uint32_t slot, const c_item_data& item,
               bool plays_sound)
{
    apply_at_once(session, make_event<c_server_to_client_event_set_inventory_item>(
                               character.id, static_cast<int32_t>(slot), item, plays_sound));
}

// Returns the sender's item in the slot if it is of the kind that the client named. On a slow line, a player may use a
// slot before its last change has reached them.
static const c_item_data* find_named_item(const mm_network_peer& sender, int32_t slot, const c_item_data& named)
{
    const auto index = static_cast<uint32_t>(slot);
    if (!sender.character || index >= c_character_inventory::slot_count)
        return nullptr;
    const c_item_data& item = sender.character->inventory.slots[index];
    return item.item == named.item ? &item : nullptr;
}

// Switches the item off as it leaves the hand, except for strobe lights and transponders.
static c_item_data put_away(c_item_data item)
{
    const bool stays_on = item.item == c_item_data::inventory_equipment_strobe_light ||
                          item.item == c_item_data::inventory_equipment_strobe_light_infrared ||
                          item.item == c_item_data::inventory_equipment_transponder;
    item.is_active = item.is_active && stays_on;
    return item;
}

void c_game_logic::on_request_collect_dynamic_item(const c_session& session, c_pseudo_object& character,
                                                   const c_client_to_server_request_collect_dynamic_item& request)
{
    mm_network_api& network = session.network;
    const auto slot = static_cast<uint32_t>(request.slot_index);
    c_pseudo_object* const lying = scene.dynamics->find_object(request.object_id);
    if (slot >= c_character_inventory::slot_count || !lying || lying->is_marked_for_removal() ||
        (lying->type != e_dynamic_object_type::item && lying->type != e_dynamic_object_type::bomb))
        return;
    if (slot != 0 && !is_bulk_item(request.held_item))
        network.send_to_all<c_server_to_client_event_on_use_inventory_equipment>(
            character.id, request.held_slot_index, put_away(request.held_item), mm_vec3());

    c_item_data item = character.inventory.slots[slot];
    const bool is_slot_empty = item.item == c_item_data::inventory_none;
    if (lying->item.item == c_item_data::inventory_none || (!is_slot_empty && item.item != lying->item.item))
        return;
    if (is_slot_empty)
        item = lying->item;
    const int32_t limit = get_item_definition(item.item).stack_limit;
    if (!is_slot_empty && limit > 0 && move_uses(lying->item, item, limit) > 0 && lying->item.uses > 0)
        resend_object(network, *lying);
    const bool is_used_up = is_slot_empty || (limit > 0 && lying->item.uses <= 0);
    if (is_used_up)
        lying->mark_for_removal();
    fill_slot(session, character, slot, item);
    network.send_to_all<c_server_to_client_event_set_active_inventory_slot>(character.id, request.slot_index);
    if (is_used_up) // last, so that scripts can take the item away
        scene.scripts->call_on_equipment_pickup(character.id, request.object_id, item.item);
}

void c_game_logic::on_request_discard_inventory_item(const c_session& session, const mm_network_peer& sender,
                                                     c_pseudo_object& character, uint32_t slot,
                                                     const mm_mat4d& transform, const mm_vec3& velocity)
{
    if (slot >= c_character_inventory::slot_count ||
        character.inventory.slots[slot].item == c_item_data::inventory_none)
        return;
    mm_network_api& network = session.network;
    const c_item_data item = put_away(character.inventory.slots[slot]);

    // A body on the ground is so low that a large item would start partly below it and fall through.
    constexpr double lift = 0.3; // meters
    const c_scene_object_character* const body = character.get_character();
    mm_mat4d placement = transform;
    placement.columns[3].xyz.y += body && body->is_ragdoll ? lift : 0;
    c_pseudo_object* const added = add_player_object(scene, network, sender, placement, e_dynamic_object_type::item);
    if (!added)
        return;
    c_pseudo_object& dropped = *added;
    dropped.item = item;
    dropped.lifespan =
        item.item == c_item_data::inventory_equipment_coal ? get_resource_item_lifespan(item.uses) : 36000;
    dropped.movable_velocity = velocity;
    scene.add_live_object(network, dropped);
    character.has_dropped_inventory = character.pseudo_health <= 0;

    if (slot == 0) // the hand slot: the owning client clears it itself
        character.set_inventory_item(slot, {});
    else
    {
        if (!is_bulk_item(item))
            network.send_to_all<c_server_to_client_event_on_use_inventory_equipment>(
                character.id, static_cast<int32_t>(slot), item, mm_vec3());
        fill_slot(session, character, slot, {});
    }
    scene.scripts->call_on_equipment_drop(character.id, dropped.id, item.item); // last, so that scripts can refill it
}

void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_sync_item_slot& request)
{
    // The charge and the remaining uses of tools are known only to the client.
    if (sender.character && (!is_bulk_item(request.item) || may_ask(sender, e_request_right::world)))
        fill_slot(session, *sender.character, static_cast<uint32_t>(request.slot_index), request.item, false);
}

void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_use_vehicle_inventory& request)
{
    const c_item_data* const item = find_named_item(sender, request.slot_index, request.item);
    if (!item)
        return;
    log_use_of_vehicle(session, sender, "used an inventory", request.component.vehicle_id);
    apply_at_once(session, make_event<c_server_to_client_event_use_vehicle_inventory>(
                               sender.peer_id, request.slot_index, is_bulk_item(*item) ? *item : request.item,
                               request.component));
}

void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_reload_ammo_belt& request)
{
    const c_item_data* const item = find_named_item(sender, request.slot_index, request.item);
    if (!item)
        return;
    log_use_of_vehicle(session, sender, request.take_out ? "unloaded a weapon" : "loaded a weapon",
                       request.component.vehicle_id);
    apply_at_once(session, make_event<c_server_to_client_event_reload_ammo_belt>(
                               sender.peer_id, request.component, request.slot_index, *item, request.take_out));
    // The clients' drums may hold a few rounds more or less, so their count of what is left may be wrong.
    fill_slot(session, *sender.character, static_cast<uint32_t>(request.slot_index), *item, false);
}

void handle_request(const c_session& session, mm_network_peer& sender, c_client_to_server_request_load_coal& request)
{
    const c_item_data* const item = find_named_item(sender, request.slot_index, request.item);
    if (!item)
        return;
    log_use_of_vehicle(session, sender, request.take_out ? "took from a hopper" : "filled a hopper",
                       request.component.vehicle_id);
    apply_at_once(session, make_event<c_server_to_client_event_load_coal>(sender.peer_id, request.component,
                                                                          request.slot_index, *item, request.take_out));
}

void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_collect_dynamic_item& request)
{
    if (sender.character)
        session.logic.on_request_collect_dynamic_item(session, *sender.character, request);
}

void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_discard_inventory_item& request)
{
    c_pseudo_object* const character = session.scene.dynamics->find_object(request.character_id);
    if (!character || character->type != e_dynamic_object_type::character)
        return;
    mm_mat4d transform = request.transform;
    transform.columns[3].xyz = find_release_point(*session.scene.physics, sender, transform.columns[3].xyz);
    session.logic.on_request_discard_inventory_item(session, sender, *character,
                                                    static_cast<uint32_t>(request.slot_index), transform,
                                                    limit_thrown_velocity(sender, request.velocity, 0));
}

void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_set_active_inventory_slot& request)
{
    if (!sender.character)
        return;
    session.network.send_to_others<c_server_to_client_event_set_active_inventory_slot>(sender, sender.character->id,
                                                                                       request.slot_index);
}

void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_on_use_inventory_equipment& request)
{
    if (!sender.character || is_bulk_item(request.item))
        return;
    session.network.send_to_others<c_server_to_client_event_on_use_inventory_equipment>(
        sender, sender.character->id, request.slot_index, request.item, request.target);
}

void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_play_equipment_sfx& request)
{
    constexpr uint32_t max_name_length = 32; // the longest is "secondary"
    if (!sender.character || request.sound_name.length() > max_name_length)
        return;
    session.network.send_to_near<c_server_to_client_event_play_equipment_sfx>(
        sender.sync_position, sender.character->id, request.item_type, request.sound_name, request.play, request.volume,
        request.sound_param);
}

// Returns how many ropes have an end on a vehicle that the account has bought.
static uint32_t count_ropes_of_account(const c_scene& scene, uint64_t account)
{
    const auto is_at_their_vehicle = [&](const c_rope_anchor& anchor)
    {
        const c_vehicle_record* const record = scene.vehicles->find_record(anchor.vehicle_id);
        return record && record->spawner_account == account;
    };
    uint32_t count = 0;
    for (const auto* const list : {&scene.ropes->active, &scene.ropes->inactive})
        for (const std::unique_ptr<c_rope>& rope : *list)
            count += is_at_their_vehicle(rope->anchor_a) || is_at_their_vehicle(rope->anchor_b);
    return count;
}

// The physics simulates each rope, so tying one is limited like creating an object.
void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_use_rope_hook& request)
{
    constexpr uint32_t max_ropes = 2000; // in the world; they take about 10 ms of each physics step
    constexpr uint32_t max_ropes_of_account = 500;
    mm_network_api& network = session.network;
    const c_scene_ropes& ropes = *session.scene.ropes;
    const bool is_new = request.attach && sender.character && !ropes.find_held_rope(sender.character->id);
    if (is_new && ropes.active.size() + ropes.inactive.size() >= max_ropes)
        return network.warn_about_peer(sender, "can't tie a rope, because the world has too many");
    if (request.attach && !sender.is_loopback && !network.get_budget(sender).objects.take(network.network_tick))
        return network.warn_about_peer(sender, "ties ropes too quickly; some are not tied");
    // Otherwise, one player could take all ropes of the world. The mooring posts and other vehicles of the world itself
    // have no owner.
    const c_vehicle_record* const vehicle = session.scene.vehicles->find_record(request.component.vehicle_id);
    if (request.attach && vehicle && vehicle->spawner_account != 0 &&
        count_ropes_of_account(session.scene, vehicle->spawner_account) >= max_ropes_of_account)
        return network.warn_about_peer(sender, "can't tie a rope, because the vehicles of its owner have too many");
    log_use_of_vehicle(session, sender, "used a rope hook", request.component.vehicle_id);
    network.send_to_all<c_server_to_client_event_use_rope_hook>(sender.peer_id, request.component, request.slot_index,
                                                                request.item, request.attach);
}
