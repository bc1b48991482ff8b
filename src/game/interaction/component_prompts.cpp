// The prompts for vehicle components.
#include "characters/character.h"
#include "characters/character_actions.h"
#include "game/characters/equipment.h"
#include "game/interaction/interaction_rules.h"
#include "game/interaction/interaction_state.h"
#include "game/interaction/prompt_composer.h"
#include "network/network_api.h"
#include "physics/physics_scene.h"
#include "platform/text/text_ids.h"
#include "render/base/ui/bitmap_font.h"
#include "scene/scene.h"
#include "serialisation/characters/item_definition.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/components/crew/button.h"
#include "vehicle/components/crew/inventory.h"
#include "vehicle/components/crew/monitor.h"
#include "vehicle/components/crew/seat.h"
#include "vehicle/components/machinery/plants/steam.h"
#include "vehicle/components/machinery/water.h"
#include "vehicle/components/machinery/weapons/weapon.h"
#include "vehicle/components/propulsion/component_support.h"
#include "vehicle/components/propulsion/couplings/handle.h"
#include "vehicle/components/propulsion/rope_hook/rope_hook.h"
#include "wildlife/creatures/creature.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"
#include "world_objects/ropes/ropes.h"

// Returns whether the part opens and closes, and only its inputs can make it. Others of its kind have a handle.
static bool opens_by_signal(c_scene_vehicle_component_dynamic_base& part)
{
    return part.as_door() || part.as_multibody() ||
           (part.as_water() && part.as_water()->get_kind() == e_water_kind::valve);
}

// Names the buttons that control the part or, without any, the seats, also by way of logic blocks and microcontrollers.
static mm_string describe_controls(c_scene_vehicle_component_dynamic_base& part)
{
    constexpr size_t max_inputs = 256; // of large circuits, only the nearest part is searched
    std::vector<const c_vehicle_slot_base*> inputs;
    const auto add_inputs = [&](c_scene_vehicle_component_dynamic_base& component)
    {
        for (uint32_t i = 0; i < component.get_logic_slot_count(); ++i)
            if (component.get_logic_slot(i)->node && component.get_logic_slot(i)->mode == e_logic_node_mode::input)
                inputs.push_back(component.get_logic_slot(i));
    };
    const bool is_moved_half = part.other_half && !part.get_secondary_component();
    add_inputs(is_moved_half ? *part.other_half : part);
    if (inputs.empty())
        return {};
    std::vector<c_scene_vehicle_component_base*> sources;
    for (size_t i = 0; i < min(inputs.size(), max_inputs); ++i)
        for (const c_vehicle_logic_node_link& link : part.body->vehicle->logic_node_links)
        {
            if (link.slot_1 != inputs[i])
                continue;
            c_scene_vehicle_component_base* const source =
                part.body->vehicle->find_component_at_voxel(link.voxel_pos_0);
            if (!source || std::ranges::find(sources, source) != sources.end())
                continue;
            sources.push_back(source);
            if (source->as_logic_gate() || source->as_microprocessor())
                add_inputs(*source->as_dynamic());
        }
    if (sources.empty())
        return "Nothing is linked to its inputs";
    const auto name_all = [&](auto is_named)
    {
        constexpr size_t max_names = 3;
        std::vector<mm_string> names;
        for (c_scene_vehicle_component_base* const source : sources)
            if (is_named(*source) && std::ranges::find(names, source->get_name()) == names.end())
                names.push_back(source->get_name());
        mm_string text;
        for (size_t i = 0; i < min(names.size(), max_names); ++i)
            text += (i == 0 ? "Controlled by: " : ", ") + names[i];
        return names.size() > max_names ? text + " and others" : text;
    };
    const mm_string buttons = name_all([](auto& source) { return source.as_button() != nullptr; });
    const mm_string seats = name_all([](auto& source) { return source.as_seat() != nullptr; });
    return !buttons.empty() ? buttons : !seats.empty() ? seats : "Works by itself";
}

static bool has_ladder(const c_scene_vehicle& vehicle)
{
    bool is_found = false;
    vehicle.for_each_dynamic_component([&](c_scene_vehicle_component_dynamic_base& component)
                                       { is_found |= component.as_ladder() != nullptr; });
    return is_found;
}

// Returns whether a swimmer gets over the side at that point without a ladder.
static bool is_low_side(const c_character_context& context, const c_scene_object_character& swimmer,
                        const mm_vec3d& point)
{
    constexpr float deck_margin = 0.25f;
    mm_vec3 offset = vec3_init_from_vec3d(point - swimmer.get_position());
    offset.y = 0;
    mm_raycast_hit edge;
    return find_low_edge(context.physics, swimmer, offset + vec3_normalized(offset) * deck_margin, max_haul_height,
                         edge);
}

