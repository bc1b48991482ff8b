// AI pilots steer, fly and aim through a seat.
#include "characters/character.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "environment/weather/scene_weather.h"
#include "game/ai/seat_pilot.h"
#include "network/events/character_control_events.h"
#include "server/addons/script_session.h"
#include "server/characters/shared_world.h"
#include "server/player/sample_vehicle.h"
#include "vehicle/assembly/vehicle_files.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "vehicle/components/crew/seat.h"
#include "vehicle/propulsion/propulsion_rig.h"
#include "world_objects/weapons/projectiles.h"

namespace
{
struct seat_pilot : testing::Test
{
    void board(c_scene_vehicle& boarded, const mm_vec3i& voxel)
    {
        vehicle = &boarded;
        pilot.seat = seat = &get_component<c_scene_vehicle_component_seat>(boarded, voxel);
    }
    void board_fixed_seat(const char* ai_type)
    {
        board(rig.spawn(vehicle_design().add("seat", {}, std::string("ai_type='") + ai_type + "'").make_static(), home),
              {});
    }
    void think() { update_ai_seat_pilot(rig.scene, rig.network, pilot, 0); }
    [[nodiscard]] bool run_until(const std::function<bool()>& is_done, int max_ticks)
    {
        return rig.run_until([&] { return think(), is_done(); }, max_ticks);
    }
    static mm_vec3i find_helm(const c_scene_vehicle& boat)
    {
        mm_vec3i helm;
        boat.for_each_dynamic_component(
            [&](const auto& component)
            {
                const auto* const found = dynamic_cast<const c_scene_vehicle_component_seat*>(&component);
                if (found && found->has_controls())
                    helm = found->voxel_position;
            });
        return helm;
    }
    double get_distance() const { return vec3d_distance(vehicle->transform.columns[3].xyz, ai.target_position); }

    static constexpr mm_vec3d home = {3000, 200, 0};
    propulsion_rig rig;
    c_pseudo_object record{7, {}, e_dynamic_object_type::character};
    c_scene_object_character pilot{record, {}, e_char_type::npc};
    c_character_ai& ai = record.ai;
    c_scene_vehicle* vehicle = nullptr;
    c_scene_vehicle_component_seat* seat = nullptr;
};
using seat_pilot_slow = seat_pilot;
} // namespace

TEST_F(seat_pilot, ship_brakes_for_obstacles_only_after_its_first_five_seconds)
{
    board_fixed_seat("0");
    ai = {.target_position = home + mm_vec3d{300, 0, 300}, .state = 1};
    rig.physics.create_box(home + mm_vec3d{0, 0, 81}, {5, 1, 1}, 0, 0, 0, false, false);
    rig.tick(2);
    think();
    EXPECT_NEAR(seat->axis_inputs[0], pi / 4, 0.01);
    EXPECT_EQ(seat->axis_inputs[1], 1);

    vehicle->update_count = 301;
    think();
    EXPECT_NEAR(seat->axis_inputs[1], 0.46, 0.01);

    rig.physics.create_box(home + mm_vec3d{0, 0, 41}, {5, 1, 1}, 0, 0, 0, false, false);
    rig.tick(2);
    think();
    EXPECT_EQ(seat->axis_inputs[0], 0);
    EXPECT_EQ(seat->axis_inputs[1], -1);
}

TEST_F(seat_pilot, hovering_at_the_own_position_leaves_the_axes_at_rest)
{
    board_fixed_seat("2");
    ai = {.target_position = vehicle->transform.columns[3].xyz, .state = 2};
    think();
    for (const float axis : seat->axis_inputs)
        EXPECT_EQ(axis, 0);
    EXPECT_TRUE(seat->button_inputs[0]);
}

TEST_F(seat_pilot, pilot_who_leaves_lets_go_of_the_controls)
{
    board_fixed_seat("0");
    ai = {.target_position = home + mm_vec3d{300, 0, 300}, .state = 1};
    think();
    ASSERT_EQ(seat->axis_inputs[1], 1);
    seat->vacate();
    EXPECT_EQ(seat->axis_inputs[1], 0);
    EXPECT_EQ(seat->get_switch_inputs(), 0u);

    // A script's inputs don't need anybody in the seat.
    constexpr bool no_buttons[6] = {};
    seat->set_remote_inputs(1, 0, 0, 0, no_buttons, true);
    seat->vacate();
    EXPECT_EQ(seat->axis_inputs[1], 1);
    EXPECT_TRUE(seat->trigger_input);
}

