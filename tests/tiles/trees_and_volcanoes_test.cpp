#include "environment/particles/particle_manager.h"
#include "environment/particles/water_trails.h"
#include "foundation/io/archive.h"
#include "foundation/math/random.h"
#include "network/events/object_events.h"
#include "network/events/tile_events.h"
#include "physics/physics_scene_object.h"
#include "scene/objects/marker_objects.h"
#include "tile_world.h"
#include "tiles/volcano_manager.h"

namespace
{

struct forest : tile_world
{
    forest() { plant(); }

    // A row of 60 trees, 3 m apart, well above the sea.
    void plant()
    {
        mm_srand(5);
        for (int i = 0; i < 60; ++i)
            scene.trees->add_tree(1, {3.0 * i, 20, 0});
        cell = scene.trees->cells[0].get();
    }

    void burn(int fire_steps)
    {
        for (int i = 0; i < 30 * fire_steps; ++i)
            scene.trees->update(scene, network, {});
    }

    c_tree_manager::tree_cell* cell = nullptr;
};

using volcanoes = tile_world;

} // namespace

TEST_F(forest, fire_spreads_burns_out_and_a_client_follows)
{
    scene.trees->ignite_nearest_tree(scene, {31, 20, 0}, 5);
    burn(99);
    EXPECT_EQ(cell->burning.size(), 1u) << "a small fire doesn't spread";
    EXPECT_NEAR(scene.trees->get_fire_intensity({30, 20, 0}), 1, 1e-6);
    burn(200);
    EXPECT_GT(cell->burning.size(), 2u);
    EXPECT_TRUE(cell->states[10].flags & c_tree_manager::tree_state::burnt);
    scene.trees->extinguish_all();
    burn(1);
    EXPECT_TRUE(scene.trees->burning_cells.empty());

    const std::vector<c_tree_manager::tree_state> on_server = cell->states;
    restart();
    plant();
    g_is_server = false;
    for (const auto& event : take_events<c_server_to_client_event_update_tree>())
    {
        if (event.mode == 0)
            scene.trees->fell_tree(scene, *cell, event.tree_index, event.falling_tree_id);
        else
            scene.trees->apply_update_tree(scene, e_tree_change{event.mode}, *cell, event.tree_index, event.tree_state);
    }
    for (size_t i = 0; i < on_server.size(); ++i)
        EXPECT_EQ(cell->states[i].can_ignite(), on_server[i].can_ignite()) << i;
    EXPECT_TRUE(cell->burning.empty());
}

TEST_F(forest, water_cools_the_trees_within_reach)
{
    for (const auto& [index, level] : {std::pair(0, 26), {1, 25}, {3, 200}})
        scene.trees->ignite_tree(scene, *cell, index, static_cast<uint8_t>(level));
    const mm_shared_ptr<c_particle_water_trail> jet = scene.water_trails->add_trail(false);
    jet->points.push_back({.position = {1, 20, 0}});
    for (int pass = 0; pass < 2; ++pass) // a drop is used only once
        scene.trees->apply_water(*scene.water_trails);
    EXPECT_EQ(cell->states[0].fire_level, 1);
    EXPECT_EQ(cell->states[3].fire_level, 200);
    EXPECT_EQ(cell->burning.size(), 2u);
}

TEST_F(forest, collision_comes_and_goes_and_fallen_trees_are_limited)
{
    scene.trees->keep_collisions(*scene.physics, {{0, 20, 0}, {1, 21, 1}});
    for (uint32_t i = 0; i < 52; ++i)
        scene.trees->on_tree_contact(scene, *cell, i / 51 ? 0 : i);
    tick(10);
    EXPECT_EQ(scene.physics->capsule_trees.size(), 9u);
    EXPECT_EQ(scene.physics->compound_shapes.size(), 50u);
    EXPECT_EQ(scene.trees->dynamic_trees.front().id, 1u);
    EXPECT_EQ(take_events<c_server_to_client_event_update_tree>().size(), 51u);
    tick();
    EXPECT_TRUE(scene.physics->capsule_trees.empty());
}

