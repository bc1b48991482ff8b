#include "environment/hazards/hazards.h"
#include "foundation/math/transforms.h"
#include "network/events/map_events.h"
#include "network/events/tile_events.h"
#include "scene/objects/light_objects.h"
#include "support/railway.h"
#include "tile_world.h"
#include "tiles/streaming/sea_floor.h"
#include "tiles/tile_grid.h"
#include "tiles/volcano_manager.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "world_objects/mineral_manager.h"

#include <gmock/gmock.h>

using tile_streaming = tile_world;

TEST_F(tile_streaming, follows_a_player_with_hysteresis)
{
    const struct
    {
        double x;
        size_t added, removed, revealed;
    } steps[] = {{0, 25, 0, 25}, {549, 0, 0, 0},       {551, 5, 5, 5},    {460, 0, 0, 0},
                 {440, 5, 5, 0}, {127600, 10, 25, 10}, {1e300, 0, 10, 0}, {-5e8, 0, 0, 0}};
    for (const auto& step : steps)
    {
        player.sync_position.x = step.x;
        tick(4);
        EXPECT_EQ(take_events<c_server_to_client_event_add_tile>().size(), step.added) << step.x;
        EXPECT_EQ(take_events<c_server_to_client_event_remove_tile>().size(), step.removed) << step.x;
        EXPECT_EQ(take_events<c_server_to_client_event_reveal_tile>().size(), step.revealed) << step.x;
        EXPECT_FALSE(scene.tiles->is_any_tile_loading());
    }
    EXPECT_TRUE(scene.physics->triangle_meshes.empty());
}

// A client reports its own position, so one that has been changed could visit thousands of tiles in a minute.
TEST_F(tile_streaming, follows_a_player_who_jumps_far_too_often_later)
{
    for (int i = 1; i <= 100; ++i)
    {
        player.sync_position.x = i % 2 == 0 ? i * 1000 : -i * 1000;
        tick();
    }
    const size_t revealed = take_events<c_server_to_client_event_reveal_tile>().size();
    EXPECT_GT(revealed, 25u);
    EXPECT_LE(revealed, 16u * 25);

    player.waiting_to_spawn = true;
    tick(10);
    EXPECT_TRUE(player.waiting_to_spawn) << "the ground there doesn't load yet";
    network.network_tick += 188;
    tick();
    EXPECT_EQ(player.tile_x, world_to_tile_index(player.sync_position).x);
    EXPECT_FALSE(player.waiting_to_spawn);
}

TEST_F(tile_streaming, island_loads_while_others_come_and_go)
{
    write_tile("island12");
    scene.tiles->load_tile_library(files, nullptr);
    std::vector<c_pseudo_data_tile*> others;
    for (int32_t x = 10; x < 30; ++x)
        others.push_back(scene.tiles->place_tile(scene, {x, 0}, get_tile_path("island12"), true));
    home = scene.tiles->place_tile(scene, {}, get_tile_path("island12"), true);
    home->is_wanted = true;
    int ticks = 0;
    const auto visit_others = [&]
    {
        for (c_pseudo_data_tile* const other : others)
            other->is_wanted = !other->is_simulating();
        scene.tiles->update(scene, network);
        ++ticks;
    };
    EXPECT_TRUE(poll_until([&] { return home->is_simulating() || ticks > 2000; }, visit_others));
    EXPECT_TRUE(home->is_simulating());
}

TEST_F(tile_streaming, answers_each_state_request_once)
{
    load(R"(<lights_omni><light/></lights_omni>)");
    for (int i = 0; i < 1000; ++i)
    {
        scene.tiles->queue_tile_state_request(1, {0, 0});
        scene.tiles->queue_tile_state_request(1, {90, 90});
        scene.tiles->queue_tile_state_request(7, {0, 0});
    }
    tick(2);
    EXPECT_EQ(take_events<c_server_to_client_event_update_tile_state>().size(), 1u);
}