void c_prompt_composer::describe_component(c_scene_vehicle_component_base& component)
{
    c_scene_vehicle_component_dynamic_base* const dynamic = component.as_dynamic();
    if (!dynamic)
    {
        if (!character.is_seated())
            describe_vehicle(state.target_component->vehicle_id);
        if (character.is_swimming() && !has_ladder(*component.body->vehicle) &&
            !is_low_side(context, character, state.target_world_position))
            append_line(hint("Too high here to climb aboard without a Ladder"));
        const bool holds_torch = held.item == c_item_data::inventory_equipment_welding_torch ||
                                 held.item == c_item_data::inventory_equipment_underwater_welding_torch;
        if (holds_torch && component.damage != 0) // A repair takes up to half a minute.
            append_line(mm_string::from_int(
                static_cast<int32_t>(component.damage * 100 / c_scene_vehicle_component_base::max_damage),
                "Damaged: %d%%"));
    }
    else if (!dynamic->accepts_use_at(state.target_point))
    {
        tooltip.can_interact = false;
        append_tail(*dynamic);
        if (const mm_string controls = opens_by_signal(*dynamic) ? hint(describe_controls(*dynamic)) : mm_string();
            !controls.empty())
            append_line("<0>" + controls); // not in the color of the faults above
        if (const mm_string place = describe_place_for_held_line(); !place.empty())
            append_line("<0>" + place);
    }
    else if (component.as_handle())
        describe_handle(*dynamic);
    else if (component.as_seat())
    {
        describe_seat(*component.as_seat());
        if (const c_pseudo_object* const occupant = state.find_patient(context.scene))
            tooltip.can_interact |= append_care(*occupant);
    }
    else if (component.as_inventory())
        describe_locker(*component.as_inventory());
    else if (component.as_ladder())
    {
        text = character.is_seated() ? mm_string() : hint(seat_key);
        append_tail(*dynamic);
    }
    else if (component.as_weapon())
        describe_weapon(*component.as_weapon());
    else if (component.as_steam())
        describe_fuel_store(*component.as_steam());
    else if (component.as_rope_hook())
        describe_rope_hook(*component.as_rope_hook());
    else if (component.as_water() || component.as_torque())
        text = hint(both_keys + word(e_text::use) + "\n") + dynamic->get_tooltip_text(state.target_point, detail);
    else
        describe_control(*dynamic);
    if (dynamic && !text.empty())
        propulsion::append_damage_fault(text, *dynamic);
}

bool c_prompt_composer::can_be_returned(const c_vehicle_local_container_entry& entry) const
{
    return entry.map_mode == e_vehicle_map_mode::shown && !entry.vehicle->is_static && entry.vehicle->is_editable &&
           is_near_its_workbench(context.scene, entry, workbench_reach) && get_editing_refusal().empty();
}

// A plain block shows what a script has set, or offers those who may edit to take the vehicle back into its workbench.
// The text of a vehicle that the server has switched off asks for that, so it comes with the offer.
void c_prompt_composer::describe_vehicle(uint32_t vehicle_id)
{
    const c_vehicle_local_container_entry& entry = *context.scene.local_vehicles->find_entry(vehicle_id);
    text = entry.custom_tooltip;
    const std::string_view advice = c_pseudo_data_tile::fuel_station_record::advice;
    const size_t start = text.view().find(advice);
    const mm_string place = held.item == c_item_data::inventory_equipment_hose && start != std::string_view::npos
                                ? describe_place_for_held_line()
                                : mm_string();
    if (!place.empty())
    {
        const std::string_view rest = text.view().substr(start + advice.size());
        text = mm_string(text.view().substr(0, start)) + "\n" + place +
               mm_string(rest.substr(min(rest.find('\n'), rest.size())));
    }
    if ((!text.empty() && !entry.vehicle->is_switched_off) || !can_be_returned(entry))
        return;
    const auto refuse_vehicle = [&](e_text reason)
    {
        if (!is_near_its_workbench(context.scene, entry, dock_radius)) // there, nobody on deck has editing in mind
            return;
        append_line(get_localized_text_arg(reason, word(e_text::vehicle)));
        tooltip.can_interact = false;
    };
    if (has_present_occupant(context.network, *entry.vehicle))
        refuse_vehicle(e_text::cannot_edit_with_passengers);
    else if (is_carrying_someone(character))
        refuse_vehicle(e_text::cannot_edit_when_carrying_someone);
    else if (!is_workbench_key_taken(held))
        append_line(hint(workbench_key) + word(e_text::return_to_workbench));
}

