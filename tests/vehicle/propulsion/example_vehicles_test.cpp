// Every example vehicle of the workbench, loaded as the editor spawns it and driven by the keys of its seat, with
// limited fuel and batteries, and with damage.
#include "characters/character.h"
#include "environment/ocean/scene_ocean.h"
#include "environment/weather/scene_weather.h"
#include "physics/joints/physics_constraint.h"
#include "propulsion_rig.h"
#include "scene/track_graph.h"
#include "vehicle/body/hull/vehicle_door_opening.h"
#include "vehicle/components/crew/button.h"
#include "vehicle/components/crew/indicator.h"
#include "vehicle/components/crew/seat.h"
#include "vehicle/components/machinery/electric.h"
#include "vehicle/components/machinery/plant_designs.h"
#include "vehicle/components/machinery/water.h"
#include "vehicle/components/propulsion/couplings/magall.h"
#include "vehicle/components/propulsion/doors/door.h"
#include "vehicle/components/propulsion/drive/engine.h"
#include "vehicle/components/propulsion/drive/force_emitter.h"
#include "vehicle/components/propulsion/ground/wheel_advanced.h"
#include "vehicle/components/propulsion/rope_hook/rope_hook.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"
#include "world_objects/ropes/ropes.h"

#include <filesystem>

namespace
{
constexpr uint32_t forward = character_button_up, back = character_button_down, right = character_button_right,
                   left = character_button_left, climb = character_button_throttle_up,
                   descend = character_button_throttle_down;

struct example_vehicles : testing::Test, vehicle_rig
{
    example_vehicles()
    {
        c_game_mode_settings& rules = get_game_mode_settings();
        rules.infinite_batteries = rules.infinite_fuel = false;
        rules.engine_overheating = get_difficulty_settings().vehicle_damage = true;
        driver.peer_id = 3;
    }
    ~example_vehicles() override
    {
        if (seat)
            seat->character = nullptr;
    }

    void unload()
    {
        remove(*vehicle);
        seat = nullptr;
    }
    void load(const std::string& path, const mm_vec3& position)
    {
        std::stringstream text;
        text << std::ifstream(path).rdbuf();
        vehicle = &spawn(text.str(), propulsion::make_frame({}, position));
        seat = nullptr;
        each_part<c_scene_vehicle_component_water>([](auto& tank) { tank.add_fill(tank.get_requested_fill()); });
        each_part<c_scene_vehicle_component_seat>(
            [&](auto& part)
            {
                if (part.has_controls())
                    seat = &part;
            });
    }
    template <class type, class function> void each_part(function act)
    {
        for (const std::unique_ptr<c_scene_vehicle_body>& body : vehicle->bodies)
            for (c_scene_vehicle_component_dynamic_base* part : body->dynamic_components)
                if (auto* const found = dynamic_cast<type*>(part))
                    act(*found);
    }

    // Sits down in a newly spawned vehicle. Returns where it waits for the driver's keys.
    mm_vec3d board(const std::string& name, const mm_vec3& position)
    {
        load("rom/data/vehicles/" + name + ".xml", position);
        EXPECT_FALSE(seat->control_labels[0].empty() && seat->control_labels[1].empty()) << "no key has a label";
        tick(300);
        const mm_vec3d start = place_of(*vehicle);
        sit_down();
        tick(300);
        EXPECT_LT(vec3d_distance(place_of(*vehicle), start), 1);
        return start;
    }
    void sit_down() { seat->character = &driver; }
    void stand_up()
    {
        hold({});
        seat->character = nullptr;
    }
    void hold(std::initializer_list<uint32_t> keys)
    {
        driver.input.buttons = 0;
        for (const uint32_t key : keys)
            driver.input.buttons |= uint64_t{1} << key;
    }

    // Waits until the vehicle has turned to one side by an angle, in radians.
    bool turns(uint32_t side, double angle, int ticks)
    {
        const double heading = get_heading();
        return run_until(
            [&]
            {
                const double turned = std::remainder(get_heading() - heading, 2 * pi);
                return (side == right ? turned : -turned) > angle;
            },
            ticks);
    }
    double get_heading() const
    {
        const mm_vec3d& forward = object_of(*vehicle).transform.columns[2].xyz;
        return std::atan2(forward.x, forward.z);
    }
    void expect_sound()
    {
        EXPECT_GT(object_of(*vehicle).transform.columns[1].xyz.y, 0.95) << "upright";
        each_part<c_scene_vehicle_component_dynamic_base>([](auto& part)
                                                          { EXPECT_EQ(part.damage, 0u) << part.definition->name; });
        each_part<c_scene_vehicle_component_engine>([](auto& engine) { EXPECT_LT(engine.temperature, 80); });
    }

    c_scene_object_character driver{scene.dynamics->spawn_character({}, {}, 0, 0, {}), {}, e_char_type::player};
    c_scene_vehicle* vehicle = nullptr;
    c_scene_vehicle_component_seat* seat = nullptr;
};
} // namespace

TEST_F(example_vehicles, drive_300_meters_and_back_and_park)
{
    constexpr float shore = 10, rails = 30;
    add_ground(shore);
    scene.track_graph->add_node({50, rails, -1000});
    scene.track_graph->add_node({50, rails, 1000});
    scene.track_graph->add_edge(0, 1);
    scene.track_graph->finish_edges();
    const struct
    {
        const char* name;
        mm_vec3 position;
        float speed; // in m/s, at least
    } rides[] = {{"fishing_boat", {3000, -0.4f, 0}, 4.5f},   {"speedboat", {3000, -0.4f, 0}, 9},
                 {"car", {0, shore + 1, -400}, 15},          {"crane_truck", {0, shore + 1, -400}, 10},
                 {"mining_truck", {0, shore + 1, -400}, 10}, {"train", {50, rails + 0.85f, -400}, 15}};
    for (const auto& ride : rides)
    {
        SCOPED_TRACE(ride.name);
        const mm_vec3d start = board(ride.name, ride.position);
        const auto get_way = [&] { return place_of(*vehicle).z - start.z; };
        hold({forward});
        EXPECT_TRUE(run_until([&] { return get_way() > 300; }, static_cast<int>(60 * (10 + 300 / ride.speed))))
            << get_way();
        EXPECT_GT(speed_of(*vehicle), ride.speed);
        hold({back});
        EXPECT_TRUE(run_until([&] { return get_way() < 0; }, static_cast<int>(60 * (30 + 300 / ride.speed))))
            << get_way();
        EXPECT_NEAR(place_of(*vehicle).x, start.x, 15);
        if (ride.position.y == shore + 1)
        {
            hold({});
            tick(600);
            EXPECT_LT(speed_of(*vehicle), 0.1f) << "the brake holds it while the driver presses no key";
        }
        for (const uint32_t side : {right, left})
        {
            if (ride.name == std::string("train"))
            {
                hold({forward}); // it has no other brakes
                EXPECT_TRUE(run_until([&] { return speed_of(*vehicle) < 1; }, 600));
                break;
            }
            hold({forward, side});
            EXPECT_TRUE(turns(side, 1, 1200));
        }
        expect_sound();
        stand_up();
        tick(1200);
        EXPECT_LT(speed_of(*vehicle), 0.3f) << "parked";
        unload();
    }
}

