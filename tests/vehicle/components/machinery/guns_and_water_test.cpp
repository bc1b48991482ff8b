// Guns with their ammunition feeds, water cannons, oil wells, fuel rods in walls, and chaff.
#include "plant_designs.h"

#include "environment/hazards/hazards.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "platform/text/localization.h"
#include "serialisation/game_settings.h"
#include "support/vehicle_rig.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/components/machinery/plants/solid_rocket.h"
#include "vehicle/components/machinery/plants/steam.h"
#include "vehicle/components/machinery/water.h"
#include "vehicle/components/machinery/weapons/weapon.h"
#include "vehicle/components/propulsion/joints/multibody.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"
#include "world_objects/weapons/projectiles.h"

namespace
{
using namespace plants;
constexpr const char* barrel_to_right = "0,-1,0,1,0,0,0,0,1";

struct connected_machines : testing::Test, vehicle_rig
{
    connected_machines()
    {
        c_game_mode_settings& rules = get_game_mode_settings();
        rules.infinite_batteries = rules.infinite_fuel = rules.infinite_ammo = false;
        rules.infinite_money = true;
    }

    size_t count_shots() const { return scene.projectiles->projectiles.size(); }
};
} // namespace

TEST_F(connected_machines, two_hundred_guns_take_turns)
{
    constexpr int count = 200;
    constexpr size_t max_shots_per_tick = 34;
    get_game_mode_settings().infinite_ammo = true;
    vehicle_design design;
    design.add("gate_constant_on", {-1, 0, 0});
    for (int x = 0; x < count; ++x)
        design.add("weapon_rocket_launcher", {x, 0, 0}).link({-1, 0, 0}, {x, 0, 0}, e_logic_node_type::on_off);
    spawn(design.make_static(), {0, 20, 0});
    std::set<double> places;
    for (int i = 0; i < 300; ++i)
    {
        tick(1);
        ASSERT_LE(count_shots(), max_shots_per_tick);
        for (const c_projectile& rocket : scene.projectiles->projectiles)
            places.insert(std::round(rocket.position.x / voxel_size));
        scene.projectiles->projectiles.clear();
    }
    EXPECT_EQ(places.size(), size_t{count}) << "each gun gets its turn";
}

TEST_F(connected_machines, every_gun_fires_what_its_feed_holds)
{
    const struct
    {
        const char *gun, *feed, *settings;
        size_t shots;
    } cases[] = {{"machine_gun", "weapon_drum", R"(property_ammo_type="6")", 20},
                 {"autocannon_light", "weapon_drum", R"(property_ammo_type="7")", 20},
                 {"autocannon_rotary", "weapon_drum", R"(property_ammo_type="8")", 20},
                 {"autocannon_heavy", "weapon_drum", R"(property_ammo_type="9")", 20},
                 {"cannon_battle", "weapon_shell_loader", "", 2},
                 {"cannon_artillery", "weapon_shell_loader_artillery", "", 2},
                 {"cannon_siege", "weapon_shell_loader_siege", "", 2}};
    for (const auto& row : cases)
    {
        vehicle_design design;
        design.add(std::string("weapon_") + row.gun, {}).add(row.feed, {1, 0, 0}, row.settings);
        if (row.shots == 2)
            design.add(row.feed, {2, 0, 0});
        c_scene_vehicle& vehicle = spawn(design.make_static(), {0, 20, 0});
        const size_t before = count_shots();
        set_input(vehicle, {}, true);
        tick(row.shots == 2 ? 800 : 400);
        EXPECT_GE(count_shots() - before, row.shots) << row.gun;
        remove(vehicle);
    }
}

TEST_F(connected_machines, a_fast_plane_does_not_fly_into_its_own_rounds)
{
    const c_scene_vehicle& plane = spawn(vehicle_design()
                                             .add("weapon_machine_gun", {})
                                             .turn(barrel_to_right)
                                             .add("weapon_drum", {0, 1, 0}, "property_ammo_type='6'"),
                                         {0, 500, 0});
    set_input(plane, {}, true);
    size_t shots = 0;
    for (int i = 0; i < 120; ++i)
    {
        physics.set_linear_velocity(plane.bodies[0]->physics_object, {120, 0, 0});
        physics.set_angular_velocity(plane.bodies[0]->physics_object, {});
        const size_t before = count_shots();
        tick();
        shots += count_shots() - before;
        scene.projectiles->update_projectiles(scene, network);
        ASSERT_TRUE(scene.projectiles->impacts.empty()) << i;
    }
    EXPECT_GE(shots, 5u);
}

