#include "characters/character.h"
#include "propulsion_rig.h"
#include "vehicle/components/crew/seat.h"
#include "vehicle/components/propulsion/joints/winch.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

using joint_part = c_scene_vehicle_component_multibody;
static constexpr const char* fast_joint = R"(input_velocity="2" gear_ratio="1")";

static vehicle_design make_joint(const std::string& name, const mm_vec3i& head, uint32_t mirror_bits = 0,
                                 const char* settings = fast_joint)
{
    return vehicle_design()
        .add(name + "_a", {}, settings)
        .mirror(mirror_bits)
        .make_static()
        .next_body()
        .add(name + "_b", head)
        .mirror(mirror_bits);
}

TEST(multibody, moves_to_its_target_and_reports_it)
{
    const struct
    {
        const char* name;
        mm_vec3i head;
        float input, output;
    } cases[] = {{"multibody_robotic_pivot_01", {0, 1, 0}, 0.5f, 0.125f},
                 {"multibody_robotic_pivot_01", {0, 1, 0}, -3, -0.25f},
                 {"multibody_robotic_hinge_01", {0, 2, 0}, 0.4f, 0.1f},
                 {"multibody_piston", {0, 3, 0}, 0.5f, 0.25f}};
    for (const auto& row : cases)
    {
        double turn[2];
        for (const uint32_t mirror_bits : {0, 1})
        {
            propulsion_rig rig;
            c_scene_vehicle& vehicle = rig.spawn(make_joint(row.name, row.head, mirror_bits), {0, 20, 0});
            rig.set_input(vehicle, {}, row.input);
            rig.tick(120);
            EXPECT_NEAR(rig.get_output<float>(vehicle, {0, -1, 0}), row.output, 0.01f) << row.name << mirror_bits;
            const mm_vec4d& x_axis = object_of(vehicle, 1).transform.columns[0];
            turn[mirror_bits] = x_axis.xyz.y + x_axis.xyz.z;
        }
        EXPECT_NEAR(turn[0], -turn[1], 0.02) << row.name;
    }
}

// Two mirrored axes and a half turn give the same shape as none.
TEST(multibody, loose_head_hangs_alike_below_a_mirrored_and_turned_part)
{
    const struct
    {
        const char *name, *placed, *mirrored;
        uint32_t mirror_bits;
        mm_vec3i head;
        double height; // of the head at rest, in meters
    } cases[] = {{"oil_rig_pumpjack", "1,0,0,0,1,0,0,0,1", "-1,0,0,0,-1,0,0,0,1", 3, {0, 3, 0}, 0.25},
                 {"winch", turned::z_down, "-1,0,0,0,0,1,0,1,0", 5, {0, -2, 0}, -0.5}};
    for (const auto& row : cases)
        for (const bool is_mirrored : {false, true})
        {
            propulsion_rig rig;
            vehicle_design design;
            for (const auto& [half, voxel] : {std::pair{"_a", mm_vec3i{}}, {"_b", row.head}})
            {
                if (voxel != mm_vec3i{})
                    design.next_body();
                design.add(std::string(row.name) + half, voxel, fast_joint)
                    .turn(is_mirrored ? row.mirrored : row.placed)
                    .mirror(is_mirrored ? row.mirror_bits : 0);
            }
            const c_scene_vehicle& vehicle = rig.spawn(design.make_static(), {0, 20, 0});
            rig.tick(300);
            EXPECT_NEAR(place_of(vehicle, 1).y - 20, row.height, 0.03) << row.name << is_mirrored;
        }
}

TEST(multibody, runs_to_one_end_at_a_negative_speed)
{
    propulsion_rig rig;
    c_scene_vehicle& vehicle = rig.spawn(
        make_joint("multibody_robotic_pivot_01", {0, 1, 0}, 0, R"(input_velocity="-2" gear_ratio="1")"), {0, 20, 0});
    rig.tick(120);
    EXPECT_NEAR(std::abs(rig.get_output<float>(vehicle, {0, -1, 0})), 0.25f, 0.01f);
}

