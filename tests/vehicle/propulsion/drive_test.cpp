#include "propulsion_rig.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/components/machinery/water.h"
#include "vehicle/components/propulsion/drive/engine.h"
#include "vehicle/components/propulsion/drive/force_emitter.h"
#include "vehicle/components/propulsion/drive/jet_engine.h"
#include "vehicle/components/propulsion/flight/gyro.h"
#include "vehicle/components/propulsion/flight/parachute.h"
#include "vehicle/components/propulsion/flight/rudder.h"
#include "world_objects/weapons/impact_damage.h"
#include "world_objects/weapons/projectiles.h"

using engine_part = c_scene_vehicle_component_engine;
using jet_part = c_scene_vehicle_component_jet_engine;
using rotor_part = c_scene_vehicle_component_force_emitter;

static engine_part& start_engine(propulsion_rig& rig, const std::string& limiter)
{
    c_scene_vehicle& vehicle = rig.spawn(
        vehicle_design().add("engine", {}, "max_force_scale=\"1\" rps_limit=\"" + limiter + "\"").make_static(),
        {0, 5, 0});
    engine_part& engine = get_component<engine_part>(vehicle, {});
    engine.temperature = 20;
    engine.throttle_input.value = 1;
    engine.on_off_input.value = true;
    return engine;
}

// Runs only the engine, on a tick on which it doesn't sample the weather, so the air stays at 20 degrees.
static void update_engine(propulsion_rig& rig, engine_part& engine, int count)
{
    rig.network.network_tick = 1;
    c_scene_vehicle_body& body = *engine.body;
    const c_component_tick context = {rig.get_tick_services(), *body.physics_object,   {}, 1, {},
                                      body.spray.droplets,     body.spray.water_trails};
    for (int i = 0; i < count; ++i)
        engine.update(context);
}

TEST(engine, overheats_according_to_its_limiter)
{
    propulsion_rig rig;
    get_difficulty_settings().vehicle_damage = true;
    const auto count_updates = [&](engine_part& engine, uint32_t damage)
    {
        int updates = 0;
        for (; engine.damage < damage && updates < 20000; ++updates)
            update_engine(rig, engine, 1);
        return updates;
    };
    engine_part& cool = start_engine(rig, "12");
    EXPECT_EQ(count_updates(cool, 1), 20000);
    EXPECT_NEAR(cool.temperature, 113.7f, 0.1f);
    EXPECT_NEAR(count_updates(start_engine(rig, "13"), 1), 5492, 2);

    engine_part& hot = start_engine(rig, "20");
    const int first_damage = count_updates(hot, 1);
    EXPECT_NEAR(first_damage, 1885, 2);
    EXPECT_NEAR(first_damage + count_updates(hot, 20), 7585, 2);
    update_engine(rig, hot, 300);
    EXPECT_FLOAT_EQ(hot.rps, 4.95f);
    EXPECT_EQ(hot.body->fire.count_cells(), 0u);
    rig.tick();
    EXPECT_GT(hot.body->fire.count_cells(), 0u);
}

TEST(engine, needs_power_to_crank_and_fuel_to_accelerate)
{
    const struct
    {
        bool has_power, has_fuel;
        uint32_t emp;
        float min_rps, max_rps;
    } cases[] = {{false, true, 0, 0, 0},
                 {true, false, 0, 4.94f, 4.96f},
                 {true, true, 1000, 4.94f, 4.96f},
                 {true, true, 0, 19, 23}};
    propulsion_rig rig;
    for (const auto& row : cases)
    {
        get_game_mode_settings().infinite_batteries = row.has_power;
        get_game_mode_settings().infinite_fuel = row.has_fuel;
        engine_part& engine = start_engine(rig, "20");
        engine.electric_slot.emp = row.emp;
        update_engine(rig, engine, 60);
        EXPECT_GE(engine.rps, row.min_rps);
        EXPECT_LE(engine.rps, row.max_rps);
    }
}

