// Planes as players build them, on ground like that of the islands.
#include "physics/shapes/physics_mesh_data.h"
#include "propulsion_rig.h"

namespace
{
struct c_plane_plan
{
    const char* wheel;
    bool has_tail_wheels;
    int32_t propellers, size;
};

constexpr int32_t engine_z = 3;
int32_t engine_x(const c_plane_plan& plan, int32_t i)
{
    return plan.propellers == 1 ? 0 : 6 * (2 * i - 1);
}

// An airframe of foam on two wheels near its center of mass and two more at the nose or the tail.
vehicle_design make_plane(const c_plane_plan& plan)
{
    constexpr mm_vec3i battery = {0, 1, -4};
    const int32_t half_span = 12 * plan.size, tail = -10 * plan.size, nose = 5 * plan.size;
    vehicle_design plane;
    plane.add("battery_small", battery).add("control_surface_medium", {0, 1, tail});
    for (int32_t i = 0; i < plan.propellers; ++i)
    {
        const mm_vec3i motor = {engine_x(plan, i), 1, engine_z};
        plane.add("motor_large", motor).turn(turned::back);
        plane.add("aircraft_propeller", motor + mm_vec3i{0, 0, 1}).turn(turned::z_down);
        plane.link(battery, motor, e_logic_node_type::electric);
    }
    const auto add_wheels = [&](int32_t x, int32_t z)
    {
        plane.add(plan.wheel, {-x, -3, z}).turn(turned::as_wheel);
        plane.add(plan.wheel, {x, -3, z}).turn(turned::as_wheel).mirror(2);
        plane.fill({1 - x, -3, z}, {x - 1, -3, z}).fill({0, -2, z}, {0, -1, z});
    };
    add_wheels(4, plan.has_tail_wheels ? 3 : -3);
    add_wheels(2, plan.has_tail_wheels ? tail + 3 : nose);
    plane.fill({0, 0, tail}, {0, 0, nose}, "float_block");
    return plane.fill({-half_span, 0, -2}, {half_span, 0, 2}, "float_block");
}

void add_runway(mm_physics_scene& physics, float height)
{
    std::vector<mm_vec3> corners;
    for (float z = -30; z < 300; z += 10)
        for (const mm_vec2& corner : {mm_vec2{-50, 0}, {50, 0}, {-50, 10}, {50, 0}, {50, 10}, {-50, 10}})
            corners.push_back({corner.x, height, z + corner.y});
    auto mesh = std::make_unique<mm_physics_scene_object_triangle_mesh>(mm_vec3d{}, 0.0f, 0, 0);
    mesh->build_shape(corners);
    auto set = std::make_unique<mm_physics_mesh_data>();
    set->mesh_objects.push_back(mesh.release());
    set->update_bounds();
    physics.add_triangle_mesh_set(std::move(set));
}
} // namespace

TEST(take_off, planes_run_straight_while_nobody_steers)
{
    for (const c_plane_plan& plan : {c_plane_plan{"wheel_medium", false, 2, 1},
                                     {"wheel_medium", true, 1, 1},
                                     {"wheel_advanced_3", false, 2, 2},
                                     {"wheel_advanced_3_sus", true, 1, 1},
                                     {"wheel_advanced_5_sus", false, 2, 2}})
    {
        SCOPED_TRACE(testing::Message() << plan.wheel << (plan.has_tail_wheels ? " at the tail" : " at the nose"));
        propulsion_rig rig;
        add_runway(rig.physics, 10);
        c_scene_vehicle& plane = rig.spawn(make_plane(plan), {0, 11.2, 0});
        rig.tick(200);
        for (int32_t i = 0; i < plan.propellers; ++i)
        {
            const mm_vec3i motor = {engine_x(plan, i), 1, engine_z};
            rig.set_input(plane, motor, 0.5f);
            rig.set_input(plane, motor + mm_vec3i{0, 0, 1}, -1.0f);
        }
        EXPECT_TRUE(rig.run_until([&] { return place_of(plane).z > 200; }, 4000)) << place_of(plane).z;
        EXPECT_NEAR(place_of(plane).x, 0, 1);
        EXPECT_GT(object_of(plane).transform.columns[2].xyz.z, 0.99) << "heading";
    }
}

