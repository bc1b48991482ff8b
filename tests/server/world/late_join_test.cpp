// What players see who join a world that has been running.
#include "environment/oil/scene_oil_spill.h"
#include "foundation/math/rigid_transform.h"
#include "network/requests/interaction_requests.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "server/addons/script_session.h"
#include "server/characters/shared_world.h"
#include "server/player/sample_vehicle.h"
#include "server/world/world_session.h"
#include "support/record_copy.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "world_objects/movables/scene_object_movable.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"

#include <random>

namespace
{

class late_join_slow : public testing::Test, public simulated_session
{
protected:
    late_join_slow() : simulated_session(60, 1, e_test_world::islands) {}

    c_scene& scene = *server.application.scene;
    std::mt19937 random{std::getenv("LATE_JOIN_SEED") ? std::atoi(std::getenv("LATE_JOIN_SEED")) : 1u};
    double draw(double low, double high) { return std::uniform_real_distribution(low, high)(random); }

    double get_ground(double x, double z)
    {
        mm_vec3d point{x, -100, z};
        mm_physics_scene_object* object = nullptr;
        scene.physics->raycast_closest({{x, 300, z}, {x, -50, z}}, point, object);
        return point.y;
    }
};

class late_join : public world_session
{
protected:
    const c_scene& join_late(uint64_t account)
    {
        const c_scene& world = *start_client(account).application.scene;
        EXPECT_TRUE(run_until([&] { return world.local_player != nullptr; }));
        return world;
    }
};

} // namespace

TEST_F(late_join, player_sees_holes_a_grown_tornado_and_a_throwing_pose)
{
    const uint32_t ship = add_vehicle(hollow_box(8, 4, 12), sea + mm_vec3d{20, 0, 0});
    c_scene_vehicle_body& hull = *find_vehicle(scene, ship)->bodies[0];
    hull.apply_impact_damage({}, 1e6f, 2);
    ASSERT_EQ(hull.breaches.get().size(), 1u);
    scene.weather->spawn_tornado(sea.x + 1500, 0, sea.z);
    scene.weather->tornadoes[0].active_factor = 1;
    scene.weather->tornadoes[0].lifespan /= 2;
    client->ask<c_client_to_server_request_set_throwing>(true);
    run(10);

    const c_scene& late = join_late(3);
    ASSERT_TRUE(run_until([&] { return find_vehicle(late, ship) != nullptr; }));
    run(2);
    const auto& holes = find_vehicle(late, ship)->bodies[0]->breaches.get();
    ASSERT_EQ(holes.size(), 1u);
    EXPECT_EQ(holes[0].sides.size(), hull.breaches.get()[0].sides.size());
    ASSERT_EQ(late.weather->tornadoes.size(), 1u);
    EXPECT_EQ(late.weather->tornadoes[0].active_factor, 1);
    EXPECT_NEAR(late.weather->tornadoes[0].lifespan, scene.weather->tornadoes[0].lifespan, 0.5);
    EXPECT_TRUE(late.dynamics->find_character(seen().local_player->id)->throwing);
}

// Sitting down turns the character ahead, also where the vehicle loads after it sat down.
TEST_F(late_join, player_sees_where_a_seated_player_looks)
{
    const uint32_t ship =
        add_vehicle(part_at("seat", 0, 0, 0) + part_at("01_block", 0, -1, 0), sea + mm_vec3d{1, 1, 0});
    c_scene_object_character& sitting = *seen().get_local_character();
    client->ask<c_client_to_server_request_attach_character_to_seat>(sitting.record->id,
                                                                     c_component_address{ship, 0, {}});
    ASSERT_TRUE(run_until([&] { return sitting.is_seated(); }, 60));
    run(30);
    client->ask<c_client_to_server_request_set_input_move>(mm_vec2{}, mm_vec2{0.7f, -0.3f});
    run(30);

    const c_scene& late = join_late(3);
    const auto is_seated = [&]
    {
        const c_scene_object_character* const copy = late.dynamics->find_character(sitting.record->id);
        return copy && copy->is_seated();
    };
    ASSERT_TRUE(run_until(is_seated));
    run(30);
    const c_scene_object_character& copy = *late.dynamics->find_character(sitting.record->id);
    EXPECT_NEAR(copy.look_yaw, 0.7f, 0.01);
    EXPECT_NEAR(copy.look_pitch, -0.3f, 0.01);
}

// The server applies a change one update after it has sent it, so a player can connect in between.
TEST_F(late_join, player_gets_rules_that_change_while_they_connect)
{
    for (uint32_t i = 0; i < 8; ++i)
    {
        simulated_machine& late = start_client(10 + i);
        run(i);
        server.ask<c_client_to_server_request_set_daylight_hours>(0.3f, 0.7f, 100 + i);
        ASSERT_TRUE(run_until([&] { return late.application.scene->local_player != nullptr; }));
        run(2);
        EXPECT_EQ(late.settings.mode.day_night_length, 100 + i) << "changed " << i << " updates after the start";
        stop_client(late);
    }
}