TEST(engine, tooltip_names_what_keeps_it_from_running)
{
    const struct
    {
        const char* setup;
        bool has_power;
        e_fluid_type fuel;
        bool has_air, has_exhaust;
        float temperature;
        const char* faults;
    } cases[] = {
        {"complete", true, fluid_diesel, true, true, 20, "\n<0>Needs throttle, then starter"},
        {"no battery", false, fluid_diesel, true, true, 20, "\n<3>No power"},
        {"water in the tank", true, fluid_fresh_water, true, true, 20, "\n<3>No diesel"},
        {"no air", true, fluid_diesel, false, true, 20, "\n<3>Air not connected"},
        {"no exhaust", true, fluid_diesel, true, false, 20, "\n<3>Exhaust not connected"},
        {"hot", true, fluid_diesel, true, true, 120, "\n<3>Overheating\n<0>Needs throttle, then starter"},
    };
    propulsion_rig rig;
    get_game_mode_settings().infinite_fuel = false;
    get_difficulty_settings().vehicle_damage = true;
    for (const auto& row : cases)
    {
        SCOPED_TRACE(row.setup);
        get_game_mode_settings().infinite_batteries = row.has_power;
        vehicle_design design;
        design.add("engine", {}, R"(max_force_scale="1" rps_limit="20")")
            .add("shaft_meter", {0, 0, -2})
            .add("fluid_tank_small", {-3, 0, 0})
            .turn(turned::y_to_x)
            .fill({-1, -1, 2}, {1, -1, 2}, "trans_omni"); // for the coolant
        if (row.has_air)
            design.add("fluid_port", {0, 2, 0});
        if (row.has_exhaust)
            design.add("fluid_port", {2, 0, 1}).turn(turned::y_to_x);
        c_scene_vehicle& vehicle = rig.spawn(design.make_static(), {0, 5, 0});
        get_component<c_scene_vehicle_component_water>(vehicle, {-3, 0, 0}).set_level(12, row.fuel);
        rig.tick(60);
        engine_part& engine = get_component<engine_part>(vehicle, {});
        engine.temperature = row.temperature;
        EXPECT_EQ(engine.get_tooltip_text({}, 1), engine.get_name() + row.faults);

        // It runs without complaints, or not at all.
        engine.throttle_input.value = 1;
        engine.on_off_input.value = true;
        uint32_t complaints = 0;
        for (int i = 0; i < 120; ++i)
        {
            rig.tick();
            complaints +=
                engine.rps > 10 && engine.temperature < 110 && engine.get_tooltip_text({}, 1) != engine.get_name();
        }
        EXPECT_EQ(complaints, 0u);
        EXPECT_EQ(engine.rps > 10, std::string_view(row.faults).ends_with("starter"));
        rig.remove(vehicle);
    }
}

// A tap on the starter without throttle starts nothing, and the throttle alone doesn't either.
TEST(engine, tooltip_names_the_controls_that_it_waits_for)
{
    const struct
    {
        float throttle;
        bool is_starter_on;
        const char* hint;
    } steps[] = {{0, false, "\n<0>Needs throttle, then starter"},
                 {0, true, "\n<0>Needs throttle"},
                 {0, false, "\n<0>Needs throttle, then starter"},
                 {1, false, "\n<0>Needs starter"},
                 {1, true, ""},
                 {1, false, ""},
                 {0, false, "\n<0>Needs throttle, then starter"}};
    propulsion_rig rig;
    get_game_mode_settings().infinite_fuel = get_game_mode_settings().infinite_batteries = true;
    for (const bool has_damage : {false, true})
    {
        get_difficulty_settings().vehicle_damage = get_game_mode_settings().engine_overheating = has_damage;
        engine_part& engine = start_engine(rig, "20");
        const mm_string name_and_faults =
            engine.get_name() + (has_damage ? "\n<3>Coolant not connected" : "") + "\n<3>Drive shaft not connected";
        for (const auto& step : steps)
        {
            engine.throttle_input.value = step.throttle;
            engine.on_off_input.value = step.is_starter_on;
            rig.tick(400);
            EXPECT_EQ(engine.get_tooltip_text({}, 1), name_and_faults + step.hint);
        }
        engine.set_damage(20);
        EXPECT_EQ(engine.get_tooltip_text({}, 1), name_and_faults) << "no control starts a wreck";
    }
}

