#include "game/game_logic.h"
#include "network/events/character_control_events.h"
#include "network/events/character_events.h"
#include "network/events/interface_events.h"
#include "network/events/object_events.h"
#include "network/network_api.h"
#include "network/requests/equipment_requests.h"
#include "scene/scene.h"
#include "scripting/host/script_host.h"
#include "serialisation/characters/item_definition.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

static constexpr uint32_t outfit_slot = c_character_inventory::slot_count - 1;

// The server's record changes at once, so that the next request of the same update finds the slot as it is.
static void fill_slot(mm_network_api& network, c_pseudo_object& character, uint32_t slot, const c_item_data& item)
{
    character.set_inventory_item(slot, item);
    network.tell_all([&](c_event_list& events)
                     { queue_event_set_inventory_item(events, character.id, static_cast<int32_t>(slot), item, true); });
}

// Only what is meant to be found stays on when it leaves the hand.
static c_item_data put_away(c_item_data item)
{
    const bool stays_on = item.item == c_item_data::inventory_equipment_strobe_light ||
                          item.item == c_item_data::inventory_equipment_strobe_light_infrared ||
                          item.item == c_item_data::inventory_equipment_transponder;
    item.is_active = item.is_active && stays_on;
    return item;
}

// Moves uses from one item to another of its kind. Returns whether the first is used up.
static bool merge_items(c_item_data& from, c_item_data& into)
{
    const int64_t limit = get_item_definition(into.item).stack_limit;
    if (limit <= 0)
        return false;
    const int64_t moved = std::max<int64_t>(std::min<int64_t>(limit - into.uses, from.uses), 0);
    into.uses += static_cast<int32_t>(moved);
    from.uses -= static_cast<int32_t>(moved);
    return from.uses <= 0;
}

void c_game_logic::on_request_respawn_player(mm_network_api& network, const mm_network_peer& sender)
{
    c_pseudo_object& character = *sender.character;
    if (character.is_incapacitated())
    {
        for (uint32_t slot = 0; slot < outfit_slot; ++slot)
            on_request_discard_inventory_item(network, character, slot, character.transform, {});
        fill_slot(network, character, outfit_slot, {});
    }
    network.tell_all(
        [&](c_event_list& events) {
            record_sender<c_server_to_client_event_respawn_character>()(events, sender.peer_id,
                                                                        character.get_position());
        });
}

void c_game_logic::on_request_notify_dead(mm_network_api& network, const c_pseudo_object& character)
{
    const mm_network_peer* const player =
        character.char_type == e_char_type::player ? network.find_peer(character.char_network_peer_id) : nullptr;
    if (player)
        scene.scripts->call_on_player_die(*player);
    network.tell_all([&](c_event_list& events) { queue_event_kill_character(events, character.id); });
}

void c_game_logic::on_request_recover_character(mm_network_api& network, const c_character_recovery& recovery)
{
    network.tell_all(
        [&](c_event_list& events)
        { queue_event_recover_character(events, recovery.character_id, recovery.value, recovery.revive); });
}

void c_game_logic::on_request_sync_character_health(mm_network_api& network, const c_character_health& health)
{
    network.tell_all(
        [&](c_event_list& events)
        {
            auto event = std::make_unique<c_server_to_client_event_sync_character_health>();
            static_cast<c_character_health&>(*event) = health;
            events.push_back(std::move(event));
        });
}

void c_game_logic::on_request_collect_dynamic_item(mm_network_api& network, c_pseudo_object& character,
                                                   const c_client_to_server_request_collect_dynamic_item& request)
{
    const auto slot = static_cast<uint32_t>(request.slot_index);
    c_pseudo_object* const lying = scene.dynamics->find_object(request.object_id);
    if (slot >= c_character_inventory::slot_count || !lying || lying->is_marked_for_removal() ||
        (lying->type != e_dynamic_object_type::item && lying->type != e_dynamic_object_type::bomb))
        return;
    if (slot != 0)
        network.tell_all(
            [&](c_event_list& events)
            {
                queue_event_on_use_inventory_equipment(events, character.id, request.held_slot_index,
                                                       put_away(request.held_item), mm_vec3());
            });

    c_item_data item = character.inventory.slots[slot];
    const bool is_slot_empty = item.item == c_item_data::inventory_none;
    if (lying->item.item == c_item_data::inventory_none || (!is_slot_empty && item.item != lying->item.item))
        return;
    if (is_slot_empty)
        item = lying->item;
    if (is_slot_empty || merge_items(lying->item, item))
        lying->mark_for_removal();
    fill_slot(network, character, slot, item);
    network.tell_all([&](c_event_list& events)
                     { queue_event_set_active_inventory_slot(events, character.id, request.slot_index); });
}

void c_game_logic::on_request_discard_inventory_item(mm_network_api& network, c_pseudo_object& character, uint32_t slot,
                                                     const mm_mat4d& transform, const mm_vec3& velocity)
{
    if (slot >= c_character_inventory::slot_count ||
        character.inventory.slots[slot].item == c_item_data::inventory_none)
        return;
    const c_item_data item = put_away(character.inventory.slots[slot]);

    c_pseudo_object& dropped = scene.dynamics->add_object(transform, e_dynamic_object_type::item);
    dropped.item = item;
    dropped.lifespan =
        item.item == c_item_data::inventory_equipment_coal ? get_resource_item_lifespan(item.uses) : 36000;
    dropped.movable_velocity = velocity;
    scene.add_live_object(network, dropped);
    scene.scripts->call_on_equipment_drop(character.id, dropped.id, item.item);

    if (slot == 0) // the hand: whoever it belongs to empties it himself
        return character.set_inventory_item(slot, {});
    network.tell_all(
        [&](c_event_list& events)
        { queue_event_on_use_inventory_equipment(events, character.id, static_cast<int32_t>(slot), item, mm_vec3()); });
    fill_slot(network, character, slot, {});
}
