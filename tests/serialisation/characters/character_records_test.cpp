#include "foundation/io/file_system.h"
#include "platform/text/localization.h"
#include "serialisation/characters/character_attach_state.h"
#include "serialisation/characters/character_inventory.h"
#include "serialisation/characters/character_visual_data.h"
#include "serialisation/characters/item_definition.h"
#include "serialisation/game_settings.h"
#include "support/record_copy.h"

namespace
{

// Expects the record to survive XML and binary round trips, and the binary form to have the given size.
template <class record_type> void expect_kept(record_type& record, uint32_t binary_size)
{
    EXPECT_EQ(write_record(e_archive_format::binary, record).size, binary_size);
    for (const e_archive_format format : {e_archive_format::xml, e_archive_format::binary})
    {
        record_type copy;
        read_record(format, write_record(format, record), copy);
        EXPECT_TRUE(copy == record) << write_xml(copy) << "\n" << write_xml(record);
    }
}

} // namespace

TEST(character_records, round_trip_in_both_formats)
{
    c_character_attach_state attached;
    attached.carrying_object = {1, true};
    attached.scene_ladder = {2, false};
    attached.animal = {3, true};
    attached.vehicle_seat = {4, 5, {6, -7, 8}, true};
    attached.vehicle_ladder = {9, 10, {11, 12, 13}, false};
    attached.vehicle_handle_left = {14, 15, {16, 17, 18}, true};
    attached.vehicle_handle_right = {19, 20, {21, 22, 23}, true};
    expect_kept(attached, 99);

    c_item_data item = {.item = c_item_data::inventory_equipment_glowstick,
                        .oxygen = 0.5f,
                        .uses = -3,
                        .is_active = true,
                        .color = {1, 2, 255, 4},
                        .vehicle_inventory_id = 5,
                        .is_surpressed = true};
    expect_kept(item, 22);

    c_character_inventory inventory;
    inventory.active_item_index = 10;
    for (uint32_t i = 1; i < c_character_inventory::slot_count; ++i)
        inventory.slots[i] = {.item = static_cast<c_item_data::e_item>(i), .uses = static_cast<int32_t>(i)};
    expect_kept(inventory, 4 + 10 * 22);
}

TEST(character_records, item_stream_form_matches_the_binary_archive)
{
    c_item_data item = {.item = c_item_data::inventory_equipment_rope, .uses = 9, .vehicle_inventory_id = 7};
    mm_buffer bytes;
    bytes.resize(22);
    mm_byte_stream out(bytes, true);
    item.serialize_stream(out);
    EXPECT_EQ(out.bytes_left, 0u);
    EXPECT_TRUE(bytes == write_record(e_archive_format::binary, item));

    mm_byte_stream in(bytes, false);
    in.bytes_left = 3; // the item's number is missing
    c_item_data cut = {.item = c_item_data::inventory_equipment_rope, .uses = 4};
    cut.serialize_stream(in);
    EXPECT_EQ(cut.item, c_item_data::inventory_none);
    EXPECT_EQ(cut.uses, 4);
}

TEST(character_records, xml_omits_defaults)
{
    c_character_attach_state free;
    EXPECT_EQ(write_xml(free), "");
    c_item_data item = {.item = static_cast<c_item_data::e_item>(5)};
    EXPECT_EQ(write_xml(item), "<record item=\"5\"/>");
    item.color = {255, 0, 0, 255};
    EXPECT_EQ(write_xml(item), "<record item=\"5\"><color g=\"0\" b=\"0\"/></record>");
}

