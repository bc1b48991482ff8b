#include "serialisation/characters/character_inventory.h"

#include "foundation/io/archive.h"
#include "serialisation/characters/item_definition.h"

void c_character_inventory::arrange_items()
{
    for (uint32_t i = 0; i < slot_count; ++i)
    {
        uint32_t first = 0, last = 0; // the home of the item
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
    archive.serialize("character_active_item_index", active_item_index);
    for (uint32_t i = 1; i < slot_count; ++i)
        archive.serialize(names[i], slots[i]);
}