// Builders saw nothing wrong until their boat was on fire.
TEST(engine, tooltip_names_missing_coolant_where_the_engine_will_overheat)
{
    const struct
    {
        float rps_limit;
        bool has_damage, has_pipes, is_named;
    } cases[] = {{20, true, false, true}, {20, true, true, false}, {20, false, false, false}, {8, true, false, false}};
    propulsion_rig rig;
    for (const auto& row : cases)
    {
        get_game_mode_settings().engine_overheating = true;
        get_difficulty_settings().vehicle_damage = row.has_damage;
        vehicle_design design;
        design.add("engine", {});
        for (int32_t x = -1; row.has_pipes && x <= 1; ++x)
            design.add("trans_omni", {x, -1, 2});
        c_scene_vehicle& vehicle = rig.spawn(design.make_static(), {0, 5, 0});
        rig.tick(2);
        engine_part& engine = get_component<engine_part>(vehicle, {});
        engine.rps_limit = row.rps_limit;
        const std::string text = engine.get_tooltip_text({}, 1).c_str();
        EXPECT_EQ(text.find("Coolant not connected") != std::string::npos, row.is_named)
            << row.rps_limit << ' ' << row.has_damage << ' ' << row.has_pipes;
        rig.remove(vehicle);
    }
}

TEST(engine, keeps_its_coolant_level_when_it_is_loaded)
{
    propulsion_rig rig;
    engine_part& engine = start_engine(rig, "20");
    engine.coolant.vol[fluid_fresh_water] = 5;
    engine.coolant.vol[fluid_diesel] = 2;
    engine.coolant.update_total();
    const c_scene_vehicle& loaded = rig.reload(*engine.body->vehicle);
    const c_vehicle_fluid_contents& coolant = get_component<engine_part>(loaded, {}).coolant;
    EXPECT_FLOAT_EQ(coolant.vol[fluid_fresh_water], 5);
    EXPECT_FLOAT_EQ(coolant.vol_total, 7);
}

TEST(engine, emp_wears_off_after_a_strike_and_in_a_loaded_state)
{
    propulsion_rig rig;
    engine_part& engine = start_engine(rig, "20");
    c_scene_vehicle& vehicle = *engine.body->vehicle;
    rig.tick(2);
    vehicle.apply_emp(place_of(vehicle), 4, 20, 10);
    EXPECT_EQ(engine.electric_slot.emp, 4u);
    const c_vehicle_serialize_context context = {.physics_scene = &rig.physics,
                                                 .flags = 1 << c_vehicle_serialize_context::running};
    const mm_buffer state = vehicle.write_state(context);
    rig.tick(3);
    EXPECT_EQ(engine.electric_slot.emp, 1u);
    rig.tick(3);
    EXPECT_EQ(engine.electric_slot.emp, 0u);
    vehicle.read_state(context, state);
    EXPECT_EQ(engine.electric_slot.emp, 4u);
    rig.tick(3);
    EXPECT_EQ(engine.electric_slot.emp, 1u);
}

// Adds a hull without water in it, whose middle is 20 m below the sea's surface.
static void add_dry_hold(propulsion_rig& rig)
{
    rig.spawn(vehicle_design().shell({-8, -8, -8}, {8, 10, 8}).make_static(), {0, -20, 0});
}

// The gas flows upward, through a duct before the nozzle.
static c_scene_vehicle& start_jet(propulsion_rig& rig, double height)
{
    c_scene_vehicle& vehicle = rig.spawn(vehicle_design()
                                             .add("jet_engine_intake_small", {0, 0, 0})
                                             .turn(turned::upside_down)
                                             .add("jet_engine_compressor", {0, 1, 0})
                                             .add("jet_engine_combustion_chamber", {0, 2, 0})
                                             .add("jet_engine_turbine_small", {0, 3, 0})
                                             .add("jet_engine_duct_straight", {0, 4, 0})
                                             .add("jet_engine_exhaust_basic", {0, 5, 0}),
                                         {0, height, 0});
    rig.set_input(vehicle, {0, 1, 0}, true);
    rig.set_input(vehicle, {0, 2, 0}, 1.0f);
    rig.physics.set_gravity(0, &object_of(vehicle));
    return vehicle;
}

