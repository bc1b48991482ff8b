// One small vehicle for each kind of machinery. Each is static and has its own limited fuel and power.
#pragma once

#include "support/turned.h"
#include "support/vehicle_rig.h"
#include "vehicle/body/hull/vehicle_hull.h"
#include "vehicle/components/machinery/plants/nuclear.h"

// Rotations, as the images of the x, y and z axes.
namespace rotated
{
inline constexpr const char* upside_down = "1,0,0,0,-1,0,0,0,-1";
inline constexpr const char* top_to_front = "1,0,0,0,0,1,0,-1,0";
inline constexpr const char* top_to_back = "1,0,0,0,0,-1,0,1,0";
} // namespace rotated

namespace plants
{
using namespace rotated;
using enum e_logic_node_type;

// Moves water from the tank at z = -1 to the one at z = 2 while the pump is on.
inline vehicle_design make_pumped_tanks()
{
    return vehicle_design()
        .add("fluid_tank_medium", {0, 0, -1})
        .turn(top_to_back)
        .add("fluid_pump", {})
        .add("fluid_tank_medium", {0, 0, 2}, R"(fill_fraction="0")")
        .turn(top_to_front)
        .add("battery_small", {-1, 0, 0})
        .link({-1, 0, 0}, {}, electric)
        .make_static();
}

// The port in the wall faces the compartment; the pump outside pushes the water through a second port.
inline vehicle_design make_bilge_pump()
{
    return vehicle_design()
        .add("fluid_port", {2, 1, 0})
        .turn(top_to_front)
        .add("fluid_pump", {2, 1, -1})
        .turn(turned::back)
        .add("fluid_port", {2, 1, -3})
        .turn(top_to_back)
        .add("battery_small", {1, 1, -1})
        .link({1, 1, -1}, {2, 1, -1}, electric)
        .shell({0, 0, 0}, {4, 4, 4})
        .make_static();
}

// A diesel tank, an engine with a starter battery, and a generator that charges the battery at (1, 0, -2).
inline vehicle_design make_generator_set()
{
    return vehicle_design()
        .add("engine", {}, R"(max_force_scale="1" rps_limit="12")")
        .add("fluid_tank_medium", {-2, 0, 0}, R"(fill_fraction="0")")
        .turn("0,1,0,-1,0,0,0,0,1")
        .add("fluid_port", {0, 2, 0})
        .add("fluid_port", {2, 0, -1})
        .turn("0,-1,0,1,0,0,0,0,1")
        .add("generator_small", {0, 0, -2})
        .turn(turned::back)
        .add("battery_large", {0, -3, 0})
        .add("battery_small", {1, 0, -2})
        .link({0, -3, 0}, {}, electric)
        .link({1, 0, -2}, {0, 0, -2}, electric)
        .make_static();
}

// The meter at (0, 3, 3) shows the speed of the piston's shaft.
inline vehicle_design make_steam_engine()
{
    return vehicle_design()
        .add("steam_firebox", {0, -1, 0})
        .add("coal_duct", {1, -1, 0})
        .add("steam_boiler", {}, R"(fill_fraction="0.2")")
        .add("steam_piston", {0, 2, 2})
        .add("shaft_meter", {0, 3, 3})
        .make_static();
}

// A fuel rod in a closed compartment.
inline vehicle_design make_reactor()
{
    return vehicle_design().add("reactor_fuel_rod", {2, 0, 2}).shell({0, 0, 0}, {4, 4, 4}).make_static();
}

// Floods the compartment with coolant and fuels the rod.
inline void start_reactor(const c_scene_vehicle& vehicle)
{
    auto& rod = get_component<c_scene_vehicle_component_nuclear>(vehicle, {2, 0, 2});
    rod.fuel_level = 1;
    rod.compartment->contents.vol[fluid_fresh_water] = rod.compartment->contents.vol_total = 30;
    rod.compartment->update_fill();
}

// The meter at (0, 0, 2) shows its speed.
inline vehicle_design make_modular_engine()
{
    return vehicle_design()
        .add("engine_starter", {0, 0, -1})
        .add("engine_crankshaft", {})
        .add("engine_drive", {0, 0, 1})
        .add("shaft_meter", {0, 0, 2})
        .add("engine_cylinder", {0, 1, 0})
        .add("engine_air_intake", {-1, 1, 0})
        .add("fluid_port", {-1, 2, 0})
        .add("engine_exhaust", {0, 2, 0})
        .add("engine_fuel_intake", {1, 1, 0})
        .add("fluid_tank_medium", {1, 2, 0}, R"(fluid_type="1")")
        .add("battery_small", {1, 0, -1})
        .link({1, 0, -1}, {0, 0, -1}, electric)
        .make_static();
}

inline vehicle_design make_pumpjack()
{
    return vehicle_design()
        .add("oil_rig_well_head", {0, -2, 0})
        .add("oil_rig_pumpjack_a", {})
        .next_body()
        .add("oil_rig_pumpjack_b", {0, 3, 0})
        .make_static();
}

// An autocannon that aims upward, with a drum at (2, 0, 0).
inline vehicle_design make_gun()
{
    return vehicle_design()
        .add("weapon_autocannon_light", {})
        .add("weapon_barrel", {0, 5, 0})
        .add("weapon_muzzle", {0, 9, 0})
        .add("weapon_belt", {1, 0, 0})
        .add("weapon_drum", {2, 0, 0}, R"(property_ammo_damage="3")")
        .make_static();
}

inline vehicle_design make_radio_post()
{
    return vehicle_design()
        .add("radio_small", {})
        .add("battery_small", {1, 0, 0})
        .link({1, 0, 0}, {}, electric)
        .make_static();
}

// A car of 6 m, whose x axis points along the track, with a coupling at each end and a battery for them.
inline vehicle_design make_rail_car(std::initializer_list<int32_t> axles)
{
    constexpr const char *top_ahead = "0,-1,0,1,0,0,0,0,1", *top_astern = "0,1,0,-1,0,0,0,0,1";
    constexpr mm_vec3i magnets_on = {4, 2, 0}, battery = {4, 2, 1};
    vehicle_design car;
    for (const int32_t x : axles)
        car.add("train_wheels", {x, 0, 0}).turn(upside_down);
    car.add("connector_small", {12, 1, 0}).turn(top_ahead).add("connector_small", {-12, 1, 0}).turn(top_astern);
    car.add("gate_constant_on", magnets_on).add("battery_small", battery);
    for (const int32_t x : {-12, 12})
        car.link(magnets_on, {x, 1, 0}, on_off).link(battery, {x, 1, 0}, electric);
    return car.fill({-10, 1, -2}, {10, 1, 2});
}

} // namespace plants