// As after an update of the game data, and after going back.
TEST_F(tile_streaming, state_waits_while_the_definition_is_another_one)
{
    const std::string old_content = R"(<lights_omni><light/></lights_omni>)";
    const std::string new_content = R"(<lights_omni><light/><light/></lights_omni>)";
    load(old_content).omni_lights[0].is_lit = false;
    for (int visit = 0; visit < 3; ++visit)
    {
        SCOPED_TRACE(visit);
        go_away();
        write_tile("island12", new_content);
        c_scene_tile_definition& changed = come_back();
        EXPECT_EQ(changed.omni_lights[0].is_lit, visit == 0);
        EXPECT_TRUE(changed.omni_lights[1].is_lit);
        changed.omni_lights[0].is_lit = false;
        go_away();
        write_tile("island12", old_content);
        EXPECT_FALSE(come_back().omni_lights[0].is_lit);
    }
}

TEST_F(tile_streaming, client_keeps_a_tile_whose_removal_is_cancelled)
{
    load(R"(<lights_omni><light/></lights_omni>)").omni_lights[0].is_lit = false;
    scene.tiles->queue_tile_state_request(1, {0, 0});
    tick();
    const mm_buffer state = take_events<c_server_to_client_event_update_tile_state>().at(0).tile_state;

    restart();
    g_is_server = false;
    c_tile_streaming_manager& tiles = *scene.tiles;
    const auto update = [&] { tiles.update(scene, network); };
    tiles.load_tile_library(files, nullptr);
    tiles.on_event_init_tile(scene, {5, 5}, "../secret.xml", false);
    tiles.on_event_init_tile(scene, {}, get_tile_path("island12"), false);
    tiles.on_event_add_tile({}, false);
    tiles.on_event_add_tile({1, 0}, false);
    const c_pseudo_data_tile& tile = *tiles.find_tile_at({});
    ASSERT_TRUE(poll_until([&] { return tile.state == e_tile_state::waiting_for_state; }, update));
    EXPECT_FALSE(tile.get_definition());

    tiles.queue_tile_removal({1, 0});
    tiles.queue_tile_removal({});
    tiles.on_event_add_tile({}, false);
    update();
    tiles.on_event_update_tile_state(scene, {}, state);
    ASSERT_TRUE(tile.is_simulating());
    EXPECT_FALSE(tile.get_definition()->omni_lights[0].is_lit);
    EXPECT_EQ(tiles.tiles.size(), 1u) << "ocean records go when they leave";
}

TEST_F(tile_streaming, client_finds_workbenches_without_loading_the_tile)
{
    write_tile("island12", R"(<edit_areas><edit_area id="bench"/></edit_areas>
        <interactables><interactable interact_type="2" target_object_id="bench"/></interactables>)");
    g_is_server = false;
    scene.tiles->load_tile_library(files, nullptr);
    scene.tiles->on_event_init_tile(scene, {2, 0}, get_tile_path("island12"), false);
    const c_pseudo_data_tile& tile = *scene.tiles->find_tile_at_index({2, 0});
    ASSERT_EQ(tile.workbenches.size(), 1u);
    EXPECT_EQ(tile.workbenches[0].grid_id, "bench");
}

TEST_F(tile_streaming, client_calms_the_sea_between_islands_as_the_server_does)
{
    mm_ring_queue<c_island_position> islands;
    for (int32_t x = -1; x <= 1; ++x)
        for (int32_t z = -1; z <= 1; ++z)
            islands.push_back({x, z});
    g_is_server = false;
    scene.tiles->on_event_initialise_island_positions(scene, islands);
    EXPECT_EQ(scene.tiles->island_map.data[128 * 256 + 128], 32);
}

TEST_F(tile_streaming, ground_stays_under_live_objects)
{
    load("");
    c_pseudo_object& survivor = scene.dynamics->add_object({}, e_dynamic_object_type::character);
    scene.dynamics->live_objects.push_back(&survivor);
    player.sync_position.x = 5000;
    tick(20);
    EXPECT_EQ(home->state, e_tile_state::simulating);
    scene.dynamics->live_objects.remove_value(&survivor);
    go_away();
}

