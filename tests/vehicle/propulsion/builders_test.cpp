// Vehicles that players like to build, each with what its builder expects of it.
#include "characters/character.h"
#include "propulsion_rig.h"
#include "vehicle/assembly/flotation.h"
#include "vehicle/components/crew/seat.h"
#include "vehicle/components/machinery/plants/machinery_groups.h"
#include "vehicle/components/propulsion/flight/gyro.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

namespace
{
constexpr auto number = e_logic_node_type::number;

double get_heading_of(const c_scene_vehicle& vehicle)
{
    const mm_vec3d& forward = object_of(vehicle).transform.columns[2].xyz;
    return std::atan2(forward.x, forward.z);
}

double get_uprightness(const c_scene_vehicle& vehicle)
{
    return object_of(vehicle).transform.columns[1].xyz.y;
}
} // namespace

TEST(builders, tracked_vehicle_drives_and_turns_on_the_spot)
{
    propulsion_rig rig;
    rig.add_ground(10);
    vehicle_design design;
    for (const int32_t side : {-1, 1})
    {
        // Each track has its own motor and gearbox.
        design.add("motor_large", {side, 3, -1}).turn(turned::back).add("gearbox", {side, 3, 0}, R"(gear_ratio_1="7")");
        design.fill({side, 0, 1}, {side, 3, 1}, "trans_omni").fill({side, 0, -6}, {side, 0, 6}, "trans_omni");
        for (const int32_t z : {-6, -2, 2, 6})
        {
            design.fill({std::min(side, 3 * side), 0, z}, {std::max(side, 3 * side), 0, z}, "trans_omni");
            design.add("wheel_tank_drive_1", {4 * side, 0, z}).turn(turned::as_wheel).mirror(side > 0 ? 2 : 0);
        }
    }
    c_scene_vehicle& vehicle = rig.spawn(design.fill({-3, 0, -8}, {3, 2, 8}), {0, 10.8, 0});
    const auto drive = [&](float left, float right)
    {
        rig.set_input(vehicle, {-1, 3, -1}, left);
        rig.set_input(vehicle, {1, 3, -1}, right);
        rig.tick(600);
    };
    drive(0.3f, 0.3f);
    const float slow = speed_of(vehicle);
    EXPECT_GT(slow, 3);
    drive(1, 1);
    EXPECT_GT(speed_of(vehicle), 2 * slow);
    EXPECT_NEAR(get_heading_of(vehicle), 0, 0.02);
    drive(0, 0);
    const mm_vec3d place = place_of(vehicle);
    double turned = 0, heading = get_heading_of(vehicle);
    rig.set_input(vehicle, {-1, 3, -1}, 0.5f);
    rig.set_input(vehicle, {1, 3, -1}, -0.5f);
    for (int i = 0; i < 600; ++i)
    {
        rig.tick();
        turned += std::remainder(get_heading_of(vehicle) - heading, 2 * pi);
        heading = get_heading_of(vehicle);
    }
    EXPECT_GT(turned, pi);
    EXPECT_LT(vec3d_distance(place, place_of(vehicle)), 0.5);
}

TEST(builders, jet_catamaran_stays_upright_and_steers_with_its_throttles)
{
    propulsion_rig rig;
    vehicle_design design;
    for (const int32_t x : {-8, 8})
    {
        design.add("jet_engine_intake_small", {x, 8, 4}).turn("-1,0,0,0,0,1,0,1,0");
        int32_t z = 4;
        for (const char* part : {"jet_engine_compressor", "jet_engine_combustion_chamber", "jet_engine_turbine_small",
                                 "jet_engine_exhaust_basic"})
            design.add(part, {x, 8, --z}).turn(turned::y_to_minus_z);
        design.shell({x - 3, 0, -16}, {x + 3, 5, 16});
    }
    c_scene_vehicle& boat = rig.spawn(design.fill({-11, 6, -4}, {11, 6, 6}), {3000, -0.3, 0});
    for (const int32_t x : {-8, 8})
    {
        rig.set_input(boat, {x, 8, 3}, true);
        rig.set_input(boat, {x, 8, 2}, 1.0f);
    }
    rig.tick(1800);
    EXPECT_GT(speed_of(boat), 7);
    EXPECT_LT(speed_of(boat), 20);
    EXPECT_GT(get_uprightness(boat), 0.95);
    EXPECT_NEAR(get_heading_of(boat), 0, 0.05);
    rig.set_input(boat, {-8, 8, 2}, 0.5f);
    EXPECT_TRUE(rig.run_until([&] { return get_heading_of(boat) < -0.5; }, 600));
    EXPECT_GT(get_uprightness(boat), 0.9);
}