TEST(character_records, name_ores_and_ingots)
{
    mm_file_system files;
    fill_localization_table(files);
    const struct
    {
        int32_t kind;
        const char* name;
        uint32_t lifespan;
    } cases[] = {{0, "Coal", 3600},        {1, "Iron Ore", 3600},     {3, "Gold Ore", 14400},
                 {5, "Uranium Ore", 3600}, {7, "Steel Ingot", 14400}, {11, "Uranium Ingot", 14400},
                 {12, "Coal", 3600},       {-1, "Coal", 3600}};
    for (const auto& expected : cases)
    {
        const c_item_data lump = {.item = c_item_data::inventory_equipment_coal, .uses = expected.kind};
        EXPECT_STREQ(lump.get_display_name("Lump").c_str(), expected.name);
        EXPECT_TRUE(lump.get_detail_text("black").empty());
        EXPECT_EQ(get_resource_item_lifespan(expected.kind), expected.lifespan) << expected.kind;
    }
    const c_item_data rope = {.item = c_item_data::inventory_equipment_rope, .uses = 7};
    EXPECT_STREQ(rope.get_display_name("Rope").c_str(), "Rope");
    EXPECT_STREQ(rope.get_detail_text("20 m").c_str(), "20 m");
}

TEST(item_description, tells_how_to_use_the_item)
{
    mm_file_system files;
    fill_localization_table(files);
    using enum c_item_data::e_item;
    const std::pair<c_item_data::e_item, const char*> cases[] = {
        {inventory_outfit_diving, "Air for 20 minutes, down to 250 m\n[$[action_equipment_drop]] Take off"},
        {inventory_outfit_firefighting, "[$[action_equipment_drop]] Take off"},
        {inventory_equipment_binoculars, "Hold [$[action_equipment_use]] to look through"},
        {inventory_equipment_fire_extinguisher,
         "Hold [$[action_equipment_use]] to spray\n[$[action_equipment_drop]] Drop"},
        {inventory_equipment_underwater_welding_torch,
         "Hold [$[action_equipment_use]] to repair, or to join and cut drill rods\n[$[action_equipment_drop]] Drop"},
        {inventory_equipment_welding_torch, "Hold [$[action_equipment_use]] to repair, or to join and cut drill "
                                            "rods\nNot while you stand in water\n[$[action_equipment_drop]] Drop"},
        {inventory_equipment_cable,
         "[$[action_equipment_use]] Attach to a Cable Anchor\n[$[action_equipment_drop]] Drop"},
        {inventory_equipment_rope, "[$[action_equipment_use]] Attach to a Rope Anchor\n[$[action_equipment_secondary]] "
                                   "Change length\n[$[action_equipment_drop]] Drop"},
        {inventory_equipment_coal, ""},
        {inventory_none, ""},
        {inventory_equipment_c4_detonator, "[$[action_equipment_use]] Detonate"},
    };
    for (const auto& [item, description] : cases)
        EXPECT_STREQ(get_item_description(item).c_str(), description);
}

TEST(item_description, says_how_to_fill_what_is_spent)
{
    using enum c_item_data::e_item;
    const std::string empty = "It is empty. Lockers are full again when their vehicle returns to its workbench",
                      drop = "\n[$[action_equipment_drop]] ";
    const std::pair<c_item_data::e_item, std::string> cases[] = {
        {inventory_equipment_fire_extinguisher, empty + drop + "Drop"},
        {inventory_equipment_flashlight, empty},
        {inventory_equipment_first_aid, empty},
        {inventory_outfit_scuba, empty + drop + "Take off"},
        {inventory_equipment_pistol, "[$[action_equipment_secondary]] Reload with Pistol Ammo"},
    };
    for (const auto& [item, description] : cases)
    {
        EXPECT_TRUE(is_spent({.item = item}));
        EXPECT_FALSE(is_spent(make_full_item(item)));
        EXPECT_STREQ(get_item_description(item, true).c_str(), description.c_str());
    }
    get_game_mode_settings().infinite_ammo = true; // a magazine is only needed without it
    EXPECT_STREQ(get_item_description(inventory_equipment_pistol, true).c_str(),
                 "[$[action_equipment_secondary]] Reload");
    get_game_mode_settings().infinite_ammo = false;
    for (const c_item_data::e_item item : {inventory_none, inventory_equipment_rope, inventory_equipment_compass})
        EXPECT_FALSE(is_spent({.item = item}));
}

