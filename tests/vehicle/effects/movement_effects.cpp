// Parts that move vehicles or join them.
#include "effects.h"

#include "vehicle/components/propulsion/couplings/connector.h"
#include "vehicle/components/propulsion/couplings/magall.h"
#include "vehicle/components/propulsion/doors/door_custom.h"
#include "vehicle/components/propulsion/doors/door_manual.h"
#include "vehicle/components/propulsion/drive/engine.h"
#include "vehicle/components/propulsion/drive/jet_engine.h"
#include "vehicle/components/propulsion/flight/rudder.h"
#include "vehicle/components/propulsion/ground/wheel_base.h"
#include "vehicle/components/propulsion/joints/multibody.h"
#include "vehicle/propulsion/custom_door.h"

namespace
{
using namespace effects;

// Returns the force in kN along `axis` on a vehicle that is held in place until its machines are at full speed.
double get_force(propulsion_rig& rig, c_scene_vehicle& vehicle, const mm_vec3& axis, int spin_up = 900)
{
    constexpr float mass = 5000;
    constexpr int ticks = 6;
    mm_physics_scene_object& object = object_of(vehicle);
    set_vehicle_mass(rig, vehicle, mass);
    rig.physics.set_gravity(0, &object);
    const mm_mat4d place = vehicle.transform;
    for (int i = 0; i < spin_up; ++i)
    {
        vehicle.set_transform(rig.physics, place);
        rig.physics.set_linear_velocity(&object, {});
        rig.physics.set_angular_velocity(&object, {});
        rig.tick();
    }
    const float before = vec3_dot(object.linear_velocity, axis);
    rig.tick(ticks);
    return (vec3_dot(object.linear_velocity, axis) - before) * mass * 60 / ticks / 1000;
}

void start_engine_at(const c_scene_vehicle& vehicle, const mm_vec3i& voxel, float throttle = 1)
{
    vehicle_rig::set_input(vehicle, voxel, throttle);
    vehicle_rig::set_input(vehicle, voxel, true);
}

// ---- Propellers, rotors and jets ----

double get_screw_thrust(propulsion_rig& rig, const std::string& part)
{
    const bool is_in_water = !part.starts_with("aircraft") && part != "tail_rotor";
    const char* const engine = part.starts_with("large") ? "engine_diesel" : "engine";
    c_scene_vehicle& vehicle = rig.spawn(vehicle_design()
                                             .add(part, {})
                                             .turn(turned::y_to_minus_z)
                                             .add(engine, {0, 0, 2}, R"(max_force_scale="1" rps_limit="12")"),
                                         {3000, is_in_water ? -20.0 : 40.0, 0});
    start_engine_at(vehicle, {0, 0, 2});
    if (!is_in_water)
        rig.set_input(vehicle, {}, 1.0f);
    return get_force(rig, vehicle, {0, 0, 1});
}

double get_rotor_lift(propulsion_rig& rig, const std::string& part)
{
    c_scene_vehicle& vehicle = rig.spawn(vehicle_design()
                                             .add(part, {})
                                             .add("engine", {0, -4, 0}, R"(max_force_scale="1" rps_limit="12")")
                                             .turn(turned::z_down),
                                         in_the_air);
    start_engine_at(vehicle, {0, -4, 0});
    rig.set_input(vehicle, {0, -2, 0}, 1.0f);
    return get_force(rig, vehicle, {0, 1, 0});
}

double get_jet_thrust(propulsion_rig& rig, const std::string& part)
{
    const bool is_exhaust = part.starts_with("jet_engine_exhaust"), is_intake = part.starts_with("jet_engine_intake");
    c_scene_vehicle& vehicle = rig.spawn(vehicle_design()
                                             .add(is_intake ? part : "jet_engine_intake_small", {0, 0, 0})
                                             .turn(turned::upside_down)
                                             .add("jet_engine_compressor", {0, 1, 0})
                                             .add("jet_engine_combustion_chamber", {0, 2, 0})
                                             .add("jet_engine_turbine_small", {0, 3, 0})
                                             .add(is_exhaust ? part : "jet_engine_exhaust_basic", {0, 4, 0}),
                                         {0, 3000, 0});
    rig.set_input(vehicle, {0, 1, 0}, true);
    rig.set_input(vehicle, {0, 2, 0}, 1.0f);
    if (part.ends_with("afterburner"))
        rig.set_input(vehicle, {0, 4, 0}, true);
    return get_force(rig, vehicle, part.ends_with("rotating") ? mm_vec3{0, 0, -1} : mm_vec3{0, -1, 0}, 3000);
}

double get_rocket_thrust(propulsion_rig& rig, const std::string& part)
{
    c_scene_vehicle& vehicle = rig.spawn(vehicle_design().add(part, {}).turn(turned::upside_down), in_the_air);
    rig.set_input(vehicle, {}, true);
    return get_force(rig, vehicle, {0, 1, 0}, 30);
}

// Returns how many more seconds a booster burns for each piece of fuel.
double get_rocket_burn(propulsion_rig& rig, const std::string& part)
{
    const auto burn = [&](bool has_fuel)
    {
        vehicle_design design;
        design.add("rocket_booster", {}).turn(turned::upside_down);
        if (has_fuel)
            design.add(part, {0, 1, 0});
        c_scene_vehicle& vehicle = rig.spawn(design, in_the_air);
        rig.physics.set_gravity(0, &object_of(vehicle));
        set_vehicle_mass(rig, vehicle, 5000);
        rig.set_input(vehicle, {}, true);
        rig.tick(10);
        int ticks = 10;
        do
        {
            rig.physics.set_linear_velocity(&object_of(vehicle), {});
            rig.tick();
        } while (speed_of(vehicle) > 0.001f && ++ticks < 60000);
        rig.remove(vehicle);
        return ticks / 60.0;
    };
    return burn(true) - burn(false);
}

double get_fall_speed(propulsion_rig& rig, const std::string& part)
{
    c_scene_vehicle& vehicle =
        rig.spawn(vehicle_design().add(part, {0, 1, 0}).fill({-2, 0, -2}, {2, 0, 2}), {0, 3000, 0});
    set_vehicle_mass(rig, vehicle, 200);
    rig.set_input(vehicle, {0, 1, 0}, true);
    rig.tick(1200);
    return -object_of(vehicle).linear_velocity.y;
}

// ---- Control ----

// Returns the sideways force in kN at 45 degrees, in water at 5 m/s or in air at 50 m/s.
double get_surface_force(propulsion_rig& rig, const std::string& part)
{
    const bool is_in_water = part == "rudder";
    c_scene_vehicle& vehicle = rig.spawn(vehicle_design().add(part, {}), {3000, is_in_water ? -20.0 : 3000.0, 0});
    set_vehicle_mass(rig, vehicle, 1e5f);
    rig.physics.set_gravity(0, &object_of(vehicle));
    rig.set_input(vehicle, {}, 1.0f);
    rig.physics.set_linear_velocity(&object_of(vehicle), {0, 0, is_in_water ? 5.0f : 50.0f});
    rig.tick(60);
    return std::abs(object_of(vehicle).linear_velocity.x) * 1e5 / 1000;
}

// Returns the tilt in degrees of a helicopter without a pilot, 10 s after a gust.
double get_tilt_after_gust(propulsion_rig& rig, const std::string&)
{
    rig.add_ground(10);
    c_scene_vehicle& helicopter = rig.spawn_sample("helicopter", {0, 10.2f, 0});
    EXPECT_TRUE(rig.run_until([&] { return place_of(helicopter).y > 15; }, 900));
    rig.physics.set_angular_velocity(&object_of(helicopter), {0.5f, 0, -0.5f});
    rig.tick(600);
    return std::acos(std::min(1.0, object_of(helicopter).transform.columns[1].xyz.y)) * 180 / pi;
}

// ---- On the ground ----

// Returns the way per turn of the shaft, in meters.
double get_way_per_turn(propulsion_rig& rig, const std::string& part)
{
    rig.add_ground(10);
    c_scene_vehicle& car = rig.spawn(make_electric_car(part), {0, 10.9, 0});
    rig.tick(60);
    rig.set_input(car, {0, 3, 0}, 0.1f);
    rig.tick(900);
    double turns = 0;
    const double start = place_of(car).z;
    for (int i = 0; i < 300; ++i)
    {
        rig.tick();
        turns += get_component<c_scene_vehicle_component_dynamic_base>(car, {0, 3, 0}).get_torque_slot(0)->flow / 60;
    }
    return std::abs((place_of(car).z - start) / turns);
}

// Returns the deceleration in m/s2 with all wheels braked.
double get_braking(propulsion_rig& rig, const std::string& part)
{
    rig.add_ground(10);
    c_scene_vehicle& car = rig.spawn(make_electric_car(part), {0, 10.9, 0});
    rig.tick(120);
    for (int i = 0; i < 120; ++i)
    {
        rig.physics.set_impulse(&object_of(car), {0, 0, 8 * car.total_mass}, {}, true);
        rig.tick();
    }
    for (const mm_vec3i voxel : {mm_vec3i{-4, 0, -5}, {4, 0, -5}, {-4, 0, 5}, {4, 0, 5}})
        rig.set_input(car, voxel, true);
    const float start = speed_of(car);
    int ticks = 0;
    for (; speed_of(car) > start / 4 && ticks < 1800; ++ticks)
        rig.tick();
    return start * 0.75 * 60 / ticks;
}

// Returns the share of its speed that a sled keeps for a second.
double get_slide(propulsion_rig& rig, const std::string& part)
{
    rig.add_ground(10);
    vehicle_design design;
    for (const mm_vec3i& corner : {mm_vec3i{0, -1, 0}, {6, -1, 0}, {0, -1, 6}, {6, -1, 6}})
        design.add(part, corner).turn("1,0,0,0,-1,0,0,0,-1");
    c_scene_vehicle& sled = rig.spawn(design.fill({0, 0, 0}, {6, 0, 6}), {0, 10.75, 0});
    rig.tick(60);
    for (int i = 0; i < 60; ++i)
    {
        rig.physics.set_impulse(&object_of(sled), {0, 0, 15 * sled.total_mass}, {}, true);
        rig.tick();
    }
    const float start = speed_of(sled);
    rig.tick(60);
    return speed_of(sled) / start;
}

// ---- Joints ----

// The settings are those of a part that was just placed in the editor.
c_scene_vehicle& spawn_joint(propulsion_rig& rig, const std::string& part,
                             const std::string& settings = R"(gear_ratio="2" input_velocity="1")",
                             const vehicle_design& extra = {})
{
    const c_vehicle_component_definition& definition = *rig.scene.tech_tree->find_definition(part);
    vehicle_design design = extra;
    design.add(part, {}, settings)
        .make_static()
        .next_body()
        .add(std::string(definition.settings->child_name), definition.voxel_location_child);
    return rig.spawn(design, in_the_air);
}

// Returns the angle between the ends of its range, in degrees.
double get_angle_range(propulsion_rig& rig, const std::string& part)
{
    const int32_t port = part.find("door") == part.npos ? 0 : 1;
    const mm_vec3i output = port ? mm_vec3i{0, 1, -1} : mm_vec3i{0, -1, 0};
    c_scene_vehicle& vehicle = spawn_joint(rig, part);
    double ends[2];
    for (const int i : {0, 1})
    {
        rig.set_input(vehicle, {0, port, 0}, i ? 1.0f : -1.0f);
        rig.tick(900);
        ends[i] = rig.get_output<float>(vehicle, output) * 360;
    }
    return std::abs(ends[1] - ends[0]);
}

double get_stroke(propulsion_rig& rig, const std::string& part)
{
    c_scene_vehicle& vehicle = spawn_joint(rig, part);
    double ends[2];
    for (const int i : {0, 1})
    {
        if (part.find("switched") != part.npos)
        {
            rig.set_input(vehicle, {}, i == 0);
            rig.set_input(vehicle, {0, -1, 0}, i == 1);
        }
        else
            rig.set_input(vehicle, {}, i ? 1.0f : -1.0f);
        rig.tick(900);
        ends[i] = place_of(vehicle, 1).y;
    }
    return ends[1] - ends[0];
}

// Returns the turns per second at full speed.
double get_turn_rate(propulsion_rig& rig, const std::string& part)
{
    const mm_vec3i output = part.find("turret") == part.npos ? mm_vec3i{0, -1, 0} : mm_vec3i{0, 0, 1};
    c_scene_vehicle& vehicle = spawn_joint(rig, part);
    rig.set_input(vehicle, {}, 1.0f);
    rig.tick(120);
    const float before = rig.get_output<float>(vehicle, output);
    rig.tick(300);
    return std::abs(rig.get_output<float>(vehicle, output) - before) / 5;
}

// Returns the share of its speed that a free head keeps for a second.
double get_free_spin(propulsion_rig& rig, const std::string& part)
{
    c_scene_vehicle& vehicle = spawn_joint(rig, part);
    rig.physics.set_angular_velocity(&object_of(vehicle, 1), {0, 3, 0});
    rig.tick(60);
    return object_of(vehicle, 1).angular_velocity.y / 3;
}

// Returns how far a load of 100 kg presses it down, in meters.
double get_spring_travel(propulsion_rig& rig, const std::string& part)
{
    c_scene_vehicle& vehicle = spawn_joint(rig, part);
    rig.tick(300);
    const double unloaded = place_of(vehicle, 1).y;
    rig.physics.set_mass(1000, &object_of(vehicle, 1));
    rig.physics.set_activate(&object_of(vehicle, 1));
    rig.tick(600);
    return unloaded - place_of(vehicle, 1).y;
}

double get_track_travel(propulsion_rig& rig, const std::string& part)
{
    vehicle_design rail;
    rail.fill({0, 0, 1}, {0, 0, 8}, "linear_module");
    c_scene_vehicle& vehicle = spawn_joint(rig, "linear_matic_a", R"(gear_ratio="2" input_velocity="1")", rail);
    double ends[2];
    for (const int i : {0, 1})
    {
        rig.set_input(vehicle, {}, i ? 1.0f : -1.0f);
        rig.tick(900);
        ends[i] = place_of(vehicle, 1).z;
    }
    const double travel = std::abs(ends[1] - ends[0]);
    return part == "linear_module" ? travel / 8 : travel;
}

vehicle_design make_winch()
{
    return vehicle_design()
        .add("winch_a", {}, R"(input_velocity="5")")
        .turn(turned::z_down)
        .make_static()
        .next_body()
        .add("winch_b", {0, -2, 0})
        .turn(turned::z_down);
}

double get_cable_length(propulsion_rig& rig, const std::string&)
{
    c_scene_vehicle& vehicle = rig.spawn(make_winch(), in_the_air);
    rig.set_input(vehicle, {-1, 0, 0}, true);
    rig.tick(1800);
    return in_the_air.y - place_of(vehicle, 1).y;
}

// Returns the heaviest load in kg that it lifts by 5 m within 20 s.
double get_winch_load(propulsion_rig& rig, const std::string&)
{
    return find_most({100, 300, 1000, 3000, 10000, 30000},
                     [&](double load)
                     {
                         c_scene_vehicle& vehicle = rig.spawn(make_winch(), in_the_air);
                         rig.set_input(vehicle, {-1, 0, 0}, true);
                         rig.tick(600);
                         rig.set_input(vehicle, {-1, 0, 0}, false);
                         rig.physics.set_mass(static_cast<float>(load), &object_of(vehicle, 1));
                         rig.tick(300);
                         const double low = place_of(vehicle, 1).y;
                         rig.set_input(vehicle, {}, true);
                         rig.tick(1200);
                         const double way = place_of(vehicle, 1).y - low;
                         rig.remove(vehicle);
                         return way > 5;
                     });
}

// ---- Couplings ----

// Returns the distance in meters from which two of them pull each other together.
double get_coupling_reach(propulsion_rig& rig, const std::string& part)
{
    const std::string other = part.ends_with("hardpoint_a")   ? "connector_hardpoint_b"
                              : part.ends_with("hardpoint_b") ? "connector_hardpoint_a"
                                                              : part;
    return find_most(
        {0.3, 0.4, 0.5, 0.6, 0.7, 0.8, 0.9, 1, 1.25, 1.5, 2, 3, 4, 5},
        [&](double gap)
        {
            c_scene_vehicle* const pair[] = {
                &rig.spawn(vehicle_design().add(part, {}).turn(turned::y_to_x), in_the_air),
                &rig.spawn(vehicle_design().add(other, {}).turn(turned::y_to_minus_x),
                           in_the_air + mm_vec3d{gap, 0, 0})};
            for (c_scene_vehicle* vehicle : pair)
            {
                rig.physics.set_gravity(0, &object_of(*vehicle));
                auto& connector = get_component<c_scene_vehicle_component_connector>(*vehicle, {});
                if (connector.get_logic_slot_count() && part != "connector_electric" && part != "connector_water" &&
                    !part.starts_with("connector_hardpoint"))
                    rig.set_input(*vehicle, {}, true);
            }
            const bool is_joined = rig.run_until(
                [&]
                { return get_component<c_scene_vehicle_component_connector>(*pair[0], {}).get_partner() != nullptr; },
                300);
            for (c_scene_vehicle* vehicle : pair)
                rig.remove(*vehicle);
            return is_joined;
        });
}

double get_magnet_load(propulsion_rig& rig, const std::string& part)
{
    return find_most({100, 300, 1000, 2000, 3000, 4000, 6000, 10000},
                     [&](double load)
                     {
                         c_scene_vehicle& vehicle =
                             spawn_fixed(rig, vehicle_design().add(part, {}).turn(turned::upside_down));
                         rig.set_input(vehicle, {}, true);
                         auto& crate = rig.add_crate(in_the_air - mm_vec3d{0, 0.45, 0}, static_cast<float>(load));
                         rig.tick(300);
                         const bool is_held = propulsion::position_of(crate).y > in_the_air.y - 1;
                         rig.physics.destroy_box(&crate);
                         rig.remove(vehicle);
                         return is_held;
                     });
}

// Returns how far a gripper slides along a rail of eight pieces, in meters.
double get_rail_travel(propulsion_rig& rig, const std::string&)
{
    vehicle_design rail;
    for (int32_t z = 0; z < 8; ++z)
        rail.add("connector_slider_track", {0, 0, z});
    spawn_fixed(rig, rail);
    c_scene_vehicle& carriage =
        rig.spawn(vehicle_design().add("connector_slider_gripper", {}).turn(turned::upside_down),
                  in_the_air + mm_vec3d{0, 0.3, 1});
    rig.tick(3);
    double ends[2] = {};
    for (const int i : {0, 1})
        for (int t = 0; t < 200 && get_component<c_scene_vehicle_component_connector>(carriage, {}).get_partner(); ++t)
        {
            ends[i] = place_of(carriage).z;
            rig.physics.set_linear_velocity(&object_of(carriage), {0, 0, i ? 1.0f : std::min(1.0f, 0.0f)});
            if (i == 0 && t > 5)
                break;
            rig.tick();
        }
    return ends[1] - ends[0];
}

// ---- Doors ----

// Returns the seconds until the doorway is open.
double get_opening_time(propulsion_rig& rig, const std::string& part)
{
    c_scene_vehicle& vehicle = spawn_fixed(rig, vehicle_design().add(part, {}));
    auto& door = *vehicle.bodies[0]->dynamic_components[0]->as_door();
    rig.tick(5);
    if (auto* const manual = dynamic_cast<c_scene_vehicle_component_door_manual_base*>(&door))
        manual->set_open(rig.physics, true);
    else
        door.open_input.value = true;
    const mm_vec3d closed = propulsion::position_of(*door.leaf);
    mm_vec3d last = closed;
    int ticks = 0;
    for (; ticks < 600; ++ticks)
    {
        rig.tick();
        const mm_vec3d now = propulsion::position_of(*door.leaf);
        if (vec3d_distance(now, closed) > 0.3 && vec3d_distance(now, last) < 0.0005)
            break;
        last = now;
    }
    return ticks / 60.0;
}

// Returns the liters of water in a submerged room after ten minutes behind a door that is built from this and other
// pieces.
double get_leak(propulsion_rig& rig, const std::string&)
{
    const c_scene_vehicle& vehicle = rig.spawn(make_custom_door(), {0, -10, 0});
    rig.tick(36000);
    return vehicle.bodies[0]->simulation.compartments.at(0)->contents.vol[fluid_sea_water] * 10;
}

// Returns the load in kg that a raft of 1 m3 carries.
double get_buoyancy(propulsion_rig& rig, const std::string& part)
{
    constexpr double water = 100; // kg/m3, as masses count in the game
    const c_scene_vehicle& raft = rig.spawn(vehicle_design().fill({0, 0, 0}, {7, 0, 7}, part), {3000, 0.1, 0});
    rig.tick(1200);
    const double dry = 0.5 + place_of(raft).y / voxel_size;
    return dry * water;
}

constexpr component_effect movement_rows[] = {
    {"01_block", "load on a raft of 1 m3", "kg", 30, 40, get_buoyancy},
    {"float_block", "load on a raft of 1 m3", "kg", 60, 75, get_buoyancy},
    {"propeller", "thrust of a moored boat with a Small Engine at 12 rps", "kN", 1, 10, get_screw_thrust},
    {"large_propeller", "thrust of a moored ship with a Large Engine at 12 rps", "kN", 4, 40, get_screw_thrust},
    {"aircraft_propeller", "thrust at rest with a Small Engine at 12 rps", "kN", 0.5, 4, get_screw_thrust},
    {"tail_rotor", "thrust with a Small Engine at 12 rps", "kN", 0.1, 2, get_screw_thrust},
    {"large_rotor", "lift with a Small Engine at 12 rps", "kN", 3, 8.5, get_rotor_lift},
    {"rotor_coaxial_light", "lift with a Small Engine at 12 rps", "kN", 3, 8.5, get_rotor_lift},
    {"jet_engine_exhaust_basic", "thrust of a jet engine", "kN", 5, 20, get_jet_thrust},
    {"jet_engine_exhaust_afterburner", "thrust of a jet engine", "kN", 5, 20, get_jet_thrust},
    {"jet_engine_exhaust_rotating", "thrust of a jet engine", "kN", 5, 20, get_jet_thrust},
    {"jet_engine_intake_large", "thrust of a jet engine", "kN", 5, 20, get_jet_thrust},
    {"rocket_booster", "thrust", "kN", 1, 10, get_rocket_thrust},
    {"rocket_fuel", "longer burn", "s", 2, 60, get_rocket_burn},
    {"parachute", "falling speed of 200 kg", "m/s", 5, 15, get_fall_speed},
    {"rudder", "side force at 5 m/s", "kN", 0.1, 5, get_surface_force},
    {"control_surface_medium", "side force at 50 m/s", "kN", 0.3, 5, get_surface_force},
    {"gyro", "tilt of a helicopter, 10 s after a gust", "degrees", 0, 5, get_tilt_after_gust},

    {"wheel_medium", "way per turn", "m", 1, 4, get_way_per_turn},
    {"wheel_advanced_3", "way per turn", "m", 1, 4, get_way_per_turn},
    {"wheel_advanced_3_sus", "way per turn", "m", 1, 4, get_way_per_turn},
    {"wheel_advanced_5_sus", "way per turn", "m", 1, 6, get_way_per_turn},
    {"wheel_tank_drive_1", "way per turn", "m", 0.5, 4, get_way_per_turn},
    {"wheel_medium", "braking", "m/s2", 5, 25, get_braking},
    {"wheel_advanced_5_sus", "braking", "m/s2", 5, 25, get_braking},
    {"ski", "share of its speed that a sled keeps for 1 s", "", 0.9, 1, get_slide},
    {"friction_block", "share of its speed that a sled keeps for 1 s", "", 0, 0.2, get_slide},

    {"multibody_robotic_pivot_01_a", "range", "degrees", 175, 185, get_angle_range},
    {"multibody_robotic_hinge_01_a", "range", "degrees", 175, 185, get_angle_range},
    {"multibody_door_hinge_a", "range", "degrees", 85, 185, get_angle_range},
    {"multibody_velocity_pivot_a", "speed", "turns/s", 0.1, 2, get_turn_rate},
    {"multibody_turret_small_a", "speed", "turns/s", 0.05, 0.5, get_turn_rate},
    {"multibody_pivot_a", "share of its spin that it keeps for 1 s", "", 0.7, 1, get_free_spin},
    {"multibody_piston_a", "stroke", "m", 0.9, 1.1, get_stroke},
    {"multibody_piston_switched_a", "stroke", "m", 0.9, 1.1, get_stroke},
    {"multibody_suspension_a", "travel under a load of 1 t", "m", 0.02, 0.5, get_spring_travel},
    {"linear_matic_a", "travel along eight extensions", "m", 1.9, 2.3, get_track_travel},
    {"linear_module", "more travel of a linear track", "m", 0.23, 0.29, get_track_travel},
    {"winch_a", "cable", "m", 18, 22, get_cable_length},
    {"winch_a", "load that it lifts", "kg", 300, 10000, get_winch_load},

    {"connector_small", "reach", "m", 0.3, 2, get_coupling_reach},
    {"connector_large", "reach", "m", 0.3, 3, get_coupling_reach},
    {"connector_electric", "reach", "m", 0.3, 1, get_coupling_reach},
    {"connector_water", "reach", "m", 0.3, 1, get_coupling_reach},
    {"connector_hardpoint_a", "reach", "m", 0.3, 1, get_coupling_reach},
    {"connector_slider_gripper", "way from the middle to the end of a rail of eight pieces", "m", 0.8, 1.1,
     get_rail_travel},
    {"magall", "load that hangs from it", "kg", 1000, 6000, get_magnet_load},

    {"door", "opens within", "s", 0.5, 5, get_opening_time},
    {"hatch", "opens within", "s", 0.5, 5, get_opening_time},
    {"door_frame_straight", "leak of a submerged door in ten minutes", "l", 0, 10, get_leak},
    {"door_dock_small", "opens within", "s", 0.5, 5, get_opening_time},
    {"door_manual_small", "opens within", "s", 0.3, 5, get_opening_time},
    {"door_manual_sliding_small", "opens within", "s", 0.3, 5, get_opening_time},
};
} // namespace

std::span<const component_effect> get_movement_effects()
{
    return movement_rows;
}
