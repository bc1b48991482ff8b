#include "foundation/math/rigid_transform.h"
#include "propulsion_rig.h"
#include "vehicle/components/machinery/electric.h"
#include "vehicle/components/propulsion/couplings/connector.h"
#include "vehicle/components/propulsion/couplings/magall.h"
#include "vehicle/components/propulsion/doors/door_dock.h"

using connector_part = c_scene_vehicle_component_connector;
using joined_event = c_server_to_client_event_create_connection;

static c_scene_vehicle& spawn_floating(propulsion_rig& rig, const vehicle_design& design, const mm_vec3d& position)
{
    c_scene_vehicle& vehicle = rig.spawn(design, position);
    rig.physics.set_gravity(0, &object_of(vehicle));
    return vehicle;
}

// Two connectors that face each other along x, with their origins this far apart.
static std::array<c_scene_vehicle*, 2> spawn_connectors(propulsion_rig& rig, const char* first, const char* second,
                                                        double gap)
{
    return {&spawn_floating(rig, vehicle_design().add(first, {}).turn(turned::y_to_x), {0, 50, 0}),
            &spawn_floating(rig, vehicle_design().add(second, {}).turn(turned::y_to_minus_x), {gap, 50, 0})};
}

TEST(connector, pulls_joins_survives_a_restart_and_parts)
{
    propulsion_rig rig;
    auto pair = spawn_connectors(rig, "connector_large", "connector_large", 0.75);
    const auto connector = [&](int i) -> connector_part& { return get_component<connector_part>(*pair[i], {}); };
    for (c_scene_vehicle* vehicle : pair)
    {
        set_vehicle_mass(rig, *vehicle, 1000);
        rig.set_input(*vehicle, {}, true);
    }
    rig.tick(2);
    EXPECT_NEAR(object_of(*pair[0]).linear_velocity.x, 1.27f, 0.02f);
    EXPECT_NEAR(object_of(*pair[1]).linear_velocity.x, -1.27f, 0.02f);
    ASSERT_TRUE(rig.run_until([&] { return connector(0).partner != nullptr; }, 30));
    connector(0).number_input.value = 7;
    rig.tick(60);
    EXPECT_EQ(rig.sent<joined_event>().size(), 1u);
    EXPECT_EQ(connector(1).received_number.value, 7);
    // The joined bodies stay one voxel apart and keep their orientation.
    EXPECT_NEAR(place_of(*pair[1]).x - place_of(*pair[0]).x, 0.25, 0.01);
    for (const c_scene_vehicle* vehicle : pair)
        EXPECT_NEAR(object_of(*vehicle).transform.columns[0].xyz.x, 1, 0.01);

    for (c_scene_vehicle*& vehicle : pair)
        vehicle = &rig.reload(*vehicle);
    EXPECT_FALSE(connector(0).partner);
    rig.tick(2);
    EXPECT_EQ(connector(0).partner, &connector(1));

    rig.set_input(*pair[1], {}, false);
    rig.tick();
    EXPECT_FALSE(connector(0).partner || connector(1).partner);
    EXPECT_EQ(connector(1).received_number.value, 0);
    EXPECT_EQ(rig.sent<c_server_to_client_event_destroy_connection>().size(), 1u);
}

// The magnets look up, so that they attract each other and never join.
TEST(connector, magnets_neither_drive_nor_brake_the_pair_that_they_attract)
{
    for (const auto& [charge, speed] : {std::pair{0.5f, 0.0f}, {1.0f, 10.0f}})
    {
        propulsion_rig rig;
        get_game_mode_settings().infinite_batteries = false;
        vehicle_design design;
        design.add("connector_large", {}).add("battery_small", {0, 0, 3}).fill({-1, -1, -1}, {1, -1, 3});
        design.link({0, 0, 3}, {}, e_logic_node_type::electric);
        std::array<c_scene_vehicle*, 2> pair;
        for (int i = 0; i < 2; ++i)
        {
            pair[i] = &spawn_floating(rig, design, {i * 0.8, 50, 0});
            rig.set_input(*pair[i], {}, true);
            rig.physics.set_linear_velocity(&object_of(*pair[i]), {0, 0, speed});
        }
        get_component<c_scene_vehicle_component_electric>(*pair[1], {0, 0, 3}).get_electric_slot(0)->p_charge = charge;
        rig.tick(20);
        EXPECT_GT(get_component<connector_part>(*pair[1], {}).electric_slot.get_power_factor(), 0.3f);
        const mm_vec3 sum = object_of(*pair[0]).linear_velocity + object_of(*pair[1]).linear_velocity;
        EXPECT_NEAR(sum.x / 2, 0, 0.05);
        EXPECT_NEAR(sum.z / 2, speed, 0.1f * speed + 0.05f);
    }
}