TEST_F(tile_streaming, sea_animals_that_nobody_met_leave_with_their_tile)
{
    const auto count_animals = [&]
    {
        return std::ranges::count_if(scene.dynamics->objects,
                                     [](const std::unique_ptr<c_pseudo_object>& object)
                                     {
                                         return object->type == e_dynamic_object_type::animal &&
                                                object->get_position().z > 50000 && !object->is_marked_for_removal();
                                     });
    };
    ptrdiff_t most = 0;
    for (int visit = 0; visit < 4; ++visit)
    {
        player.sync_position = {visit % 2 * 10000.0, 0, 80000}; // whales live in the north
        tick(10);
        most = std::max(most, count_animals());
    }
    EXPECT_GT(most, 0);
    player.sync_position = {};
    tick(10);
    EXPECT_EQ(count_animals(), 0);
}

TEST_F(tile_streaming, sea_floor_rises_to_an_island_and_has_collision)
{
    load("", R"(is_island="true" sea_floor_height="-20")");
    tick(2);
    EXPECT_NEAR(scene.sea_floor_height_at({}), -20, 0.001);
    EXPECT_NEAR(scene.tiles->compute_sea_floor_height({9000, 0, 0}), -300, 10);
    EXPECT_NEAR(scene.sea_floor_height_at({499.999, 0, 130}), scene.sea_floor_height_at({500, 0, 130}), 0.01);

    const mm_vec3d point = {1250, 0, -400}; // on a lattice line, where triangles and interpolation agree
    mm_ring_queue<mm_raycast_hit> hits;
    ASSERT_TRUE(scene.physics->raycast_all({point, point - mm_vec3d{0, 500, 0}}, hits, -1, -1));
    EXPECT_NEAR(hits[0].point.y, scene.tiles->compute_sea_floor_height(point), 0.01);
}

TEST_F(tile_streaming, layout_follows_the_seed)
{
    const char* const names[] = {"island_15", "island_13", "oil_rig_playerbase", "island_36_oil_refinery",
                                 "island11",  "island12"};
    for (const char* name : names)
        write_tile(name, "", R"(is_island="true")");
    const auto lay_out = [&](uint32_t seed)
    {
        restart();
        scene.tiles->load_tile_library(files, nullptr);
        scene.tiles->build_world_layout(scene, seed, true);
        std::vector<std::pair<int, int>> cells;
        for (const char* name : names)
        {
            const mm_vec2i cell = scene.tiles->find_nearest_tile_by_name(1e9, {}, get_tile_path(name)).value();
            cells.emplace_back(cell.x, cell.y);
        }
        return cells;
    };
    using cells = std::vector<std::pair<int, int>>;
    EXPECT_EQ(lay_out(1), (cells{{13, -1}, {16, -10}, {7, -8}, {-17, 11}, {0, -1}, {0, 0}}));
    EXPECT_EQ(lay_out(2), (cells{{16, 9}, {19, 18}, {11, 16}, {-1, -12}, {0, -1}, {0, 0}}));
    EXPECT_EQ(scene.env_data->oil_deposits[0].pos.x, 11000) << "the first deposit is under the rig";
    EXPECT_EQ(scene.tiles->island_map.data[128 * 256 + 128], 52);
}

TEST_F(tile_streaming, saved_rocks_follow_the_ground_of_a_changed_island)
{
    write_tile("island12",
               R"(<mineral_rocks><rock><transform 30="40" 31="5"/></rock><rock><transform 30="-90" 31="3"/></rock>
                              <rock ore_type="1"><transform 30="60"/></rock></mineral_rocks>)");
    scene.tiles->load_tile_library(files, nullptr);
    mm_ring_queue<c_mineral_rock>& rocks = scene.mineral_manager->rocks;
    rocks = {{make_translation({-88, 20, 0}), 0, 7, 30}, {make_translation({41, 25, 3}), 0, 0, 50}};
    scene.tiles->build_world_layout(scene, 1, false);
    ASSERT_EQ(rocks.size(), 3u);
    EXPECT_EQ(mat4d_get_translation(rocks[0].transform), (mm_vec3d{40, 5, 0}));
    EXPECT_EQ(rocks[0].count, 0u);
    EXPECT_EQ(rocks[1].count, 7u);
    EXPECT_EQ(rocks[1].cooldown, 30);
    EXPECT_EQ(rocks[2].count, 100u) << "a new one";
}