void c_prompt_composer::append_tail(const c_scene_vehicle_component_dynamic_base& component)
{
    if (component.is_usable())
        append_line(component.get_tooltip_text(state.target_point, detail));
    else
        text += component.get_tooltip_name(state.target_point);
}

// Returns why the seat can't be taken yet from a player whose connection is breaking down.
mm_string c_prompt_composer::describe_stalled_occupant(const c_scene_vehicle_component_seat& seat) const
{
    const mm_network_peer_info* const player =
        seat.character && seat.character->char_type == e_char_type::player
            ? context.network.find_player(seat.character->record->char_network_peer_id)
            : nullptr;
    return player && player->is_stalled()
               ? "\n" + escape_style_tags(player->name) + "'s connection is lost. Their seat is free soon."
               : mm_string();
}

void c_prompt_composer::describe_seat(const c_scene_vehicle_component_seat& seat)
{
    const mm_string name = seat.get_tooltip_name(state.target_point);
    const mm_string keys = shows_hints ? both_keys : mm_string(" ");
    if (character.is_on_ladder())
        return refuse("");
    const bool is_absent_players =
        find_absent_players_seat(context.network, state.find_target_component(context.scene), nullptr);
    if (character.seat == &seat || (is_absent_players && !character.carried_object))
        text = hint(seat_key);
    else if (is_carrying_someone(character))
    {
        if (seat.has_occupant())
            return refuse(name + " " + word(e_text::occupied));
        if (!can_place_carried_in(character, seat))
            return refuse(name + needs_free_hands);
        const bool is_animal = character.action_state == e_character_action::carrying_creature;
        text = hint(keys + word(is_animal ? e_text::place_animal_in : e_text::place_character_in) + " ");
    }
    else if (character.seat)
        return refuse(name + describe_stalled_occupant(seat));
    else if (seat.character && seat.character->char_type == e_char_type::npc)
    {
        text = keys + word(e_text::pick_up_character);
        return;
    }
    else if (seat.creature && seat.creature->has_flag(creature_can_be_carried))
    {
        text = keys + word(e_text::pick_up) + " " + get_name(*seat.creature);
        return;
    }
    else if (seat.has_occupant())
        return refuse(name + " " + word(e_text::occupied) + describe_stalled_occupant(seat));
    else
        text = hint(seat_key);
    append_tail(seat);
}

void c_prompt_composer::describe_locker(const c_scene_vehicle_component_inventory& locker)
{
    if (can_store_in(locker, held))
        text = hint(both_keys) + word(e_text::store) + " " + get_name(held);
    else if (locker.item_data.item == c_item_data::inventory_none)
        refuse(describe_item_to_select([&](const c_item_data& item) { return can_store_in(locker, item); }, "store"));
    else
        offer_item(locker.item_data);
}

void c_prompt_composer::describe_handle(c_scene_vehicle_component_dynamic_base& handle)
{
    if (is_fixed_connector(handle))
        return refuse(handle.get_tooltip_text(state.target_point, detail));
    if (!can_hold_handle(character, handle))
        return refuse("");

    const mm_string name = handle.get_tooltip_name(state.target_point);
    const bool is_left_hand = character.handle_2 == handle.as_handle();
    if (is_left_hand || character.handle_1 == handle.as_handle())
    {
        text = hint((is_left_hand ? left_key : right_key) + word(e_text::release) + " ") + name;
        return;
    }
    const bool is_right_busy = state.right.held_button || character.handle_1;
    const bool is_left_busy = state.left.held_button || character.handle_2;
    if (is_right_busy && is_left_busy)
        return refuse(name + needs_free_hands);

    const mm_string& keys = is_left_busy ? right_key : is_right_busy ? left_key : both_keys;
    const bool is_tethered =
        (character.handle_1 && !character.grip_flag_1) || (character.handle_2 && !character.grip_flag_2);
    text = hint(word(e_text::tap) + " " + keys + word(e_text::grab) + " ") + name;
    if (!is_tethered)
        append_line(hint(word(e_text::hold) + " " + keys + word(e_text::tether) + " " + name));
    if (!is_right_busy && !is_left_busy && detail > 1 && handle.is_usable())
        text += handle.get_slot_values_text();
}

// Names the item that a component takes, if the player has it in another slot than the selected one. `use` is a verb.
mm_string c_prompt_composer::describe_item_to_select(const std::function<bool(const c_item_data& item)>& is_taken,
                                                     const char* use) const
{
    const auto found = std::ranges::find_if(inventory.slots, is_taken);
    return found != std::end(inventory.slots) ? hint("Select " + get_name(*found) + " to " + use + " it") : mm_string();
}

