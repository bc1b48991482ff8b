// The item slots of a character.
#pragma once

#include "foundation/assert.h"
#include "serialisation/characters/item_data.h"

// What a reload has changed. The caller sends the sound and the slots to the server.
struct c_reload_result
{
    c_item_data::e_item ammunition = c_item_data::inventory_none; // whose sound plays; none if nothing can be reloaded
    uint32_t changed_slots[2] = {};
    uint32_t changed_count = 0;
};

struct c_character_inventory
{
    static constexpr uint32_t slot_count = 11;
    static constexpr uint32_t large_slot = 1;
    static constexpr uint32_t first_small_slot = 2;
    static constexpr uint32_t last_small_slot = 9;
    static constexpr uint32_t outfit_slot = 10;

    uint32_t get_active_slot_index(bool ignore_override = false) const
    {
        return is_hand_empty && !ignore_override ? 0 : active_item_index;
    }
    c_item_data& get_active_item(bool ignore_override = false) { return slots[get_active_slot_index(ignore_override)]; }
    const c_item_data& get_active_item(bool ignore_override = false) const
    {
        return slots[get_active_slot_index(ignore_override)];
    }
    c_item_data& get_outfit_item() { return slots[outfit_slot]; }
    const c_item_data& get_outfit_item() const { return slots[outfit_slot]; }
    c_item_data& get_item_slot(uint32_t slot) { return mm_assert(slot < slot_count), slots[slot]; }

    // Finds the slot that a picked-up item goes to: a stack that it merges with, or an empty slot of its category.
    [[nodiscard]] bool find_slot_for_item(const c_item_data& item, uint32_t& slot, bool& merge) const;

    // Fills the held weapon from the first slot that has its ammunition.
    c_reload_result reload_held_weapon(bool infinite_ammo);
    // Fills the first matching weapon from the held ammunition.
    c_reload_result load_ammo_into_weapon(bool infinite_ammo);

    // Suppresses a slot's equipment while the hands are busy, which also switches most items off. Returns whether the
    // item changed.
    bool refresh_in_hand(uint32_t slot, bool hands_taken);

    // Moves every item to a slot of its category. Large items and outfits replace the slot's content; a small item
    // stays where it is if all small slots are full.
    void arrange_items();

    void serialize(mm_archive& archive); // slots 1 to 10: 224 bytes
    bool operator==(const c_character_inventory&) const = default;

    uint32_t active_item_index = 0; // always less than slot_count
    bool is_hand_empty = false;     // while set, slot 0 replaces the active slot
    c_item_data slots[slot_count];  // 0 in the hand, 1 large, 2 to 9 small, 10 outfit
};