// Each rule that can change while players are connected has the server's value for all, and for those who join then.
TEST_F(late_join, every_player_knows_the_rules_that_a_script_sets)
{
    test_addon addon(*scene.scripts);
    connect_addon(*this, addon);
    const std::string names = evaluate_on_server(
        *this, addon,
        "(function() local names = {} for name, value in pairs(server.getGameSettings()) do "
        "if type(value) == 'boolean' then names[#names + 1] = name end end return table.concat(names, ' ') end)()");
    std::istringstream rules(names);
    int count = 0;
    for (std::string name; rules >> name; ++count)
        for (int i = 0; i < 2; ++i)
        {
            SCOPED_TRACE(name);
            const c_game_settings before = server.settings;
            evaluate_on_server(*this, addon,
                               "server.setGameSetting('" + name + "', not server.getGameSettings()." + name + ")");
            EXPECT_EQ(server.settings == before, name == "rogue_mode") << "a dedicated server keeps that one";
            run(15);
            c_game_settings known = client->settings;
            known.mode.despawn_on_leave = server.settings.mode.despawn_on_leave; // only the server uses it
            EXPECT_EQ(write_xml(known), write_xml(server.settings));
        }
    EXPECT_GT(count, 30);

    simulated_machine& late = start_client(20);
    run(3);
    evaluate_on_server(*this, addon, "server.setGameSetting('unlock_all_components', false)");
    ASSERT_TRUE(run_until([&] { return late.application.scene->local_player != nullptr; }));
    run(15);
    EXPECT_EQ(write_xml(late.settings), write_xml(server.settings));
}

TEST_F(late_join, every_player_sees_the_oil_that_a_script_spills)
{
    test_addon addon(*scene.scripts);
    connect_addon(*this, addon);
    const auto get_oil = [](const c_scene& world) { return world.oil_spill->get_oil_amount({3000, 0, 0}); };
    for (const float amount : {50.0f, 20.0f})
    {
        evaluate_on_server(*this, addon,
                           "server.setOilSpill(matrix.translation(3000, 0, 0), " + std::to_string(amount) + ")");
        run(15);
        EXPECT_EQ(get_oil(scene), amount);
        EXPECT_EQ(get_oil(*client->application.scene), amount);
    }
    EXPECT_EQ(get_oil(join_late(20)), 20);
}

TEST_F(late_join, players_see_the_oil_that_leaks_far_away)
{
    const auto get_oil = [](const c_scene& world) { return world.oil_spill->get_oil_amount({90000, 0, 0}); };
    for (int i = 0; i < 50; ++i)
        scene.oil_spill->add_oil(1, /*source*/ 3, {90000, 0, 0});
    run(320);
    EXPECT_EQ(get_oil(scene), 50);
    EXPECT_EQ(get_oil(*client->application.scene), 50);
    scene.oil_spill->add_oil(-30, 3, {90000, 0, 0});
    run(320);
    EXPECT_EQ(get_oil(*client->application.scene), 20);
}

TEST_F(late_join_slow, loose_objects_stay_where_the_server_has_them)
{
    simulated_machine& first = start_client(10);
    shared_world::scene_of(first).is_local_appearance_ready = true;
    ASSERT_TRUE(
        run_until([&] { return shared_world::is_playing(first) && scene.tiles->find_simulating_definition({}); }));
    run(200);
    std::vector<uint32_t> ids;
    int boats = 0;
    while (ids.size() < 200)
    {
        const double x = draw(-250, 250), z = draw(-250, 250), y = get_ground(x, z);
        if (y < 2)
            continue;
        if (boats < 20)
        {
            ++boats;
            place_vehicle(make_rigid_transform({x, y + 3, z}, {}), extend_sample("boat", {}));
            ids.push_back( // a crate falls onto it
                scene.dynamics->spawn_object(make_rigid_transform({x, y + 8, z}, {}), e_dynamic_object_type(2))->id);
            continue;
        }
        const auto type = static_cast<e_dynamic_object_type>(2 + ids.size() % 55);
        c_pseudo_object& object = *scene.dynamics->spawn_object(make_rigid_transform({x, y + 1, z}, {}), type);
        ids.push_back(object.id);
    }
    run(1200);
    line.max_delay_ms = 100;

    simulated_machine& late = start_client(11);
    const c_scene& seen = shared_world::scene_of(late);
    shared_world::scene_of(late).is_local_appearance_ready = true;
    constexpr int settled = 120; // ticks at rest, so that the last movement has arrived
    std::map<uint32_t, int> rest_ticks;
    std::map<uint32_t, double> errors;
    for (int tick = 0; tick < 800; ++tick)
    {
        run(1);
        for (const uint32_t id : ids)
        {
            const c_pseudo_object* const copy = seen.dynamics->find_object(id);
            const c_pseudo_object* const original = scene.dynamics->find_object(id);
            const bool is_at_rest = original && original->live && original->live->is_at_rest();
            rest_ticks[id] = is_at_rest ? rest_ticks[id] + 1 : 0;
            if (copy && rest_ticks[id] > settled)
                errors[id] = max(errors[id], vec3d_distance(copy->get_position(), original->get_position()));
        }
    }
    EXPECT_GT(errors.size(), 150u);
    for (const auto& [id, error] : errors)
        EXPECT_LE(error, 0.1) << "object " << id; // one that is wedged between others trembles a little
    EXPECT_GE(seen.local_vehicles->entries.size(), 20u);
}