TEST_F(forest, players_see_a_trunk_where_a_vehicle_has_pushed_it)
{
    const auto fell_two = [&]
    {
        for (const uint32_t i : {4, 5})
            scene.trees->fell_tree(scene, *cell, i, i);
    };
    fell_two();
    tick(70);
    EXPECT_TRUE(take_events<c_server_to_client_event_load_tree_states>().empty()) << "a tree falls alike everywhere";

    mm_mat4d pushed;
    mat4d_set_rotation(pushed, mat3_from_euler(pi / 2, 0.3f, 0));
    pushed.columns[3].xyz = {40, 21, 6};
    scene.physics->set_transform(scene.trees->find_dynamic_tree(5)->body, pushed);
    tick(10);
    std::vector<c_server_to_client_event_load_tree_states> events =
        take_events<c_server_to_client_event_load_tree_states>();
    ASSERT_EQ(events.size(), 1u);

    restart();
    plant();
    g_is_server = false;
    fell_two();
    const mm_vec3d standing = scene.trees->find_dynamic_tree(4)->body->transform.columns[3].xyz;
    cell->states[1].fire_level = 2;
    mm_byte_stream stream(events[0].tree_states, false);
    scene.trees->read_tree_states(scene, stream);
    EXPECT_FALSE(stream.has_failed());
    const mm_mat4d& seen = scene.trees->find_dynamic_tree(5)->body->transform;
    for (int i = 0; i < 4; ++i)
        EXPECT_LT(vec3d_distance(seen.columns[i].xyz, pushed.columns[i].xyz), 1e-5) << i;
    EXPECT_EQ(scene.trees->find_dynamic_tree(4)->body->transform.columns[3].xyz, standing);
    EXPECT_EQ(cell->states[1].fire_level, 2) << "the fire goes on";
}

TEST_F(forest, only_the_server_fells_and_ignites_in_an_explosion)
{
    for (const bool is_server : {false, true})
    {
        g_is_server = is_server;
        scene.trees->on_explosion(scene, {90, 20, 0}, 200, 1);
        EXPECT_EQ(!scene.trees->dynamic_trees.empty(), is_server);
        EXPECT_EQ(!cell->burning.empty(), is_server);
    }
}

TEST_F(forest, states_are_restored_except_for_changed_cells)
{
    scene.trees->add_tree(1, {250, 20, 0});
    for (const auto& each : scene.trees->cells)
        scene.trees->ignite_tree(scene, *each, 0, 77);
    mm_buffer saved;
    scene.trees->write_tree_states(saved);
    EXPECT_EQ(saved.size, 4u + 12 + 120 + 12 + 2);

    restart();
    plant();
    scene.trees->add_tree(1, {249.99, 20, 0});
    scene.trees->add_tree(1, {250, 20, 0});
    mm_byte_stream stream(saved, false);
    scene.trees->read_tree_states(scene, stream);
    EXPECT_EQ(cell->states[0].fire_level, 0);
    EXPECT_EQ(scene.trees->cells[1]->states[0].fire_level, 77);
    EXPECT_EQ(scene.trees->burning_cells.size(), 1u);
}

TEST_F(volcanoes, eruption_runs_its_course_across_a_save)
{
    load(
        R"(<volcano_markers><volcano radius="20" eruption_radius="640"><transform 31="100"/></volcano></volcano_markers>)");
    const auto run = [&](int ticks)
    {
        for (; ticks > 0; --ticks)
            scene.volcano_manager->update(scene, network);
    };
    ASSERT_TRUE(scene.volcano_manager->erupt_nearest(scene, network, {9000, 0, 0}));
    scene.volcano_manager->find_by_tile({})->trigger_eruption();
    run(990);
    EXPECT_EQ(scene.volcano_manager->find_by_tile({})->get_lava_factor({}), 0);
    run(510);
    EXPECT_EQ(scene.particles->explosion_queue.size(), 1u);
    EXPECT_GT(take_events<c_server_to_client_event_add_object>().size(), 5u) << "lava bombs";
    EXPECT_TRUE(std::ranges::all_of(scene.dynamics->live_objects,
                                    [](const c_pseudo_object* bomb) { return bomb->is_discard; }));
    while (!scene.dynamics->live_objects.empty()) // The tile waits until they are unloaded.
        scene.dynamics->live_objects.pop_front()->destroy_scene_objects(scene);
    go_away();
    EXPECT_FALSE(scene.volcano_manager->erupt_nearest(scene, network, {}));

    mm_archive writer(e_archive_format::xml, true), reader(e_archive_format::xml, false);
    writer.serialize("volcano_manager", *scene.volcano_manager);
    mm_string text;
    writer.get_output_text(text, false);
    restart();
    ASSERT_TRUE(reader.load_text(text));
    reader.serialize("volcano_manager", *scene.volcano_manager);

    const c_volcano_manager::volcano& restored = *scene.volcano_manager->volcanoes.at(0);
    const double front = restored.eruption_anim_next * 630 + 12;
    for (const auto& [point, factor] :
         {std::pair(mm_vec3d{front, 0, 0}, 1.0), {{0, 0, front + 249}, 0.5}, {{0, -15, 0}, 0}, {{0, 100, 0}, 0}})
        EXPECT_NEAR(restored.get_lava_factor(point), factor, 0.001);
    run(510);
    EXPECT_FALSE(restored.is_erupting);
    EXPECT_GT(scene.env_data->volcanic_sources.at(0)->intensity, 0.2f);
}
