#include "propulsion_rig.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/body/links/vehicle_track.h"
#include "vehicle/components/machinery/machinery_component.h"
#include "vehicle/components/propulsion/ground/wheel.h"
#include "vehicle/components/propulsion/ground/wheel_advanced.h"

using advanced_wheel = c_scene_vehicle_component_wheel_advanced;

TEST(advanced_wheel, carries_four_tonnes_at_the_same_height_at_any_physics_rate)
{
    for (const float rate : {60.0f, 120.0f, 180.0f})
    {
        propulsion_rig rig;
        rig.physics_rate = rate;
        rig.add_ground(10);
        c_scene_vehicle& car = rig.spawn(make_cart("wheel_advanced_3_sus", 2), {0, 10.6, 0});
        set_vehicle_mass(rig, car, 4000);
        rig.tick(300);
        for (const mm_vec3i voxel : {mm_vec3i{-5, 0, -5}, {5, 0, 5}})
            EXPECT_NEAR(get_component(car, voxel).get_world_position().y - 10, 0.567, 0.003) << rate;
    }
}

TEST(wheel, rolls_freely_and_brakes)
{
    for (const char* wheel : {"wheel_medium", "wheel_advanced_3_sus", "wheel_advanced_3"})
    {
        propulsion_rig rig;
        rig.add_ground(10);
        c_scene_vehicle& cart = rig.spawn(make_cart(wheel, 3), {0, 10.6, 0});
        rig.tick(60);
        for (int i = 0; i < 60; ++i)
        {
            rig.physics.set_impulse(&object_of(cart), {0, 0, 5 * cart.total_mass}, {}, true);
            rig.tick();
        }
        rig.tick(30);
        EXPECT_GT(object_of(cart).linear_velocity.z, 1.5f) << wheel;
        for (const mm_vec3i voxel : {mm_vec3i{-5, 0, -5}, {5, 0, -5}, {-5, 0, 5}, {5, 0, 5}})
            rig.set_input(cart, voxel, true);
        rig.tick(180);
        EXPECT_LT(speed_of(cart), 0.2f) << wheel;
    }
}

TEST(wheel, warns_if_its_linked_steering_would_only_tilt_it)
{
    constexpr const char* lying = "0,1,0,-1,0,0,0,0,1";
    constexpr mm_vec3i place = {0, 2, 0};
    const struct
    {
        const char* rotation;
        bool is_linked, is_on_joint, is_wrong;
    } cases[] = {{lying, true, false, true},
                 {lying, false, false, false},
                 {lying, true, true, false}, // the joint may turn it upright
                 {turned::as_wheel, true, false, false}};
    for (const char* definition : {"wheel_medium", "wheel_advanced_3", "wheel_tank_drive_1"})
        for (const auto& row : cases)
        {
            propulsion_rig rig;
            vehicle_design design = vehicle_design().add("multibody_robotic_pivot_01_a", {}).make_static();
            if (row.is_on_joint)
                design.next_body().add("multibody_robotic_pivot_01_b", {0, 1, 0});
            design.add(definition, place).turn(row.rotation);
            c_scene_vehicle& vehicle = rig.spawn(design, {0, 20, 0});
            auto& wheel = get_component<c_scene_vehicle_component_wheel_base>(vehicle, place);
            wheel.on_connections_changed(wheel.steering_input.node->position, e_logic_node_type::number, row.is_linked);
            mm_string warning;
            wheel.update_error_tooltip(warning);
            const char* const expected = row.is_wrong ? "Steering only tilts the wheel: turn its mount upright" : "";
            EXPECT_EQ(warning, expected) << definition << row.is_linked << row.is_on_joint;
            EXPECT_EQ(wheel.has_missing_input(), row.is_wrong) << definition;
        }
}