// The brake that holds it while the driver presses no key follows the wheels, not the speed over ground.
TEST_F(example_vehicles, stay_in_place_on_a_moving_deck_with_their_driver)
{
    for (const char* const name : {"car", "crane_truck", "mining_truck"})
    {
        SCOPED_TRACE(name);
        c_scene_vehicle& deck = spawn(vehicle_design().fill({-12, 0, -30}, {12, 0, 30}), {3000, 20, 0});
        set_vehicle_mass(*this, deck, 100000);
        physics.set_gravity(0, &object_of(deck));
        load(std::string("rom/data/vehicles/") + name + ".xml",
             vec3_init_from_vec3d(place_of(deck) + mm_vec3d{0, 1, 0}));
        sit_down();
        tick(300);
        const mm_vec3d place = place_of(*vehicle) - place_of(deck);
        double moved = 0;
        for (int i = 0; i < 900; ++i)
        {
            physics.set_activate(&object_of(deck));
            physics.set_linear_velocity(&object_of(deck), {0, 0, std::min(0.015f * static_cast<float>(i), 10.0f)});
            physics.set_angular_velocity(&object_of(deck), {});
            tick();
            moved = std::max(moved, vec3d_distance(place_of(*vehicle) - place_of(deck), place));
        }
        EXPECT_LT(moved, 0.1);
        remove(*vehicle);
        remove(deck);
        seat = nullptr;
    }
}

TEST_F(example_vehicles, crane_truck_tows_parked_vehicles_once_their_brakes_are_released)
{
    constexpr mm_vec3i magnet_voxel = {0, 8, -14};
    add_ground(10);
    const struct
    {
        const char* name;
        float distance; // at which the magnet hangs above the front
        mm_vec3i release_button;
    } cars[] = {{"car", 5.25f, {4, 1, 0}}, {"mining_truck", 5.75f, {4, 1, 0}}, {"plane", 6.25f, {2, 1, -8}}};
    for (const auto& [name, distance, release_button] : cars)
    {
        SCOPED_TRACE(name);
        load(std::string("rom/data/vehicles/") + name + ".xml", {0, 11, -distance});
        c_scene_vehicle& car = *vehicle;
        auto& button = get_component<c_scene_vehicle_component_button>(car, release_button);
        load("rom/data/vehicles/crane_truck.xml", {0, 11, 0});
        tick(300);
        sit_down();
        const auto press = [&](uint32_t hotkey, int ticks)
        {
            hold({character_button_hotkey_1 + hotkey - 1});
            tick(ticks);
            hold({});
            tick(5);
        };
        press(2, 5);
        const auto& magnet = get_component<c_scene_vehicle_component_magall>(*vehicle, magnet_voxel);
        for (int i = 0; i < 40 && !magnet.joint; ++i)
            press(3, 10);
        press(4, 60);
        ASSERT_TRUE(magnet.joint);

        const mm_vec3d start = place_of(car);
        hold({forward});
        tick(300);
        EXPECT_LT(vec3d_distance(place_of(car), start), 3) << "parked";
        hold({});
        tick(120);
        button.use(/*press*/ true, {}, /*release*/ false);
        tick(5);
        button.use(false, {}, false);
        hold({forward});
        EXPECT_TRUE(run_until([&] { return vec3d_distance(place_of(car), start) > 30; }, 900));
        EXPECT_TRUE(magnet.joint);

        stand_up();
        remove(*vehicle);
        vehicle = &car;
        each_part<c_scene_vehicle_component_seat>([&](auto& part) { seat = part.has_controls() ? &part : seat; });
        sit_down();
        tick(60);
        stand_up();
        tick(60);
        each_part<c_scene_vehicle_component_wheel_advanced>(
            [](auto& wheel) { EXPECT_TRUE(wheel.is_on) << "the next driver parks it"; });
        remove(car);
        seat = nullptr;
    }
}

TEST_F(example_vehicles, train_pulls_three_wagons)
{
    constexpr double rails = 30, car_length = 6.5;
    scene.track_graph->add_node({50, rails, -1000});
    scene.track_graph->add_node({50, rails, 3000});
    scene.track_graph->add_edge(0, 1);
    scene.track_graph->finish_edges();
    load("rom/data/vehicles/train.xml", {50, rails + 0.85f, 0});
    mm_mat4d place =
        propulsion::make_frame(propulsion::rotation_y(-propulsion::quarter_turn), {50, rails + 0.85f, -13.6f});
    std::vector<const c_scene_vehicle*> wagons;
    for (int i = 0; i < 2; ++i, place.columns[3].xyz.z -= car_length)
        wagons.push_back(&spawn(plants::make_rail_car({-8, 8}).to_xml(), place));
    tick(120);
    sit_down();
    hold({forward});
    tick(60 * 60);
    EXPECT_GT(speed_of(*vehicle), 15);
    const double front = place_of(*vehicle).z;
    EXPECT_NEAR(object_of(*vehicle, 1).transform.columns[3].xyz.z, front - 6.8, 0.5);
    for (const c_scene_vehicle* const wagon : wagons)
        EXPECT_NEAR(place_of(*wagon).z, front - (wagon == wagons[0] ? 13.5 : 20), 0.5);
}