// As the descriptions of the Aircraft Propeller, the Control Surface and the Simple Wheel promise.
TEST(take_off, two_large_motors_and_a_gyro_lift_a_light_plane)
{
    constexpr int32_t tail = -16;
    constexpr mm_vec3i battery = {0, 1, -4}, gyro = {0, 1, -7};
    constexpr mm_vec3i pitch_command = gyro - mm_vec3i{1, 0, 0}, stabilized_pitch = gyro - mm_vec3i{1, 0, 1};
    constexpr float unlimited = 1000;
    const struct
    {
        const char *wheel, *front_settings;
        int32_t front_height, wing_front, elevator_pairs;
        float runway; // m
    } planes[] = {{"wheel_medium", "", -3, 3, 1, unlimited},
                  {"wheel_advanced_3", "", -3, 3, 1, unlimited},
                  {"wheel_advanced_3_sus", "", -3, 3, 1, unlimited},
                  {"wheel_medium", R"(grip_factor="0.2")", -4, 7, 2, 100}};
    for (const auto& plan : planes)
    {
        SCOPED_TRACE(testing::Message() << plan.wheel << " " << plan.front_settings);
        propulsion_rig rig;
        rig.add_ground(10);
        vehicle_design design;
        design.add("battery_small", battery).add("gyro", gyro).link(battery, gyro, e_logic_node_type::electric);
        const int32_t motor_z = plan.wing_front + 1, front_z = plan.wing_front + 3;
        for (const int32_t side : {-1, 1})
        {
            const uint32_t mirror_bits = side > 0 ? 2 : 0;
            const mm_vec3i motor = {6 * side, 0, motor_z};
            design.add("motor_large", motor).turn(turned::back);
            design.add("aircraft_propeller", motor + mm_vec3i{0, 0, 1}).turn(turned::z_down);
            for (int32_t i = 0; i < plan.elevator_pairs; ++i)
            {
                const mm_vec3i elevator = {side, 1, tail + 3 * i};
                design.add("control_surface_medium", elevator).turn(turned::y_to_minus_x).mirror(mirror_bits);
                design.link(battery, elevator, e_logic_node_type::electric);
                design.link(stabilized_pitch, elevator, e_logic_node_type::number);
            }
            design.add(plan.wheel, {4 * side, -3, -3}).turn(turned::as_wheel).mirror(mirror_bits);
            design.add(plan.wheel, {2 * side, plan.front_height, front_z}, plan.front_settings);
            design.turn(turned::as_wheel).mirror(mirror_bits);
            design.link(battery, motor, e_logic_node_type::electric);
        }
        design.fill({-3, -3, -3}, {3, -3, -3}).fill({0, -2, -3}, {0, -1, -3});
        design.fill({-1, plan.front_height, front_z}, {1, plan.front_height, front_z});
        design.fill({0, plan.front_height + 1, front_z}, {0, -1, front_z});
        design.fill({0, 0, tail}, {0, 0, front_z}, "float_block");
        design.fill({0, 1, tail}, {0, 1, tail + 3 * plan.elevator_pairs - 3}, "float_block");
        design.fill({-16, 0, -2}, {16, 0, plan.wing_front}, "float_block");
        c_scene_vehicle& plane = rig.spawn(design, {0, 11.5, 0});
        rig.tick(200);
        for (const int32_t x : {-6, 6})
        {
            rig.set_input(plane, {x, 0, motor_z}, 1.0f);
            rig.set_input(plane, {x, 0, motor_z + 1}, -1.0f);
        }
        rig.set_input(plane, pitch_command, -0.2f);
        const mm_vec3d start = place_of(plane);
        EXPECT_TRUE(rig.run_until([&] { return place_of(plane).y > start.y + 1; }, 1500));
        EXPECT_LT(place_of(plane).z - start.z, plan.runway);
        EXPECT_TRUE(rig.run_until([&] { return place_of(plane).y > 20; }, 1500)) << speed_of(plane) << " m/s";
        EXPECT_GT(object_of(plane).transform.columns[1].xyz.y, 0.8) << "upright";
    }
}