TEST(jet_engine, spools_up_and_pushes_against_its_exhaust)
{
    propulsion_rig rig;
    c_scene_vehicle& vehicle = start_jet(rig, 5000);
    jet_part &turbine = get_component<jet_part>(vehicle, {0, 3, 0}),
             &nozzle = get_component<jet_part>(vehicle, {0, 5, 0});
    EXPECT_EQ(turbine.downstream, std::vector{&nozzle});
    EXPECT_EQ(nozzle.upstream, std::vector{&turbine});
    EXPECT_EQ(turbine.group->spool_count, 4u);
    EXPECT_TRUE(rig.run_until([&] { return object_of(vehicle).linear_velocity.y < -10; }, 3000)) << turbine.rps;
    EXPECT_EQ(nozzle.rps, 0);
    EXPECT_NEAR(rig.get_output<float>(vehicle, {0, 5, 1}), turbine.rps, 1) << "shown by the exhaust";

    const auto is_heard = [&](int32_t y) {
        return get_component<jet_part>(vehicle, {0, y, 0}).sound.state == c_audio_loop_emitter::e_state::looping;
    };
    EXPECT_TRUE(is_heard(1) && is_heard(2) && is_heard(3));
    EXPECT_FALSE(is_heard(5)) << "only an afterburner is heard";
    rig.set_input(vehicle, {0, 1, 0}, false);
    rig.tick(2);
    EXPECT_FALSE(is_heard(1));
}

TEST(jet_engine, overspeed_is_capped_or_damages_every_module)
{
    for (const bool has_damage : {false, true})
    {
        propulsion_rig rig;
        get_difficulty_settings().vehicle_damage = has_damage;
        c_scene_vehicle& vehicle = start_jet(rig, 50);
        rig.set_input(vehicle, {0, 5, 0}, 1.0f); // no thrust
        for (int32_t y = 0; y < 4; ++y)
            get_component<jet_part>(vehicle, {0, y, 0}).rps = 1e30f;
        rig.tick(50);
        EXPECT_LE(get_component<jet_part>(vehicle, {0, 3, 0}).rps, jet_part::max_rps);
        EXPECT_EQ(get_component(vehicle, {0, 5, 0}).damage, has_damage ? 1u : 0u);
    }
}

TEST(jet_engine, takes_in_water_in_the_sea_but_not_in_a_dry_hold)
{
    for (const bool is_in_hold : {false, true})
    {
        propulsion_rig rig;
        get_difficulty_settings().vehicle_damage = true;
        if (is_in_hold)
            add_dry_hold(rig);
        c_scene_vehicle& vehicle = start_jet(rig, -20);
        rig.tick(2);
        for (int32_t y = 0; y < 4; ++y)
            get_component<jet_part>(vehicle, {0, y, 0}).rps = 1;
        rig.tick(2);
        EXPECT_EQ(get_component(vehicle, {0, 5, 0}).damage, is_in_hold ? 0u : 1u);
    }
}

TEST(jet_engine, tooltip_names_missing_fuel)
{
    propulsion_rig rig;
    get_game_mode_settings().infinite_fuel = false;
    c_scene_vehicle& vehicle = rig.spawn(vehicle_design()
                                             .add("jet_engine_compressor", {0, -1, 0})
                                             .add("jet_engine_combustion_chamber", {})
                                             .add("jet_engine_turbine_small", {0, 1, 0})
                                             .add("fluid_tank_small", {2, 1, -1})
                                             .turn(turned::y_to_x)
                                             .make_static(),
                                         {0, 5, 0});
    jet_part& chamber = get_component<jet_part>(vehicle, {});
    auto& tank = get_component<c_scene_vehicle_component_water>(vehicle, {2, 1, -1});
    for (const e_fluid_type fuel : {fluid_diesel, fluid_jet_fuel})
    {
        tank.set_level(12, fuel);
        rig.tick(fuel == fluid_jet_fuel ? 300 : 60);
        for (int i = 0; i < 60; ++i)
        {
            chamber.rps = 100;
            chamber.air_in = 10;
            rig.set_input(vehicle, {}, 1.0f);
            rig.tick();
            ASSERT_EQ(chamber.get_tooltip_text({}, 1),
                      chamber.get_name() + (fuel == fluid_jet_fuel ? "" : "\n<3>No jet fuel"));
        }
    }
    EXPECT_LT(tank.contents.vol_total, 12);
}

