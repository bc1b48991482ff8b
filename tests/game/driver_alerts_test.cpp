#include "game/characters/attachments.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/components/crew/seat.h"
#include "vehicle/components/machinery/electric.h"
#include "vehicle/components/machinery/plant_designs.h"
#include "vehicle/components/machinery/water.h"
#include "vehicle/components/machinery/weapons/weapon.h"
#include "vehicle/components/propulsion/doors/door_manual.h"
#include "vehicle/propulsion/custom_door.h"
#include "vehicle/propulsion/propulsion_rig.h"

TEST(driver_alerts, name_the_machines_that_stand_still_and_what_they_lack)
{
    constexpr mm_vec3i origin = {}, starter = {0, 0, -1}, air = {-1, 1, 0}, fuel = {1, 1, 0}, seat = {12, 0, 0};
    constexpr const char* start_hint = "\n<0>Needs throttle, then starter";
    const auto engine = vehicle_design().add("engine", origin, "max_force_scale='1'").add("shaft_meter", {0, 0, -2});
    const auto bare_engine = vehicle_design()
                                 .add("engine_crankshaft", origin)
                                 .add("engine_cylinder", {0, 1, 0})
                                 .add("engine_starter", starter)
                                 .add("battery_small", {1, 0, -1})
                                 .link({1, 0, -1}, starter, e_logic_node_type::electric);
    const auto motors = vehicle_design().add("motor_large", origin).add("motor_large", {6, 0, 0});
    const struct
    {
        vehicle_design design;
        bool has_supplies;
        std::vector<std::pair<mm_vec3i, const char*>> alerts;
        std::vector<mm_vec3i> switches, throttles;
        bool can_start;
    } cases[] = {
        {engine, true, {{origin, start_hint}}, {origin}, {origin}, true},
        {engine, true, {{origin, start_hint}}, {origin}, {}, true}, // The starter turns it.
        {plants::make_modular_engine(), true, {{starter, start_hint}}, {starter}, {air, fuel}, true},
        {plants::make_modular_engine(), false, {{fuel, "\n<3>No diesel"}}, {starter}, {air, fuel}, false},
        {bare_engine,
         true,
         {{{0, 1, 0}, "\n<3>Air Intake not connected\n<3>Fuel Intake not connected\n<3>Exhaust Outlet not connected"}},
         {starter},
         {},
         false},
        {plants::make_steam_engine(),
         false,
         {{{0, -1, 0}, "\n<3>No coal"}, {{0, 2, 2}, "\n<3>No steam"}},
         {{0, -1, 0}},
         {},
         false},
        {plants::make_reactor(), false, {{{2, 0, 2}, "\n<3>No uranium"}}, {}, {}, false},
        {motors,
         false,
         {{origin, "\n<3>No power\n<3>Shaft not connected\n<3>No battery connected"}},
         {},
         {origin},
         false},
    };
    for (auto row : cases)
    {
        propulsion_rig rig;
        get_game_mode_settings().infinite_fuel = get_game_mode_settings().infinite_batteries = row.has_supplies;
        const c_scene_vehicle& vehicle =
            rig.spawn(row.design.add("seat", seat).add("seat_passenger", {16, 0, 0}).make_static(), {0, 5, 0});
        const auto get_alerts = [&](const mm_vec3i& voxel)
        { return compose_driver_alerts(get_component<c_scene_vehicle_component_seat>(vehicle, voxel)); };
        mm_string expected;
        for (const auto& [part, faults] : row.alerts)
            expected += (expected.empty() ? "<3>" : "\n<3>") + get_component(vehicle, part).get_name() + faults;
        rig.tick(60);
        EXPECT_EQ(get_alerts(seat), expected);
        EXPECT_EQ(get_alerts({16, 0, 0}), "") << "a passenger";
        for (const mm_vec3i& voxel : row.switches)
            rig.set_input(vehicle, voxel, true);
        for (const mm_vec3i& voxel : row.throttles)
            rig.set_input(vehicle, voxel, 1.0f);
        rig.tick(600);
        EXPECT_EQ(get_alerts(seat), row.can_start ? mm_string() : expected);
    }
}

