// What a character carries.
#pragma once

#include "serialisation/characters/item_data.h"

struct c_character_inventory
{
    static constexpr uint32_t slot_count = 11;

    // Moves every item to a slot of its kind. A large item and an outfit replace what is there; a small one stays where
    // it is when its slots are full.
    void arrange_items();

    void serialize(mm_archive& archive); // all slots but 0: 224 bytes
    bool operator==(const c_character_inventory&) const = default;

    uint32_t active_item_index = 0;
    bool is_hand_empty = false;    // slot 0 stands in for the active one
    c_item_data slots[slot_count]; // 0 in the hand, 1 large, 2 to 9 small, 10 outfit
};