TEST_F(connected_machines, a_gun_without_rounds_names_the_reason)
{
    const struct
    {
        const char *caliber, *fault;
    } cases[] = {{nullptr, "\n<3>No ammunition"}, {"7", "\n<3>Ammunition of another caliber"}, {"6", ""}};
    for (const auto& row : cases)
    {
        vehicle_design design;
        design.add("weapon_machine_gun", {});
        if (row.caliber)
            design.add("weapon_drum", {1, 0, 0}, std::string("property_ammo_type=\"") + row.caliber + "\"");
        c_scene_vehicle& vehicle = spawn(design.make_static(), {0, 20, 0});
        const auto& gun = get_component<c_scene_vehicle_component_weapon>(vehicle, {});
        tick(20);
        EXPECT_EQ(gun.get_tooltip_text({}, 1), gun.get_name() + row.fault);
        remove(vehicle);
    }
}

TEST_F(connected_machines, a_rocket_launcher_shows_its_rounds)
{
    c_scene_vehicle& vehicle = spawn(vehicle_design().add("weapon_rocket_launcher", {}).make_static(), {0, 20, 0});
    auto& launcher = get_component<c_scene_vehicle_component_weapon>(vehicle, {});
    EXPECT_EQ(launcher.get_tooltip_text({}, 1), launcher.get_name() + "\n100 / 100");
    launcher.set_round_count(0);
    EXPECT_EQ(launcher.get_tooltip_text({}, 1), launcher.get_name() + "\n0 / 100\n<3>No ammunition");
}

TEST_F(connected_machines, a_launched_rocket_waits_again_after_the_return_to_a_workbench)
{
    constexpr const char* launched = "<logic_slots><slot value='true'/></logic_slots>";
    c_scene_vehicle* vehicle = &spawn(vehicle_design()
                                          .add("button_toggle", {})
                                          .add("rocket_booster", {1, 0, 0}, "", launched)
                                          .link({}, {1, 0, 0}, e_logic_node_type::on_off)
                                          .make_static(),
                                      {0, 20, 0});
    const auto is_burning = [&] {
        return get_component<c_scene_vehicle_component_solid_rocket>(*vehicle, {1, 0, 0}).is_burning;
    };
    vehicle = &reset(*vehicle);
    tick(5);
    EXPECT_FALSE(is_burning());
    vehicle = &spawn(vehicle_design().add("rocket_booster", {1, 0, 0}, "", launched).make_static(), {0, 40, 0});
    vehicle = &reset(*vehicle);
    tick(5);
    EXPECT_TRUE(is_burning()) << "no link feeds this one";
}

TEST_F(connected_machines, a_drum_shows_its_rounds_and_caliber)
{
    fill_localization_table(files);
    const vehicle_design design = vehicle_design().add("weapon_drum", {}, R"(property_ammo_type="9")").make_static();
    const auto& drum = get_component<c_scene_vehicle_component_weapon>(spawn(design, {0, 20, 0}), {});
    EXPECT_EQ(drum.get_ammo_text(), "20 / 20 Heavy Autocannon");
}

TEST_F(connected_machines, turret_gun_gets_its_rounds_at_every_angle)
{
    // The connectors face each other on the turret's axis.
    const c_scene_vehicle& vehicle = spawn(vehicle_design()
                                               .add("multibody_turret_small_a", {})
                                               .add("battery_large", {6, 0, 0})
                                               .link({6, 0, 0}, {}, electric)
                                               .add("weapon_drum", {2, -1, 2})
                                               .add("weapon_belt_connector", {2, 0, 2})
                                               .next_body()
                                               .add("multibody_turret_small_b", {0, 1, 0})
                                               .add("weapon_belt_connector", {2, 1, 2})
                                               .turn(upside_down)
                                               .add("weapon_autocannon_light", {2, 2, 2})
                                               .turn(barrel_to_right)
                                               .make_static(),
                                           {0, 20, 0});
    set_input(vehicle, {2, 2, 2}, true);
    set_input(vehicle, {}, 1.0f);
    const auto get_heading = [&] { return vehicle.bodies[1]->physics_object->transform.columns[0].xyz; };
    double least = 1, most = -1;
    for (int i = 0; i < 20; ++i)
    {
        const size_t before = count_shots();
        tick(30);
        EXPECT_GE(count_shots() - before, 2u) << "heading " << get_heading().x << ", " << get_heading().z;
        least = std::min(least, get_heading().x);
        most = std::max(most, get_heading().x);
    }
    EXPECT_LT(least, -0.8);
    EXPECT_GT(most, 0.8);
}

