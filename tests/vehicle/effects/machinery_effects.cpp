// Fluids, electricity, power plants, weapons and other machinery.
#include "effects.h"

#include "environment/hazards/hazards.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "network/requests/equipment_requests.h"
#include "scene/track_graph.h"
#include "scene/world_clock.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/components/machinery/electric.h"
#include "vehicle/components/machinery/machinery_registry.h"
#include "vehicle/components/machinery/plants/machinery_groups.h"
#include "vehicle/components/machinery/plants/nuclear.h"
#include "vehicle/components/machinery/plants/steam.h"
#include "vehicle/components/machinery/plants/train.h"
#include "vehicle/components/machinery/tool.h"
#include "vehicle/components/machinery/torque.h"
#include "vehicle/components/machinery/water.h"
#include "world_objects/weapons/projectiles.h"

namespace
{
using namespace effects;
using enum e_logic_node_type;
constexpr const char* down = "1,0,0,0,-1,0,0,0,-1";
constexpr const char* forward_down = "1,0,0,0,0,1,0,-1,0";

void limit_supplies()
{
    c_game_mode_settings& rules = get_game_mode_settings();
    rules.infinite_batteries = rules.infinite_fuel = rules.infinite_ammo = false;
    rules.infinite_money = true;
}

// ---- Fluids ----

double get_tank_volume(propulsion_rig& rig, const std::string& part)
{
    const c_scene_vehicle& vehicle = spawn_fixed(rig, vehicle_design().add(part, {}));
    rig.tick(2);
    return rig.get_output<float>(vehicle, part == "fluid_tank_small" ? mm_vec3i{0, 1, 0} : mm_vec3i{});
}

// Returns the flow in liters per second from a tank through an open part into the tank below it.
double get_flow_down(propulsion_rig& rig, const std::string& part)
{
    limit_supplies();
    const c_scene_vehicle& vehicle = spawn_fixed(rig, vehicle_design()
                                                          .add("fluid_tank_medium", {0, 1, 0})
                                                          .add(part, {})
                                                          .turn(forward_down)
                                                          .add("fluid_tank_medium", {0, -1, 0}, R"(fill_fraction="0")")
                                                          .turn(down)
                                                          .add("battery_small", {-1, 0, 0})
                                                          .link({-1, 0, 0}, {}, electric));
    auto& valve = get_component<c_machinery_component>(vehicle, {});
    for (auto& input : valve.bool_inputs)
        input.value = true;
    for (auto& input : valve.number_inputs)
        input.value = 1;
    if (part.ends_with("manual"))
        valve.use(true, {}, false);
    rig.tick(60);
    const float before = rig.get_output<float>(vehicle, {0, -1, 0});
    rig.tick(120);
    return (rig.get_output<float>(vehicle, {0, -1, 0}) - before) / 2;
}

// Returns the flow in liters per second between two tanks at one height.
double get_pumped_flow(propulsion_rig& rig, const std::string& part)
{
    limit_supplies();
    const bool is_long = part != "fluid_pump_manual";
    const c_scene_vehicle& vehicle =
        spawn_fixed(rig, vehicle_design()
                             .add("fluid_tank_medium", {0, 0, -1})
                             .turn("1,0,0,0,0,-1,0,1,0")
                             .add(part, {})
                             .add("fluid_tank_medium", {0, 0, is_long ? 2 : 1}, R"(fill_fraction="0")")
                             .turn(forward_down)
                             .add("battery_small", {-1, 0, 0})
                             .link({-1, 0, 0}, {}, electric));
    if (is_long)
        rig.set_input(vehicle, {}, true);
    else
        get_component<c_machinery_component>(vehicle, {}).use(true, {}, false);
    rig.tick(60);
    const float before = rig.get_output<float>(vehicle, {0, 0, is_long ? 2 : 1});
    rig.tick(300);
    return (rig.get_output<float>(vehicle, {0, 0, is_long ? 2 : 1}) - before) / 5;
}

// Returns the height in meters to which it presses water from the sea.
double get_pumped_height(propulsion_rig& rig, const std::string& part)
{
    return find_most(
        {5, 10, 20, 30, 40, 50, 60, 70, 80, 90, 100, 120},
        [&](double height)
        {
            constexpr int32_t bottom = -240; // designs reach from -255 to 255
            const auto top = bottom + static_cast<int32_t>(height * 4);
            c_scene_vehicle& vehicle = rig.spawn(vehicle_design()
                                                     .add("fluid_port", {0, bottom - 1, 0})
                                                     .turn(down)
                                                     .add(part, {0, bottom, 0})
                                                     .turn("1,0,0,0,0,-1,0,1,0")
                                                     .fill({0, bottom + 2, 0}, {0, top - 1, 0}, "trans_omni")
                                                     .add("fluid_tank_medium", {0, top, 0}, R"(fill_fraction="0")")
                                                     .make_static(),
                                                 {3000, -0.5 - 0.25 * bottom, 0});
            rig.set_input(vehicle, {0, bottom, 0}, true);
            rig.tick(3600);
            const float amount =
                get_component<c_scene_vehicle_component_water>(vehicle, {0, top, 0}).contents.vol[fluid_sea_water];
            rig.remove(vehicle);
            return amount > 1;
        });
}

// Returns the liters of sea water per second that enter an empty tank 2 m below the surface.
double get_flow_from_sea(propulsion_rig& rig, const std::string& part)
{
    const c_scene_vehicle& vehicle = rig.spawn(vehicle_design()
                                                   .add(part, {0, 1, 0})
                                                   .add("fluid_tank_medium", {}, R"(fill_fraction="0")")
                                                   .turn(down)
                                                   .make_static(),
                                               {3000, -2, 0});
    rig.tick(300);
    return get_component<c_scene_vehicle_component_water>(vehicle, {}).contents.vol[fluid_sea_water] * 10 / 5;
}

// Returns the volume in liters of a room of 1 m3 as a tank.
double get_room_volume(propulsion_rig& rig, const std::string& part)
{
    const c_scene_vehicle& vehicle = spawn_fixed(rig, vehicle_design().add(part, {2, 0, 2}).shell({}, {5, 5, 5}));
    rig.tick(60);
    return rig.get_output<float>(vehicle, {2, 0, 2});
}

// ---- Electricity and shafts ----

// Returns the charge in kJ, as a load of 3 kW measures it.
double get_charge_capacity(propulsion_rig& rig, const std::string& part)
{
    limit_supplies();
    const c_scene_vehicle& vehicle =
        spawn_fixed(rig, vehicle_design().add(part, {}).add("sensor_radar", {6, 0, 0}).link({}, {6, 0, 0}, electric));
    rig.tick(60);
    const float before = rig.get_output<float>(vehicle, {});
    rig.tick(300);
    return 5 * 6 / (before - rig.get_output<float>(vehicle, {}));
}

// Returns the supply of a lamp behind a closed switch.
double get_switched_supply(propulsion_rig& rig, const std::string& part)
{
    limit_supplies();
    const c_scene_vehicle& vehicle = spawn_fixed(rig, vehicle_design()
                                                          .add("battery_small", {0, 0, -1})
                                                          .add(part, {})
                                                          .add("motor_small", {0, 0, 4})
                                                          .link({0, 0, -1}, {}, electric)
                                                          .link({0, 0, 4}, {0, 0, 1}, electric));
    auto& breaker = get_component<c_machinery_component>(vehicle, {});
    if (breaker.bool_inputs.empty())
        breaker.use(true, {}, false);
    else
        breaker.bool_inputs[0].value = true;
    rig.tick(10);
    return get_component<c_machinery_component>(vehicle, {0, 0, 4}).electrics[0].supply;
}

// Adds a shaft at z, on which `count` large motors without a throttle are a flywheel.
void add_flywheel(vehicle_design& design, int32_t z, int32_t count)
{
    for (int32_t x = 0; x < count; ++x)
        design.add("trans_omni", {x, 0, z}).add("motor_large", {x, 0, z + 1});
}

// Returns the greatest power in kW with which the flywheel gains speed.
double get_shaft_power(propulsion_rig& rig, const c_scene_vehicle& vehicle, int32_t z, int32_t count, int ticks = 1800)
{
    const c_vehicle_torque_slot& shaft = get_component<c_machinery_component>(vehicle, {0, 0, z + 1}).shafts[0];
    constexpr float motor_inertia = 10;
    double most = 0;
    for (int i = 0; i < ticks / 5; ++i)
    {
        const double before = shaft.flow;
        rig.tick(5);
        most = std::max(most,
                        (shaft.flow * shaft.flow - before * before) / 2 * motor_inertia * count * charge_per_work * 12);
    }
    return most;
}

double get_engine_power(propulsion_rig& rig, const std::string& part)
{
    vehicle_design design;
    design.add(part, {0, 0, -2}, R"(max_force_scale="1" rps_limit="20")").turn(turned::back);
    add_flywheel(design, 0, 40);
    const c_scene_vehicle& vehicle = spawn_fixed(rig, design);
    rig.set_input(vehicle, {0, 0, -2}, 1.0f);
    rig.set_input(vehicle, {0, 0, -2}, true);
    return get_shaft_power(rig, vehicle, 0, 40);
}

double get_motor_power(propulsion_rig& rig, const std::string& part)
{
    const int32_t count = part == "motor_small" ? 1 : 10;
    vehicle_design design;
    design.add(part, {0, 0, -1}).turn(turned::back);
    add_flywheel(design, 0, count);
    const c_scene_vehicle& vehicle = spawn_fixed(rig, design);
    rig.set_input(vehicle, {0, 0, -1}, 1.0f);
    return get_shaft_power(rig, vehicle, 0, count);
}

double get_turbine_power(propulsion_rig& rig, const std::string&)
{
    vehicle_design design;
    design.add("jet_engine_intake_small", {0, -3, -2})
        .turn(turned::upside_down)
        .add("jet_engine_compressor", {0, -2, -2})
        .add("jet_engine_combustion_chamber", {0, -1, -2})
        .add("jet_engine_turbine_small", {0, 0, -2})
        .turn("0,0,-1,0,1,0,1,0,0")
        .add("jet_engine_exhaust_basic", {0, 1, -2});
    add_flywheel(design, 0, 40);
    const c_scene_vehicle& vehicle = spawn_fixed(rig, design);
    rig.set_input(vehicle, {0, -2, -2}, true);
    rig.set_input(vehicle, {0, -1, -2}, 1.0f);
    return get_shaft_power(rig, vehicle, 0, 40, 7200);
}

// Returns the electric power in kW at 20 revolutions per second, or at noon.
double get_generated_power(propulsion_rig& rig, const std::string& part)
{
    limit_supplies();
    vehicle_design design;
    design.add(part, {});
    if (part != "solar_cell")
        design.add("trans_omni", {0, 0, -1})
            .add("motor_large", {0, 0, -2})
            .turn(turned::back)
            .add("motor_large", {0, 1, -1})
            .turn(turned::y_to_minus_z)
            .add("battery_large", {4, 0, -3})
            .link({4, 0, -3}, {0, 0, -2}, electric)
            .link({4, 0, -3}, {0, 1, -1}, electric);
    design.add("battery_small", {2, 0, 3}).link({2, 0, 3}, {}, electric);
    const c_scene_vehicle& vehicle = spawn_fixed(rig, design);
    auto& battery = get_component<c_scene_vehicle_component_electric>(vehicle, {2, 0, 3});
    battery.set_charge(0);
    if (part != "solar_cell")
        for (const mm_vec3i& motor : {mm_vec3i{0, 0, -2}, {0, 1, -1}})
            rig.set_input(vehicle, motor, 1.0f);
    rig.scene.clock->prepare();
    rig.scene.clock->set_time_from_fraction(0.5f);
    rig.tick(600);
    const float before = battery.get_charge();
    rig.tick(600);
    return (battery.get_charge() - before) * 1600 / 10;
}

// Returns the speed behind the part, for one of 1 before it.
double get_passed_speed(propulsion_rig& rig, const std::string& part)
{
    vehicle_design design;
    design.add("motor_large", {0, 0, -1}).turn(turned::back).add(part, {}, R"(gear_ratio_1="7")");
    design.add("shaft_meter", {0, 0, 1});
    const c_scene_vehicle& vehicle = spawn_fixed(rig, design);
    rig.set_input(vehicle, {0, 0, -1}, 0.5f);
    if (part == "clutch")
        rig.set_input(vehicle, {}, 1.0f);
    rig.tick(900);
    return rig.get_output<float>(vehicle, {0, 0, 1}) /
           get_component<c_machinery_component>(vehicle, {0, 0, -1}).shafts[0].flow;
}

double get_metered_speed(propulsion_rig& rig, const std::string& part)
{
    const c_scene_vehicle& vehicle =
        spawn_fixed(rig, vehicle_design().add("motor_small", {0, 0, -1}).turn(turned::back).add(part, {}));
    rig.set_input(vehicle, {0, 0, -1}, 1.0f);
    rig.tick(900);
    return rig.get_output<float>(vehicle, {});
}

double get_crank_speed(propulsion_rig& rig, const std::string& part)
{
    const c_scene_vehicle& vehicle =
        spawn_fixed(rig, vehicle_design().add(part, {}).turn(turned::back).add("shaft_meter", {0, 0, 1}));
    get_component<c_scene_vehicle_component_torque>(vehicle, {}).use(true, {}, false);
    rig.tick(600);
    return std::abs(rig.get_output<float>(vehicle, {0, 0, 1}));
}

// ---- Power plants ----

double get_cylinder_power(propulsion_rig& rig, const std::string&)
{
    constexpr int32_t cylinders = 2;
    vehicle_design design;
    design.add("engine_starter", {0, 0, -4})
        .add("engine_air_intake", {-1, 1, -3})
        .add("fluid_port", {-1, 2, -3})
        .add("engine_fuel_intake", {1, 1, -3})
        .add("fluid_tank_small", {1, 3, -4}, R"(fluid_type="1")")
        .add("trans_straight", {1, 2, -3})
        .turn(forward_down)
        .add("engine_exhaust", {0, 2, -3})
        .add("engine_drive", {0, 0, -1});
    for (int32_t z = -3; z < -3 + cylinders; ++z)
        design.add("engine_crankshaft", {0, 0, z}).add("engine_cylinder", {0, 1, z});
    add_flywheel(design, 0, 10);
    const c_scene_vehicle& vehicle = spawn_fixed(rig, design);
    rig.set_input(vehicle, {-1, 1, -3}, 1.0f);
    rig.set_input(vehicle, {1, 1, -3}, 1.0f);
    get_component<c_scene_vehicle_component_water>(vehicle, {1, 3, -4}).set_level(12, fluid_diesel);
    rig.set_input(vehicle, {0, 0, -4}, true);
    rig.tick(300);
    return get_shaft_power(rig, vehicle, 0, 10) / cylinders;
}

double get_steam_power(propulsion_rig& rig, const std::string& part)
{
    vehicle_design design;
    if (part == "steam_piston")
        design.add("steam_firebox", {0, -4, -3})
            .add("coal_duct", {1, -4, -3})
            .add("coal_hopper", {2, -4, -3})
            .add("steam_boiler", {0, -3, -3})
            .add(part, {0, -1, -1});
    else
        design.add("steam_firebox", {0, -3, -5})
            .add("coal_duct", {1, -3, -5})
            .add("coal_hopper", {2, -3, -5})
            .add("steam_boiler", {0, -2, -5})
            .fill({0, 0, -3}, {0, 1, -3}, "trans_omni")
            .add("trans_omni", {0, 1, -2})
            .add(part, {0, 0, -2});
    design.add("clutch", {0, 0, 0});
    add_flywheel(design, 1, 100);
    const c_scene_vehicle& vehicle = spawn_fixed(rig, design);
    vehicle.coal_islands[0]->amount[0] = 12;
    rig.set_input(vehicle, {0, part == "steam_piston" ? -4 : -3, part == "steam_piston" ? -3 : -5}, true);
    rig.tick(9000); // until the boiler is hot
    rig.set_input(vehicle, {0, 0, 0}, 1.0f);
    rig.tick(10);
    return get_shaft_power(rig, vehicle, 1, 100, 1800);
}

// Returns the units of coal or ore that it holds.
double get_coal_capacity(propulsion_rig& rig, const std::string& part)
{
    return spawn_fixed(rig, vehicle_design().add(part, {})).coal_islands[0]->capacity;
}

double get_smelting_time(propulsion_rig& rig, const std::string& part)
{
    const c_scene_vehicle& vehicle =
        spawn_fixed(rig, vehicle_design().add(part, {}, R"(convert_type="2")").add("coal_hopper", {2, 0, 0}));
    auto& amount = vehicle.coal_islands[0]->amount;
    amount[2] = 1;
    rig.set_input(vehicle, {}, true);
    int ticks = 0;
    for (; amount[8] == 0 && ticks < 6000; ++ticks)
        rig.tick();
    return ticks / 60.0;
}

// Returns the heat in kW that goes into the water of its compartment, beside a control rod or not.
double get_reactor_power(propulsion_rig& rig, const std::string&)
{
    const c_scene_vehicle& vehicle =
        spawn_fixed(rig, vehicle_design().add("reactor_fuel_rod", {2, 0, 2}).shell({}, {6, 6, 6}));
    auto& rod = get_component<c_scene_vehicle_component_nuclear>(vehicle, {2, 0, 2});
    rod.fuel_level = 1;
    c_vehicle_fluid_contents& water = rod.compartment->contents;
    water.vol[fluid_fresh_water] = water.vol_total = 100; // 1,000 kg
    water.temp = 20;
    rod.compartment->update_fill();
    rig.tick(9000);
    const float before = water.temp;
    rig.tick(600);
    return (water.temp - before) * 1000 * 4.2 / 10;
}

// ---- Weapons ----

vehicle_design make_gun_with_feed(const std::string& part)
{
    const std::string guns[] = {"weapon_machine_gun", "weapon_autocannon_light", "weapon_autocannon_rotary",
                                "weapon_autocannon_heavy"};
    vehicle_design design;
    design.add(part, {});
    const auto kind = std::ranges::find(guns, part);
    if (kind != std::end(guns))
        return design.add("weapon_drum", {1, 0, 0},
                          "property_ammo_type=\"" + std::to_string(6 + (kind - std::begin(guns))) + "\"");
    const std::string loader = part == "weapon_cannon_battle"  ? "weapon_shell_loader"
                               : part == "weapon_cannon_siege" ? "weapon_shell_loader_siege"
                                                               : "weapon_shell_loader_artillery";
    return design.fill({1, 0, 0}, {10, 0, 0}, loader);
}

double get_muzzle_velocity(propulsion_rig& rig, const std::string& part)
{
    limit_supplies();
    const c_scene_vehicle& vehicle =
        spawn_fixed(rig, part == "weapon_rocket_launcher" ? vehicle_design().add(part, {}) : make_gun_with_feed(part));
    rig.set_input(vehicle, {}, true);
    if (!rig.run_until([&] { return !rig.scene.projectiles->projectiles.empty(); }, 900))
        return 0;
    return vec3d_length(rig.scene.projectiles->projectiles[0].velocity);
}

// Returns the rounds per minute.
double get_fire_rate(propulsion_rig& rig, const std::string& part)
{
    limit_supplies();
    const c_scene_vehicle& vehicle = spawn_fixed(rig, make_gun_with_feed(part));
    rig.tick(120);
    const auto& shots = rig.scene.projectiles->projectiles;
    rig.set_input(vehicle, {}, true);
    if (!rig.run_until([&] { return !shots.empty(); }, 900))
        return 0;
    const size_t first = shots.size();
    int ticks = 0;
    while (shots.size() < first + 4 && ++ticks < 6000)
        rig.tick();
    return static_cast<double>(shots.size() - first) * 3600 / ticks;
}

double get_stored_rounds(propulsion_rig& rig, const std::string& part)
{
    limit_supplies();
    const c_scene_vehicle& vehicle = spawn_fixed(rig, vehicle_design().add(part, {}));
    rig.tick(2);
    return rig.get_output<float>(vehicle, {});
}

double get_flare_speed(propulsion_rig& rig, const std::string& part)
{
    const c_scene_vehicle& vehicle = spawn_fixed(rig, vehicle_design().add(part, {}));
    rig.set_input(vehicle, {}, true);
    rig.tick(2);
    for (std::unique_ptr<c_client_to_server_request> request; rig.network.requests.pop(request);)
        if (const auto* const flare = dynamic_cast<const c_client_to_server_request_launch_flare*>(request.get()))
            return vec3_length(flare->velocity);
    return 0;
}

// ---- Others ----

// Returns the greatest distance in meters at which a signal arrives.
double get_radio_range(propulsion_rig& rig, const std::string& part)
{
    const std::string sender = part == "radio_video_receiver" ? "radio_video_transmitter" : part;
    const std::string receiver = part == "radio_video_transmitter" ? "radio_video_receiver" : part;
    const c_scene_vehicle& mast = spawn_fixed(rig, vehicle_design().add(sender, {}));
    if (sender != "radio_video_transmitter")
        rig.set_input(mast, {}, true);
    return find_most({50, 100, 150, 190, 250, 400, 1000, 2000, 3000, 4000, 4900, 5500, 8000, 12000},
                     [&](double distance)
                     {
                         c_scene_vehicle& other = spawn_fixed(rig, vehicle_design().add(receiver, {}),
                                                              in_the_air + mm_vec3d{distance, 0, 0});
                         rig.tick(3);
                         const bool is_heard = rig.get_output<float>(other, {0, 0, 1}) > 0;
                         rig.remove(other);
                         return is_heard;
                     });
}

double get_tool_reach(propulsion_rig& rig, const std::string& part)
{
    const c_scene_vehicle& vehicle = spawn_fixed(rig, vehicle_design().add(part, {}));
    rig.set_input(vehicle, {}, true);
    rig.tick(2);
    const c_vehicle_tool_ray& tool = *rig.scene.machinery->tool_rays.back();
    return tool.pressed ? vec3d_distance(tool.ray.from, tool.ray.to) : 0;
}

// Returns the liters of oil for each meter that its pumpjack is lifted.
double get_oil_per_stroke(propulsion_rig& rig, const std::string& part)
{
    add_oil_deposit(in_the_air, *rig.scene.env_data, 10000, 50);
    const c_scene_vehicle& vehicle = spawn_fixed(rig, vehicle_design()
                                                          .add(part, {0, -2, 0})
                                                          .add("oil_rig_pumpjack_a", {})
                                                          .next_body()
                                                          .add("oil_rig_pumpjack_b", {0, 3, 0}));
    rig.tick(600);
    const float before = rig.scene.env_data->oil_deposits[0].oil;
    mm_mat4d lifted = object_of(vehicle, 1).transform;
    lifted.columns[3].xyz.y += 0.9;
    rig.physics.set_activate(&object_of(vehicle, 1));
    rig.physics.set_transform(&object_of(vehicle, 1), lifted);
    rig.tick(600);
    return (before - rig.scene.env_data->oil_deposits[0].oil) * 10 / 0.9;
}

// Returns the speed in m/s of a train of 1 t with a Large Electric Motor after a minute.
double get_train_speed(propulsion_rig& rig, const std::string& part)
{
    c_scene_track_graph& tracks = *rig.scene.track_graph;
    tracks.add_node({-2000, 20, 0});
    tracks.add_node({2000, 20, 0});
    tracks.add_edge(0, 1);
    tracks.finish_edges();
    c_scene_vehicle& train =
        rig.spawn(vehicle_design().add(part, {}).turn(down).add("motor_large", {0, 0, 1}), {0, 20.8, 0});
    set_vehicle_mass(rig, train, 1000);
    rig.set_input(train, {0, 0, 1}, 1.0f);
    rig.tick(3600);
    return speed_of(train);
}

// Returns the share of a shaft's speed behind 20 pieces.
double get_pipe_speed(propulsion_rig& rig, const std::string& part)
{
    vehicle_design design;
    design.add("motor_small", {0, 0, -1}).turn(turned::back).fill({}, {0, 0, 19}, part).add("shaft_meter", {0, 0, 20});
    const c_scene_vehicle& vehicle = spawn_fixed(rig, design);
    rig.set_input(vehicle, {0, 0, -1}, 1.0f);
    rig.tick(900);
    return rig.get_output<float>(vehicle, {0, 0, 20}) /
           get_component<c_machinery_component>(vehicle, {0, 0, -1}).shafts[0].flow;
}

constexpr component_effect machinery_rows[] = {
    {"fluid_tank_small", "volume", "l", 100, 125, get_tank_volume},
    {"fluid_tank_medium", "volume", "l", 800, 1000, get_tank_volume},
    {"fluid_tank_pressure", "volume", "l", 25, 35, get_tank_volume},
    {"fluid_spawner", "volume of a room of 1 m3", "l", 900, 1050, get_room_volume},
    {"fluid_valve", "flow to a tank below", "l/s", 5, 300, get_flow_down},
    {"fluid_valve_variable", "flow to a tank below", "l/s", 5, 300, get_flow_down},
    {"fluid_valve_manual", "flow to a tank below", "l/s", 5, 300, get_flow_down},
    {"fluid_filter", "flow to a tank below", "l/s", 5, 300, get_flow_down},
    {"fluid_port", "flow into a tank 2 m below the sea", "l/s", 1, 100, get_flow_from_sea},
    {"fluid_pump_manual", "flow", "l/s", 0.3, 5, get_pumped_flow},
    {"fluid_pump", "flow", "l/s", 5, 100, get_pumped_flow},
    {"fluid_pump_large", "flow", "l/s", 5, 100, get_pumped_flow},
    {"fluid_pump", "height that it pumps to", "m", 40, 70, get_pumped_height},
    {"fluid_pump_large", "height that it pumps to", "m", 60, 100, get_pumped_height},

    {"battery_small", "charge", "kJ", 1000, 2500, get_charge_capacity},
    {"battery_large", "charge", "kJ", 15000, 36000, get_charge_capacity},
    {"circuit_breaker", "supply behind it", "", 0.9, 1, get_switched_supply},
    {"electric_relay", "supply behind it", "", 0.9, 1, get_switched_supply},
    {"generator_small", "power at 20 rps", "kW", 1, 3, get_generated_power},
    {"generator_large", "power at 20 rps", "kW", 25, 50, get_generated_power},
    {"solar_cell", "power at noon", "kW", 0.05, 0.15, get_generated_power},
    {"motor_small", "power", "kW", 1.5, 4, get_motor_power},
    {"motor_large", "power", "kW", 25, 50, get_motor_power},
    {"engine", "power with a limit of 20 rps", "kW", 120, 300, get_engine_power},
    {"engine_diesel", "power with a limit of 20 rps", "kW", 500, 1200, get_engine_power},
    {"engine_cylinder", "power", "kW", 25, 60, get_cylinder_power},
    {"jet_engine_turbine_small", "power of its shaft", "kW", 100, 1000, get_turbine_power},
    {"steam_piston", "power", "kW", 40, 300, get_steam_power},
    {"steam_turbine", "power", "kW", 50, 300, get_steam_power},
    {"gearbox", "speed behind it at 3:1", "", 0.32, 0.35, get_passed_speed},
    {"clutch", "speed behind it", "", 0.95, 1.01, get_passed_speed},
    {"shaft_meter", "speed of a Small Electric Motor", "rps", 18, 21, get_metered_speed},
    {"hand_crank", "speed", "rps", 0.5, 2, get_crank_speed},
    {"trans_straight", "speed behind 20 pieces", "", 0.99, 1.01, get_pipe_speed},

    {"coal_hopper", "capacity", "units", 10, 50, get_coal_capacity},
    {"coal_duct", "capacity", "units", 1, 20, get_coal_capacity},
    {"furnace", "time for an ingot", "s", 5, 20, get_smelting_time},
    {"reactor_fuel_rod", "heat", "kW", 300, 3000, get_reactor_power},
    {"train_wheels", "speed of 1 t with a Large Electric Motor after a minute", "m/s", 5, 25, get_train_speed},

    {"weapon_machine_gun", "muzzle velocity", "m/s", 500, 1000, get_muzzle_velocity},
    {"weapon_autocannon_light", "muzzle velocity", "m/s", 500, 1200, get_muzzle_velocity},
    {"weapon_autocannon_rotary", "muzzle velocity", "m/s", 500, 1200, get_muzzle_velocity},
    {"weapon_autocannon_heavy", "muzzle velocity", "m/s", 500, 1200, get_muzzle_velocity},
    {"weapon_cannon_battle", "muzzle velocity", "m/s", 400, 1500, get_muzzle_velocity},
    {"weapon_cannon_artillery", "muzzle velocity", "m/s", 300, 1000, get_muzzle_velocity},
    {"weapon_cannon_siege", "muzzle velocity", "m/s", 200, 1000, get_muzzle_velocity},
    {"weapon_rocket_launcher", "launch velocity", "m/s", 100, 700, get_muzzle_velocity},
    {"weapon_machine_gun", "rounds per minute", "", 300, 1200, get_fire_rate},
    {"weapon_autocannon_light", "rounds per minute", "", 100, 1000, get_fire_rate},
    {"weapon_autocannon_rotary", "rounds per minute", "", 500, 4000, get_fire_rate},
    {"weapon_autocannon_heavy", "rounds per minute", "", 60, 600, get_fire_rate},
    {"weapon_cannon_battle", "rounds per minute", "", 5, 60, get_fire_rate},
    {"weapon_cannon_artillery", "rounds per minute", "", 3, 30, get_fire_rate},
    {"weapon_cannon_siege", "rounds per minute", "", 1, 20, get_fire_rate},
    {"weapon_drum", "rounds", "", 50, 200, get_stored_rounds},
    {"weapon_rocket_launcher", "rounds", "", 10, 100, get_stored_rounds},
    {"flare_launcher", "launch velocity", "m/s", 30, 100, get_flare_speed},

    {"radio_small", "range", "m", 180, 220, get_radio_range},
    {"radio_large", "range", "m", 4500, 5500, get_radio_range},
    {"radio_video_transmitter", "range", "m", 1000, 6000, get_radio_range},
    {"tool_repair", "reach", "m", 0.3, 2, get_tool_reach},
    {"tool_presser", "reach", "m", 0.3, 2, get_tool_reach},
    {"oil_rig_well_head", "oil for each meter that its pumpjack is lifted", "l", 10, 150, get_oil_per_stroke},
};
} // namespace

std::span<const component_effect> get_machinery_effects()
{
    return machinery_rows;
}