TEST(connector, glows_while_its_magnet_looks_for_a_partner)
{
    constexpr uint32_t additive = 2; // the layer
    propulsion_rig rig;
    for (const auto& [name, input] : std::initializer_list<std::pair<const char*, mm_vec3i>>{
             {"connector_small", {}}, {"connector_large", {}}, {"magall", {}}, {"door_dock_small", {0, -2, 0}}})
    {
        c_scene_vehicle& vehicle = spawn_floating(rig, vehicle_design().add(name, {}), {0, 100, 0});
        for (const bool is_on : {false, true})
        {
            rig.set_input(vehicle, input, is_on);
            rig.tick(2);
            c_mesh_render_list list;
            vehicle.bodies[0]->dynamic_components[0]->render(list, {}, {}, {.is_forced = true});
            EXPECT_EQ(std::ranges::count(list, additive, &c_mesh_render_instance::layer), is_on) << name;
        }
        rig.remove(vehicle);
    }
}

TEST(connector, pairs_only_compatible_types_and_only_on_the_server)
{
    const struct
    {
        const char *first, *second;
        double gap;
        bool is_server, joins;
    } cases[] = {{"connector_water", "connector_water", 0.9, true, true},
                 {"connector_water", "connector_water", 1.1, true, false},
                 {"connector_water", "connector_water", 0.5, false, false},
                 {"connector_water", "connector_electric", 0.5, true, false},
                 {"connector_hardpoint_a", "connector_hardpoint_a", 0.26, true, false},
                 {"connector_hardpoint_a", "connector_hardpoint_b", 0.26, true, true}};
    for (const auto& row : cases)
    {
        propulsion_rig rig(row.is_server);
        const auto pair = spawn_connectors(rig, row.first, row.second, row.gap);
        rig.tick(3);
        EXPECT_EQ(get_component<connector_part>(*pair[0], {}).partner != nullptr, row.joins)
            << row.first << row.second << row.gap;
    }
}

TEST(connector, hardpoint_launches_its_ordinance)
{
    propulsion_rig rig;
    const auto pair = spawn_connectors(rig, "connector_hardpoint_a", "connector_hardpoint_b", 0.26);
    connector_part &hardpoint = get_component<connector_part>(*pair[0], {}),
                   &mount = get_component<connector_part>(*pair[1], {});
    mount.ordinance_type = e_ordinance_type::torpedo;
    rig.tick(3);
    EXPECT_EQ(hardpoint.received_number.value, 11);
    EXPECT_FALSE(mount.connected_output.value);
    hardpoint.second_input.value = true;
    rig.tick(2);
    EXPECT_TRUE(mount.connected_output.value);
    EXPECT_FALSE(mount.partner);
}

static std::array<c_scene_vehicle*, 2> spawn_rail_and_gripper(propulsion_rig& rig, uint32_t mirror_bits = 0)
{
    vehicle_design rail;
    for (const int32_t z : {0, -1, 1, 2, 3, 4, 5})
        rail.add("connector_slider_track", {0, 0, z}).mirror(mirror_bits);
    return {&rig.spawn(rail.make_static(), {0, 50, 0}),
            &rig.spawn(vehicle_design().add("connector_slider_gripper", {}).turn(turned::upside_down), {0, 50.3, 0.5})};
}

TEST(connector, editor_warns_of_ordnance_that_nothing_can_release)
{
    propulsion_rig rig;
    fill_localization_table(rig.files);
    const std::string no_power = "Electric not connected", no_release = no_power + "\nMissing On/Off: Release";
    const struct
    {
        const char* definition;
        bool is_launch_linked;
        std::string warning;
    } cases[] = {{"connector_hardpoint_a", false, no_release},
                 {"connector_hardpoint_a", true, no_power},
                 {"connector_hardpoint_b", false, no_power},
                 {"connector_electric", false, no_release}};
    for (const auto& row : cases)
    {
        connector_part& connector =
            get_component<connector_part>(rig.spawn(vehicle_design().add(row.definition, {}).make_static()), {});
        if (row.is_launch_linked)
            connector.on_connections_changed(connector.second_input.node->position, e_logic_node_type::on_off, true);
        mm_string warning;
        connector.update_error_tooltip(warning);
        EXPECT_EQ(warning, row.warning.c_str()) << row.definition;
    }
}

