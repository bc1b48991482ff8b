// The prompts for characters, creatures, loose objects and the objects of tiles.
#include "characters/character.h"
#include "characters/character_actions.h"
#include "game/characters/attachments.h"
#include "game/characters/following.h"
#include "game/characters/local_player.h"
#include "game/characters/survival.h"
#include "game/interaction/interaction_rules.h"
#include "game/interaction/interaction_state.h"
#include "game/interaction/prompt_composer.h"
#include "platform/text/text_ids.h"
#include "render/base/ui/bitmap_font.h"
#include "scene/objects/area_objects.h"
#include "scene/scene.h"
#include "serialisation/characters/character_visual_data.h"
#include "serialisation/characters/item_definition.h"
#include "serialisation/game_settings.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_queries.h"
#include "vehicle/components/crew/seat.h"
#include "wildlife/creatures/creature.h"
#include "world_objects/movables/scene_object_movable.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

void c_prompt_composer::describe_object(c_scene_object& object)
{
    if (object.as_character())
        describe_character(*object.as_character());
    else if (object.as_interactable())
        describe_interactable(*object.as_interactable());
    else if (object.as_ladder())
        text = (character.is_seated() ? mm_string() : seat_key) + word(e_text::ladder);
    else if (object.as_movable())
        describe_movable(*object.as_movable());
    else if (object.as_creature())
        describe_creature(*object.as_creature());
}

void c_prompt_composer::append_health(const c_pseudo_object& patient)
{
    if (patient.pseudo_health > 0)
        return;
    if (patient.pseudo_incapacitated_ticks < 1)
        return text.append(word(e_text::deceased) + "\n");
    const c_scene_object_character* const body = patient.get_character();
    const int32_t seconds =
        patient.pseudo_incapacitated_ticks * (body ? get_revival_tick_interval(context.scene, *body) : 1) / 60;
    mm_string line = word(e_text::incapacitated) + ": ";
    if (seconds >= 60)
        line += mm_string::from_int(seconds / 60, "%dm ");
    line += mm_string::from_int(seconds % 60, "%ds\n");
    text += patient.pseudo_damaged ? "<3>" + line + "<1>" : line;
}

// Says what revives an incapacitated character or creature, and how a player gets more time for it.
mm_string c_prompt_composer::describe_revival(const c_pseudo_object& patient) const
{
    const auto revives = [](const c_item_data& item)
    { return item.item == c_item_data::inventory_equipment_defibrillator && item.uses > 0; };
    if (const mm_string to_select = describe_item_to_select(revives, "use"); !to_select.empty())
        return to_select;
    const c_scene_object_character* const body = patient.get_character();
    const bool is_short_of_time = body && body->is_player() && !body->is_seated();
    return hint("Needs a " + get_item_display_name(c_item_data::inventory_equipment_defibrillator) +
                (is_short_of_time ? "\nStay close to gain time" : ""));
}

bool c_prompt_composer::append_care(const c_pseudo_object& patient)
{
    const bool is_alive = patient.pseudo_health > 0;
    const bool is_revivable = !is_alive && patient.pseudo_incapacitated_ticks > 0;
    const bool holds_defibrillator = held.item == c_item_data::inventory_equipment_defibrillator;
    const bool can_revive = holds_defibrillator && is_revivable;
    const bool can_heal = held.item == c_item_data::inventory_equipment_first_aid && is_alive &&
                          patient.pseudo_health < patient.pseudo_max_health;
    const bool can_care = held.uses > 0 && !held.is_surpressed && (can_revive || can_heal);
    if (!can_care && (!is_revivable || holds_defibrillator))
        return false;
    if (shows_hints && !text.empty() && !text.view().ends_with('\n') && !text.view().ends_with("<1>"))
        text += '\n';
    if (!can_care)
    {
        text += describe_revival(patient);
        return false;
    }
    text += hint(equipment_key + word(can_revive ? e_text::revive : e_text::apply_first_aid));
    return true;
}

// Names the seat or ladder in front of which the character or creature stands.
void c_prompt_composer::offer_covered_entrance()
{
    const c_interaction_state::entrance& covered = state.covered_entrance;
    c_scene_vehicle_component_base* const component =
        covered.component ? find_linked_component(context.scene, *covered.component) : nullptr;
    if (shows_hints && (component || covered.tile_ladder))
        text += seat_key + (component ? component->get_tooltip_name({}) : word(e_text::ladder)) + "\n";
}

