#include "game_states/hud/ui_element_inventory_bar.h"

#include "game/characters/equipment.h"
#include "game_states/hud/hud_style.h"
#include "platform/input/input_action.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "serialisation/characters/item_definition.h"
#include "serialisation/game_settings.h"
#include "ui/widgets/containers/ui_element_tool_shelf.h"
#include "ui/widgets/display/ui_element_pictures.h"
#include "ui/widgets/display/ui_element_shapes.h"

using inventory_slot_element = c_ui_element_inventory_bar::c_ui_element_inventory_slot;

static constexpr float charge_bar_width = 0.125f;
static constexpr float full_charge_hue = 0.37255f;
static constexpr int32_t max_pips = 8;
static constexpr mm_color8 full_charge_color = {0, 178, 42, 255};

mm_string get_item_icon_name(c_item_data::e_item item, uint32_t slot_index)
{
    // clang-format off
    static constexpr const char* names[] = {
        "", "outfit_deepdiver", "outfit_fire", "outfit_diver", "outfit_parachute", "outfit_arctic", "item_binocular",
        "item_cable", "item_compass", "item_defib", "item_extinguisher", "item_firstaid", "item_flare",
        "item_flaregun", "item_flaregun_ammo", "item_torch", "item_hose", "item_binocular_nv", "item_air",
        "item_radio", "item_trans_finder", "item_remote", "item_rope", "item_strobe_light", "item_strobe_ir",
        "item_strobe_trans", "item_welder_electric", "item_welder_gas", "item_coal", "outfit_hazmat",
        "item_geiger_counter", "item_c4", "item_c4_detonator", "item_speargun", "item_speargun_ammo", "item_pistol",
        "item_pistol_ammo", "item_smg", "item_smg_ammo", "item_rifle", "item_rifle_ammo", "item_grenade",
        "item_ammo_xs", "item_ammo_xs", "item_ammo_xs", "item_ammo_xs", "item_ammo_xs", "item_ammo_s", "item_ammo_s",
        "item_ammo_s", "item_ammo_s", "item_ammo_s", "item_ammo_v", "item_ammo_v", "item_ammo_v", "item_ammo_v",
        "item_ammo_v", "item_ammo_m", "item_ammo_m", "item_ammo_m", "item_ammo_m", "item_ammo_m", "item_ammo_l",
        "item_ammo_l", "item_ammo_l", "item_ammo_l", "item_ammo_l", "item_ammo_xl", "item_ammo_xl", "item_ammo_xl",
        "item_ammo_xl", "item_ammo_xl", "item_glowstick", "item_whistle", "outfit_bomb_disposal", "outfit_chest_rig",
        "outfit_black_hawk", "outfit_plate_vest", "outfit_armour_vest",
    };
    // clang-format on
    static_assert(std::size(names) == c_item_data::item_count);
    if (item > 0 && item < c_item_data::item_count)
        return names[item];
    return slot_index == 1 ? "item_large" : slot_index == 10 ? "outfit" : "item_small";
}

// Returns true if the item's second use would do something now.
static bool has_action_mark(const c_item_data& item)
{
    if (item.item == c_item_data::inventory_outfit_parachute)
        return item.is_active;
    if (item.item == c_item_data::inventory_equipment_rope)
        return !item.is_active;
    if (is_reloadable_weapon(item.item))
        return item.uses < get_item_definition(item.item).full_count;
    return has_second_use(item.item);
}

// Returns how many uses one slot can hold, or 0 if the item has none.
static int32_t get_capacity(c_item_data::e_item item)
{
    const c_item_definition& definition = get_item_definition(item);
    return std::max(definition.full_count, definition.stack_limit);
}

// Offers to reload a weapon only if that would do something, and else names the missing ammunition.
static mm_string correct_reload_offer(const mm_string& description, const c_item_data& weapon, bool has_ammunition)
{
    const bool is_full = weapon.uses >= get_item_definition(weapon.item).full_count;
    std::string text = description.c_str();
    const std::size_t start = text.find("[$[action_equipment_secondary]]");
    if (start == std::string::npos || (!is_full && has_ammunition))
        return description;
    const std::size_t end = std::min(text.find('\n', start), text.size());
    if (is_full)
        text.erase(start - 1, end + 1 - start); // with the line break before it
    else
        text.replace(start, end - start,
                     "To reload it, take " +
                         std::string(get_item_display_name(c_item_data::e_item(weapon.item + 1)).view()) +
                         " from an equipment locker");
    return text.c_str();
}