TEST(multibody, velocity_pivot_counts_turns_across_a_reload)
{
    propulsion_rig rig;
    c_scene_vehicle* vehicle = &rig.spawn(make_joint("multibody_velocity_pivot", {0, 1, 0}), {0, 20, 0});
    rig.set_input(*vehicle, {}, 2.0f); // one turn per second
    rig.tick(80);
    vehicle = &rig.reload(*vehicle);
    rig.tick(70);
    EXPECT_NEAR(rig.get_output<float>(*vehicle, {0, -1, 0}), 2.5f, 0.08f);
}

TEST(multibody, holds_the_same_load_at_any_physics_rate)
{
    for (const float rate : {60.0f, 180.0f})
    {
        propulsion_rig rig;
        rig.physics_rate = rate;
        // The arm's weight is 60% of what the motor can hold.
        c_scene_vehicle& crane =
            rig.spawn(make_joint("multibody_robotic_hinge_01", {0, 2, 0}).fill({1, 2, 0}, {16, 2, 0}), {0, 20, 0});
        get_component<joint_part>(crane, {}).max_force_scalar = 340 / 0.6f / (20 * 4 * 180);
        rig.tick(120);
        EXPECT_NEAR(rig.get_output<float>(crane, {0, -1, 0}), 0, 0.005f) << rate;
    }
}

// The body between the two joints is 60 times lighter than the load.
TEST(multibody, stacked_joints_hold_a_load_on_a_long_arm)
{
    struct joint
    {
        const char* name;
        int32_t head; // above the lower half
    };
    constexpr joint pivot = {"multibody_robotic_pivot_01", 1}, hinge = {"multibody_robotic_hinge_01", 2},
                    piston = {"multibody_piston", 3}, suspension = {"multibody_suspension", 3};
    constexpr std::pair<joint, joint> cases[] = {{pivot, hinge},  {hinge, hinge},  {hinge, piston},
                                                 {piston, pivot}, {pivot, piston}, {suspension, hinge}};
    for (const auto& [lower, upper] : cases)
    {
        const std::string lower_name = lower.name, upper_name = upper.name;
        const int32_t middle = lower.head + 2, arm = middle + upper.head + 1;
        propulsion_rig rig;
        c_scene_vehicle& crane = rig.spawn(vehicle_design()
                                               .add(lower_name + "_a", {}, fast_joint)
                                               .make_static()
                                               .next_body()
                                               .add(lower_name + "_b", {0, lower.head, 0})
                                               .add(upper_name + "_a", {0, middle, 0}, fast_joint)
                                               .next_body()
                                               .add(upper_name + "_b", {0, arm - 1, 0})
                                               .fill({0, arm, 0}, {14, arm, 0})
                                               .fill({15, arm, -4}, {18, arm + 5, 4}),
                                           {0, 20, 0});
        rig.tick(300);
        EXPECT_GT(object_of(crane, 1).transform.columns[1].xyz.y, 0.99) << lower_name << ", " << upper_name;
        EXPECT_GT(object_of(crane, 2).transform.columns[1].xyz.y, 0.99) << lower_name << ", " << upper_name;
    }
}

// The wheels' bodies are much lighter than the car, which presses on them.
TEST(multibody, car_stands_still_on_wheels_below_suspensions)
{
    const struct
    {
        const char* wheel;
        int32_t height;    // of the car, in blocks
        double max_bounce; // meters, a good second after a bump
    } cases[] = {{"wheel_medium", 1, 0.03},
                 {"wheel_medium", 6, 0.03},
                 {"wheel_advanced_3", 1, 0.03},
                 {"wheel_advanced_3_sus", 1, 0.08},
                 {"wheel_advanced_3_sus", 6, 0.08}};
    for (const auto& row : cases)
    {
        vehicle_design design;
        for (const int32_t x : {-4, 4})
            for (const int32_t z : {-6, 6})
                design.add("multibody_suspension_b", {x, 3, z});
        design.fill({-5, 4, -8}, {5, 3 + row.height, 8});
        for (const int32_t x : {-4, 4})
            for (const int32_t z : {-6, 6})
            {
                design.next_body().add("multibody_suspension_a", {x, 0, z}).fill({x, -1, z}, {x, -1, z});
                design.add(row.wheel, {x < 0 ? -5 : 5, -1, z}).turn(turned::as_wheel).mirror(x < 0 ? 0 : 2);
            }
        propulsion_rig rig;
        rig.add_ground(10);
        const c_scene_vehicle& car = rig.spawn(design, {20, 11.2, 0});
        for (const int32_t x : {-5, 5})
            for (const int32_t z : {-6, 6})
                rig.set_input(car, {x, -1, z}, true);
        rig.tick(600);
        for (int i = 0; i < 120; ++i)
        {
            rig.tick();
            for (uint32_t body = 0; body < 5; ++body)
                ASSERT_LT(speed_of(car, body), 0.02f) << row.wheel << " " << row.height;
        }
        EXPECT_GT(place_of(car).y - place_of(car, 1).y, 0.5) << "the springs bear it";

        const double height = place_of(car).y;
        rig.physics.set_activate(&object_of(car));
        rig.physics.set_linear_velocity(&object_of(car), {0, -2, 0});
        rig.tick(75);
        for (int i = 0; i < 30; ++i)
        {
            rig.tick();
            ASSERT_NEAR(place_of(car).y, height, row.max_bounce) << row.wheel << " " << row.height;
        }
    }
}