TEST_F(example_vehicles, train_stays_in_a_storm_where_it_was_parked)
{
    constexpr double rails = 30;
    for (const double x : {50, 100})
    {
        const auto node = static_cast<uint32_t>(scene.track_graph->nodes.size());
        scene.track_graph->add_node({x, rails, -1000});
        scene.track_graph->add_node({x, rails, 1000});
        scene.track_graph->add_edge(node, node + 1);
    }
    scene.track_graph->finish_edges();
    c_game_mode_settings& rules = get_game_mode_settings();
    rules.override_weather = rules.override_wind = true;
    for (const float direction : {0.0f, 0.7f, pi})
    {
        SCOPED_TRACE(direction);
        scene.weather->wind_override = {1, 1};
        scene.weather->wind_direction_override = direction;
        load("rom/data/vehicles/train.xml", {50, rails + 0.85f, 0});
        c_scene_vehicle& wagon =
            spawn(plants::make_rail_car({-8, 8}).to_xml(),
                  propulsion::make_frame(propulsion::rotation_y(-propulsion::quarter_turn), {100, rails + 0.85f, 0}));
        tick(60);
        const mm_vec3d place = place_of(*vehicle), wagon_place = place_of(wagon);
        for (const bool is_manned : {false, true})
        {
            if (is_manned)
                sit_down();
            tick(3600);
            EXPECT_LT(vec3d_distance(place_of(*vehicle), place), 0.05) << is_manned;
            EXPECT_LT(vec3d_distance(place_of(wagon), wagon_place), 0.05) << is_manned;
        }
        for (const uint32_t key : {forward, back})
        {
            hold({key});
            tick(1800);
            EXPECT_GT(speed_of(*vehicle), 10) << "against the wind and with it";
        }
        hold({forward});
        ASSERT_TRUE(run_until([&] { return speed_of(*vehicle) < 1.5f; }, 1800));
        stand_up();
        tick(3600);
        EXPECT_LT(speed_of(*vehicle), 0.01f) << "also where a driver left it at a walking pace";
        remove(wagon);
        unload();
    }
}

TEST_F(example_vehicles, boats_reach_the_next_islands_and_return)
{
    constexpr float farthest = 11000; // meters to an island for sale
    for (const char* name : {"fishing_boat", "speedboat"})
    {
        SCOPED_TRACE(name);
        load(std::string("rom/data/vehicles/") + name + ".xml", {3000, -0.4f, 0});
        const auto get_fuel = [&]
        {
            float fuel = 0;
            each_part<c_scene_vehicle_component_water>([&](auto& tank) { fuel += tank.contents.vol[fluid_diesel]; });
            return fuel;
        };
        const c_scene_vehicle_component_indicator* gauge = nullptr;
        each_part<c_scene_vehicle_component_indicator>(
            [&](auto& dial)
            {
                if (dial.custom_name == "Diesel in the main tank (L)")
                    gauge = &dial;
            });
        ASSERT_TRUE(gauge);
        sit_down();
        hold({forward});
        tick(1800);
        const float fuel = get_fuel(), shown = gauge->value;
        const mm_vec3d start = place_of(*vehicle);
        tick(3 * 3600);
        EXPECT_NEAR(shown - gauge->value, 10 * (fuel - get_fuel()), 1) << "the driver sees what the engine burns";
        EXPECT_GT(vec3d_distance(place_of(*vehicle), start) * fuel / (fuel - get_fuel()), 2 * farthest);
        each_part<c_scene_vehicle_component_electric>(
            [](auto& part) { EXPECT_TRUE(!part.is_battery() || part.get_charge() > 0.95f); });
        expect_sound();
        unload();
    }
}

// An empty boat is kept where it was left. That force must not bring a driver back who moves in small steps.
TEST_F(example_vehicles, boats_stay_where_a_short_push_of_the_engine_took_them)
{
    for (const char* name : {"fishing_boat", "speedboat"})
    {
        const mm_vec3d start = board(name, {3000, -0.4f, 0});
        hold({forward});
        tick(30);
        hold({});
        tick(1800);
        EXPECT_GT(vec3d_distance(place_of(*vehicle), start), 1.5) << name;
        unload();
    }
}

TEST_F(example_vehicles, boats_fill_the_tank_of_another_boat_through_a_hose)
{
    const auto find_anchor = [&](const char* name)
    {
        c_scene_vehicle_component_rope_hook* anchor = nullptr;
        each_part<c_scene_vehicle_component_rope_hook>(
            [&](auto& hook)
            {
                if (hook.get_name().view().starts_with(name))
                    anchor = &hook;
            });
        return anchor;
    };
    load("rom/data/vehicles/fishing_boat.xml", {3050, -0.4f, 0});
    c_scene_vehicle_component_rope_hook* const inlet = find_anchor("Diesel for this boat");
    c_scene_vehicle_component_water* tank = nullptr;
    each_part<c_scene_vehicle_component_water>(
        [&](auto& part)
        {
            if (part.get_name() == "Diesel")
                tank = &part;
        });
    ASSERT_TRUE(inlet && tank);
    for (const char* name : {"fishing_boat", "speedboat"})
    {
        tank->set_level(10, fluid_diesel); // of 100
        board(name, {3000, -0.4f, 0});
        c_scene_vehicle_component_rope_hook* const outlet = find_anchor("Diesel for another boat");
        ASSERT_TRUE(outlet) << name;
        outlet->link_to(*inlet);
        EXPECT_TRUE(run_until([&] { return tank->contents.vol[fluid_diesel] > 30; }, 3600))
            << name << ": " << tank->contents.vol[fluid_diesel];
        outlet->reset();
        unload();
    }
}

TEST_F(example_vehicles, speedboat_that_drives_off_loses_its_hose_or_cable_and_stays_upright)
{
    const auto find_anchor = [](const c_scene_vehicle& owner)
    {
        c_scene_vehicle_component_rope_hook* found = nullptr;
        for (c_scene_vehicle_component_dynamic_base* const part : owner.bodies[0]->dynamic_components)
            if (auto* const hook = part->as_rope_hook();
                hook && hook->accepts(static_cast<uint32_t>(e_rope_type::hose)))
                found = hook;
        return found;
    };
    for (const e_rope_type type : {e_rope_type::hose, e_rope_type::cable})
        for (const bool is_docked : {true, false})
        {
            SCOPED_TRACE(testing::Message()
                         << static_cast<uint32_t>(type) << (is_docked ? " at a dock" : " at a boat"));
            c_scene_vehicle& other =
                is_docked ? spawn(vehicle_design().fill({}, {4, 8, 4}).add("rope_hook_fluid", {2, 9, 2}).make_static(),
                                  {2993, -1, 0})
                          : spawn(read_example_vehicle("speedboat"), propulsion::make_frame({}, {2992, -0.4f, 0}));
            board("speedboat", {3000, -0.4f, 0});
            ASSERT_TRUE(scene.ropes->create_rope(physics, *find_anchor(other), *find_anchor(*vehicle), type,
                                                 /*length*/ 0, /*activate*/ true));
            hold({forward, right});
            double least_height = 1; // of the masts' directions
            EXPECT_TRUE(run_until(
                [&]
                {
                    scene.ropes->update(physics, *scene.ocean, container.hulls);
                    for (const c_scene_vehicle* const boat : {&other, vehicle})
                        least_height = std::min(least_height, object_of(*boat).transform.columns[1].xyz.y);
                    return scene.ropes->active.empty();
                },
                1500));
            EXPECT_GT(least_height, 0.85);
            stand_up();
            remove(other);
            unload();
        }
}