TEST_F(seat_pilot, aircraft_fly_away_approach_and_fire)
{
    for (const auto& [type, attack_state] : {std::pair{"2", 3}, {"3", 2}})
    {
        board_fixed_seat(type);
        const auto advance_with_target_at = [&](double distance)
        {
            ai.target_position = home + mm_vec3d{0, 0, distance};
            think();
            return ai.attack_phase;
        };
        ai = {.state = attack_state};
        EXPECT_EQ(advance_with_target_at(900), 0);
        EXPECT_GE(ai.run_out_direction.y, -0.001f);
        EXPECT_EQ(advance_with_target_at(1001), 1);
        EXPECT_EQ(advance_with_target_at(600), 1);
        EXPECT_FALSE(seat->trigger_input);
        EXPECT_EQ(advance_with_target_at(400), 2);
        EXPECT_EQ(advance_with_target_at(300), 2);
        EXPECT_TRUE(seat->trigger_input);
        EXPECT_EQ(advance_with_target_at(20), 0);
        EXPECT_FALSE(seat->trigger_input);
        rig.remove(*vehicle);
    }
}

TEST(weapon_aim, leads_the_target_within_the_range_of_the_projectile)
{
    mm_vec3d aim;
    for (const auto& [type, range] : {std::pair{6, 300.0}, {7, 500.0}, {9, 2000.0}, {14, 20000.0}, {-1, 500.0}})
    {
        EXPECT_TRUE(predict_weapon_aim_point({}, {0, 0, range - 1}, {}, type, 500, aim)) << type;
        EXPECT_FALSE(predict_weapon_aim_point({}, {0, 0, range}, {10, 0, 0}, type, 500, aim)) << type;
    }
    EXPECT_LT(vec3d_distance(aim, {10, -1.8, 500}), 1e-6);
}

// Its helm is the one that players use.
TEST_F(seat_pilot_slow, takes_the_fishing_boat_to_points_all_around)
{
    c_scene_vehicle& boat = rig.spawn_sample("fishing_boat", {3000, -0.4f, 0});
    board(boat, find_helm(boat));
    seat->character = &pilot; // the engine stops when nobody is at the helm
    for (const mm_vec3d& point : {mm_vec3d{3400, 0, 400}, {3000, 0, 800}, {2600, 0, 400}, {3000, 0, 0}})
    {
        ai = {.target_position = point, .state = 1};
        ASSERT_TRUE(run_until([&] { return ai.state == 0; }, 15000)) << get_distance();
        EXPECT_LT(get_distance(), 100);
    }
    seat->character = nullptr;
}

// The helicopter that ships with the game, with the controls that players use.
struct ai_helicopter_slow : seat_pilot
{
    ai_helicopter_slow()
    {
        rig.add_ground(10);
        c_scene_vehicle& helicopter =
            rig.spawn(read_example_vehicle("helicopter"), propulsion::make_frame({}, {0, 10.2f, 0}));
        board(helicopter, find_helm(helicopter));
        seat->ai_type = c_scene_vehicle_component_seat::e_ai_type::helicopter;
        seat->character = &pilot; // the motor stops when nobody is aboard
    }
    ~ai_helicopter_slow() override { seat->character = nullptr; }
};

TEST_F(ai_helicopter_slow, hovers_near_a_point)
{
    ai = {.target_position = {10, 25, 8}, .state = 2};
    ASSERT_TRUE(run_until([&] { return get_distance() < 4; }, 3600)) << get_distance();
    EXPECT_FALSE(run_until([&] { return get_distance() > 8; }, 1200));
}

TEST_F(ai_helicopter_slow, flies_to_points_all_around_and_turns_to_them)
{
    for (const int32_t state : {1, 2})
        for (const mm_vec3d& point : {mm_vec3d{200, 60, 100}, {0, 60, 300}, {-200, 60, 100}, {0, 60, 0}})
        {
            ai = {.target_position = point, .state = state};
            const auto is_facing = [&] { return std::abs(get_ai_heading_error(point, vehicle->transform)) < 0.3f; };
            // A hovering one may arrive before it has turned.
            EXPECT_TRUE(state == 2 || run_until(is_facing, 6000)) << state << " " << point.x << " " << get_distance();
            // On its way, it stays 75 m above the ground.
            EXPECT_TRUE(run_until([&] { return get_distance() < (state == 1 ? 60 : 40); }, 12000))
                << state << " " << point.x << " " << get_distance();
        }
}