TEST(jet_engine, tooltip_names_the_controls_that_it_waits_for)
{
    const struct
    {
        float throttle;
        bool is_starter_on;
        int seconds;
        const char* hint;
    } steps[] = {{0, false, 1, "\n<0>Needs throttle, then starter"},
                 {0.2f, true, 1, "\n<0>Needs throttle"},
                 {1, true, 1, "\n<0>Keep the starter on"},
                 {1, false, 20, "\n<0>Needs starter"}, // It was on too briefly.
                 {1, true, 15, ""},
                 {1, false, 20, ""}};
    propulsion_rig rig;
    get_game_mode_settings().infinite_fuel = get_game_mode_settings().infinite_batteries = true;
    c_scene_vehicle& vehicle = start_jet(rig, 5000);
    for (const auto& step : steps)
    {
        rig.set_input(vehicle, {0, 1, 0}, step.is_starter_on);
        rig.set_input(vehicle, {0, 2, 0}, step.throttle);
        rig.tick(60 * step.seconds);
        for (const int32_t y : {1, 2})
        {
            const jet_part& module = get_component<jet_part>(vehicle, {0, y, 0});
            EXPECT_EQ(module.get_tooltip_text({}, 1), module.get_name() + step.hint) << module.rps;
        }
    }

    rig.set_input(vehicle, {0, 2, 0}, 0.0f);
    rig.tick(1200);
    jet_part& chamber = get_component<jet_part>(vehicle, {0, 2, 0});
    EXPECT_NE(chamber.get_tooltip_text({}, 1), chamber.get_name());
    get_component<jet_part>(vehicle, {0, 3, 0}).set_damage(1);
    EXPECT_EQ(chamber.get_tooltip_text({}, 1), chamber.get_name()) << "no control starts a broken turbine";
}

TEST(jet_engine, tooltip_names_the_open_end_beside_a_module_that_faces_the_wrong_way)
{
    static constexpr const char* modules[] = {"intake_small", "compressor", "combustion_chamber", "turbine_small",
                                              "exhaust_basic"};
    const std::string inlet = "\n<3>Inlet not connected", outlet = "\n<3>Outlet not connected";
    const struct
    {
        int32_t reversed;
        std::array<std::string, 5> faults;
    } cases[] = {
        {-1, {}}, {0, {outlet, inlet}}, {2, {"", outlet, inlet + outlet, inlet}}, {4, {"", "", "", "", inlet}}};
    for (const auto& [reversed, faults] : cases)
    {
        propulsion_rig rig;
        get_game_mode_settings().infinite_fuel = true;
        vehicle_design design;
        for (int32_t y = 0; y < 5; ++y)
        {
            design.add((std::string("jet_engine_") + modules[y]).c_str(), {0, y, 0});
            if ((y == 0) != (y == reversed)) // an intake's outlet is at its bottom
                design.turn(turned::upside_down);
        }
        c_scene_vehicle& vehicle = rig.spawn(design.make_static(), {0, 20, 0});
        rig.tick();
        for (int32_t y = 0; y < 5; ++y)
        {
            jet_part& part = get_component<jet_part>(vehicle, {0, y, 0});
            part.rps = 10; // A stopped engine names its controls, too.
            EXPECT_EQ(part.get_tooltip_text({}, 1), part.get_name() + faults[y].c_str()) << reversed << ' ' << y;
        }
    }
}

TEST(propeller, pushes_only_in_its_own_medium)
{
    const struct
    {
        const char* definition;
        double height;
        bool pushes;
        bool is_in_hold = false;
    } cases[] = {{"propeller", -20, true},
                 {"propeller", 20, false},
                 {"aircraft_propeller", -20, false},
                 {"aircraft_propeller", 20, true},
                 {"aircraft_propeller", -20, true, true}};
    for (const auto& row : cases)
    {
        propulsion_rig rig;
        c_scene_vehicle& vehicle =
            rig.spawn(vehicle_design().add(row.definition, {}).turn(turned::y_to_minus_z), {0, row.height, 0});
        set_vehicle_mass(rig, vehicle, 30); // by itself, the propeller tumbles at once
        if (row.is_in_hold)
        {
            add_dry_hold(rig);
            rig.tick(2);
        }
        rotor_part& propeller = get_component<rotor_part>(vehicle, {});
        propeller.x_input.value = 1;
        propeller.prop_vel = 10;
        rig.tick(2);
        EXPECT_LT(propeller.prop_vel, 9.997f) << row.definition << row.height;
        EXPECT_EQ(object_of(vehicle).linear_velocity.z > 0.1f, row.pushes) << row.definition << row.height;
    }
}

