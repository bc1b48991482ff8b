// One item in an inventory, or lying in the world.
#pragma once

#include "foundation/math/vector.h"
#include "foundation/string.h"
#include "serialisation/characters/item_list.h"

class mm_archive;
class mm_byte_stream;

// {.item = ...} creates an item without charge or uses; make_full_item creates a full one.
struct c_item_data
{
#define ITEM_ID(id, ...) id,
    enum e_item : int32_t
    {
        inventory_none,
        INVENTORY_ITEMS(ITEM_ID) item_count
    };
#undef ITEM_ID

    e_item item = inventory_none;
    float oxygen = 0; // the item's charge: air, battery, water or gas
    int32_t uses = 0; // remaining uses, or a mode, a channel or the kind of ore
    bool is_active = false;
    mm_color8 color = {255, 255, 255, 255};
    uint32_t vehicle_inventory_id = 0;
    bool is_surpressed = false; // unusable because the character's hands are busy

    // Return the texts to display. Coal is named after its material; other items use the given text.
    mm_string get_display_name(const mm_string& table_name) const;
    mm_string get_detail_text(const mm_string& detail) const;

    void serialize(mm_archive& archive); // 22 bytes in binary form, like serialize_stream
    void serialize_stream(mm_byte_stream& stream);
    bool operator==(const c_item_data&) const = default;
};

// For coal, `uses` is the material: 1 to 11 are ores and ingots, and any other number is coal itself.
constexpr bool is_known_material(int32_t kind)
{
    return kind >= 0 && kind <= 11;
}
mm_string get_resource_item_name(int32_t kind);
uint32_t get_resource_item_lifespan(int32_t kind); // in ticks, for an item dropped in the world
