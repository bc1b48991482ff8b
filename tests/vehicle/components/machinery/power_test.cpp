// Small machines with limited batteries and fuel, each with the result that physics or its description promises.
#include "support/every_definition.h"

#include "platform/text/localization.h"
#include "scene/track_graph.h"
#include "serialisation/game_settings.h"
#include "support/turned.h"
#include "vehicle/body/hull/vehicle_hull.h"
#include "vehicle/components/machinery/electric.h"
#include "vehicle/components/machinery/plant_designs.h"
#include "vehicle/components/machinery/plants/machinery_groups.h"
#include "vehicle/components/machinery/plants/modular_engine.h"
#include "vehicle/components/machinery/plants/nuclear.h"
#include "vehicle/components/machinery/plants/steam.h"
#include "vehicle/components/machinery/water.h"
#include "vehicle/components/propulsion/drive/force_emitter.h"

namespace
{
struct power : testing::Test, vehicle_rig
{
    power()
    {
        c_game_mode_settings& rules = get_game_mode_settings();
        rules.infinite_batteries = rules.infinite_fuel = false;
        rules.engine_overheating = get_difficulty_settings().vehicle_damage = true;
    }

    static float get_charge(const c_scene_vehicle& vehicle, const mm_vec3i& battery)
    {
        return get_component<c_scene_vehicle_component_electric>(vehicle, battery).get_charge();
    }
};

double place_height(const c_scene_vehicle& vehicle)
{
    return vehicle.bodies[0]->physics_object->transform.columns[3].xyz.y;
}

constexpr mm_vec3d above_the_sea = {0, 20, 0};
} // namespace

TEST_F(power, every_consumer_runs_for_ten_minutes_on_the_largest_battery)
{
    struct consumer
    {
        std::string name;
        mm_vec3i battery;
    };
    std::vector<consumer> consumers;
    std::vector<std::pair<std::string, mm_vec3i>> second_halves;
    vehicle_design design;
    mm_vec3i place = {-100, 0, -100};
    for (const c_vehicle_component_definition* definition : scene.tech_tree->definitions)
    {
        const auto node = std::ranges::find_if(
            definition->logic_nodes, [](const c_logic_node_definition& any)
            { return any.type == e_logic_node_type::electric && any.mode == e_logic_node_mode::input; });
        if (node == definition->logic_nodes.end() || definition->flags & component_flag_is_second_half ||
            definition->settings->electric_charge_capacity > 0)
            continue;
        const mm_vec3i battery = place + mm_vec3i{0, 12, 0};
        design.add(std::string(definition->name), place)
            .add("battery_large", battery)
            .link(battery, place + node->position, e_logic_node_type::electric);
        consumers.push_back({std::string(definition->name), battery});
        if (definition->flags & component_flag_has_second_half)
            second_halves.emplace_back(definition->settings->child_name, place + definition->voxel_location_child);
        place.x += 12;
        if (place.x > 100)
            place = {-100, 0, place.z + 12};
    }
    ASSERT_GT(consumers.size(), 50u);
    for (const auto& [name, voxel] : second_halves)
        design.next_body().add(name, voxel);
    const c_scene_vehicle& vehicle = spawn(design.make_static(), above_the_sea);
    for (const std::unique_ptr<c_scene_vehicle_body>& body : vehicle.bodies)
        for (c_scene_vehicle_component_dynamic_base* component : body->dynamic_components)
            for (uint32_t i = 0; i < component->get_logic_slot_count(); ++i)
                if (c_vehicle_logic_slot& slot = *component->get_logic_slot(i); slot.node)
                    slot.set_value(true), slot.set_value(1.0f);
    tick(60 * 60);
    size_t users = 0;
    for (const consumer& each : consumers)
    {
        const float charge = get_charge(vehicle, each.battery);
        users += charge < 1;
        EXPECT_GT(charge, 0.9f) << each.name;
    }
    EXPECT_GT(users, 40u);
}

TEST_F(power, small_generator_carries_the_lamps_and_instruments_of_a_boat)
{
    // A large motor on its own battery turns the generator at full speed.
    vehicle_design design;
    design.add("motor_large", {0, 0, -1})
        .turn(turned::back)
        .add("generator_small", {})
        .add("battery_large", {3, 0, -4});
    design.link({3, 0, -4}, {0, 0, -1}, e_logic_node_type::electric);
    design.add("battery_small", {0, 3, 0}).link({0, 3, 0}, {}, e_logic_node_type::electric);
    int32_t x = 0;
    for (const char* user : {"light_small", "light_small", "light_small", "light_small", "light_spot", "monitor_1x1",
                             "camera", "instrument_panel", "gyro", "radio_small", "radar"})
        design.add(user, {x += 6, 6, 0}).link({0, 3, 0}, {x, 6, 0}, e_logic_node_type::electric);
    const c_scene_vehicle& vehicle = spawn(design.make_static(), above_the_sea);
    get_component<c_scene_vehicle_component_electric>(vehicle, {0, 3, 0}).set_charge(0.5f);
    for (c_scene_vehicle_component_dynamic_base* component : vehicle.bodies[0]->dynamic_components)
        for (uint32_t i = 0; i < component->get_logic_slot_count(); ++i)
            component->get_logic_slot(i)->set_value(true);
    set_input(vehicle, {0, 0, -1}, 1.0f);
    tick(3600);
    EXPECT_GT(get_charge(vehicle, {0, 3, 0}), 0.5f);
}

