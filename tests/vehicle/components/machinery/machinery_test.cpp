// One small vehicle for each kind of machinery, with limited fuel and power.
#include "plant_designs.h"

#include <regex>

#include "environment/hazards/hazards.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "environment/oil/scene_oil_spill.h"
#include "foundation/math/random.h"
#include "network/requests/equipment_requests.h"
#include "scene/track_graph.h"
#include "serialisation/characters/item_data.h"
#include "serialisation/characters/item_definition.h"
#include "serialisation/game_data.h"
#include "serialisation/game_settings.h"
#include "support/turned.h"
#include "support/values.h"
#include "support/vehicle_rig.h"
#include "vehicle/components/machinery/electric.h"
#include "vehicle/components/machinery/plants/machinery_groups.h"
#include "vehicle/components/machinery/plants/nuclear.h"
#include "vehicle/components/machinery/plants/steam.h"
#include "vehicle/components/machinery/plants/train.h"
#include "vehicle/components/machinery/rx.h"
#include "vehicle/components/machinery/sign.h"
#include "vehicle/components/machinery/water.h"
#include "vehicle/components/machinery/weapons/weapon.h"
#include "vehicle/components/propulsion/joints/multibody.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/definition/definition_library.h"
#include "vehicle/framework/mesh/component_mesh.h"
#include "vehicle/framework/mesh/draw_item_collector.h"
#include "world_objects/weapons/projectiles.h"

namespace
{

using water_part = c_scene_vehicle_component_water;
using electric_part = c_scene_vehicle_component_electric;
using weapon_part = c_scene_vehicle_component_weapon;

using namespace plants;
constexpr mm_vec3d in_the_air = {0, 20, 0};

struct machinery : testing::Test, vehicle_rig
{
    machinery()
    {
        c_game_mode_settings& rules = get_game_mode_settings();
        rules.infinite_batteries = rules.infinite_fuel = rules.infinite_ammo = rules.infinite_money = false;
    }