TEST(multibody, warns_exactly_if_parts_beside_its_head_stop_it)
{
    const struct
    {
        const char* name;
        mm_vec3i block; // in the base's body
        bool is_wrong;
    } cases[] = {{"multibody_turret_small", {5, 1, 2}, true},    {"multibody_turret_small", {0, 1, -1}, true},
                 {"multibody_turret_small", {-1, 1, 4}, true},   {"multibody_turret_small", {5, 0, 2}, false},
                 {"multibody_turret_small", {5, 1, 5}, false},   {"multibody_turret_small", {2, 1, 2}, false},
                 {"multibody_velocity_pivot", {1, 1, 0}, false}, {"multibody_robotic_pivot_01", {0, 1, -1}, false}};
    for (const auto& row : cases)
    {
        propulsion_rig rig;
        const std::string name = row.name;
        c_scene_vehicle& vehicle = rig.spawn(vehicle_design()
                                                 .add(name + "_a", {}, R"(input_velocity="1")")
                                                 .add("01_block", row.block)
                                                 .make_static()
                                                 .next_body()
                                                 .add(name + "_b", {0, 1, 0}),
                                             {0, 20, 0});
        mm_string warning;
        get_component<joint_part>(vehicle, {}).update_error_tooltip(warning);
        EXPECT_EQ(warning.view().find("Needs room to turn") != std::string_view::npos, row.is_wrong) << row.name;
        rig.set_input(vehicle, {}, 1.0f);
        double least = 1; // cosine of the widest angle
        for (int i = 0; i < 120; ++i)
        {
            rig.tick();
            least = std::min(least, object_of(vehicle, 1).transform.columns[0].xyz.x);
        }
        EXPECT_EQ(least > 0.9, row.is_wrong) << row.name << " " << least;
    }
}

// The base and the leaf are rows of voxels along the axis, side by side.
TEST(multibody, door_hinge_is_not_in_its_own_way)
{
    propulsion_rig rig;
    c_scene_vehicle& vehicle = rig.spawn(
        vehicle_design().add("multibody_door_hinge_a", {}).make_static().next_body().add("multibody_door_hinge_b", {}),
        {0, 20, 0});
    auto& base = get_component<joint_part>(vehicle, {0, 1, 0});
    ASSERT_NE(base.get_secondary(), nullptr);
    mm_string warning;
    base.update_error_tooltip(warning);
    EXPECT_EQ(warning, "Electric not connected");
}

// Drift adds up: a gun turret that creeps by a degree per minute misses.
TEST(multibody, turret_at_rest_keeps_its_gun_on_the_target)
{
    constexpr const char* to_right = "0,-1,0,1,0,0,0,0,1"; // the top
    constexpr const char* ahead = "1,0,0,0,0,1,0,-1,0";
    propulsion_rig rig;
    rig.add_ground(0);
    const c_scene_vehicle& vehicle = rig.spawn(vehicle_design()
                                                   .add("multibody_turret_small_a", {-2, 0, -2}, R"(gear_ratio="5")")
                                                   .fill({-8, -1, -8}, {8, -1, 8})
                                                   .next_body()
                                                   .add("multibody_turret_small_b", {-2, 1, -2})
                                                   .fill({-2, 2, -2}, {2, 2, 2})
                                                   .fill({0, 3, 0}, {0, 4, 0})
                                                   .add("multibody_robotic_pivot_01_a", {1, 5, 0}, fast_joint)
                                                   .turn(to_right)
                                                   .next_body()
                                                   .add("multibody_robotic_pivot_01_b", {2, 5, 0})
                                                   .turn(to_right)
                                                   .add("weapon_cannon_artillery", {2, 6, 0})
                                                   .turn(ahead)
                                                   .fill({2, 6, -8}, {2, 6, -1}, "weapon_shell_loader_artillery"),
                                               {0, 0.7, 0});
    const auto run = [&](int ticks)
    {
        for (int i = 0; i < ticks; ++i)
        {
            for (uint32_t body = 0; body < 3; ++body)
                rig.physics.set_activate(&object_of(vehicle, body)); // as somebody who moves aboard does
            rig.tick();
        }
    };
    const auto get_angle = [&] { return rig.get_output<float>(vehicle, {-2, 0, -1}) * 360; };
    run(300);
    const float start = get_angle();
    run(3600);
    EXPECT_NEAR(get_angle(), start, 0.1f);
}