TEST_F(power, no_chain_of_motors_gears_and_generators_gains_charge)
{
    struct chain
    {
        const char* motor;
        int ratio;
        float engagement;
        int generators;
        float throttle;
    };
    constexpr chain chains[] = {
        {"motor_small", 0, 1, 1, 1},     {"motor_small", 0, 1, 16, 1},    {"motor_small", 2, 1, 16, 1},
        {"motor_small", 7, 1, 16, 1},    {"motor_large", 0, 1, 16, 1},    {"motor_large", 2, 1, 16, 1},
        {"motor_large", 7, 1, 4, 0.5f},  {"motor_large", 2, 0.1f, 16, 1}, {"motor_large", 0, 0.01f, 4, 1},
        {"motor_large", 2, 0.5f, 16, 1},
    };
    for (const chain& each : chains)
    {
        SCOPED_TRACE(testing::Message() << each.motor << " ratio " << each.ratio << " clutch " << each.engagement << " "
                                        << each.generators << " generators");
        vehicle_design design;
        const mm_vec3i battery = {0, 5, 0}, motor = {0, 0, -1}, clutch = {0, 0, 1};
        design.add("battery_large", battery)
            .add(each.motor, motor)
            .turn(turned::back)
            .add("gearbox", {}, "gear_ratio_1=\"" + std::to_string(each.ratio) + "\"")
            .add("clutch", clutch)
            .link(battery, motor, e_logic_node_type::electric);
        for (int32_t x = 0; x < each.generators; ++x)
            design.add("trans_omni", {x, 0, 2})
                .add("generator_small", {x, 0, 3})
                .link(battery, {x, 0, 3}, e_logic_node_type::electric);
        const c_scene_vehicle& vehicle = spawn(design.make_static(), above_the_sea);
        auto& store = get_component<c_scene_vehicle_component_electric>(vehicle, battery);
        store.set_charge(0.5f);
        set_input(vehicle, clutch, each.engagement);
        // Also while it speeds up and runs down.
        for (const float throttle : {each.throttle, 0.0f, -each.throttle, 0.0f})
        {
            const double charge = store.electrics[0].p_charge;
            set_input(vehicle, motor, throttle);
            tick(300);
            if (throttle != 0)
            {
                EXPECT_LT(store.electrics[0].p_charge, charge);
            }
        }
        EXPECT_LT(store.electrics[0].p_charge, 0.5);
        EXPECT_GT(std::abs(get_component<c_machinery_component>(vehicle, {0, 0, 3}).shafts[0].flow), 0);
        remove(const_cast<c_scene_vehicle&>(vehicle));
    }
}

TEST_F(power, plants_name_what_they_lack)
{
    const mm_vec3i firebox = {0, -1, 0}, boiler = {}, piston = {0, 2, 2}, pump = {6, 0, 0}, rod = {8, 0, 0},
                   cold_boiler = {13, 0, 0}, cylinder = {16, 0, 0}, starter = {18, 0, 0};
    vehicle_design design = plants::make_steam_engine();
    design.add("fluid_pump", pump).add("reactor_fuel_rod", rod).add("generator_small", {10, 0, 0});
    design.add("steam_boiler", cold_boiler).add("engine_cylinder", cylinder).add("engine_starter", starter);
    const c_scene_vehicle& vehicle = spawn(design, above_the_sea);
    const auto expect_faults = [&](const mm_vec3i& place, const std::string& faults)
    {
        const auto& part = get_component<c_machinery_component>(vehicle, place);
        EXPECT_EQ(part.get_tooltip_text({}, 1), part.get_name() + faults.c_str());
    };
    auto& fuel = get_component<c_scene_vehicle_component_nuclear>(vehicle, rod);
    fuel.fuel_level = 0;
    tick(2);
    expect_faults(firebox, "\n<3>No coal");
    expect_faults(boiler, "");
    expect_faults(piston, "\n<3>No steam");
    expect_faults(pump, "\n<3>No power\n<3>Inlet not connected\n<3>Outlet not connected");
    expect_faults(rod, "\n<3>No uranium");
    expect_faults({10, 0, 0}, "\n<3>Shaft not connected");
    expect_faults(cold_boiler, "\n<3>Steam not connected\n<3>No heat");
    expect_faults(starter, "\n<3>No power\n<3>Crankshaft not connected");
    expect_faults(cylinder, "\n<3>Crankshaft not connected\n<3>Air Intake not connected\n<3>Fuel Intake not connected"
                            "\n<3>Exhaust Outlet not connected\n<3>Coolant Port not connected");

    vehicle.coal_islands[0]->amount[c_vehicle_coal_island::coal] = 10;
    expect_faults(firebox, "\n<0>Not lit");
    set_input(vehicle, firebox, true);
    fuel.fuel_level = 1;
    auto& drum = get_component<c_scene_vehicle_component_steam>(vehicle, boiler);
    EXPECT_TRUE(run_until([&] { return drum.contents.vol[fluid_steam] > 0.1f; }, 20000));
    tick(60);
    expect_faults(firebox, "");
    expect_faults(piston, "");
    expect_faults(rod, "\n<3>No water");
    fuel.temperature = 1100;
    drum.contents.clear();
    drum.contents.temp = 500;
    tick();
    expect_faults(boiler, "\n<3>No water\n<3>Overheating\n<0>Switch the firebox off");
    expect_faults(rod, "\n<3>No water\n<3>Overheating");
    const bool does_damage = std::exchange(get_difficulty_settings().vehicle_damage, false);
    expect_faults(boiler, "\n<3>No water");
    expect_faults(rod, "\n<3>No water");
    get_difficulty_settings().vehicle_damage = does_damage;
}