TEST(wheel, warns_if_a_driven_vehicle_has_no_brake)
{
    constexpr mm_vec3i place = {4, 0, 5}, other_place = {-4, 0, -5};
    for (const char* definition : {"wheel_medium", "wheel_advanced_3", "wheel_tank_drive_1"})
        for (const bool has_motor : {false, true})
        {
            propulsion_rig rig;
            c_scene_vehicle& car = rig.spawn(
                make_electric_car(definition, has_motor ? "motor_small" : "01_block").make_static(), {0, 20, 0});
            const auto& wheel = get_component<c_scene_vehicle_component_wheel_base>(car, place);
            auto& other = get_component<c_scene_vehicle_component_wheel_base>(car, other_place);
            const auto get_warning = [&]
            {
                mm_string text;
                wheel.update_error_tooltip(text);
                return text;
            };
            EXPECT_EQ(get_warning(), has_motor ? "Brake not connected" : "") << definition;
            for (const e_logic_node_type type : {e_logic_node_type::on_off, e_logic_node_type::number})
            {
                other.on_connections_changed(other.brake_input.node->position, type, true);
                EXPECT_EQ(get_warning(), "") << definition;
                other.on_connections_changed(other.brake_input.node->position, type, false);
            }
        }
}

// A client's wheel stands at another angle than the server's. That isn't a speed.
TEST(wheel, keeps_its_speed_when_a_state_arrives)
{
    for (const bool is_server : {true, false})
        for (const char* wheel : {"wheel_medium", "wheel_advanced_3"})
        {
            propulsion_rig rig(is_server);
            c_scene_vehicle& car = rig.spawn(make_electric_car(wheel).make_static(), {0, 20, 0});
            const auto& motor = get_component<c_machinery_component>(car, {0, 3, 0});
            rig.set_input(car, {0, 3, 0}, 0.1f);
            rig.tick(600);
            const float speed = motor.shafts[0].flow;
            EXPECT_GT(speed, 0.3f) << wheel;
            for (int delay = 1; delay < 20; ++delay)
                for (const uint32_t part : {c_vehicle_serialize_context::running, c_vehicle_serialize_context::physics})
                {
                    const c_vehicle_serialize_context context = {rig.scene.tech_tree.get(), &rig.physics, 1u << part};
                    const mm_buffer state = car.write_state(context);
                    rig.tick(delay);
                    car.read_state(context, state);
                    for (int tick = 0; tick < 5; ++tick)
                    {
                        rig.tick();
                        ASSERT_NEAR(motor.shafts[0].flow, speed, 0.1f) << wheel << ", delay " << delay;
                    }
                }
        }
}

static void set_brakes(c_scene_vehicle& cart, bool are_on)
{
    for (const int32_t x : {-5, 5})
        for (const int32_t z : {-5, 5})
            vehicle_rig::set_input(cart, {x, 0, z}, are_on);
}

TEST(wheel, holds_a_parked_vehicle_on_a_slope_until_its_brake_is_released)
{
    constexpr const char* wheels[] = {"wheel_medium", "wheel_advanced_3", "wheel_advanced_3_sus", "wheel_tank_drive_1"};
    const struct
    {
        float slope; // radians
        int32_t layers;
    } cases[] = {{0.05f, 1}, {0.35f, 8}};
    for (const char* wheel : wheels)
        for (const auto& row : cases)
        {
            SCOPED_TRACE(wheel + (" " + std::to_string(row.slope)));
            propulsion_rig rig;
            const mm_mat3 slope = propulsion::rotation_x(row.slope);
            rig.physics.set_transform(&rig.add_ground(0), propulsion::make_frame(slope, {0, 20, 0}));
            c_scene_vehicle& cart =
                rig.spawn(make_cart(wheel, row.layers).to_xml(),
                          propulsion::make_frame(slope, slope * mm_vec3{20, 10.7f, 20} + mm_vec3{0, 20, 0}));
            set_brakes(cart, true);
            rig.tick(180);
            const mm_vec3d parked = place_of(cart);
            rig.tick(600);
            EXPECT_LT(vec3d_distance(place_of(cart), parked), 0.05);
            set_brakes(cart, false);
            rig.tick(300);
            EXPECT_GT(vec3d_distance(place_of(cart), parked), 0.5);
        }
}

TEST(wheel, car_with_an_idle_motor_stays_on_level_ground)
{
    for (const float rate : {60.0f, 180.0f})
        for (const int32_t load : {-7, 0, 7})
        {
            propulsion_rig rig;
            rig.physics_rate = rate;
            rig.add_ground(10);
            c_scene_vehicle& car =
                rig.spawn(make_electric_car("wheel_medium").fill({-2, 2, load}, {2, 6, load}), {0, 10.9, 0});
            rig.tick(300);
            const mm_vec3d start = place_of(car);
            rig.tick(3600);
            EXPECT_LT(vec3d_distance(place_of(car), start), 0.05) << rate << " Hz, load at " << load;
        }
}

