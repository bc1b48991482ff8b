// Turns the local player's keys into requests. The server decides; a key whose conditions fail does nothing.
#include "characters/carriers.h"
#include "characters/character.h"
#include "characters/character_actions.h"
#include "game/characters/attachments.h"
#include "game/characters/equipment.h"
#include "game/characters/local_player.h"
#include "game/game_logic.h"
#include "game/interaction/interaction.h"
#include "game/interaction/interaction_rules.h"
#include "game/interaction/interaction_state.h"
#include "network/network_api.h"
#include "network/requests/equipment_requests.h"
#include "network/requests/interaction_requests.h"
#include "network/requests/player_requests.h"
#include "network/requests/world_requests.h"
#include "platform/input/input_action.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "scene/events/logic_to_game_events.h"
#include "scene/events/notification_kind.h"
#include "scene/objects/area_objects.h"
#include "scene/scene.h"
#include "serialisation/characters/item_definition.h"
#include "serialisation/game_data.h"
#include "serialisation/game_settings.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/components/crew/button.h"
#include "vehicle/components/crew/inventory.h"
#include "vehicle/components/crew/ladder.h"
#include "vehicle/components/crew/seat.h"
#include "vehicle/components/machinery/plants/steam.h"
#include "vehicle/components/machinery/weapons/weapon.h"
#include "vehicle/components/propulsion/doors/door_manual.h"
#include "vehicle/components/propulsion/rope_hook/rope_hook.h"
#include "wildlife/creatures/creature.h"
#include "world_objects/movables/scene_object_movable.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"
#include "world_objects/ropes/ropes.h"

namespace
{

// Returns the names of the other players aboard the vehicle. Deceased and absent ones don't count.
std::vector<mm_string> find_passengers(const c_character_context& context, const c_scene_object_character& own,
                                       const c_scene_vehicle& vehicle)
{
    std::vector<mm_string> names;
    for (const std::unique_ptr<c_pseudo_object>& object : context.scene.dynamics->objects)
    {
        const c_scene_object_character* const other = object->get_character();
        if (other && other != &own && other->is_player() && is_aboard(context.physics, *other, vehicle) &&
            (object->pseudo_health > 0 || object->pseudo_incapacitated_ticks > 0) &&
            !is_player_absent(context.network, *object))
            names.push_back(object->network_name);
    }
    return names;
}

class c_key_handler
{
public:
    c_key_handler(const c_character_context& character_context, c_scene_object_character& player)
        : context(character_context),
          state(*context.logic.interaction),
          character(player),
          record(*player.record),
          inventory(record.inventory),
          held_slot(inventory.get_active_slot_index()),
          held(inventory.get_active_item()),
          target(state.find_target_component(context.scene)),
          address(state.target_component.value_or(c_component_address())),
          hovered(state.find_hover_object(context.scene))
    {
    }

    void handle(int32_t action, int32_t key_state);

private:
    void use_item(bool is_press, bool is_primary) const;
    static constexpr c_component_address no_component = {UINT32_MAX, -1, {}};

    template <class request, class... field> void send(const field&... fields) const
    {
        send_record<request>(context.network.requests, fields...);
    }
    bool is_alive() const { return record.pseudo_health > 0; }
    bool is_free() const { return character.action_state == e_character_action::free; }
    bool can_walk() const { return is_free() || (is_carrying_someone(character) && !character.is_seated()); }
    bool may_edit_vehicles() const;
    bool start_cooldown(); // returns false while the last one is running
    e_put_down get_put_down_key() const
    {
        return get_put_down(context.scene, character, target, state.target_point, hovered);
    }
    void put_down() const { send<c_client_to_server_request_pickup_movable_object>(record.id, 0u, false, mm_vec3()); }
    void lift(uint32_t id);

    bool confirm_taking(const c_vehicle_local_container_entry& entry, bool is_far_away) const;
    void return_to_workbench() const;
    bool confirm_editing(const c_scene_object_edit_grid& zone) const;
    void use_seat() const;
    void toggle_view() const;