// The surfaces are placed one by one, not mirrored. Their descriptions and the gyro's say which need an inverter.
TEST(take_off, gyro_holds_the_heading_if_the_standing_fin_has_an_inverter)
{
    constexpr auto number = e_logic_node_type::number;
    constexpr int32_t tail = -14;
    constexpr mm_vec3i gyro = {0, 1, -4}, fin = {0, 4, tail};
    constexpr mm_vec3i elevator_inverter = {2, 1, 0}, fin_inverter = {-2, 1, 0}, input = {0, 0, 1};
    constexpr mm_vec3i roll_command = gyro, pitch_command = gyro - mm_vec3i{1, 0, 0},
                       stabilized_roll = gyro + mm_vec3i{1, 0, 0}, stabilized_pitch = gyro - mm_vec3i{1, 0, 1},
                       stabilized_yaw = gyro + mm_vec3i{-1, 0, 1};
    for (const bool has_inverter : {true, false})
    {
        SCOPED_TRACE(has_inverter ? "with an inverter" : "without an inverter");
        propulsion_rig rig;
        vehicle_design design;
        design.add("gyro", gyro).add("gate_negate", elevator_inverter).add("gate_negate", fin_inverter);
        for (const int32_t side : {-1, 1})
        {
            const mm_vec3i motor = {7 * side, -1, 4}, aileron = {15 * side, 0, -1}, elevator = {side, 0, tail};
            const char* const outward = side < 0 ? turned::y_to_minus_x : turned::y_to_x;
            design.add("motor_large", motor).turn(turned::back);
            design.add("aircraft_propeller", motor + mm_vec3i{0, 0, 1}).turn(turned::z_down);
            design.add("control_surface_medium", aileron).turn(outward).link(stabilized_roll, aileron, number);
            design.add("control_surface_medium", elevator).turn(outward);
        }
        design.link(stabilized_pitch, {-1, 0, tail}, number).link(stabilized_pitch, elevator_inverter + input, number);
        design.link(elevator_inverter, {1, 0, tail}, number).add("control_surface_medium", fin);
        design.link(stabilized_yaw, has_inverter ? fin_inverter + input : fin, number);
        if (has_inverter)
            design.link(fin_inverter, fin, number);
        design.fill({0, 0, tail}, {0, 0, 9}, "float_block").fill({-14, 0, -1}, {14, 0, 3}, "float_block");
        design.fill({0, 1, tail}, {0, 3, -9}, "float_block");
        c_scene_vehicle& plane = rig.spawn(design, {0, 500, 0});
        const mm_physics_scene_object& body = object_of(plane);
        rig.tick();
        rig.physics.set_linear_velocity(&object_of(plane), {0, 0, 50});
        for (const int32_t x : {-7, 7})
        {
            rig.set_input(plane, {x, -1, 4}, 1.0f);
            rig.set_input(plane, {x, -1, 5}, -1.0f);
        }
        double swing = 0;
        for (int i = 0; i < 1200; ++i)
        {
            const mm_vec3d &right = body.transform.columns[0].xyz, &ahead = body.transform.columns[2].xyz;
            rig.set_input(plane, roll_command, static_cast<float>(right.y));
            rig.set_input(plane, pitch_command, static_cast<float>(ahead.y) + 0.02f * body.linear_velocity.y);
            rig.tick();
            if (i > 600)
                swing = std::max(swing, std::abs(vec3d_dot(right, vec3d_init_from_vec3(body.linear_velocity))) /
                                            speed_of(plane));
        }
        EXPECT_EQ(swing < 0.1, has_inverter) << swing; // the sine of the angle between the nose and the course
    }
}

// As the description of the Control Surface says, for pairs that are placed one by one and for those built with
// symmetry.
TEST(take_off, control_surfaces_answer_as_their_description_says)
{
    enum e_axis
    {
        nose_up,
        lean_right,
        nose_right
    };
    constexpr const char *on_left = turned::y_to_minus_x, *on_right = turned::y_to_x, *standing = "1,0,0,0,1,0,0,0,1";
    constexpr int32_t tail = -16;
    const struct
    {
        const char *name, *rotation;
        uint32_t mirror_bits;
        mm_vec3i voxel;
        e_axis axis;
        float sign; // of the movement while the signal is above 0
    } cases[] = {{"left elevator", on_left, 0, {-1, 1, tail}, nose_up, -1},
                 {"right elevator", on_right, 0, {1, 1, tail}, nose_up, 1},
                 {"image of the left elevator", on_left, 2, {1, 1, tail}, nose_up, -1},
                 {"left aileron", on_left, 0, {-13, 0, 0}, lean_right, 1},
                 {"right aileron", on_right, 0, {13, 0, 0}, lean_right, 1},
                 {"image of the left aileron", on_left, 2, {13, 0, 0}, lean_right, -1},
                 {"left fin", standing, 0, {-1, 1, tail}, nose_right, -1},
                 {"image of the left fin", standing, 1, {1, 1, tail}, nose_right, -1}};
    for (const auto& row : cases)
    {
        const auto fly = [&](float signal)
        {
            propulsion_rig rig;
            vehicle_design design;
            design.fill({0, 0, tail}, {0, 0, 9}, "float_block").fill({-12, 0, -1}, {12, 0, 3}, "float_block");
            design.fill({0, 1, tail}, {0, 1, tail + 2}, "float_block").fill({-1, 0, tail}, {1, 0, tail}, "float_block");
            design.add("control_surface_medium", row.voxel).turn(row.rotation).mirror(row.mirror_bits);
            c_scene_vehicle& plane = rig.spawn(design, {0, 500, 0});
            rig.tick();
            rig.physics.set_linear_velocity(&object_of(plane), {0, 0, 50});
            rig.set_input(plane, row.voxel, signal);
            rig.tick(20);
            const auto& [right, up, ahead, place] = object_of(plane).transform.columns;
            return row.axis == nose_up ? ahead.xyz.y : row.axis == lean_right ? -right.xyz.y : ahead.xyz.x;
        };
        EXPECT_GT(row.sign * (fly(1) - fly(-1)), 0.02) << row.name;
    }
}