    static float get_piped_volume(const c_scene_vehicle& vehicle, e_fluid_type fluid)
    {
        float sum = 0;
        for (const auto& network : vehicle.fluid_islands)
            sum += network->contents.vol[fluid];
        return sum;
    }
};

TEST_F(machinery, tank_spawns_with_its_fill_level_except_for_fuel_and_unknown_fluids)
{
    const std::pair<const char*, float> cases[] = {{R"(fill_fraction="0.5")", 50},
                                                   {R"(fluid_type="1")", 0},
                                                   {R"(fluid_type="4000000000")", 0},
                                                   {R"(fill_fraction="nan")", 0},
                                                   {R"(fill_fraction="7")", 100}};
    for (const auto& [settings, expected] : cases)
    {
        const c_scene_vehicle& vehicle = spawn(vehicle_design().add("fluid_tank_medium", {}, settings).make_static());
        EXPECT_EQ(get_component<water_part>(vehicle, {}).contents.vol_total, expected) << settings;
    }
    water_part& tank = get_component<water_part>(*container.find_vehicle(last_vehicle_id), {});
    tank.set_level(200, fluid_oil);
    EXPECT_EQ(tank.contents.vol[fluid_oil], 100);
    EXPECT_EQ(tank.contents.vol_total, 100);
    tank.set_level(-1, fluid_oil);
    EXPECT_EQ(tank.contents.vol_total, 0);
}

TEST_F(machinery, pump_moves_fluid_between_tanks_without_losing_any_across_a_reload)
{
    c_scene_vehicle* vehicle = &spawn(make_pumped_tanks(), in_the_air);
    const auto get_level = [&](int z) { return get_component<water_part>(*vehicle, {0, 0, z}).contents.vol_total; };
    tick(200);
    EXPECT_LT(get_level(2), 1);
    set_input(*vehicle, {}, true);
    tick(200);
    const float before_reload = get_level(2);
    EXPECT_GT(before_reload, 5);
    vehicle = &reload(*vehicle);
    tick(100);
    EXPECT_GT(get_level(2), before_reload + 2);
    EXPECT_NEAR(get_level(-1) + get_level(2) + get_piped_volume(*vehicle, fluid_fresh_water), 100, 0.01);
    EXPECT_LT(get_component<electric_part>(*vehicle, {-1, 0, 0}).get_charge(), 1);
}

TEST_F(machinery, pump_empties_a_flooded_compartment)
{
    c_scene_vehicle& vehicle = spawn(make_bilge_pump(), in_the_air);
    c_vehicle_compartment* const compartment = get_component<water_part>(vehicle, {2, 1, 0}).compartment;
    ASSERT_TRUE(compartment);
    compartment->contents.vol[fluid_sea_water] = compartment->contents.vol_total = 30;
    compartment->update_fill();
    set_input(vehicle, {2, 1, -1}, true);
    EXPECT_TRUE(run_until([&] { return compartment->contents.vol_total < 0.5f; }, 2000));
}

TEST_F(machinery, motor_drives_a_generator_through_a_gearbox_and_charges_another_battery)
{
    c_scene_vehicle& vehicle = spawn(vehicle_design()
                                         .add("motor_large", {0, 0, -1})
                                         .turn(turned::back)
                                         .add("gearbox", {}, R"(gear_ratio_1="1")")
                                         .add("generator_small", {0, 0, 1})
                                         .add("battery_large", {1, 0, -4})
                                         .add("battery_small", {1, 0, 1})
                                         .link({1, 0, -4}, {0, 0, -1}, electric)
                                         .link({1, 0, 1}, {0, 0, 1}, electric)
                                         .make_static(),
                                     in_the_air);
    electric_part& source = get_component<electric_part>(vehicle, {1, 0, -4});
    electric_part& target = get_component<electric_part>(vehicle, {1, 0, 1});
    target.set_charge(0);
    tick(50);
    EXPECT_FLOAT_EQ(source.get_charge(), 1);
    EXPECT_EQ(target.get_charge(), 0);
    set_input(vehicle, {0, 0, -1}, 0.5f);
    tick(300);
    const auto& gearbox = get_component<c_machinery_component>(vehicle, {});
    EXPECT_NEAR(gearbox.shafts[0].flow, 10, 0.5);
    EXPECT_NEAR(gearbox.shafts[1].flow, 2 * gearbox.shafts[0].flow, 0.01);
    const double drawn = (1 - source.electrics[0].p_charge) * source.electrics[0].p_capacity;
    const double stored = target.electrics[0].p_charge * target.electrics[0].p_capacity;
    EXPECT_LT(stored, drawn);
    EXPECT_NEAR(stored, 7, 1) << "1.5 kW for five seconds, less the run-up";
}

TEST_F(machinery, batteries_of_coupled_vehicles_show_their_charge)
{
    const vehicle_design design = vehicle_design()
                                      .add("battery_small", {})
                                      .add("battery_large", {0, 0, 4})
                                      .link({}, {0, 0, 4}, electric)
                                      .make_static();
    const c_scene_vehicle* const pair[] = {&spawn(design, in_the_air), &spawn(design, {20, 20, 0})};
    c_vehicle_electric_slot* const slots[] = {&get_component<electric_part>(*pair[0], {}).electrics[0],
                                              &get_component<electric_part>(*pair[1], {}).electrics[0]};
    slots[0]->linked_slot = slots[1];
    slots[1]->linked_slot = slots[0];
    tick(2);
    for (const c_scene_vehicle* vehicle : pair)
    {
        EXPECT_FLOAT_EQ(get_output<float>(*vehicle, {}), 1);
        EXPECT_FLOAT_EQ(get_output<float>(*vehicle, {0, 0, 4}), 1);
    }
}

TEST_F(machinery, tank_feeds_an_engine_whose_generator_charges_a_battery_across_a_reload)
{
    c_scene_vehicle* vehicle = &spawn(make_generator_set(), in_the_air);
    const auto get_fuel = [&] { return get_component<water_part>(*vehicle, {-2, 0, 0}).contents.vol[fluid_diesel]; };
    const auto get_charge = [&] { return get_component<electric_part>(*vehicle, {1, 0, -2}).get_charge(); };
    get_component<water_part>(*vehicle, {-2, 0, 0}).set_level(50, fluid_diesel);
    get_component<electric_part>(*vehicle, {1, 0, -2}).set_charge(0);
    set_input(*vehicle, {}, 0.5f);
    set_input(*vehicle, {}, true);
    tick(300);
    set_input(*vehicle, {}, false);
    vehicle = &reload(*vehicle);
    tick(200);
    const float fuel = get_fuel(), charge = get_charge();
    tick(200);
    EXPECT_GT(get_output<float>(*vehicle, {-1, 0, 0}), 3) << "it runs without its starter";
    EXPECT_LT(get_fuel(), fuel);
    EXPECT_GT(get_charge(), charge);
}

TEST_F(machinery, breaker_shares_charge_only_while_closed)
{
    c_scene_vehicle& vehicle = spawn(vehicle_design()
                                         .add("battery_small", {0, 0, -1})
                                         .add("circuit_breaker", {})
                                         .add("battery_small", {0, 0, 2})
                                         .link({0, 0, -1}, {}, electric)
                                         .link({0, 0, 2}, {0, 0, 1}, electric)
                                         .make_static(),
                                     in_the_air);
    electric_part& empty = get_component<electric_part>(vehicle, {0, 0, 2});
    empty.set_charge(0);
    tick(5);
    EXPECT_EQ(empty.get_charge(), 0);
    get_component<electric_part>(vehicle, {}).use(true, {}, false);
    tick(1500);
    EXPECT_NEAR(empty.get_charge(), 0.5f, 1e-4);
    EXPECT_NEAR(get_component<electric_part>(vehicle, {0, 0, -1}).get_charge(), 0.5f, 1e-4);
}

TEST_F(machinery, coal_raises_steam_that_turns_a_shaft_across_a_reload)
{
    c_scene_vehicle* vehicle = &spawn(make_steam_engine(), in_the_air);
    ASSERT_EQ(vehicle->coal_islands.size(), 1u);
    EXPECT_EQ(vehicle->coal_islands[0]->capacity, 11u);
    set_input(*vehicle, {0, -1, 0}, true);
    tick(400);
    EXPECT_EQ(get_output<float>(*vehicle, {0, 3, 3}), 0); // no coal
    vehicle->coal_islands[0]->amount[0] = 3;
    ASSERT_TRUE(run_until([&] { return get_output<float>(*vehicle, {0, 3, 3}) > 5; }, 3500));
    vehicle = &reload(*vehicle);
    tick(5);
    EXPECT_EQ(vehicle->coal_islands[0]->amount[0], 2);
    EXPECT_GT(get_output<float>(*vehicle, {0, 3, 3}), 1);
    EXPECT_FALSE(scene.env_data->heat_sources.empty());
}

TEST_F(machinery, furnace_smelts_one_ingot_in_600_ticks)
{
    c_scene_vehicle& vehicle = spawn(vehicle_design()
                                         .add("furnace", {}, R"(convert_type="2")")
                                         .add("coal_hopper", {2, 0, 0})
                                         .add("battery_small", {-1, 0, 0})
                                         .link({-1, 0, 0}, {}, electric)
                                         .make_static(),
                                     in_the_air);
    auto& amount = vehicle.coal_islands[0]->amount;
    amount[2] = 2;
    set_input(vehicle, {}, true);
    tick(610);
    EXPECT_EQ(amount[2], 1);
    EXPECT_EQ(amount[8], 1);
}

TEST_F(machinery, fuel_rod_heats_its_compartment_unless_shut_down)
{
    c_scene_vehicle* vehicle = &spawn(make_reactor(), in_the_air);
    const auto get_rod = [&]() -> auto&
    {
        return get_component<c_scene_vehicle_component_nuclear>(*vehicle, {2, 0, 2});
    };
    ASSERT_TRUE(get_rod().compartment);
    start_reactor(*vehicle);
    const float cold = get_rod().compartment->contents.temp;
    tick(1000);
    vehicle = &reload(*vehicle);
    tick(1);
    EXPECT_GT(get_rod().temperature, get_rod().compartment->contents.temp + 25);
    EXPECT_GT(get_rod().compartment->contents.temp, cold + 1);
    EXPECT_EQ(scene.env_data->radiation_sources.size(), 1u);
    set_input(*vehicle, {2, -2, 2}, 1.0f);
    const float hot = get_rod().temperature;
    tick(10);
    EXPECT_LT(get_rod().temperature, hot);
}

TEST_F(machinery, modular_engine_starts_runs_on_diesel_and_stops_without_it)
{
    c_scene_vehicle* vehicle = &spawn(make_modular_engine(), in_the_air);
    ASSERT_EQ(vehicle->engine_islands.size(), 1u);
    ASSERT_EQ(vehicle->manifold_islands.size(), 1u);
    EXPECT_EQ(vehicle->manifold_islands[0]->capacity, 41);
    get_component<water_part>(*vehicle, {1, 2, 0}).set_level(2, fluid_diesel);
    set_input(*vehicle, {-1, 1, 0}, 1.0f);
    set_input(*vehicle, {1, 1, 0}, 1.0f);
    tick(60);
    EXPECT_EQ(vehicle->engine_islands[0]->rps, 0);
    set_input(*vehicle, {0, 0, -1}, true);
    tick(30);
    set_input(*vehicle, {0, 0, -1}, false);
    vehicle = &reload(*vehicle);
    tick(400);
    EXPECT_GT(get_output<float>(*vehicle, {0, 0, 2}), 15);
    EXPECT_LT(get_component<water_part>(*vehicle, {1, 2, 0}).contents.vol_total +
                  get_piped_volume(*vehicle, fluid_diesel),
              1.97f);
    set_input(*vehicle, {1, 1, 0}, 0.0f);
    tick(1000);
    EXPECT_LT(vehicle->engine_islands[0]->rps, 1);
}

TEST_F(machinery, loading_a_modular_engine_does_not_clean_it_of_sea_water_scale)
{
    c_scene_vehicle* vehicle = &spawn(make_modular_engine(), in_the_air);
    c_vehicle_manifold_island& manifold = *vehicle->manifold_islands[0];
    manifold.coolant.clear();
    manifold.coolant.vol[fluid_sea_water] = manifold.coolant.vol_total = 1;
    manifold.temperature = 200;
    tick(100);
    const float scale = manifold.degradation;
    EXPECT_GT(scale, 0.0005f);
    vehicle = &reload(*vehicle);
    EXPECT_NEAR(vehicle->manifold_islands[0]->degradation, scale, 1e-6);
}

TEST_F(machinery, boat_in_a_hold_below_the_sea_draws_water_only_once_the_hold_floods)
{
    constexpr mm_vec3d below_the_sea = {0, -5, 0};
    const c_scene_vehicle& ship = spawn(vehicle_design().shell({-9, -2, -4}, {6, 7, 7}).make_static(), below_the_sea);
    const c_scene_vehicle& boat = spawn(make_modular_engine()
                                            .add("fluid_port", {-6, 0, -1})
                                            .turn(top_to_back)
                                            .add("fluid_pump", {-6, 0, 0})
                                            .add("fluid_tank_medium", {-6, 0, 2}, R"(fill_fraction="0")")
                                            .turn(top_to_front)
                                            .add("battery_small", {-7, 0, 0})
                                            .link({-7, 0, 0}, {-6, 0, 0}, electric),
                                        below_the_sea);
    const c_vehicle_fluid_contents& pumped = get_component<water_part>(boat, {-6, 0, 2}).contents;
    get_component<water_part>(boat, {1, 2, 0}).set_level(2, fluid_diesel);
    set_input(boat, {-6, 0, 0}, true);
    set_input(boat, {-1, 1, 0}, 1.0f);
    set_input(boat, {1, 1, 0}, 1.0f);
    set_input(boat, {0, 0, -1}, true);
    tick(30);
    set_input(boat, {0, 0, -1}, false);
    tick(400);
    EXPECT_GT(get_output<float>(boat, {0, 0, 2}), 15) << "the engine gets air";
    EXPECT_GT(pumped.vol[fluid_air], 1);
    EXPECT_EQ(get_piped_volume(boat, fluid_sea_water) + pumped.vol[fluid_sea_water], 0);

    c_vehicle_compartment& hold = *ship.bodies[0]->simulation.compartments.at(0);
    hold.contents.vol[fluid_sea_water] = hold.contents.vol_total = hold.capacity;
    hold.update_fill();
    EXPECT_TRUE(run_until([&] { return pumped.vol[fluid_sea_water] > 1; }, 2000));
}

TEST_F(machinery, room_full_of_air_has_no_weight)
{
    const auto get_height = [&](uint32_t fluid, double x)
    {
        vehicle_design boat;
        boat.add("fluid_spawner", {0, 0, 0}, "fluid_type='" + std::to_string(fluid) + "'")
            .shell({-4, 0, -4}, {4, 6, 4});
        const c_scene_vehicle& vehicle = spawn(boat, {x, 0, 0});
        tick(300);
        EXPECT_GT(vehicle.bodies[0]->simulation.compartments.at(0)->contents.vol[fluid], 100);
        return get_component(vehicle, {}).get_world_position().y;
    };
    const double with_water = get_height(fluid_sea_water, 100), with_air = get_height(fluid_air, 200);
    EXPECT_GT(with_air, with_water + 0.5);
}

TEST_F(machinery, fuel_pumped_into_the_sea_floats_there_until_a_port_skims_it)
{
    constexpr mm_vec3i port = {0, 0, -1}, pump = {0, 0, 0}, tank = {0, 0, 2}, battery = {-1, 0, 0};
    const auto make_boat = [&](bool pumps_out, const std::string& port_settings)
    {
        vehicle_design boat;
        boat.add("fluid_port", port, port_settings).turn(top_to_back);
        boat.add("fluid_pump", pumps_out ? mm_vec3i{0, 0, 1} : pump)
            .turn(pumps_out ? "-1,0,0,0,1,0,0,0,-1" : "1,0,0,0,1,0,0,0,1");
        boat.add("fluid_tank_medium", tank, R"(fill_fraction="0")").turn(top_to_front).add("battery_small", battery);
        return boat.link(battery, pumps_out ? mm_vec3i{0, 0, 1} : pump, electric).make_static();
    };
    const mm_vec3d place = {250, -2, -500}; // the oil is spread over four cells
    const auto get_spill = [&] { return scene.oil_spill->get_oil_amount(place); };

    const c_scene_vehicle& tanker = spawn(make_boat(true, ""), place);
    get_component<water_part>(tanker, tank).set_level(60, fluid_diesel);
    set_input(tanker, {0, 0, 1}, true);
    const auto get_cargo = [&]
    { return get_component<water_part>(tanker, tank).contents.vol_total + get_piped_volume(tanker, fluid_diesel); };
    EXPECT_TRUE(run_until([&] { return get_cargo() < 30; }, 10000));
    EXPECT_NEAR(get_spill() + get_cargo(), 60, 0.1);
    set_input(tanker, {0, 0, 1}, false);
    tick(60);

    const float spilled = get_spill();
    const c_scene_vehicle& fireboat = spawn(make_boat(false, ""), place + mm_vec3d{10, 0, 0});
    set_input(fireboat, pump, true);
    const c_vehicle_fluid_contents& water = get_component<water_part>(fireboat, tank).contents;
    EXPECT_TRUE(run_until([&] { return water.vol[fluid_sea_water] > 10; }, 20000));
    EXPECT_EQ(water.vol[fluid_oil], 0) << "only a port that keeps sea water out skims";

    const c_scene_vehicle& skimmer = spawn(make_boat(false, R"(fluid_mask="32")"), place + mm_vec3d{5, 0, 0});
    set_input(skimmer, pump, true);
    const c_vehicle_fluid_contents& skimmed = get_component<water_part>(skimmer, tank).contents;
    EXPECT_TRUE(run_until([&] { return skimmed.vol[fluid_oil] > 10; }, 20000)) << skimmed.vol[fluid_oil];
    EXPECT_NEAR(get_spill() + skimmed.vol_total + get_piped_volume(skimmer, fluid_oil), spilled, 0.1);
    EXPECT_EQ(skimmed.vol[fluid_sea_water], 0);
}

// The second body's engine must not change where the first one is heard.
TEST_F(machinery, engines_of_two_bodies_are_heard_where_they_are)
{
    vehicle_design design;
    for (const int32_t x : {40, 0})
        (x == 0 ? design.next_body() : design)
            .add("engine_starter", {x, 0, -1})
            .add("engine_crankshaft", {x, 0, 0})
            .add("engine_drive", {x, 0, 1})
            .add("engine_cylinder", {x, 1, 0});
    const c_scene_vehicle& vehicle = spawn(design.make_static(), in_the_air);
    ASSERT_EQ(vehicle.engine_islands.size(), 2u);
    tick(2);
    ASSERT_EQ(scene.env_data->engine_noises.size(), 2u);
    EXPECT_NEAR(scene.env_data->engine_noises[0].position.x, 10, 0.01);
    EXPECT_NEAR(scene.env_data->engine_noises[1].position.x, 0, 0.01);
}

TEST_F(machinery, rocket_lifts_its_vehicle_until_the_fuel_is_burned)
{
    c_scene_vehicle& vehicle = spawn(vehicle_design()
                                         .add("rocket_booster", {}, R"(fuel_factor="0.01")")
                                         .turn(upside_down)
                                         .add("rocket_fuel", {0, 1, 0})
                                         .fill({-3, 2, -3}, {3, 5, 3}),
                                     in_the_air);
    ASSERT_EQ(vehicle.rocket_fuel.size(), 1u);
    const c_vehicle_rocket_fuel& fuel = *vehicle.rocket_fuel[0];
    EXPECT_EQ(fuel.fuel_capacity, 450) << "25 % of 2 x 300 + 1,200, or its push would be a blow";
    const auto& booster = get_component<c_machinery_component>(vehicle, {});
    EXPECT_EQ(booster.get_tooltip_text({}, 1), booster.get_name());
    EXPECT_FALSE(booster.alerts_driver());
    set_input(vehicle, {}, true);
    tick(1);
    set_input(vehicle, {}, false);
    const double start = vehicle.transform.columns[3].xyz.y;
    tick(60);
    EXPECT_GT(vehicle.transform.columns[3].xyz.y, start + 1);
    tick(400);
    EXPECT_EQ(fuel.fuel_burned, fuel.fuel_capacity);
    EXPECT_EQ(booster.get_tooltip_text({}, 1), booster.get_name() + "\n<3>No fuel");
    EXPECT_TRUE(booster.alerts_driver());
}

TEST(rocket_fuel, of_older_worlds_keeps_its_whole_push)
{
    c_vehicle_rocket_fuel fuel = {0.01f, 18, 6}; // a hundredfold thrust
    fuel.limit_thrust();
    EXPECT_EQ(fuel.fuel_factor, 0.25f);
    EXPECT_EQ(fuel.fuel_capacity, 450u);
    EXPECT_EQ(fuel.fuel_burned, 150u);
}

TEST_F(machinery, flare_launcher_fires_once_and_then_says_so)
{
    const c_scene_vehicle& vehicle =
        spawn(vehicle_design().add("flare_launcher", {}).fill({-2, -2, -2}, {2, -1, 2}), in_the_air);
    const auto& launcher = get_component<c_machinery_component>(vehicle, {});
    EXPECT_EQ(launcher.get_tooltip_text({}, 1), launcher.get_name());
    physics.set_linear_velocity(vehicle.bodies[0]->physics_object, {15, 0, 0});
    tick(1);
    set_input(vehicle, {}, true);
    tick(1);
    EXPECT_EQ(launcher.get_tooltip_text({}, 1), launcher.get_name() + "\n<3>Used up");
    const c_client_to_server_request_launch_flare* flare = nullptr;
    std::unique_ptr<c_client_to_server_request> request;
    while (!flare && network.requests.pop(request))
        flare = dynamic_cast<const c_client_to_server_request_launch_flare*>(request.get());
    ASSERT_TRUE(flare);
    EXPECT_NEAR(flare->velocity.x, 15, 0.5) << "it keeps the speed of its vehicle";
}

// Players' characters take their damage on the players' own machines.
TEST(machinery_on_a_client, drill_and_rocket_touch_whoever_is_in_front_of_them)
{
    for (const char* const definition : {"mineral_drill", "rocket_booster"})
    {
        vehicle_rig rig(/*is_server*/ false);
        get_game_mode_settings().infinite_batteries = true;
        const c_scene_vehicle& vehicle = rig.spawn(vehicle_design().add(definition, {}).make_static(), in_the_air);
        c_physics_user_record person = {.kind = e_physics_user::character};
        mm_physics_scene_object* const body =
            rig.physics.create_sphere(in_the_air + mm_vec3d{0, 1, 0}, 0.3f, 1, 0x20, 0x200, /*keep_awake*/ true);
        body->owner = &person;
        rig.physics.set_gravity(0, body);
        vehicle_rig::set_input(vehicle, {}, true);
        EXPECT_TRUE(rig.run_until([&] { return !rig.container.contact_effects.empty(); }, 30)) << definition;
        body->owner = nullptr;
    }
}

TEST_F(machinery, train_follows_the_switched_branch_and_leaves_the_rails_at_their_end)
{
    c_scene_track_graph& tracks = *scene.track_graph;
    for (const mm_vec3d& position : {mm_vec3d{-10, 20, 0}, {10, 20, 0}, {50, 20, 4}, {50, 20, -4}})
        tracks.add_node(position);
    tracks.add_edge(0, 1);
    tracks.add_edge(1, 2);
    tracks.add_edge(1, 3);
    tracks.finish_edges();
    double end_z[2] = {};
    for (const bool is_switched : {false, true})
    {
        tracks.nodes[1].switch_state = is_switched;
        c_scene_vehicle* vehicle = &spawn(vehicle_design()
                                              .add("train_wheels", {})
                                              .turn(upside_down)
                                              .add("motor_large", {0, 0, 1})
                                              .add("battery_small", {1, 0, 1})
                                              .link({1, 0, 1}, {0, 0, 1}, electric),
                                          {0, 20.8, 0});
        const auto get_wheels = [&]() -> auto&
        {
            return get_component<c_scene_vehicle_component_train>(*vehicle, {});
        };
        set_input(*vehicle, {0, 0, 1}, 0.25f);
        ASSERT_TRUE(run_until([&] { return get_wheels().get_world_position().x > 20; }, 900));
        vehicle = &reload(*vehicle);
        ASSERT_TRUE(run_until([&] { return get_wheels().get_world_position().x > 45; }, 900));
        EXPECT_TRUE(get_wheels().slider_constraint);
        EXPECT_EQ(get_wheels().get_tooltip_text({}, 1), get_wheels().get_name());
        EXPECT_NEAR(get_wheels().get_world_position().y, 20.75, 0.05);
        end_z[is_switched] = get_wheels().get_world_position().z;
        EXPECT_TRUE(run_until([&] { return !get_wheels().slider_constraint; }, 300));
        EXPECT_EQ(get_wheels().get_tooltip_text({}, 1), get_wheels().get_name() + "\n<3>Not on a track");
        remove(*vehicle);
    }
    EXPECT_NEAR(end_z[0], 3.5, 0.2);
    EXPECT_NEAR(end_z[1], -3.5, 0.2);
}

TEST_F(machinery, well_head_feeds_its_pumpjack_from_a_deposit)
{
    add_oil_deposit(in_the_air, *scene.env_data, 100, 50);
    c_scene_vehicle& vehicle = spawn(make_pumpjack(), in_the_air);
    tick(120);
    const float pumped = get_component<c_scene_vehicle_component_multibody>(vehicle, {}).reservoir.vol[fluid_oil];
    EXPECT_GT(pumped, 0.05f);
    EXPECT_NEAR(scene.env_data->oil_deposits[0].oil + pumped, 100, 0.001);
    tick(600);
    const float settled = scene.env_data->oil_deposits[0].oil;
    tick(600);
    EXPECT_NEAR(scene.env_data->oil_deposits[0].oil, settled, 0.001) << "it stands still";
}

TEST_F(machinery, gun_fires_its_drum_empty_across_a_reload)
{
    c_scene_vehicle* vehicle = &spawn(make_gun(), in_the_air);
    const auto get_weapon = [&](int x) -> auto&
    {
        return get_component<weapon_part>(*vehicle, {x, 0, 0});
    };
    EXPECT_FLOAT_EQ(get_weapon(0).barrel_length, 1.175f + 1 + 0.25f);
    EXPECT_FLOAT_EQ(get_weapon(0).barrel_factor, 0.8f);
    EXPECT_EQ(get_weapon(2).drum_ammo[3], 100u);
    get_weapon(2).set_round_count(8);
    set_input(*vehicle, {}, true);
    tick(40);
    vehicle = &reload(*vehicle);
    tick(100);
    EXPECT_EQ(get_weapon(0).get_round_count() + get_weapon(2).get_round_count(), 0u);
    ASSERT_EQ(scene.projectiles->projectiles.size(), 8u);
    const c_projectile& shell = scene.projectiles->projectiles[0];
    EXPECT_EQ(shell.type, 7);
    EXPECT_EQ(static_cast<int>(shell.kind), 3);
    EXPECT_NEAR(shell.velocity.y, 500, 1);
}

TEST_F(machinery, belt_connector_forgets_its_partner_when_that_vehicle_is_removed)
{
    const c_scene_vehicle& vehicle = spawn(vehicle_design().add("weapon_belt_connector", {}).make_static(), in_the_air);
    c_scene_vehicle& other = spawn(
        vehicle_design().add("weapon_belt_connector", {}).turn("1,0,0,0,-1,0,0,0,-1").make_static(), {0, 20.25, 0});
    tick();
    const weapon_part& connector = get_component<weapon_part>(vehicle, {});
    EXPECT_EQ(connector.belt_partner, &get_component<weapon_part>(other, {}));
    remove(other);
    EXPECT_EQ(connector.belt_partner, nullptr);
}

TEST_F(machinery, ammunition_is_bought_only_as_far_as_the_money_goes)
{
    const struct
    {
        const char *definition, *settings;
        int32_t currency;
        uint32_t rounds;
        int32_t left;
    } cases[] = {{"weapon_rocket_launcher", "", 1200, 24, 0},
                 {"weapon_rocket_launcher", "", -500, 0, -500},
                 {"weapon_drum", R"(property_ammo_type="9" property_ammo_damage="1")", 1000, 20, 800},
                 {"weapon_drum", R"(property_ammo_damage="4000000000")", 1000, 0, 1000},
                 {"weapon_shell_loader", "", 60, 1, 10}};
    for (const auto& row : cases)
    {
        c_scene_vehicle& vehicle = spawn(vehicle_design().add(row.definition, {}, row.settings).make_static());
        scene.game_data->currency = row.currency;
        vehicle.charges_on_spawn = true;
        vehicle.bodies[0]->load_spawn_ammunition(*scene.game_data);
        EXPECT_EQ(get_component<weapon_part>(vehicle, {}).get_round_count(), row.rounds) << row.definition;
        EXPECT_EQ(scene.game_data->currency, row.left) << row.definition;
    }
}

TEST_F(machinery, descriptions_name_the_price_of_the_ammunition)
{
    const auto names_price = [](const c_vehicle_component_definition& definition, int32_t price)
    {
        const std::string text = std::string(definition.settings->short_description) + " ";
        return std::regex_search(text, std::regex("\\$" + std::to_string(price) + "[^0-9]"));
    };
    uint32_t lockers = 0;
    for (const c_vehicle_component_definition* definition : scene.tech_tree->definitions)
    {
        const c_item_data item = {.item = c_item_data::e_item(definition->settings->inventory_default_item)};
        const int32_t price = get_round_price(item) * get_item_definition(item.item).full_count;
        lockers += price > 0;
        EXPECT_TRUE(price == 0 || names_price(*definition, price)) << definition->name;
    }
    EXPECT_GT(lockers, 0u);

    for (const char* part : {"weapon_drum", "weapon_rocket_launcher", "weapon_shell_loader",
                             "weapon_shell_loader_artillery", "weapon_shell_loader_siege"})
        for (const int32_t caliber : {6, 7, 8, 9})
            for (const int32_t kind : {0, 1})
            {
                constexpr int32_t currency = 100000;
                c_scene_vehicle& vehicle =
                    spawn(vehicle_design()
                              .add(part, {},
                                   "property_ammo_type=\"" + std::to_string(caliber) + "\" property_ammo_damage=\"" +
                                       std::to_string(kind) + "\"")
                              .make_static());
                scene.game_data->currency = currency;
                vehicle.charges_on_spawn = true;
                vehicle.bodies[0]->load_spawn_ammunition(*scene.game_data);
                EXPECT_TRUE(names_price(*get_component<weapon_part>(vehicle, {}).definition,
                                        currency - scene.game_data->currency))
                    << part << caliber << kind;
            }
}

TEST_F(machinery, gun_is_loaded_by_hand_with_its_own_shells_only)
{
    const struct
    {
        const char* gun;
        c_item_data::e_item item;
        bool fits;
    } cases[] = {{"weapon_cannon_battle", c_item_data::inventory_equipment_shell_l_ap, true},
                 {"weapon_cannon_battle", c_item_data::inventory_equipment_shell_xl_ap, false},
                 {"weapon_cannon_siege", c_item_data::inventory_equipment_glowstick, false}};
    for (const auto& row : cases)
    {
        c_scene_vehicle& vehicle = spawn(vehicle_design().add(row.gun, {}).make_static(), in_the_air);
        c_item_data item = {.item = row.item, .uses = 1};
        EXPECT_EQ(get_component<weapon_part>(vehicle, {}).load_ammo_item(item, /*commit*/ true), row.fits) << row.gun;
        EXPECT_EQ(item.uses, row.fits ? 0 : 1) << row.gun;
        remove(vehicle);
    }
}

TEST_F(machinery, drum_takes_and_returns_as_many_rounds_as_fit)
{
    c_scene_vehicle& vehicle =
        spawn(vehicle_design()
                  .add("weapon_drum", {}, R"(property_ammo_type="6" property_ammo_damage="5")") // machine gun, empty
                  .make_static(),
              in_the_air);
    weapon_part& drum = get_component<weapon_part>(vehicle, {});
    c_item_data boxes[3];
    std::ranges::fill(boxes, c_item_data{.item = c_item_data::inventory_equipment_shell_xs_ap, .uses = 40});
    for (c_item_data& box : boxes)
        EXPECT_TRUE(drum.load_ammo_item(box, /*commit*/ true));
    EXPECT_EQ(drum.get_round_count(), 100u);
    EXPECT_EQ(boxes[1].uses, 0);
    EXPECT_EQ(boxes[2].uses, 20);
    EXPECT_FALSE(drum.load_ammo_item(boxes[2], /*commit*/ true));

    EXPECT_TRUE(drum.unload_ammo_to(boxes[2], /*commit*/ true));
    EXPECT_EQ(drum.get_round_count(), 70u);
    EXPECT_EQ(boxes[2].uses, 50);
    EXPECT_FALSE(drum.unload_ammo_to(boxes[2], /*commit*/ true));

    c_item_data other = {.item = c_item_data::inventory_equipment_shell_xs_he, .uses = 30};
    EXPECT_TRUE(drum.load_ammo_item(other, /*commit*/ true));
    EXPECT_TRUE(drum.unload_ammo_to(boxes[0], /*commit*/ true)) << "also what isn't on top";
    EXPECT_EQ(boxes[0].uses, 50);
}

TEST_F(machinery, loading_a_gun_does_not_raise_the_refund)
{
    for (const bool is_infinite : {true, false})
    {
        get_game_mode_settings().infinite_ammo = is_infinite;
        const auto get_refund = [&](bool is_loaded)
        {
            c_scene_vehicle& vehicle = spawn(make_gun(), in_the_air);
            if (is_loaded)
                tick(20);
            EXPECT_EQ(get_component<weapon_part>(vehicle, {}).get_round_count(), is_loaded ? 1u : 0u);
            c_component_refund refund;
            vehicle.for_each_dynamic_component([&](auto& component) { component.refund_contents(refund); });
            remove(vehicle);
            return refund.money;
        };
        EXPECT_EQ(get_refund(true), get_refund(false));
    }
}

TEST_F(machinery, stored_fuel_rod_returns_the_ingots_that_it_holds)
{
    for (uint32_t ingots = 0; ingots <= 3; ++ingots)
    {
        c_scene_vehicle* vehicle = &spawn(vehicle_design().add("reactor_fuel_rod", {}).make_static(), in_the_air);
        auto& rod = get_component<c_scene_vehicle_component_nuclear>(*vehicle, {});
        ASSERT_EQ(rod.get_voxel_count(), 3u);
        rod.fuel_level = static_cast<float>(ingots) / 3;
        vehicle = &reload(*vehicle);
        c_component_refund refund;
        vehicle->for_each_dynamic_component([&](auto& component) { component.refund_contents(refund); });
        EXPECT_EQ(refund.uranium, ingots);
        remove(*vehicle);
    }
}

TEST_F(machinery, radio_carries_data_to_another_vehicle_on_its_channel)
{
    const vehicle_design design = make_radio_post();
    c_scene_vehicle& sender = spawn(design, {0, 10, 0});
    c_vehicle_logic_data_composite data;
    data.channels[4] = 42;
    set_input(sender, {}, data);
    set_input(sender, {}, true);
    const struct
    {
        mm_vec3d position;
        float channel, strength;
    } cases[] = {{{100, 10, 0}, 0, 0.5f}, {{97.98, -10, 0}, 0, 0.2f}, {{100, 10, 0}, 1, 0}, {{210, 10, 0}, 0, 0}};
    for (const auto& row : cases)
    {
        c_scene_vehicle& receiver = spawn(design, row.position);
        set_input(receiver, {}, row.channel);
        tick(2);
        EXPECT_NEAR(get_output<float>(receiver, {0, 0, 1}), row.strength, 0.005);
        EXPECT_EQ(get_output<c_vehicle_logic_data_composite>(receiver, {0, 0, 1}).channels[4],
                  row.strength > 0 ? 42 : 0);
        remove(receiver);
    }
    spawn(vehicle_design().add("radio_video_transmitter", {}).make_static(), {100, 10, 5});
    c_scene_vehicle& receiver = spawn(design, {100, 10, 0});
    tick(2);
    EXPECT_EQ(get_output<c_vehicle_logic_data_composite>(receiver, {0, 0, 1}).channels[4], 42)
        << "A nearer transmitter of video disturbs the data";
}

TEST_F(machinery, sign_keeps_its_pixels)
{
    c_scene_vehicle& vehicle = spawn(vehicle_design().add("sign", {}).make_static());
    get_component<c_scene_vehicle_component_sign>(vehicle, {}).pixel_colors[80] = {1, 2, 3, 4};
    const auto& sign = get_component<c_scene_vehicle_component_sign>(reload(vehicle), {});
    EXPECT_EQ(sign.pixel_colors[80], (mm_color8{1, 2, 3, 4}));
    EXPECT_EQ(sign.pixel_colors[0], (mm_color8{255, 255, 255, 255}));
}

TEST_F(machinery, sign_draws_each_glowing_pixel_once)
{
    using sign_type = c_scene_vehicle_component_sign;
    constexpr int side = sign_type::side;
    constexpr mm_color8 dark = {0, 0, 0, 0}, red = {200, 0, 0, 255}, blue = {0, 0, 100, 255};
    auto& sign = get_component<sign_type>(spawn(vehicle_design().add("sign", {}).make_static()), {});
    sign_type::pixel_grid& pixels = sign.pixel_colors_additive;
    uint32_t random = 5;
    for (mm_color8& pixel : pixels)
        pixel = std::array{dark, red, red, blue}[random_lcg_next(random) % 4];

    c_mesh_render_list items;
    sign.render(items, {}, {}, {.is_forced = true});
    for (int i = 0; i < side * side; ++i)
    {
        const double pixel_size = 0.25 / side, x = (i % side - side / 2) * pixel_size,
                     z = (i / side - side / 2) * pixel_size;
        std::vector<mm_color8> shown;
        for (const c_mesh_render_instance& item : items)
        {
            const mm_mat4d& pose = item.world_transform;
            if (std::abs(x - pose.columns[3].xyz.x) < pose.columns[0].xyz.x / 8 &&
                std::abs(z - pose.columns[3].xyz.z) < pose.columns[2].xyz.z / 8)
                shown.push_back(item.colors.a);
        }
        const mm_color8 pixel = pixels[static_cast<size_t>(i)];
        EXPECT_EQ(shown, pixel == dark ? std::vector<mm_color8>() : std::vector{pixel}) << i;
    }

    // Where there are too many, a sign is one quad of the average color.
    pixels.fill(red);
    pixels[3] = blue;
    c_draw_item_collector collector;
    collector.max_detailed_items = 0;
    sign.render(collector.items, {}, {}, {.is_forced = true, .collector = &collector});
    ASSERT_EQ(collector.items.size(), 1u);
    EXPECT_EQ(collector.items[0].colors.a, (mm_color8{197, 0, 1, 255}));
    EXPECT_EQ(collector.items[0].layer, 2u); // the additive one
}

TEST_F(machinery, skis_slide_where_blocks_stop)
{
    add_ground(10);
    double distance[2] = {};
    for (const bool has_skis : {false, true})
    {
        vehicle_design design;
        for (const mm_vec3i& corner : {mm_vec3i{0, -1, 0}, {6, -1, 0}, {0, -1, 6}, {6, -1, 6}})
            design.add(has_skis ? "ski" : "01_block", corner).turn(upside_down);
        c_scene_vehicle& sled = spawn(design.fill({0, 0, 0}, {6, 0, 6}), {0, 10.75, 0});
        tick(40);
        const double start = sled.transform.columns[3].xyz.z;
        physics.set_activate(sled.bodies[0]->physics_object);
        physics.set_linear_velocity(sled.bodies[0]->physics_object, {0, 0, 4});
        tick(180);
        distance[has_skis] = sled.transform.columns[3].xyz.z - start;
        remove(sled);
    }
    EXPECT_GT(distance[1], distance[0] + 1);
}

TEST(machinery_slow, a_long_chain_of_coupled_parts_loads_without_recursion)
{
    vehicle_rig rig;
    vehicle_design design;
    design.add("engine_cylinder", {-1, 0, 0});
    for (int i = 0; i < 200 * 200; ++i)
        design.add("engine_manifold", {i % 200, 0, i / 200});
    const c_scene_vehicle& vehicle = rig.spawn(design.make_static());
    ASSERT_EQ(vehicle.manifold_islands.size(), 1u);
    EXPECT_EQ(vehicle.manifold_islands[0]->member_count, 40'001u);
}

} // namespace