TEST_F(ai_helicopter_slow, attacks_from_the_air)
{
    ai = {.target_position = {600, 20, -300}, .state = 3};
    for (const int32_t phase : {1, 2, 0})
        ASSERT_TRUE(run_until([&] { return ai.attack_phase == phase; }, 12000)) << phase << " " << get_distance();
}

// The examples that ship with the game take off from a runway and fly out to sea.
struct ai_aircraft_slow : seat_pilot
{
    ai_aircraft_slow() { (void)rig.physics.create_box({0, 5, 0}, {100, 5, 800}, 0, 0, 0, false, false); }
    ~ai_aircraft_slow() override { leave(); }
    void leave()
    {
        if (seat)
            seat->character = nullptr;
    }
    void start(const std::string& vehicle_file, const c_character_ai& order)
    {
        c_scene_vehicle& aircraft = rig.spawn(vehicle_file, propulsion::make_frame({}, {0, 11, -500}));
        board(aircraft, find_helm(aircraft));
        seat->character = &pilot;
        ai = order;
    }
    // Also counts the pilot in the player sensors, as the game's logic does.
    [[nodiscard]] bool fly_until(const std::function<bool()>& is_done, int max_ticks)
    {
        return run_until(
            [&]
            {
                const mm_vec3d place = (object_of(*vehicle).transform * seat->get_seat_frame()).columns[3].xyz;
                rig.scene.env_data->reset_sensor_counts();
                rig.scene.env_data->count_character(static_cast<uint32_t>(pilot.char_type), place, 0, 0, 0);
                return is_done();
            },
            max_ticks);
    }
};

TEST_F(ai_aircraft_slow, fire_with_their_nose_on_the_target_in_every_pass)
{
    for (const auto& [name, attack_state] : {std::pair{"plane", 2}, {"helicopter", 3}})
    {
        start(read_example_vehicle(name),
              {.target_position = {500, 1, 3000}, .state = attack_state, .attack_phase = 1});
        for (int pass = 0; pass < 3; ++pass)
        {
            int aimed_ticks = 0;
            const auto has_passed = [&]
            {
                const mm_vec3d aim = vec3d_normalized(ai.target_position - vehicle->transform.columns[3].xyz);
                const double alignment = vec3d_dot(aim, object_of(*vehicle).transform.columns[2].xyz);
                aimed_ticks += seat->trigger_input && alignment > std::cos(0.035);
                return ai.attack_phase == 0;
            };
            ASSERT_TRUE(fly_until([&] { return ai.attack_phase == 2; }, 18000)) << name << " " << get_distance();
            ASSERT_TRUE(fly_until(has_passed, 3600)) << name << " " << get_distance();
            EXPECT_GT(aimed_ticks, 120) << name << " " << pass;
        }
        leave();
        rig.remove(*vehicle);
        seat = nullptr;
    }
}

// The example plane with a gun on each side, which the pilot's trigger fires.
static std::string make_armed_plane()
{
    vehicle_design guns;
    for (const int32_t side : {-1, 1})
        guns.add("weapon_drum", {side < 0 ? -4 : 3, 1, 3})
            .add("weapon_autocannon_light", {3 * side, 1, 5})
            .turn("1,0,0,0,0,1,0,-1,0")
            .link({1, 1, 3}, {3 * side, 1, 5}, e_logic_node_type::on_off);
    return extend_sample("plane", guns);
}

