#include "game/interaction/prompt_composer.h"

#include "characters/character.h"
#include "game/characters/equipment.h"
#include "game/characters/local_player.h"
#include "game/game_logic.h"
#include "game/interaction/interaction.h"
#include "game/interaction/interaction_rules.h"
#include "game/interaction/interaction_state.h"
#include "platform/application_data.h"
#include "platform/input/input_action.h"
#include "platform/text/text_ids.h"
#include "render/base/ui/bitmap_font.h"
#include "serialisation/characters/item_definition.h"
#include "serialisation/game_settings.h"
#include "vehicle/framework/component_base.h"
#include "wildlife/creatures/creature.h"
#include "world_objects/movables/movable_type.h"
#include "world_objects/pseudo_objects/pseudo_object.h"

static constexpr uint32_t full_tooltip_detail = 3;

static mm_string get_key_label(e_input_action action)
{
    return "[" + get_input_action_table().actions[action].get_prompt_text() + "]";
}

// Returns the labels of both hands. For a gamepad that has a button for only one of them, returns that one's.
static mm_string get_hands_label()
{
    constexpr e_input_action right = action_interact_right, left = action_interact_left;
    const auto& actions = get_input_action_table().actions;
    if (g_is_gamepad_used && actions[right].has_pad_binding() != actions[left].has_pad_binding())
        return get_key_label(actions[right].has_pad_binding() ? right : left);
    return get_key_label(right) + get_key_label(left);
}

c_prompt_composer::c_prompt_composer(const c_character_context& character_context,
                                     const c_scene_object_character& player, interactable_tooltip_data& result)
    : context(character_context),
      state(*context.logic.interaction),
      character(player),
      inventory(player.record->inventory),
      held(inventory.get_active_item()),
      tooltip(result),
      text(result.text),
      detail(context.local_player.labels_detailed_held ? full_tooltip_detail
                                                       : context.application_data.settings.tooltip_detail),
      shows_hints(context.application_data.settings.show_keybind_hints),
      right_key(get_key_label(action_interact_right) + " "),
      left_key(get_key_label(action_interact_left) + " "),
      both_keys(get_hands_label() + " "),
      seat_key(get_key_label(action_use_seat) + " "),
      workbench_key(get_key_label(action_return_to_workbench) + " "),
      equipment_key(get_key_label(action_equipment_use) + " "),
      drop_key(get_key_label(action_equipment_drop) + " ")
{
}

void c_prompt_composer::compose()
{
    if (detail == 0)
        return;
    const bool can_act =
        character.action_state == e_character_action::free || character.is_seated() || is_carrying_someone(character);
    c_scene_vehicle_component_base* const component = state.find_target_component(context.scene);
    c_scene_object* const object = state.find_hover_object(context.scene);
    const bool has_object = character.action_state == e_character_action::carrying_object;
    c_scene_vehicle_component_dynamic_base* const part = component ? component->as_dynamic() : nullptr;
    if (component && (can_act || (has_object && part && part->begin_use(state.target_point))))
        describe_component(*component);
    else if (can_act && object)
        describe_object(*object);
    else if (has_object)
        explain_full_hands(component, object);
    if (character.carried_object && shows_hints)
        offer_release(get_put_down(context.scene, character, component, state.target_point, object));
    if (shows_hints)
        offer_parachute();
}

mm_string c_prompt_composer::get_name(const c_item_data& item)
{
    return item.get_display_name(get_item_display_name(item.item));
}

mm_string c_prompt_composer::get_name(const c_scene_object_creature& creature)
{
    const mm_string own_name = escape_style_tags(creature.owner.network_name);
    return own_name.empty() ? get_creature_type_name(creature.definition.type) : own_name;
}

