// Players who leave the session while they sit in a vehicle.
#include <gmock/gmock.h>

#include "server/player/interaction_session.h"
#include "support/captured_log.h"
#include "support/test_addon.h"

namespace
{
struct absent_riders : shared_world
{
    using shared_world::shared_world;

    bool is_seated_everywhere(uint32_t rider)
    {
        return copy_on(session.server, rider).is_seated() && copy_on(bob, rider).is_seated();
    }
    void leave(simulated_machine& client)
    {
        session.stop_client(client);
        ASSERT_TRUE(session.run_until([&] { return session.network.count_players() == 1; }, 600));
        session.run(300);
    }

    // Returns her machine, whose connection stays open.
    std::unique_ptr<simulated_machine> silence_ada(uint32_t ticks = 660)
    {
        const auto client = std::ranges::find(session.clients, &ada, &std::unique_ptr<simulated_machine>::get);
        std::unique_ptr<simulated_machine> silent = std::move(*client);
        session.clients.erase(client);
        session.run(ticks);
        return silent;
    }

    // Ada takes the front seat of a hovering vehicle and Bob the one behind it. Then Bob takes hers.
    void replace_pilot(const std::function<void()>& lose_pilot);

    static constexpr mm_vec3i front = {0, 0, 3}, back = {0, 0, -3};
    const uint32_t pilot = id_of(ada);
};

void absent_riders::replace_pilot(const std::function<void()>& lose_pilot)
{
    const mm_vec3d place = origin + mm_vec3d{0, 20, 0};
    const uint32_t vehicle = session.place_vehicle(make_rigid_transform(place, {}), vehicle_design()
                                                                                        .add("seat", front)
                                                                                        .add("seat_passenger", back)
                                                                                        .fill({-8, -1, -8}, {8, -1, 8})
                                                                                        .make_static()
                                                                                        .to_xml());
    ASSERT_TRUE(session.run_until_loaded(vehicle));
    teleport(ada, place + mm_vec3d{1.2, 1, 0.75});
    ada.ask<c_client_to_server_request_attach_character_to_seat>(pilot, c_component_address{vehicle, 0, front});
    ASSERT_TRUE(session.run_until([&] { return is_seated_everywhere(pilot); }, 600));
    lose_pilot();

    // A passenger who got up first could fall out.
    teleport(bob, place + mm_vec3d{1.2, 1, -0.75});
    bob.ask<c_client_to_server_request_attach_character_to_seat>(id_of(bob), c_component_address{vehicle, 0, back});
    ASSERT_TRUE(session.run_until([&] { return is_seated_everywhere(id_of(bob)); }, 600));
    player_controls controls{session, bob};
    const std::string prompt = controls.look_at(place + mm_vec3d{0, 0.3, 0.5});
    EXPECT_NE(prompt.find(player_controls::label(action_use_seat)), std::string::npos) << prompt;
    controls.tap(action_use_seat);
    session.run(60);
    for (simulated_machine* const machine : {&session.server, &bob})
    {
        EXPECT_EQ(copy_on(*machine, id_of(bob)).seat_link.voxel_position, front);
        EXPECT_EQ(copy_on(*machine, pilot).seat_link.voxel_position, back);
    }
}
} // namespace

TEST_F(absent_riders, keep_their_seat_in_flight_and_get_up_once_the_vehicle_is_parked)
{
    const mm_vec3d place = origin + mm_vec3d{0, 20, 0};
    const uint32_t vehicle = session.place_vehicle(make_rigid_transform(place, {}),
                                                   vehicle_design().add("seat", {0, 0, 0}).make_static().to_xml());
    ASSERT_TRUE(session.run_until_loaded(vehicle));
    const uint32_t rider = id_of(ada);
    teleport(ada, place + mm_vec3d{0, 2, 0});
    ada.ask<c_client_to_server_request_attach_character_to_seat>(rider, c_component_address{vehicle, 0, {0, 0, 0}});
    ASSERT_TRUE(session.run_until([&] { return is_seated_everywhere(rider); }, 600));

    test_addon addon(*scene_of(session.server).scripts);
    leave(ada);
    EXPECT_TRUE(is_seated_everywhere(rider));
    EXPECT_THAT(addon.take_calls(),
                testing::ElementsAre("onPlayerLeave 11 Player 1 false false", "onPlayerUnsit 1 1 Pilot Seat",
                                     "onCharacterUnsit 1 1 Pilot Seat", "onCharacterSit 1 1 Pilot Seat"));
    simulated_machine& returned = session.start_client(11);
    ASSERT_TRUE(session.run_until(
        [&]
        {
            scene_of(returned).is_local_appearance_ready = true;
            return is_playing(returned) && own(returned).is_seated();
        },
        3000));
    EXPECT_THAT(addon.take_calls(),
                testing::ElementsAre("onPlayerJoin 11 Player 3 false false", "onPlayerSit 3 1 Pilot Seat"));

    leave(returned);
    for (simulated_machine* const machine : {&session.server, &bob})
        scene_of(*machine).physics->create_box(place - mm_vec3d{0, 2, 0}, {3, 1, 3}, 0, 0, 0, false, false);
    EXPECT_TRUE(session.run_until(
        [&] { return !copy_on(session.server, rider).is_seated() && !copy_on(bob, rider).is_seated(); }, 300));
}

