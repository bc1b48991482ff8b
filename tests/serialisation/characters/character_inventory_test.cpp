#include "serialisation/characters/character_inventory.h"
#include "serialisation/characters/item_definition.h"

#include <gmock/gmock.h>

using testing::ElementsAreArray;

using slot_list = std::array<int32_t, c_character_inventory::slot_count>;

static constexpr int32_t outfit = c_item_data::inventory_outfit_hazmat;
static constexpr int32_t large = c_item_data::inventory_equipment_rope;
static constexpr int32_t small = c_item_data::inventory_equipment_compass;
static constexpr int32_t other = c_item_data::inventory_equipment_radio; // small, too

TEST(character_inventory, puts_every_item_into_a_slot_of_its_kind)
{
    struct
    {
        const char* what;
        slot_list before, after;
    } const cases[] = {
        {"nothing", {}, {}},
        {"an outfit in the hand", {outfit}, {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, outfit}},
        {"small in the large slot", {0, small, other}, {0, 0, other, small}},
        {"small at home", {0, 0, 0, 0, 0, small}, {0, 0, 0, 0, 0, small}},
        {"small in the outfit slot", {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, small}, {0, 0, small}},
        {"large takes the place of what is there", {0, c_item_data::inventory_equipment_hose, 0, large}, {0, large}},
        {"small stays when its slots are full",
         {small, small, other, other, other, other, other, other, other, other, small},
         {small, small, other, other, other, other, other, other, other, other, small}},
        {"one free slot goes to the first",
         {small, other, other, other, other, 0, other, other, other, other},
         {0, other, other, other, other, small, other, other, other, other}},
        {"an unknown item", {-1, 79, 0, INT32_MAX}, {-1, 79, 0, INT32_MAX}},
    };
    for (const auto& wanted : cases)
    {
        c_character_inventory inventory;
        for (uint32_t i = 0; i < inventory.slot_count; ++i)
            inventory.slots[i].item = static_cast<c_item_data::e_item>(wanted.before[i]);
        inventory.arrange_items();
        slot_list found;
        for (uint32_t i = 0; i < inventory.slot_count; ++i)
            found[i] = inventory.slots[i].item;
        EXPECT_THAT(found, ElementsAreArray(wanted.after)) << wanted.what;
    }
}

TEST(character_inventory, moves_an_item_with_all_its_fields)
{
    c_character_inventory inventory;
    inventory.slots[0] = {.item = c_item_data::inventory_outfit_scuba,
                          .oxygen = 40,
                          .uses = 3,
                          .is_active = true,
                          .color = {1, 2, 3, 4},
                          .vehicle_inventory_id = 5,
                          .is_surpressed = true};
    inventory.arrange_items();
    const c_item_data& moved = inventory.slots[10];
    EXPECT_EQ(moved.oxygen, 40);
    EXPECT_EQ(moved.uses, 3);
    EXPECT_EQ(moved.color, (mm_color8{1, 2, 3, 4}));
    EXPECT_TRUE(moved.is_active && moved.is_surpressed);

    const c_item_data& left = inventory.slots[0];
    EXPECT_EQ(left.item, c_item_data::inventory_none);
    EXPECT_EQ(left.oxygen, 0);
    EXPECT_EQ(left.uses, 0);
    EXPECT_EQ(left.color, (mm_color8{255, 255, 255, 255}));
    EXPECT_FALSE(left.is_surpressed);
}

// Saves, peers and scripts identify items by these numbers.
TEST(item_definitions, keep_their_numbers)
{
    const std::pair<int32_t, const char*> cases[] = {
        {0, ""},
        {1, "inventory_outfit_diving"},
        {9, "inventory_equipment_defibrillator"},
        {11, "inventory_equipment_first_aid"},
        {22, "inventory_equipment_rope"},
        {28, "inventory_equipment_coal"},
        {29, "inventory_outfit_hazmat"},
        {41, "inventory_equipment_grenade"},
        {42, "inventory_equipment_shell_xs_k"},
        {71, "inventory_equipment_shell_xl_i"},
        {72, "inventory_equipment_glowstick"},
        {78, "inventory_outfit_wep_armor_vest"},
        {79, ""},
        {-1, ""},
    };
    for (const auto& [item, key] : cases)
        EXPECT_STREQ(get_item_definition(static_cast<c_item_data::e_item>(item)).key, key) << item;
    EXPECT_EQ(g_inventory_item_table.size(), 79u);
}