mm_string c_prompt_composer::get_name(const c_pseudo_object& movable)
{
    if (!movable.network_name.empty())
        return escape_style_tags(movable.network_name);
    switch (movable.type)
    {
    case e_dynamic_object_type::flare:
    case e_dynamic_object_type::small_flare:
    case e_dynamic_object_type::big_flare:
        return get_item_display_name(c_item_data::inventory_equipment_flare);
    case e_dynamic_object_type::glow_stick:
        return get_item_display_name(c_item_data::inventory_equipment_glowstick);
    case e_dynamic_object_type::chaff:
        return "Chaff";
    case e_dynamic_object_type::cartridge:
        return movable.weapon_cartridge_spent ? "Cartridge Case" : "Cartridge";
    case e_dynamic_object_type::volcanic_rock:
        return "Volcanic Rock";
    case e_dynamic_object_type::drill_rod:
        if (movable.drill_segments > 1) // players see that their weld holds
            return get_dynamic_object_type_name(movable.type) +
                   mm_string::from_float(static_cast<float>(movable.drill_segments) *
                                             movable_type_size(e_movable_type::drill_rod).z,
                                         ", %.0f m");
        return get_dynamic_object_type_name(movable.type);
    default:
        return get_dynamic_object_type_name(movable.type);
    }
}

void c_prompt_composer::refuse(const mm_string& reason)
{
    text += reason;
    tooltip.can_interact = false;
}

void c_prompt_composer::append_line(const mm_string& line)
{
    if (!text.empty() && !line.empty())
        text += '\n';
    text += line;
}

mm_string c_prompt_composer::get_editing_refusal() const
{
    if (!get_game_mode_settings().vehicle_spawning)
        return word(e_text::vehicle_editing_disabled);
    return is_local_player_authorized(context.network) ? mm_string() : word(e_text::workbench_needs_authorization);
}

// There is only one slot for large items, and one for outfits, whatever else is free. The key drops the selected item.
mm_string c_prompt_composer::name_item_to_put_down(const c_item_data& item) const
{
    const e_item_category category = get_item_definition(item.item).category;
    const c_item_data& large = inventory.slots[c_character_inventory::large_slot];
    const c_item_data& outfit = inventory.slots[c_character_inventory::outfit_slot];
    if (category == e_item_category::large && large.item != c_item_data::inventory_none)
        return &held == &large || !shows_hints ? hint(drop_key) + "Drop the " + get_name(large) + " first"
                                               : "Select the " + get_name(large) + " to drop it first";
    if (category == e_item_category::outfit && outfit.item != c_item_data::inventory_none)
        return &held == &outfit || !shows_hints ? hint(drop_key) + "Take off the " + get_name(outfit) + " first"
                                                : "Select the " + get_name(outfit) + " to take it off first";
    return {};
}

// Describes an item in a locker or on the ground.
void c_prompt_composer::offer_item(const c_item_data& item)
{
    const c_free_slot slot(inventory, item);
    if (slot)
        text = hint(both_keys) + word(slot.is_restock ? e_text::restock : e_text::equip) + " " + get_name(item);
    else
        refuse(item.item == c_item_data::inventory_none ? get_name(item) : "[Inventory Full] " + get_name(item));
    append_line(get_item_status_text(item));
    if (!slot)
        append_line(name_item_to_put_down(item));
}

// Empty hands open the parachute, too.
void c_prompt_composer::offer_parachute()
{
    constexpr uint32_t slot_count = c_character_inventory::slot_count;
    if (character.action_state != e_character_action::free || !can_open_parachute(character))
        return;
    const auto opens_parachute = [&](uint32_t slot)
    {
        const c_item_data::e_item item = inventory.slots[slot % slot_count].item;
        return item == c_item_data::inventory_none || item == c_item_data::inventory_outfit_parachute;
    };
    const uint32_t selected = inventory.get_active_slot_index();
    if (opens_parachute(selected))
        return append_line(equipment_key + "Open the parachute");
    uint32_t steps = 1; // to the nearest such slot, which is at most half the slots away
    while (!opens_parachute(selected + steps) && !opens_parachute(selected + slot_count - steps))
        ++steps;
    append_line(
        get_key_label(opens_parachute(selected + steps) ? action_equipment_cycle_next : action_equipment_cycle_prev) +
        " Put the " + get_name(held) + " away to open the parachute");
}

void compose_interaction_prompt(const c_character_context& context, const c_scene_object_character& character,
                                interactable_tooltip_data& tooltip)
{
    c_prompt_composer(context, character, tooltip).compose();
}
