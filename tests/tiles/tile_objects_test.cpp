#include "environment/weather/scene_weather.h"
#include "foundation/io/archive.h"
#include "scene/ladder_list.h"
#include "scene/objects/area_objects.h"
#include "scene/objects/light_objects.h"
#include "scene/objects/logic_objects.h"
#include "scene/objects/marker_objects.h"
#include "scene/objects/scenery_objects.h"
#include "support/captured_log.h"
#include "tile_world.h"
#include "vehicle/assembly/vehicle_record_list.h"

#include <gmock/gmock.h>

namespace
{

struct tile_objects : tile_world
{
    c_scene_tile_definition& load_door()
    {
        mm_buffer cube;
        cube.resize(200);
        mm_byte_stream stream(cube, true);
        uint16_t header[] = {0, 0, 0, /*parts*/ 1, /*points*/ 8};
        for (uint16_t& word : header)
            stream.serialize(word);
        for (int i = 0; i < 8; ++i)
        {
            mm_vec3 corner = {i & 1 ? 1.0f : -1.0f, i & 2 ? 1.0f : -1.0f, i & 4 ? 1.0f : -1.0f};
            stream.serialize(corner);
        }
        EXPECT_FALSE(files.write_file(mm_file_root::rom, "cube.phys", cube));
        return load(R"(<physics_objects><physics_object id="door" file_name="cube.phys"/></physics_objects>
            <tile_markers><markers id="a"/><markers id="b"><transform 31="4"/></markers></tile_markers>
            <door_logic_nodes><logic id="motor" target_movable="door" target_a="a" target_b="b" anim_duration="4"
                anim_delay="2"/></door_logic_nodes>
            <interactables><interactable target_object_id="motor"/></interactables>)");
    }

    bool is_blocked(double height)
    {
        mm_ring_queue<mm_raycast_hit> hits;
        return scene.physics->raycast_all({{-5, height, 0}, {5, height, 0}}, hits, -1, -1);
    }
};

} // namespace

TEST_F(tile_objects, door_opens_and_stays_open_after_a_reload)
{
    c_scene_tile_definition& tile = load_door();
    EXPECT_TRUE(is_blocked(0));
    EXPECT_FALSE(is_blocked(4));
    tile.interactables[0].toggle();
    tick(2);
    EXPECT_EQ(tile.door_logic[0].pos_factor, 0);
    tile.interactables[0].toggle(); // ignored while the door moves
    tick(5);
    EXPECT_FALSE(is_blocked(0));
    EXPECT_TRUE(is_blocked(4));

    go_away();
    EXPECT_FALSE(is_blocked(4));
    come_back();
    EXPECT_FALSE(is_blocked(0));
    EXPECT_TRUE(is_blocked(4));
}

TEST_F(tile_objects, state_survives_a_failed_write)
{
    load_door().interactables[0].toggle();
    tick(7);
    std::ofstream("working_server") << "a file where the folder should be";
    const captured_log log;
    go_away();
    EXPECT_THAT(log.text(), testing::HasSubstr("Cannot write the tile state"));
    EXPECT_FALSE(home->get_unsaved_state_file(*scene.physics).empty());
    come_back();
    EXPECT_TRUE(is_blocked(4));

    std::filesystem::remove("working_server");
    go_away();
    EXPECT_TRUE(home->get_unsaved_state_file(*scene.physics).empty());
    restart();
    load_door();
    EXPECT_TRUE(is_blocked(4));
}

TEST_F(tile_objects, state_of_a_changed_tile_file_is_ignored)
{
    load(R"(<lights_omni><light/></lights_omni>)").omni_lights[0].is_lit = false;
    go_away();
    restart();
    EXPECT_TRUE(load(R"(<lights_omni><light/><light/></lights_omni>)").omni_lights[0].is_lit);
}