TEST(connector, gripper_slides_to_the_end_of_its_rail_and_lets_go)
{
    for (const uint32_t mirror_bits : {0, 4})
        for (const auto& [speed, end] : {std::pair{2.0f, 1.375}, {-2.0f, -0.375}})
        {
            propulsion_rig rig;
            c_scene_vehicle& carriage = *spawn_rail_and_gripper(rig, mirror_bits)[1];
            const connector_part& gripper = get_component<connector_part>(carriage, {});
            rig.tick(3);
            ASSERT_TRUE(gripper.partner);
            for (int i = 0; i < 100 && gripper.partner; ++i)
            {
                rig.physics.set_linear_velocity(&object_of(carriage), {0, 0, speed});
                rig.tick();
            }
            EXPECT_NEAR(place_of(carriage).z, end, 0.12) << mirror_bits;
            EXPECT_NEAR(object_of(carriage).transform.columns[2].xyz.z, 1, 0.05);
        }
}

static std::array<c_scene_vehicle*, 2> spawn_docks(propulsion_rig& rig)
{
    const std::array pair = {
        &rig.spawn(vehicle_design().add("door_dock_small", {}).make_static(), {0, 50, 0}),
        &spawn_floating(rig, vehicle_design().add("door_dock_small", {}).turn(turned::back), {0, 50, 0.4})};
    for (c_scene_vehicle* vehicle : pair)
        get_component<c_scene_vehicle_component_door_dock>(*vehicle, {}).attract_input.value = true;
    return pair;
}

TEST(docking_door, joins_face_to_face_and_links_the_openings)
{
    propulsion_rig rig;
    const auto pair = spawn_docks(rig);
    auto& dock = get_component<c_scene_vehicle_component_door_dock>(*pair[0], {});
    dock.data_number_input.value = 3;
    rig.tick(60);
    ASSERT_TRUE(dock.partner);
    EXPECT_EQ(dock.opening->linked_opening, dock.partner->opening);
    EXPECT_EQ(dock.partner->data_number_output.value, 3);
    EXPECT_NEAR(place_of(*pair[1]).z, 0.25, 0.02);
    EXPECT_NEAR(object_of(*pair[1]).transform.columns[0].xyz.x, 1, 0.01);
    dock.set_damage(1);
    rig.tick();
    EXPECT_FALSE(dock.partner || dock.opening->linked_opening);
}

static c_scene_vehicle& spawn_magnet(propulsion_rig& rig)
{
    c_scene_vehicle& vehicle =
        rig.spawn(vehicle_design().add("magall", {}).turn(turned::upside_down).make_static(), {0, 50, 0});
    rig.set_input(vehicle, {}, true);
    return vehicle;
}

TEST(magnet, holds_a_hanging_load_up_to_its_limit)
{
    for (const auto& [mass, is_held] : {std::pair{1000.0f, true}, {3700.0f, false}})
    {
        propulsion_rig rig;
        const auto& magnet = get_component<c_scene_vehicle_component_magall>(spawn_magnet(rig), {});
        const mm_physics_scene_object& crate = rig.add_crate({0, 49.55, 0}, mass);
        rig.tick(60);
        EXPECT_EQ(propulsion::position_of(crate).y > 49, is_held) << mass;
        EXPECT_NEAR(magnet.force_output.value, is_held ? mass * 10 / 180 : 0, 1);
        if (is_held)
        {
            EXPECT_EQ(rig.sent<c_server_to_client_event_update_magall_state>().size(), 1u);
        }
    }
}

TEST(magnet, shows_players_the_load_that_the_server_reports)
{
    propulsion_rig rig(/*is_server*/ false);
    auto& magnet = get_component<c_scene_vehicle_component_magall>(spawn_magnet(rig), {});
    for (const uint32_t load : {55u, 0u})
    {
        magnet.apply_server_state(load > 0, load);
        rig.tick(10);
        EXPECT_EQ(magnet.force_output.value, load);
    }
}

static void expect_kept_over_restarts(const vehicle_design& design)
{
    propulsion_rig rig;
    c_scene_vehicle* crane = &rig.spawn(design, {0, 50, 0});
    rig.set_input(*crane, {0, -4, 0}, true);
    c_scene_vehicle* load = &rig.spawn(vehicle_design().fill({-2, 0, -2}, {2, 0, 2}, "01_block"), {0, 48.7, 0});
    set_vehicle_mass(rig, *load, 500);
    const auto is_held = [&] {
        return get_component<c_scene_vehicle_component_magall>(*crane, {0, -4, 0}).held_object == &object_of(*load);
    };
    ASSERT_TRUE(rig.run_until(is_held, 60));
    for (int restart = 0; restart < 40; ++restart)
    {
        rig.tick(97);
        ASSERT_TRUE(is_held()) << restart;
        crane = &rig.reload(*crane);
        load = &rig.reload(*load);
        set_vehicle_mass(rig, *load, 500);
    }
}

