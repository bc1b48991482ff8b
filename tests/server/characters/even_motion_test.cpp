// What a player sees moves evenly on ordinary lines.
#include "scene/events/logic_to_game_events.h"
#include "server/characters/shared_world.h"
#include "support/drawn_motion.h"
#include "support/vehicle_rig.h"

namespace
{

struct played_line
{
    const char* name;
    uint32_t round_trip_ms, jitter_ms;
    double loss = 0;
    uint32_t silence_ms = 0;         // every ten seconds
    double uneven_share = 0;         // of the frames that may differ by more than a fifth
    double relayed_uneven_share = 0; // the same for another player, whose line has these losses and silences, too
};

void PrintTo(const played_line& line, std::ostream* out)
{
    *out << line.name;
}

class even_motion_slow : public shared_world, public testing::WithParamInterface<played_line>
{
protected:
    // A vehicle that the server moves in a circle at a constant speed.
    struct circling_vehicle
    {
        uint32_t id;
        mm_vec3d center;
        double radius;
        float speed; // m/s
    };

    uint32_t place_box(const mm_vec3d& position)
    {
        mm_mat4d place;
        mat4d_get_translation(place) = position;
        const uint32_t id = session.place_vehicle(place, vehicle_design().fill({0, 0, 0}, {4, 2, 8}).to_xml());
        EXPECT_TRUE(session.run_until_loaded(id));
        return id;
    }

    static mm_physics_scene_object& get_hull(simulated_machine& machine, uint32_t vehicle_id)
    {
        return *scene_of(machine).local_vehicles->find_vehicle(vehicle_id)->bodies[0]->physics_object;
    }

    void drive(const circling_vehicle& driven)
    {
        mm_physics_scene_object& hull = get_hull(session.server, driven.id);
        const mm_vec3d offset = hull.transform.columns[3].xyz - driven.center;
        const double distance = std::hypot(offset.x, offset.z);
        const double inward = (distance - driven.radius) / distance;
        server.physics->set_angular_velocity(&hull, {});
        server.physics->set_linear_velocity(
            &hull,
            {static_cast<float>(-offset.z / distance * driven.speed - offset.x * inward), static_cast<float>(-offset.y),
             static_cast<float>(offset.x / distance * driven.speed - offset.z * inward)});
    }
};

} // namespace

using interrupted_line = shared_world;

TEST_F(interrupted_line, is_announced_and_moves_nobody_afterwards)
{
    std::string notice;
    ada.application.on_logic_to_game_event = [&](const c_event_logic_to_game& event)
    {
        if (const auto* shown = event.get_if<c_event_logic_to_game_refresh_multiplayer_ui>())
            notice = shown->visible ? shown->text.c_str() : "";
    };
    hold(ada, {character_button_up});
    session.run(60);
    EXPECT_EQ(notice, "");
    EXPECT_NEAR(own(ada).velocity.z, 3, 0.1);

    session.line.is_cut = true;
    session.run(180);
    EXPECT_EQ(notice, "");
    session.run(130);
    EXPECT_EQ(notice, "The connection is interrupted");

    const mm_vec3d before = own(ada).get_position();
    session.line.is_cut = false;
    const auto is_behind = [&] { return session.server.network->network_tick - ada.network->network_tick > 20; };
    ASSERT_TRUE(is_behind());
    ASSERT_TRUE(session.run_until([&] { return !is_behind(); }, 60));
    EXPECT_LT(vec3d_distance(own(ada).get_position(), before), 1) << "it would have walked 15 m";
    EXPECT_EQ(notice, "");
    session.run(60);
    EXPECT_NEAR(own(ada).velocity.z, 3, 0.1) << "the key is still held";
}

TEST_F(interrupted_line, releases_the_controls_until_the_player_is_heard_again)
{
    const auto get_buttons = [&] { return copy_on(session.server, id_of(ada)).input.buttons; };
    hold(ada, {character_button_up});
    session.run(60);
    const uint64_t held = get_buttons();
    EXPECT_NE(held, 0);
    session.line.is_cut = true;
    session.run(120);
    EXPECT_EQ(get_buttons(), held) << "a short pause";
    session.run(120);
    EXPECT_EQ(get_buttons(), 0);
    session.line.is_cut = false;
    session.run(120);
    for (simulated_machine* const machine : {&session.server, &bob})
        EXPECT_EQ(copy_on(*machine, id_of(ada)).input.buttons, held);
}

using slow_computer = shared_world;

TEST_F(slow_computer, lets_its_player_walk)
{
    constexpr int steps = 30, updates_between = 12; // more than a client plays in one step, so it never catches up
    hold(ada, {character_button_up});
    const mm_vec3d start = own(ada).get_position();
    for (int step = 0; step < steps; ++step)
    {
        auto busy = std::exchange(session.clients, {});
        session.run(updates_between - 1);
        session.clients = std::move(busy);
        session.run(1);
    }
    const double seconds_played = steps * 10 * 0.016;
    EXPECT_GT(vec3d_distance(own(ada).get_position(), start), seconds_played * 3 * 0.8);
}