TEST(driver_alerts, say_what_a_sample_vehicle_has_run_out_of_and_where_it_gets_more)
{
    const std::string charge = "\n<0>The map can bring it back, charged.";
    const std::string low = "\n<3>Low power" + charge, empty = "\n<3>No power" + charge;
    const std::string no_diesel = "\n<3>No diesel\n<0>The map can bring it back to refuel.";
    const struct
    {
        const char* name;
        float supply; // of its batteries and tanks
        std::string fault;
    } cases[] = {
        {"helicopter", 0.62f, ""},   {"helicopter", 0.55f, low},
        {"helicopter", 0, empty},    {"plane", 0.62f, ""},
        {"plane", 0.45f, low},       {"car", 0.45f, ""},
        {"car", 0.2f, low},          {"car", 0, empty},
        {"submarine", 0.45f, ""},    {"submarine", 0, empty},
        {"train", 0, empty},         {"speedboat", 1, ""},
        {"speedboat", 0, no_diesel}, {"fishing_boat", 0, no_diesel},
    };
    for (const auto& row : cases)
    {
        propulsion_rig rig;
        get_game_mode_settings().infinite_fuel = get_game_mode_settings().infinite_batteries = false;
        get_difficulty_settings().teleport_vehicle = true;
        c_scene_vehicle& vehicle = rig.spawn(read_example_vehicle(row.name), propulsion::make_frame({}, {0, 50, 0}));
        vehicle.is_editable = true;
        vehicle.for_each_dynamic_component(
            [&](c_scene_vehicle_component_dynamic_base& part)
            {
                if (part.as_electric())
                    part.as_electric()->set_charge(row.supply);
                if (part.as_water())
                    part.as_water()->set_level(row.supply * 100, fluid_diesel);
            });
        rig.tick(200);
        const auto& seats = vehicle.registries.seats;
        const auto helm = std::ranges::find_if(seats, [](const auto& seat) { return seat.component->has_controls(); });
        ASSERT_NE(helm, seats.end()) << row.name;
        const std::string alerts = compose_driver_alerts(*helm->component).c_str();
        if (row.fault.empty())
            EXPECT_EQ(alerts.find("The map can"), std::string::npos) << row.name << " " << row.supply << "\n" << alerts;
        else
            EXPECT_NE(alerts.find(row.fault), std::string::npos) << row.name << " " << row.supply << "\n" << alerts;
    }
}

TEST(driver_alerts, name_a_part_of_the_seat_whose_battery_is_empty)
{
    constexpr mm_vec3i seat = {12, 0, 0}, battery = {}, rudder = {4, 0, 0}, lamp = {20, 0, 0};
    for (const float charge : {1.0f, 0.0f})
        for (const bool has_battery : {false, true})
        {
            propulsion_rig rig;
            get_game_mode_settings().infinite_batteries = false;
            vehicle_design design = vehicle_design().add("seat", seat).add("rudder", rudder).add("light_small", lamp);
            design.link(seat, rudder, e_logic_node_type::number).link(seat, lamp, e_logic_node_type::on_off);
            design.add("battery_small", battery);
            if (has_battery)
                design.link(battery, rudder, e_logic_node_type::electric)
                    .link(battery, lamp, e_logic_node_type::electric);
            const c_scene_vehicle& vehicle = rig.spawn(design.make_static(), {0, 5, 0});
            get_component<c_scene_vehicle_component_electric>(vehicle, battery).set_charge(charge);
            rig.tick(2);
            EXPECT_EQ(compose_driver_alerts(get_component<c_scene_vehicle_component_seat>(vehicle, seat)),
                      has_battery && charge == 0 ? "<3>" + get_component(vehicle, rudder).get_name() + "\n<3>No power"
                                                 : mm_string());
        }
}