TEST_F(power, editor_warns_of_every_link_that_a_part_cannot_work_without)
{
    fill_localization_table(files);
    const std::pair<const char*, const char*> cases[] = {
        {"motor_small", "Electric not connected\nMissing Number: Throttle\nShaft not connected"},
        {"fluid_pump", "Electric not connected\nMissing On/Off\nInlet not connected\nOutlet not connected"},
        {"fluid_valve_manual", "Inlet not connected\nOutlet not connected"},
        {"radiator", "Inlet not connected\nOutlet not connected"},
        {"fluid_tank_small", ""},
        {"fluid_port", ""},
        {"water_cannon", "Missing On/Off: Open\nWater not connected"},
        {"steam_boiler", "Steam not connected"},
        {"steam_condenser", "Steam not connected\nWater not connected"},
        {"steam_piston", "Steam not connected\nShaft not connected"},
        {"steam_turbine", "Steam not connected\nShaft not connected"},
        {"steam_firebox", "Missing On/Off: Light"},
        {"engine_fuel_intake", "Missing Number: Throttle\nFuel not connected"},
        {"engine_air_intake", "Missing Number: Throttle\nAir not connected"},
        {"engine_coolant", "Coolant not connected"},
        {"engine_drive", "Shaft not connected\nCrankshaft not connected"},
        {"clutch", "Missing Number: Engagement\nInput not connected\nOutput not connected"},
        {"gearbox", "Input not connected\nOutput not connected"},
        {"shaft_meter", ""},
        {"reactor_fuel_rod", ""}};
    for (const auto& [part, warning] : cases)
    {
        c_scene_vehicle& vehicle = spawn(vehicle_design().add(part, {}), above_the_sea);
        mm_string text;
        get_component<c_machinery_component>(vehicle, {}).update_error_tooltip(text);
        EXPECT_EQ(text, warning) << part;
        remove(vehicle);
    }
}

TEST_F(power, prompts_show_what_tanks_and_batteries_hold)
{
    fill_localization_table(files);
    const mm_vec3i tank = {}, battery = {8, 0, 0};
    const c_scene_vehicle& vehicle = spawn(
        vehicle_design().add("fluid_tank_small", tank).add("battery_small", battery).make_static(), above_the_sea);
    auto& water = get_component<c_scene_vehicle_component_water>(vehicle, tank);
    auto& electric = get_component<c_scene_vehicle_component_electric>(vehicle, battery);
    electric.set_charge(0.25f);
    water.set_level(5, fluid_diesel);
    tick(2);
    EXPECT_EQ(water.get_tooltip_text({}, 1), water.get_name() + "\n50 / 125 L Diesel");
    EXPECT_EQ(electric.get_tooltip_text({}, 1), electric.get_name() + "\n25%");
    water.contents.vol[fluid_sea_water] = 2;
    water.contents.vol[fluid_air] = 0.01f;
    water.contents.update_total();
    EXPECT_EQ(water.get_tooltip_text({}, 1), water.get_name() + "\n70 / 125 L: 50 L Diesel, 20 L Sea Water");
    water.contents.clear();
    EXPECT_EQ(water.get_tooltip_text({}, 1), water.get_name() + "\n0 / 125 L");
}

TEST_F(power, prompt_of_an_empty_tank_shows_what_the_pipes_hold)
{
    fill_localization_table(files);
    const c_scene_vehicle& vehicle = spawn(vehicle_design()
                                               .add("fluid_tank_small", {})
                                               .fill({0, 2, 0}, {0, 3, 0}, "trans_omni")
                                               .add("engine", {2, 3, 0})
                                               .make_static(),
                                           above_the_sea);
    auto& tank = get_component<c_scene_vehicle_component_water>(vehicle, {});
    tank.set_level(0.2f, fluid_diesel);
    tank.fluids[0].network->contents = {.vol_total = 0.3f, .vol = {0, 0.3f}};
    EXPECT_EQ(tank.get_tooltip_text({}, 1), tank.get_name() + "\n2 / 125 L Diesel\nThe pipes hold 3 L Diesel");
    tank.set_level(5, fluid_diesel);
    EXPECT_EQ(tank.get_tooltip_text({}, 1), tank.get_name() + "\n50 / 125 L Diesel");
}

