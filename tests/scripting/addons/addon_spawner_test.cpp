#include "scripting/addons/addon_spawner.h"

#include "environment/hazards/scene_emitter_registry.h"
#include "foundation/io/archive.h"
#include "scripting/addon_world.h"
#include "scripting/operators/script_operators.h"
#include "support/captured_log.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_grid.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_files.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

#include <set>

using testing::ElementsAre;

namespace
{

class addon_spawner : public addon_world
{
protected:
    // As addon 1, with a file for its vehicle 7.
    void load(const std::string& locations)
    {
        std::ofstream(write_addon(folder.path, "a", "", locations) + "/vehicle_7.xml") << "<vehicle/>";
        manager.load_addons(files, {"data/missions/missing", "data/missions/a"});
    }
    void spawn(const std::string& components)
    {
        load(addon_location("", components));
        ASSERT_EQ(operators.spawn_addon_location(files, 1, 0, place), place);
    }
    const c_pseudo_object& object(uint32_t id) const { return *scene.dynamics->objects[id - 1]; }

    // The tiles of the zones of that name.
    std::vector<mm_vec2i> tiles_of(const char* name) const
    {
        std::vector<mm_vec2i> tiles;
        for (const auto& zone : scene.cargo)
        {
            if (zone->display_name == name)
                tiles.push_back(world_to_tile_index(zone->spawn_position_world));
        }
        return tiles;
    }
    static std::string environment(const std::string& name, const std::string& tile, uint32_t count)
    {
        return addon_location("is_env_mod=\"true\" tile=\"" + tile + "\" env_mod_spawn_num=\"" + std::to_string(count) +
                                  "\"",
                              "<c display_name=\"" + name + "\"/>");
    }

    const mm_mat4d place = get_tile_transform({1, 2});
    c_script_operators operators{scene};
    test_addon addon{*scene.scripts};
};

// A quarter turn about y, which takes +z to +x, 10 m along x.
constexpr const char* turned = R"(<spawn_transform 00="0" 02="-1" 20="1" 22="0" 30="10"/>)";

} // namespace

TEST_F(addon_spawner, makes_each_kind_of_object)
{
    spawn(std::string(R"(<c component_type="1" id="4" dynamic_object_type="25" display_name="Cask">)") + turned +
          R"(<spawn_local_offset z="2"/><spawn_bounds><max x="3"/></spawn_bounds></c>
          <c component_type="2" display_name="Ann" character_outfit_category="5" character_special_outfit="1">)" +
          turned + R"(</c>
          <c component_type="4" is_flare_lit="false" flare_hue="0"/>
          <c component_type="5" zone_radius="4" is_explosion="true" explosion_magnitude="0.5" vehicle_parent_id="3"/>
          <c component_type="6" loot_type="1"/>
          <c component_type="8" animal_type="4"/>
          <c component_type="8" animal_type="5"/>
          <c component_type="7" display_name="Horn"/>
          <c component_type="77"/>)");
    ASSERT_THAT(addon.take_calls(),
                ElementsAre("onSpawnAddonComponent 1 Cask object 1", "onSpawnAddonComponent 2 Ann character 1",
                            "onSpawnAddonComponent 3  flare 1", "onSpawnAddonComponent 4  fire 1",
                            "onSpawnAddonComponent 5  loot 1", "onSpawnAddonComponent 6  animal 1",
                            "onSpawnAddonComponent 7  animal 1", "onSpawnAddonComponent 0 Horn button 1",
                            "onSpawnAddonComponent 0   1"));
    EXPECT_TRUE(scene.cargo.empty());
    for (const auto& made : scene.dynamics->objects)
        EXPECT_TRUE(made->is_mission && made->octree_leaf) << made->id;

    EXPECT_EQ(object(1).type, e_dynamic_object_type(25));
    EXPECT_EQ(object(1).get_position(), (mm_vec3d{1012, 0, 2000}));
    EXPECT_EQ(object(1).bounds.max.x, 3);
    EXPECT_EQ(object(2).transform.columns[2].xyz, (mm_vec3d{0, 0, 1})) << "characters aren't turned";
    EXPECT_EQ(std::tuple(object(2).char_type, object(2).char_outfit, object(2).network_name),
              std::tuple(e_char_type::inactive_npc, 5, "Ann"));
    EXPECT_EQ(object(2).inventory.slots[10].item, c_item_data::inventory_outfit_diving);
    EXPECT_GT(object(2).inventory.slots[10].oxygen, 0);
    EXPECT_EQ(object(3).flare_state, 1);
    EXPECT_EQ(std::tuple(object(4).fire_size, object(4).is_explosion, object(4).explosion_magnitude),
              std::tuple(4, true, 0.5));
    EXPECT_EQ(object(4).fire_vehicle_parent_id, 0u) << "the id of a component is no vehicle's";
    EXPECT_EQ(object(5).loot_type, 1);
    EXPECT_EQ(std::pair(object(6).animal_type, object(6).animal_scale), std::pair(0, 11.0f));
    EXPECT_EQ(object(7).animal_type, 4);
}