TEST(builders, tail_rotor_holds_a_helicopter_against_its_main_rotor)
{
    float yaw[2];
    for (const int i : {0, 1})
    {
        propulsion_rig rig;
        c_scene_vehicle& helicopter = rig.spawn(vehicle_design()
                                                    .add("large_rotor", {0, 8, 0})
                                                    .add("engine", {0, 4, 0}, R"(max_force_scale="1" rps_limit="12")")
                                                    .turn(turned::z_down)
                                                    .fill({0, 6, -20}, {0, 6, -1}, "trans_straight")
                                                    .add("trans_omni", {0, 6, -21})
                                                    .add("tail_rotor", {1, 6, -21})
                                                    .turn(turned::y_to_x)
                                                    .add("gyro", {0, 2, 0})
                                                    .fill({-3, 0, -4}, {3, 1, 6})
                                                    .link({1, 2, 0}, {0, 8, 0}, number)
                                                    .link({-1, 2, -1}, {0, 7, 0}, number),
                                                {0, 100, 0});
        rig.set_input(helicopter, {0, 4, 0}, 1.0f);
        rig.set_input(helicopter, {0, 4, 0}, true);
        rig.set_input(helicopter, {0, 2, 0}, true);
        rig.set_input(helicopter, {0, 6, 0}, 0.8f);
        rig.set_input(helicopter, {1, 6, -21}, i ? 0.9f : 0.2f);
        rig.tick(360);
        EXPECT_GT(object_of(helicopter).linear_velocity.y, 2) << "it climbs";
        EXPECT_GT(get_uprightness(helicopter), 0.95);
        yaw[i] = object_of(helicopter).angular_velocity.y;
    }
    EXPECT_LT(yaw[0], -0.5f) << "the main rotor turns it one way";
    EXPECT_GT(yaw[1], 0.5f) << "and the tail rotor can turn it back";
}