TEST_F(example_vehicles, helicopter_waits_hovers_flies_a_kilometer_and_back_and_lands)
{
    add_ground(10);
    const mm_vec3d start = board("helicopter", {0, 10.2f, -500});
    const auto get_height = [&] { return place_of(*vehicle).y - start.y; };
    hold({forward});
    tick(600);
    EXPECT_LT(vec3d_distance(place_of(*vehicle), start), 0.1) << "it waits on the ground until the pilot climbs";

    hold({climb});
    ASSERT_TRUE(run_until([&] { return get_height() > 30; }, 1800)) << get_height();
    hold({});
    tick(120);
    const double cruising_height = get_height();
    for (const uint32_t side : {character_button_pedal_right, character_button_pedal_left})
    {
        hold({side});
        tick(120);
        hold({});
        const double heading = get_heading();
        tick(600);
        EXPECT_LT(std::abs(std::remainder(get_heading() - heading, 2 * pi)), 0.45) << "it stops turning";
    }
    EXPECT_LT(speed_of(*vehicle), 0.2f) << "it hovers";
    EXPECT_LT(vec3d_distance(place_of(*vehicle), start + mm_vec3d{0, cruising_height, 0}), 10);

    for (const auto& [key, way] : {std::pair{forward, 1000.0}, {back, 0.0}})
    {
        hold({key});
        ASSERT_TRUE(run_until([&] { return std::abs(place_of(*vehicle).z - start.z - way) < 20; }, 6000))
            << place_of(*vehicle).z;
        EXPECT_NEAR(get_height(), cruising_height, 3);
    }
    hold({});
    tick(1200);
    EXPECT_LT(speed_of(*vehicle), 0.2f) << "it hovers";

    // The tail rotor doesn't bank it, even when the main rotor has little to carry.
    for (const uint32_t side : {character_button_pedal_right, character_button_pedal_left})
    {
        const uint32_t other_side = character_button_pedal_right + character_button_pedal_left - side;
        double least_height = 1; // of the mast's direction
        for (int i = 0; i < 600; ++i)
        {
            if (i % 120 == 0)
                hold({descend, side});
            if (i % 120 == 60)
                hold({climb, other_side});
            tick();
            least_height = std::min(least_height, object_of(*vehicle).transform.columns[1].xyz.y);
            if (i == 59)
            {
                EXPECT_GT(least_height, std::cos(8 * pi / 180));
            }
        }
        EXPECT_GT(least_height, std::cos(30 * pi / 180));
        hold({});
        tick(600);
    }

    hold({descend});
    float sink = 0;
    ASSERT_TRUE(run_until(
        [&]
        {
            sink = -object_of(*vehicle).linear_velocity.y;
            return get_height() < 0.2;
        },
        3600))
        << get_height();
    EXPECT_LT(sink, 2);
    stand_up();
    tick(600);
    EXPECT_LT(speed_of(*vehicle), 0.1f);
    expect_sound();
}

// Its description promises both.
TEST_F(example_vehicles, helicopter_flies_6_km_and_hovers_until_7_minutes_have_passed)
{
    constexpr double way = 6000;
    constexpr uint32_t duration = 7 * 3600; // in ticks
    const mm_vec3d start = board("helicopter", {3000, 0.5f, 0});
    const uint32_t start_tick = network.network_tick;
    hold({climb});
    ASSERT_TRUE(run_until([&] { return place_of(*vehicle).y > 60; }, 1800));
    hold({forward});
    ASSERT_TRUE(run_until([&] { return place_of(*vehicle).z - start.z > way; }, duration)) << place_of(*vehicle).z;
    hold({});
    tick(600);
    const double height = place_of(*vehicle).y;
    EXPECT_GT(height, 55);
    ASSERT_LT(network.network_tick - start_tick, duration);
    while (network.network_tick - start_tick < duration)
        tick();
    EXPECT_NEAR(place_of(*vehicle).y, height, 3);
    EXPECT_LT(speed_of(*vehicle), 0.2f);
}

TEST_F(example_vehicles, helicopter_keeps_its_height_in_a_storm)
{
    c_game_mode_settings& rules = get_game_mode_settings();
    rules.override_weather = rules.override_wind = true;
    scene.weather->wind_override = {1, 1};
    load("rom/data/vehicles/helicopter.xml", {3000, 0.5f, 0});
    sit_down();
    hold({climb});
    ASSERT_TRUE(run_until([&] { return place_of(*vehicle).y > 40; }, 1800));
    hold({});
    tick(600);
    const double height = place_of(*vehicle).y;
    tick(7200);
    EXPECT_NEAR(place_of(*vehicle).y, height, 2);
    for (const uint32_t key : {forward, back, left, right})
    {
        hold({key});
        tick(900);
        EXPECT_NEAR(place_of(*vehicle).y, height, 4) << key;
        hold({});
        tick(900);
        EXPECT_NEAR(place_of(*vehicle).y, height, 4) << key;
    }
}

// What keeps its height in wind must not hold it on the ground.
TEST_F(example_vehicles, helicopter_lifts_off_within_three_seconds_after_a_wait_with_the_descend_key)
{
    add_ground(10);
    c_game_mode_settings& rules = get_game_mode_settings();
    rules.override_weather = rules.override_wind = true;
    for (const float wind : {0.0f, 1.0f})
    {
        scene.weather->wind_override = {wind, wind};
        const mm_vec3d start = board("helicopter", {0, 10.2f, -500});
        hold({descend});
        tick(3600);
        hold({climb});
        EXPECT_TRUE(run_until([&] { return place_of(*vehicle).y > start.y + 1; }, 180)) << wind;
        hold({});
        unload();
    }
}

