// The vehicles of the fleet benchmark. They work without unlimited fuel or batteries.
#pragma once

#include "support/microcontroller_xml.h"
#include "support/turned.h"
#include "vehicle/components/machinery/plant_designs.h"

namespace fleet_vehicles
{
using namespace rotated;
using enum e_logic_node_type;

inline constexpr const char* top_to_left = "0,1,0,-1,0,0,0,0,1";
inline constexpr const char* top_to_right = "0,-1,0,1,0,0,0,0,1";

// Returns XML for the values of a component's first logic inputs.
inline std::string make_inputs(std::initializer_list<const char*> values)
{
    std::string text = "<logic_slots>";
    for (const char* const value : values)
        text += std::string("<slot value='") + value + "'/>";
    return text + "</logic_slots>";
}

// Adds an engine at full throttle with what it needs: a tank of diesel at its left, air, an exhaust, and a battery for
// its starter.
inline void add_engine(vehicle_design& design, const mm_vec3i& engine, const std::string& max_rps,
                       const mm_vec3i& battery)
{
    design.add("engine", engine, "max_force_scale='1' rps_limit='" + max_rps + "'", make_inputs({"1", "true"}))
        .add("fluid_tank_small", engine + mm_vec3i{-2, -1, -1}, "fluid_type='1'")
        .turn(top_to_left)
        .add("fluid_port", engine + mm_vec3i{0, 2, 0})
        .add("fluid_port", engine + mm_vec3i{2, 0, -1})
        .turn(top_to_right)
        .add("battery_small", battery)
        .link(battery, engine, electric);
}

// A closed hull of 1,170 blocks. The engine on its deck drives two propellers and a generator through a gearbox, and a
// radiator cools it. One pump keeps the engine's tank full, another one drains the hull. There are also a rudder, two
// doors, a pivot, a ring of 100 logic blocks and two scripts.
inline std::string make_boat()
{
    constexpr mm_vec3i engine = {0, 7, -5}, battery = {4, 6, -5}, generator = {0, 7, -14}, rudder = {0, 0, -17},
                       transfer_pump = {-4, 6, -4}, bilge_pump = {0, 4, 13};
    vehicle_design boat;
    add_engine(boat, engine, "12", battery);

    boat.add("gearbox", {0, 7, -7}, "gear_ratio_1='0'")
        .turn(turned::back)
        .fill({0, 7, -12}, {0, 7, -8}, "trans_straight");
    boat.fill({0, -1, -13}, {0, 7, -13}, "trans_omni").add("trans_omni", {-1, -1, -13}).add("trans_omni", {1, -1, -13});
    for (const int x : {-1, 1})
        boat.add("propeller", {x, -1, -14}).turn(top_to_back);
    boat.add("generator_small", generator).turn(turned::back).link(battery, generator, electric);
    boat.fill({0, 1, -17}, {0, 1, -14}).add("rudder", rudder).turn(upside_down).link(battery, rudder, electric);

    boat.add("radiator", {1, 6, -3}).fill({-1, 6, -1}, {1, 6, -1}, "trans_omni");
    boat.fill({-1, 6, -3}, {-1, 6, -2}, "trans_straight");

    boat.add("fluid_tank_medium", {-4, 6, -3}, "fluid_type='1'").turn("-1,0,0,0,0,1,0,1,0"); // its port faces astern
    boat.add("fluid_pump", transfer_pump, "", make_inputs({"true"})).turn(turned::back);
    boat.add("trans_omni", {-4, 6, -6}).link(battery, transfer_pump, electric);

    boat.add("fluid_port", {0, 4, 12}).turn(top_to_back).add("fluid_pump", bilge_pump, "", make_inputs({"true"}));
    boat.add("fluid_port", {0, 4, 15}).turn(top_to_front).link(battery, bilge_pump, electric);

    const std::string script = "function onTick() output.setNumber(1, input.getNumber(1) + 1) end";
    for (const int x : {-6, 6})
        boat.add("microprocessor", {x, 1, 0}, "", script_microcontroller_xml(script))
            .add("door", {x, 10, 6}, "", make_inputs({"true"}))
            .link(battery, {x, 6, 4}, electric);

    const auto get_gate = [](int i) { return mm_vec3i{i % 10 - 5, 1, i / 10 % 10 * 2 - 10}; };
    for (int i = 0; i < 100; ++i)
        boat.add("gate_not", get_gate(i)).link(get_gate(i), get_gate(i + 1) + mm_vec3i{0, 0, 1}, on_off);

    boat.shell({-8, 0, -12}, {8, 5, 12}).add("multibody_pivot_a", {0, 7, 8});
    return boat.next_body().add("multibody_pivot_b", {0, 8, 8}).add("01_block", {0, 9, 8}).to_xml();
}

// A car that drives in circles.
inline std::string make_car()
{
    vehicle_design car;
    add_engine(car, {0, 3, 0}, "6", {3, 2, 2});
    car.fill({0, 0, -2}, {0, 3, -2}, "trans_omni").fill({0, 0, -5}, {0, 0, 5}, "trans_omni");
    for (const int z : {-5, 5})
    {
        car.fill({-3, 0, z}, {3, 0, z}, "trans_omni");
        for (const int x : {-4, 4})
        {
            const char* const steering = z < 0 ? "0" : "0.8";
            car.add("wheel_advanced_3_sus", {x, 0, z}, "", make_inputs({"false", "0", steering}));
            car.turn("0,0,-1,-1,0,0,0,1,0").mirror(x < 0 ? 0 : 2);
        }
    }
    return car.fill({-3, 0, -7}, {3, 1, 7}).to_xml();
}
} // namespace fleet_vehicles
