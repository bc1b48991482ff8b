// The simple vehicles in tests/support/vehicles do their jobs on a server, as a client sees them, and continue after a
// restart in mid-motion.
#include "environment/ocean/scene_ocean.h"
#include "network/requests/world_requests.h"
#include "server/world/world_session.h"
#include "support/sample_file.h"
#include "vehicle/components/propulsion/component_support.h"
#include "vehicle/propulsion/propulsion_rig.h"

#include "vehicle/components/machinery/electric.h"
#include "vehicle/components/propulsion/couplings/magall.h"
#include "vehicle/components/propulsion/flight/gyro.h"

namespace
{

class sample_vehicles_session : public world_session
{
protected:
    explicit sample_vehicles_session(e_test_world test_world = e_test_world::bare_ocean) : world_session(test_world)
    {
        server.settings.mode.infinite_fuel = server.settings.mode.infinite_batteries = true;
    }

    // Places the vehicle's voxel (0, 0, 0).
    void spawn(const std::string& sample, const mm_mat4d& transform)
    {
        teleport_player(transform.columns[3].xyz + mm_vec3d{5, 2, 5});
        id = place_vehicle(transform, read_sample(sample));
        wait_for_vehicle(id);
    }
    c_scene_vehicle& on_server() const { return *find_vehicle(scene, id); }
    c_scene_vehicle& on_client() const { return *find_vehicle(seen(), id); }

    // The client's copy lags behind by some ticks.
    void expect_same_on_client() const
    {
        for (uint32_t i = 0; i < on_server().bodies.size(); ++i)
        {
            const mm_physics_scene_object &real = object_of(on_server(), i), &copy = object_of(on_client(), i);
            EXPECT_LT(vec3d_distance(place_of(on_server(), i), place_of(on_client(), i)),
                      0.2 + 0.5 * vec3_length(real.linear_velocity))
                << i;
            for (const uint32_t axis : {0, 1})
                EXPECT_GT(vec3d_dot(real.transform.columns[axis].xyz, copy.transform.columns[axis].xyz),
                          0.97 - 0.1 * vec3_length(real.angular_velocity))
                    << i;
        }
    }

    // The vehicle keeps its velocity.
    void restart_in_motion()
    {
        server.save();
        const mm_vec3 velocity = object_of(on_server()).linear_velocity;
        const mm_vec3d position = place_of(on_server());
        std::optional<mm_vec3> restored; // before waves and the drive change it
        after_server_step = [&]
        {
            if (!restored && find_vehicle(scene, id))
                restored = object_of(on_server()).linear_velocity;
        };
        restart();
        EXPECT_TRUE(run_until([&] { return restored.has_value(); }));
        after_server_step = nullptr;
        ASSERT_TRUE(restored);
        EXPECT_LT(vec3_distance(*restored, velocity), 0.01f);
        EXPECT_LT(vec3d_distance(place_of(on_server()), position), 0.5 + vec3_length(velocity));
        wait_for_vehicle(id);
        run(60);
        expect_same_on_client();
    }

    uint32_t id = 0;
};

struct sample_boat_slow : sample_vehicles_session
{
};

// On the start island's ground.
struct sample_vehicles_ashore_slow : sample_vehicles_session
{
    sample_vehicles_ashore_slow() : sample_vehicles_session(e_test_world::islands)
    {
        teleport_player(yard);
        EXPECT_TRUE(run_until(
            [&]
            {
                for (const c_scene* const world : {&scene, &seen()})
                {
                    if (!world->tiles->find_simulating_definition({}))
                        return false;
                }
                return true;
            }));
        run(30);
    }

    // The ground is level here, and free of trees.
    static constexpr mm_vec3d yard = {0, 2, 38};
};

} // namespace

TEST_F(sample_boat_slow, crosses_a_kilometer_and_steers)
{
    spawn("boat", placed_at(sea + mm_vec3d{0, -0.4, 0}));
    const auto travel = [&](double distance) // the waves turn the boat, so its course isn't straight
    {
        for (double traveled = 0; traveled < distance;)
        {
            const mm_vec3d before = place_of(on_server());
            run(600);
            const double way = vec3d_distance(place_of(on_server()), before);
            ASSERT_GT(way, 10) << "it has stopped";
            traveled += way;
            expect_same_on_client();
            teleport_player(place_of(on_server()) + mm_vec3d{10, 1, 0});
        }
    };
    travel(300);
    restart_in_motion();
    travel(700);

    const mm_vec3d forward = object_of(on_server()).transform.columns[2].xyz;
    vehicle_rig::set_input(on_server(), {0, 0, -17}, 0.5f);
    EXPECT_TRUE(
        run_until([&] { return vec3d_dot(object_of(on_server()).transform.columns[2].xyz, forward) < 0; }, 2500));
    expect_same_on_client();
    EXPECT_GT(object_of(on_server()).transform.columns[1].xyz.y, 0.9);
}