// So it hits nobody who gets in or out, not even from a dock, which is as high as the blades.
TEST_F(example_vehicles, helicopter_rotor_turns_only_to_fly)
{
    constexpr float harmless_speed = 2;
    add_ground(10);
    for (const mm_vec3& place : {mm_vec3{0, 10.2f, -500}, {3000, 0.5f, 0}})
    {
        const mm_vec3d start = board("helicopter", place);
        const auto is_still = [&]
        {
            float speed = 0;
            each_part<c_scene_vehicle_component_force_emitter>([&](const auto& part)
                                                               { speed = std::max(speed, std::abs(part.prop_vel)); });
            return speed < harmless_speed;
        };
        EXPECT_TRUE(is_still()) << "before the start";
        for (const bool is_piloted : {true, false})
        {
            sit_down();
            hold({climb});
            ASSERT_TRUE(run_until([&] { return place_of(*vehicle).y > start.y + 5; }, 600));
            EXPECT_FALSE(is_still());
            hold({descend});
            if (!is_piloted)
                stand_up();
            ASSERT_TRUE(run_until([&] { return place_of(*vehicle).y < start.y + 0.3; }, 1200));
            EXPECT_TRUE(run_until(is_still, 180)) << is_piloted;
            tick(300);
            EXPECT_TRUE(is_still()) << is_piloted;
        }
        unload();
    }
}

// With full lift from the start, the load of the blades would keep the rotor too slow to take off.
TEST_F(example_vehicles, heavy_helicopter_takes_off_for_a_pilot_who_climbs_at_once)
{
    constexpr float cargo = 400;
    add_ground(10);
    load("rom/data/vehicles/helicopter.xml", {0, 10.2f, -500});
    set_vehicle_mass(*this, *vehicle, vehicle->bodies[0]->physics_mass + cargo);
    tick(300);
    const mm_vec3d start = place_of(*vehicle);
    sit_down();
    hold({climb});
    EXPECT_TRUE(run_until([&] { return place_of(*vehicle).y > start.y + 1; }, 240));
}

TEST_F(example_vehicles, helicopter_stays_on_the_sea_in_a_storm_until_its_pilot_climbs)
{
    c_game_mode_settings& rules = get_game_mode_settings();
    rules.override_weather = rules.override_wind = true;
    scene.weather->wind_override = {0.85f, 0.85f};
    const mm_vec3 wind = scene.weather->sample({}).wind_velocity;
    uint32_t seed = 1;
    scene.ocean->start_session(seed, nullptr);
    scene.ocean->follow_cloud_wind(mm_vec2{wind.x, wind.z} * 0.01f);
    const auto sail_until = [&](const std::function<bool()>& is_reached, int ticks)
    {
        return run_until(
            [&]
            {
                scene.ocean->update(network.network_tick + 1);
                return is_reached();
            },
            ticks);
    };
    const auto is_at = [&](double height) { return place_of(*vehicle).y > height; };
    const auto is_afloat = [&]
    { return place_of(*vehicle).y < scene.ocean->get_surface_height(place_of(*vehicle)) + 1; };

    load("rom/data/vehicles/helicopter.xml", {3000, 0.5f, 0});
    sit_down();
    hold({climb});
    ASSERT_TRUE(sail_until([&] { return is_at(40); }, 1800)) << place_of(*vehicle).y;
    hold({descend});
    ASSERT_TRUE(sail_until(is_afloat, 1800)) << place_of(*vehicle).y;
    hold({});
    for (int minute = 0; minute < 3; ++minute)
    {
        EXPECT_FALSE(sail_until([&] { return is_at(20); }, 3600)) << minute;
        EXPECT_TRUE(sail_until(is_afloat, 1200)) << "between two waves after minute " << minute;
    }
    hold({climb});
    EXPECT_TRUE(sail_until([&] { return is_at(40); }, 1800)) << place_of(*vehicle).y;
}

TEST_F(example_vehicles, plane_flies_a_circuit_and_lands_in_any_wind)
{
    constexpr float ground = 10, runway = 280;
    constexpr float open_ground = 110; // ahead of the start island's workbench
    (void)physics.create_box({0, ground - 10, 0}, {10000, 10, 10000}, 0, 0, 0, false, false);
    c_game_mode_settings& rules = get_game_mode_settings();
    rules.override_weather = rules.override_wind = true;
    struct c_wind
    {
        float strength, direction; // 0.133 is 8 m/s
    };
    for (const c_wind& wind : {c_wind{0, 0}, {0.133f, pi}, {0.133f, pi / 2}})
    {
        SCOPED_TRACE(testing::Message() << wind.strength << " " << wind.direction);
        scene.weather->wind_override = {wind.strength, wind.strength};
        scene.weather->wind_direction_override = wind.direction;
        const mm_vec3d start = board("plane", {0, ground + 1, -500});
        const auto get_height = [&] { return place_of(*vehicle).y - start.y; };
        hold({climb});
        ASSERT_TRUE(run_until([&] { return get_height() > 1; }, 900));
        EXPECT_LT(place_of(*vehicle).z - start.z, open_ground);
        hold({climb, back});
        ASSERT_TRUE(run_until([&] { return get_height() > 80; }, 1800)) << get_height();

        // It keeps its height while the pilot touches no key, and turns only slowly into a side wind.
        hold({});
        tick(300);
        const double cruising_height = get_height(), course = get_heading();
        tick(1800);
        EXPECT_NEAR(get_height(), cruising_height, 20);
        EXPECT_NEAR(std::remainder(get_heading() - course, 2 * pi), 0, wind.strength > 0 ? 0.2 : 0.05);
        EXPECT_GT(object_of(*vehicle).transform.columns[1].xyz.y, 0.98) << "level wings";

        for (const uint32_t side : {right, left})
        {
            const double height = get_height();
            hold({side});
            ASSERT_TRUE(turns(side, 3, 1500));
            EXPECT_NEAR(get_height(), height, 20);
            hold({});
            tick(300);
        }

        // With a closed throttle it sinks gently, touches down and brakes by itself.
        constexpr double way_to_runway = 350;
        hold({forward});
        ASSERT_TRUE(run_until([&] { return get_height() < 42; }, 3600));
        hold({});
        tick(240);
        EXPECT_NEAR(get_height(), 30, 2);
        const mm_vec3d approach = place_of(*vehicle);
        hold({descend});
        tick(240);
        hold({});
        float sink = 0;
        ASSERT_TRUE(run_until(
            [&]
            {
                sink = -object_of(*vehicle).linear_velocity.y;
                EXPECT_LT(sink, 5);
                return get_height() < 0.3;
            },
            7200))
            << get_height();
        EXPECT_LT(sink, 3);
        EXPECT_GT(vec3d_distance(place_of(*vehicle), approach), way_to_runway);
        ASSERT_TRUE(run_until([&] { return speed_of(*vehicle) < 0.5f; }, 1800)) << speed_of(*vehicle);
        EXPECT_LT(vec3d_distance(place_of(*vehicle), approach), way_to_runway + runway);
        // It backs away from what it has run into, and stays slow however long the pilot holds the key.
        const mm_vec3d stop = place_of(*vehicle), ahead = object_of(*vehicle).transform.columns[2].xyz;
        float top_speed = 0;
        hold({descend});
        EXPECT_TRUE(run_until(
            [&]
            {
                top_speed = std::max(top_speed, speed_of(*vehicle));
                return vec3d_dot(place_of(*vehicle) - stop, ahead) < -30;
            },
            1800));
        EXPECT_LT(top_speed, 3);
        stand_up();
        tick(300);
        EXPECT_LT(speed_of(*vehicle), 0.1f) << "parked";
        expect_sound();
        unload();
    }
}