TEST_F(connected_machines, fireboat_puts_out_a_ship_ten_meters_away)
{
    struct
    {
        const char* description;
        int32_t joints; // robotic pivots that the water passes through
        double site;
    } const rows[] = {{"fixed cannon", 0, 0}, {"cannon that turns and tilts", 2, 200}};
    for (const auto& [description, joints, site] : rows)
    {
        SCOPED_TRACE(description);
        vehicle_design boat;
        boat.add("fluid_port", {0, -8, 0}).turn(upside_down).add("fluid_pump", {0, -7, 0}).turn(top_to_back);
        for (int32_t y = -5; y < -1; ++y)
            boat.add("trans_straight", {0, y, 0}).turn(top_to_back);
        boat.add("battery_large", {2, -7, 0}).link({2, -7, 0}, {0, -7, 0}, electric).add("trans_omni", {0, -1, 0});
        boat.make_static();
        mm_vec3i end = {0, -1, 0}; // of the pipes
        for (int32_t i = 0; i < joints; ++i, end.y += 3)
        {
            boat.add("multibody_robotic_pivot_01_a", end + mm_vec3i{-1, 1, 0}, R"(input_velocity="1")").next_body();
            boat.add("multibody_robotic_pivot_01_b", end + mm_vec3i{-1, 2, 0});
            boat.add("trans_omni", end + mm_vec3i{0, 2, 0}).add("trans_omni", end + mm_vec3i{0, 3, 0});
        }
        const mm_vec3i cannon = end + mm_vec3i{0, 0, 1};
        boat.add("water_cannon", cannon);
        const c_scene_vehicle& fireboat = spawn(boat, {site, 1.5 - 0.75 * joints, 0});
        const c_scene_vehicle& ship = spawn(vehicle_design().fill({-4, 0, 0}, {4, 9, 2}).make_static(), {site, 0, 10});
        c_scene_vehicle_body& hull = *ship.bodies[0];
        hull.fire.ignite_component(hull.simulation, get_component(ship, {0, 4, 0}));
        tick(900);
        const uint32_t burning = hull.fire.count_cells();
        ASSERT_GT(burning, 5u);
        set_input(fireboat, {0, -7, 0}, true);
        tick(300);
        EXPECT_GE(hull.fire.count_cells(), burning) << "the cannon is closed";
        set_input(fireboat, cannon, true);
        EXPECT_TRUE(run_until([&] { return hull.fire.count_cells() == 0; }, 1800)) << hull.fire.count_cells();
    }
}

TEST_F(connected_machines, air_from_an_intake_that_surfaced_does_not_stop_the_water)
{
    const mm_vec3i inlet = {0, -1, 0};
    for (const char* const user : {"water_cannon", "steam_boiler"})
    {
        SCOPED_TRACE(user);
        vehicle_design design;
        design.add("fluid_port", {0, -8, 0}).turn(upside_down).add("fluid_pump", {0, -7, 0}).turn(top_to_back);
        for (int32_t y = -5; y < inlet.y; ++y)
            design.add("trans_straight", {0, y, 0}).turn(top_to_back);
        design.add("battery_large", {2, -7, 0}).link({2, -7, 0}, {0, -7, 0}, electric).add("trans_omni", inlet);
        const bool is_cannon = std::string(user) == "water_cannon";
        const mm_vec3i place = is_cannon ? inlet + mm_vec3i{0, 0, 1} : inlet + mm_vec3i{0, 0, 2};
        const c_scene_vehicle& boat =
            spawn(design.add(user, place, R"(fill_fraction="0")").make_static(), {is_cannon ? 0.0 : 100.0, 1.5, 0});
        const auto& machine = get_component<c_machinery_component>(boat, place);
        c_vehicle_fluid_contents& pipe = machine.fluids[0].network->contents;
        pipe.vol[fluid_air] = pipe.vol_total = 0.9f;
        set_input(boat, {0, -7, 0}, true);
        if (is_cannon)
            set_input(boat, place, true);
        tick(900);
        EXPECT_GT(pipe.vol[fluid_sea_water], 0.9f * pipe.vol_total) << pipe.vol_total;
    }
}

