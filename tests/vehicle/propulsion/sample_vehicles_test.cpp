// The simple vehicles in tests/support/vehicles do their jobs, also across a save and reload in mid-motion.
#include "propulsion_rig.h"
#include "vehicle/components/propulsion/couplings/magall.h"
#include "vehicle/components/propulsion/flight/gyro.h"
#include "vehicle/components/propulsion/ground/wheel_base.h"

static double heading_of(const c_scene_vehicle& vehicle)
{
    const mm_vec3d& forward = object_of(vehicle).transform.columns[2].xyz;
    return std::atan2(forward.x, forward.z);
}

static c_scene_vehicle* reload_in_motion(propulsion_rig& rig, c_scene_vehicle* vehicle, float tolerance)
{
    const mm_vec3 velocity = object_of(*vehicle).linear_velocity;
    vehicle = &rig.reload(*vehicle);
    rig.tick(5);
    EXPECT_LT(vec3_distance(object_of(*vehicle).linear_velocity, velocity), tolerance);
    return vehicle;
}

TEST(sample_vehicles_slow, boat_crosses_a_kilometer_and_steers)
{
    propulsion_rig rig;
    // Clear of the physics scene's anchor box at the origin.
    c_scene_vehicle* boat = &rig.spawn_sample("boat", {3000, -0.4f, 0});
    rig.tick(900);
    EXPECT_GT(speed_of(*boat), 3);
    boat = reload_in_motion(rig, boat, 0.2f);
    ASSERT_TRUE(rig.run_until([&] { return place_of(*boat).z > 1000; }, 20000))
        << place_of(*boat).z << " " << place_of(*boat).x << " " << speed_of(*boat);
    const double heading = heading_of(*boat);
    rig.set_input(*boat, {0, 0, -17}, 0.5f);
    EXPECT_TRUE(rig.run_until([&] { return std::abs(heading_of(*boat) - heading) > pi / 2; }, 1800));
    EXPECT_GT(object_of(*boat).transform.columns[1].xyz.y, 0.9);
}

TEST(sample_vehicles, car_climbs_a_slope_and_brakes_on_it)
{
    propulsion_rig rig;
    const mm_mat3 slope = propulsion::rotation_x(-0.15f);
    rig.physics.set_transform(&rig.add_ground(0), propulsion::make_frame(slope, {0, 20, 0}));
    c_scene_vehicle* car = &rig.spawn_sample("car", {0, 30.9f, 0});
    rig.tick(300);
    car = reload_in_motion(rig, car, 0.5f);
    rig.tick(120);
    EXPECT_GT(place_of(*car).y, 36) << place_of(*car).z;

    for (const mm_vec3i wheel : {mm_vec3i{-4, 0, -5}, {4, 0, -5}, {-4, 0, 5}, {4, 0, 5}})
        rig.set_input(*car, wheel, true);
    rig.tick(300);
    const mm_vec3d stop = place_of(*car);
    rig.tick(120);
    EXPECT_LT(vec3d_distance(place_of(*car), stop), 0.1);
    EXPECT_GT(object_of(*car).transform.columns[1].xyz.y, 0.9);
}

TEST(sample_vehicles, car_steers)
{
    propulsion_rig rig;
    rig.add_ground(10);
    const c_scene_vehicle& car = rig.spawn_sample("car", {0, 10.9f, 0});
    rig.tick(120);
    for (const int32_t x : {-4, 4})
        get_component<c_scene_vehicle_component_wheel_base>(car, {x, 0, 5}).steering_input.value = 0.3f;
    EXPECT_TRUE(rig.run_until([&] { return heading_of(car) > pi / 2; }, 900)) << heading_of(car);
}

TEST(sample_vehicles, helicopter_lifts_off_and_hovers)
{
    propulsion_rig rig;
    rig.add_ground(10);
    c_scene_vehicle* helicopter = &rig.spawn_sample("helicopter", {0, 10.2f, 0});
    ASSERT_TRUE(rig.run_until([&] { return place_of(*helicopter).y > 15; }, 900)) << place_of(*helicopter).y;
    helicopter = reload_in_motion(rig, helicopter, 0.5f);
    get_component<c_scene_vehicle_component_gyro>(*helicopter, {0, 1, 0}).inputs[3].value = 0;
    rig.physics.set_angular_velocity(&object_of(*helicopter), {0.3f, 0, -0.3f});
    rig.tick(300);
    const mm_vec3d start = place_of(*helicopter);
    rig.tick(600);
    EXPECT_NEAR(place_of(*helicopter).y, start.y, 1.5);
    EXPECT_LT(speed_of(*helicopter), 0.5f);
}

TEST(sample_vehicles, crane_lifts_a_crate)
{
    constexpr mm_vec3i retract = {0, 13, 10}, extend = {-1, 13, 10};
    propulsion_rig rig;
    rig.add_ground(10);
    const mm_physics_scene_object& crate = rig.add_crate({0, 10.3, 2.5}, 30);
    c_scene_vehicle* crane = &rig.spawn_sample("crane", {0, 10.125f, 0});
    const auto is_holding = [&] {
        return get_component<c_scene_vehicle_component_magall>(*crane, {0, 9, 10}).joint != nullptr;
    };
    rig.set_input(*crane, extend, true);
    ASSERT_TRUE(rig.run_until(is_holding, 600)) << place_of(*crane, 1).y;
    rig.set_input(*crane, extend, false);
    rig.set_input(*crane, retract, true);
    rig.tick(90);
    crane = &rig.reload(*crane);
    rig.tick(150);
    EXPECT_TRUE(is_holding());
    EXPECT_GT(propulsion::position_of(crate).y, 11.3);
}