TEST_F(power, prompt_of_a_hopper_shows_what_it_holds)
{
    fill_localization_table(files);
    c_scene_vehicle& vehicle =
        spawn(vehicle_design().add("coal_hopper", {}, "fill_fraction='0'").make_static(), above_the_sea);
    auto& hopper = get_component<c_scene_vehicle_component_steam>(vehicle, {});
    hopper.coal_island->capacity = 200;
    EXPECT_EQ(hopper.get_tooltip_text({}, 1), hopper.get_name() + "\n0 / 200");
    hopper.coal_island->amount[c_vehicle_coal_island::coal] = 30;
    hopper.coal_island->amount[c_vehicle_coal_island::uranium_ingot] = 2;
    EXPECT_EQ(hopper.get_tooltip_text({}, 1), hopper.get_name() + "\n32 / 200: 30 Coal, 2 Uranium Ingot");
}

TEST_F(power, port_whose_opening_faces_a_pipe_says_so)
{
    const mm_vec3i port = {}, above = {0, 1, 0};
    const std::pair<const char*, bool> parts[] = {{"fluid_port", true}, {"01_block", false}, {"fluid_pump", false}};
    for (const auto& [part, is_wrong] : parts)
    {
        c_scene_vehicle& vehicle =
            spawn(vehicle_design().add("fluid_port", port).add(part, above).make_static(), above_the_sea);
        const auto& water = get_component<c_scene_vehicle_component_water>(vehicle, port);
        mm_string warning;
        water.update_error_tooltip(warning);
        EXPECT_EQ(warning, is_wrong ? "Pipes connect at the other side" : "") << part;
        EXPECT_EQ(water.has_missing_input(), is_wrong) << part;
        remove(vehicle);
    }
}

TEST_F(power, broken_battery_supplies_nothing_until_it_is_repaired)
{
    const mm_vec3i battery = {}, lamp = {3, 0, 0};
    c_scene_vehicle& vehicle = spawn(vehicle_design()
                                         .add("battery_small", battery)
                                         .add("motor_small", lamp)
                                         .link(battery, lamp, e_logic_node_type::electric)
                                         .make_static(),
                                     above_the_sea);
    auto& part = get_component<c_scene_vehicle_component_electric>(vehicle, battery);
    const auto& motor = get_component<c_machinery_component>(vehicle, lamp);
    const c_vehicle_electric_slot& user = motor.electrics[0];
    tick(2);
    EXPECT_EQ(user.supply, 1);
    const char* const open_shaft = "\n<3>Shaft not connected";
    EXPECT_EQ(motor.get_tooltip_text({}, 1), motor.get_name() + open_shaft);
    part.set_charge(0.2f);
    tick(2);
    EXPECT_EQ(motor.get_tooltip_text({}, 1), motor.get_name() + open_shaft + "\n<3>Low power");
    part.set_charge(0.005f);
    tick(2);
    EXPECT_EQ(motor.get_tooltip_text({}, 1), motor.get_name() + "\n<3>No power" + open_shaft)
        << "with an empty battery";
    vehicle.is_editable = get_difficulty_settings().teleport_vehicle = true;
    EXPECT_EQ(motor.get_tooltip_text({}, 1),
              motor.get_name() + "\n<3>No power" + open_shaft + "\n<0>The map can bring it back, charged.");
    vehicle.is_editable = false;
    part.set_charge(1);
    get_component(vehicle, battery).set_damage(2);
    tick(2);
    EXPECT_EQ(user.supply, 0);
    EXPECT_EQ(motor.get_tooltip_text({}, 1), motor.get_name() + "\n<3>No power" + open_shaft);
    EXPECT_EQ(part.get_charge(), 1) << "the charge stays in it";
    get_component(vehicle, battery).set_damage(0);
    tick(2);
    EXPECT_EQ(user.supply, 1);
}