TEST_F(sample_vehicles_ashore_slow, car_climbs_the_island_and_brakes_on_its_slope)
{
    // A strip without trees that rises by 6 m within 35 m.
    spawn("car", placed_at({-80, 3.9, 90}));
    ASSERT_TRUE(run_until([&] { return place_of(on_server()).z > 105; }, 1200)) << place_of(on_server()).z;
    expect_same_on_client();
    restart_in_motion();
    ASSERT_TRUE(run_until([&] { return place_of(on_server()).z > 125; }, 1200)) << place_of(on_server()).z;
    EXPECT_GT(place_of(on_server()).y, 8);

    for (const mm_vec3i wheel : {mm_vec3i{-4, 0, -5}, {4, 0, -5}, {-4, 0, 5}, {4, 0, 5}})
        vehicle_rig::set_input(on_server(), wheel, true);
    run(300);
    const mm_vec3d stop = place_of(on_server());
    run(180);
    EXPECT_LT(vec3d_distance(place_of(on_server()), stop), 0.1);
    EXPECT_GT(object_of(on_server()).transform.columns[1].xyz.y, 0.9);
    expect_same_on_client();
}

TEST_F(sample_vehicles_ashore_slow, helicopter_lifts_off_and_hovers_without_turning)
{
    spawn("helicopter", placed_at(yard + mm_vec3d{0, 0.2, 0}));
    ASSERT_TRUE(run_until([&] { return place_of(on_server()).y > 7; }, 1200)) << place_of(on_server()).y;
    expect_same_on_client();
    restart_in_motion();
    get_component<c_scene_vehicle_component_gyro>(on_server(), {0, 1, 0}).inputs[3].value = 0;
    run(300);
    const mm_mat4d before = object_of(on_server()).transform;
    run(600);
    const mm_mat4d& after = object_of(on_server()).transform;
    EXPECT_NEAR(after.columns[3].xyz.y, before.columns[3].xyz.y, 1.5);
    EXPECT_LT(vec3_length(object_of(on_server()).linear_velocity), 0.5f);
    EXPECT_GT(vec3d_dot(after.columns[2].xyz, before.columns[2].xyz), 0.95);
    expect_same_on_client();
}

// So that a pilot can pick somebody up from the sea alone, and that a workbench can spawn it in a berth.
TEST_F(sample_boat_slow, example_helicopter_floats_without_its_pilot)
{
    server.settings.mode.infinite_batteries = false;
    for (const double height : {0.5, 20.0})
    {
        SCOPED_TRACE(height);
        server.ask<c_client_to_server_request_set_weather_parameters>(0.0f, 0.0f, /*wind*/ 0.1f);
        const mm_vec3d start = sea + mm_vec3d{0, height, 0};
        teleport_player(start + mm_vec3d{10, 0, 0});
        id = place_vehicle(placed_at(start), read_example_vehicle("helicopter"));
        wait_for_vehicle(id);
        EXPECT_TRUE(run_until([&] { return place_of(on_server()).y < 1; }, 3000)) << place_of(on_server()).y;
        run(600);
        const auto& battery = get_component<c_scene_vehicle_component_electric>(on_server(), {2, -1, 0});
        const float charge = battery.get_charge();
        run(600);
        EXPECT_GT(battery.get_charge(), charge - 0.0005f) << "the motors have stopped";
        for (const float wind : {0.1f, 0.6f})
        {
            server.ask<c_client_to_server_request_set_weather_parameters>(0.0f, 0.0f, wind);
            double uprightness = 1;
            for (int i = 0; i < 1800; ++i)
            {
                run(1);
                uprightness = std::min(uprightness, object_of(on_server()).transform.columns[1].xyz.y);
            }
            EXPECT_GT(uprightness, 0.8) << wind;
            const mm_vec3d place = place_of(on_server());
            EXPECT_GT(place.y, scene.ocean->get_surface_height(place) - 1.5) << wind;
            EXPECT_LT(vec3d_distance(place, start), 100) << wind;
        }
    }
}

TEST_F(sample_vehicles_ashore_slow, crane_lifts_a_crate)
{
    constexpr mm_vec3i retract = {0, 13, 10}, extend = {-1, 13, 10}, magnet = {0, 9, 10};
    spawn("crane", placed_at(yard + mm_vec3d{0, 0.15, 0}));
    const uint32_t crate =
        scene.dynamics->spawn_object(placed_at(yard + mm_vec3d{0, 0.5, 2.5}), e_dynamic_object_type::loot)->id;
    const auto is_holding = [&](const c_scene_vehicle& crane)
    { return get_component<c_scene_vehicle_component_magall>(crane, magnet).attached_output.value; };
    const auto get_height = [&](const c_scene& world) { return world.dynamics->find_object(crate)->get_position().y; };
    vehicle_rig::set_input(on_server(), extend, true);
    ASSERT_TRUE(run_until([&] { return is_holding(on_server()); }, 900)) << place_of(on_server(), 1).y;
    vehicle_rig::set_input(on_server(), extend, false);
    vehicle_rig::set_input(on_server(), retract, true);
    run(90);
    EXPECT_TRUE(is_holding(on_client()));
    expect_same_on_client();

    restart_in_motion();
    run(150);
    EXPECT_TRUE(is_holding(on_server()) && is_holding(on_client()));
    EXPECT_GT(get_height(scene), yard.y + 1.3);
    EXPECT_NEAR(get_height(seen()), get_height(scene), 0.3);
    expect_same_on_client();
}
