#include "editor/mission/addon_document.h"

#include "scripting/addons/addon_component_editing.h"
#include "support/process_state.h"
#include "vehicle/framework/property_rows.h"

#include <gtest/gtest.h>

namespace
{
using enum e_addon_component_type;

struct addon_document : testing::Test
{
    addon_document()
    {
        document.clear();
        document.location_id = document.add_location({.name = "Harbor"}).id;
    }
    uint32_t add(e_addon_component_type type, const mm_vec3& ground = {})
    {
        return document.add_component(type, ground)->id;
    }

    const test_folder folder;
    const scoped_process_state process{e_test_role::hosting_player, &folder};
    mm_file_system files;
    c_addon_document document{files};
};
} // namespace

TEST_F(addon_document, links_and_parents_follow_deletions)
{
    const uint32_t first = add(graph_node), second = add(graph_node), car = add(vehicle), rider = add(zone);
    document.toggle_graph_link(second, first);
    EXPECT_TRUE(document.find(first)->graph_links.empty());
    EXPECT_EQ(document.find(second)->graph_links.size(), 1u);
    document.toggle_graph_link(first, second);
    EXPECT_TRUE(document.find(second)->graph_links.empty());
    document.toggle_graph_link(first, second);
    document.find(rider)->vehicle_parent_id = car;
    document.delete_component(first);
    document.delete_component(car);
    EXPECT_TRUE(document.find(second)->graph_links.empty());
    EXPECT_EQ(document.find(rider)->vehicle_parent_id, 0u);
}

TEST_F(addon_document, a_copy_keeps_the_settings_and_gets_its_own_id_and_place)
{
    const uint32_t fire_id = add(fire);
    document.find(fire_id)->explosion_magnitude = 3;
    const mm_string text = document.copy_component(fire_id);
    EXPECT_EQ(document.paste_component("no XML", {}), nullptr);
    const c_addon_component* const copy = document.paste_component(text, {5, 0, 0});
    ASSERT_TRUE(copy);
    EXPECT_NE(copy->id, fire_id);
    EXPECT_EQ(copy->explosion_magnitude, 3);
    EXPECT_EQ(copy->spawn_transform.columns[3].xyz.x, 5);
}

TEST_F(addon_document, two_addons_never_share_a_working_vehicle)
{
    const uint32_t first = add(vehicle);
    ASSERT_TRUE(document.set_vehicle(*document.find(first), "data/vehicles/speedboat.xml", mm_file_root::rom));
    document.clear();
    document.location_id = document.add_location({}).id;
    EXPECT_NE(add(vehicle), first);
}

TEST_F(addon_document, a_saved_addon_is_complete_and_a_failed_save_changes_nothing)
{
    for (const char* const name : {"", "..", "a/b"})
        EXPECT_FALSE(document.save(name)) << name;
    const uint32_t boat = add(vehicle, {1, 2, 3});
    EXPECT_EQ(document.find_errors().size(), 1u);
    EXPECT_FALSE(document.save("trip"));
    EXPECT_FALSE(files.user_file_exists("data/missions/trip/playlist.xml"));
    ASSERT_TRUE(document.set_vehicle(*document.find(boat), "data/vehicles/speedboat.xml", mm_file_root::rom));
    const std::string long_script = std::string(20000, '-') + "\n";
    document.addon.script_source = long_script;
    ASSERT_TRUE(document.save("trip"));

    c_addon_document copy(files);
    EXPECT_FALSE(copy.load("data/missions/other", mm_file_root::user));
    ASSERT_TRUE(copy.load("data/missions/trip", mm_file_root::user));
    EXPECT_TRUE(copy.addon.name == "trip" && copy.addon.script_source == long_script);
    ASSERT_EQ(copy.addon.locations.size(), 1u);
    EXPECT_EQ(copy.addon.locations[0].components[0].spawn_transform.columns[3].xyz.x, 1);
    const mm_string vehicle_file = mm_string::from_int(static_cast<int32_t>(boat), "data/missions/trip/vehicle_%u.xml");
    EXPECT_TRUE(files.user_file_exists(vehicle_file));
    ASSERT_TRUE(copy.save("trip")); // over itself
    EXPECT_TRUE(files.user_file_exists(vehicle_file));
}

