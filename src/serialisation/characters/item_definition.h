// What is fixed for each kind of item.
#pragma once

#include "serialisation/characters/item_data.h"

#include <array>

enum class e_item_category : int32_t
{
    none,
    small, // inventory slots 2 to 9
    large, // slot 1
    outfit // slot 10
};

enum e_item_flag : uint32_t
{
    item_works_when_put_away = 0x1,
    item_used_up = 0x2, // the slot is emptied with the last use
    item_merges_by_color = 0x10
};

struct c_item_definition
{
    const char* key; // also names the vehicle component that stores the item
    const char* name;
    e_item_category category;
    int32_t full_count = 0;  // uses of a full item
    int32_t stack_limit = 0; // the most uses in one slot; 0 never merges
    float full_amount = 0;   // oxygen of a full item
    float duration = 0;      // seconds that a full amount lasts; 0 never drains
    uint32_t flags = 0;      // of e_item_flag
};

extern const std::array<c_item_definition, c_item_data::item_count> g_inventory_item_table;

// An id that isn't in the table gives the definition of the empty item.
const c_item_definition& get_item_definition(c_item_data::e_item item);

c_item_data make_full_item(c_item_data::e_item item);