TEST_F(power, motor_names_a_missing_battery_instead_of_offering_to_charge_it)
{
    const mm_vec3i battery = {}, breaker = {4, 0, 0}, breaker_end = {4, 0, 1}, motor = {8, 0, 0};
    const mm_string missing = "\n<3>No battery connected", charge = "\n<0>The map can bring it back, charged.";
    const struct
    {
        bool is_linked, is_closed;
        const mm_string& advice;
    } cases[] = {{false, true, missing}, {true, false, missing}, {true, true, charge}};
    get_difficulty_settings().teleport_vehicle = true;
    for (const auto& row : cases)
    {
        vehicle_design design;
        design.add("battery_small", battery).add("circuit_breaker", breaker).add("motor_small", motor);
        design.link(breaker_end, motor, e_logic_node_type::electric);
        if (row.is_linked)
            design.link(battery, breaker, e_logic_node_type::electric);
        c_scene_vehicle& vehicle = spawn(design.make_static(), above_the_sea);
        vehicle.is_editable = true;
        get_component<c_scene_vehicle_component_electric>(vehicle, battery).set_charge(0);
        get_component<c_scene_vehicle_component_electric>(vehicle, breaker).is_closed = row.is_closed;
        tick(2);
        const auto& part = get_component<c_machinery_component>(vehicle, motor);
        EXPECT_EQ(part.get_tooltip_text({}, 0), part.get_name() + "\n<3>No power\n<3>Shaft not connected" + row.advice);
        remove(vehicle);
    }
}

namespace
{
struct modular_engine_design
{
    int32_t cylinders = 1;
    bool has_exhaust = true;
    bool has_radiator = false;
    int32_t generators = 0;
    int32_t radiator_drop = 0; // voxels below the coolant port
};

// The cylinders stand in a row along +z, with the drive and a speed meter behind the last one.
vehicle_design make_modular_engine_with(const modular_engine_design& parts)
{
    vehicle_design design;
    design.add("engine_starter", {0, 0, -1})
        .add("engine_air_intake", {-1, 1, 0})
        .add("fluid_port", {-1, 2, 0})
        .add("engine_fuel_intake", {1, 1, 0})
        .add("fluid_tank_medium", {1, 2, 0}, R"(fluid_type="1")")
        .add("battery_small", {1, 0, -1})
        .link({1, 0, -1}, {0, 0, -1}, e_logic_node_type::electric);
    for (int32_t z = 0; z < parts.cylinders; ++z)
        design.add("engine_crankshaft", {0, 0, z}).add("engine_cylinder", {0, 1, z});
    if (parts.has_exhaust)
        design.add("engine_exhaust", {0, 2, 0});
    if (parts.has_radiator)
    {
        // The pipes pass above the tank.
        design.fill({0, 2, 1}, {0, 6, 1}, "engine_manifold");
        const int32_t y = 7 - parts.radiator_drop;
        design.add("engine_coolant", {0, 7, 1}).add("radiator", {1, y, 4});
        design.fill({1, 7, 1}, {1, 7, 3}, "trans_omni").fill({1, y, 3}, {1, 7, 3}, "trans_omni");
        design.fill({-1, 7, 1}, {-1, 7, 6}, "trans_omni").fill({-1, y, 6}, {-1, 7, 6}, "trans_omni");
        design.fill({0, y, 6}, {1, y, 6}, "trans_omni");
    }
    design.add("engine_drive", {0, 0, parts.cylinders}).add("shaft_meter", {0, 0, parts.cylinders + 1});
    for (int32_t x = 0; x < parts.generators; ++x)
        design.add("trans_omni", {x, 0, parts.cylinders + 2}).add("generator_small", {x, 0, parts.cylinders + 3});
    return design.make_static();
}
} // namespace

TEST_F(power, intakes_of_a_modular_engine_name_what_they_lack)
{
    for (const e_fluid_type fuel : {fluid_fresh_water, fluid_diesel})
    {
        c_scene_vehicle& vehicle = spawn(make_modular_engine_with({}), above_the_sea);
        get_component<c_scene_vehicle_component_water>(vehicle, {1, 2, 0}).set_level(100, fuel);
        set_input(vehicle, {-1, 1, 0}, 1.0f);
        set_input(vehicle, {1, 1, 0}, 1.0f);
        set_input(vehicle, {0, 0, -1}, true);
        tick(120);
        for (int i = 0; i < 120; ++i)
        {
            tick();
            const auto& air = get_component<c_scene_vehicle_component_modular_engine>(vehicle, {-1, 1, 0});
            const auto& intake = get_component<c_scene_vehicle_component_modular_engine>(vehicle, {1, 1, 0});
            ASSERT_EQ(air.get_tooltip_text({}, 1), air.get_name());
            ASSERT_EQ(intake.get_tooltip_text({}, 1),
                      intake.get_name() + (fuel == fluid_diesel ? "" : "\n<3>No diesel"));
        }
        EXPECT_EQ(get_output<float>(vehicle, {0, 0, 2}) > 6, fuel == fluid_diesel);
        remove(vehicle);
    }
}