// With the settings that the description of the gyro recommends.
TEST(builders, gyro_keeps_helicopters_of_any_size_upright)
{
    constexpr struct
    {
        mm_vec3i size; // of the hull: half its width, its height, and half its length
        int32_t rotors;
        int32_t mast; // of a single rotor, ahead of the middle
    } cases[] = {{{1, 1, 3}, 1, 0}, {{1, 1, 8}, 1, 2}, {{3, 1, 5}, 1, 1},
                 {{3, 3, 8}, 1, 2}, {{4, 3, 9}, 1, 2}, {{5, 2, 14}, 2, 0}};
    for (const auto& [size, rotors, mast] : cases)
        for (const char* gyro_rotation : {"1,0,0,0,1,0,0,0,1", "-1,0,0,0,1,0,0,0,-1"})
        {
            const mm_vec3i gyro = {0, size.y, 1 - size.z};
            const int32_t sign = gyro_rotation[0] == '-' ? -1 : 1;
            vehicle_design design;
            design.add("gyro", gyro).turn(gyro_rotation);
            std::vector<mm_vec3i> engines;
            for (int32_t i = 0; i < rotors; ++i)
            {
                const mm_vec3i engine = {0, size.y + 3, mast + (2 * i - rotors + 1) * 6};
                engines.push_back(engine);
                design.add("engine", engine, R"(max_force_scale="1" rps_limit="15")").turn(turned::z_down);
                design.add("rotor_coaxial_light", engine + mm_vec3i{0, 4, 0})
                    .link(gyro + mm_vec3i{sign, 0, 0}, engine + mm_vec3i{0, 4, 0}, number)
                    .link(gyro + mm_vec3i{-sign, 0, -sign}, engine + mm_vec3i{0, 3, 0}, number)
                    .link(gyro + mm_vec3i{sign, 0, -sign}, engine + mm_vec3i{0, 2, 0}, number);
            }
            propulsion_rig rig;
            c_scene_vehicle& helicopter =
                rig.spawn(design.fill({-size.x, 0, -size.z}, {size.x, size.y - 1, size.z}), {20, 2000, 0});
            rig.set_input(helicopter, gyro, true);
            if (helicopter.total_mass < 500)
                get_component<c_scene_vehicle_component_gyro>(helicopter, gyro).delta_damping = {0.1f, 0.1f, 1};
            for (const mm_vec3i& engine : engines)
            {
                rig.set_input(helicopter, engine, 1.0f);
                rig.set_input(helicopter, engine, true);
            }
            for (const float lift : {0.0f, 1.0f})
            {
                rig.set_input(helicopter, gyro + mm_vec3i{0, 0, sign}, lift);
                rig.physics.set_angular_velocity(&object_of(helicopter), {0.3f, 0, -0.3f});
                rig.tick(600);
                EXPECT_GT(get_uprightness(helicopter), 0.98) << helicopter.total_mass << " kg, lift " << lift;
                const mm_vec3& rotation = object_of(helicopter).angular_velocity;
                EXPECT_LT(std::hypot(rotation.x, rotation.z), 0.02f) // Nothing in it counters a slow yaw.
                    << helicopter.total_mass << " kg, lift " << lift;
            }
        }
}

// The distance and the formulas are in the description of the Tail Rotor.
TEST(builders, helicopters_with_a_tail_rotor_hover_in_place)
{
    constexpr struct
    {
        mm_vec3i min, max; // of the hull
        int32_t motors, tail;
        float mass, gain;
    } cases[] = {{{-1, 1, -5}, {1, 1, 6}, 1, 12, 200, 0.1f},
                 {{-3, -1, -6}, {3, 1, 6}, 2, 15, 500, 0.1f},
                 {{-5, -2, -13}, {5, 1, 11}, 9, 12, 1500, 1}};
    constexpr mm_vec3i gyro = {0, 2, 2}, roll_trim = {-3, 2, 3}, yaw_mix = {3, 2, 3}, input = {0, 0, 1};
    constexpr mm_vec3i lift_command = gyro + input, stabilized_roll = gyro + mm_vec3i{1, 0, 0},
                       stabilized_pitch = gyro - mm_vec3i{1, 0, 1}, stabilized_yaw = gyro + mm_vec3i{-1, 0, 1},
                       collective = gyro + mm_vec3i{1, 0, -1};
    for (const auto& [min, max, motors, tail, mass, gain] : cases)
    {
        SCOPED_TRACE(testing::Message() << mass << " kg");
        propulsion_rig rig;
        rig.add_ground(10);
        vehicle_design design;
        design.add("seat", {0, 2, 5}).add("battery_large", {1, 2, -3}).turn("0,0,1,0,1,0,-1,0,0");
        std::vector<mm_vec3i> drives = {{0, 3, -1}};
        design.add("motor_large", drives[0]).turn(turned::z_down);
        for (int32_t i = 1; i < motors; ++i)
        {
            drives.push_back({0, 5 + 2 * ((i - 1) / 2), i % 2 ? 0 : -2});
            design.add("motor_large", drives.back()).turn(i % 2 ? "1,0,0,0,1,0,0,0,1" : turned::back);
        }
        const int32_t shaft = 4 + 2 * (motors / 2);
        const mm_vec3i rotor = {0, shaft + 2, -1}, tail_rotor = {1, shaft, -1 - tail};
        design.fill({0, 4, -1}, {0, shaft - 1, -1}, "trans_omni").add("large_rotor", rotor);
        design.fill({0, shaft, 0 - tail}, {0, shaft, -2}, "trans_straight").add("trans_omni", {0, shaft, -1 - tail});
        design.add("tail_rotor", tail_rotor).turn(turned::y_to_x);
        design.add("gyro", gyro, "",
                   "<delta_damping x=\"" + std::to_string(gain) + "\" y=\"" + std::to_string(gain) + "\"/>");
        design.add("gate_function", roll_trim, R"(property_text="x+0.3")").link(roll_trim, gyro, number);
        design.add("gate_function_3", yaw_mix, R"(property_text="x+0.6*y")").link(yaw_mix, tail_rotor, number);
        design.link(stabilized_yaw, yaw_mix + input, number).link(collective, yaw_mix + input + input, number);
        design.link(stabilized_roll, rotor, number).link(stabilized_pitch, rotor - mm_vec3i{0, 1, 0}, number);
        design.link(collective, rotor - mm_vec3i{0, 2, 0}, number);
        c_scene_vehicle& helicopter = rig.spawn(design.fill(min, max), {0, 11, 0});
        EXPECT_NEAR(helicopter.total_mass, mass, mass / 5);
        for (const mm_vec3i& motor : drives)
            rig.set_input(helicopter, motor, 1.0f);
        rig.set_input(helicopter, gyro, true);
        rig.set_input(helicopter, lift_command, 1.0f);
        ASSERT_TRUE(rig.run_until([&] { return place_of(helicopter).y > 40; }, 1800));
        rig.set_input(helicopter, lift_command, 0.0f);
        rig.tick(900);
        const mm_physics_scene_object& body = object_of(helicopter);
        EXPECT_GT(place_of(helicopter).y, 20);
        EXPECT_LT(std::hypot(body.linear_velocity.x, body.linear_velocity.z), 1);
        EXPECT_LT(std::abs(body.angular_velocity.y), 0.05f);
    }
}