TEST(magnet, keeps_its_load_on_a_stretched_cable_over_a_restart)
{
    vehicle_design crane;
    crane.add("winch_a", {}).turn(turned::z_down).make_static().next_body();
    crane.add("winch_b", {0, -2, 0}).turn(turned::z_down).add("magall", {0, -4, 0});
    expect_kept_over_restarts(vehicle_design(crane).turn(turned::upside_down));
    expect_kept_over_restarts(vehicle_design(crane).mirror(2));
}

TEST(magnet, releases_a_load_that_is_moved_elsewhere)
{
    propulsion_rig rig;
    auto& magnet = get_component<c_scene_vehicle_component_magall>(spawn_magnet(rig), {});
    mm_physics_scene_object& crate = rig.add_crate({0, 49.55, 0}, 1000);
    ASSERT_TRUE(rig.run_until([&] { return magnet.held_object == &crate; }, 60));
    crate.notify_of_removal(rig.physics);
    rig.physics.set_transform(&crate, make_rigid_transform({500, 50, 0}, {}));
    rig.tick(30);
    EXPECT_EQ(magnet.held_object, nullptr);
    EXPECT_LT(vec3_length(crate.linear_velocity), 10);
}

// Under the address sanitizer, these find any pointer that outlives what it points to.
TEST(despawn, either_side_of_a_coupling_can_go)
{
    using spawner = std::function<std::array<c_scene_vehicle*, 2>(propulsion_rig&)>;
    const spawner spawners[] = {
        spawn_docks, [](propulsion_rig& rig) { return spawn_rail_and_gripper(rig); },
        [](propulsion_rig& rig)
        { return spawn_connectors(rig, "connector_hardpoint_a", "connector_hardpoint_b", 0.26); }};
    propulsion_rig rig;
    for (const spawner& spawn : spawners)
        for (int round = 0; round < 100; ++round)
        {
            const auto pair = spawn(rig);
            const auto is_joined = [](const c_scene_vehicle* vehicle)
            { return get_component<c_scene_vehicle_component_dynamic_base>(*vehicle, {}).get_partner() != nullptr; };
            ASSERT_TRUE(rig.run_until([&] { return is_joined(pair[1]); }, 10));
            rig.tick(round % 3);
            rig.remove(*pair[round % 2]);
            rig.tick(2);
            ASSERT_FALSE(is_joined(pair[1 - round % 2]));
            rig.remove(*pair[1 - round % 2]);
        }
}

TEST(despawn, crate_can_go_from_a_magnet_and_the_magnet_from_a_crate)
{
    propulsion_rig rig;
    for (int round = 0; round < 100; ++round)
    {
        c_scene_vehicle& vehicle = spawn_magnet(rig);
        const auto& magnet = get_component<c_scene_vehicle_component_magall>(vehicle, {});
        mm_physics_scene_object_box& crate = rig.add_crate({0, 49.55, 0}, 50);
        rig.tick(1 + round % 3); // the shortest wait destroys the crate in the tick of the grip
        rig.physics.destroy_box(&crate);
        if (round % 2)
        {
            rig.tick(2);
            ASSERT_FALSE(magnet.joint || magnet.attached_output.value);
        }
        rig.remove(vehicle);
        rig.tick();
    }
}

TEST(despawn, deck_can_go_from_under_a_car)
{
    propulsion_rig rig;
    vehicle_design design;
    for (const int32_t x : {-2, 2})
        design.add("wheel_medium", {x, 0, -2})
            .turn(turned::as_wheel)
            .mirror(x > 0 ? 2 : 0)
            .add("wheel_advanced_3_sus", {x, 0, 2})
            .turn(turned::as_wheel)
            .mirror(x > 0 ? 2 : 0);
    c_scene_vehicle& car = rig.spawn(
        design.add("friction_block", {0, -1, 0}).turn(turned::upside_down).fill({-1, 0, -3}, {1, 0, 3}), {0, 50, 0});
    const mm_mat4d start = car.transform;
    for (int round = 0; round < 100; ++round)
    {
        car.set_transform(rig.physics, start);
        rig.physics.set_linear_velocity(&object_of(car), {0, 0, 1});
        c_scene_vehicle& deck = rig.spawn(vehicle_design().fill({-4, 0, -4}, {4, 0, 4}).make_static(), {0, 49.45, 0});
        rig.tick(2);
        rig.remove(deck);
        rig.tick();
        ASSERT_LT(vec3d_distance(place_of(car), {0, 50, 0}), 2);
    }
}