TEST_F(ai_aircraft_slow, plane_hits_a_boat_beside_its_runway_in_every_wind)
{
    constexpr mm_vec3d mooring = {600, 1, -300};
    const mm_physics_scene_object* const boat = rig.physics.create_box(mooring, {2, 1.5f, 5}, 0, 0, 0, false, false);
    c_game_mode_settings& rules = get_game_mode_settings();
    rules.infinite_ammo = rules.override_weather = rules.override_wind = true;
    rig.scene.weather->wind_override = {0.2f, 0.2f}; // 8 m/s
    for (const float wind_direction : {0.0f, 2.0f, 4.0f})
    {
        rig.scene.weather->wind_direction_override = wind_direction;
        start(make_armed_plane(), {.target_position = mooring, .state = 2});
        const mm_vec3d& place = vehicle->transform.columns[3].xyz;
        ASSERT_TRUE(fly_until([&] { return place.y > 15; }, 3600)) << place.y;
        EXPECT_LT(std::abs(place.x), 15) << "turned on the ground";

        int passes_with_hits = 0;
        double farthest = 0;
        for (int pass = 0; pass < 4; ++pass)
        {
            bool has_hit = false;
            const auto fly_to_phase = [&](int32_t phase)
            {
                return fly_until(
                    [&]
                    {
                        rig.scene.projectiles->update_projectiles(rig.scene, rig.network);
                        for (const c_projectile_impact& impact : rig.scene.projectiles->impacts)
                            has_hit |= impact.hit_object == boat;
                        rig.scene.projectiles->impacts.clear();
                        farthest = pass == 0 ? 0 : std::max(farthest, get_distance());
                        return ai.attack_phase == phase;
                    },
                    9000);
            };
            for (const int32_t phase : {1, 2, 0, 1}) // the last rounds arrive while it flies away
                ASSERT_TRUE(fly_to_phase(phase)) << phase << " " << get_distance();
            passes_with_hits += has_hit;
        }
        EXPECT_GE(passes_with_hits, 3) << wind_direction;
        EXPECT_LT(farthest, 1600) << wind_direction; // vehicles stop about 2 km from the players
        leave();
        rig.remove(*vehicle);
        seat = nullptr;
    }
}

TEST_F(ai_aircraft_slow, plane_keeps_the_height_of_its_target_in_spite_of_heavy_guns)
{
    start(make_armed_plane(), {.target_position = {0, 100, 12000}, .state = 1});
    ASSERT_TRUE(fly_until([&] { return get_distance() < 10000; }, 6000)) << get_distance();
    EXPECT_FALSE(fly_until([&] { return std::abs(vehicle->transform.columns[3].xyz.y - 100) > 22; }, 6000))
        << vehicle->transform.columns[3].xyz.y;
}

// Moves the vehicle like a plane whose controls work as a player expects: positive roll and yaw turn to the right, and
// negative pitch raises the nose.
TEST_F(seat_pilot, plane_reaches_points_on_either_side)
{
    board_fixed_seat("3");
    mm_physics_scene_object& body = object_of(*vehicle);
    const auto fly = [&]
    {
        constexpr float tick = 1 / 60.0f, speed = 60;
        think();
        const mm_vec3 turn = {0.8f * seat->axis_inputs[1], 0.3f * seat->axis_inputs[2], -1.0f * seat->axis_inputs[0]};
        body.angular_velocity = propulsion::rotation_of(body) * turn;
        const mm_vec4d* const columns = body.transform.columns;
        mm_vec3d axes[] = {columns[0].xyz, columns[1].xyz, columns[2].xyz};
        const mm_vec3d rate = vec3d_init_from_vec3(body.angular_velocity);
        for (mm_vec3d& axis : axes)
            axis = vec3d_normalized(axis + vec3d_cross(rate, axis) * tick);
        axes[0] = vec3d_normalized(vec3d_cross(axes[1], axes[2]));
        axes[1] = vec3d_cross(axes[2], axes[0]);
        body.linear_velocity = vec3_init_from_vec3d(axes[2] * speed);
        for (uint32_t i = 0; i < 3; ++i)
            body.transform.columns[i].xyz = axes[i];
        body.transform.columns[3].xyz += axes[2] * (speed * tick);
        vehicle->transform = body.transform;
    };
    for (const int32_t state : {1, 2})
        for (const mm_vec3d& offset : {mm_vec3d{1500, 200, 2000}, {-1500, 200, 2000}, {2000, 300, -500}})
        {
            const mm_vec3d start = vehicle->transform.columns[3].xyz;
            ai = {.target_position = {start.x + offset.x, 400, start.z + offset.z}, .state = state, .attack_phase = 1};
            double closest = 1e9;
            for (int i = 0; i < 6000; ++i)
            {
                fly();
                closest = std::min(closest, get_distance());
            }
            EXPECT_LT(closest, 100) << state << " " << offset.x;
        }
}