TEST_F(power, modular_engine_names_the_controls_that_it_waits_for)
{
    c_scene_vehicle& vehicle = spawn(make_modular_engine_with({}), above_the_sea);
    auto& tank = get_component<c_scene_vehicle_component_water>(vehicle, {1, 2, 0});
    const struct
    {
        float throttle;
        bool is_starter_on;
        float diesel;
        const char* hint;
    } steps[] = {{0, false, 100, "\n<0>Needs throttle, then starter"},
                 {0, true, 100, "\n<0>Needs throttle"},
                 {0, false, 100, "\n<0>Needs throttle, then starter"},
                 {1, false, 100, "\n<0>Needs starter"},
                 {1, true, 100, ""},
                 {1, false, 100, ""},
                 {1, false, 0, ""}}; // its Fuel Intake names the diesel
    for (const auto& step : steps)
    {
        tank.set_level(step.diesel, fluid_diesel);
        set_input(vehicle, {-1, 1, 0}, step.throttle);
        set_input(vehicle, {1, 1, 0}, step.throttle);
        set_input(vehicle, {0, 0, -1}, step.is_starter_on);
        tick(600);
        for (const mm_vec3i& place : {mm_vec3i{0, 0, -1}, mm_vec3i{0, 0, 0}})
        {
            const auto& part = get_component<c_machinery_component>(vehicle, place);
            EXPECT_EQ(part.get_tooltip_text({}, 1), part.get_name() + step.hint)
                << step.throttle << ' ' << step.is_starter_on << ' ' << step.diesel;
        }
    }
}

TEST_F(power, modular_engine_is_as_strong_thirsty_and_hot_as_its_parts)
{
    struct result
    {
        float rps, fuel, temperature;
        uint32_t damage;
    };
    const auto run = [&](const modular_engine_design& parts, int ticks)
    {
        c_scene_vehicle& vehicle = spawn(make_modular_engine_with(parts), above_the_sea);
        auto& tank = get_component<c_scene_vehicle_component_water>(vehicle, {1, 2, 0});
        tank.set_level(tank.get_capacity(), fluid_diesel);
        const float fuel = tank.contents.vol_total;
        set_input(vehicle, {-1, 1, 0}, 1.0f);
        set_input(vehicle, {1, 1, 0}, 1.0f);
        set_input(vehicle, {0, 0, -1}, true);
        tick(120);
        set_input(vehicle, {0, 0, -1}, false);
        tick(ticks);
        const result measured = {get_output<float>(vehicle, {0, 0, parts.cylinders + 1}),
                                 fuel - tank.contents.vol_total, get_output<float>(vehicle, {0, 1, 0}),
                                 get_component(vehicle, {0, 1, 0}).damage};
        remove(vehicle);
        return measured;
    };
    const result alone = run({.cylinders = 1}, 1200);
    const result loaded = run({.cylinders = 1, .generators = 24}, 1200);
    const result strong = run({.cylinders = 6, .generators = 24}, 1200);
    EXPECT_GT(alone.rps, 20);
    EXPECT_LT(loaded.rps, 0.8f * alone.rps) << "a load slows it";
    EXPECT_GT(loaded.rps, 15) << "but it starts";
    EXPECT_GT(strong.rps, 1.3f * loaded.rps);
    EXPECT_GT(strong.fuel, 3 * loaded.fuel);
    EXPECT_LT(run({.cylinders = 1, .has_exhaust = false}, 1200).rps, 1);

    const result hot = run({.cylinders = 2}, 7800);
    EXPECT_GT(hot.temperature, 105);
    EXPECT_GT(hot.damage, 1u);
    for (const int32_t drop : {0, 1})
    {
        const result cooled = run({.cylinders = 3, .has_radiator = true, .radiator_drop = drop}, 14400);
        EXPECT_LT(cooled.temperature, 80) << "in air of -15 degrees, with the radiator " << drop << " lower";
        EXPECT_GT(cooled.temperature, 30);
        EXPECT_EQ(cooled.damage, 0u);
    }
}

TEST_F(power, boiler_holds_the_water_that_its_setting_says)
{
    const c_scene_vehicle& vehicle = spawn(
        vehicle_design().add("steam_boiler", {}, R"(fill_fraction="0.5")").add("steam_boiler", {8, 0, 0}).make_static(),
        above_the_sea);
    tick(2);
    EXPECT_NEAR(get_component<c_scene_vehicle_component_steam>(vehicle, {}).contents.vol[fluid_fresh_water], 13.5f,
                0.1);
    EXPECT_NEAR(get_component<c_scene_vehicle_component_steam>(vehicle, {8, 0, 0}).contents.vol[fluid_fresh_water], 27,
                0.1);
}

namespace
{
// A fuel rod in the floor of a compartment with a boiler, whose steam drives a turbine and a generator outside.
vehicle_design make_power_station()
{
    return vehicle_design()
        .add("reactor_fuel_rod", {2, 0, 2})
        .add("steam_boiler", {4, 1, 6})
        .add("trans_straight", {4, 3, 8})
        .add("trans_omni", {4, 3, 9})
        .add("steam_turbine", {4, 2, 9})
        .add("generator_small", {4, 2, 11})
        .add("battery_large", {8, 2, 12})
        .link({8, 2, 12}, {4, 2, 11}, e_logic_node_type::electric)
        .shell({0, 0, 0}, {8, 8, 8})
        .make_static();
}

void fill_reactor(c_scene_vehicle_component_nuclear& rod, float water, float temperature)
{
    ASSERT_TRUE(rod.compartment);
    rod.fuel_level = 1;
    c_vehicle_fluid_contents& contents = rod.compartment->contents;
    contents.vol[fluid_fresh_water] = contents.vol_total = water;
    contents.temp = temperature;
    rod.compartment->update_fill();
}
} // namespace

