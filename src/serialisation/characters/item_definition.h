// The constant properties of each kind of item.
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
    item_used_up = 0x2, // the slot is emptied after the last use
    item_merges_by_color = 0x10
};

enum class e_item_holster : int32_t
{
    none,
    hip,
    chest
};

struct c_item_definition
{
    e_item_holster get_holster() const
    {
        return category == e_item_category::small   ? e_item_holster::hip
               : category == e_item_category::large ? e_item_holster::chest
                                                    : e_item_holster::none;
    }

    const char* key; // also names the vehicle component that stores the item
    const char* name;
    e_item_category category;
    int32_t full_count = 0;  // uses of a full item
    int32_t stack_limit = 0; // maximum uses in one slot; 0 never merges
    float full_amount = 0;   // oxygen of a full item
    float duration = 0;      // seconds that a full amount lasts; 0 never drains
    uint32_t flags = 0;      // e_item_flag bits
    const char* description = "";

    // How the item is placed in a hand, and in a creature's mouth.
    mm_vec3 hold_offset[2] = {}; // male, female
    mm_vec3 hold_angles = {};
    mm_vec3 second_hold_angles = {};
    mm_vec3 mouth_offset = {};
    mm_vec3 mouth_angles = {};
};

struct c_item_sound
{
    const char* name;
    bool is_loop = false;
    float gain = 1;
    float range = 20; // meters
};

extern const std::array<c_item_definition, c_item_data::item_count> g_inventory_item_table;

// Returns the empty item's definition for an id outside the table.
const c_item_definition& get_item_definition(c_item_data::e_item item);

c_item_data make_full_item(c_item_data::e_item item);

mm_string get_item_display_name(c_item_data::e_item item);
// Returns whether the item's charge or uses are spent, and it no longer works. An item that has neither never is.
bool is_spent(const c_item_data& item);
// Returns how to use the item, or how to get a full one if it is spent.
mm_string get_item_description(c_item_data::e_item item, bool is_spent = false);
// Returns the line below an item's name in a tooltip, with color tags. It is empty for items without a status.
mm_string get_item_status_text(const c_item_data& item);
// Returns the cue "primary", "secondary", "swap", "equip" or "hose" of an item, or null.
const c_item_sound* find_item_sound(c_item_data::e_item item, std::string_view name);

// A weapon's ammunition is the item with the next id.
bool is_reloadable_weapon(c_item_data::e_item item);
bool is_hand_weapon_ammunition(c_item_data::e_item item);
// Moves uses between two stacks, up to the target's limit. Returns how many were moved.
int64_t move_uses(c_item_data& from, c_item_data& to, int32_t limit);