TEST_F(connected_machines, air_in_the_feed_pipe_does_not_cool_a_boiler)
{
    const mm_vec3i pump = {0, 0, -4}, battery = {4, 0, -4};
    const c_scene_vehicle& engine = spawn(vehicle_design()
                                              .add("steam_boiler", {}, R"(fill_fraction="0.5")")
                                              .add("trans_omni", {0, 0, -2})
                                              .add("fluid_pump", pump)
                                              .add("fluid_port", {0, 0, -5})
                                              .turn(top_to_back)
                                              .add("battery_large", battery)
                                              .link(battery, pump, electric)
                                              .make_static(),
                                          {0, 20, 0});
    set_input(engine, pump, true);
    auto& boiler = get_component<c_scene_vehicle_component_steam>(engine, {});
    boiler.contents.temp = 95;
    tick(300);
    ASSERT_GT(boiler.fluids[0].network->contents.vol[fluid_air], 0.1f);
    EXPECT_GT(boiler.contents.temp, 90);
}

TEST_F(connected_machines, fuel_rod_in_the_floor_irradiates_the_room_above_it)
{
    const c_scene_vehicle& reactor = spawn(make_reactor().add("sensor_radiation", {2, 2, 2}), {0, 20, 0});
    const c_scene_vehicle& outside = spawn(vehicle_design().add("sensor_radiation", {}).make_static(), {0.5, 19, 0.5});
    get_component<c_scene_vehicle_component_nuclear>(reactor, {2, 0, 2}).fuel_level = 1;
    tick(100);
    EXPECT_GT(get_output<float>(reactor, {2, 2, 2}), 0.8f);
    EXPECT_EQ(get_output<float>(outside, {}), 0);
}

TEST_F(connected_machines, well_reaches_the_oil_below_the_sea_floor_once_its_rod_stands_there)
{
    constexpr double floor = -39;
    for (const bool is_over_oil : {true, false})
    {
        const mm_vec3d site = {is_over_oil ? 0.0 : 300.0, 2, 0};
        add_ground(floor);
        if (is_over_oil)
            add_oil_deposit({0, floor - 136, 0}, *scene.env_data, 50000, 100);
        // The rod hangs in front of the well head.
        const c_scene_vehicle& well = spawn(make_pumpjack(), site);
        mm_mat4d pose;
        pose.columns[1].xyz = {0, 0, 1};
        pose.columns[2].xyz = {0, -1, 0};
        pose.columns[3].xyz = site + mm_vec3d{0, -14, 0.5};
        c_pseudo_object& rod = scene.dynamics->add_object(pose, e_dynamic_object_type::drill_rod);
        rod.drill_segments = 5;
        scene.add_live_object(network, rod);
        set_input(well, {0, -2, 0}, true);
        const auto run = [&](int count)
        {
            for (int i = 0; i < count; ++i)
            {
                scene.dynamics->update_live_objects(scene, network);
                tick();
            }
        };
        const auto pump = [&]
        {
            const auto& pumpjack = get_component<c_scene_vehicle_component_multibody>(well, {});
            const float before = pumpjack.reservoir.vol[fluid_oil];
            mm_physics_scene_object* const head = well.bodies[1]->physics_object;
            mm_mat4d lifted = head->transform;
            lifted.columns[3].xyz.y += 0.9;
            physics.set_activate(head);
            physics.set_transform(head, lifted); // as a winch does; it sinks by itself
            run(120);
            return pumpjack.reservoir.vol[fluid_oil] - before;
        };
        const auto shows = [&](const char* fault)
        {
            const auto& head = get_component<c_scene_vehicle_component_dynamic_base>(well, {0, -2, 0});
            return std::string(head.get_tooltip_text({}, 1).c_str()).ends_with(fault);
        };
        EXPECT_TRUE(shows("No drill rod"));
        run(2);
        EXPECT_TRUE(get_output<bool>(well, {-1, -2, 0})) << "the well head holds the rod";
        EXPECT_TRUE(shows("Rod doesn't reach oil"));
        EXPECT_EQ(pump(), 0) << "the rod hangs in the water";
        run(600);
        EXPECT_EQ(pump() > 0.1f, is_over_oil) << rod.get_position().y;
        EXPECT_EQ(shows("Rod doesn't reach oil"), !is_over_oil);
    }
}