// The feet are much lighter than the table, which presses on them.
TEST(multibody, stopped_sliders_do_not_sink_under_a_load)
{
    constexpr mm_vec3i legs[] = {{-4, 0, -6}, {-4, 0, 6}, {4, 0, -6}, {4, 0, 6}};
    vehicle_design on_pistons, on_tracks;
    for (const mm_vec3i& leg : legs)
    {
        on_pistons.add("multibody_piston_switched_b", leg + mm_vec3i{0, 3, 0});
        on_tracks.add("linear_matic_b", leg + mm_vec3i{0, 0, 1}).turn(turned::z_down);
        on_tracks.fill(leg + mm_vec3i{0, 1, 1}, leg + mm_vec3i{0, 3, 1});
    }
    for (vehicle_design* const design : {&on_pistons, &on_tracks})
        design->fill({-5, 4, -8}, {5, 5, 8});
    for (const mm_vec3i& leg : legs)
    {
        on_pistons.next_body().add("multibody_piston_switched_a", leg, fast_joint);
        on_pistons.fill(leg - mm_vec3i{1, 2, 1}, leg + mm_vec3i{1, -2, 1});
        on_tracks.next_body().add("linear_matic_a", leg, fast_joint).turn(turned::z_down);
        for (const int32_t y : {-1, 1})
            on_tracks.add("linear_module", leg + mm_vec3i{0, y, 0}).turn(turned::z_down);
        on_tracks.fill(leg - mm_vec3i{1, 2, 1}, leg + mm_vec3i{1, -2, 0});
    }
    for (const bool is_switched : {true, false})
        for (const float rate : {60.0f, 180.0f})
        {
            propulsion_rig rig;
            rig.physics_rate = rate;
            rig.add_ground(10);
            const c_scene_vehicle& table = rig.spawn(is_switched ? on_pistons : on_tracks, {20, 10.7, 0});
            const auto run = [&](int ticks, bool is_rising)
            {
                for (const mm_vec3i& leg : legs)
                    if (is_switched)
                        rig.set_input(table, leg - mm_vec3i{0, 1, 0}, is_rising);
                    else
                        rig.set_input(table, leg, is_rising ? 0.1f : 0.0f);
                for (int i = 0; i < ticks; ++i)
                {
                    for (uint32_t body = 0; body < 5; ++body)
                        rig.physics.set_activate(&object_of(table, body)); // as somebody who sits on it does
                    rig.tick();
                }
                return place_of(table).y - place_of(table, 1).y;
            };
            const double start = run(60, false);
            run(20, true);
            const double height = run(30, false);
            EXPECT_GT(height, start + 0.05) << is_switched << " " << rate;
            EXPECT_NEAR(run(960, false), height, 0.002) << is_switched << " " << rate;
            rig.tick(600);
            for (uint32_t body = 0; body < 5; ++body)
                EXPECT_EQ(speed_of(table, body), 0) << "doesn't fall asleep";
        }
}

