#include "foundation/io/archive.h"
#include "scripting/addon_world.h"
#include "support/captured_log.h"
#include "tiles/tree_manager.h"

using testing::ElementsAre;

namespace
{

class addon_manager : public addon_world
{
protected:
    std::vector<std::string> names() const
    {
        std::vector<std::string> found;
        for (const auto& addon : manager.addons)
            found.emplace_back(addon ? addon->name.view() : "-");
        return found;
    }
};

} // namespace

TEST_F(addon_manager, keeps_the_indices_of_a_new_world_whatever_is_missing_later)
{
    for (const char* name : {"b", "a", "not_enabled", "default_landmarks"})
        write_addon(folder.path, name, "");
    manager.scan_addon_folders(files, {"data/missions/late", "rom/data/missions/default_landmarks", "data/missions/b",
                                       "data/missions/default_landmarks", "data/missions/a"});
    EXPECT_THAT(names(), ElementsAre("Landmarks", "b", "default_landmarks", "a"));
    const mm_ring_queue<mm_string> worlds_list = manager.enabled_paths;
    manager.load_addons(files, worlds_list);
    EXPECT_THAT(names(), ElementsAre("Landmarks", "b", "default_landmarks", "a"));

    std::filesystem::remove_all(folder.path + "/data/missions/a");
    write_addon(folder.path, "late", "");
    manager.load_addons(files, worlds_list);
    EXPECT_THAT(names(), ElementsAre("Landmarks", "b", "default_landmarks", "-", "late"));
    EXPECT_EQ(manager.find_addon_index("rom/data/missions/default_landmarks"), 0u);
    EXPECT_FALSE(manager.get_addon(3));
}

TEST_F(addon_manager, reads_nothing_outside_its_folders)
{
    const test_folder elsewhere;
    const std::string outside = write_addon(elsewhere.path, "outside", "");
    write_addon(folder.path, "inside", "");
    std::filesystem::create_directory_symlink(outside, folder.path + "/data/missions/link");
    const mm_ring_queue<mm_string> paths = {outside,
                                            std::filesystem::relative(outside, folder.path).string(),
                                            std::filesystem::relative(outside).string(),
                                            "rom/" + std::filesystem::relative(outside, "rom").string(),
                                            "data/missions/link",
                                            "data\\missions\\inside"};
    manager.load_addons(files, paths);
    EXPECT_THAT(names(), ElementsAre("-", "-", "-", "-", "-", "inside"));
    manager.scan_addon_folders(files, paths);
    EXPECT_THAT(names(), testing::IsEmpty());
}

TEST_F(addon_manager, understands_the_flags_that_authors_write)
{
    std::ofstream(write_addon(folder.path, "camp", "") + "/playlist.xml")
        << R"(<playlist><locations><locations><l is_env_mod="1"><components><c id="1" component_type="3"
        vehicle_is_static="Yes" vehicle_is_editable="ture" is_fire_lit="0"/></components></l></locations></locations>
        </playlist>)";
    const captured_log log;
    manager.load_addons(files, {"data/missions/camp"});
    const auto& location = manager.addons.at(0)->locations.at(0);
    const c_addon_component& truck = location.components.at(0);
    EXPECT_TRUE(location.is_env_mod && truck.vehicle_is_static);
    EXPECT_FALSE(truck.vehicle_is_editable || truck.is_fire_lit);
    EXPECT_THAT(log.text(), testing::HasSubstr("vehicle_is_editable=\"ture\", which counts as false"));
    EXPECT_THAT(log.text(), testing::Not(testing::HasSubstr("static")));
}

TEST_F(addon_manager, reports_only_a_script_that_exists_but_cannot_be_read)
{
    const std::string script = write_addon(folder.path, "camp", "", addon_location("", "")) + "/script.lua";
    std::filesystem::remove(script);
    const captured_log log;
    manager.load_addons(files, {"data/missions/camp"});
    EXPECT_THAT(names(), ElementsAre("camp"));
    EXPECT_EQ(log.text(), "");
    std::filesystem::create_directory(script);
    manager.load_addons(files, {"data/missions/camp"});
    EXPECT_THAT(log.text(), testing::HasSubstr("\"data/missions/camp\" has no readable \"script.lua\""));
}