// The joint's input is an angle for the pivots, and a speed for the others.
TEST_F(seat_pilot, gunner_turns_every_kind_of_turret_onto_its_target_and_fires)
{
    constexpr mm_vec3i chair = {5, 0, -6}, gun = {0, 2, 0};
    for (const auto& [joint, gear] : {std::pair{"robotic_pivot_01", 1},
                                      {"robotic_pivot_01", 0},
                                      {"velocity_pivot", 3},
                                      {"turret_small", 3},
                                      {"turret_small", 0}})
    {
        vehicle_design design;
        const std::string name = std::string("multibody_") + joint;
        design.add("seat", chair, "ai_type='4' custom_name='Bow'")
            .add(name + "_a", {}, "input_velocity='2' gear_ratio='" + std::to_string(gear) + "'")
            .make_static();
        wire_axis(design, chair, 0, "0-x", {6, 0, 0}, {});
        design.next_body().add(name + "_b", {0, 1, 0});
        design.add("weapon_machine_gun", gun, "custom_name='Bow'").turn(turned::z_down);
        board(rig.spawn(design, home), chair);
        const c_vehicle_record& target =
            rig.scene.vehicles->add_record(make_rigid_transform(home + mm_vec3d{100, 0, 100}, {}));
        ai = {.target_vehicle_id = static_cast<int32_t>(target.id), .state = 1};
        think();
        EXPECT_FALSE(seat->trigger_input);

        EXPECT_FALSE(run_until([] { return false; }, 600));
        const auto has_lost_target = [&]
        {
            const mm_vec3 barrel = get_component(*vehicle, gun).get_world_direction({0, 1, 0});
            return !seat->trigger_input || std::abs(std::atan2(barrel.x, barrel.z) - pi / 4) > 0.1f;
        };
        EXPECT_FALSE(run_until(has_lost_target, 600)) << joint << " " << gear;
        rig.remove(*vehicle);
    }
}

TEST_F(seat_pilot, gunner_holds_fire_while_the_own_vehicle_is_in_the_way)
{
    constexpr mm_vec3i chair = {6, 0, 0};
    const c_vehicle_record& target =
        rig.scene.vehicles->add_record(make_rigid_transform(home + mm_vec3d{0, 0, 100}, {}));
    const auto is_firing =
        [&](vehicle_design design, c_scene_object_character* passenger = nullptr, int32_t target_character = -1)
    {
        design.add("seat", chair, "ai_type='4' custom_name='Bow'").make_static();
        board(rig.spawn(design, home), chair);
        rig.tick(2);
        ai = {.target_vehicle_id = target_character == -1 ? static_cast<int32_t>(target.id) : -1,
              .target_character_id = target_character,
              .state = 1};
        if (passenger)
            passenger->ground = {vehicle->vehicle_id, 0};
        think();
        const bool is_pressed = seat->trigger_input;
        rig.remove(*vehicle);
        return is_pressed;
    };
    const vehicle_design gun = vehicle_design().add("weapon_machine_gun", {}, "custom_name='Bow'").turn(turned::z_down);
    EXPECT_TRUE(is_firing(gun));

    const vehicle_design gap = vehicle_design(gun).fill({-4, -4, 12}, {-1, 4, 12}).fill({1, -4, 12}, {4, 4, 12});
    EXPECT_TRUE(is_firing(gap));
    EXPECT_FALSE(is_firing(vehicle_design(gap).fill({0, -4, 12}, {0, 4, 12})));

    // Rounds spread into what is right below the line.
    EXPECT_FALSE(is_firing(vehicle_design(gun).fill({-4, -4, 24}, {4, -1, 24})));
    EXPECT_TRUE(is_firing(vehicle_design(gun).fill({-4, -4, 24}, {4, -3, 24})));

    const vehicle_design mast = vehicle_design(gun)
                                    .add("multibody_robotic_pivot_01_a", {0, -4, 12})
                                    .next_body()
                                    .add("multibody_robotic_pivot_01_b", {0, -3, 12})
                                    .fill({0, -2, 12}, {0, 4, 12});
    EXPECT_FALSE(is_firing(mast));

    c_pseudo_object_table& objects = *rig.scene.dynamics;
    c_pseudo_object& person =
        objects.add_object(make_rigid_transform(home + mm_vec3d{0, 0, 3}, {}), e_dynamic_object_type::character);
    objects.make_live(rig.scene, person);
    EXPECT_TRUE(is_firing(gun)); // at a swimmer
    EXPECT_FALSE(is_firing(gun, person.get_character()));
    EXPECT_TRUE(is_firing(gun, person.get_character(), static_cast<int32_t>(person.id)));
    objects.remove_object(rig.scene, person.id);

    c_scene_vehicle& other =
        rig.spawn(vehicle_design().fill({-4, -4, 0}, {4, 4, 0}).make_static(), home + mm_vec3d{0, 0, 50});
    EXPECT_TRUE(is_firing(gun));
    rig.remove(other);
}