TEST_F(example_vehicles, plane_takes_off_with_the_wind)
{
    constexpr float ground = 10;
    (void)physics.create_box({0, ground - 10, 0}, {10000, 10, 10000}, 0, 0, 0, false, false);
    c_game_mode_settings& rules = get_game_mode_settings();
    rules.override_weather = rules.override_wind = true;
    scene.weather->wind_override = {0.2f, 0.2f}; // 12 m/s, which nine tenths of all winds don't exceed
    const mm_vec3d start = board("plane", {0, ground + 1, -500});
    hold({climb});
    EXPECT_TRUE(run_until([&] { return place_of(*vehicle).y > start.y + 1; }, 900));
    EXPECT_LT(place_of(*vehicle).z - start.z, 150);
}

// They close the throttle early or late, press a key for a third of a second each time that the plane doesn't aim at
// the runway's start, and some pull the nose up at the end.
TEST_F(example_vehicles, plane_stops_on_the_runway_for_pilots_who_aim_at_its_start)
{
    constexpr float ground = 10;
    constexpr double runway = 278, grass = 30; // ahead of the runway
    (void)physics.create_box({0, ground - 10, 0}, {10000, 10, 10000}, 0, 0, 0, false, false);
    c_game_mode_settings& rules = get_game_mode_settings();
    rules.override_weather = rules.override_wind = true;
    scene.weather->wind_direction_override = pi;
    struct c_approach
    {
        double height, slope; // slope: meters of way per meter of height
        bool aims_nose, pulls_up;
    };
    for (const float wind : {0.0f, 0.133f}) // against them; 0.133 is 8 m/s
        for (const auto& [height, slope, aims_nose, pulls_up] :
             {c_approach{40, 7, true, false}, {40, 14, false, true}, {100, 7, false, true}, {100, 10, true, false}})
        {
            SCOPED_TRACE(testing::Message() << wind << " " << height << " " << slope);
            scene.weather->wind_override = {wind, wind};
            const mm_vec3d start = board("plane", {0, ground + 1, -3000});
            const auto get_height = [&] { return place_of(*vehicle).y - start.y; };
            hold({climb});
            ASSERT_TRUE(run_until([&] { return get_height() > 1; }, 900));
            hold({climb, back});
            ASSERT_TRUE(run_until([&] { return get_height() > height - 12; }, 3600));
            hold({});
            tick(600);
            const double threshold = place_of(*vehicle).z + get_height() * slope;
            int time = 0;
            ASSERT_TRUE(run_until(
                [&]
                {
                    if (time++ % 20 > 0)
                        return get_height() < 0.3;
                    const mm_vec3d way = aims_nose ? object_of(*vehicle).transform.columns[2].xyz
                                                   : vec3d_init_from_vec3(object_of(*vehicle).linear_velocity);
                    const double distance = threshold - place_of(*vehicle).z, steepness = -way.y / way.z;
                    std::vector<uint32_t> keys;
                    if (time < 200)
                        keys.push_back(descend);
                    if (get_height() < 6 && pulls_up)
                        keys.push_back(back);
                    else if (get_height() > 3 && distance > 0)
                    {
                        if (get_height() > steepness * (distance + 40))
                            keys.push_back(forward);
                        else if (get_height() < steepness * distance)
                            keys.push_back(back);
                    }
                    driver.input.buttons = 0;
                    for (const uint32_t key : keys)
                        driver.input.buttons |= uint64_t{1} << key;
                    return get_height() < 0.3;
                },
                7200));
            EXPECT_GT(place_of(*vehicle).z, threshold - grass);
            hold({});
            ASSERT_TRUE(run_until([&] { return speed_of(*vehicle) < 0.5f; }, 1800));
            EXPECT_LT(place_of(*vehicle).z, threshold + runway);
            expect_sound();
            stand_up();
            unload();
        }
}

TEST_F(example_vehicles, plane_on_water_turns_to_either_side)
{
    board("plane", {3000, 1, 0});
    hold({climb});
    tick(180);
    for (const uint32_t side : {right, left})
    {
        hold({climb, side});
        EXPECT_TRUE(turns(side, 3, 900));
    }
    EXPECT_GT(object_of(*vehicle).transform.columns[1].xyz.y, 0.95) << "upright";
}

// A pilot who held the key too long and changes their mind must not wait.
TEST_F(example_vehicles, levers_that_stay_answer_at_once_from_their_end)
{
    add_ground(10);
    for (const std::string name : {"plane", "submarine"})
    {
        SCOPED_TRACE(name);
        board(name, name == "plane" ? mm_vec3{0, 11, -500} : mm_vec3{3000, -2.3f, 0});
        const auto measure_reaction = [&](uint32_t key)
        {
            const mm_vec3d start = place_of(*vehicle);
            hold({key});
            int ticks = 0;
            while (vec3d_distance(place_of(*vehicle), start) < 2 && ticks < 3600)
                tick(1), ++ticks;
            return ticks;
        };
        const uint32_t away = name == "plane" ? climb : descend, back_to_end = name == "plane" ? descend : climb;
        const int first = measure_reaction(away);
        hold({back_to_end});
        tick(3600);
        EXPECT_LT(measure_reaction(away), first + 60);
        unload();
    }
}

// Returns the share of the submarine's cabin, its largest compartment, that is full of water.
static c_vehicle_compartment& get_cabin(const c_scene_vehicle& submarine)
{
    const auto& rooms = submarine.bodies[0]->simulation.compartments;
    EXPECT_EQ(rooms.size(), 2u);
    return *(rooms[0]->capacity > rooms[1]->capacity ? rooms[0] : rooms[1]);
}