TEST_F(addon_manager, takes_what_it_can_of_a_bad_playlist)
{
    const auto with_playlist = [&](const char* name, const std::string& text)
    { std::ofstream(write_addon(folder.path, name, "x = 1") + "/playlist.xml") << text; };
    with_playlist("cut", "<playlist name=\"cut\"><locations");
    with_playlist("huge", "<playlist/>" + std::string(33 << 20, ' '));
    with_playlist("liar", "<playlist folder_path=\"/etc\" file_store=\"2\"/>");
    manager.load_addons(files, {"data/missions/cut", "data/missions/huge", "data/missions/liar"});
    ASSERT_THAT(names(), ElementsAre("Unnamed Addon", "-", ""));
    EXPECT_EQ(manager.addons[0]->script_source, "x = 1");
    EXPECT_EQ(manager.addons[2]->folder_path, "data/missions/liar");
    EXPECT_EQ(manager.addons[2]->file_store, mm_file_root::user);
}

TEST_F(addon_manager, reports_the_first_mistake_of_a_playlist)
{
    const std::pair<const char*, const char*> cases[] = {
        {"<addon/>", "<addon> is ignored"},
        {"<playlist><l/></playlist>", "<l> in <playlist>"},
        {"<playlist><locations><l><components><c/></components></l></locations></playlist>", "<l> in <locations>"},
        {"<playlist><locations><locations><l><c/></l></locations></locations></playlist>", "<c> in <l>"},
        {"<playlist><locations><locations><l><components><c><graph_links><l/></graph_links></c></components></l>"
         "</locations></locations></playlist>",
         nullptr},
        {"<playlist><locations><locations><l><components><c id=\"3\" colour=\"1\"/></components></l></locations>"
         "</locations></playlist>",
         "colour in <c id=\"3\"> is ignored"},
        {"<playlist><locations><locations><l><components><c component_type=\"fire\"/></components></l></locations>"
         "</locations></playlist>",
         "component_type=\"fire\" isn't a number"},
        {"<playlist><locations><locations><l><components><c component_type=\"99\"/></components></l></locations>"
         "</locations></playlist>",
         "there is no component_type=\"99\""},
        {"<playlist><locations><locations><l><components><c component_type=\"1\" dynamic_object_type=\"74\"/>"
         "</components></l></locations></locations></playlist>",
         "there is no dynamic_object_type=\"74\""},
        {"<playlist><locations><locations><l><components><c component_type=\"8\" animal_type=\"2\"/></components></l>"
         "</locations></locations></playlist>",
         "there is no animal_type=\"2\""},
        {"<playlist><locations><locations><l><components><c component_type=\"12\" creature_type=\"105\"/></components>"
         "</l></locations></locations></playlist>",
         "there is no creature_type=\"105\""},
        {"<playlist><locations><locations><l is_env_mod=\"true\"><components><c id=\"1\" component_type=\"11\">"
         "<graph_links><l value=\"2\"/></graph_links></c><c id=\"2\"/></components></l></locations></locations>"
         "</playlist>",
         "the link to \"2\" in <c id=\"1\"> is no node of its location"},
        {"<playlist><locations><locations><l name=\"Bay\"><components><c component_type=\"11\"/></components></l>"
         "</locations></locations></playlist>",
         "the nodes in \"Bay\" make no routes"},
        {"<playlist><locations><locations><l><components><c id=\"1\"/><c id=\"2\" "
         "vehicle_parent_id=\"1\"/></components>"
         "</l></locations></locations></playlist>",
         "vehicle_parent_id=\"1\" in <c id=\"2\"> is no vehicle of its location"},
        {"<playlist><locations><locations><l><components><c id=\"1\" component_type=\"3\"/><c id=\"1\" "
         "component_type=\"3\"/><c vehicle_parent_id=\"1\"/></components></l></locations></locations></playlist>",
         "several components have id=\"1\""},
        {"<playlist><locations><locations><l><components><c id=\"1\" component_type=\"3\"/></components></l>"
         "<l><components><c id=\"1\"/></components></l></locations></locations></playlist>",
         "several components have id=\"1\""},
        {"<playlist><locations><locations><l><components><c component_type=\"7\"/></components></l></locations>"
         "</locations></playlist>",
         "component_type=\"7\" does nothing"},
        {"<playlist><locations><locations><l><components><c id=\"4\"><spawn_bounds><min x=\"5\"/><max x=\"-5\"/>"
         "</spawn_bounds></c></components></l></locations></locations></playlist>",
         "the spawn_bounds in <c id=\"4\"> have a larger number in min than in max"},
        {"<playlist><locations><locations><l><components><c id=\"2\" vehicle_parent_id=\"1\"/><c id=\"1\" "
         "component_type=\"3\"/></components></l></locations></locations></playlist>",
         nullptr}};
    for (const auto& [playlist, mistake] : cases)
    {
        std::ofstream(write_addon(folder.path, "camp", "x = 1") + "/playlist.xml") << playlist;
        const captured_log log;
        manager.load_addons(files, {"data/missions/camp"});
        EXPECT_THAT(log.text(), mistake ? testing::HasSubstr(mistake) : testing::HasSubstr("")) << playlist;
        EXPECT_EQ(log.text().empty(), !mistake) << playlist;
    }
}

