#include "serialisation/characters/character_inventory.h"

#include "foundation/io/archive.h"
#include "serialisation/characters/item_definition.h"

void c_character_inventory::arrange_items()
{
    for (uint32_t i = 0; i < slot_count; ++i)
    {
        uint32_t first = 0, last = 0; // the slots of the item's category
        switch (get_item_definition(slots[i].item).category)
        {
        case e_item_category::none:
            continue;
        case e_item_category::small:
            first = 2, last = 9;
            break;
        case e_item_category::large:
            first = last = 1;
            break;
        case e_item_category::outfit:
            first = last = 10;
            break;
        }
        if (i >= first && i <= last)
            continue;

        uint32_t target = first;
        if (first != last)
        {
            while (target <= last && slots[target].item != c_item_data::inventory_none)
                ++target;
            if (target > last)
                continue;
        }

        slots[target] = slots[i];
        c_item_data emptied;
        emptied.is_active = slots[i].is_active;
        emptied.vehicle_inventory_id = slots[i].vehicle_inventory_id;
        slots[i] = emptied;
    }
}

void c_character_inventory::serialize(mm_archive& archive)
{
    static constexpr const char* names[slot_count] = {
        nullptr,
        "character_item_1",
        "character_item_2",
        "character_item_3",
        "character_item_4",
        "character_item_5",
        "character_item_6",
        "character_item_7",
        "character_item_8",
        "character_item_9",
        "character_item_10",
    };
    uint32_t index = active_item_index;
    archive.serialize("character_active_item_index", index);
    if (index < slot_count)
        active_item_index = index;
    for (uint32_t i = 1; i < slot_count; ++i)
        archive.serialize(names[i], slots[i]);
}

static bool has_similar_color(const c_item_data& a, const c_item_data& b)
{
    constexpr int tolerance = 3;
    return std::abs(a.color.r - b.color.r) < tolerance && std::abs(a.color.g - b.color.g) < tolerance &&
           std::abs(a.color.b - b.color.b) < tolerance;
}

bool c_character_inventory::find_slot_for_item(const c_item_data& item, uint32_t& slot, bool& merge) const
{
    const c_item_definition& definition = get_item_definition(item.item);
    slot = 0;
    merge = false;
    for (uint32_t i = large_slot; i <= last_small_slot && definition.stack_limit != 0 && item.uses > 0; ++i)
    {
        if (slots[i].item == item.item && slots[i].uses < definition.stack_limit &&
            (!(definition.flags & item_merges_by_color) || has_similar_color(slots[i], item)))
        {
            slot = i;
            return merge = true;
        }
    }

    const auto take = [&](uint32_t i)
    {
        if (slots[i].item != c_item_data::inventory_none)
            return false;
        slot = i;
        return true;
    };
    if (definition.category == e_item_category::large)
        return take(large_slot);
    if (definition.category == e_item_category::outfit)
        return take(outfit_slot);
    if (definition.category != e_item_category::small)
        return false;
    if (active_item_index >= first_small_slot && active_item_index <= last_small_slot && take(active_item_index))
        return true;
    for (uint32_t i = first_small_slot; i <= last_small_slot; ++i)
    {
        if (take(i))
            return true;
    }
    return false;
}

// Returns slot_count if no slot below the outfit has the item.
static uint32_t find_equipment_slot(const c_character_inventory& inventory, c_item_data::e_item item)
{
    for (uint32_t i = 0; i < c_character_inventory::outfit_slot; ++i)
    {
        if (inventory.slots[i].item == item)
            return i;
    }
    return c_character_inventory::slot_count;
}

// Returns false if the weapon is full. Without `ammunition` it is filled for free.
static bool fill_weapon(c_item_data& weapon, c_item_data* ammunition)
{
    const int32_t capacity = get_item_definition(weapon.item).full_count;
    if (!ammunition)
        return weapon.uses < capacity && (weapon.uses = capacity, true);
    if (move_uses(*ammunition, weapon, capacity) == 0)
        return false;
    if (ammunition->uses <= 0 && get_item_definition(ammunition->item).flags & item_used_up)
        *ammunition = {};
    return true;
}

c_reload_result c_character_inventory::reload_held_weapon(bool infinite_ammo)
{
    const uint32_t held = get_active_slot_index();
    if (!is_reloadable_weapon(slots[held].item))
        return {};
    const auto ammunition = c_item_data::e_item(slots[held].item + 1);
    const uint32_t source = find_equipment_slot(*this, ammunition);
    if ((!infinite_ammo && source == slot_count) || !fill_weapon(slots[held], infinite_ammo ? nullptr : &slots[source]))
        return {ammunition};
    return {ammunition, {held, source}, infinite_ammo ? 1u : 2u};
}

c_reload_result c_character_inventory::load_ammo_into_weapon(bool infinite_ammo)
{
    const uint32_t held = get_active_slot_index();
    const c_item_data::e_item ammunition = slots[held].item;
    if (!is_hand_weapon_ammunition(ammunition))
        return {};
    const uint32_t weapon = find_equipment_slot(*this, c_item_data::e_item(ammunition - 1));
    if (slots[held].uses < 1 || weapon == slot_count ||
        !fill_weapon(slots[weapon], infinite_ammo ? nullptr : &slots[held]))
        return {ammunition};
    return infinite_ammo ? c_reload_result{ammunition, {weapon}, 1} : c_reload_result{ammunition, {held, weapon}, 2};
}

bool c_character_inventory::refresh_in_hand(uint32_t slot, bool hands_taken)
{
    c_item_data& item = get_item_slot(slot);
    if (item.is_surpressed == hands_taken)
        return false;
    const c_item_definition& definition = get_item_definition(item.item);
    if (definition.category != e_item_category::small && definition.category != e_item_category::large)
        return false;
    item.is_surpressed = hands_taken;
    if (hands_taken && !(definition.flags & item_works_when_put_away))
        item.is_active = false;
    return true;
}
