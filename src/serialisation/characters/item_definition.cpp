#include "serialisation/characters/item_definition.h"

#include "platform/text/localization.h"
#include "serialisation/game_settings.h"

// clang-format off
#define ITEM_ROW(id, item_name, item_category, ...) \
    {.key = #id, .name = item_name, .category = e_item_category::item_category __VA_OPT__(, ) __VA_ARGS__},

constexpr std::array<c_item_definition, c_item_data::item_count> g_inventory_item_table = {{
    {.key = "", .name = "", .category = e_item_category::none},
    INVENTORY_ITEMS(ITEM_ROW)
}};
// clang-format on

const c_item_definition& get_item_definition(c_item_data::e_item item)
{
    const uint32_t index = static_cast<uint32_t>(item);
    return g_inventory_item_table[index < g_inventory_item_table.size() ? index : 0];
}

c_item_data make_full_item(c_item_data::e_item item)
{
    const c_item_definition& definition = get_item_definition(item);
    return {.item = item, .oxygen = definition.full_amount, .uses = definition.full_count};
}

mm_string get_item_display_name(c_item_data::e_item item)
{
    return get_item_definition(item).name;
}

bool is_spent(const c_item_data& item)
{
    const c_item_definition& definition = get_item_definition(item.item);
    if (item.is_active) // such as an open parachute
        return false;
    return definition.full_amount > 0 ? !(item.oxygen > 0) : definition.full_count > 0 && item.uses < 1;
}

static mm_string get_item_usage(c_item_data::e_item item, bool is_spent)
{
    if (is_spent && is_reloadable_weapon(item))
        return "[$[action_equipment_secondary]] Reload" +
               (get_game_mode_settings().infinite_ammo
                    ? mm_string()
                    : " with " + get_item_display_name(c_item_data::e_item(item + 1)));
    if (is_spent)
        return "It is empty. Lockers are full again when their vehicle returns to its workbench";
    const mm_string description = get_item_definition(item).description;
    if (!description.empty())
        return description;
    // The texts tell how to use most items up to the welding torch, in the order of their ids. The last one also fits
    // the underwater welding torch.
    constexpr uint32_t text_before_first = 1882;
    constexpr c_item_data::e_item last = c_item_data::inventory_equipment_welding_torch;
    if (item == c_item_data::inventory_equipment_underwater_welding_torch)
        item = last;
    if (item <= c_item_data::e_item{} || item > last)
        return "";
    return get_localized_text(static_cast<e_text>(text_before_first + static_cast<uint32_t>(item)));
}

mm_string get_item_description(c_item_data::e_item item, bool is_spent)
{
    mm_string description = get_item_usage(item, is_spent);
    const e_item_category category = get_item_definition(item).category;
    if (item == c_item_data::inventory_none ||
        category == e_item_category::small) // the others must go before the player can take the next one
        return description;
    if (!description.empty())
        description += "\n";
    return description + "[$[action_equipment_drop]] " + (category == e_item_category::outfit ? "Take off" : "Drop");
}

mm_string get_item_status_text(const c_item_data& item)
{
    const int color = item.oxygen < get_item_definition(item.item).full_amount ? 3 : 2;
    char text[96] = "";
    switch (item.item)
    {
    case c_item_data::inventory_outfit_diving:
    case c_item_data::inventory_outfit_scuba:
    case c_item_data::inventory_equipment_oxygen_mask:
        std::snprintf(text, sizeof(text), "<1>Air: <%d>%.0f%%", color, item.oxygen);
        break;
    case c_item_data::inventory_equipment_flashlight:
    case c_item_data::inventory_equipment_night_vision_binoculars:
    case c_item_data::inventory_equipment_radio:
    case c_item_data::inventory_equipment_radio_signal_locator:
    case c_item_data::inventory_equipment_remote_control:
    case c_item_data::inventory_equipment_strobe_light:
    case c_item_data::inventory_equipment_strobe_light_infrared:
    case c_item_data::inventory_equipment_transponder:
    case c_item_data::inventory_equipment_geiger_counter:
        std::snprintf(text, sizeof(text), "<1>Battery: <%d>%.0f%%", color, item.oxygen);
        break;
    case c_item_data::inventory_equipment_fire_extinguisher:
        std::snprintf(text, sizeof(text), "<1>Water: <%d>%.1f%sL", color, item.oxygen, color == 3 ? " " : "");
        break;
    case c_item_data::inventory_equipment_underwater_welding_torch:
    case c_item_data::inventory_equipment_welding_torch:
        std::snprintf(text, sizeof(text), "<1>Gas: <%d>%.1f units", color, item.oxygen);
        break;
    case c_item_data::inventory_outfit_parachute:
    case c_item_data::inventory_equipment_defibrillator:
    case c_item_data::inventory_equipment_first_aid:
    case c_item_data::inventory_equipment_flare:
    case c_item_data::inventory_equipment_flaregun:
    case c_item_data::inventory_equipment_flaregun_ammo:
    case c_item_data::inventory_equipment_glowstick:
        std::snprintf(text, sizeof(text), item.uses == 0 ? "<3>x<3>%d" : "<2>x<2>%d", item.uses);
        break;
    default:
        break;
    }
    return text;
}

const c_item_sound* find_item_sound(c_item_data::e_item item, std::string_view name)
{
    static constexpr c_item_sound looping_primary = {"primary", true};
    static constexpr c_item_sound sounds[] = {{"primary"}, {"secondary"}, {"swap"}, {"equip"}, {"hose", true}};
    if (get_item_definition(item).category == e_item_category::none)
        return nullptr;
    const bool runs_continuously = item == c_item_data::inventory_equipment_fire_extinguisher ||
                                   item == c_item_data::inventory_equipment_welding_torch ||
                                   item == c_item_data::inventory_equipment_underwater_welding_torch ||
                                   item == c_item_data::inventory_equipment_dog_whistle;
    if (runs_continuously && name == looping_primary.name)
        return &looping_primary;
    for (const c_item_sound& sound : sounds)
    {
        if (name == sound.name)
            return &sound;
    }
    return nullptr;
}

bool is_reloadable_weapon(c_item_data::e_item item)
{
    return item == c_item_data::inventory_equipment_flaregun || item == c_item_data::inventory_equipment_speargun ||
           item == c_item_data::inventory_equipment_pistol || item == c_item_data::inventory_equipment_smg ||
           item == c_item_data::inventory_equipment_rifle;
}

bool is_hand_weapon_ammunition(c_item_data::e_item item)
{
    return item > c_item_data::inventory_none && is_reloadable_weapon(c_item_data::e_item(item - 1));
}

int64_t move_uses(c_item_data& from, c_item_data& to, int32_t limit)
{
    // Players choose both counts, so the difference may not fit in 32 bits.
    const int64_t moved = std::max<int64_t>(std::min<int64_t>(int64_t{limit} - to.uses, from.uses), 0);
    from.uses = static_cast<int32_t>(from.uses - moved);
    to.uses = static_cast<int32_t>(to.uses + moved);
    return moved;
}
