#include "serialisation/characters/character_inventory.h"
#include "serialisation/characters/character_visual_data.h"
#include "serialisation/characters/item_definition.h"
#include "serialisation/game_settings.h"
#include "support/record_copy.h"

static c_item_data stack_of(int32_t item, int32_t uses, uint8_t red = 255)
{
    return {.item = c_item_data::e_item(item), .uses = uses, .color = {red, 255, 255, 255}};
}

TEST(character_inventory, finds_a_stack_or_a_free_slot_for_an_item)
{
    constexpr int32_t first_aid = 11, glowstick = 72, coal = 28, rope = 22, scuba = 3, none = -1;
    const struct
    {
        c_item_data stored, added;
        int32_t slot;
        bool merges;
    } cases[] = {
        {stack_of(first_aid, 3), stack_of(first_aid, 1), 2, true},
        {stack_of(first_aid, 4), stack_of(first_aid, 1), 5, false}, // the active slot
        {stack_of(first_aid, 3), stack_of(first_aid, 0), 5, false},
        {stack_of(glowstick, 1, 100), stack_of(glowstick, 1, 102), 2, true},
        {stack_of(glowstick, 1, 100), stack_of(glowstick, 1, 103), 5, false},
        {stack_of(coal, 1), stack_of(coal, 1), 5, false},
        {{}, stack_of(scuba, 0), 10, false},
        {{}, stack_of(rope, 0), none, false},
        {{}, stack_of(79, 1), none, false},
    };
    for (const auto& row : cases)
    {
        c_character_inventory inventory = {.active_item_index = 5, .slots = {{}, stack_of(rope, 0), row.stored}};
        uint32_t slot;
        bool merges;
        const bool fits = inventory.find_slot_for_item(row.added, slot, merges);
        EXPECT_EQ(fits ? static_cast<int32_t>(slot) : none, row.slot) << &row - cases;
        EXPECT_EQ(merges, row.merges) << &row - cases;
    }
}

TEST(character_inventory, reloads_from_either_side)
{
    constexpr int32_t pistol = 35, rounds = 36;
    const struct
    {
        int32_t loaded, spare;
        bool infinite;
        int32_t loaded_after, spare_after;
        uint32_t changed;
    } cases[] = {{10, 17, false, 17, 10, 2},
                 {10, 3, false, 13, 0, 2},
                 {17, 5, false, 17, 5, 0},
                 {0, 2, true, 17, 2, 1},
                 {INT32_MIN, INT32_MAX, false, -1, 0, 2}};
    for (const auto& row : cases)
    {
        for (const uint32_t held : {2u, 3u})
        {
            c_character_inventory inventory = {
                .active_item_index = held,
                .slots = {{}, {}, stack_of(pistol, row.loaded), stack_of(rounds, row.spare)}};
            const c_reload_result result =
                held == 2 ? inventory.reload_held_weapon(row.infinite) : inventory.load_ammo_into_weapon(row.infinite);
            EXPECT_EQ(result.ammunition, rounds);
            EXPECT_EQ(result.changed_count, row.changed);
            EXPECT_EQ(inventory.slots[2].uses, row.loaded_after);
            EXPECT_EQ(inventory.slots[3], row.spare_after == 0 ? c_item_data() : stack_of(rounds, row.spare_after));
        }
    }
}

TEST(character_inventory, ignores_a_stored_active_slot_that_does_not_exist)
{
    c_character_inventory inventory;
    read_xml("<record character_active_item_index='11'/>", inventory);
    EXPECT_EQ(inventory.active_item_index, 0u);
}

TEST(item_definitions, status_text_shows_charge_or_count)
{
    const std::pair<c_item_data, const char*> cases[] = {
        {{.item = c_item_data::inventory_outfit_diving, .oxygen = 100}, "<1>Air: <2>100%"},
        {{.item = c_item_data::inventory_outfit_diving, .oxygen = 99.6f}, "<1>Air: <3>100%"},
        {{.item = c_item_data::inventory_equipment_fire_extinguisher, .oxygen = 2.5f}, "<1>Water: <3>2.5 L"},
        {make_full_item(c_item_data::inventory_equipment_fire_extinguisher), "<1>Water: <2>9.0L"},
        {stack_of(11, 3), "<2>x<2>3"},
        {stack_of(11, 0), "<3>x<3>0"},
        {stack_of(35, 3), ""}};
    for (const auto& [item, text] : cases)
        EXPECT_STREQ(get_item_status_text(item).c_str(), text);
}

TEST(character_visual_data, is_generated_from_the_seed_alone)
{
    const auto generate = [](uint32_t state)
    {
        c_character_visual_data appearance;
        appearance.generate_outfit(e_character_type::civilian, state);
        appearance.generate_colors(e_character_type::civilian, state);
        return write_xml(appearance);
    };
    EXPECT_EQ(generate(7), generate(7));
    EXPECT_NE(generate(7), generate(8));
}

TEST(character_visual_data, costumes_last_only_for_their_season)
{
    c_character_visual_data appearance;
    appearance.is_male = false;
    appearance.apply_christmas_costume(8);
    appearance.remove_unavailable_seasonal_items(seasonal_flag_christmas);
    EXPECT_EQ(appearance.hat_mesh, e_hat_mesh(48));
    EXPECT_EQ(appearance.clothing_mesh, e_clothing_mesh(24));
    appearance.remove_unavailable_seasonal_items(seasonal_flag_halloween);
    EXPECT_TRUE(appearance.hat_mesh == e_hat_mesh() && appearance.clothing_mesh == e_clothing_mesh());
}