TEST_F(tile_objects, new_decorations_change_neither_the_state_nor_the_numbers_of_others)
{
    c_scene_tile_definition& before = load(R"(<lights_omni><light/></lights_omni><ladders><ladder/></ladders>)");
    before.omni_lights[0].is_lit = false;
    const uint32_t ladder_number = before.ladders[0].object_index;
    go_away();
    restart();
    const c_scene_tile_definition& after = load(R"(<meshes><mesh is_decoration="true"/></meshes>
        <lights_omni><light is_decoration="true"/><light/></lights_omni><ladders><ladder/></ladders>)");
    EXPECT_TRUE(after.omni_lights[0].is_lit);
    EXPECT_FALSE(after.omni_lights[1].is_lit);
    EXPECT_EQ(after.ladders[0].object_index, ladder_number);
    EXPECT_EQ(after.find_object(ladder_number), &after.ladders[0]);
}

TEST_F(tile_objects, default_vehicle_is_kept_until_it_is_removed)
{
    std::filesystem::create_directories("rom/data/debris");
    std::ofstream("rom/data/debris/pump.xml") << "<vehicle/>";
    load(R"(<edit_areas><edit_area id="fuel" is_static="true" default_vehicle="pump"/></edit_areas>)");
    const auto visit_again = [&]
    {
        go_away();
        return come_back().edit_areas[0].spawned_static_vehicle_id;
    };
    ASSERT_EQ(scene.vehicles->records.size(), 1u);
    c_vehicle_record& first = *scene.vehicles->records[0];
    EXPECT_EQ(visit_again(), first.id);
    first.request_removal();
    const uint32_t second = visit_again();
    ASSERT_EQ(scene.vehicles->records.size(), 2u);
    EXPECT_EQ(second, scene.vehicles->records[1]->id);
    EXPECT_FALSE(scene.vehicles->records[1]->remove_requested);
}

TEST_F(tile_objects, purchase_unlocks_the_workbench_and_lowers_the_sign_once)
{
    EXPECT_FALSE(load(R"(<interactables><interactable id="p" interact_type="3"/>
            <interactable interact_type="2" purchase_interactable_id="p"/></interactables>
        <meshes><mesh parent_id="p"><transform 31="5"/></mesh></meshes><fires><fire/></fires>)",
                      R"(is_purchasable="true")")
                     .interactables[1]
                     .is_enabled);
    home->purchase(*scene.physics);
    for (int visit = 0; visit < 3; ++visit)
    {
        go_away();
        EXPECT_TRUE(come_back().interactables[1].is_enabled);
    }
    go_away();

    mm_buffer file;
    ASSERT_TRUE(files.read_user_file("working_server/tiles/tile_0000_0000.bin", file));
    ASSERT_EQ(file.size, 113u);
    EXPECT_THAT(std::vector(file.data + 25, file.data + 29), testing::ElementsAre(1, 0, 0, 1));
    double height = 0;
    std::memcpy(&height, file.data + 37, sizeof(height));
    EXPECT_EQ(height, -995);
    EXPECT_EQ(get_tile_file_path({-3, 12}), "working_server/tiles/tile_n0003_0012.bin");
}

TEST_F(tile_objects, cycles_of_parents_and_targets_are_broken)
{
    const captured_log log;
    c_scene_tile_definition& tile = load(R"(<meshes><mesh id="a" parent_id="b"/><mesh id="b" parent_id="a"/></meshes>
        <interactables><interactable id="i" target_object_id="s"/></interactables>
        <hangar_door_logic_nodes><logic id="s" target_id_0="i" target_id_1="s"/></hangar_door_logic_nodes>)");
    tile.interactables[0].use_alternate();
    tile.interactables[0].toggle();
    tick(3);
    EXPECT_FALSE(tile.static_meshes[1].parent);
    EXPECT_FALSE(tile.hangar_door_logic[0].targets[0]);
    EXPECT_EQ(std::ranges::count(log.text(), '\n'), 3);
}