void c_prompt_composer::describe_weapon(c_scene_vehicle_component_weapon& weapon)
{
    c_item_data in_hand = held, large_item = inventory.slots[c_character_inventory::large_slot];
    text = weapon.get_tooltip_name(state.target_point);
    const bool is_loading = weapon.load_ammo_item(in_hand, /*commit*/ false);
    if (is_loading)
        append_line(hint(both_keys + word(e_text::reload)));
    else if (weapon.unload_ammo_to(large_item, /*commit*/ false))
        append_line(hint(both_keys + word(e_text::unload)));
    else
        tooltip.can_interact = false;
    if (!is_loading)
        append_line(describe_item_to_select(
            [&](c_item_data item) { return weapon.load_ammo_item(item, /*commit*/ false); }, "load"));
    append_line(weapon.get_ammo_text());
    weapon.append_faults(text);
}

void c_prompt_composer::describe_fuel_store(const c_scene_vehicle_component_steam& store)
{
    const bool holds_fuel = held.item == c_item_data::inventory_equipment_coal;
    if (holds_fuel && store.has_room())
        text = hint(both_keys + word(e_text::load) + " " + get_name(held));
    else if (!holds_fuel && store.holds_coal() &&
             c_free_slot(inventory, {.item = c_item_data::inventory_equipment_coal}))
        text = hint(both_keys + word(e_text::unload) + " " +
                    get_resource_item_name(static_cast<int32_t>(store.get_content_kind())));
    else
        tooltip.can_interact = false;
    if (!holds_fuel && store.has_room())
        append_line(describe_item_to_select(
            [](const c_item_data& item) { return item.item == c_item_data::inventory_equipment_coal; }, "load"));
    append_line(store.get_tooltip_text(state.target_point, detail));
}

// Names the item that must go before the player can take the tied line off, if one takes its place.
mm_string c_prompt_composer::describe_obstacle(const c_rope& tied) const
{
    const c_item_data line = get_rope_item(tied);
    if (c_free_slot(inventory, line))
        return {};
    const c_item_data& kept = inventory.slots[c_character_inventory::large_slot];
    const mm_string keys = held.item == kept.item ? hint(drop_key) : mm_string();
    return kept.item == line.item ? keys + "Drop this " + get_name(line) + " to detach the other one"
                                  : keys + "Drop the " + get_name(kept) + " to detach the " + get_name(line);
}

// Returns where the nearest loaded part that fits is, such as ", 5 m ahead", or nothing if none is near.
mm_string c_prompt_composer::describe_way_to_part(
    const std::function<bool(c_scene_vehicle_component_dynamic_base& part)>& fits) const
{
    double least = 100; // meters
    mm_string way;
    for (const std::unique_ptr<c_vehicle_local_container_entry>& entry : context.scene.local_vehicles->entries)
    {
        if (entry->state != e_vehicle_entry_state::ready)
            continue;
        for (const std::unique_ptr<c_scene_vehicle_body>& body : entry->vehicle->bodies)
            for (c_scene_vehicle_component_dynamic_base* const part : body->dynamic_components)
            {
                if (!fits(*part))
                    continue;
                const mm_vec3d place = part->get_world_position();
                if (const double distance = vec3d_distance(place, character.get_position()); distance < least)
                {
                    least = distance;
                    way = ", " + describe_way_to(place);
                }
            }
    }
    return way;
}

// Says where the rope, hose or cable in the player's hand can be attached.
mm_string c_prompt_composer::describe_place_for_held_line() const
{
    const e_rope_type type = get_rope_type_of_item(held.item);
    if (get_item_of_rope_type(type) != held.item || held.is_surpressed)
        return {};
    const c_scene_ropes& ropes = *context.scene.ropes;
    const c_rope* const carried = held.is_active ? ropes.find_held_rope(character.record->id) : nullptr;
    const auto is_free = [&](c_scene_vehicle_component_dynamic_base& part)
    {
        const c_scene_vehicle_component_rope_hook* const hook = part.as_rope_hook();
        const float length = get_rope_item_length(held);
        bool too_far = false;
        return hook &&
               (carried ? ropes.can_connect_hooks(type, carried->anchor_a.hook, hook, length, too_far)
                        : ropes.can_connect_hook_to_character(type, *character.get_body(), hook, length, too_far));
    };
    const mm_string name = get_name(held);
    return hint("Attach the " + name + " to a " + name + " Anchor" + describe_way_to_part(is_free));
}