TEST_F(addon_document, new_ids_are_unique_in_an_addon_without_counters)
{
    ASSERT_TRUE(files.write_user_text_file("data/missions/trip/playlist.xml",
                                           R"(<playlist><locations><locations><l id="3"><components><c id="7"/>
                                              </components></l></locations></locations></playlist>)"));
    ASSERT_TRUE(document.load("data/missions/trip", mm_file_root::user));
    ASSERT_EQ(document.addon.locations.size(), 1u);
    document.location_id = document.add_location({}).id;
    EXPECT_EQ(document.location_id, 4u);
    EXPECT_EQ(add(zone), 8u);
}

TEST_F(addon_document, a_rider_is_saved_with_its_place_on_the_vehicle)
{
    const uint32_t boat = add(vehicle), deck = add(zone, {12, 0, 5});
    ASSERT_TRUE(document.set_vehicle(*document.find(boat), "data/vehicles/speedboat.xml", mm_file_root::rom));
    document.find(deck)->vehicle_parent_id = boat;
    c_addon_component& carrier = *document.find(boat);
    carrier.spawn_bounds = {{-1, 0, -4}, {3, 2, 4}};
    carrier.spawn_transform.columns[0].xyz.x = carrier.spawn_transform.columns[2].xyz.z = -1; // faces backwards
    c_addon_document::place_on_ground(carrier, {10, 0, 0});
    ASSERT_TRUE(document.save("trip"));
    const mm_mat4& place = document.find(deck)->vehicle_parent_transform;
    EXPECT_FLOAT_EQ(place.columns[3].xyz.x, -2);
    EXPECT_FLOAT_EQ(place.columns[3].xyz.z, -5);
}

TEST_F(addon_document, a_copied_addon_keeps_its_own_vehicles)
{
    const uint32_t boat = add(vehicle);
    ASSERT_TRUE(document.set_vehicle(*document.find(boat), "data/vehicles/speedboat.xml", mm_file_root::rom));
    ASSERT_TRUE(document.save("trip"));
    ASSERT_TRUE(files.copy_directory_tree("data/missions/trip", "data/missions/copy", mm_file_root::user));
    const mm_string name = mm_string::from_int(static_cast<int32_t>(boat), "/vehicle_%u.xml");
    ASSERT_TRUE(files.write_user_text_file("data/missions/copy" + name, "<vehicle/>"));
    for (const bool has_original : {true, false})
    {
        ASSERT_TRUE(document.load("data/missions/copy", mm_file_root::user));
        ASSERT_TRUE(document.save("copy")) << has_original;
        mm_string text;
        ASSERT_TRUE(files.read_user_text_file("data/missions/copy" + name, text));
        EXPECT_EQ(text, "<vehicle/>");
        files.delete_user_path("data/missions/trip", /*recursive*/ true);
    }
}

TEST_F(addon_document, a_vehicle_pasted_from_a_shipped_addon_can_be_saved)
{
    c_addon_document shipped(files);
    ASSERT_TRUE(shipped.load("data/missions/default_mission_locations", mm_file_root::rom));
    mm_string text;
    for (const c_addon_location& location : shipped.addon.locations)
        for (const c_addon_component& component : location.components)
            if (component.component_type == vehicle)
            {
                shipped.location_id = location.id;
                text = shipped.copy_component(component.id);
            }
    ASSERT_TRUE(document.paste_component(text, {}));
    EXPECT_TRUE(document.find_errors().empty());
    EXPECT_TRUE(document.save("trip"));
}

TEST_F(addon_document, picks_a_zone_at_its_center_and_other_components_by_their_box)
{
    const uint32_t area = add(zone, {0, 0, 0}), crate = add(object, {0, 0, 10});
    const auto pick = [&](double x, double y)
    {
        std::vector<uint32_t> ids;
        for (const c_addon_component_hit& hit :
             pick_addon_components(*document.get_location(), {{x, y, -50}, {x, y, 50}}))
            ids.push_back(hit.component_id);
        return ids;
    };
    EXPECT_EQ(pick(0, 2.5), std::vector{area});
    EXPECT_TRUE(pick(2, 2.5).empty()); // inside the zone's box
    EXPECT_EQ(pick(0.4, 0.4), std::vector{crate});
}

TEST_F(addon_document, every_kind_has_settings_and_a_radius_zone_has_type_2)
{
    for (uint32_t kind = 0; kind <= 12; ++kind)
    {
        c_addon_component component = {.component_type = static_cast<e_addon_component_type>(kind)};
        c_property_rows rows;
        build_addon_component_rows(component, rows);
        EXPECT_GE(rows.size(), 4u) << kind;
        if (component.component_type == zone)
        {
            rows.back().set_choice(rows.back().options.back().value);
            EXPECT_EQ(component.zone_type, 2);
        }
    }
}