// The speeds, the formulas and the parking brake are in the descriptions of the electric motors and the wheels.
TEST(builders, electric_cars_on_simple_wheels_need_a_limited_throttle_and_steering)
{
    constexpr float kmh = 3.6f;
    constexpr mm_vec3i seat = {0, 2, 4}, limiter = {2, 2, 2}, unmanned = {-2, 2, 1}, steering_limiter = {-2, 2, 4};
    constexpr struct
    {
        const char *motor, *formula, *steering;
        float speed; // in km/h
        bool stays_upright;
        int32_t cab_height = 0;
    } cases[] = {{"motor_small", "x", "x*0.2", 140, false},
                 {"motor_large", "x", "x*0.2", 140, false},
                 {"motor_large", "x*0.3", "x", 40, false, 6},
                 {"motor_small", "x*0.3", "x*0.2", 40, true},
                 {"motor_large", "x*0.3", "x*0.2", 40, true, 6}};
    // The driver turns sharply on the throttle and while coasting, and backs out of a turn.
    constexpr uint64_t ahead = 1 << character_button_up, back = 1 << character_button_down,
                       left = 1 << character_button_left, right = 1 << character_button_right;
    constexpr uint64_t maneuvers[] = {ahead | right, right, ahead,        left, ahead | right, ahead | left,
                                      left,          ahead, back | right, back, ahead | left,  0};
    for (const auto& [motor, formula, steering, speed, stays_upright, cab_height] : cases)
    {
        SCOPED_TRACE(testing::Message() << motor << " " << formula << ", steering " << steering);
        propulsion_rig rig;
        rig.add_ground(10);
        vehicle_design design = make_electric_car("wheel_medium", motor);
        design.add("seat", seat).add("gate_function", limiter, "property_text=\"" + std::string(formula) + "\"");
        design.link(seat + mm_vec3i{-1, 0, -1}, limiter + mm_vec3i{0, 0, 1}, number).link(limiter, {0, 3, 0}, number);
        design.add("gate_function", steering_limiter, "property_text=\"" + std::string(steering) + "\"")
            .link(seat, steering_limiter + mm_vec3i{0, 0, 1}, number);
        design.add("gate_not", unmanned)
            .link(seat + mm_vec3i{1, 0, 0}, unmanned + mm_vec3i{0, 0, 1}, e_logic_node_type::on_off);
        for (const int32_t x : {-4, 4})
        {
            design.link(steering_limiter, {x, 1, 5}, number);
            for (const int32_t z : {-5, 5})
                design.link(unmanned, {x, 0, z}, e_logic_node_type::on_off);
        }
        if (cab_height > 0)
            design.shell({-3, 2, -4}, {3, 1 + cab_height, 4});
        c_scene_vehicle& car = rig.spawn(design, {20, 10.9, 0});
        c_scene_object_character driver{rig.scene.dynamics->spawn_character({}, {}, 0, 0, {}), {}, e_char_type::player};
        auto& driver_seat = get_component<c_scene_vehicle_component_seat>(car, seat);
        driver_seat.character = &driver;

        driver.input.buttons = ahead;
        rig.tick(900);
        EXPECT_NEAR(speed_of(car) * kmh, speed, speed / 10);
        bool is_upright = true;
        for (const uint64_t buttons : maneuvers)
        {
            driver.input.buttons = buttons;
            is_upright = !rig.run_until([&] { return get_uprightness(car) < 0.8; }, 180) && is_upright;
        }
        EXPECT_EQ(is_upright, stays_upright);
        if (!stays_upright || cab_height > 0) // A tall car tips over its front wheels when they lock.
            continue;

        driver.input.buttons = ahead;
        rig.tick(300);
        driver_seat.character = nullptr; // They get out at full speed.
        EXPECT_FALSE(rig.run_until([&] { return get_uprightness(car) < 0.8; }, 180));
        EXPECT_LT(speed_of(car), 0.1f);
    }
}