TEST_F(power, reactor_raises_steam_that_drives_a_generator_until_it_is_shut_down)
{
    const c_scene_vehicle& vehicle = spawn(make_power_station(), above_the_sea);
    auto& rod = get_component<c_scene_vehicle_component_nuclear>(vehicle, {2, 0, 2});
    auto& battery = get_component<c_scene_vehicle_component_electric>(vehicle, {8, 2, 12});
    fill_reactor(rod, 200, 200);
    battery.set_charge(0.5f);
    tick(7200);
    EXPECT_GT(get_output<float>(vehicle, {4, 2, 9}), 15);
    EXPECT_GT(battery.get_charge(), 0.5f);
    EXPECT_LT(rod.compartment->contents.temp, 300);
    EXPECT_GT(rod.temperature, rod.compartment->contents.temp + 50);
    EXPECT_LT(rod.fuel_level, 1);

    set_input(vehicle, {2, -2, 2}, 1.0f);
    tick(14400);
    EXPECT_LT(rod.temperature, rod.compartment->contents.temp + 10);
}

TEST_F(power, boiler_is_heated_wherever_its_heat_source_touches_it)
{
    const c_scene_vehicle& corner_fire = spawn(vehicle_design()
                                                   .add("steam_boiler", {})
                                                   .add("steam_firebox", {1, -1, 1})
                                                   .add("coal_hopper", {2, -3, 1})
                                                   .make_static(),
                                               above_the_sea);
    corner_fire.coal_islands[0]->amount[c_vehicle_coal_island::coal] = 2;
    set_input(corner_fire, {1, -1, 1}, true);
    // A pipe, or a dry room of one voxel, is at the boiler's left, where it looks for water first.
    vehicle_design dry_room = make_power_station();
    for (const mm_vec3i& wall : {mm_vec3i{1, 1, 6}, {2, 2, 6}, {2, 1, 5}, {2, 1, 7}})
        dry_room.add("01_block", wall);
    const c_scene_vehicle* const reactors[] = {
        &spawn(make_power_station().add("trans_straight", {2, 1, 6}), {100, 20, 0}), &spawn(dry_room, {200, 20, 0})};
    for (const c_scene_vehicle* const reactor : reactors)
        fill_reactor(get_component<c_scene_vehicle_component_nuclear>(*reactor, {2, 0, 2}), 200, 200);
    EXPECT_EQ(reactors[1]->bodies[0]->simulation.compartments.size(), 2u);
    tick(1200);
    EXPECT_GT(get_component<c_scene_vehicle_component_steam>(corner_fire, {}).temperature, 20);
    for (const c_scene_vehicle* const reactor : reactors)
        EXPECT_GT(get_component<c_scene_vehicle_component_steam>(*reactor, {4, 1, 6}).temperature, 20);
}

TEST_F(power, infinite_fuel_lights_a_firebox_without_coal)
{
    for (const bool is_infinite : {false, true})
    {
        get_game_mode_settings().infinite_fuel = is_infinite;
        c_scene_vehicle& vehicle = spawn(vehicle_design().add("steam_firebox", {}).make_static(), above_the_sea);
        set_input(vehicle, {}, true);
        tick(600);
        EXPECT_EQ(get_output<float>(vehicle, {}) > 300, is_infinite);
        remove(vehicle);
    }
}

TEST_F(power, neglected_reactor_boils_dry_and_melts)
{
    const c_scene_vehicle& vehicle = spawn(
        vehicle_design().add("reactor_fuel_rod", {2, 0, 2}).shell({0, 0, 0}, {4, 4, 4}).make_static(), above_the_sea);
    auto& rod = get_component<c_scene_vehicle_component_nuclear>(vehicle, {2, 0, 2});
    fill_reactor(rod, 5, 290);
    ASSERT_TRUE(run_until([&] { return rod.compartment->contents.vol_total < 4; }, 20000));
    EXPECT_LT(rod.compartment->contents.temp, 320);
    EXPECT_LT(rod.temperature, 700) << "the gauge falls first";
    EXPECT_EQ(rod.damage, 0u);
    EXPECT_TRUE(run_until([&] { return rod.damage >= 2; }, 60000)) << rod.temperature;
    tick(3600);
    EXPECT_LT(rod.temperature, 1500);
    EXPECT_GT(rod.temperature, 1000) << "it stays hot until there is water";
    fill_reactor(rod, 20, 20);
    tick(600);
    EXPECT_LT(rod.temperature, 1000);
    const uint32_t damage = rod.damage;
    tick(1200);
    EXPECT_EQ(rod.damage, damage);
}