TEST(advanced_wheel, parked_vehicle_stays_still_on_six_axles)
{
    const struct
    {
        const char* wheel;
        float mass;     // 0: that of the blocks
        int32_t height; // in blocks
        bool brakes;
    } cases[] = {{"wheel_tank_drive_1", 800, 2, false},
                 {"wheel_tank_drive_1", 4000, 2, true},
                 {"wheel_tank_drive_1", 0, 9, false},
                 {"wheel_advanced_3", 4000, 2, false},
                 {"wheel_advanced_3_sus", 4000, 2, false}};
    for (const auto& row : cases)
    {
        propulsion_rig rig;
        rig.add_ground(10);
        vehicle_design design;
        for (int32_t z = -10; z <= 10; z += 4)
        {
            design.add(row.wheel, {-5, 0, z}).turn(turned::as_wheel);
            design.add(row.wheel, {5, 0, z}).turn(turned::as_wheel).mirror(2);
        }
        c_scene_vehicle& car = rig.spawn(design.fill({-4, 0, -12}, {4, row.height - 1, 12}), {0, 10.8, 0});
        if (row.mass > 0)
            set_vehicle_mass(rig, car, row.mass);
        for (int32_t z = -10; z <= 10; z += 4)
            for (const int32_t x : {-5, 5})
                rig.set_input(car, {x, 0, z}, row.brakes);
        rig.tick(600);
        const mm_vec3d before = place_of(car);
        for (int i = 0; i < 600; ++i)
        {
            rig.tick();
            ASSERT_LT(speed_of(car), 0.05f) << row.wheel << " " << row.mass;
        }
        EXPECT_LT(vec3d_distance(place_of(car), before), 0.01) << row.wheel << " " << row.mass;
    }
}

TEST(advanced_wheel, high_tank_comes_to_rest_after_a_drive)
{
    propulsion_rig rig;
    rig.add_ground(10);
    vehicle_design design;
    for (const int32_t z : {-8, -3, 2, 8})
    {
        design.add("wheel_tank_drive_1", {-5, 0, z}).turn(turned::as_wheel);
        design.add("wheel_tank_drive_1", {5, 0, z}).turn(turned::as_wheel).mirror(2);
    }
    const c_scene_vehicle& tank = rig.spawn(design.fill({-4, 0, -10}, {4, 8, 10}), {20, 10.8, 0});
    rig.tick(200);
    rig.physics.set_activate(&object_of(tank));
    rig.physics.set_linear_velocity(&object_of(tank), {0, 0, 5});
    rig.tick(1200);
    for (int i = 0; i < 60; ++i)
    {
        rig.tick();
        ASSERT_LT(speed_of(tank), 0.02f);
    }
}

TEST(advanced_wheel, braked_side_turns_a_tank_with_six_axles)
{
    propulsion_rig rig;
    rig.add_ground(10);
    vehicle_design design;
    for (const int32_t x : {-3, 3})
    {
        design.add("motor_large", {x, 1, -1}).add("gearbox", {x, 1, -2}, R"(gear_ratio_1="7")").turn(turned::back);
        design.add("trans_omni", {x, 1, -3}).fill({x, 0, -12}, {x, 0, 12}, "trans_omni");
    }
    for (int32_t z = -10; z <= 10; z += 4)
    {
        design.add("wheel_tank_drive_1", {-4, 0, z}).turn(turned::as_wheel);
        design.add("wheel_tank_drive_1", {4, 0, z}).turn(turned::as_wheel).mirror(2);
    }
    c_scene_vehicle& tank = rig.spawn(design.fill({-2, 0, -12}, {2, 1, 12}), {0, 10.7, 0});
    set_vehicle_mass(rig, tank, 4000);
    for (const int32_t x : {-3, 3})
        rig.set_input(tank, {x, 1, -1}, 1.0f);
    rig.tick(300);
    rig.set_input(tank, {3, 1, -1}, 0.0f);
    for (int32_t z = -10; z <= 10; z += 4)
        rig.set_input(tank, {4, 0, z}, true);
    rig.tick(300);
    EXPECT_GT(std::abs(object_of(tank).angular_velocity.y), 0.05f);
}