TEST(propeller, tooltip_of_a_beached_boat_says_that_it_is_out_of_the_water)
{
    const struct
    {
        const char *definition, *other_part, *fault;
        double height;
        bool is_editable = true;
    } cases[] = {{"propeller", "01_block",
                  "\n<3>Out of the water. If the boat is aground, the map can bring it back. If it floats, place the "
                  "propeller lower.",
                  1},
                 {"propeller", "01_block", "\n<3>Out of the water", 1, false}, // a mission's
                 {"propeller", "01_block", "", -1},
                 {"propeller", "wheel_medium", "", 1}, // an amphibious car
                 {"aircraft_propeller", "01_block", "", 1}};
    for (const auto& row : cases)
    {
        propulsion_rig rig;
        c_scene_vehicle& vehicle = rig.spawn(vehicle_design()
                                                 .add(row.definition, {})
                                                 .turn(turned::y_to_minus_z)
                                                 .add("motor_large", {0, 0, 1})
                                                 .add(row.other_part, {0, 0, 8})
                                                 .make_static(),
                                             {0, row.height, 0});
        vehicle.is_editable = row.is_editable;
        const rotor_part& propeller = get_component<rotor_part>(vehicle, {});
        rig.tick(60);
        EXPECT_EQ(propeller.get_tooltip_text({}, 1), propeller.get_name()) << "a wave's trough";
        rig.tick(120);
        EXPECT_EQ(propeller.get_tooltip_text({}, 1), propeller.get_name() + row.fault) << row.height;
    }
}

TEST(rotor, tooltip_names_folded_blades_and_a_shaft_that_faces_away)
{
    propulsion_rig rig;
    for (const bool is_motor_reversed : {false, true})
    {
        vehicle_design design;
        design.add("aircraft_propeller", {})
            .turn(turned::y_to_minus_z)
            .add("motor_large", {0, 0, 1 + is_motor_reversed});
        if (is_motor_reversed)
            design.turn(turned::back);
        const rotor_part& propeller = get_component<rotor_part>(rig.spawn(design.make_static(), {0, 50, 0}), {});
        EXPECT_EQ(propeller.get_tooltip_text({}, 1),
                  propeller.get_name() + (is_motor_reversed ? "\n<3>Shaft not connected" : ""));
    }
    c_scene_vehicle& vehicle = rig.spawn(
        vehicle_design().add("large_rotor", {}).add("motor_large", {0, -3, 0}).turn(turned::z_down).make_static(),
        {0, 5, 0});
    rotor_part& rotor = get_component<rotor_part>(vehicle, {});
    for (const char* const fault : {"\n<3>Blades folded", ""})
    {
        rotor.use(true, {}, false);
        rig.tick();
        EXPECT_EQ(rotor.get_tooltip_text({}, 1), rotor.get_name() + fault);
    }
}

TEST(rotor, editor_warns_if_nothing_sets_the_pitch)
{
    const struct
    {
        const char* definition;
        const char* warning;
    } cases[] = {{"aircraft_propeller", "Missing Pitch"},
                 {"tail_rotor", "Missing Pitch"},
                 {"large_rotor", "Missing Collective"},
                 {"propeller", ""}};
    propulsion_rig rig;
    for (const auto& row : cases)
    {
        rotor_part& rotor = get_component<rotor_part>(
            rig.spawn(vehicle_design().add(row.definition, {}).make_static(), {0, 50, 0}), {});
        for (const int32_t pitch : {rotor.blade_pitch, 1})
        {
            rotor.blade_pitch = pitch;
            mm_string warning;
            rotor.update_error_tooltip(warning);
            EXPECT_EQ(warning, pitch == 1 ? "" : row.warning) << row.definition;
        }
    }
}

TEST(electric_parts, tooltips_name_missing_power)
{
    const struct
    {
        const char* definition;
        bool needs_power;
    } cases[] = {{"control_surface_medium", true},
                 {"gyro", true},
                 {"rope_hook_winch", true},
                 {"connector_small", true},
                 {"light_small", true},
                 {"sensor_distance", true},
                 {"jet_engine_compressor", true},
                 {"connector_electric", false},
                 {"jet_engine_turbine_small", false},
                 {"wheel_medium", false},
                 {"battery_small", false}};
    propulsion_rig rig;
    for (const auto& row : cases)
    {
        c_scene_vehicle& vehicle = rig.spawn(vehicle_design().add(row.definition, {}).make_static(), {0, 50, 0});
        for (const bool has_power : {false, true})
        {
            get_game_mode_settings().infinite_batteries = has_power;
            const std::string text = get_component(vehicle, {}).as_dynamic()->get_tooltip_text({}, 1).c_str();
            EXPECT_EQ(text.find("No power") != text.npos, row.needs_power && !has_power) << row.definition;
        }
    }
}