TEST_F(addon_spawner, puts_creatures_on_their_feet)
{
    spawn(R"(<c component_type="12" creature_type="105"/><c component_type="12" creature_type="9"/>)");
    EXPECT_THAT(addon.take_calls(), ElementsAre("onSpawnAddonComponent 1  creature 1"));
    EXPECT_EQ(object(1).creature_type, 9);
    EXPECT_NEAR(object(1).get_position().y, 1.22, 1e-5) << "a cow";
}

TEST_F(addon_spawner, leaves_out_what_cannot_be)
{
    spawn(R"(<c component_type="1" dynamic_object_type="74"/><c component_type="8" animal_type="2"/>
             <c component_type="12" creature_type="105"/><c component_type="3" id="8" vehicle_file_name="vehicle_7.xml"/>
             <c component_type="6"><spawn_transform 30="3e38"/></c><c component_type="6"><spawn_transform 00="1e20"/></c>
             <c><spawn_bounds><max x="1e300"/></spawn_bounds></c>)");
    EXPECT_THAT(addon.take_calls(), ElementsAre());
    EXPECT_TRUE(scene.dynamics->objects.empty() && scene.cargo.empty() && scene.vehicles->records.empty());
}

TEST_F(addon_spawner, ties_zones_and_fires_to_the_vehicle_of_their_location)
{
    scene.vehicles->add_record({});
    spawn(R"(<c id="1" vehicle_parent_id="7" name="a,,b" display_name="Deck" zone_radius="3">
                 <vehicle_parent_transform 31="2"/><spawn_bounds><min x="-1"/><max x="4"/></spawn_bounds></c>
             <c component_type="3" id="7" name="tug" vehicle_is_static="true" vehicle_is_transponder_active="true"/>
             <c component_type="5" vehicle_parent_id="7"/><c component_type="6" vehicle_parent_id="7"/>)");
    EXPECT_THAT(addon.take_calls(),
                ElementsAre("onSpawnAddonComponent 0 Deck zone 1", "onVehicleSpawn 2 -1 1000.0 0.0 2000.0 0.0",
                            "onSpawnAddonComponent 2  vehicle 1", testing::_, testing::_));
    c_vehicle_record& vehicle = *scene.vehicles->records[1];
    EXPECT_TRUE(vehicle.is_mission && vehicle.is_static && !vehicle.is_editable && !vehicle.player_created);
    EXPECT_EQ(vehicle.addon_tags, "tug");
    scene.local_vehicles->jobs.finish_all();
    mm_string file;
    EXPECT_TRUE(files.read_user_text_file_bin(get_vehicle_file_path(2), file) && file == "<vehicle/>");
    ASSERT_EQ(scene.env_data->transponders.size(), 1u);
    EXPECT_EQ(scene.env_data->transponders[0]->position, (mm_vec3d{1000, 0, 2000}));
    EXPECT_EQ(object(1).fire_vehicle_parent_id, 2u);
    EXPECT_EQ(object(2).fire_vehicle_parent_id, 0u);

    const auto describe_zone = [&]
    {
        lua_State* const lua = addon.script.get_state();
        lua_newtable(lua);
        scene.cargo[0]->push_zone_table(lua, *scene.dynamics, *scene.vehicles);
        lua_setglobal(lua, "z");
        return addon.evaluate("matrix.position(z.transform)");
    };
    vehicle.transform = get_tile_transform({5, 0});
    vehicle.bounds = {{0, 0, 0}, {8, 0, 0}};
    EXPECT_EQ(describe_zone(), "5000.0 2.0 0.0");
    EXPECT_EQ(
        addon.evaluate("z.name, z.size.x, z.radius, z.type, z.parent_vehicle_id, z.tags_full, #z.tags, z.tags[3]"),
        "Deck 5.0 3.0 0 2 a,,b 3 b");
    vehicle.entry = &scene.local_vehicles->add_entry(vehicle.id, vehicle.transform);
    vehicle.entry->vehicle->add_body(0);
    vehicle.entry->state = e_vehicle_entry_state::ready;
    EXPECT_EQ(describe_zone(), "5004.0 2.0 0.0") << "from the middle of a vehicle that is there";
    vehicle.request_removal();
    EXPECT_EQ(describe_zone(), "1000.0 0.0 2000.0");
}