TEST_F(addon_manager, tells_of_forest_fires_once_they_are_large_and_once_they_are_out)
{
    test_addon addon(*scene.scripts);
    const auto heard = [&]
    {
        manager.track_forest_fires(*scene.trees, *scene.scripts);
        return addon.take_calls();
    };
    for (uint32_t i = 0; i < 6; ++i)
        scene.trees->add_tree(1, mm_vec3d{2, 2, 6} * i);
    c_tree_manager::tree_cell& cell = *scene.trees->cells[0];
    for (uint32_t i = 0; i < 5; ++i)
        scene.trees->ignite_tree(scene, cell, i, 1);
    EXPECT_THAT(heard(), ElementsAre());
    scene.trees->ignite_tree(scene, cell, 5, 1);
    EXPECT_THAT(heard(), ElementsAre("onForestFireSpawned 1 5.0 10.0 15.0"));
    EXPECT_THAT(heard(), ElementsAre());
    scene.trees->extinguish_tree(cell, 5);
    EXPECT_THAT(heard(), ElementsAre());
    scene.trees->burning_cells.clear();
    EXPECT_THAT(heard(), ElementsAre("onForestFireExtinguished 1 5.0 10.0 15.0"));
    EXPECT_THAT(heard(), ElementsAre());
}

TEST(addon_playlist, is_written_as_it_is_read_but_for_retired_components)
{
    const std::string before =
        R"(<playlist file_store="4" name="n"><locations location_id_counter="2" )"
        R"(component_id_counter="9"><locations><l id="2" tile="t" name="l" is_env_mod="true" env_mod_spawn_num="3">)"
        R"(<components><c component_type="10" id="1" cargo_zone_import_cargo_type="a,b" is_fire_lit="false">)"
        R"(<graph_links><l value="7"/></graph_links></c>)";
    const std::string after = R"(<c name="c"><graph_links/></c></components></l></locations></locations></playlist>)";
    mm_archive reader(e_archive_format::xml, false), writer(e_archive_format::xml, true);
    ASSERT_TRUE(reader.load_text(before + R"(<c component_type="9"/>)" + after));
    c_addon addon;
    reader.serialize("playlist", addon);
    ASSERT_EQ(addon.locations.at(0).components.size(), 2u);
    EXPECT_EQ(addon.locations[0].components[0].tags, "a,b");
    writer.serialize("playlist", addon);
    mm_string text;
    writer.get_output_text(text, false);
    EXPECT_THAT(text.c_str(), testing::EndsWith(before + after));
}

TEST(addon_component_type, has_a_look_in_the_editor_even_when_it_is_unknown)
{
    using enum e_addon_component_type;
    EXPECT_EQ(get_addon_component_default_bounds(zone), (mm_aabb{{-5, -2.5, -2.5}, {5, 2.5, 2.5}}));
    EXPECT_EQ(get_addon_component_editor_color(graph_node), (mm_color8{60, 244, 244, 255}));
    EXPECT_EQ(get_addon_component_editor_color(creature), color8_from_hsv(0.8f, 0.75f, 0.95f));
    EXPECT_EQ(get_addon_component_editor_color(e_addon_component_type(13)), color8_from_hsv(0.1f, 0.75f, 0.95f));
}