TEST_F(tile_streaming, routes_avoid_land_and_respect_tags)
{
    write_tile("rock");
    c_tile_streaming_manager& tiles = *scene.tiles;
    tiles.load_tile_library(files, nullptr);
    for (int32_t z = -2; z <= 2; ++z)
        tiles.place_tile(scene, {0, z}, get_tile_path("rock"), true);
    tiles.addon_nodes = {{{-500, 500}, {1}, "canal,precision=0"}, {{500, 500}, {99}, "canal"}};
    tiles.finish_setup();

    mm_ring_queue<mm_vec2> route;
    ASSERT_TRUE(tiles.find_ocean_path({-600, 400}, {1400, 400}, route, {}, {}));
    EXPECT_EQ(route.size(), 3u);
    EXPECT_EQ(route.front(), (mm_vec2{-500, 500}));
    EXPECT_EQ(route.back(), (mm_vec2{1500, 500}));

    route.clear();
    ASSERT_TRUE(tiles.find_ocean_path({-1400, 400}, {1400, 400}, route, {"ocean_path"}, {"canal"}));
    EXPECT_TRUE(std::any_of(route.begin(), route.end(), [](const mm_vec2& point) { return point.y > 2400; }));

    route.clear();
    EXPECT_FALSE(tiles.find_ocean_path({50000, 0}, {}, route, {}, {}));
    EXPECT_EQ(route, (mm_ring_queue<mm_vec2>{{49000, 0}}));
}

TEST_F(tile_streaming, routes_ignore_nodes_of_other_tags_and_networks)
{
    write_tile("rock");
    c_tile_streaming_manager& tiles = *scene.tiles;
    tiles.load_tile_library(files, nullptr);
    tiles.place_tile(scene, {0, 0}, get_tile_path("rock"), true);
    tiles.addon_nodes = {{{0, 0}, {1}, "road,precision=0"},
                         {{0, 200}, {2}, "road,precision=0"},
                         {{300, 200}, {}, "road,precision=0"},
                         {{20, -20}, {4}, "rail"},
                         {{300, 220}, {}, "rail"},
                         {{10, -10}, {6}, "road,ocean_path"},
                         {{40, -40}, {}, "road,ocean_path"},
                         {{300, 250}, {}, "road"}};
    tiles.finish_setup();

    const auto find = [&](const mm_vec2& to, const char* required, const char* excluded = "rail")
    {
        mm_ring_queue<mm_vec2> route;
        const bool is_found = tiles.find_ocean_path({20, -20}, to, route, {required}, {excluded});
        return std::pair(is_found, std::vector<mm_vec2>(route.begin(), route.end()));
    };
    const std::vector<mm_vec2> road = {{0, 0}, {0, 200}, {300, 200}};
    EXPECT_EQ(find({300, 219}, "road"), std::pair(true, road));
    EXPECT_EQ(find({300, 10900}, "road"), std::pair(true, road)) << "as near as possible";
    EXPECT_EQ(find({300, 219}, "canal"), std::pair(false, std::vector<mm_vec2>{{20, -20}}));
    const auto [is_found, sea_route] = find({4400, 400}, "ocean_path");
    EXPECT_TRUE(is_found);
    EXPECT_EQ(sea_route.back(), (mm_vec2{1500, 500}));
}