static mm_string get_description(const c_item_data& item, bool has_ammunition)
{
    const bool is_parachute = item.item == c_item_data::inventory_outfit_parachute;
    if (is_parachute && item.uses < 1 && !item.is_active)
        return get_localized_text(e_text::used_parachute);
    const mm_string description = get_item_description(item.item, is_spent(item));
    if (is_reloadable_weapon(item.item))
        return correct_reload_offer(description, item, has_ammunition);
    if (!is_parachute && (item.item != c_item_data::inventory_equipment_rope || has_action_mark(item)))
        return description;
    // A rope's length can't be changed once an end is attached. A parachute is opened first and then cut loose.
    std::string text = description.c_str();
    const std::size_t start =
        text.find(has_action_mark(item) ? "[$[action_equipment_use]]" : "[$[action_equipment_secondary]]");
    if (start != std::string::npos)
        text.erase(start, text.find('\n', start) + 1 - start);
    return text.c_str();
}

static mm_string get_slot_label(const c_item_data& item, int32_t compass_heading)
{
    constexpr float rope_lengths[] = {40, 1, 2, 4, 8, 16};
    switch (item.item)
    {
    case c_item_data::inventory_equipment_compass:
        return mm_string::from_int(compass_heading, "[%03d]");
    case c_item_data::inventory_equipment_radio_signal_locator:
        return item.is_active ? mm_string::from_int(item.uses, "[%d%%]") : mm_string("[OFF]");
    case c_item_data::inventory_equipment_geiger_counter:
        return item.is_active ? mm_string::from_int(item.uses, "[%d/5]") : mm_string("[OFF]");
    case c_item_data::inventory_equipment_hose:
        return item.uses >= 1 ? "[Open]" : "";
    case c_item_data::inventory_equipment_radio:
    case c_item_data::inventory_equipment_remote_control:
        return item.uses >= 0 ? mm_string::from_int(item.uses, "[CH:%d]") : mm_string("[OFF]");
    case c_item_data::inventory_equipment_rope:
        return mm_string::from_float(
            rope_lengths[static_cast<uint32_t>(item.uses) < std::size(rope_lengths) ? item.uses : 0], "[%.1fm]");
    case c_item_data::inventory_equipment_strobe_light:
    case c_item_data::inventory_equipment_strobe_light_infrared:
    case c_item_data::inventory_equipment_transponder:
        return item.uses >= 1 ? "[MOB]" : "";
    default:
        const int32_t capacity = get_capacity(item.item);
        return capacity > max_pips ? mm_string::from_int(item.uses, "[%d/") + mm_string::from_int(capacity, "%d]")
                                   : mm_string();
    }
}

inventory_slot_element::c_ui_element_inventory_slot(uint32_t index)
    : c_ui_element_composite_ext({}, {ui_size::button, ui_size::button}, e_ui_anchor::top_left), index(index)
{
}

void inventory_slot_element::init(mm_ui_draw_context& ui)
{
    using enum e_ui_anchor;
    background = &add<c_ui_element_rounded_rectangle>(ui, {}, size, centre, ui_color::backdrop);
    icon = &add<c_ui_element_icon_rectangle>(ui, {}, 0.09f, centre, "", ui_color::pure_white);
    drain_outline = &add<c_ui_element_rounded_rectangle>(ui, {}, size, centre, full_charge_color, outline_sprite);
    action_mark = &add<c_ui_element_icon>(ui, {0.015f, 0.015f}, 0.1f, top_right, "redo", ui_color::light,
                                          ui_color::light, e_circle_style::none);
    suppressed_mark = &add<c_ui_element_icon_rectangle>(ui, {}, size.x, centre, "checkbox_cross", ui_color::error);
    label_back = &add<c_ui_element_capsule>(ui, {0, 0.03f}, {charge_bar_width, 0.04f}, top, ui_color::backdrop);
    label = &add<c_ui_element_text>(ui, {0, 0.03f}, {2 * size.x, 0.04f}, top, "", ui_look::small(centre));
    const auto add_bar = [&](mm_vec2 offset, float width)
    {
        return &add<c_ui_element_capsule>(ui, mm_vec2{0.0075f, -0.01f} + offset, {width, 0.015f}, bottom_left,
                                          ui_color::backdrop);
    };
    charge_back = add_bar({}, charge_bar_width);
    charge_fill = add_bar({}, charge_bar_width);
    for (int32_t i = 0; i < max_pips; ++i)
        pips[i] = add_bar(mm_vec2{static_cast<float>(i % 4), static_cast<float>(-(i / 4))} * 0.032f, 0.03f);
    set_item(ui, {}, 0);
}