TEST_F(slow_computer, lets_its_player_walk_between_pauses)
{
    // Runs only the server for a while, then everybody.
    const auto stand_still = [&](uint32_t still_turns, uint32_t turns)
    {
        auto still = std::exchange(session.clients, {});
        session.run(still_turns);
        session.clients = std::move(still);
        session.run(turns);
    };
    const struct
    {
        uint32_t still_turns, turns;
        double min_speed; // m/s
    } rows[] = {{4, 2, 2.7}, {16, 2, 2.7}, {25, 4, 2.5}, {60, 8, 1}};
    for (const auto& row : rows)
    {
        SCOPED_TRACE(row.still_turns);
        teleport(ada, origin + mm_vec3d{0, 1, -30});
        face(ada, origin + mm_vec3d{0, 1, 1000});
        hold(ada, {character_button_up});
        session.run(60);
        const mm_vec3d start = own(ada).get_position();
        const uint32_t start_ms = session.line.time;
        for (int i = 0; i < 10; ++i)
            stand_still(row.still_turns, row.turns);
        const double seconds = (session.line.time - start_ms) / 1000.0;
        const double speed = vec3d_distance(own(ada).get_position(), start) / seconds;
        EXPECT_GT(speed, row.min_speed);
        EXPECT_LT(speed, 3.3);
        hold(ada, {});
    }

    hold(ada, {character_button_up});
    session.run(60);
    const mm_vec3d start = own(ada).get_position();
    stand_still(300, 30);
    EXPECT_LT(vec3d_distance(own(ada).get_position(), start), 1.5) << "it would have walked 15 m";
}

TEST_P(even_motion_slow, of_oneself_another_player_a_car_and_a_helicopter)
{
    const played_line& line = GetParam();
    // The car is at least 50 m away from the player's path.
    const mm_vec3d road = origin + mm_vec3d{80, 5, 0}, air = origin + mm_vec3d{0, 40, 0};
    const circling_vehicle car = {place_box(road + mm_vec3d{25, 0, 0}), road, 25, 13};
    const circling_vehicle helicopter = {place_box(air + mm_vec3d{100, 0, 0}), air, 100, 40};
    session.after_server_step = [&]
    {
        drive(car);
        drive(helicopter);
        session.line.is_cut = session.line.time % 10000 < line.silence_ms;
    };
    session.line.min_delay_ms = line.round_trip_ms / 2;
    session.line.max_delay_ms = line.round_trip_ms / 2 + line.jitter_ms;
    session.line.loss = line.loss;

    constexpr uint32_t settling_frames = 900, sampled_frames = 1500;
    constexpr double max_difference = 0.2;
    session.have_clients_own_pace = true;
    session.run(settling_frames);
    teleport(ada, origin + mm_vec3d{0, 1, -50});
    teleport(bob, origin + mm_vec3d{5, 1, -50});
    for (simulated_machine* const client : {&ada, &bob})
    {
        face(*client, own(*client).get_position() + mm_vec3d{0, 0, 100});
        hold(*client, {character_button_up});
    }
    session.run(120);

    struct
    {
        const char* name;
        double step; // meters in each frame
        drawn_motion motion;
        mm_vec3d last = {};
        uint32_t uneven = 0;
    } seen[] = {{"the player", 3 * 0.016, drawn_motion([&] { return own(bob).get_position(); })},
                {"another player", 3 * 0.016, drawn_motion([&] { return copy_on(bob, id_of(ada)).get_position(); })},
                {"a car", 13 * 0.016, drawn_motion([&] { return get_hull(bob, car.id).transform.columns[3].xyz; })},
                {"a helicopter", 40 * 0.016,
                 drawn_motion([&] { return get_hull(bob, helicopter.id).transform.columns[3].xyz; })}};
    constexpr uint32_t unknown_frames = 3; // the earlier positions are missing
    for (uint32_t frame = 0; frame < unknown_frames + sampled_frames; ++frame)
    {
        session.run(1);
        for (auto& object : seen)
        {
            const mm_vec3d position =
                object.motion.draw(bob.application.simulation->step_timing, session.line.time * 1000000);
            const double share = vec3d_distance(position, std::exchange(object.last, position)) / object.step;
            object.uneven += frame >= unknown_frames && std::abs(share - 1) > max_difference;
        }
    }
    for (const auto& object : seen)
    {
        const bool is_relayed = &object == &seen[1];
        EXPECT_LE(object.uneven, (is_relayed ? line.relayed_uneven_share : line.uneven_share) * sampled_frames)
            << object.name;
    }
}

INSTANTIATE_TEST_SUITE_P(, even_motion_slow,
                         testing::Values(played_line{"wired", 30, 3}, played_line{"home", 30, 10},
                                         played_line{"wireless", 60, 30}, played_line{"busy_wireless", 100, 60},
                                         played_line{"lossy", 100, 5, 0.05, 0, 0.05, 0.05},
                                         played_line{"overseas", 250, 20, 0.01, 0, 0.01, 0.02},
                                         played_line{"mobile", 120, 60, 0.01, 300, 0.08, 0.05}),
                         [](const auto& info) { return std::string(info.param.name); });