TEST(builders, parked_vehicles_start_at_a_low_throttle)
{
    for (const char* wheel : {"wheel_advanced_3_sus", "wheel_medium"})
        for (const float mass : {500.0f, 10000.0f})
        {
            propulsion_rig rig;
            rig.add_ground(10);
            c_scene_vehicle& car = rig.spawn(make_electric_car(wheel), {0, 10.9, 0});
            set_vehicle_mass(rig, car, mass);
            rig.tick(900);
            const double start = place_of(car).z;
            rig.set_input(car, {0, 3, 0}, 0.3f);
            rig.tick(1200);
            EXPECT_GT(place_of(car).z - start, 1) << wheel << " " << mass;
        }
}

TEST(builders, shaft_through_the_hull_leaves_no_leak)
{
    propulsion_rig rig;
    c_scene_vehicle& ship = rig.spawn(vehicle_design()
                                          .add("engine", {0, 3, -5}, R"(max_force_scale="1" rps_limit="12")")
                                          .fill({0, 3, -13}, {0, 3, -7}, "trans_straight")
                                          .add("propeller", {0, 3, -14})
                                          .turn(turned::y_to_minus_z)
                                          .shell({-12, 0, -12}, {12, 9, 12}),
                                      {3000, -0.4, 0});
    set_vehicle_mass(rig, ship, 4000);
    rig.tick(900);
    ASSERT_EQ(ship.bodies[0]->simulation.compartments.size(), 1u);
    const double start = place_of(ship).z;
    rig.set_input(ship, {0, 3, -5}, 0.5f);
    rig.set_input(ship, {0, 3, -5}, true);
    rig.tick(1200);
    EXPECT_GT(place_of(ship).y, -0.5);
    EXPECT_GT(std::abs(place_of(ship).z - start), 5);
}