TEST_F(tile_objects, light_flashes_and_switch_fires_after_its_delay)
{
    c_scene_tile_definition& tile = load(R"(<lights_omni><light id="beacon"/><light id="lamp"/></lights_omni>
        <light_logic_nodes><logic target="beacon" is_on="true" is_flashing="true" flash_on_duration="2"
            flash_off_duration="3"/><logic id="lamp_logic" target="lamp"/></light_logic_nodes>
        <hangar_door_logic_nodes><logic target_id_3="lamp_logic" trigger_on_delay="5" cooldown_time="10"/>
        </hangar_door_logic_nodes>)");
    std::string beacon, lamp;
    for (int i = 0; i < 24; ++i)
    {
        if (i == 0 || i == 10 || i == 17)
            tile.hangar_door_logic[0].toggle();
        beacon += tile.omni_lights[0].is_lit ? '#' : '.';
        lamp += tile.omni_lights[1].is_lit ? '#' : '.';
        tick();
    }
    EXPECT_EQ(beacon, "###...###...###...###...");
    EXPECT_EQ(lamp, "......#################.");
}

TEST_F(tile_objects, fire_spreads_within_reach_and_water_puts_it_out)
{
    c_scene_tile_definition& tile = load(R"(<fires><fire magnitude="1" size="2"/>
        <fire size="3"><transform 30="9.9"/></fire><fire size="3"><transform 30="-10"/></fire></fires>)");
    tick();
    EXPECT_EQ(tile.fires[1].magnitude, 0.001f);
    EXPECT_FALSE(tile.fires[2].source->is_lit);
    tile.fires[0].source->lost_to_water = 2;
    tick();
    EXPECT_EQ(tile.fires[0].magnitude, 0);
}

TEST_F(tile_objects, unloading_releases_everything)
{
    c_scene_tile_definition& tile = load(R"(<ladders><ladder height="4"/></ladders>
        <mission_zones><zone/><zone zone_type="4"/></mission_zones>
        <physics_dynamics><physics_object mass="5"><size x="1" y="1" z="1"/></physics_object></physics_dynamics>
        <meshes><mesh seasonal_flags="4"/></meshes>)");
    EXPECT_TRUE(tile.static_meshes.empty()) << "out of season";
    EXPECT_EQ(scene.weather->shelter_zones.size(), 1u);
    EXPECT_EQ(scene.physics->boxes.size(), 2u);
    const mm_shared_ptr<c_scene_ladder_segment> climbed = scene.ladders->segments.at(0);
    EXPECT_EQ(climbed->reach, 6);

    go_away();
    tick(2);
    EXPECT_FALSE(climbed->object);
    EXPECT_TRUE(scene.weather->shelter_zones.empty());
    EXPECT_TRUE(scene.physics->boxes.empty());
    EXPECT_EQ(scene.env_data->heat_sources.at(0).owner_count(), 1);
    EXPECT_EQ(scene.physics->triangle_meshes.size(), 25u * 4);
}

TEST_F(tile_objects, placed_definition_is_written_in_tile_coordinates)
{
    c_scene_tile_definition tile, copy;
    ASSERT_TRUE(tile.parse(R"(<definition purchase_cost="7"><lights_omni><light/></lights_omni>
        <meshes><mesh id="m" file_name="a\b"><transform 30="10" 31="5" 32="20"/></mesh><mesh parent_id="m"/></meshes>
        <edit_areas><edit_area grid_size="5"/></edit_areas></definition>)"));
    tile.place_in_world(scene, {2, -3});
    EXPECT_EQ(tile.static_meshes[0].get_position(), (mm_vec3d{2010, 5, -2980}));
    EXPECT_EQ(tile.find_object(3), &tile.omni_lights[0]);

    mm_archive archive(e_archive_format::xml, true);
    archive.serialize("definition", tile);
    mm_string text;
    archive.get_output_text(text, false);
    ASSERT_TRUE(copy.parse(text));
    EXPECT_EQ(copy.static_meshes[0].get_position(), (mm_vec3d{10, 5, 20}));
    EXPECT_EQ(copy.static_meshes[0].file_name, "a/b");
    EXPECT_EQ(copy.edit_areas[0].size, (mm_vec3{0.75f, 0.25f, 1.75f}));
    EXPECT_EQ(copy.purchase_cost, 7u);

    EXPECT_TRUE(tile.remove_object(tile.static_meshes[0], *scene.physics, *scene.ladders));
    EXPECT_FALSE(tile.static_meshes[0].parent);
}