TEST(driver_alerts, say_that_a_torn_hull_leaks_until_it_is_repaired)
{
    propulsion_rig rig;
    constexpr mm_vec3i seat = {4, 5, 4}, hole = {0, 1, 4};
    c_scene_vehicle& vehicle =
        rig.spawn(vehicle_design().shell({}, {8, 4, 8}).add("seat", seat).make_static(), {0, -0.6, 0});
    c_scene_vehicle_body& hull = *vehicle.bodies[0];
    const auto get_alerts = [&]
    {
        rig.tick(11);
        return std::string(compose_driver_alerts(get_component<c_scene_vehicle_component_seat>(vehicle, seat)).c_str());
    };
    EXPECT_EQ(get_alerts(), "");
    hull.queue_impact(5000, 0, voxel_to_position(hole, hull.centre_of_mass), {}, false, 0.25f);
    const std::string advice = "<3>Hull\n<3>Damaged: water comes in near the middle, on the left\n<0>Dive and "
                               "repair it with an Underwater Welding Torch.";
    EXPECT_EQ(get_alerts(), advice) << "on a mission's boat";
    EXPECT_EQ(compose_leak_warning(vehicle), "Water comes in near the middle, on the left. The helm shows what to do.");
    vehicle.is_editable = true;
    EXPECT_EQ(get_alerts(), advice + "\nOr the map can bring it back.");
    hull.repair_area(hole, 100, 0.25f);
    EXPECT_EQ(get_alerts(), "");

    constexpr mm_vec3i hole_in_roof = {2, 4, 4};
    vehicle.is_editable = false;
    hull.queue_impact(5000, 0, voxel_to_position(hole_in_roof, hull.centre_of_mass), {}, false, 0.25f);
    EXPECT_EQ(get_alerts(), "<3>Hull\n<3>Damaged near the middle, on the left\n<0>Repair it with a Welding Torch.")
        << "above the sea";
    EXPECT_EQ(compose_leak_warning(vehicle), "");
}

TEST(driver_alerts, lead_a_diver_from_hole_to_hole)
{
    constexpr mm_vec3i seat = {6, 7, 12};
    const struct
    {
        mm_vec3i hole;
        const char *ahead, *astern; // as seen from a seat that faces the bow, and from one that faces the stern
    } holes[] = {
        {{6, 0, 12}, "near the middle", "near the middle"},
        {{6, 1, 24}, "at the front", "at the back"},
        {{12, 2, 22}, "at the front, on the right", "at the back, on the left"},
        {{0, 3, 2}, "at the back, on the left", "at the front, on the right"},
        {{12, 4, 12}, "near the middle, on the right", "near the middle, on the left"},
    };
    for (const bool faces_stern : {false, true})
    {
        propulsion_rig rig;
        vehicle_design design = vehicle_design().shell({}, {12, 6, 24}).add("seat", seat);
        if (faces_stern)
            design.turn("-1,0,0,0,1,0,0,0,-1");
        c_scene_vehicle_body& hull = *rig.spawn(design.make_static(), {0, -5, 0}).bodies[0];
        for (const auto& row : holes)
            hull.queue_impact(5000, 0, voxel_to_position(row.hole, hull.centre_of_mass), {}, false, 0.25f);
        for (const auto& row : holes)
        {
            rig.tick(11);
            const std::string alerts =
                compose_driver_alerts(get_component<c_scene_vehicle_component_seat>(*hull.vehicle, seat)).c_str();
            const std::string place = faces_stern ? row.astern : row.ahead;
            EXPECT_NE(alerts.find("water comes in " + place + "\n"), std::string::npos) << place << "\n" << alerts;
            hull.repair_area(row.hole, 100, 0.25f);
        }
    }
}