void c_prompt_composer::describe_character(const c_scene_object_character& other)
{
    const c_pseudo_object& record = *other.record;
    const mm_string name = escape_style_tags(record.network_name);
    const auto outfit = static_cast<e_character_type>(record.char_outfit);
    const bool is_bystander = other.char_type == e_char_type::inactive_npc;
    const bool can_lift = can_be_carried(record);

    append_health(record);
    const c_scene_vehicle_component_seat* const left =
        shows_hints ? find_absent_players_seat(context.network, nullptr, record.get_character()) : nullptr;
    if (!left)
        offer_covered_entrance();
    if (is_bystander)
        text += !name.empty() ? name
                              : word(outfit == e_character_type::military ? e_text::military
                                     : outfit == e_character_type::police ? e_text::police
                                                                          : e_text::civilian);
    else if (!shows_hints)
        text += name + "\n";

    if (left)
        text += seat_key + left->get_tooltip_name({}) + "\n";
    if (shows_hints && (!character.seat || can_carry_someone(character)))
    {
        const mm_string pick_up =
            both_keys + (name.empty() ? word(e_text::pick_up_character) : word(e_text::pick_up) + " " + name);
        const bool is_free = other.is_following() || other.action_state == e_character_action::free;
        if (other.is_seated() && can_lift && !character.carried_object)
            text += pick_up;
        else if (is_free ||
                 (other.action_state == e_character_action::carried && can_take_from(context.network, other.carrier)))
        {
            const bool is_led_by_player = find_chain_head(other) == &character;
            if (can_be_led(other) && !character.seat)
                text += both_keys + word(is_led_by_player ? e_text::stop_following : e_text::follow) + "\n";
            if (can_lift && !character.carried_object)
                text += word(e_text::hold) + " " + pick_up + "\n";
        }
    }
    tooltip.can_interact = append_care(record) || can_lift;
}

void c_prompt_composer::describe_interactable(const c_scene_object_interactable& interactable)
{
    const uint32_t type = interactable.interact_type;
    const c_pseudo_data_tile* const tile = context.scene.tiles->find_tile_at(character.get_position());
    if (tile && needs_purchase(*tile, interactable)) // which also disables it if it belongs to a purchase point
    {
        if (type != c_scene_object_interactable::purchase)
            return refuse(interactable.label + "\n" + word(e_text::purchase_property_to_use) +
                          "\nIt is sold at its sign");
        const mm_string offer =
            word(e_text::purchase_property_for) + mm_string::from_int(static_cast<int32_t>(tile->purchase_cost), "%u");
        if (!is_local_player_authorized(context.network))
            return refuse(offer +
                          "\nThis needs the right to use workbenches.\nTo see how you get it, type ?help in the chat");
        text = hint(both_keys) + offer;
        return;
    }
    if (!interactable.is_enabled)
        return;

    text = interactable.label;
    const bool is_workbench = type == c_scene_object_interactable::workbench;
    if ((is_workbench || type == c_scene_object_interactable::wardrobe) && is_carrying_someone(character))
        refuse("\n" + word(e_text::not_when_carrying_someone));
    else if (is_workbench && interactable.target_object && interactable.target_object->as_edit_grid())
        describe_edit_zone(*interactable.target_object->as_edit_grid());
    if (tooltip.can_interact)
        text = hint(both_keys) + text;
}

// Returns how far away the place is and on which side of the player's view, such as "5 m to your right".
mm_string c_prompt_composer::describe_way_to(const mm_vec3d& place) const
{
    const mm_vec3d way = place - character.get_position();
    const mm_vec3 view = context.local_player.get_view_direction();
    const double ahead = way.x * view.x + way.z * view.z, right = way.x * view.z - way.z * view.x;
    const char* const side = -way.y > std::hypot(way.x, way.z)    ? " m below you"
                             : std::abs(ahead) >= std::abs(right) ? (ahead > 0 ? " m ahead" : " m behind you")
                             : right > 0                          ? " m to your right"
                                                                  : " m to your left";
    return mm_string::from_float(static_cast<float>(vec3d_length(way)), "%.0f") + side;
}