TEST(character_visual_data, round_trips_except_for_the_three_clothes_colors)
{
    c_character_visual_data looks;
    looks.is_male = false;
    looks.set_random_defaults();
    looks.glasses_mesh = e_glasses_mesh(14);
    looks.hat_mesh_override = e_hat_mesh(96);
    looks.is_generated = true;
    EXPECT_EQ(write_record(e_archive_format::binary, looks).size, 106u);
    for (const e_archive_format format : {e_archive_format::xml, e_archive_format::binary})
    {
        c_character_visual_data copy;
        read_record(format, write_record(format, looks), copy);
        copy.shirt_color = looks.shirt_color;
        copy.trousers_color = looks.trousers_color;
        copy.shoes_color = looks.shoes_color;
        EXPECT_TRUE(copy == looks);
    }
}

TEST(character_visual_data, drops_hats_and_clothes_that_do_not_exist)
{
    const struct
    {
        int32_t hat, hat_after, clothing, clothing_after;
    } cases[] = {{96, 96, 150, 150}, {97, 0, 151, 0}, {120, 0, 2000000000, 0}, {-5, -5, -3, -3}};
    for (const auto& expected : cases)
    {
        c_character_visual_data looks;
        const std::string text = "<record hat_mesh='" + std::to_string(expected.hat) + "' clothing_mesh='" +
                                 std::to_string(expected.clothing) + "'/>";
        read_xml(text.c_str(), looks);
        EXPECT_EQ(static_cast<int32_t>(looks.hat_mesh), expected.hat_after);
        EXPECT_EQ(static_cast<int32_t>(looks.clothing_mesh), expected.clothing_after);
    }
}

TEST(character_visual_data, clothes_cover_the_parts_of_their_style)
{
    const mm_color8 skin = {1}, shirt = {2}, trousers = {3}, shoes = {4};
    const struct
    {
        e_shirt_style chest;
        e_trouser_style legs;
        e_shoe_style feet;
        std::array<mm_color8, 7> parts; // chest, shoulders, arms, belt, upper and lower legs, feet
    } cases[] = {
        {e_shirt_style::none,
         e_trouser_style::shorts,
         e_shoe_style::none,
         {skin, skin, skin, skin, trousers, skin, skin}},
        {e_shirt_style::crop_top,
         e_trouser_style::trousers,
         e_shoe_style::shoes,
         {shirt, skin, skin, skin, trousers, trousers, shoes}},
        {e_shirt_style::t_shirt,
         e_trouser_style::high_waist,
         e_shoe_style::boots,
         {shirt, shirt, skin, trousers, trousers, shoes, shoes}},
        {e_shirt_style::long_sleeves,
         e_trouser_style::shorts,
         e_shoe_style::shoes,
         {shirt, shirt, shirt, shirt, trousers, skin, shoes}},
        {e_shirt_style(99),
         e_trouser_style(-1),
         e_shoe_style(99),
         {skin, skin, skin, skin, trousers, skin, skin}}, // treated as 0
    };
    for (const auto& expected : cases)
    {
        c_character_visual_data looks;
        looks.color_skin = skin;
        looks.shirt_color = shirt;
        looks.trousers_color = trousers;
        looks.shoes_color = shoes;
        looks.chest_style = expected.chest;
        looks.leg_style = expected.legs;
        looks.feet_style = expected.feet;
        looks.update_part_colors();
        const std::array<mm_color8, 7> parts = {looks.color_chest, looks.color_shoulders,  looks.color_arms,
                                                looks.color_belt,  looks.color_legs_upper, looks.color_legs_lower,
                                                looks.color_feet};
        EXPECT_EQ(parts, expected.parts) << static_cast<int>(expected.chest);
    }
}