TEST_F(example_vehicles, submarine_dives_keeps_its_depth_drives_and_comes_up)
{
    constexpr double afloat = -2.9; // the lowest height at which the hatch is half a meter above the sea
    load("rom/data/vehicles/submarine.xml", {3000, -2.3f, 0});
    const auto get_height = [&] { return place_of(*vehicle).y; };
    tick(600);
    EXPECT_GT(get_height(), afloat);
    sit_down();
    tick(600);
    EXPECT_GT(get_height(), afloat);

    hold({descend});
    ASSERT_TRUE(run_until([&] { return get_height() < -18; }, 7200)) << get_height();
    hold({});
    tick(3600);
    const double depth = get_height();
    const mm_vec3d start = place_of(*vehicle);
    for (const auto& [key, way] : {std::pair{forward, 300.0}, {back, 0.0}})
    {
        hold({key});
        ASSERT_TRUE(run_until([&] { return std::abs(place_of(*vehicle).z - start.z - way) < 10; }, 6000))
            << place_of(*vehicle).z;
        EXPECT_NEAR(get_height(), depth, 4);
    }
    for (const uint32_t side : {right, left})
    {
        hold({forward, side});
        ASSERT_TRUE(turns(side, 1, 1200));
    }

    hold({climb});
    ASSERT_TRUE(run_until([&] { return get_height() > afloat; }, 7200)) << get_height();
    stand_up();
    tick(1200);
    EXPECT_GT(get_height(), afloat);
    EXPECT_LT(speed_of(*vehicle), 0.3f);
    expect_sound();
    EXPECT_EQ(get_cabin(*vehicle).fill, 0);
}

// The motor reaches its full speed at half throttle, and the hull then lifts the bow as much as at full throttle.
TEST_F(example_vehicles, submarine_dives_and_rises_with_its_throttle_held_halfway)
{
    for (const uint32_t way : {forward, back})
    {
        SCOPED_TRACE(way == forward ? "ahead" : "astern");
        load("rom/data/vehicles/submarine.xml", {3000, -2.3f, 0});
        sit_down();
        hold({character_button_trim, way});
        tick(50);
        hold({});
        tick(1200);
        EXPECT_GT(speed_of(*vehicle), 3);
        const auto get_height = [&] { return place_of(*vehicle).y; };
        hold({descend});
        ASSERT_TRUE(run_until([&] { return get_height() < -15; }, 2400)) << get_height();
        hold({climb});
        EXPECT_TRUE(run_until([&] { return get_height() > -3; }, 2400)) << get_height();
        unload();
    }
}

// Waves would otherwise fill the cabin of a driver who left the button on.
TEST_F(example_vehicles, submarine_closes_its_hatch_while_somebody_steers)
{
    load("rom/data/vehicles/submarine.xml", {3000, -2.3f, 0});
    const c_vehicle_door_opening& hatch = *get_component<c_scene_vehicle_component_door>(*vehicle, {2, 17, 0}).opening;
    get_component<c_scene_vehicle_component_button>(*vehicle, {0, 19, 2}).use(/*press*/ true, {}, /*release*/ false);
    tick(60);
    EXPECT_TRUE(hatch.open);
    sit_down();
    tick(60);
    EXPECT_FALSE(hatch.open);
    stand_up();
    tick(60);
    EXPECT_TRUE(hatch.open);
}

// Presses the submarine's emergency exit while its driver dives.
struct submarine_exit : example_vehicles
{
    void dive(float height, float start_height = -2.3f)
    {
        load("rom/data/vehicles/submarine.xml", {3000, start_height, 0});
        hatch = get_component<c_scene_vehicle_component_door>(*vehicle, {2, 17, 0}).opening;
        sit_down();
        hold({descend});
        ASSERT_TRUE(run_until([&] { return place_of(*vehicle).y < height; }, 3600));
        tick(30);
    }
    void press()
    {
        auto& button = get_component<c_scene_vehicle_component_button>(*vehicle, {0, 13, 2});
        button.use(/*press*/ true, {}, /*release*/ false);
        tick(10);
        button.use(false, {}, false);
        tick(20);
    }
    void empty_main_batteries()
    {
        each_part<c_scene_vehicle_component_electric>(
            [](auto& battery)
            {
                if (battery.definition->name == "battery_large")
                    battery.set_charge(0);
            });
    }

    c_vehicle_door_opening* hatch = nullptr;
};

TEST_F(submarine_exit, rises_from_any_depth_before_the_hatch_opens)
{
    const struct
    {
        float start, height;
        int presses;
        bool leaves_seat;
    } dives[] = {{-2.3f, -6, 1, false}, {-2.3f, -6, 2, true}, {-2.3f, -13, 3, false}, {-35, -33, 1, false}};
    for (const auto& [start, height, presses, leaves_seat] : dives)
    {
        SCOPED_TRACE(height);
        dive(height, start);
        ASSERT_FALSE(HasFatalFailure());
        for (int i = 0; i < presses; ++i)
            press();
        hold({});
        if (leaves_seat)
            stand_up();
        ASSERT_TRUE(run_until([&] { return hatch->open; }, 3600));
        EXPECT_GT(place_of(*vehicle).y, -3.1) << "above the water";
        EXPECT_TRUE(run_until([&] { return !hatch->open; }, 1200));
        tick(leaves_seat ? 36000 : 600);
        EXPECT_FALSE(hatch->open);
        EXPECT_GT(place_of(*vehicle).y, -3.1) << "afloat";
        EXPECT_EQ(get_cabin(*vehicle).fill, 0);
        unload();
    }
}

TEST_F(submarine_exit, rises_in_waves_and_stays_afloat)
{
    uint32_t seed = 1;
    scene.ocean->start_session(seed, nullptr);
    scene.ocean->follow_cloud_wind({0.057f, 0.057f}); // 8 m/s
    dive(-7);
    ASSERT_FALSE(HasFatalFailure());
    press();
    stand_up();
    bool has_opened = false;
    for (int i = 0; i < 3600; ++i)
    {
        scene.ocean->update(network.network_tick + 1);
        tick();
        has_opened |= hatch->open;
    }
    EXPECT_TRUE(has_opened);
    EXPECT_FALSE(hatch->open);
    EXPECT_GT(place_of(*vehicle).y, -4.5);
}