    void press(c_interaction_state::key& key);
    void press_button(c_interaction_state::key& key);
    bool exchange_items();
    void use_locker(const c_scene_vehicle_component_inventory& locker) const;
    void use_weapon(c_scene_vehicle_component_weapon& weapon) const;
    void use_fuel_store() const;
    void untie_rope(const c_scene_vehicle_component_rope_hook& hook) const;
    bool toggle_door() const;
    void move_occupant(const c_scene_vehicle_component_seat& seat);
    void use_hovered_object();
    void take_movable(const c_scene_object_movable& movable);
    void use_interactable(const c_scene_object_interactable& interactable);

    void release(bool is_right);
    void act_on_release(bool is_right);
    void release_button(c_interaction_state::key& key, const c_interaction_state::key& other_key) const;

    const c_character_context& context;
    c_interaction_state& state;
    c_scene_object_character& character;
    c_pseudo_object& record;
    c_character_inventory& inventory;
    const uint32_t held_slot;
    const c_item_data held;
    c_scene_vehicle_component_base* const target;
    const c_component_address address; // of the target
    c_scene_object* const hovered;
};

bool c_key_handler::may_edit_vehicles() const
{
    return get_game_mode_settings().vehicle_spawning && is_local_player_authorized(context.network) &&
           !is_carrying_someone(character);
}

bool c_key_handler::start_cooldown()
{
    constexpr int32_t cooldown_ticks = 20;
    if (state.interaction_cooldown > 0)
        return false;
    state.interaction_cooldown = cooldown_ticks;
    return true;
}

void c_key_handler::lift(uint32_t id)
{
    send<c_client_to_server_request_attach_character_to_character>(record.id, id);
    state.carry_action_done = true;
}

// Returns whether the player may take the vehicle into its workbench now. If that removes it from under others or far
// from the workbench, the first press only says so. The server may then ask about the vehicle's owner, so the
// confirmation also holds for the next press.
bool c_key_handler::confirm_taking(const c_vehicle_local_container_entry& entry, bool is_far_away) const
{
    constexpr uint32_t max_ticks = 600; // between the two presses
    const uint32_t id = entry.vehicle_id, now = context.network.network_tick;
    const std::vector<mm_string> passengers = find_passengers(context, character, *entry.vehicle);
    if (passengers.empty() && !is_far_away)
        return true;
    const c_interaction_state::warning last = std::exchange(state.taking_warning, {id, now});
    if (last.vehicle_id == id && now - last.tick < max_ticks)
        return true;
    mm_string text = "This takes you and the vehicle back to the workbench.";
    if (!passengers.empty())
        text = describe_passengers(passengers) + (passengers.size() == 1 ? " and stays" : " and stay") +
               " behind without the vehicle.";
    post_event(context.logic_to_game,
               c_event_logic_to_game_notification{get_localized_text(e_text::return_to_workbench),
                                                  text + (passengers.empty() ? " Press " : " If it is yours, press ") +
                                                      "the key again within 10 s to take it.",
                                                  notification_warning});
    return false;
}

void c_key_handler::return_to_workbench() const
{
    if (!may_edit_vehicles() || character.is_seated() || !target ||
        has_present_occupant(context.network, *target->body->vehicle) || !target->body->vehicle->is_editable)
        return;
    const c_vehicle_local_container_entry& entry = *context.scene.local_vehicles->find_entry(address.vehicle_id);
    if (is_near_its_workbench(context.scene, entry, workbench_reach) &&
        confirm_taking(entry, !is_near_its_workbench(context.scene, entry, dock_radius)))
        send<c_client_to_server_request_edit_vehicle>(address.vehicle_id);
}

// Returns whether the player may open the workbench, which takes the vehicle in its zone.
bool c_key_handler::confirm_editing(const c_scene_object_edit_grid& zone) const
{
    const auto is_confirmed = [&](const c_vehicle_local_container_entry* entry)
    {
        const c_scene_vehicle& vehicle = *entry->vehicle;
        return !vehicle.is_editable || vehicle.is_static != zone.is_static ||
               find_editing_obstacle(context.network, vehicle, zone) || confirm_taking(*entry, /*is_far_away*/ false);
    };
    return std::ranges::all_of(find_vehicles_at(context.network, context.scene, zone), is_confirmed);
}

void c_key_handler::use_seat() const
{
    if (const c_scene_vehicle_component_seat* const left = find_absent_players_seat(context.network, target, hovered);
        left && (character.is_seated() || is_free()))
        return send_record<c_client_to_server_request_attach_character_to_seat>(context.network.requests, record.id,
                                                                                left->get_address());
    if (character.is_seated())
        return send<c_client_to_server_request_detach_character_from_seat>(record.id);
    if (character.is_on_ladder())
        return send<c_client_to_server_request_detach_from_ladder>(record.id, mm_vec3{0, 10, 0});
    if (!can_walk())
        return;
    const c_interaction_state::entrance used = std::exchange(state.last_entrance, {});
    c_scene_vehicle_component_base* const component =
        used.component ? find_linked_component(context.scene, *used.component) : nullptr;
    if (used.tile_ladder)
        send_record<c_client_to_server_request_attach_to_ladder>(context.network.requests, record.id, no_component,
                                                                 static_cast<int32_t>(*used.tile_ladder));
    else if (!component || !can_board(character, *component))
        return;
    else if (component->as_ladder())
        send_record<c_client_to_server_request_attach_to_ladder>(context.network.requests, record.id, *used.component,
                                                                 -1);
    else
        send_record<c_client_to_server_request_attach_character_to_seat>(context.network.requests, record.id,
                                                                         *used.component);
}

void c_key_handler::toggle_view() const
{
    c_local_player& player = context.local_player;
    const c_difficulty_settings& rules = get_difficulty_settings();
    if (!character.third_person_view && !(character.is_seated() ? rules.third_person_vehicle : rules.third_person))
        explain_refusal(context, get_localized_text(e_text::third_person), "The rules of this world forbid it.");
    character.third_person_view = !character.third_person_view;
    enforce_view_settings(context);
    if (player.in_bed)
        player.view.is_cinematic_camera = character.third_person_view;
}

// ---- Pressing an interact key ----

void c_key_handler::press(c_interaction_state::key& key)
{
    key.is_down = true;
    key.began_at_id = hovered && (hovered->as_character() || hovered->as_creature()) ? state.hover_object_id : 0;
    if (!is_alive())
        return;
    if (target && target->as_dynamic() && target->as_dynamic()->begin_use(state.target_point))
        return press_button(key);
    if (character.action_state == e_character_action::carrying_object)
    {
        send<c_client_to_server_request_set_throwing>(true);
        state.throwing = true;
    }
    else if (!hovered && get_put_down_key() == e_put_down::tap)
    {
        put_down();
        state.carry_action_done = true;
    }
    else if (target && (exchange_items() || toggle_door()))
        return;
    else if (target && target->as_seat())
        move_occupant(*target->as_seat());
    else if (hovered)
        use_hovered_object();
}

void c_key_handler::press_button(c_interaction_state::key& key)
{
    if (vec3d_distance_squared(character.get_head_position(), target->get_world_position()) >
        c_interaction_state::button_reach_squared)
        return;
    key.held_button = address;
    key.held_button_point = state.target_point;
    const c_scene_vehicle_component_button* const button = target->as_button();
    if (!button || !button->is_keypad())
        return send<c_client_to_server_request_use_vehicle_button>(address, true, state.target_point, false,
                                                                   target->get_tooltip_name(state.target_point));
    state.keypad_button = address;
    post_event(context.logic_to_game,
               c_event_logic_to_game_show_keypad_input{{button->get_name(), button->labels[0], button->labels[1]},
                                                       {button->values[0], button->values[1]},
                                                       static_cast<int32_t>(button->get_button_type()),
                                                       address.vehicle_id,
                                                       static_cast<uint32_t>(address.body_index),
                                                       address.voxel});
}

// Returns whether an item changed hands.
bool c_key_handler::exchange_items()
{
    if (!is_interactive_at(*target, state.target_point) || !can_exchange_items(context.scene, inventory, *target) ||
        !start_cooldown())
        return false;
    if (target->as_inventory())
        use_locker(*target->as_inventory());
    else if (target->as_weapon())
        use_weapon(*target->as_weapon());
    else if (target->as_steam())
        use_fuel_store();
    else
        untie_rope(*target->as_rope_hook());
    return true;
}

void c_key_handler::use_locker(const c_scene_vehicle_component_inventory& locker) const
{
    const uint32_t slot = can_store_in(locker, held) ? held_slot : c_free_slot(inventory, locker.item_data).index;
    send<c_client_to_server_request_use_vehicle_inventory>(static_cast<int32_t>(slot), address, inventory.slots[slot]);
}

void c_key_handler::use_weapon(c_scene_vehicle_component_weapon& weapon) const
{
    c_item_data in_hand = held;
    const bool is_loading = weapon.load_ammo_item(in_hand, /*commit*/ false);
    const uint32_t slot = is_loading ? held_slot : c_character_inventory::large_slot;
    send_record<c_client_to_server_request_reload_ammo_belt>(
        context.network.requests, address, static_cast<int32_t>(slot), inventory.slots[slot], !is_loading);
}

void c_key_handler::use_fuel_store() const
{
    const c_item_data coal = {.item = c_item_data::inventory_equipment_coal};
    const bool is_loading = held.item == coal.item;
    const uint32_t slot = is_loading ? held_slot : c_free_slot(inventory, coal).index;
    send_record<c_client_to_server_request_load_coal>(context.network.requests, address, static_cast<int32_t>(slot),
                                                      inventory.slots[slot], !is_loading);
}

void c_key_handler::untie_rope(const c_scene_vehicle_component_rope_hook& hook) const
{
    const c_free_slot slot(inventory, get_rope_item(*context.scene.ropes->find_rope_to_untie(hook)));
    select_item_slot(context, record, slot.index);
    send_record<c_client_to_server_request_use_rope_hook>(
        context.network.requests, address, static_cast<int32_t>(slot.index), inventory.slots[slot.index], false);
}

// Returns whether the target is a manual door. The door moves at once, without waiting for the server.
bool c_key_handler::toggle_door() const
{
    const bool is_sliding = target->as_door_manual_sliding() != nullptr;
    c_scene_vehicle_component_door_manual_base* const door = find_manual_door(target, is_sliding);
    if (!door || !can_move_door(character, *target))
        return false;
    if (door->can_set_open(!door->is_open))
    {
        door->set_open(context.physics, !door->is_open);
        send_record<c_client_to_server_request_set_manual_door>(context.network.requests, address, door->is_open,
                                                                is_sliding);
    }
    return true;
}

// Lifts a survivor or a creature out of the seat, or puts the carried one into it.
void c_key_handler::move_occupant(const c_scene_vehicle_component_seat& seat)
{
    if (is_free() && seat.character && seat.character->char_type == e_char_type::npc)
        lift(seat.character->record->id);
    else if (is_free() && seat.creature && seat.creature->has_flag(creature_can_be_carried))
        lift(seat.creature->id);
    else if (is_carrying_someone(character) && !seat.has_occupant() && can_place_carried_in(character, seat))
    {
        c_scene_object& carried = *character.carried_object;
        send_record<c_client_to_server_request_attach_character_to_seat>(
            context.network.requests,
            carried.as_character() ? carried.as_character()->record->id : carried.as_creature()->id, address);
    }
}

void c_key_handler::use_hovered_object()
{
    const c_scene_object_character* const other = hovered->as_character();
    const c_scene_object_creature* const creature = hovered->as_creature();
    const bool can_be_lifted_from_seat = (other && other->char_type == e_char_type::npc && other->is_seated()) ||
                                         (creature && creature->has_flag(creature_can_be_carried) && creature->seat);
    if (hovered->as_movable())
        take_movable(*hovered->as_movable());
    else if (hovered->as_interactable())
        use_interactable(*hovered->as_interactable());
    else if (can_be_lifted_from_seat && (other ? can_carry_someone(character) : is_free()) && start_cooldown())
        lift(state.hover_object_id);
}

void c_key_handler::take_movable(const c_scene_object_movable& movable)
{
    const uint32_t id = state.hover_object_id;
    if (!drill_rod_can_grab_at(movable, state.hover_hit_position.z) || !is_free() || !start_cooldown())
        return;
    if (is_loot_type(movable.type))
        send<c_client_to_server_request_collect_loot>(id);
    if (!is_item_type(movable.type))
    {
        send<c_client_to_server_request_pickup_movable_object>(record.id, id, true, state.hover_hit_position);
        state.carry_action_done = true;
    }
    else if (const c_free_slot slot(inventory, context.scene.dynamics->find_object(id)->item); slot)
        send<c_client_to_server_request_collect_dynamic_item>(
            static_cast<int32_t>(slot.index), inventory.slots[slot.index], id, static_cast<int32_t>(held_slot), held);
}

void c_key_handler::use_interactable(const c_scene_object_interactable& interactable)
{
    const c_pseudo_data_tile* const tile = context.scene.tiles->find_tile_at(character.get_position());
    if (!interactable.is_enabled || !tile || !start_cooldown())
        return;
    const uint32_t type = interactable.interact_type;
    if (needs_purchase(*tile, interactable))
    {
        if (type == c_scene_object_interactable::purchase && is_local_player_authorized(context.network))
            post_event(context.logic_to_game, c_event_logic_to_game_show_island_purchase_screen{
                                                  static_cast<int32_t>(tile->purchase_cost),
                                                  context.scene.game_data->currency, tile->index.x, tile->index.y});
    }
    else if (type == c_scene_object_interactable::mechanical)
        send<c_client_to_server_request_use_interactable>(static_cast<int32_t>(interactable.object_index), true);
    else if (type == c_scene_object_interactable::workbench && interactable.target_object && may_edit_vehicles())
    {
        const c_scene_object_edit_grid* const zone = interactable.target_object->as_edit_grid();
        if (!zone || confirm_editing(*zone))
            send<c_client_to_server_request_use_workbench>(
                static_cast<int32_t>(interactable.target_object->object_index));
    }
    else if (type == c_scene_object_interactable::wardrobe && !is_carrying_someone(character))
        send<c_client_to_server_request_use_wardrobe>();
}

// ---- Releasing an interact key ----

void c_key_handler::release(bool is_right)
{
    constexpr int32_t longest_drop_ticks = 10; // holding the key for longer throws
    c_interaction_state::key& key = is_right ? state.right : state.left;
    key.is_down = false;
    if (is_alive())
    {
        act_on_release(is_right);
        release_button(key, is_right ? state.left : state.right);
        const bool was_throwing = std::exchange(state.throwing, false);
        const bool drops = was_throwing && !state.carry_action_done && state.throw_hold_ticks <= longest_drop_ticks;
        if (drops && character.carried_object)
            put_down();
        if (was_throwing)
            send<c_client_to_server_request_set_throwing>(false);
    }
    key.began_at_id = 0;
    state.carry_action_done = state.right.handle_grabbed = state.left.handle_grabbed = false;
}

void c_key_handler::act_on_release(bool is_right)
{
    const c_interaction_state::key& key = is_right ? state.right : state.left;
    if ((is_right ? character.handle_1 : character.handle_2) && !key.handle_grabbed)
        return send_record<c_client_to_server_request_attach_to_handle>(
            context.network.requests, no_component, /*attach*/ false, /*grip_flag*/ false, is_right);
    const bool is_tap = key.hold_ticks < c_interaction_state::long_press_ticks;
    const e_put_down put_down_key = get_put_down_key();
    if (hovered && is_carrying_someone(character) && !state.carry_action_done &&
        (put_down_key == e_put_down::tap || (put_down_key == e_put_down::hold && !is_tap)))
        return put_down();
    if (!is_tap || state.carry_action_done) // Whoever was put down at the press may be in front of the player now.
        return;

    // The crosshair may have left the person or animal since the press.
    c_scene_object* const began_at = context.scene.dynamics->find_live_object(key.began_at_id);
    c_scene_object* const tapped = began_at ? began_at : hovered;
    if (const c_scene_object_character* const other = tapped ? tapped->as_character() : nullptr)
    {
        if (can_be_led(*other) && can_walk() && start_cooldown())
            send<c_client_to_server_request_character_follow_character>(record.id, other->record->id);
    }
    else if (const c_scene_object_creature* const creature = tapped ? tapped->as_creature() : nullptr)
    {
        if (can_be_petted(*creature) && start_cooldown())
            send<c_client_to_server_request_pet_creature>(record.id, creature->id);
    }
    else if (target && character.action_state != e_character_action::carrying_object &&
             can_hold_handle(character, *target))
        send_record<c_client_to_server_request_attach_to_handle>(context.network.requests, address, /*attach*/ true,
                                                                 /*grip_flag*/ true, is_right);
}

// A button that both keys hold is released by the second. Panels and monitors take two touches.
void c_key_handler::release_button(c_interaction_state::key& key, const c_interaction_state::key& other_key) const
{
    const std::optional<c_component_address> released = std::exchange(key.held_button, std::nullopt);
    c_scene_vehicle_component_base* const button = released ? find_linked_component(context.scene, *released) : nullptr;
    if (button && (released != other_key.held_button || button->as_composite() || button->as_monitor()))
        send<c_client_to_server_request_use_vehicle_button>(*released, false, key.held_button_point, false,
                                                            button->get_tooltip_name(key.held_button_point));
}

// In a fall, empty hands open the parachute on the player's back.
void c_key_handler::use_item(bool is_press, bool is_primary) const
{
    constexpr float deep_fall_speed = 8; // m/s, after 3 m
    const bool is_falling = is_press && is_primary && is_free() && can_open_parachute(character, deep_fall_speed);
    const bool needs_parachute = is_falling && can_open_parachute(character);
    const uint32_t slot =
        needs_parachute && held.item == c_item_data::inventory_none ? c_character_inventory::outfit_slot : held_slot;
    use_equipment(context, character, slot, is_press, is_primary, context.local_player.get_view_direction());
    const mm_string& parachute = get_item_definition(c_item_data::inventory_outfit_parachute).name;
    if (needs_parachute && slot != c_character_inventory::outfit_slot)
        explain_refusal(context, parachute, "Select it or an empty slot to open it.");
    else if (is_falling && !needs_parachute &&
             (held.item == c_item_data::inventory_none || held.item == c_item_data::inventory_outfit_parachute))
        explain_refusal(context, parachute, "It opens once you fall faster. Press the key again.");
}

void c_key_handler::handle(int32_t action, int32_t key_state)
{
    constexpr int32_t key_released = 0, key_pressed = 1;
    constexpr uint32_t slot_count = c_character_inventory::slot_count;
    const bool is_press = key_state == key_pressed;
    const bool is_play_press = is_press && !context.logic.is_photo_mode;
    switch (action)
    {
    case action_interact_left:
    case action_interact_right:
        if (is_play_press)
            press(action == action_interact_right ? state.right : state.left);
        else if (key_state == key_released)
            release(action == action_interact_right);
        break;
    case action_equipment_use:
    case action_equipment_secondary:
        if (is_press || key_state == key_released)
            use_item(is_press, action == action_equipment_use);
        break;
    case action_equipment_drop:
        if (held.item != c_item_data::inventory_none && start_cooldown())
            drop_item(context, record, held_slot);
        break;
    case action_equipment_cycle_next:
        return select_item_slot(context, record, (inventory.active_item_index + 1) % slot_count);
    case action_equipment_cycle_prev:
        return select_item_slot(context, record, (inventory.active_item_index + slot_count - 1) % slot_count);
    case action_use_seat:
        if (is_play_press && is_alive())
            use_seat();
        break;
    case action_return_to_workbench:
        if (is_play_press && !is_workbench_key_taken(held))
            return_to_workbench();
        break;
    case action_camera_mode:
        if (is_play_press)
            toggle_view();
        break;
    case action_map:
        if (is_play_press && !context.local_player.in_bed)
            post_event(context.logic_to_game, c_event_logic_to_game_toggle_map{});
        break;
    default:
        break;
    }
}

} // namespace

void on_key_action(const c_character_context& context, int32_t action, int32_t key_state)
{
    if (c_scene_object_character* const character = context.scene.get_local_character())
        c_key_handler(context, *character).handle(action, key_state);
}