void inventory_slot_element::set_item(mm_ui_draw_context& ui, const c_item_data& new_item, int32_t compass_heading)
{
    const bool is_empty = new_item.item <= 0 || new_item.item >= c_item_data::item_count;
    is_draining = !is_empty && new_item.item == item.item && new_item.oxygen < item.oxygen;
    item = is_empty ? c_item_data() : new_item;
    icon->set_icon(ui, get_item_icon_name(item.item, index));
    icon->color = is_empty ? ui_color::dark : item.is_surpressed ? ui_color::grey : ui_color::light;
    if (const float full_amount = get_item_definition(item.item).full_amount; full_amount > 0 && item.oxygen > 0)
    {
        const float fraction = std::min(item.oxygen / full_amount, 1.0f);
        charge_fill->color = color8_from_hsv(fraction * full_charge_hue, 1, 0.7f);
        charge_fill->set_width(fraction * charge_bar_width);
    }
    for (int32_t i = 0; i < max_pips; ++i)
        pips[i]->color = i < item.uses ? full_charge_color : mm_color8{22, 21, 19, 255};
    update_label(ui, compass_heading);
}

void inventory_slot_element::update_label(mm_ui_draw_context& ui, int32_t compass_heading)
{
    label->set_text(ui, get_slot_label(item, compass_heading));
}

void inventory_slot_element::apply_opacity(mm_ui_draw_context& ui, uint8_t opacity, uint8_t pulse)
{
    const c_item_definition& definition = get_item_definition(item.item);
    const auto show = [&](c_ui_element_composite_ext* part, bool is_shown, bool pulses = false)
    { part->set_visible(ui, combine_opacities(is_shown ? opacity : 0, pulses ? pulse : 255)); };
    const bool has_charge = definition.full_amount > 0 && item.item != c_item_data::inventory_equipment_defibrillator;
    set_all_visible(ui, opacity, {background, icon, label});
    show(drain_outline, is_draining, true);
    show(action_mark, has_action_mark(item));
    show(suppressed_mark, item.is_surpressed);
    show(label_back, !label->text.empty());
    show(charge_back, has_charge);
    show(charge_fill, has_charge && item.oxygen > 0, is_draining);
    const int32_t capacity = get_capacity(item.item);
    for (int32_t i = 0; i < max_pips; ++i)
        show(pips[i], i < capacity && capacity <= max_pips);
}

void c_ui_element_inventory_bar::init(mm_ui_draw_context& ui)
{
    using enum e_ui_anchor;
    name_capsule = &add<c_ui_element_capsule>(ui, {0, 0.21f}, {0.7f, 0.08f}, centre, ui_color::backdrop);
    name_text = &add<c_ui_element_text>(ui, {0, 0.21f}, {1.4f, 0.08f}, centre, "", ui_look::wrapped(centre));
    auto& row = add<c_ui_element_tool_shelf>(ui, {0, 0.05f}, ui_size::button, centre);
    shelf = &row;
    for (uint32_t i = 1; i < slot_count; ++i)
    {
        if (i == 2 || i == slot_count - 1)
            row.add_separator(ui, 0.05f);
        slots[i] = &row.add_tool(ui, std::make_unique<c_ui_element_inventory_slot>(i));
    }
    select_slot(ui, 0);
}

void c_ui_element_inventory_bar::restart_fade(mm_ui_draw_context& ui)
{
    fade = 255;
    display_timer = 120;
    set_visible(ui, opacity);
}

void c_ui_element_inventory_bar::set_slot_item(mm_ui_draw_context& ui, uint32_t index, const c_item_data& item)
{
    if (index == 0 || index >= slot_count)
        return;
    slots[index]->set_item(ui, item, compass_heading);
    restart_fade(ui);
}

void c_ui_element_inventory_bar::select_slot(mm_ui_draw_context& ui, uint32_t index)
{
    if (index >= slot_count)
        return;
    selected_index = index;
    for (uint32_t i = 1; i < slot_count; ++i)
        slots[i]->background->color = i == index ? ui_color::dark_orange : ui_color::backdrop;
    write_hint(ui);
    restart_fade(ui);
}