TEST_F(connected_machines, piston_fills_a_barges_tank_from_a_well_once_its_head_is_merged_with_the_pumpjacks)
{
    constexpr mm_vec3i pumpjack, piston = {0, 7, 0}, tank = {2, -1, 0}, battery = {-4, 0, -5};
    for (const bool is_merged : {false, true})
    {
        vehicle_design design;
        design.add("oil_rig_well_head", {0, -2, 0})
            .add("oil_rig_pumpjack_a", pumpjack)
            .add("fluid_tank_small", tank, R"(fluid_type="5" fill_fraction="0")")
            .turn("0,1,0,-1,0,0,0,0,1")
            .add("multibody_piston_a", piston, R"(gear_ratio="2" input_velocity="1")")
            .turn(upside_down)
            .add("battery_large", battery)
            .link(battery, piston, e_logic_node_type::electric)
            .shell({-9, -9, -35}, {9, -1, -1});
        design.next_body().add("oil_rig_pumpjack_b", {0, 3, 0});
        if (!is_merged)
            design.next_body();
        design.add("multibody_piston_b", {0, 4, 0}).turn(upside_down);
        const mm_vec3d site = {is_merged ? 0.0 : 300.0, 2, 0};
        add_oil_deposit(site, *scene.env_data, 50000, 50);
        const c_scene_vehicle& barge = spawn(design, site);
        const auto& pump = get_component<c_scene_vehicle_component_multibody>(barge, pumpjack);
        const mm_string hint = "\n<3>Nothing moves its head: merge it with a piston's";
        EXPECT_EQ(pump.get_tooltip_text({}, 1), pump.get_name() + (is_merged ? mm_string() : hint));
        for (int stroke = 0; stroke < 8; ++stroke)
        {
            set_input(barge, piston, stroke % 2 ? 1.0f : -1.0f);
            tick(160);
            if (is_merged)
            {
                EXPECT_NEAR(pump.stroke_position, stroke % 2 ? -0.5f : 0.5f, 0.05f) << stroke;
            }
        }
        const float oil = get_component<c_scene_vehicle_component_water>(barge, tank).contents.vol[fluid_oil];
        EXPECT_EQ(oil > 12, is_merged) << oil; // The unmerged head sinks once.
    }
}

TEST_F(connected_machines, clamp_reports_its_place_on_a_rod_whichever_way_round_that_went_in)
{
    for (const double up : {1, -1})
    {
        const mm_vec3d site = {100 * up, 20, 0};
        const c_scene_vehicle& rig = spawn(vehicle_design().add("oil_rig_clamp", {}).make_static(), site);
        mm_mat4d pose;
        pose.columns[1].xyz = {0, 0, -up};
        pose.columns[2].xyz = {0, up, 0};
        pose.columns[3].xyz = site + mm_vec3d{0, 2, 0.5};
        c_pseudo_object& rod = scene.dynamics->add_object(pose, e_dynamic_object_type::drill_rod);
        rod.drill_segments = 1;
        scene.add_live_object(network, rod);
        set_input(rig, {}, true);
        scene.dynamics->update_live_objects(scene, network);
        tick(2);
        EXPECT_NEAR(get_output<float>(rig, {-1, 0, 0}), -2, 0.1) << up;
    }
}

TEST_F(connected_machines, chaff_outshines_a_ship_for_some_seconds)
{
    const c_scene_vehicle& seeker = spawn(vehicle_design()
                                              .add("sensor_radar", {})
                                              .add("battery_large", {2, 0, 0})
                                              .link({2, 0, 0}, {}, electric)
                                              .make_static(),
                                          {0, 10, 0});
    spawn(vehicle_design().shell({-8, 0, 0}, {8, 12, 40}), {0, 0, 495}); // a ship of 3 t
    const auto get_distance = [&] { return get_output<float>(seeker, {}); };
    tick(120);
    EXPECT_NEAR(get_distance(), 500, 5);
    scene.env_data->radar_returns.push_back({{5, 30, 450}, 360}); // as the burst of a cartridge adds it
    tick(180);
    EXPECT_NEAR(get_distance(), 450, 5);
    tick(200);
    EXPECT_NEAR(get_distance(), 500, 5);
}