TEST(driver_alerts, say_that_a_boat_floats_upside_down)
{
    constexpr const char* capsized = "<3>Hull\n<3>Capsized";
    constexpr double upside_down = 3.0, on_its_side = 1.6;
    const struct
    {
        const char* vehicle;
        double height, roll;
        bool has_capsized;
    } cases[] = {
        {"fishing_boat", 0, upside_down, true}, {"speedboat", 0, upside_down, true},
        {"speedboat", 0, on_its_side, false},   {"submarine", -50, upside_down, false},
        {"plane", 50, upside_down, false},      {"car", 50, upside_down, false},
    };
    for (const auto& row : cases)
        for (const bool is_editable : {false, true})
        {
            SCOPED_TRACE(row.vehicle);
            propulsion_rig rig;
            mm_mat4d frame;
            mat4d_set_rotation_axis_angle(frame, {0, 0, 1}, row.roll);
            frame.columns[3].xyz = {0, row.height, 0};
            c_scene_vehicle& vehicle = rig.spawn(read_example_vehicle(row.vehicle), frame);
            vehicle.is_editable = is_editable;
            const auto& seats = vehicle.registries.seats;
            const auto helm =
                std::ranges::find_if(seats, [](const auto& entry) { return entry.component->has_linked_steering(); });
            ASSERT_NE(helm, seats.end());
            rig.tick(30);
            const std::string alerts = compose_driver_alerts(*helm->component).c_str();
            if (row.has_capsized)
                EXPECT_EQ(alerts, capsized + std::string(is_editable ? "\n<0>The map can bring it back." : ""));
            else
                EXPECT_EQ(alerts.find("Capsized"), std::string::npos);
        }
}

constexpr const char* fire_alert = "<3>Hull\n<3>On fire\n<0>Put it out with a Fire Extinguisher.";

TEST(driver_alerts, name_a_fire_below_deck_first_until_it_is_out)
{
    propulsion_rig rig;
    get_game_mode_settings().infinite_fuel = true;
    constexpr mm_vec3i seat = {4, 5, 4}, floor = {4, 1, 4}, firebox = {12, 0, 4};
    const c_scene_vehicle& vehicle = rig.spawn(
        vehicle_design().shell({}, {8, 4, 8}).add("seat", seat).add("steam_firebox", firebox).make_static(), {0, 5, 0});
    c_scene_vehicle_body& hull = *vehicle.bodies[0];
    const auto get_alerts = [&](int ticks)
    {
        rig.tick(ticks);
        return std::string(compose_driver_alerts(get_component<c_scene_vehicle_component_seat>(vehicle, seat)).c_str());
    };
    rig.set_input(vehicle, firebox, true);
    EXPECT_EQ(get_alerts(600), "") << "a firebox burns as it should";
    hull.queue_impact(5000, 0, voxel_to_position({0, 1, 4}, hull.centre_of_mass), {}, false, 0.25f);
    hull.fire.ignite_component(hull.simulation, *hull.find_component_at_voxel({4, 0, 4}));
    EXPECT_EQ(get_alerts(11),
              std::string(fire_alert) +
                  "\n<3>Hull\n<3>Damaged near the middle, on the left\n<0>Repair it with a Welding Torch.");
    hull.repair_area({0, 1, 4}, 100, 0.25f);
    hull.fire.extinguish_around(floor);
    EXPECT_EQ(get_alerts(11), "");
}