TEST_F(absent_riders, get_up_if_they_stay_away_after_a_restart)
{
    const uint32_t vehicle = session.place_vehicle(make_rigid_transform(origin + mm_vec3d{0, 0.5, 0}, {}),
                                                   vehicle_design().add("seat", front).make_static().to_xml());
    ASSERT_TRUE(session.run_until_loaded(vehicle));
    ada.ask<c_client_to_server_request_attach_character_to_seat>(pilot, c_component_address{vehicle, 0, front});
    ASSERT_TRUE(session.run_until([&] { return is_seated_everywhere(pilot); }, 600));
    session.server.save();
    session.restart_server();
    add_floor(session.server);

    simulated_machine& neighbor = session.start_client(12);
    const auto is_seated = [&](simulated_machine& machine)
    {
        const c_scene_object_character* const rider = scene_of(machine).dynamics->find_character(pilot);
        return rider && rider->is_seated();
    };
    ASSERT_TRUE(session.run_until(
        [&]
        {
            scene_of(neighbor).is_local_appearance_ready = true;
            return is_playing(neighbor) && is_seated(neighbor);
        },
        3000));
    session.run(300);
    EXPECT_TRUE(is_seated(neighbor));
    uint32_t& leave_tick = copy_on(session.server, pilot).record->leave_seat_tick;
    EXPECT_EQ(leave_tick, 5 * 60 * 60);
    leave_tick = session.network.network_tick;
    EXPECT_TRUE(session.run_until([&] { return !is_seated(session.server) && !is_seated(neighbor); }, 120));
}

TEST_F(absent_riders, give_their_seat_to_a_player_who_wants_it_and_take_another)
{
    replace_pilot([&] { leave(ada); });
}

// A crash or a cut line ends the connection only after a minute.
TEST_F(absent_riders, give_their_seat_while_their_connection_is_silent)
{
    std::unique_ptr<simulated_machine> silent;
    replace_pilot([&] { silent = silence_ada(); });
    session.clients.push_back(std::move(silent));
    EXPECT_TRUE(session.run_until([&] { return own(ada).seat_link.voxel_position == back; }, 600));
}

TEST_F(absent_riders, whose_connection_breaks_down_are_named_until_their_seat_is_free)
{
    const mm_vec3d place = origin + mm_vec3d{0, 20, 0};
    const uint32_t vehicle = session.place_vehicle(
        make_rigid_transform(place, {}),
        vehicle_design().add("seat", front).fill({-8, -1, -8}, {8, -1, 8}).make_static().to_xml());
    ASSERT_TRUE(session.run_until_loaded(vehicle));
    teleport(ada, place + mm_vec3d{1.2, 1, 0.75});
    ada.ask<c_client_to_server_request_attach_character_to_seat>(pilot, c_component_address{vehicle, 0, front});
    ASSERT_TRUE(session.run_until([&] { return is_seated_everywhere(pilot); }, 600));
    teleport(bob, place + mm_vec3d{1.2, 1, -0.75});
    player_controls controls{session, bob};
    const auto read_prompt = [&] { return controls.look_at(place + mm_vec3d{0, 0.3, 0.5}); };
    const std::string reason = session.network.find_player(own(ada).record->char_network_peer_id)->name.c_str() +
                               std::string("'s connection is lost");
    EXPECT_THAT(read_prompt(), testing::Not(testing::HasSubstr(reason)));
    std::unique_ptr<simulated_machine> silent = silence_ada(300);
    EXPECT_THAT(read_prompt(), testing::HasSubstr(reason));
    session.run(400);
    EXPECT_THAT(read_prompt(), testing::AllOf(testing::HasSubstr(player_controls::label(action_use_seat)),
                                              testing::Not(testing::HasSubstr(reason))));
    session.clients.push_back(std::move(silent));
}