void c_prompt_composer::describe_edit_zone(const c_scene_object_edit_grid& zone)
{
    uint32_t editable_count = 0;
    const char* obstacle = nullptr;
    bool is_blocked = false;
    const c_vehicle_local_container_entry* nearest = nullptr; // editable vehicle; those that can be returned come first
    std::pair nearest_rank = {/*cannot_return*/ true, DBL_MAX};
    for (const c_vehicle_local_container_entry* const entry : find_vehicles_at(context.network, context.scene, zone))
    {
        is_blocked |= zone.is_static && !entry->vehicle->is_static;
        if (!entry->vehicle->is_editable || (!zone.is_static && entry->vehicle->is_static))
            continue;
        if (++editable_count == 1)
            obstacle = find_editing_obstacle(context.network, *entry->vehicle, zone);
        const std::pair rank = {!can_be_returned(*entry),
                                vec3d_distance(entry->vehicle->transform.columns[3].xyz, character.get_position())};
        if (!nearest || rank < nearest_rank)
        {
            nearest = entry;
            nearest_rank = rank;
        }
    }

    const auto refuse_zone = [&](e_text reason)
    { refuse("\n" + word(e_text::not_available) + "\n(" + word(reason) + ")"); };
    if (const mm_string refusal = get_editing_refusal(); !refusal.empty())
        refuse("\n" + refusal);
    else if (is_blocked)
        refuse_zone(e_text::remove_vehicle_from_zone);
    else if (editable_count == 0 || (editable_count == 1 && obstacle)) // The editor opens without such a vehicle.
        text += "\n" + word(zone.is_static ? e_text::create_structure : e_text::create_vehicle) +
                (obstacle ? mm_string("\n") + obstacle : "");
    else if (editable_count == 1)
        text += "\n" + word(zone.is_static ? e_text::edit_structure_in_zone : e_text::edit_vehicle_in_zone);
    else if (zone.is_static)
        refuse_zone(e_text::too_many_structures_in_zone);
    else
    {
        refuse_zone(e_text::too_many_vehicles_in_zone);
        mm_string advice;
        if (!nearest_rank.first)
        {
            const bool is_key_taken = is_workbench_key_taken(held);
            advice = hint((is_key_taken ? ", or put away the " + get_name(held) + ",\n" : mm_string(", or ")) +
                          "go there and look at it:\n" + workbench_key + word(e_text::return_to_workbench));
        }
        else if (nearest->vehicle->can_be_returned() && nearest->map_mode == e_vehicle_map_mode::shown &&
                 !is_near_its_workbench(context.scene, *nearest, workbench_reach))
            advice = ", or use the map to\ntake it to its workbench"; // on another island; it may have no controls
        append_line("One is " + describe_way_to(nearest->vehicle->transform.columns[3].xyz) + ".\nMove it away" +
                    advice);
    }
}

void c_prompt_composer::describe_movable(const c_scene_object_movable& movable)
{
    if (!can_take_from(context.network, movable.carrier))
        return;
    const c_pseudo_object& record = *context.scene.dynamics->find_object(state.hover_object_id);
    if (!drill_rod_can_grab_at(movable, state.hover_hit_position.z))
        return refuse(get_name(record));
    const bool is_christmas = get_seasonal_flags() & seasonal_flag_christmas;
    if (is_loot_type(movable.type))
        text = hint(both_keys) + word(is_christmas ? e_text::collect_present : e_text::collect_loot);
    else if (is_item_type(movable.type))
        offer_item(record.item);
    else
        text = hint(both_keys) + word(e_text::pick_up) + " " + get_name(record);
}

void c_prompt_composer::describe_creature(const c_scene_object_creature& creature)
{
    append_health(creature.owner);
    offer_covered_entrance();
    if (shows_hints && !character.seat)
    {
        const bool can_pet = can_be_petted(creature);
        const bool can_lift = !character.carried_object && creature.has_flag(creature_can_be_carried) &&
                              can_take_from(context.network, creature.carrier);
        if (can_pet)
            text += both_keys + word(e_text::pet) + "\n";
        if (can_lift)
            text += word(e_text::hold) + " " + both_keys + word(e_text::pick_up) + "\n";
        text += can_pet || can_lift ? get_name(creature) : escape_style_tags(creature.owner.network_name);
    }
    append_care(creature.owner);
}

// Names what the player could use if they put down the object in their hands.
void c_prompt_composer::explain_full_hands(c_scene_vehicle_component_base* component, c_scene_object* object)
{
    const c_scene_vehicle_component_seat* const seat = component ? component->as_seat() : nullptr;
    const c_scene_object_interactable* const interactable = object ? object->as_interactable() : nullptr;
    const c_pseudo_object* const person = object && object->as_character() ? object->as_character()->record : nullptr;
    if (seat && seat->has_occupant())
        return refuse(seat->get_tooltip_name(state.target_point) + " " + word(e_text::occupied));
    if (component && is_interactive_at(*component, state.target_point) && !is_fixed_connector(*component))
        text = component->get_tooltip_name(state.target_point);
    else if (object && object->as_ladder())
        text = word(e_text::ladder);
    else if (interactable && interactable->is_enabled)
        text = interactable->label;
    else if (person && (can_be_carried(*person) || can_be_led(*object->as_character())))
        text = person->network_name.empty() ? word(e_text::character) : escape_style_tags(person->network_name);
    else
        return;
    text += needs_free_hands;
}

// Names the keys that put down what the player carries.
void c_prompt_composer::offer_release(e_put_down way)
{
    const c_pseudo_object* const record =
        context.scene.dynamics->find_object(character.record->attach_state.carrying_object.scene_object_id);
    if (!record || way == e_put_down::no)
        return;
    c_scene_object& carried = *character.carried_object;
    tooltip.can_interact = true;
    if (!text.empty() && !text.view().ends_with('\n'))
        text += '\n';
    text += (way == e_put_down::hold ? word(e_text::hold) + " " : "") + both_keys + word(e_text::release) + " ";
    if (carried.as_creature())
        text += get_name(*carried.as_creature());
    else if (carried.as_movable())
        text += get_name(*record) + "\n" + word(e_text::hold) + " " + both_keys + "Throw";
    else
        text += record->network_name.empty() ? word(e_text::character) : escape_style_tags(record->network_name);
}