TEST(driver_alerts, warn_of_missing_coolant_at_once_and_of_heat_long_before_the_damage)
{
    constexpr mm_vec3i starter = {0, 0, -1}, air = {-1, 1, 0}, fuel = {1, 1, 0}, cylinder = {0, 1, 0},
                       seat = {12, 0, 0};
    const struct
    {
        vehicle_design design;
        mm_vec3i hot_part;
        std::vector<mm_vec3i> switches, throttles;
        const char* missing;
        bool catches_fire;
    } cases[] = {
        {vehicle_design().add("engine", {}, "max_force_scale='1' rps_limit='20'").add("shaft_meter", {0, 0, -2}),
         {},
         {{}},
         {{}},
         "\n<3>Coolant not connected",
         true},
        {plants::make_modular_engine(), cylinder, {starter}, {air, fuel}, "\n<3>Coolant Port not connected", false},
    };
    for (const auto& row : cases)
    {
        propulsion_rig rig;
        get_game_mode_settings().infinite_fuel = get_game_mode_settings().infinite_batteries = true;
        get_game_mode_settings().engine_overheating = get_difficulty_settings().vehicle_damage = true;
        const c_scene_vehicle& vehicle =
            rig.spawn(vehicle_design(row.design).add("seat", seat).make_static(), {0, 5, 0});
        for (const mm_vec3i& voxel : row.switches)
            rig.set_input(vehicle, voxel, true);
        for (const mm_vec3i& voxel : row.throttles)
            rig.set_input(vehicle, voxel, 1.0f);
        const auto get_alerts = [&]
        { return compose_driver_alerts(get_component<c_scene_vehicle_component_seat>(vehicle, seat)); };
        const auto& part = get_component(vehicle, row.hot_part);
        const mm_string cold = "<3>" + part.get_name() + row.missing;
        const mm_string hot = cold + "\n<3>Overheating\n<0>Reduce the throttle or add a radiator";
        rig.tick(120);
        EXPECT_EQ(get_alerts(), cold);
        ASSERT_TRUE(rig.run_until([&] { return get_alerts() != cold; }, 20000));
        EXPECT_EQ(get_alerts(), hot);
        rig.tick(300);
        EXPECT_EQ(get_alerts(), hot) << "time to slow down";
        ASSERT_TRUE(rig.run_until([&] { return part.damage != 0; }, 20000));
        rig.tick(2);
        EXPECT_EQ(get_alerts(), (row.catches_fire ? fire_alert + mm_string("\n") : "") + hot +
                                    "\n<3>Needs repair with a Welding Torch");
        get_difficulty_settings().vehicle_damage = false;
        EXPECT_EQ(std::string(get_alerts().c_str()).find("Overheating"), std::string::npos) << "heat is harmless";
    }
}

TEST(driver_alerts, name_the_doors_through_which_the_sea_comes_in)
{
    propulsion_rig rig;
    constexpr mm_vec3i seat = {0, 5, 0}, frame = {6, 4, 4};
    const std::string advice = "\n<3>Open: water comes in\n<0>Close it.";
    const auto get_alerts = [&](const c_scene_vehicle& vehicle, int ticks)
    {
        rig.tick(ticks);
        return std::string(compose_driver_alerts(get_component<c_scene_vehicle_component_seat>(vehicle, seat)).c_str());
    };
    for (const bool is_manual : {false, true})
        for (const bool is_under_water : {false, true})
        {
            c_scene_vehicle& vehicle =
                rig.spawn(vehicle_design()
                              .add(is_manual ? "door_manual_sliding_small" : "hatch", {4, 4, 4}, "custom_name='Bow'")
                              .shell({}, {8, 4, 8})
                              .add("seat", seat)
                              .make_static(),
                          {0, is_under_water ? -2.0 : 0.0, 0});
            auto& door = get_component<c_scene_vehicle_component_door>(vehicle, frame);
            const auto set_open = [&](bool is_open)
            {
                if (auto* const manual = dynamic_cast<c_scene_vehicle_component_door_manual_base*>(&door))
                    manual->set_open(rig.physics, is_open);
                door.open_input.value = !is_manual && is_open;
            };
            EXPECT_EQ(get_alerts(vehicle, 60), "");
            set_open(true);
            EXPECT_EQ(get_alerts(vehicle, 60), is_under_water ? "<3>Bow" + advice : "");
            set_open(false);
            EXPECT_EQ(get_alerts(vehicle, 110), "");
            rig.remove(vehicle);
        }

    c_scene_vehicle& ramp = rig.spawn(make_custom_door().add("seat", seat), {0, -10, 0});
    EXPECT_EQ(get_alerts(ramp, 60), "");
    rig.set_input(ramp, {0, 3, 3}, -1.0f);
    EXPECT_EQ(get_alerts(ramp, 60), "<3>Door" + advice);
}