// The motors push far harder than the barge could resist. Whatever they press against belongs to it.
TEST(multibody, motor_that_is_blocked_by_its_own_vehicle_does_not_turn_it)
{
    constexpr const char* strong = R"(input_velocity="5" gear_ratio="3")";
    constexpr const char* strongest = R"(input_velocity="5" gear_ratio="5")";
    vehicle_design barge;
    barge.shell({-10, 0, -20}, {10, 4, 20});
    vehicle_design turret = barge, pivot = barge, piston = barge;
    turret.fill({-1, 5, 7}, {1, 10, 7}).add("multibody_turret_small_a", {0, 5, 0}, strong);
    turret.next_body().add("multibody_turret_small_b", {0, 6, 0}).fill({0, 7, 0}, {18, 7, 0});
    pivot.fill({-1, 5, -6}, {1, 10, -6}).add("multibody_velocity_pivot_a", {0, 6, 0}, strong);
    pivot.next_body().add("multibody_velocity_pivot_b", {0, 7, 0}).fill({1, 7, 0}, {12, 7, 0});
    piston.fill({5, 5, 7}, {5, 10, 9}).fill({-3, 5, 0}, {-3, 7, 0});
    piston.add("multibody_piston_a", {-1, 7, 0}, strongest).turn(turned::y_to_x);
    piston.next_body().add("multibody_piston_b", {2, 7, 0}).turn(turned::y_to_x).fill({3, 7, 0}, {3, 7, 8});
    const struct
    {
        const char* name;
        const vehicle_design& design;
        mm_vec3i input;
    } cases[] = {{"turret", turret, {0, 5, 0}}, {"pivot", pivot, {0, 6, 0}}, {"piston", piston, {-1, 7, 0}}};
    for (const auto& row : cases)
    {
        propulsion_rig rig;
        const c_scene_vehicle& vehicle = rig.spawn(row.design, {3000, 0.2, 0});
        rig.tick(60);
        rig.set_input(vehicle, row.input, 1.0f);
        rig.tick(600);
        const mm_vec3d bow = object_of(vehicle).transform.columns[2].xyz;
        rig.tick(600);
        EXPECT_GT(vec3d_dot(bow, object_of(vehicle).transform.columns[2].xyz), 0.999) << row.name;
    }
}

TEST(multibody, slider_travels_along_its_extenders)
{
    propulsion_rig rig;
    c_scene_vehicle& vehicle = rig.spawn(vehicle_design()
                                             .add("linear_matic_a", {}, fast_joint)
                                             .fill({0, 0, -1}, {0, 0, 2}, "linear_module")
                                             .make_static()
                                             .next_body()
                                             .add("linear_matic_b", {0, 1, 0}),
                                         {0, 20, 0});
    for (const auto& [input, z] : {std::pair{-0.5f, 0.5}, {0.5f, -0.25}})
    {
        rig.set_input(vehicle, {}, input);
        rig.tick(90);
        EXPECT_NEAR(place_of(vehicle, 1).z, z, 0.02);
    }
}

TEST(multibody, passes_torque_to_its_head)
{
    propulsion_rig rig;
    c_scene_vehicle& vehicle = rig.spawn(vehicle_design()
                                             .add("multibody_pivot_a", {})
                                             .add("engine", {0, -3, 0}, R"(max_force_scale="1")")
                                             .turn(turned::z_down)
                                             .make_static()
                                             .next_body()
                                             .add("multibody_pivot_b", {0, 1, 0})
                                             .add("propeller", {0, 2, 0}),
                                         {0, 20, 0});
    rig.set_input(vehicle, {0, -3, 0}, true);
    rig.tick(60);
    EXPECT_GT(get_component<c_scene_vehicle_component_dynamic_base>(vehicle, {0, 2, 0}).get_torque_slot(0)->flow, 3);
}

TEST(winch, cable_hangs_down_in_a_dry_hold_below_the_sea)
{
    propulsion_rig rig;
    c_scene_vehicle& ship = rig.spawn(vehicle_design()
                                          .add("winch_a", {0, 13, 0}, R"(input_velocity="5")")
                                          .turn(turned::z_down)
                                          .shell({-4, 0, -4}, {4, 16, 4})
                                          .make_static()
                                          .next_body()
                                          .add("winch_b", {0, 11, 0})
                                          .turn(turned::z_down),
                                      {0, -10, 0});
    rig.set_input(ship, {-1, 13, 0}, true);
    rig.tick(60);
    rig.set_input(ship, {-1, 13, 0}, false);
    rig.tick(300);
    EXPECT_NEAR(get_component(ship, {0, 13, 0}).get_world_position().y - place_of(ship, 1).y, 1.45 + 0.25, 0.3);
}