TEST_F(absent_riders, give_up_whom_they_carry_while_their_connection_is_silent)
{
    const uint32_t survivor = add_survivor(origin + mm_vec3d{1, 1, 0});
    ada.ask<c_client_to_server_request_attach_character_to_character>(pilot, survivor);
    session.run(60);
    teleport(bob, own(ada).get_position() + mm_vec3d{0, 0, 2});
    player_controls controls{session, bob};
    const auto lift = [&]
    {
        const std::string prompt = controls.look_at(copy_on(bob, survivor).get_position());
        controls.key(action_interact_right, true, 40);
        controls.key(action_interact_right, false, 30);
        return prompt;
    };
    EXPECT_EQ(lift(), "");
    EXPECT_EQ(copy_on(bob, survivor).carrier, &copy_on(bob, pilot));

    std::unique_ptr<simulated_machine> silent = silence_ada();
    EXPECT_EQ(lift(), "Hold " + controls.keys + "Pick Up Character\n");
    session.clients.push_back(std::move(silent));
    session.run(600);
    for (simulated_machine* const machine : machines)
        EXPECT_EQ(copy_on(*machine, survivor).carrier, &copy_on(*machine, id_of(bob)));
}

TEST_F(absent_riders, leave_a_vehicle_that_sinks_and_swim_up)
{
    constexpr float sinking_speed = 4;           // m/s
    session.network.settings.add_authorized(11); // The bodies of other short visitors are stored.
    const mm_vec3d place = {origin.x + 100, 0.5, origin.z};
    const uint32_t vehicle = session.place_vehicle(
        make_rigid_transform(place, {}), vehicle_design().add("seat", {}).fill({-8, -1, -8}, {8, -1, 8}).to_xml());
    teleport(ada, place + mm_vec3d{0, 2, 0});
    ASSERT_TRUE(session.run_until_loaded(vehicle));
    ada.ask<c_client_to_server_request_attach_character_to_seat>(pilot, c_component_address{vehicle, 0, {}});
    ASSERT_TRUE(session.run_until([&] { return is_seated_everywhere(pilot); }, 600));

    mm_physics_scene_object* const hull = server.local_vehicles->find_vehicle(vehicle)->bodies[0]->physics_object;
    session.after_server_step = [&] { server.physics->set_linear_velocity(hull, {0, -sinking_speed, 0}); };
    session.run(2);
    session.stop_client(ada);
    const c_scene_object_character& rider = copy_on(session.server, pilot);
    ASSERT_TRUE(session.run_until([&] { return rider.submersion == 1; }, 600));
    session.run(60);
    EXPECT_TRUE(rider.is_seated()) << "a wave may cover the seat of a boat";
    ASSERT_TRUE(session.run_until([&] { return !rider.is_seated(); }, 240));
    const double deepest = rider.get_position().y;
    EXPECT_LT(deepest, -5);
    const auto is_up = [&] { return rider.submersion < 0.95f && copy_on(bob, pilot).submersion < 0.95f; };
    EXPECT_TRUE(session.run_until(is_up, static_cast<uint32_t>(-deepest * 50))) << deepest << " m";
    EXPECT_EQ(rider.record->pseudo_health, 100);
}

namespace
{
struct absent_players_slow : absent_riders
{
    absent_players_slow() : absent_riders(e_test_world::islands) {}
};
} // namespace

TEST_F(absent_players_slow, who_were_dropped_in_the_sea_return_ashore_and_learn_by_whom)
{
    const mm_vec3d land = {12, 3, -10}, sea = {12, 0, -160};
    const captured_log log;
    session.network.settings.add_authorized(11); // The server keeps the characters of authorized players.
    simulated_machine* client = &ada;
    for (const bool is_dropped_at_sea : {true, false})
    {
        teleport(*client, land);
        teleport(bob, land + mm_vec3d{1.5, 0, 0});
        leave(*client);
        bob.ask<c_client_to_server_request_attach_character_to_character>(id_of(bob), pilot);
        ASSERT_TRUE(session.run_until([&] { return copy_on(session.server, pilot).carrier != nullptr; }, 60));
        session.run(30);
        const mm_vec3d target = is_dropped_at_sea ? sea : land + mm_vec3d{10, 0, 0};
        own(bob).set_position(*scene_of(bob).physics, target); // a teleport would drop the load
        bob.ask<c_client_to_server_request_set_authoritative_transform>(target, target, 0u, 0u);
        session.run(60);
        bob.ask<c_client_to_server_request_pickup_movable_object>(id_of(bob), 0u, false, mm_vec3());
        session.run(60);
        ASSERT_LT(vec3d_distance(copy_on(session.server, pilot).get_position(), target), 5);

        client = &session.start_client(11);
        const player_controls controls(session, *client);
        enter_world(session, {client});
        session.run(30);
        EXPECT_EQ(vec3d_distance(own(*client).get_position(), target) > 100, is_dropped_at_sea);
        EXPECT_FALSE(own(*client).is_swimming());
        EXPECT_THAT(controls.notifications, testing::Contains(testing::HasSubstr(" carried your character.")));
    }
    EXPECT_THAT(log.text(), testing::ContainsRegex("Peer 2 .* carried .*, account 11, who has left"));
}