// Its own battery then pumps the cabin dry, so that the boat rises. Waves may close the hatch early once.
TEST_F(submarine_exit, opens_for_two_seconds_in_waves_with_a_wet_cabin_and_no_power)
{
    for (uint32_t seed : {1, 2, 11})
    {
        SCOPED_TRACE(seed);
        scene.ocean->start_session(seed, nullptr);
        scene.ocean->follow_cloud_wind({0.057f, 0.057f}); // 8 m/s
        load("rom/data/vehicles/submarine.xml", {3000, -2.3f, 0});
        hatch = get_component<c_scene_vehicle_component_door>(*vehicle, {2, 17, 0}).opening;
        empty_main_batteries();
        tick(10);
        c_vehicle_compartment& cabin = get_cabin(*vehicle);
        cabin.contents.vol[fluid_sea_water] = cabin.contents.vol_total = 0.13f * cabin.capacity;
        int open_ticks = 0;
        const auto opens = [&](int ticks)
        {
            return run_until(
                [&]
                {
                    scene.ocean->update(network.network_tick + 1);
                    open_ticks = hatch->open ? open_ticks + 1 : 0;
                    return open_ticks > 120;
                },
                ticks);
        };
        EXPECT_FALSE(opens(600));
        press();
        if (!opens(1200))
            press();
        EXPECT_TRUE(opens(1200));
        unload();
    }
}

TEST_F(submarine_exit, opens_under_water_without_power_until_somebody_closes_it)
{
    for (const float height : {-3.4f, -6.0f, -13.0f, -33.0f})
    {
        SCOPED_TRACE(height);
        dive(std::max(height, -13.0f));
        ASSERT_FALSE(HasFatalFailure());
        empty_main_batteries();
        EXPECT_TRUE(run_until([&] { return place_of(*vehicle).y < height; }, 7200)) << place_of(*vehicle).y;
        press();
        press();
        EXPECT_TRUE(run_until([&] { return hatch->open; }, 600));
        tick(60);
        EXPECT_GT(get_component<c_scene_vehicle_component_door>(*vehicle, {2, 17, 0}).joint->get_value(), 0.7f) << "m";
        EXPECT_FALSE(run_until([&] { return !hatch->open; }, 3600));
        EXPECT_GT(get_cabin(*vehicle).fill, 0.9f) << "flooded";
        press();
        EXPECT_TRUE(run_until([&] { return !hatch->open; }, 120));
        press();
        EXPECT_TRUE(run_until([&] { return hatch->open; }, 600)) << "again";
        unload();
    }
}

TEST_F(example_vehicles, submarine_surfaces_before_its_emergency_exit_opens)
{
    constexpr mm_vec3i exit_button = {0, 13, 2}, hatch_frame = {2, 17, 0};
    load("rom/data/vehicles/submarine.xml", {3000, -2.3f, 0});
    auto& hatch = get_component<c_scene_vehicle_component_door>(*vehicle, hatch_frame);
    const auto press = [&]
    {
        auto& button = get_component<c_scene_vehicle_component_button>(*vehicle, exit_button);
        button.use(/*press*/ true, {}, /*release*/ false);
        tick(10);
        button.use(false, {}, false);
    };
    const auto get_hatch_height = [&] { return place_of(*vehicle).y + 3.4; };
    sit_down();
    hold({descend});
    ASSERT_TRUE(run_until([&] { return get_hatch_height() < -2; }, 1800));
    hold({climb});
    ASSERT_TRUE(run_until([&] { return object_of(*vehicle).linear_velocity.y > 0.4f; }, 1800));
    ASSERT_TRUE(run_until([&] { return get_hatch_height() > -2; }, 1800));
    stand_up();
    press();
    ASSERT_TRUE(run_until([&] { return hatch.opening->open; }, 600));
    EXPECT_GT(get_hatch_height(), 0.2);
    tick(120);
    press();
    tick(120);
    EXPECT_FALSE(hatch.opening->open) << "a second press closes it";
    press();
    tick(120);
    EXPECT_TRUE(hatch.opening->open);
    tick(600);
    EXPECT_FALSE(hatch.opening->open) << "by itself";
    press();
    tick(120);
    EXPECT_TRUE(hatch.opening->open);
}

TEST_F(example_vehicles, submarine_stays_afloat_when_its_emergency_exit_opens_in_waves)
{
    constexpr mm_vec3i exit_button = {0, 13, 2}, pump_button = {-1, 12, 2};
    uint32_t seed = 1;
    scene.ocean->start_session(seed, nullptr);
    scene.ocean->follow_cloud_wind({0.057f, 0.057f}); // 8 m/s
    load("rom/data/vehicles/submarine.xml", {3000, -2.3f, 0});
    const auto tick_waves = [&](uint32_t count)
    {
        for (uint32_t i = 0; i < count; ++i)
        {
            scene.ocean->update(network.network_tick + 1);
            tick();
        }
    };
    const auto press = [&](const mm_vec3i& voxel)
    {
        auto& button = get_component<c_scene_vehicle_component_button>(*vehicle, voxel);
        button.use(/*press*/ true, {}, /*release*/ false);
        tick_waves(10);
        button.use(false, {}, false);
    };
    tick_waves(600);
    press(exit_button);
    tick_waves(900);
    EXPECT_GT(place_of(*vehicle).y, -4);
    EXPECT_GT(get_cabin(*vehicle).fill, 0.02f);
    press(pump_button);
    tick_waves(900);
    EXPECT_TRUE(get_cabin(*vehicle).is_dry()) << "the hatch stays closed"; // but the pumps' pipes drip
}

TEST_F(example_vehicles, boats_stay_upright_at_full_rudder_in_a_fresh_breeze)
{
    for (const uint32_t sea : {1, 11}) // Their waves throw a fast boat into the air.
        for (const char* const name : {"fishing_boat", "speedboat"})
        {
            SCOPED_TRACE(testing::Message() << name << " in sea " << sea);
            uint32_t seed = sea;
            network.network_tick = 0;
            scene.ocean->start_session(seed, nullptr);
            scene.ocean->follow_cloud_wind({0.085f, 0.085f}); // 12 m/s, which nine tenths of all winds don't exceed
            load(std::string("rom/data/vehicles/") + name + ".xml", {3000, -0.4f, 0});
            sit_down();
            double least_height = 1; // of the mast's direction
            for (uint32_t i = 0; i < 3000; ++i)
            {
                if (i % 300 == 0)
                    hold({forward, i % 600 == 0 ? left : right});
                scene.ocean->update(network.network_tick + 1);
                tick();
                least_height = std::min(least_height, object_of(*vehicle).transform.columns[1].xyz.y);
            }
            EXPECT_GT(least_height, 0.3);
            unload();
        }
}