// Adds the walls, the floor at y = 0 and the deck at y = 4 of a hold around what the design already has. One of the two
// leaves room for a hatch at (4, hatch_height, 4).
static vehicle_design enclose_hold(vehicle_design design, int32_t hatch_height)
{
    for (const int32_t y : {0, 4})
        if (y == hatch_height)
            design.fill({0, y, 0}, {8, y, 2})
                .fill({0, y, 6}, {8, y, 8})
                .fill({0, y, 3}, {2, y, 5})
                .fill({6, y, 3}, {8, y, 5});
        else
            design.fill({0, y, 0}, {8, y, 8});
    return design.fill({0, 1, 0}, {8, 3, 0})
        .fill({0, 1, 8}, {8, 3, 8})
        .fill({0, 1, 1}, {0, 3, 7})
        .fill({8, 1, 1}, {8, 3, 7});
}

TEST(driver_alerts, name_a_flooded_hull_until_the_water_is_out)
{
    constexpr mm_vec3i seat = {0, 5, 0}, hatch = {4, 4, 4}, frame = {6, 4, 4};
    const std::string block = "01_block", port = "fluid_port", tank = "fluid_spawner";
    const struct
    {
        std::string floor; // a part of it; pumps draw from ports
        bool has_hatch, is_open;
        double height;
        float fill;
        bool is_flooded;
    } cases[] = {
        {block, true, false, -2, 0.6f, true},   {block, true, false, -2, 0.1f, false},
        {block, true, true, -20, 1, true},      {block, true, true, 5, 0.6f, true},
        {block, false, false, -2, 0.6f, true},  {port, true, false, -2, 0.6f, true},
        {port, false, false, -2, 0.6f, true},   {tank, true, false, -2, 0.6f, false},
        {tank, false, false, -20, 1.0f, false},
    };
    for (const auto& row : cases)
    {
        SCOPED_TRACE(&row - cases);
        propulsion_rig rig;
        vehicle_design design = vehicle_design().add(row.floor, {4, 0, 4}).add("seat", seat);
        if (row.floor == port)
            design.add("trans_omni", {4, -1, 4}).add("fluid_pump", {4, -1, 2});
        if (row.has_hatch)
            design.add("hatch", hatch);
        design = enclose_hold(design, row.has_hatch ? hatch.y : -1).make_static();
        c_scene_vehicle& vehicle = rig.spawn(design, {0, row.height, 0});
        vehicle.is_editable = false;
        ASSERT_EQ(vehicle.bodies[0]->simulation.compartments.size(), 1u);
        c_vehicle_compartment& room = *vehicle.bodies[0]->simulation.compartments[0];
        const auto get_alerts = [&](float fill)
        {
            room.contents.vol[fluid_sea_water] = room.contents.vol_total = fill * room.capacity;
            room.floodwater = room.contents.vol_total;
            room.update_fill();
            rig.tick(400);
            return compose_driver_alerts(get_component<c_scene_vehicle_component_seat>(vehicle, seat));
        };
        if (row.has_hatch)
            get_component<c_scene_vehicle_component_door>(vehicle, frame).open_input.value = row.is_open;
        const std::string advice = row.floor == port ? "\n<0>Pump the water out."
                                   : row.is_open     ? "\n<0>Close the doors. It has no bilge pump."
                                                     : "\n<0>It has no bilge pump.";
        EXPECT_EQ(get_alerts(row.fill), row.is_flooded ? "<3>Hull\n<3>Flooded" + advice : "");
        vehicle.is_editable = true;
        const std::string way_out = row.floor == port ? advice + "\nOr the map can bring it back."
                                                      : "\n<0>It has no bilge pump, but the map can bring it back dry.";
        EXPECT_EQ(get_alerts(row.fill), row.is_flooded ? "<3>Hull\n<3>Flooded" + way_out : "");
    }
}