// Says what a free hook is for.
mm_string c_prompt_composer::describe_missing_line(const c_scene_vehicle_component_rope_hook& hook) const
{
    const auto fits = [&](const c_item_data& item)
    {
        const e_rope_type type = get_rope_type_of_item(item.item);
        return get_item_of_rope_type(type) == item.item && hook.accepts(static_cast<uint32_t>(type));
    };
    if (const mm_string to_select = describe_item_to_select(fits, "attach"); !to_select.empty())
        return to_select;
    const auto name = [](e_rope_type type)
    { return get_item_display_name(static_cast<c_item_data::e_item>(get_item_of_rope_type(type))); };
    const mm_string lines =
        hook.is_winch() ? name(e_rope_type::rope) + ", " + name(e_rope_type::hose) + " or " + name(e_rope_type::cable)
                        : name(static_cast<e_rope_type>(hook.get_kind()));
    for (const c_pseudo_object* const object : context.scene.dynamics->live_objects)
    {
        constexpr double reach = 5; // meters
        if (object->type == e_dynamic_object_type::item && fits(object->item) &&
            vec3d_distance(object->get_position(), character.get_position()) < reach)
            return hint("Attach the " + get_name(object->item) + " that lies " +
                        describe_way_to(object->get_position()));
    }
    const auto is_stocked = [&](c_scene_vehicle_component_dynamic_base& part)
    { return part.as_inventory() && fits(part.as_inventory()->item_data); };
    return hint("Attach a " + lines + " from an equipment locker" + describe_way_to_part(is_stocked));
}

void c_prompt_composer::describe_rope_hook(const c_scene_vehicle_component_rope_hook& hook)
{
    const c_scene_ropes& ropes = *context.scene.ropes;
    show_inventory(context, *character.record);
    const e_rope_type type = get_rope_type_of_item(held.item);
    const c_rope* const tied = ropes.find_rope_to_untie(hook);
    mm_string remark = tied ? describe_obstacle(*tied) : mm_string();
    if (get_item_of_rope_type(type) == held.item && !held.is_surpressed && hook.accepts(static_cast<uint32_t>(type)))
    {
        const float length = get_rope_item_length(held);
        const c_rope* const carried = held.is_active ? ropes.find_held_rope(character.record->id) : nullptr;
        bool too_far = false;
        if (carried ? ropes.can_connect_hooks(type, carried->anchor_a.hook, &hook, length, too_far)
                    : ropes.can_connect_hook_to_character(type, *character.get_body(), &hook, length, too_far))
            text = hint(equipment_key + word(e_text::attach) + " " + get_name(held));
        else if (too_far)
            text = carried ? get_name(held) + " " + word(e_text::too_short_to_attach)
                           : word(e_text::move_closer_to_attach) + " " + get_name(held);
        else if (tied && !(carried && carried->anchor_a.hook == &hook))
        {
            refuse(hook.get_tooltip_name(state.target_point) + " " + word(e_text::occupied));
            return append_line(remark);
        }
    }
    else if (!tied)
    {
        tooltip.can_interact = false;
        remark = held.is_surpressed || character.carried_object ? mm_string() : describe_missing_line(hook);
    }
    else if (!remark.empty())
        tooltip.can_interact = false;
    else if (is_short_enough_to_detach(*tied))
        text = hint(both_keys + word(e_text::detach) + " " + get_name(get_rope_item(*tied)));
    else
        refuse(get_name(get_rope_item(*tied)) + " " + word(e_text::too_long_to_detach));
    append_line(remark);
    append_line(hook.get_tooltip_text(state.target_point, detail));
}

// Buttons, monitors and doors show the keys of the hands that are free.
void c_prompt_composer::describe_control(c_scene_vehicle_component_dynamic_base& control)
{
    const bool is_manual_door = control.as_door_manual() || control.as_door_manual_sliding();
    if (is_manual_door && !can_move_door(character, control))
        return refuse(control.get_tooltip_name(state.target_point) + (character.is_seated()      ? "\nGet up to move it"
                                                                      : character.carried_object ? needs_free_hands
                                                                                                 : ""));
    const c_scene_vehicle_component_button* const button = control.as_button();
    const bool is_held_left = button && state.left.held_button == state.target_component;
    const bool is_held_right = button && state.right.held_button == state.target_component;
    if (is_held_right || (!is_held_left && (state.right.held_button || character.handle_1)))
        text = hint(left_key);
    else
        text = hint(state.left.held_button || character.handle_2 ? right_key : both_keys);
    if (button && button->get_button_type() == e_button_type::toggle && !button->input_from_node)
        tooltip.can_interact = false;
    tooltip.is_touch_screen = control.as_monitor() && !control.as_monitor()->has_error();
    append_tail(control);
}