TEST_F(power, steam_locomotive_pulls_itself)
{
    c_scene_track_graph& tracks = *scene.track_graph;
    for (const mm_vec3d& position : {mm_vec3d{-2000, 20, 0}, {8000, 20, 0}})
        tracks.add_node(position);
    tracks.add_edge(0, 1);
    tracks.finish_edges();
    c_scene_vehicle& train = spawn(vehicle_design()
                                       .add("train_wheels", {})
                                       .turn("1,0,0,0,-1,0,0,0,-1")
                                       .add("steam_piston", {0, 1, 0})
                                       .add("steam_boiler", {0, -1, -2})
                                       .add("steam_firebox", {0, -2, -2})
                                       .add("coal_hopper", {1, -2, -2}),
                                   {0, 20.8, 0});
    const auto set_mass = [&](float mass)
    {
        train.bodies[0]->physics_mass = train.body_group_mass[0] = mass;
        physics.set_mass(mass, train.bodies[0]->physics_object);
    };
    set_mass(10000);
    ASSERT_EQ(train.coal_islands.size(), 1u);
    train.coal_islands[0]->amount[0] = 10;
    set_input(train, {0, -2, -2}, true);
    tick(60 * 90);
    const auto& boiler = get_component<c_scene_vehicle_component_steam>(train, {0, -1, -2});
    EXPECT_GT(vec3_length(train.bodies[0]->physics_object->linear_velocity), 5)
        << boiler.temperature << " degrees, " << boiler.contents.vol[fluid_steam] << " of steam, "
        << train.coal_islands[0]->amount[0] << " coal";

    set_mass(500);
    tick(60 * 45);
    constexpr float wheel_radius = 0.3f, piston_limit = 10; // revolutions per second
    EXPECT_NEAR(vec3_length(train.bodies[0]->physics_object->linear_velocity), 2 * pi * wheel_radius * piston_limit, 2);
    EXPECT_LT(boiler.temperature, 300) << "it still gives its steam away";
}

TEST_F(power, no_gear_gives_a_boat_more_thrust_power_than_its_engine_has)
{
    get_game_mode_settings().infinite_fuel = get_game_mode_settings().infinite_batteries = true;
    constexpr float governor = 12, inertia = 10;
    // The engine gains a tenth of its speed in a tick; charge_per_work is in kJ.
    constexpr float engine_power = inertia * 0.1f * (governor + 1) * governor * charge_per_work * 60; // kW
    float speeds[3];
    for (const auto& [i, ratio] : {std::pair{0, "7"}, {1, "0"}, {2, "2"}})
    {
        c_scene_vehicle& boat = spawn(vehicle_design()
                                          .add("engine", {0, 7, -5}, R"(max_force_scale="1" rps_limit="12")")
                                          .add("gearbox", {0, 7, -7}, "gear_ratio_1=\"" + std::string(ratio) + "\"")
                                          .turn(turned::back)
                                          .fill({0, 7, -12}, {0, 7, -8}, "trans_straight")
                                          .fill({0, -1, -13}, {0, 7, -13}, "trans_omni")
                                          .add("propeller", {0, -1, -14})
                                          .turn("1,0,0,0,0,-1,0,1,0")
                                          .shell({-8, 0, -12}, {8, 5, 12}),
                                      {3000, -0.4, 0});
        set_input(boat, {0, 7, -5}, 1.0f);
        set_input(boat, {0, 7, -5}, true);
        const auto& propeller = get_component<c_scene_vehicle_component_force_emitter>(boat, {0, -1, -14});
        float most = 0;
        for (int t = 0; t < 3600; ++t)
        {
            tick();
            const float absorbed = std::abs(propeller.torque_slot.flow - propeller.prop_vel);
            speeds[i] = vec3_length(boat.bodies[0]->physics_object->linear_velocity);
            most = max(most, absorbed * 1.5f * speeds[i]);
            ASSERT_LT(place_height(boat), 1);
        }
        EXPECT_LT(most, engine_power) << "kW with ratio " << ratio;
        remove(boat);
    }
    EXPECT_GT(speeds[1], 4);
    EXPECT_LT(speeds[2], 1.5f * speeds[1]);
}

TEST_F(power, control_rod_in_an_assembly_halves_the_power_beside_it)
{
    const c_scene_vehicle& vehicle = spawn(vehicle_design()
                                               .add("reactor_fuel_rod", {})
                                               .add("reactor_assembly", {1, 0, 0})
                                               .add("reactor_fuel_rod", {5, 0, 0})
                                               .add("reactor_control_rod", {9, 0, 0})
                                               .make_static(),
                                           above_the_sea);
    const auto get_part = [&](int32_t x) -> auto&
    {
        return get_component<c_scene_vehicle_component_nuclear>(vehicle, {x, 0, 0});
    };
    get_part(0).fuel_level = get_part(5).fuel_level = 1;
    get_part(9).partner = &get_part(1); // as if it had been locked in
    get_part(1).partner = &get_part(9);
    const float start = get_part(0).temperature;
    tick(600);
    EXPECT_NEAR(get_part(0).temperature - start, 0.5f * (get_part(5).temperature - start), 0.5f);
    get_part(9).partner = get_part(1).partner = nullptr;
}