TEST_F(addon_spawner, gives_each_environment_a_tile_of_its_own_that_it_fits_on)
{
    c_pseudo_data_tile islands[] = {{{3, 0}, "rock"},      {{1, 0}, "rock"},   {{60, 0}, "rock"},
                                    {{100, 0}, "track_1"}, {{0, 2}, "arid_1"}, {{0, 120}, "volcano"},
                                    {{0, 3}, "volcano"}};
    for (c_pseudo_data_tile& island : islands)
        scene.tiles->tiles.push_back(&island);
    load(environment("all", "rock", 0) + environment("rails", "track_1", 3) + environment("dunes", "arid_1", 1) +
         environment("lava", "volcano", 2) + environment("nowhere", "reef", 1) +
         environment("ice", "arctic_ocean", 50) + addon_location("", "<c display_name=\"waiting\"/>") +
         environment("sea", "", UINT32_MAX));
    scene.spawn_addon_location(files, 1);

    EXPECT_THAT(tiles_of("all"), ElementsAre(mm_vec2i{1, 0}, mm_vec2i{3, 0}));
    EXPECT_THAT(tiles_of("rails"), ElementsAre(mm_vec2i{100, 0}));
    EXPECT_THAT(tiles_of("lava"), ElementsAre(mm_vec2i{0, 120}));
    for (const char* name : {"dunes", "nowhere", "waiting"})
        EXPECT_THAT(tiles_of(name), ElementsAre()) << name;
    EXPECT_EQ(tiles_of("ice").size(), 50u);
    for (const mm_vec2i& tile : tiles_of("ice"))
        EXPECT_LE(std::hypot(tile.x, tile.y - 114), 20);
    std::set<std::pair<int, int>> sea;
    for (const mm_vec2i& tile : tiles_of("sea"))
        EXPECT_TRUE(std::hypot(tile.x, tile.y) <= 25 && sea.insert({tile.x, tile.y}).second);
    EXPECT_EQ(sea.size(), 1961u - 4) << "all within 25 km but the islands";
}

TEST_F(addon_spawner, stops_an_addon_that_would_fill_the_memory)
{
    std::string components;
    for (int i = 0; i < 1000; ++i)
        components += "<c><spawn_local_offset x=\"" + std::to_string(i) + "\"/></c>";
    load(addon_location(R"(is_env_mod="true" env_mod_spawn_num="2000")", components));
    scene.spawn_addon_location(files, 1);
    EXPECT_EQ(scene.cargo.size(), c_addon_spawner::max_environment_components / 1000 * 1000);
}