// These lengths and powers are in the descriptions of the engines. If the bow rises further, it hides the sea ahead.
TEST(builders, drivers_of_boats_of_the_described_lengths_see_ahead_at_full_throttle)
{
    constexpr struct
    {
        const char *engine, *propeller, *max_power;
        int length, width, height, depth; // `depth` is that of the propeller below the hull
    } cases[] = {{"engine", "propeller", "0.1", 15, 7, 3, 1},
                 {"engine", "propeller", "0.1", 15, 9, 5, 2},
                 {"engine", "propeller", "0.1", 15, 11, 5, 3},
                 {"engine", "propeller", "1", 30, 15, 5, 1},
                 {"engine_diesel", "large_propeller", "1", 60, 27, 7, 1}};
    constexpr mm_vec3i rudder = {2, -1, 0};
    const double most_rise = std::sin(15 * pi_f64 / 180);
    for (const auto& [engine, propeller, max_power, length, width, height, depth] : cases)
    {
        SCOPED_TRACE(testing::Message() << length << " x " << width << " blocks, power " << max_power);
        propulsion_rig rig;
        const int beam = width / 2, shaft = height + 1;
        c_scene_vehicle& boat =
            rig.spawn(vehicle_design()
                          .add(engine, {0, shaft, 2}, "max_force_scale=\"" + std::string(max_power) + "\"")
                          .fill({0, -depth, 0}, {0, shaft, 0}, "trans_omni")
                          .add(propeller, {0, -depth, -1})
                          .turn(turned::y_to_minus_z)
                          .add("rudder", rudder)
                          .turn(turned::upside_down)
                          .shell({-beam, 0, 0}, {beam, height - 1, length - 1}),
                      {3000, 0, 0});
        rig.tick(300);
        rig.set_input(boat, {0, shaft, 2}, 1.0f);
        rig.set_input(boat, {0, shaft, 2}, true);
        EXPECT_FALSE(rig.run_until([&] { return object_of(boat).transform.columns[2].xyz.y > most_rise; }, 1200));
        EXPECT_GT(speed_of(boat), 1.5);
        for (const float turn : {1.0f, -1.0f})
        {
            rig.set_input(boat, rudder, turn);
            EXPECT_FALSE(rig.run_until([&] { return get_uprightness(boat) < 0.8; }, 600)) << turn;
        }
    }
}

namespace
{
// A drive on the deck of a boat that goes toward -z.
struct boat_drive
{
    int32_t deck; // the height of the deck, relative to the shaft's end
    std::vector<mm_vec3i> throttles, switches;
    mm_vec3i clutch = {}; // of a steam engine
};

// Adds a drive whose shaft ends at (0, 0, 0). `max_power` is a setting of engines, and `cylinders` is for one that is
// built from modules.
boat_drive add_drive(vehicle_design& design, const std::string& name, float max_power, int32_t cylinders)
{
    if (name.starts_with("motor"))
    {
        design.add(name, {0, 0, -1}).turn(turned::back);
        return {-1, {{0, 0, -1}}, {}};
    }
    if (name == "jet")
    {
        design.add("jet_engine_intake_small", {0, 0, -8}).turn("1,0,0,0,0,-1,0,1,0");
        int32_t z = -8;
        for (const char* part : {"jet_engine_compressor", "jet_engine_combustion_chamber", "jet_engine_turbine_small",
                                 "jet_engine_exhaust_basic"})
            design.add(part, {0, 0, ++z}).turn(turned::z_down);
        return {-2, {{0, 0, -6}}, {{0, 0, -7}}};
    }
    if (cylinders > 0)
    {
        const int32_t first = -1 - cylinders;
        design.add("engine_starter", {0, 0, first - 1})
            .add("engine_air_intake", {-1, 1, first})
            .add("fluid_port", {-1, 2, first})
            .add("engine_fuel_intake", {1, 1, first})
            .add("fluid_tank_small", {1, 3, first - 1}, R"(fluid_type="1")")
            .add("trans_straight", {1, 2, first})
            .turn("1,0,0,0,0,-1,0,1,0")
            .add("engine_exhaust", {0, 2, first})
            .add("engine_drive", {0, 0, -1});
        for (int32_t z = first; z < -1; ++z)
            design.add("engine_crankshaft", {0, 0, z}).add("engine_cylinder", {0, 1, z});
        return {-1, {{-1, 1, first}, {1, 1, first}}, {{0, 0, first - 1}}};
    }
    if (name.starts_with("engine"))
    {
        design.add(name, {0, 0, -2}, "max_force_scale=\"" + std::to_string(max_power) + "\"").turn(turned::back);
        return {-2, {{0, 0, -2}}, {{0, 0, -2}}};
    }
    const bool is_piston = name == "steam_piston";
    const mm_vec3i firebox = is_piston ? mm_vec3i{0, -4, -4} : mm_vec3i{0, -3, -6};
    design.add("steam_firebox", firebox)
        .add("coal_duct", firebox + mm_vec3i{1, 0, 0})
        .add("coal_hopper", firebox + mm_vec3i{2, 0, 0})
        .add("steam_boiler", firebox + mm_vec3i{0, 1, 0})
        .add(name, {0, is_piston ? -1 : 0, is_piston ? -2 : -3})
        .add("clutch", {0, 0, -1})
        .fill({0, firebox.y - 1, -1}, {0, -1, -1});
    if (!is_piston)
        design.fill({0, 0, -4}, {0, 1, -4}, "trans_omni").add("trans_omni", {0, 1, -3});
    return {firebox.y - 1, {}, {firebox}, {0, 0, -1}};
}
} // namespace