TEST(rotor, loses_the_blade_that_was_hit_and_regains_it_after_five_repairs)
{
    propulsion_rig rig;
    c_scene_vehicle& vehicle = rig.spawn(vehicle_design().add("large_rotor", {}).make_static(), {0, 5, 0});
    rotor_part& rotor = get_component<rotor_part>(vehicle, {});
    rig.tick();
    mm_mat4d transform;
    ASSERT_TRUE(rotor.break_blade_at(rig.physics, {0, 0, 2}, transform));
    EXPECT_EQ(rotor.active_rotors & 15, 0b1101u);
    EXPECT_LT(rotor.rotor_centroid.z, -0.1f); // away from the missing blade
    EXPECT_FALSE(rotor.break_blade_at(rig.physics, {0, 0, 2}, transform));

    // The saved state has the gap, and so does the rotor body built from it.
    rotor_part& loaded = get_component<rotor_part>(rig.reload(vehicle), {});
    rig.tick(2);
    EXPECT_EQ(loaded.rotor_body->child_shapes.size(), 3u);
    const mm_string no_shaft = "\n<3>Shaft not connected";
    EXPECT_EQ(loaded.get_tooltip_text({}, 1), loaded.get_name() + "\n<3>Lost blades need repair" + no_shaft);
    for (int step = 1; step <= 5; ++step)
        EXPECT_EQ(loaded.repair_blade_step(), step == 5);
    EXPECT_EQ(loaded.get_tooltip_text({}, 1), loaded.get_name() + no_shaft);
    rig.tick();
    EXPECT_EQ(loaded.rotor_body->child_shapes.size(), 4u);
}

TEST(rotor, loses_a_blade_that_is_shot_far_from_the_hub)
{
    propulsion_rig rig;
    get_difficulty_settings().vehicle_damage = true;
    c_scene_vehicle& vehicle = rig.spawn(vehicle_design().add("large_rotor", {}).make_static(), {0, 5, 0});
    const rotor_part& rotor = get_component<rotor_part>(vehicle, {});
    rig.tick();
    apply_impact_hit(rig.scene, rig.network,
                     {.type = projectile_machine_gun,
                      .hit_object = rotor.rotor_body,
                      .point = rotor.rotor_body->transform * mm_vec3d{0, 0, 2},
                      .normal = {0, 1, 0},
                      .damage = 1});
    for (const auto& hit : rig.sent<c_server_to_client_event_add_vehicle_physics_contact>())
        vehicle.bodies[0]->queue_impact(hit.strength, hit.contact_kind, hit.point, hit.second_point, hit.is_incendiary,
                                        hit.radius);
    rig.tick();
    EXPECT_EQ(rotor.active_rotors & 15, 0b1101u);
}

TEST(rudder, moves_only_with_power_and_acts_with_its_mirror_image)
{
    // The images across the vehicle's length and its width, and of a horizontal surface.
    const struct
    {
        const char* rotation;
        uint32_t mirror_bits;
        float image_angle;
    } rows[] = {{turned::upside_down, 1, 0.785f}, {turned::upside_down, 4, -0.785f}, {turned::y_to_x, 2, 0.785f}};
    for (const auto& row : rows)
    {
        propulsion_rig rig;
        vehicle_design design;
        design.add("rudder", {}).turn(row.rotation);
        design.add("rudder", {8, 0, 0}).turn(row.rotation).mirror(row.mirror_bits);
        c_scene_vehicle& vehicle = rig.spawn(design.make_static());
        const auto angle_at = [&](int32_t x) {
            return get_component<c_scene_vehicle_component_rudder>(vehicle, {x, 0, 0}).angle;
        };
        rig.set_input(vehicle, {}, 5.0f);
        rig.set_input(vehicle, {8, 0, 0}, 5.0f);
        get_game_mode_settings().infinite_batteries = false;
        rig.tick();
        EXPECT_EQ(angle_at(0), 0);
        get_game_mode_settings().infinite_batteries = true;
        rig.tick();
        EXPECT_FLOAT_EQ(angle_at(0), 0.785f);
        EXPECT_FLOAT_EQ(angle_at(8), row.image_angle) << row.rotation << row.mirror_bits;
    }
}