using ai_captain_slow = shared_world;

// A script seats the captain, and later gives the order to sail.
TEST_F(ai_captain_slow, clients_get_one_event_per_change_of_the_buttons)
{
    constexpr mm_vec3i helm = {0, 6, 4};
    constexpr mm_vec3d mooring = {origin.x, -0.4, origin.z + 100};
    session.server.settings.mode.infinite_fuel = session.server.settings.mode.infinite_batteries = true;
    const bare_client& observer = session.join(13);
    vehicle_design controls;
    controls.add("seat", helm, "ai_type='1' custom_name='Helm'")
        .link(helm + seat_axis_nodes[1], {0, 7, -5}, number_link);
    wire_axis(controls, helm, 0, "x*0.5", {4, 6, 0}, {0, 0, -17});
    const uint32_t boat = server.vehicles->add_record(make_rigid_transform(mooring, {})).id;
    ASSERT_TRUE(session.server.platform.file_system.write_user_text_file_bin(
        get_vehicle_file_path(boat), mm_string(extend_sample("boat", controls))));
    ASSERT_TRUE(session.run_until([&] { return scene_of(ada).local_vehicles->find_vehicle(boat) != nullptr; }));

    test_addon addon(*server.scripts);
    connect_addon(session, addon);
    const auto run_script = [&](const std::string& statements)
    { EXPECT_EQ(evaluate_on_server(session, addon, "(function() " + statements + " end)()"), "") << statements; };
    const auto get_matrix = [](const mm_vec3d& position)
    {
        return "matrix.translation(" + std::to_string(position.x) + "," + std::to_string(position.y) + "," +
               std::to_string(position.z) + ")";
    };
    run_script("captain = server.spawnCharacter(" + get_matrix(origin + mm_vec3d{3, 1, 0}) + ") " +
               "server.setCharacterData(captain, 100, false, true)");
    session.run(60);
    run_script("server.setSeated(captain, " + std::to_string(boat) + ", 'Helm')");
    const auto& seen =
        get_component<c_scene_vehicle_component_seat>(*scene_of(ada).local_vehicles->find_vehicle(boat), helm);
    ASSERT_TRUE(session.run_until([&] { return seen.character != nullptr; }, 300));
    session.run(30);
    run_script("server.setAITarget(captain, " + get_matrix(mooring + mm_vec3d{0, 0, 300}) + ") " +
               "server.setAIState(captain, 1)");
    ASSERT_TRUE(session.run_until([&] { return seen.button_inputs[0]; }, 60));
    ASSERT_TRUE(session.run_until([&] { return !seen.button_inputs[0]; }, 6000));
    session.run(300);

    std::vector<std::pair<bool, bool>> buttons;
    for (const auto* const event : observer.get_events<c_server_to_client_event_set_input_ai>())
        buttons.emplace_back(event->ai_input[0], event->ai_input[1]);
    EXPECT_EQ(buttons, (decltype(buttons){{0, 1}, {1, 0}, {0, 0}, {0, 1}}));
    EXPECT_TRUE(seen.button_inputs[1]);

    simulated_machine& late = join(session, 14);
    teleport(late, origin + mm_vec3d{5, 1, 0});
    const auto find_copy = [&] { return scene_of(late).local_vehicles->find_vehicle(boat); };
    ASSERT_TRUE(session.run_until(
        [&] { return find_copy() && get_component<c_scene_vehicle_component_seat>(*find_copy(), helm).character; },
        2000));
    const auto& seen_later = get_component<c_scene_vehicle_component_seat>(*find_copy(), helm);
    EXPECT_TRUE(seen_later.button_inputs[1]);

    run_script("server.killCharacter(captain)");
    ASSERT_TRUE(session.run_until([&] { return !seen.character && !seen_later.character; }, 300));
    EXPECT_FALSE(seen.button_inputs[1]);
    EXPECT_FALSE(seen_later.button_inputs[1]);
}