// These sizes and throttles, the speed and the minutes are in the descriptions of the drives. Those of the propeller
// give the greatest height and depth.
TEST(builders, boats_of_the_described_sizes_stay_upright_in_turns)
{
    constexpr struct
    {
        const char* drive;
        float throttle;
        int32_t length, width;
        bool stays_upright;
        float speed = 0, minutes = 0;
        int32_t cylinders = 0, described_height = 0; // or half the width
        const char* propeller = "propeller";
    } cases[] = {{"motor_small", 1, 15, 7, true, 9, 30, 0, 4},
                 {"motor_small", 1, 15, 7, true, 12, 30, 0, 1},
                 {"motor_small", 1, 15, 7, true, 9, 60, 0, 4, "large_propeller"},
                 {"motor_large", 1, 15, 9, false},
                 {"motor_large", 0.4f, 15, 7, false},
                 {"motor_large", 0.4f, 15, 9, true},
                 {"motor_large", 0.5f, 17, 9, true},
                 {"motor_large", 0.4f, 15, 9, false, 0, 0, 0, 0, "large_propeller"},
                 {"motor_large", 0.2f, 15, 9, true, 0, 0, 0, 0, "large_propeller"},
                 {"motor_large", 0.25f, 17, 9, true, 0, 0, 0, 0, "large_propeller"},
                 {"motor_large", 1, 21, 9, true, 0, 15},
                 {"motor_large", 1, 21, 9, true, 0, 30, 0, 0, "large_propeller"},
                 {"engine", 0.1f, 15, 7, false, 0, 0, 0, 4},
                 {"engine", 0.1f, 15, 9, true},
                 {"engine", 0.2f, 15, 9, false},
                 {"engine", 0.2f, 19, 9, true},
                 {"engine", 1, 20, 11, false},
                 {"engine", 1, 30, 11, true},
                 {"engine_diesel", 1, 25, 11, false},
                 {"engine_diesel", 1, 30, 11, true},
                 {"engine_diesel", 1, 50, 15, false, 0, 0, 0, 0, "large_propeller"},
                 {"engine_diesel", 1, 60, 15, true, 0, 0, 0, 0, "large_propeller"},
                 {"jet", 1, 25, 9, false},
                 {"jet", 1, 30, 11, true},
                 {"jet", 0.5f, 20, 9, true},
                 {"steam_piston", 1, 25, 11, true},
                 {"steam_turbine", 1, 25, 11, false},
                 {"steam_turbine", 1, 35, 9, false},
                 {"steam_turbine", 1, 35, 11, true},
                 {"one cylinder", 1, 15, 7, false, 0, 0, 1},
                 {"one cylinder", 1, 25, 11, true, 0, 0, 1},
                 {"two cylinders", 1, 20, 9, false, 0, 0, 2},
                 {"two cylinders", 1, 30, 11, true, 0, 0, 2},
                 {"four cylinders", 1, 25, 11, false, 0, 0, 4},
                 {"four cylinders", 1, 35, 11, true, 0, 0, 4}};
    constexpr int32_t propeller_depth = 2; // below the hull
    for (const auto& [name, throttle, length, width, stays_upright, speed, minutes, cylinders, described_height,
                      propeller] : cases)
    {
        const int32_t height = described_height > 0 ? described_height : width / 2;
        SCOPED_TRACE(testing::Message() << name << " at " << throttle << ", " << length << " x " << width << " x "
                                        << height << " blocks, " << propeller);
        propulsion_rig rig;
        get_game_mode_settings().infinite_batteries = minutes == 0;
        vehicle_design design;
        const std::string_view drive_name = name;
        const bool is_jet = drive_name == "jet", is_electric = drive_name.starts_with("motor"),
                   is_engine = drive_name.starts_with("engine");
        const boat_drive drive = add_drive(design, name, throttle, cylinders);
        const int32_t bottom = drive.deck - height + 1, beam = width / 2;
        const mm_vec3i rudder = {0, bottom - 1, -1}, battery = {0, drive.deck + 1, -length / 2 - 3};
        if (!is_jet)
            design.fill({0, bottom - propeller_depth, 0}, {}, "trans_omni")
                .add(propeller, {0, bottom - propeller_depth, 1})
                .turn(turned::z_down);
        design.add("seat_helm", {0, drive.deck + 1, 3 - length})
            .add(drive_name == "motor_large" ? "battery_large" : "battery_small", battery);
        if (is_electric)
            design.link(battery, {0, 0, -1}, e_logic_node_type::electric);
        else
            design.add("fluid_tank_small", battery + mm_vec3i{2, 0, 0}, R"(fluid_type="1")")
                .add("radiator", battery + mm_vec3i{-1, 0, 0});
        c_scene_vehicle& boat = rig.spawn(design.add("rudder", rudder)
                                              .turn(turned::upside_down)
                                              .shell({-beam, bottom, -length}, {beam, drive.deck, -1}),
                                          {3000, -0.25 * bottom - 0.2, 0});
        rig.tick(300);
        for (const mm_vec3i& voxel : drive.throttles)
            rig.set_input(boat, voxel, is_engine ? 1 : throttle);
        for (const mm_vec3i& voxel : drive.switches)
            rig.set_input(boat, voxel, true);
        if (drive.clutch.z != 0)
        {
            boat.coal_islands[0]->amount[0] = 12;
            rig.tick(9000); // until the boiler is hot
            rig.set_input(boat, drive.clutch, throttle);
        }
        const auto capsizes = [&] { return get_uprightness(boat) < 0.7; };
        bool is_upright = !rig.run_until(capsizes, is_jet ? 2400 : 1200);
        if (speed > 0)
        {
            EXPECT_NEAR(speed_of(boat) * 3.6f, speed, 1);
        }
        if (minutes > 0)
        {
            const float charge = rig.get_output<float>(boat, battery);
            rig.tick(600);
            EXPECT_NEAR((1 / (charge - rig.get_output<float>(boat, battery))) / 6, minutes, minutes / 5);
        }
        for (const float turn : {1.0f, -1.0f})
        {
            rig.set_input(boat, rudder, turn);
            is_upright = is_upright && !rig.run_until(capsizes, 600);
        }
        EXPECT_EQ(is_upright, stays_upright);

        // The editor warns of a hull that is too narrow, but not of a drive that is too strong for the length.
        const std::string text = design.to_xml();
        c_scene_vehicle draft({});
        draft.load_for_editing(nullptr, *rig.scene.tech_tree, mm_buffer(text.data(), text.size()));
        const std::optional<c_flotation> predicted = predict_flotation(draft);
        EXPECT_EQ(predicted &&
                      (predicted->posture != c_flotation::e_posture::upright || predicted->rolls_over_in_turns),
                  width < 9 && !stays_upright);
    }
}