TEST(rudder, feels_no_water_in_a_dry_hold)
{
    propulsion_rig rig;
    add_dry_hold(rig);
    c_scene_vehicle& aboard = rig.spawn(vehicle_design().add("rudder", {}), {0, -20, 0});
    c_scene_vehicle& in_the_sea = rig.spawn(vehicle_design().add("rudder", {}), {50, -20, 0});
    rig.tick(2);
    const auto get_force = [&](c_scene_vehicle& vehicle)
    {
        rig.physics.set_linear_velocity(&object_of(vehicle), {5, 0, 0});
        rig.tick();
        return vec3_length(get_component<c_scene_vehicle_component_rudder>(vehicle, {}).force_sum);
    };
    EXPECT_GT(get_force(in_the_sea), 1);
    EXPECT_EQ(get_force(aboard), 0);
}

TEST(parachute, opens_at_speed_and_only_once)
{
    propulsion_rig rig;
    c_scene_vehicle& vehicle =
        rig.spawn(vehicle_design().add("parachute", {0, 1, 0}).fill({-2, 0, -2}, {2, 0, 2}), {0, 3000, 0});
    const auto& parachute = get_component<c_scene_vehicle_component_parachute>(vehicle, {0, 1, 0});
    set_vehicle_mass(rig, vehicle, 200);
    rig.set_input(vehicle, {0, 1, 0}, true);
    ASSERT_TRUE(rig.run_until([&] { return parachute.is_open; }, 600));
    EXPECT_GT(speed_of(vehicle), 15);
    rig.tick(300);
    EXPECT_LT(-object_of(vehicle).linear_velocity.y, 15);

    rig.set_input(vehicle, {0, 1, 0}, false);
    rig.tick();
    rig.set_input(vehicle, {0, 1, 0}, true);
    rig.tick(120);
    EXPECT_GT(speed_of(vehicle), 20);
    EXPECT_FALSE(parachute.is_open);
    EXPECT_EQ(parachute.get_tooltip_text({}, 1), parachute.get_name() + "\n<3>Used up");
}

TEST(gyro, opposes_rotation_and_stops_without_power)
{
    propulsion_rig rig;
    c_scene_vehicle& vehicle = rig.spawn(vehicle_design().add("gyro", {}), {0, 50, 0});
    const auto& outputs = get_component<c_scene_vehicle_component_gyro>(vehicle, {}).outputs;
    object_of(vehicle).angular_velocity = {0.1f, 0.2f, 0.3f};
    rig.tick();
    EXPECT_FLOAT_EQ(outputs[0].value, 0.3f);
    EXPECT_FLOAT_EQ(outputs[1].value, -0.2f);
    EXPECT_FLOAT_EQ(outputs[2].value, -0.2f);
    EXPECT_FLOAT_EQ(outputs[3].value, 0.505f);
    get_game_mode_settings().infinite_batteries = false;
    rig.tick();
    EXPECT_EQ(outputs[3].value, 0);
}

TEST(gyro, levels_a_tilted_vehicle_while_it_climbs_or_sinks)
{
    for (const float climb : {-40.0f, 0.0f, 40.0f})
        for (const float tilt : {-0.05f, 0.05f})
        {
            propulsion_rig rig;
            c_scene_vehicle& vehicle = rig.spawn(vehicle_design().add("gyro", {}).to_xml(),
                                                 propulsion::make_frame(propulsion::rotation_z(tilt), {0, 500, 0}));
            rig.set_input(vehicle, {}, true);
            rig.physics.set_linear_velocity(&object_of(vehicle), {0, climb, 0});
            rig.tick(3); // It also answers the change of speed.
            const float roll = get_component<c_scene_vehicle_component_gyro>(vehicle, {}).outputs[0].value;
            EXPECT_NEAR(roll, 2 * std::sin(tilt), 0.03f) << "climbs at " << climb << " m/s";
        }
}