TEST(driver_alerts, name_only_what_came_in_through_a_door_that_should_keep_it_out)
{
    constexpr mm_vec3i seat = {0, 5, 0}, port = {1, 0, 3}, pump = {1, -1, 1};
    const auto make_hold = [&](int32_t hatch_height)
    {
        const vehicle_design parts = vehicle_design()
                                         .add("seat", seat)
                                         .add("hatch", {4, hatch_height, 4})
                                         .add("fluid_port", port)
                                         .add("trans_omni", port - mm_vec3i{0, 1, 0})
                                         .add("fluid_pump", pump)
                                         .add("fluid_port", pump - mm_vec3i{0, 0, 1})
                                         .turn("1,0,0,0,0,-1,0,1,0");
        return enclose_hold(parts, hatch_height).make_static();
    };
    constexpr int32_t deck = 4, floor = 0;
    const std::string flooded = "<3>Hull\n<3>Flooded\n<0>";
    const struct
    {
        const char* room;
        int32_t hatch_height;
        bool is_pumped_full; // or else through the hatch
        std::string while_open, afterwards;
    } cases[] = {
        {"hold", deck, false, flooded + "Close the doors, then pump the water out.", flooded + "Pump the water out."},
        {"ballast tank with an inspection hatch", deck, true, "", ""},
        {"wet bay of a submarine", floor, false, "", flooded + "Pump the water out."},
    };
    for (const auto& row : cases)
    {
        SCOPED_TRACE(row.room);
        propulsion_rig rig;
        c_scene_vehicle& vehicle = rig.spawn(make_hold(row.hatch_height), {0, -10, 0});
        vehicle.is_editable = false;
        const c_vehicle_compartment& room = *vehicle.bodies[0]->simulation.compartments[0];
        auto& hatch = get_component<c_scene_vehicle_component_door>(vehicle, {6, row.hatch_height, 4});
        const auto get_alerts = [&](const c_scene_vehicle& with_seat)
        {
            rig.tick(1000);
            return std::string(
                compose_driver_alerts(get_component<c_scene_vehicle_component_seat>(with_seat, seat)).c_str());
        };
        EXPECT_EQ(get_alerts(vehicle), "");
        hatch.open_input.value = !row.is_pumped_full;
        rig.set_input(vehicle, pump, row.is_pumped_full);
        ASSERT_TRUE(rig.run_until([&] { return room.fill > 0.5f; }, 100000));
        EXPECT_EQ(compose_driver_alerts(get_component<c_scene_vehicle_component_seat>(vehicle, seat))
                      .view()
                      .ends_with("<0>Close it, then pump the water out."),
                  !row.is_pumped_full);
        ASSERT_TRUE(rig.run_until([&] { return room.fill > 0.95f; }, 100000));
        EXPECT_EQ(get_alerts(vehicle), row.while_open);
        hatch.open_input.value = false;
        EXPECT_EQ(get_alerts(vehicle), row.afterwards);
        EXPECT_EQ(get_alerts(rig.reload(vehicle)), row.afterwards);
    }
}

