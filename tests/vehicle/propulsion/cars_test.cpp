// Cars built the ways that the editor offers: right wheels as mirror images of the left ones or turned around, and
// front wheels as mirror images of the rear ones.
#include "propulsion_rig.h"
#include "vehicle/components/propulsion/ground/wheel_base.h"

#include <algorithm>

namespace
{
constexpr const char* turned_around_wheel = "0,0,1,1,0,0,0,1,0";
constexpr int32_t axles[] = {-5, 5};

enum class e_build
{
    mirrored_right,
    turned_right,
    mirrored_front,
};

// A frame of shafts with an engine, and a wheel at each corner.
vehicle_design make_car(const std::string& wheel, e_build build)
{
    vehicle_design car;
    car.add("engine", {0, 3, 0}, R"(max_force_scale="1" rps_limit="2")");
    car.fill({0, 0, -2}, {0, 3, -2}, "trans_omni").fill({0, 0, -5}, {0, 0, 5}, "trans_omni");
    for (const int32_t z : axles)
    {
        car.fill({-3, 0, z}, {3, 0, z}, "trans_omni");
        const uint32_t front = build == e_build::mirrored_front && z > 0 ? 1 : 0;
        car.add(wheel, {-4, 0, z}).turn(turned::as_wheel).mirror(front);
        if (build == e_build::turned_right)
            car.add(wheel, {4, 0, z}).turn(turned_around_wheel);
        else
            car.add(wheel, {4, 0, z}).turn(turned::as_wheel).mirror(2 | front);
    }
    return car.fill({-3, 0, -7}, {3, 1, 7});
}

// Each side has a motor of its own, which is attached to the front wheel.
vehicle_design make_car_with_two_motors(const std::string& wheel)
{
    vehicle_design car;
    for (const int32_t side : {-1, 1})
    {
        car.add("motor_large", {4 * side, 0, 3}).turn("0,0,1,0,-1,0,1,0,0").mirror(side > 0 ? 4 : 0);
        for (const int32_t z : {-3, 3})
            car.add(wheel, {5 * side, 0, z}).turn(turned::as_wheel).mirror(side > 0 ? 2 : 0);
        car.fill({std::min(3 * side, 4 * side), 0, -3}, {std::max(3 * side, 4 * side), 0, -3});
    }
    return car.fill({-2, 0, -3}, {2, 1, 4});
}

double get_heading(const c_scene_vehicle& car)
{
    const mm_vec3d& forward = object_of(car).transform.columns[2].xyz;
    return std::atan2(forward.x, forward.z);
}
} // namespace

TEST(car, drives_forward_and_steers_however_its_wheels_were_placed)
{
    for (const char* wheel :
         {"wheel_medium", "wheel_advanced_3", "wheel_advanced_3_sus", "wheel_advanced_5_sus", "wheel_tank_drive_1"})
        for (const e_build build : {e_build::mirrored_right, e_build::turned_right, e_build::mirrored_front})
        {
            SCOPED_TRACE(wheel + std::to_string(static_cast<int>(build)));
            propulsion_rig rig;
            rig.add_ground(10);
            c_scene_vehicle& car = rig.spawn(make_car(wheel, build), {0, 10.8, 0});
            rig.tick(60);
            rig.set_input(car, {0, 3, 0}, 1.0f);
            rig.set_input(car, {0, 3, 0}, true);
            rig.tick(600);
            EXPECT_GT(place_of(car).z, 10);
            EXPECT_NEAR(get_heading(car), 0, 0.03); // small rigid wheels shake, which turns it by chance
            for (const float steering : {0.1f, -0.1f})
            {
                for (const int32_t x : {-4, 4})
                    get_component<c_scene_vehicle_component_wheel_base>(car, {x, 0, 5}).steering_input.value = steering;
                rig.tick(60);
                const double heading = get_heading(car);
                const mm_vec3d start = place_of(car);
                rig.tick(60);
                // All wheels turn at one speed, which resists the turn in proportion to the square of the track width.
                constexpr double wheelbase = 2.5, track_width = 2.75;
                const double expected = vec3d_distance(start, place_of(car)) * std::tan(steering) * wheelbase /
                                        (wheelbase * wheelbase + track_width * track_width);
                EXPECT_NEAR((get_heading(car) - heading) / expected, 1, 0.25);
            }
        }
}

TEST(car, with_a_motor_on_each_side_starts_off_straight_and_turns_alike_to_both_sides)
{
    for (const char* wheel : {"wheel_medium", "wheel_advanced_3", "wheel_advanced_3_sus", "wheel_tank_drive_1"})
    {
        const auto drive = [&](float left, float right)
        {
            propulsion_rig rig;
            rig.add_ground(10);
            c_scene_vehicle& car = rig.spawn(make_car_with_two_motors(wheel), {20, 10.9, 20});
            rig.tick(180);
            const mm_vec3d start = place_of(car);
            rig.set_input(car, {-4, 0, 3}, left);
            rig.set_input(car, {4, 0, 3}, right);
            rig.tick(240);
            EXPECT_GT((place_of(car).z - start.z) / left, 20) << wheel << " " << left;
            return get_heading(car);
        };
        for (const float throttle : {0.05f, 0.1f, 0.2f, -0.1f, -0.2f})
            EXPECT_NEAR(drive(throttle, throttle), 0, 0.05) << wheel << " " << throttle;
        const double to_right = drive(0.1f, 0.05f), to_left = drive(0.05f, 0.1f);
        EXPECT_GT(to_right, 0.1) << wheel;
        EXPECT_NEAR(to_left / to_right, -1, 0.1) << wheel;
    }
}