TEST_F(tile_streaming, shipped_world_has_a_connected_railway_and_solid_islands)
{
    std::filesystem::current_path(original_folder);
    c_tile_streaming_manager& tiles = *scene.tiles;
    tiles.load_tile_library(files, nullptr);
    tiles.build_world_layout(scene, 1, true);
    tiles.spawn_initial_pseudo_objects(scene);
    tiles.finish_setup();
    scene.track_graph->merge_close_nodes();
    scene.track_graph->finish_edges();
    EXPECT_EQ(scene.volcano_manager->volcanoes.size(), 1u);
    for (const int32_t ore : {0, 1, 2, 4, 5})
        EXPECT_GE(std::ranges::count(scene.mineral_manager->rocks, ore, &c_mineral_rock::type), 2) << "ore " << ore;
    EXPECT_NEAR(scene.dynamics->objects.size(), 1660, 400) << "loot on a tenth of the ocean";

    // Lines end only at the stops, some of whose islands aren't shipped.
    const auto& nodes = scene.track_graph->nodes;
    EXPECT_GT(nodes.size(), 1500u);
    EXPECT_LE(std::count_if(nodes.begin(), nodes.end(), [](const auto& node) { return node.edges.size() < 2; }), 14);

    // The railway leads from an island near the start to the southern stops.
    const auto find_stop = [&](const char* name) {
        return tiles.find_nearest_tile_by_name(200000, {}, get_tile_path(name)).value_or(mm_vec2i{-128, -128});
    };
    const mm_vec2i harbor = find_stop("island_harbor_station"), depot = find_stop("mainland_container_depot");
    EXPECT_LT(vec3d_length(tile_index_to_world(harbor)), 10000);
    EXPECT_TRUE(are_connected_by_rails(*scene.track_graph, harbor, depot));
    EXPECT_EQ(tiles.find_tile_at_index(harbor)->workbenches.size(), 1u);

    home = tiles.find_tile_at({});
    come_back();
    EXPECT_EQ(home->workbenches.size(), 2u);
    EXPECT_NE(home->fuel_stations.at(0).vehicle_id, 0u);
    EXPECT_THAT(scene.vehicles->find_record(home->fuel_stations[0].vehicle_id)->custom_tooltip.c_str(),
                testing::HasSubstr("Connect a pipe, or a hose"));
    mm_ring_queue<mm_raycast_hit> hits;
    ASSERT_TRUE(
        scene.physics->raycast_all({tiles.spawn_position, tiles.spawn_position - mm_vec3d{0, 5, 0}}, hits, -1, -1));
    EXPECT_NEAR(hits[0].point.y, 2, 0.01);
}

// In this world, an island fills the only cell through which the line enters the southern stop.
TEST_F(tile_streaming, harbor_line_joins_the_network_behind_a_blocked_stop)
{
    std::filesystem::current_path(original_folder);
    c_tile_streaming_manager& tiles = *scene.tiles;
    tiles.load_tile_library(files, nullptr);
    tiles.build_world_layout(scene, 26388, true);
    scene.track_graph->merge_close_nodes();
    scene.track_graph->finish_edges();
    const auto harbor = tiles.find_nearest_tile_by_name(10000, {}, get_tile_path("island_harbor_station"));
    ASSERT_TRUE(harbor);
    const mm_vec2i southport = {0, -12}, depot = {-3, -15};
    EXPECT_EQ(tiles.find_tile_at_index(southport + mm_vec2i{0, 1})->name, get_tile_path("oil_rig_playerbase"));
    EXPECT_TRUE(are_connected_by_rails(*scene.track_graph, *harbor, southport));
    EXPECT_TRUE(are_connected_by_rails(*scene.track_graph, *harbor, depot));
}

TEST_F(tile_streaming, rods_of_the_oil_rig_base_reach_its_deposit)
{
    std::filesystem::current_path(original_folder);
    c_tile_streaming_manager& tiles = *scene.tiles;
    tiles.load_tile_library(files, nullptr);
    tiles.build_world_layout(scene, 1, true);
    tiles.finish_setup();
    home = tiles.find_tile_at_index(
        tiles.find_nearest_tile_by_name(200000, {}, get_tile_path("oil_rig_playerbase")).value());
    player.sync_position = tile_index_to_world(home->index);
    ASSERT_TRUE(poll_until([&] { return home->is_simulating(); }, [&] { tick(); }));
    const mm_vec3d above_hole = tile_index_to_world(home->index) + mm_vec3d{6, 30, -15};
    mm_ring_queue<mm_raycast_hit> hits;
    ASSERT_TRUE(scene.physics->raycast_all({above_hole, above_hole - mm_vec3d{0, 100, 0}}, hits, -1, -1));
    EXPECT_NEAR(hits[0].point.y, -39, 1.5) << "the deck is open";
    EXPECT_NE(find_oil_below(hits[0].point, *scene.env_data), nullptr);
}