TEST(winch, lowers_its_empty_hook_into_the_sea)
{
    propulsion_rig rig;
    c_scene_vehicle& jetty = rig.spawn(vehicle_design()
                                           .add("winch_a", {0, 2, 0}, R"(input_velocity="5")")
                                           .turn(turned::z_down)
                                           .make_static()
                                           .next_body()
                                           .add("winch_b", {0, 0, 0})
                                           .turn(turned::z_down),
                                       {10, 2, 0});
    rig.set_input(jetty, {-1, 2, 0}, true);
    for (int i = 0; i < 20; ++i)
    {
        rig.physics.set_linear_velocity(&object_of(jetty, 1), {i % 2 ? 1.0f : -1.0f, 0, 0}); // as waves do
        rig.tick(60);
    }
    EXPECT_LT(place_of(jetty, 1).y, -15);
}

// As the winch's description advises rescuers.
TEST(winch, seat_on_its_hook_works_it)
{
    constexpr mm_vec3i winch = {0, 0, 0}, extend = {-1, 0, 0}, seat = {-2, -5, 0};
    constexpr uint64_t hotkey_1 = uint64_t{1} << character_button_hotkey_1, hotkey_2 = hotkey_1 << 1;
    propulsion_rig rig;
    c_scene_vehicle& crane = rig.spawn(vehicle_design()
                                           .add("winch_a", winch, R"(input_velocity="5")")
                                           .turn(turned::z_down)
                                           .make_static()
                                           .next_body()
                                           .add("winch_b", {0, -2, 0})
                                           .turn(turned::z_down)
                                           .add("seat_saddle", seat)
                                           .add("seat_passenger", {2, -5, 0})
                                           .fill({-3, -6, -1}, {3, -6, 1})
                                           .fill({0, -5, 0}, {0, -3, 0})
                                           .link(seat, extend, e_logic_node_type::on_off)
                                           .link(seat - mm_vec3i{1, 0, 1}, winch, e_logic_node_type::on_off),
                                       {10, 20, 0});
    c_scene_object_character rescuer{rig.scene.dynamics->spawn_character({}, {}, 0, 0, {}), {}, e_char_type::player};
    get_component<c_scene_vehicle_component_seat>(crane, seat).character = &rescuer;
    rig.tick(60);
    const double top = place_of(crane, 1).y;
    rescuer.input.buttons = hotkey_1;
    EXPECT_TRUE(rig.run_until([&] { return place_of(crane, 1).y < top - 10; }, 1200)) << place_of(crane, 1).y;
    rescuer.input.buttons = hotkey_2;
    EXPECT_TRUE(rig.run_until([&] { return place_of(crane, 1).y > top - 0.5; }, 1200)) << place_of(crane, 1).y;
}

TEST(winch, ship_that_was_moved_while_unloaded_lies_still)
{
    propulsion_rig rig;
    vehicle_design design;
    design.shell({-10, -3, -12}, {10, 4, 8})
        .fill({0, 5, 8}, {0, 16, 8})
        .add("large_rotor", {0, 19, 0})
        .add("winch_a", {0, 16, 10}, R"(input_velocity="5")")
        .turn(turned::z_down)
        .next_body()
        .add("winch_b", {0, 14, 10})
        .turn(turned::z_down);
    c_scene_vehicle* ship = &rig.spawn(design, {0, -0.5, 0});
    rig.set_input(*ship, {-1, 16, 10}, true);
    rig.tick(60);
    rig.set_input(*ship, {-1, 16, 10}, false);
    rig.tick(300);
    const double length = vec3d_distance(get_component(*ship, {0, 16, 10}).get_world_position(), place_of(*ship, 1));
    EXPECT_NEAR(length, 1.45 + 0.25, 0.3);

    ship = &rig.reload(*ship);
    ship->set_transform(rig.physics, propulsion::make_frame({}, {5000, 0, 0}) * ship->transform);
    for (int i = 0; i < 120; ++i)
    {
        rig.tick();
        ASSERT_LT(speed_of(*ship), 1) << i;
    }
    EXPECT_NEAR(place_of(*ship).x, 5000, 5);
    EXPECT_NEAR(vec3d_distance(get_component(*ship, {0, 16, 10}).get_world_position(), place_of(*ship, 1)), length,
                0.1);
}