TEST_F(addon_spawner, lays_routes_whose_links_stay_within_each_placement)
{
    load(addon_location(R"(is_env_mod="true" env_mod_spawn_num="2")", R"(<c id="4"/>
        <c component_type="11" id="5" name="deep"><graph_links><l value="9"/><l value="4"/></graph_links></c>
        <c component_type="11" id="9"><spawn_local_offset x="3" z="4"/><graph_links><l value="5"/></graph_links></c>)"));
    scene.spawn_addon_location(files, 1);
    mm_archive writer(e_archive_format::xml, true), reader(e_archive_format::xml, false);
    writer.serialize("scene", scene);
    mm_string text;
    writer.get_output_text(text, false);
    c_scene loaded;
    ASSERT_TRUE(reader.load_text(text));
    reader.serialize("scene", loaded);

    const auto& nodes = loaded.tiles->addon_nodes;
    ASSERT_EQ(nodes.size(), 4u);
    for (uint32_t i = 0; i < 4; ++i)
        EXPECT_THAT(nodes[i].links, ElementsAre(i ^ 1));
    EXPECT_EQ(nodes[2].tags, "deep");
    const mm_vec3d& centre = loaded.cargo[1]->spawn_position_world;
    EXPECT_EQ(nodes[3].pos, (mm_vec2{float(centre.x + 3), float(centre.z + 4)}));
}

TEST_F(addon_spawner, says_which_location_has_no_place)
{
    load(addon_location(R"(name="nowhere" tile="reef" is_env_mod="true" env_mod_spawn_num="1")", "") +
         addon_location(R"(name="sea")", ""));
    const captured_log log;
    scene.spawn_addon_location(files, 1);
    EXPECT_FALSE(operators.spawn_named_addon_location(files, "data/missions/a", "nowhere", {}));
    EXPECT_FALSE(operators.spawn_named_addon_location(files, "data/missions/a", "see", {}));
    EXPECT_TRUE(operators.spawn_named_addon_location(files, "data/missions/a", "sea", {}));
    EXPECT_THAT(log.text(), testing::HasSubstr(R"(can't place its location "nowhere": the world has no tile "reef")"));
    EXPECT_THAT(log.text(), testing::HasSubstr(R"(has no location "see")"));
}

TEST_F(addon_spawner, serves_scripts_by_index_and_by_name)
{
    load(addon_location(R"(name="isle" tile="rock")",
                        std::string(R"(<c component_type="5" name="hot,x" display_name="Pyre">)") + turned + "</c>") +
         addon_location(R"(name="sea")", "<c/>"));
    EXPECT_FALSE(operators.spawn_addon_location(files, 0, 0, place));
    EXPECT_FALSE(operators.spawn_addon_location(files, 1, 2, place));
    EXPECT_FALSE(operators.spawn_named_addon_location(files, "data/missions/a", "isle", {})) << "it has no tile";
    EXPECT_FALSE(operators.spawn_named_addon_location(files, "data/missions/a", "lake", place));
    for (int i = 0; i < 20; ++i)
    {
        const auto found = operators.spawn_named_addon_location(files, "data/missions/a", "sea", {});
        ASSERT_TRUE(found);
        EXPECT_TRUE(std::any_of(scene.cargo.begin(), scene.cargo.end(),
                                [&](const auto& component)
                                { return component->transform == *found; })); // a place may be drawn twice
        EXPECT_LE(vec3d_length(mat4d_get_translation(*found)), 8000);
    }

    lua_State* const lua = addon.script.get_state();
    const uint32_t vehicle_id = scene.vehicles->add_record({}).id;
    EXPECT_FALSE(operators.spawn_addon_component(lua, files, 1, 0, 1, place, 0));
    ASSERT_TRUE(operators.spawn_addon_component(lua, files, 1, 0, 0, place, vehicle_id));
    lua_setglobal(lua, "c");
    EXPECT_EQ(addon.evaluate("c.id, c.type, c.display_name, c.tags_full, c.tags[2], c.transform[13]"),
              "1 fire Pyre hot,x x 1000.0");
    EXPECT_EQ(object(1).transform, place) << "not where it lies in its location";
    EXPECT_EQ(object(1).fire_vehicle_parent_id, vehicle_id);
}

TEST_F(addon_spawner, attaches_a_scripted_fire_where_it_was_lit)
{
    c_vehicle_record& vehicle = scene.vehicles->add_record(place);
    vehicle.bounds = {{0, 0, 0}, {8, 2, 0}};
    const c_pseudo_object* const fire = operators.spawn_fire(place, {1, 0.5f, true, false, vehicle.id, 1, 1});
    EXPECT_EQ(fire->parent_relative_transform.columns[3].xyz, (mm_vec3{-4, -1, 0})) << "from the middle of the bounds";
}

TEST_F(addon_spawner, remembers_what_a_test_location_has_spawned)
{
    load(addon_location(R"(id="3")", R"(<c id="5"/><c component_type="3" id="7"/><c component_type="6"/>)"));
    EXPECT_FALSE(scene.spawn_test_location(files, "data/missions/a", mm_file_root::user, 4));
    EXPECT_TRUE(scene.spawn_test_location(files, "data/missions/a", mm_file_root::user, 3));
    EXPECT_THAT(scene.test_location.zones, ElementsAre(5));
    EXPECT_THAT(scene.test_location.vehicles, ElementsAre(1));
    EXPECT_THAT(scene.test_location.objects, ElementsAre(1));
}