TEST(driver_alerts, leave_out_the_engine_where_the_keys_only_work_a_winch)
{
    propulsion_rig rig;
    constexpr mm_vec3i engine = {}, helm = {12, 0, 0}, other = {16, 0, 0}, lamp = {20, 0, 0};
    const vehicle_design design = vehicle_design()
                                      .add("engine", engine, "max_force_scale='1'")
                                      .add("seat", helm)
                                      .add("seat", other)
                                      .add("light_small", lamp)
                                      .link(other, lamp, e_logic_node_type::on_off)
                                      .make_static();
    for (const bool has_helm : {false, true})
    {
        c_scene_vehicle& vehicle = rig.spawn(
            has_helm ? vehicle_design(design).link(helm, engine, e_logic_node_type::number) : design, {0, 5, 0});
        rig.tick(60);
        const auto shows_engine = [&](const mm_vec3i& seat)
        { return !compose_driver_alerts(get_component<c_scene_vehicle_component_seat>(vehicle, seat)).empty(); };
        EXPECT_TRUE(shows_engine(helm));
        EXPECT_EQ(shows_engine(other), !has_helm);
        rig.remove(vehicle);
    }
}

TEST(driver_alerts, say_why_a_gun_does_not_fire_to_those_whose_keys_fire_it)
{
    propulsion_rig rig;
    constexpr mm_vec3i helm = {12, 0, 0}, gunner = {16, 0, 0}, lamp = {20, 0, 0}, gate = {24, 0, 0}, gun = {};
    const c_scene_vehicle& vehicle = rig.spawn(vehicle_design()
                                                   .add("weapon_machine_gun", gun, "custom_name='Bow'")
                                                   .add("seat", helm)
                                                   .add("seat", gunner)
                                                   .add("light_small", lamp)
                                                   .add("gate_not", gate)
                                                   .link(helm, lamp, e_logic_node_type::on_off)
                                                   .link(gunner, gate, e_logic_node_type::on_off)
                                                   .link(gate, gun, e_logic_node_type::on_off)
                                                   .make_static(),
                                               {0, 5, 0});
    rig.tick(1);
    const auto get_alerts = [&](const mm_vec3i& seat)
    { return compose_driver_alerts(get_component<c_scene_vehicle_component_seat>(vehicle, seat)); };
    EXPECT_EQ(get_alerts(gunner), "<3>Bow\n<3>No ammunition");
    get_component<c_scene_vehicle_component_weapon>(vehicle, gun).set_round_count(1);
    EXPECT_EQ(get_alerts(gunner), "");
    get_game_mode_settings().ceasefire = true;
    EXPECT_EQ(get_alerts(gunner), "<3>Bow\n<3>" + get_localized_text(e_text::weapons_disabled));
    EXPECT_EQ(get_alerts(helm), "");
}

TEST(driver_alerts, name_the_damaged_part_that_keeps_the_engine_from_starting)
{
    constexpr mm_vec3i engine = {}, seat = {12, 0, 0}, gate = {20, 0, 0};
    propulsion_rig rig;
    get_game_mode_settings().infinite_fuel = get_game_mode_settings().infinite_batteries = true;
    const c_scene_vehicle& vehicle = rig.spawn(vehicle_design()
                                                   .add("engine", engine, "max_force_scale='1'")
                                                   .add("shaft_meter", {0, 0, -2})
                                                   .add("seat", seat)
                                                   .add("gate_function", gate)
                                                   .link(seat, gate + mm_vec3i{0, 0, 1}, e_logic_node_type::number)
                                                   .link(gate, engine, e_logic_node_type::number)
                                                   .make_static(),
                                               {0, 5, 0});
    const auto get_alerts = [&]
    {
        rig.tick(2);
        return compose_driver_alerts(get_component<c_scene_vehicle_component_seat>(vehicle, seat));
    };
    const mm_string hint = "<3>" + get_component(vehicle, engine).get_name() + "\n<0>Needs throttle, then starter";
    EXPECT_EQ(get_alerts(), hint);
    for (const mm_vec3i& voxel : {engine, seat, gate})
    {
        auto& part = get_component(vehicle, voxel);
        part.set_damage(2);
        EXPECT_EQ(get_alerts(), "<3>" + part.get_name() + "\n<3>Needs repair with a Welding Torch");
        part.set_damage(0);
    }
    EXPECT_EQ(get_alerts(), hint);
}
