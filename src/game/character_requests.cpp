#include "game/game_logic.h"
#include "network/events/character_control_events.h"
#include "network/events/character_events.h"
#include "network/events/interface_events.h"
#include "network/events/object_events.h"
#include "network/network_api.h"
#include "scene/scene.h"
#include "scripting/script_host.h"
#include "world_objects/pseudo_object_live.h"
#include "world_objects/pseudo_object_table.h"

static constexpr uint32_t outfit_slot = c_character_inventory::slot_count - 1;

static void empty_slot(mm_network_api& network, c_pseudo_object& character, uint32_t slot)
{
    character.set_inventory_item(slot, {});
    network.tell_all(
        [&](c_event_list& events)
        { queue_event_set_inventory_item(events, character.id, static_cast<int32_t>(slot), c_item_data(), true); });
}

void c_game_logic::on_request_respawn_player(mm_network_api& network, const mm_network_peer& sender)
{
    c_pseudo_object& character = *sender.character;
    if (character.is_incapacitated())
    {
        for (uint32_t slot = 0; slot < outfit_slot; ++slot)
            on_request_discard_inventory_item(network, character, slot, character.transform, {});
        empty_slot(network, character, outfit_slot);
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
        character.char_type == 0 ? network.find_peer(character.char_network_peer_id) : nullptr;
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

void c_game_logic::on_request_discard_inventory_item(mm_network_api& network, c_pseudo_object& character, uint32_t slot,
                                                     const mm_mat4d& transform, const mm_vec3& velocity)
{
    c_item_data item = slot < c_character_inventory::slot_count ? character.inventory.slots[slot] : c_item_data();
    if (item.item == c_item_data::inventory_none)
        return;
    const bool stays_on = item.item == c_item_data::inventory_equipment_strobe_light ||
                          item.item == c_item_data::inventory_equipment_strobe_light_infrared ||
                          item.item == c_item_data::inventory_equipment_transponder;
    item.is_active = item.is_active && stays_on;

    c_pseudo_object& dropped = scene.dynamics->add_object(transform, e_dynamic_object_type::item);
    dropped.item = item;
    dropped.lifespan =
        item.item == c_item_data::inventory_equipment_coal ? get_resource_item_lifespan(item.uses) : 36000;
    dropped.movable_velocity = velocity;
    scene.dynamics->make_live(dropped);
    const mm_buffer data = pseudo_object_to_buffer(dropped);
    for (const auto& peer : network.peers)
    {
        if (c_event_list* const events = peer->is_loopback ? nullptr : peer->get_events())
            queue_event_add_object(*events, dropped.id, data);
    }
    scene.scripts->call_on_equipment_drop(character.id, dropped.id, item.item);

    if (slot == 0) // the hand: whoever it belongs to empties it himself
        return character.set_inventory_item(slot, {});
    network.tell_all(
        [&](c_event_list& events)
        { queue_event_on_use_inventory_equipment(events, character.id, static_cast<int32_t>(slot), item, mm_vec3()); });
    empty_slot(network, character, slot);
}