void c_ui_element_inventory_bar::write_hint(mm_ui_draw_context& ui)
{
    is_hint_for_gamepad = g_is_gamepad_used;
    mm_string name;
    if (selected_index != 0)
    {
        const c_item_data& item = slots[selected_index]->item;
        name = item.get_display_name(get_item_display_name(item.item));
        const auto is_ammunition = [&](const c_ui_element_inventory_slot* slot)
        { return slot->item.item == c_item_data::e_item(item.item + 1) && slot->item.uses > 0; };
        const bool has_ammunition =
            get_game_mode_settings().infinite_ammo || std::any_of(slots + 1, slots + slot_count, is_ammunition);
        const mm_string detail =
            expand_action_placeholders(item.get_detail_text(get_description(item, has_ammunition)));
        if (show_description && !detail.empty())
            name += "\n" + detail;
    }
    const auto holds_other_equipment = [&](const c_ui_element_inventory_slot* slot)
    { return slot != slots[selected_index] && slot->item.item != c_item_data::inventory_none; };
    if (show_description && std::any_of(slots + 1, slots + slot_count - 1, holds_other_equipment))
    {
        // In a seat, the wheel may move the camera instead.
        const bool has_wheel = hint_place == e_item_hint_place::above_slots && !is_hint_for_gamepad;
        name += (name.empty() ? "" : "\n") +
                expand_action_placeholders(has_wheel ? "[$[action_equipment_cycle_next] or wheel] Next slot"
                                                     : "[$[action_equipment_cycle_next]] Next slot");
    }
    name_text->set_text(ui, name);
    // The sprite fills 0.7 of its height, so its transparent rim grows with the capsule.
    name_capsule->set_height(name_text->size.y * 1.4f + 0.03f);
    // The text fits between the round ends.
    name_capsule->set_width(name_text->get_text_width() + name_capsule->size.y);
    // Longer texts grow upwards, away from the slots.
    name_capsule->position.y = name_text->position.y = 0.16f + name_capsule->size.y / 2;
}

void c_ui_element_inventory_bar::place_hint(mm_ui_draw_context& ui, e_item_hint_place place)
{
    constexpr float right_margin = 0.25f; // leaves the column of the status icons free
    const bool has_moved = std::exchange(hint_place, place) != place;
    if (has_moved || is_hint_for_gamepad != g_is_gamepad_used)
        write_hint(ui);
    if (has_moved && is_selected_item_usable())
        restart_fade(ui); // The bar may have faded out on the map.
    name_capsule->position.x = name_text->position.x =
        place == e_item_hint_place::right_side ? (parent->size.x - name_capsule->size.x) / 2 - right_margin : 0;
}

void c_ui_element_inventory_bar::set_compass_heading(mm_ui_draw_context& ui, int32_t degrees)
{
    compass_heading = degrees;
    for (uint32_t i = 1; i < slot_count; ++i)
        slots[i]->update_label(ui, degrees);
}

// Nothing can be used on the map, and no outfit in a seat. The bar would only cover markers and instruments there.
bool c_ui_element_inventory_bar::is_selected_item_usable() const
{
    const c_ui_element_inventory_slot* const selected = slots[selected_index];
    if (!selected || selected->item.item == c_item_data::inventory_none || selected->item.is_surpressed)
        return false;
    const bool is_outfit = selected_index == slot_count - 1;
    return hint_place == e_item_hint_place::above_slots || (hint_place == e_item_hint_place::right_side && !is_outfit);
}

void c_ui_element_inventory_bar::update(mm_ui_draw_context& ui)
{
    c_ui_element_composite_ext::update(ui);
    if (!is_selected_item_usable())
        display_timer -= display_timer > 0;
    if (display_timer == 0 && fade > 0)
        --fade;
    ++pulse_counter;
    set_visible(ui, opacity);
}

void c_ui_element_inventory_bar::set_visible(mm_ui_draw_context& ui, uint8_t new_opacity)
{
    opacity = new_opacity;
    const uint8_t effective = combine_opacities(fade, opacity);
    const auto pulse = static_cast<uint8_t>(128 + (std::cos(pulse_counter / 100.0) + 1) * 0.25 * 255);
    shelf->set_visible(ui, effective);
    set_all_visible(ui, name_text->text.empty() || hint_place == e_item_hint_place::hidden ? 0 : effective,
                    {name_capsule, name_text});
    for (uint32_t i = 1; i < slot_count; ++i)
        slots[i]->apply_opacity(ui, effective, pulse);
    is_visible = effective != 0;
}
