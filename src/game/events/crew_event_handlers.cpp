// Events for a vehicle's controls, lockers and sensor blocks. An event for a missing component is ignored.
#include "game/characters/equipment.h"
#include "game/events/event_handlers.h"
#include "game/events/loading_peers.h"
#include "game/game_logic.h"
#include "game/interaction/interaction_state.h"
#include "logic/blocks/logic_gate.h"
#include "network/events/component_events.h"
#include "network/events/interface_events.h"
#include "network/network_api.h"
#include "network/requests/equipment_requests.h"
#include "scene/events/logic_to_game_events.h"
#include "scene/scene.h"
#include "serialisation/characters/item_definition.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/components/crew/button.h"
#include "vehicle/components/crew/inventory.h"
#include "world_objects/pseudo_objects/pseudo_object.h"

namespace
{
c_scene_vehicle_component_dynamic_base* find_addressed_control(const c_session& session,
                                                               const c_component_address& address)
{
    c_scene_vehicle_component_base* const component = session.scene.local_vehicles->find_component(address);
    return component ? component->as_dynamic() : nullptr;
}

// Fills a player's stack from a locker that holds the same item type. Both counts come from players.
void top_up_from_locker(c_item_data& stack, c_item_data& stored)
{
    const int64_t limit = get_item_definition(stored.item).stack_limit;
    if (limit <= 0 || stack.item != stored.item)
        return;
    const int64_t moved = std::max<int64_t>(std::min<int64_t>(limit - stack.uses, stored.uses), 0);
    stack.uses = static_cast<int32_t>(stack.uses + moved);
    stored.uses = static_cast<int32_t>(stored.uses - moved);
    if (stored.uses < 1)
        stored = {};
}
} // namespace

void apply_event(const c_session& session, c_server_to_client_event_use_vehicle_button& event)
{
    c_scene_vehicle_component_dynamic_base* const control = find_addressed_control(session, event.component);
    if (!control)
        return;
    if (event.release)
        control->end_use();
    else if (control->begin_use(event.press_position))
        control->use(event.press, event.press_position, false);
}

void apply_event(const c_session& session, c_server_to_client_event_set_vehicle_button_float_input& event)
{
    c_scene_vehicle_component_dynamic_base* const control = find_addressed_control(session, event.component);
    c_scene_vehicle_component_button* const keypad = control ? control->as_button() : nullptr;
    if (!keypad || !keypad->is_keypad())
        return;
    keypad->set_value(static_cast<uint32_t>(event.input_index), event.value);

    const std::optional<c_component_address>& open_keypad = session.logic.interaction->keypad_button;
    if (open_keypad && find_addressed_control(session, *open_keypad) == control)
        post_event(session.logic_to_game,
                   c_event_logic_to_game_update_keypad_input{{keypad->labels[0], keypad->labels[1]},
                                                             {keypad->values[0], keypad->values[1]},
                                                             static_cast<int32_t>(keypad->get_button_type())});
}

void apply_event(const c_session& session, c_server_to_client_event_use_vehicle_inventory& event)
{
    c_pseudo_object* const player = find_player_record(session.network, event.peer_id);
    c_scene_vehicle_component_dynamic_base* const control = find_addressed_control(session, event.component);
    c_scene_vehicle_component_inventory* const locker = control ? control->as_inventory() : nullptr;
    const auto slot = static_cast<uint32_t>(event.slot_index);
    if (!player || !locker || slot >= c_character_inventory::slot_count)
        return;

    const bool is_local = player == session.scene.local_player;
    c_item_data& stored = locker->item_data;
    c_item_data offered = event.item;
    const c_item_data::e_item stored_before = stored.item;
    if (stored.item == c_item_data::inventory_none)
    {
        if (offered.item != c_item_data::inventory_none)
        {
            offered.is_active = false;
            apply_item_state(session, *player, slot, offered);
            stored = offered;
            player->set_inventory_item(slot, {});
        }
    }
    else if (offered.item == c_item_data::inventory_none)
    {
        player->set_inventory_item(slot, std::exchange(stored, {}));
        if (is_local)
            select_item_slot(session, *player, slot);
    }
    else if (offered.item == stored.item)
        top_up_from_locker(player->inventory.slots[slot], stored);

    // The server relays the sound to everyone, so only the player's own process requests it.
    const c_item_data::e_item handled = stored_before != c_item_data::inventory_none ? stored_before : offered.item;
    if (is_local && handled != c_item_data::inventory_none)
        send_record<c_client_to_server_request_play_equipment_sfx>(
            session.network.requests, static_cast<int32_t>(handled), "equip", true, 1.0f, 1.0f);
    show_inventory(session, *player);
    resend_slot_to_loading_peers(session.network, *player, slot);
}

void apply_event(const c_session& session, c_server_to_client_event_update_transponder_locator& event)
{
    const c_vehicle_voxel_entry* const entry =
        session.scene.local_vehicles->find_voxel_entry(event.vehicle_id, event.body_id, event.voxel);
    if (c_scene_vehicle_component_logic_gate* const locator = entry ? entry->component->as_logic_gate() : nullptr)
        locator->output_bool_val = true;
}

void apply_event(const c_session& session, c_server_to_client_event_activate_radar_detector& event)
{
    const c_scene_vehicle* const vehicle = session.scene.local_vehicles->find_vehicle(event.vehicle_id);
    if (!vehicle)
        return;
    for (const std::unique_ptr<c_scene_vehicle_body>& body : vehicle->bodies)
        for (c_scene_vehicle_component_dynamic_base* component : body->dynamic_components)
            if (c_scene_vehicle_component_logic_gate* const block = component->as_logic_gate())
                block->event_pulse |= block->gate_type == e_logic_gate_type::logic_gate_radar_detector;
}