TEST(advanced_wheel, runs_over_loose_things_without_flinging_them_away)
{
    propulsion_rig rig;
    rig.add_ground(10);
    c_scene_vehicle& car = rig.spawn(make_electric_car("wheel_tank_drive_1"), {0, 10.9, 0});
    set_vehicle_mass(rig, car, 4000);
    rig.tick(120);
    const mm_physics_scene_object_box& plank =
        *rig.physics.create_box({-1.25, 10.1, 5}, {0.4f, 0.08f, 0.6f}, 3, 0, 0, false, false);
    rig.set_input(car, {0, 3, 0}, 1.0f);
    for (int i = 0; i < 1500; ++i)
    {
        rig.tick();
        ASSERT_LT(vec3_length(plank.linear_velocity), 10) << i;
    }
    EXPECT_GT(place_of(car).z, 5);
}

TEST(track, runs_backward_below_a_car_that_drives_forward)
{
    propulsion_rig rig;
    rig.add_ground(10);
    c_scene_vehicle& car = rig.spawn(make_electric_car("wheel_tank_drive_1"), {0, 10.9, 0});
    rig.set_input(car, {0, 3, 0}, 0.1f);
    rig.tick(300);
    ASSERT_GT(object_of(car).linear_velocity.z, 0.1f);
    ASSERT_EQ(car.bodies[0]->tracks.size(), 2u); // the right one is mirrored
    for (const std::unique_ptr<c_vehicle_track>& track : car.bodies[0]->tracks)
    {
        const auto find_lowest = [&](double near_z)
        {
            const auto links = track->place_links(track->vertices[0].wheel->prev_rotation);
            const auto rate = [&](const c_vehicle_track::link& link)
            { return link.transform.columns[3].xyz.y * 100 + std::abs(link.transform.columns[3].xyz.z - near_z); };
            return std::ranges::min_element(links, {}, rate)->transform.columns[3].xyz.z;
        };
        const double before = find_lowest(0);
        rig.tick();
        EXPECT_LT(find_lowest(before), before);
    }
}

TEST(track, wraps_the_outer_wheels_of_one_plane_and_shares_their_speed)
{
    propulsion_rig rig;
    vehicle_design design;
    // The order is scrambled, the wheel at (0, 4, 4) is inside the loop, and the last one is in another plane.
    for (const mm_vec3i voxel :
         {mm_vec3i{0, 0, 4}, {0, 8, 12}, {0, 0, 12}, {0, 4, 4}, {0, 0, 0}, {0, 8, 0}, {0, 0, 8}, {5, 0, 0}})
        design.add("wheel_tank_drive_1", voxel).turn(turned::as_wheel);
    c_scene_vehicle& vehicle = rig.spawn(design.make_static(), {0, 20, 0});
    ASSERT_EQ(vehicle.bodies[0]->tracks.size(), 1u);
    const c_vehicle_track& track = *vehicle.bodies[0]->tracks[0];
    EXPECT_EQ(track.vertices.size(), 6u);
    EXPECT_FLOAT_EQ(track.length, 10);
    EXPECT_EQ(track.link_count, 33u + 8);
    EXPECT_EQ(track.place_links(0.1f).size(), track.link_count);

    get_component<advanced_wheel>(vehicle, {}).rotation_speed = 6;
    rig.tick();
    EXPECT_FLOAT_EQ(get_component<advanced_wheel>(vehicle, {0, 8, 12}).rotation_speed, 0.7f);
    EXPECT_EQ(get_component<advanced_wheel>(vehicle, {0, 4, 4}).rotation_speed, 0);
}

TEST(friction_block, shortens_a_slide)
{
    const auto slide = [](const char* pad)
    {
        propulsion_rig rig;
        rig.physics.set_friction(&rig.add_ground(10), 0);
        c_scene_vehicle& sled = rig.spawn(
            vehicle_design().add(pad, {}).turn(turned::upside_down).fill({-2, 0, -2}, {2, 0, 2}), {0, 10.125, 0});
        rig.physics.set_linear_velocity(&object_of(sled), {3, 0, 0});
        rig.tick(90);
        return place_of(sled).x;
    };
    EXPECT_GT(slide("01_block"), 3);
    EXPECT_LT(slide("friction_block"), 1);
}
