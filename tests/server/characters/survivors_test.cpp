#include "game/characters/survival.h"
#include "network/events/character_events.h"
#include "network/events/object_events.h"
#include "serialisation/characters/item_definition.h"
#include "server/addons/script_session.h"
#include "server/characters/shared_world.h"
#include "server/player/interaction_session.h"
#include "support/vehicle_rig.h"
#include "vehicle/components/machinery/machinery_registry.h"
#include "vehicle/components/machinery/rx.h"
#include "world_objects/weapons/projectiles.h"

struct survivors : shared_world
{
    void expect_beside_leader(uint32_t survivor)
    {
        EXPECT_TRUE(copy_on(bob, survivor).is_following());
        EXPECT_LT(vec3d_distance(copy_on(bob, survivor).get_position(), own(ada).get_position()), 2);
    }
    // Starts or ends that the survivor follows Ada.
    void press_follow_key(uint32_t survivor)
    {
        ada.ask<c_client_to_server_request_character_follow_character>(id_of(ada), survivor);
        session.run(20);
    }
};

TEST_F(survivors, follows_again_after_being_carried)
{
    const uint32_t id = add_survivor(origin + mm_vec3d{1, 1, 0});
    ada.ask<c_client_to_server_request_character_follow_character>(id_of(ada), id);
    session.run(20);
    EXPECT_TRUE(copy_on(bob, id).is_following());
    ada.ask<c_client_to_server_request_attach_character_to_character>(id_of(ada), id);
    session.run(20);
    EXPECT_TRUE(copy_on(bob, id).is_held());
    ada.ask<c_client_to_server_request_pickup_movable_object>(id_of(ada), id, false, mm_vec3());
    session.run(20);
    ada.ask<c_client_to_server_request_character_follow_character>(id_of(ada), id);
    session.run(20);

    face(ada, origin + mm_vec3d{30, 0, 0});
    hold(ada, {character_button_up});
    ASSERT_TRUE(session.run_until([&] { return own(ada).get_position().x > origin.x + 30; }, 900));
    hold(ada, {});
    session.run(240);
    for (simulated_machine* const machine : machines)
        EXPECT_LT(vec3d_distance(copy_on(*machine, id).get_position(), own(ada).get_position()), 2);
}

TEST_F(survivors, leave_a_player_who_carries_or_leads_them_when_a_script_makes_them_bystanders)
{
    for (const bool is_carried : {true, false})
    {
        SCOPED_TRACE(is_carried ? "carried" : "led");
        const uint32_t id = add_survivor(origin + mm_vec3d{1, 1, 0});
        if (is_carried)
            ada.ask<c_client_to_server_request_attach_character_to_character>(id_of(ada), id);
        else
            ada.ask<c_client_to_server_request_character_follow_character>(id_of(ada), id);
        session.run(20);
        EXPECT_TRUE(is_carried ? copy_on(bob, id).is_held() : copy_on(bob, id).is_following());
        session.server.network->send_to_all<c_server_to_client_event_set_character_data>(
            id, 100.0f, /*interactable*/ false, /*ai*/ false);
        session.run(20);
        for (simulated_machine* const machine : machines)
        {
            EXPECT_EQ(copy_on(*machine, id).action_state, e_character_action::free);
            EXPECT_EQ(copy_on(*machine, id_of(ada)).action_state, e_character_action::free);
        }
    }
}

// They fall from decks, or their leader jumps down where they don't.
TEST_F(survivors, follows_on_the_ground_a_player_who_comes_down_from_a_deck)
{
    const mm_vec3d place = origin + mm_vec3d{-20, 0.13, 0};
    const uint32_t boat =
        session.place_vehicle(make_rigid_transform(place, {}), vehicle_design().fill({-4, 0, 0}, {4, 6, 20}).to_xml());
    ASSERT_TRUE(session.run_until_loaded(boat));
    teleport(ada, place + mm_vec3d{0, 2.5, 1});
    const uint32_t survivor = add_survivor(place + mm_vec3d{2.5, 1, 1});
    ada.ask<c_client_to_server_request_character_follow_character>(id_of(ada), survivor);
    face(ada, own(ada).get_position() + mm_vec3d{0, 0, 100});
    hold(ada, {character_button_up, character_button_walk});
    ASSERT_TRUE(session.run_until([&] { return own(ada).get_position().z > place.z + 10; }, 1200));
    hold(ada, {});
    session.run(300);
    expect_beside_leader(survivor);
}

// Their path has points in mid-air, where the roof stops the leader's jumps.
TEST_F(survivors, find_the_way_around_a_cabin_in_which_their_leader_jumped)
{
    const mm_vec3d place = origin + mm_vec3d{20, 0.13, 0};
    vehicle_design boat;
    boat.fill({-7, 0, -8}, {7, 0, 16}).fill({-4, 1, 8}, {4, 10, 8}).fill({-4, 11, -3}, {4, 11, 8});
    boat.fill({-4, 1, -3}, {-4, 10, 7}).fill({4, 1, -3}, {4, 10, 7}).fill({1, 1, 6}, {3, 1, 7});
    ASSERT_TRUE(session.run_until_loaded(session.place_vehicle(make_rigid_transform(place, {}), boat.to_xml())));
    const auto walk = [&](const mm_vec3d& goal, const std::vector<e_character_button>& buttons, uint32_t most_ticks)
    {
        hold(ada, buttons);
        return session.run_until(
            [&]
            {
                face(ada, place + goal);
                const mm_vec3d offset = place + goal - own(ada).get_position();
                return std::hypot(offset.x, offset.z) < 0.3;
            },
            most_ticks);
    };
    for (const e_character_button pace : {character_button_up, character_button_sprint})
    {
        for (const double side : {-1, 1})
        {
            SCOPED_TRACE(testing::Message() << "side " << side << ", pace " << pace);
            teleport(ada, place + mm_vec3d{0, 1.2, 1});
            const uint32_t survivor = add_survivor(place + mm_vec3d{0, 1.2, 0});
            ada.ask<c_client_to_server_request_character_follow_character>(id_of(ada), survivor);
            EXPECT_FALSE(walk({side, 1, 3}, {character_button_up, character_button_jump}, 300)) << "through the wall";
            for (const mm_vec3d& goal :
                 {mm_vec3d{0, 1, -1.3}, mm_vec3d{side * 1.5, 1, -1.3}, mm_vec3d{side * 1.5, 1, 3.5}})
                EXPECT_TRUE(walk(goal, {character_button_up, pace}, 300));
            hold(ada, {});
            session.run(400);
            expect_beside_leader(survivor);
            press_follow_key(survivor);
        }
    }
}

// A player leaves a helm to the front, and the survivor stands behind it.
TEST_F(survivors, leap_over_a_helm_that_their_leader_left_on_the_other_side)
{
    constexpr mm_vec3i seat = {0, 1, 0};
    const mm_vec3d place = origin + mm_vec3d{20, 0.13, 0};
    const uint32_t boat = session.place_vehicle(make_rigid_transform(place, {}), vehicle_design()
                                                                                     .add("seat", seat)
                                                                                     .fill({-12, 0, -8}, {12, 0, 20})
                                                                                     .fill({-12, 1, 0}, {-1, 3, 0})
                                                                                     .fill({1, 1, 0}, {12, 3, 0})
                                                                                     .to_xml());
    ASSERT_TRUE(session.run_until_loaded(boat));
    teleport(ada, place + mm_vec3d{0.5, 1.2, -1});
    const uint32_t survivor = add_survivor(place + mm_vec3d{0, 1.2, -0.7});
    press_follow_key(survivor);
    ada.ask<c_client_to_server_request_attach_character_to_seat>(id_of(ada), c_component_address{boat, 0, seat});
    session.run(120);
    ada.ask<c_client_to_server_request_detach_character_from_seat>(id_of(ada));
    session.run(20);
    EXPECT_GT(own(ada).get_position().z, place.z + 0.5);
    face(ada, place + mm_vec3d{0, 0, 100});
    hold(ada, {character_button_up});
    ASSERT_TRUE(session.run_until([&] { return own(ada).get_position().z > place.z + 8; }, 300));
    hold(ada, {});
    session.run(300);
    expect_beside_leader(survivor);
}

// A player who boards over the bow stands in front of a dashboard that is too high for the survivor behind it.
TEST_F(survivors, keep_following_a_leader_close_by_whom_they_cannot_reach_aboard)
{
    const mm_vec3d place = origin + mm_vec3d{20, 0.13, 0};
    const uint32_t boat =
        session.place_vehicle(make_rigid_transform(place, {}),
                              vehicle_design().fill({-12, 0, -12}, {12, 0, 12}).fill({-12, 1, 0}, {8, 12, 0}).to_xml());
    ASSERT_TRUE(session.run_until_loaded(boat));
    const player_controls player{session, ada};
    teleport(ada, place + mm_vec3d{0, 1.2, -2});
    const uint32_t survivor = add_survivor(place + mm_vec3d{0, 1.2, -1});
    press_follow_key(survivor);
    teleport(ada, place + mm_vec3d{0, 1.2, 1.5});
    session.run(600);
    EXPECT_TRUE(player.notifications.empty());
    EXPECT_TRUE(copy_on(session.server, survivor).is_following());
    EXPECT_LT(copy_on(session.server, survivor).get_position().z, place.z);

    teleport(ada, place + mm_vec3d{0, 1.2, -2.5}); // back to the survivor
    session.run(120);
    face(ada, place + mm_vec3d{100, 0, -2});
    hold(ada, {character_button_up});
    ASSERT_TRUE(session.run_until([&] { return own(ada).get_position().x > place.x + 12; }, 600));
    hold(ada, {});
    session.run(300);
    expect_beside_leader(survivor);
}

TEST_F(survivors, get_out_of_a_parked_car_when_a_script_sends_them_home)
{
    constexpr mm_vec3i seat = {0, 1, 0};
    const mm_vec3d place = origin + mm_vec3d{20, 0.13, 0}, home = place + mm_vec3d{8, 0, 0};
    const uint32_t car = session.place_vehicle(
        make_rigid_transform(place, {}), vehicle_design().add("seat", seat).fill({-1, 0, -4}, {1, 0, 4}).to_xml());
    ASSERT_TRUE(session.run_until_loaded(car));
    teleport(ada, place + mm_vec3d{-3, 1, 0});
    const uint32_t survivor = add_survivor(place + mm_vec3d{-2, 1, 0});
    session.server.ask<c_client_to_server_request_attach_character_to_seat>(survivor,
                                                                            c_component_address{car, 0, seat});
    ASSERT_TRUE(session.run_until([&] { return copy_on(bob, survivor).is_seated(); }, 120));
    test_addon addon(*server.scripts);
    connect_addon(session, addon);
    evaluate_on_server(session, addon,
                       "server.setCreatureMoveTarget(" + std::to_string(survivor) + ", matrix.translation(" +
                           std::to_string(home.x) + ", " + std::to_string(home.y) + ", " + std::to_string(home.z) +
                           "))");
    session.run(300);
    for (simulated_machine* const machine : machines)
        EXPECT_LT(std::abs(copy_on(*machine, survivor).get_position().x - home.x), 1);
}

TEST_F(survivors, walk_around_what_is_in_their_way)
{
    const struct
    {
        const char* name;
        vehicle_design obstacle;
        mm_vec3d start, target;
    } cases[] = {
        {"a block", vehicle_design().fill({-8, 0, -4}, {8, 8, 4}), {0.5, 1, -2}, {0, 1, 4}},
        {"a corner",
         vehicle_design().fill({-7, 0, 4}, {8, 8, 4}).fill({-8, 0, -8}, {-8, 8, 4}),
         {-1, 1, 0},
         {-4, 1, 2}},
    };
    mm_vec3d place = origin + mm_vec3d{15, 0.13, 0};
    for (const auto& row : cases)
    {
        SCOPED_TRACE(row.name);
        const uint32_t vehicle = session.place_vehicle(make_rigid_transform(place, {}), row.obstacle.to_xml());
        ASSERT_TRUE(session.run_until_loaded(vehicle));
        const uint32_t survivor = add_survivor(place + row.start);
        session.run(60);
        session.network.send_to_all<c_server_to_client_event_set_character_move_target>(survivor, place + row.target);
        session.run(600);
        for (simulated_machine* const machine : machines)
        {
            const mm_vec3d left = copy_on(*machine, survivor).get_position() - place - row.target;
            EXPECT_LT(std::hypot(left.x, left.z), 1);
        }
        place.x += 15;
    }
}

TEST_F(survivors, step_off_the_head_of_somebody_whom_they_have_landed_on)
{
    const uint32_t below = add_survivor(origin + mm_vec3d{1, 1, 0}), above = add_survivor(origin + mm_vec3d{1, 2.6, 0});
    for (const uint32_t id : {above, below})
        press_follow_key(id);
    session.run(180);
    const double floor = own(ada).get_position().y;
    for (const uint32_t id : {above, below})
    {
        EXPECT_TRUE(copy_on(session.server, id).is_following());
        EXPECT_NEAR(copy_on(session.server, id).get_position().y, floor, 0.2);
    }
}

// A player who stands up from a helm may come down on the survivor behind it.
TEST_F(survivors, follow_a_leader_who_has_stood_on_their_head)
{
    const uint32_t survivor = add_survivor(origin + mm_vec3d{3, 1, 0});
    press_follow_key(survivor);
    session.run(60);
    teleport(ada, copy_on(session.server, survivor).get_position() + mm_vec3d{0, 1.65, 0});
    session.run(20);
    ASSERT_GT(own(ada).get_position().y, origin.y + 1.5);
    face(ada, own(ada).get_position() + mm_vec3d{0, 0, 100});
    hold(ada, {character_button_up, character_button_jump});
    session.run(10);
    hold(ada, {character_button_up});
    session.run(10);
    for (const c_follow_waypoint& waypoint : copy_on(session.server, survivor).follow.waypoints)
        EXPECT_LT(waypoint.position.y, origin.y + 1.2) << "nobody can walk there";
    session.run(120);
    hold(ada, {});
    session.run(200);
    expect_beside_leader(survivor);
}

// As from a boat that the waves have lowered since the leader jumped to the pier. The server may not have seen the
// jump.
TEST_F(survivors, jump_as_high_and_far_as_it_takes_to_land_beside_their_leader)
{
    double x = origin.x - 30;
    for (const auto& [gap, rise] : {std::pair{0.3, 1.6}, {0.6, 1.5}, {0.9, 1.4}})
    {
        SCOPED_TRACE(testing::Message() << "gap " << gap << ", rise " << rise);
        x += 10;
        const mm_vec3d edge = {x, origin.y + 2, origin.z};
        for (simulated_machine* const machine : machines)
        {
            mm_physics_scene& physics = *scene_of(*machine).physics;
            physics.create_box(edge - mm_vec3d{0, 1, 3}, {2, 1, 3}, 0, 0, 0, false, false);
            physics.create_box(edge + mm_vec3d{0, rise - 1, gap + 6}, {2, 1, 6}, 0, 0, 0, false, false);
        }
        teleport(ada, edge + mm_vec3d{0, 1, -0.5});
        const uint32_t survivor = add_survivor(edge + mm_vec3d{0.5, 1, -2});
        ada.ask<c_client_to_server_request_character_follow_character>(id_of(ada), survivor);
        session.run(30);
        teleport(ada, edge + mm_vec3d{0, rise + 1, gap + 0.3});
        face(ada, own(ada).get_position() + mm_vec3d{0, 0, 100});
        hold(ada, {character_button_up});
        ASSERT_TRUE(session.run_until([&] { return own(ada).get_position().z > edge.z + gap + 5; }, 300));
        hold(ada, {});
        session.run(180);
        expect_beside_leader(survivor);
        press_follow_key(survivor);
    }
}

TEST_F(survivors, wait_below_a_leader_who_stands_on_a_narrow_crate)
{
    constexpr float height = 0.9f, half_width = 0.25f;
    const mm_vec3d crate = origin + mm_vec3d{20, height, 0};
    for (simulated_machine* const machine : machines)
        scene_of(*machine).physics->create_box(crate - mm_vec3d{0, height / 2, 0}, {half_width, height / 2, half_width},
                                               0, 0, 0, false, false);
    teleport(ada, crate + mm_vec3d{0, 0, -1.5});
    const uint32_t survivor = add_survivor(crate + mm_vec3d{0, 0, -3});
    ada.ask<c_client_to_server_request_character_follow_character>(id_of(ada), survivor);
    session.run(60);
    teleport(ada, crate + mm_vec3d{0, 0.9, 0});
    session.run(120);
    uint32_t ticks_in_the_air = 0;
    for (int i = 0; i < 300; ++i)
    {
        session.run(1);
        ticks_in_the_air += !copy_on(session.server, survivor).is_grounded;
    }
    EXPECT_EQ(ticks_in_the_air, 0u);
    EXPECT_TRUE(copy_on(session.server, survivor).is_following());
}

struct survivors_ashore_slow : testing::Test
{
    // Beside the start island's pier, which has a ladder.
    static constexpr mm_vec3d sea = {12, 0, -40}, land = {12, 0, -10};

    survivors_ashore_slow() { shared_world::enter_world(session, {&ada}); }
    uint32_t add_follower(const mm_vec3d& position)
    {
        const uint32_t id = session.server.application.scene->dynamics
                                ->spawn_character(make_rigid_transform(position, {}), e_char_type::npc, 0, 1, {})
                                .id;
        EXPECT_TRUE(session.run_until([&] { return client.dynamics->find_character(id) != nullptr; }, 2000));
        ada.ask<c_client_to_server_request_character_follow_character>(shared_world::id_of(ada), id);
        session.run(30);
        return id;
    }
    void walk_ashore()
    {
        shared_world::face(ada, land);
        shared_world::hold(ada, {character_button_up});
        ASSERT_TRUE(session.run_until([&] { return shared_world::own(ada).get_position().z > land.z; }, 2000));
        shared_world::hold(ada, {});
    }
    void expect_beside_leader(uint32_t survivor)
    {
        const c_scene_object_character& follower = shared_world::copy_on(session.server, survivor);
        EXPECT_TRUE(follower.is_following());
        EXPECT_LT(vec3d_distance(follower.get_position(), shared_world::own(ada).get_position()), 3);
    }

    simulated_session session{60, 0, e_test_world::islands};
    simulated_machine& ada = session.start_client(11);
    c_scene& client = *ada.application.scene;
};

TEST_F(survivors_ashore_slow, follow_a_swimmer_up_the_beach_even_if_a_pier_nearby_has_a_ladder)
{
    ada.ask<c_client_to_server_request_teleport>(sea);
    session.run(120);
    const uint32_t survivor = add_follower(sea + mm_vec3d{0, 0, -5});
    walk_ashore();
    session.run(180);
    expect_beside_leader(survivor);
}

TEST_F(survivors_ashore_slow, swim_to_the_beach_onto_which_their_leader_has_jumped_from_a_raft)
{
    const mm_vec3d place = {12, 0.5, -32}, beach = {12, 1.8, -22};
    ada.ask<c_client_to_server_request_teleport>(land);
    session.run(120);
    const uint32_t raft =
        session.place_vehicle(make_rigid_transform(place, {}), vehicle_design().fill({-6, 0, -6}, {6, 5, 6}).to_xml());
    ASSERT_TRUE(session.run_until_loaded(raft));
    ada.ask<c_client_to_server_request_teleport>(place + mm_vec3d{0, 3, -1});
    session.run(60);
    const uint32_t survivor = add_follower(place + mm_vec3d{0, -1, -4});
    shared_world::face(ada, land);
    shared_world::hold(ada, {character_button_up});
    session.run(20);
    ada.ask<c_client_to_server_request_teleport>(beach);
    walk_ashore();
    session.run(600);
    expect_beside_leader(survivor);
}

TEST_F(survivors_ashore_slow, follow_a_leader_again_who_returns_or_whose_server_restarts)
{
    ada.ask<c_client_to_server_request_teleport>(land);
    session.run(120);
    const uint32_t survivor = add_follower(land + mm_vec3d{2, 0, 0});
    session.stop_client(ada);
    ASSERT_TRUE(session.run_until([&] { return !shared_world::copy_on(session.server, survivor).is_following(); }));
    for (const bool restarts : {false, true})
    {
        if (restarts)
        {
            session.server.save();
            session.restart_server();
        }
        simulated_machine& returned = session.start_client(11);
        for (simulated_machine* const machine : {&session.server, &returned})
            EXPECT_TRUE(session.run_until(
                [&]
                {
                    const auto* const copy = machine->application.scene->dynamics->find_character(survivor);
                    return copy && copy->is_following() && copy->follow.leader->is_player();
                }))
                << "restarts: " << restarts;
    }
}

TEST_F(survivors, follow_or_stay_behind_on_all_machines_alike)
{
    const uint32_t id = add_survivor(origin + mm_vec3d{1, 1, 0});
    const auto count_following = [&]
    {
        return std::ranges::count_if(machines,
                                     [&](simulated_machine* machine) { return copy_on(*machine, id).is_following(); });
    };
    const auto press_key = [&](simulated_machine& client)
    {
        client.ask<c_client_to_server_request_character_follow_character>(id_of(client), id);
        session.run(20);
    };
    constexpr uint32_t too_long = 1000; // ticks without getting on
    press_key(ada);
    copy_on(bob, id).follow.stuck_ticks = too_long;
    session.run(20);
    EXPECT_EQ(count_following(), 3);
    EXPECT_LT(copy_on(bob, id).follow.stuck_ticks, too_long) << "it has to walk on";
    for (const int expected : {3, 0, 3}) // The first press takes over the other player's follower.
    {
        press_key(bob);
        EXPECT_EQ(count_following(), expected);
        EXPECT_EQ(copy_on(ada, id).follow.leader, expected ? &copy_on(ada, id_of(bob)) : nullptr);
    }
    // A server of an earlier version sends the same event to start and to stop.
    for (const bool follows : {false, true})
    {
        session.network.send_to_all<c_server_to_client_event_character_follow_character>(own(bob).peer_id, id_of(bob),
                                                                                         id);
        session.run(20);
        EXPECT_EQ(count_following(), follows ? 3 : 0);
    }
    copy_on(session.server, id).follow.stuck_ticks = too_long;
    session.run(20);
    EXPECT_EQ(count_following(), 0);
}

TEST_F(survivors, waits_below_a_high_cab_and_follows_its_driver_afterwards)
{
    constexpr mm_vec3i seat = {0, 8, 0};
    const mm_vec3d place = origin + mm_vec3d{20, 0.13, 0};
    const uint32_t truck = session.place_vehicle(
        make_rigid_transform(place, {}), vehicle_design().add("seat", seat).fill({-4, 0, -4}, {4, 7, 4}).to_xml());
    ASSERT_TRUE(session.run_until_loaded(truck));
    teleport(ada, place + mm_vec3d{0.5, 3, 0});
    const uint32_t survivor = add_survivor(place + mm_vec3d{3, 1, 0});
    ada.ask<c_client_to_server_request_character_follow_character>(id_of(ada), survivor);
    ada.ask<c_client_to_server_request_attach_character_to_seat>(id_of(ada), c_component_address{truck, 0, seat});
    session.run(600);
    ASSERT_TRUE(own(ada).is_seated());
    EXPECT_TRUE(copy_on(bob, survivor).is_following());
    ada.ask<c_client_to_server_request_detach_character_from_seat>(id_of(ada));
    session.run(20);
    teleport(ada, place + mm_vec3d{5, 1, 4});
    session.run(300);
    EXPECT_LT(vec3d_distance(copy_on(bob, survivor).get_position(), own(ada).get_position()), 2);
}

TEST_F(survivors, an_incapacitated_one_is_carried_away_and_revived)
{
    const uint32_t id = add_survivor(origin + mm_vec3d{1, 1, 0});
    copy_on(session.server, id).direct_damage = 150;
    session.run(120);
    for (simulated_machine* const machine : machines)
        EXPECT_TRUE(copy_on(*machine, id).is_ragdoll);

    ada.ask<c_client_to_server_request_attach_character_to_character>(id_of(ada), id);
    hold(ada, {character_button_up});
    ASSERT_TRUE(session.run_until([&] { return own(ada).get_position().z > origin.z + 10; }, 900));
    hold(ada, {});
    ada.ask<c_client_to_server_request_pickup_movable_object>(id_of(ada), id, false, mm_vec3());
    session.run(120);
    ada.ask<c_client_to_server_request_recover_character>(id, 0.0f, true);
    session.run(120);
    for (simulated_machine* const machine : machines)
    {
        const c_scene_object_character& revived = copy_on(*machine, id);
        EXPECT_FALSE(revived.is_ragdoll);
        EXPECT_GT(revived.record->pseudo_health, 0);
        EXPECT_LT(vec3d_distance(revived.get_position(), own(ada).get_position()), 2.5);
    }
}

TEST_F(survivors, nobody_acts_in_another_players_name)
{
    get_content_pack_flags().weapons_content_enabled = true;
    bare_client& witness = session.join(13);
    teleport(bob, origin + mm_vec3d{0, -99, 2000});
    const uint32_t victim = id_of(ada);
    ada.ask<c_client_to_server_request_sync_item_slot>(2,
                                                       c_item_data{.item = c_item_data::inventory_equipment_compass});
    session.run(10);

    bob.ask<c_client_to_server_request_sync_character_health>(victim, true, 0.0f, 0, 0.0f, 0.0f);
    bob.ask<c_client_to_server_request_detach_character_from_seat>(victim);
    bob.ask<c_client_to_server_request_attach_character_to_character>(id_of(bob), victim);
    bob.ask<c_client_to_server_request_attach_character_to_seat>(victim, c_component_address{1, 0, {}});
    bob.ask<c_client_to_server_request_character_follow_character>(id_of(bob), victim);
    auto drop = std::make_unique<c_client_to_server_request_discard_inventory_item>();
    drop->slot_index = 2;
    drop->character_id = victim;
    bob.network->requests.push(std::move(drop));
    const size_t object_count = witness.get_events<c_server_to_client_event_add_object>().size();
    bob.ask<c_client_to_server_request_spawn_projectile>(4, 0, mm_vec3d(), mm_vec3{0, 600, 0}, mm_vec3{0, 1, 0},
                                                         c_projectile::no_owner);
    session.run(20);

    EXPECT_TRUE(witness.get_events<c_server_to_client_event_attach_character_to_character>().empty());
    EXPECT_TRUE(witness.get_events<c_server_to_client_event_attach_character_to_seat>().empty());
    EXPECT_TRUE(witness.get_events<c_server_to_client_event_detach_character_from_seat>().empty());
    EXPECT_TRUE(witness.get_events<c_server_to_client_event_character_follow_character>().empty());
    EXPECT_EQ(witness.get_events<c_server_to_client_event_add_object>().size(), object_count) << "an item was dropped";
    const auto shots = witness.get_events<c_server_to_client_event_spawn_projectile>();
    ASSERT_EQ(shots.size(), 1u);
    EXPECT_EQ(shots[0]->shooter_peer_id, own(bob).peer_id);
    for (const auto* const health : witness.get_events<c_server_to_client_event_sync_character_health>())
        EXPECT_GT(health->health, 0);
    EXPECT_EQ(server.dynamics->find_object(victim)->inventory.slots[2].item, c_item_data::inventory_equipment_compass);
}

TEST_F(survivors, hostile_items_and_slots_harm_nobody)
{
    for (int32_t kind = -1; kind <= c_item_data::item_count; ++kind)
    {
        const c_item_data item = {.item = c_item_data::e_item(kind), .uses = kind % 2 ? 1'000'000'000 : -7};
        c_item_data active = item;
        active.is_active = true;
        active.oxygen = 1e30f;
        for (const int32_t slot : {-1, 11, 10, 1})
        {
            bob.ask<c_client_to_server_request_sync_item_slot>(slot, item);
            bob.ask<c_client_to_server_request_set_active_inventory_slot>(slot);
            bob.ask<c_client_to_server_request_on_use_inventory_equipment>(slot, active, mm_vec3());
            bob.ask<c_client_to_server_request_use_vehicle_inventory>(slot, c_component_address(), item);
        }
        session.run(4);
    }
    EXPECT_EQ(ada.get_player_ids().size(), 2u);
    EXPECT_LT(copy_on(ada, id_of(bob)).record->inventory.active_item_index, c_character_inventory::slot_count);
}

TEST_F(survivors, a_remote_control_transmits_its_holders_keys)
{
    c_item_data remote = make_full_item(c_item_data::inventory_equipment_remote_control);
    remote.is_active = true;
    ada.ask<c_client_to_server_request_sync_item_slot>(2, remote);
    ada.ask<c_client_to_server_request_set_active_inventory_slot>(2);
    hold(ada, {character_button_right});
    session.run(60);
    ASSERT_EQ(server.machinery->radios.size(), 1u);
    EXPECT_TRUE(server.machinery->radios[0]->is_transmitting());
    EXPECT_GT(server.machinery->radios[0]->composite_source->value.channels[0], 0.3);
    ada.ask<c_client_to_server_request_sync_item_slot>(2, c_item_data());
    session.run(10);
    EXPECT_TRUE(server.machinery->radios.empty());
}

TEST_F(survivors, a_player_who_leaves_in_the_middle_of_spraying_stops)
{
    constexpr int32_t large_slot = 1;
    const uint32_t id = id_of(ada);
    c_item_data extinguisher = make_full_item(c_item_data::inventory_equipment_fire_extinguisher);
    extinguisher.is_active = true;
    ada.ask<c_client_to_server_request_sync_item_slot>(large_slot, extinguisher);
    ada.ask<c_client_to_server_request_set_active_inventory_slot>(large_slot);
    const auto get_inventory = [&](simulated_machine& machine) -> const c_character_inventory&
    { return copy_on(machine, id).record->inventory; };
    ASSERT_TRUE(session.run_until(
        [&] {
            return get_inventory(session.server).get_active_item().is_active &&
                   get_inventory(bob).get_active_item().is_active;
        },
        60));

    session.server.settings.mode.despawn_on_leave = false;
    session.network.settings.add_authorized(11); // The bodies of other short visitors are stored.
    session.stop_client(ada);
    ASSERT_TRUE(session.run_until([&] { return !copy_on(bob, id).is_player(); }));
    EXPECT_FALSE(get_inventory(session.server).slots[large_slot].is_active);
    EXPECT_LT(get_inventory(session.server).slots[large_slot].oxygen, extinguisher.oxygen);
    EXPECT_FALSE(get_inventory(bob).slots[large_slot].is_active);

    simulated_machine& again = session.start_client(11);
    ASSERT_TRUE(session.run_until([&] { return scene_of(again).get_local_character() != nullptr; }));
    EXPECT_EQ(own(again).record->id, id);
    for (simulated_machine* const machine : {&session.server, &bob, &again})
        EXPECT_EQ(get_inventory(*machine).get_active_item().item, extinguisher.item) << "is still in hand";
}

TEST_F(survivors, a_joining_player_sees_who_follows_whom)
{
    const uint32_t last = add_survivor(origin + mm_vec3d{1, 1, 0}), first = add_survivor(origin + mm_vec3d{2, 1, 0});
    for (const uint32_t id : {last, first}) // a new follower walks directly behind the leader
        ada.ask<c_client_to_server_request_character_follow_character>(id_of(ada), id);
    ASSERT_TRUE(
        session.run_until([&] { return copy_on(bob, last).is_following() && copy_on(bob, first).is_following(); }, 60));

    simulated_machine& late = session.start_client(13);
    const auto follows = [&](uint32_t follower, uint32_t leader)
    {
        const c_scene_object_character* const character = scene_of(late).dynamics->find_character(follower);
        return character && character->is_following() && character->follow.leader->record->id == leader;
    };
    EXPECT_TRUE(session.run_until([&] { return follows(first, id_of(ada)) && follows(last, first); }, 1000));
}

TEST_F(survivors, players_who_leave_while_they_load_leave_nobody_behind)
{
    for (const bool despawns : {false, true})
    {
        session.server.settings.mode.despawn_on_leave = despawns;
        for (const uint64_t account : {13, 14, 15})
        {
            session.network.settings.add_authorized(account); // The server keeps the characters of authorized players.
            const uint16_t peer_id = session.join(account).get_id();
            const mm_network_peer* const visitor = session.network.find_joined_peer(peer_id);
            ASSERT_NE(visitor, nullptr);
            const uint32_t id = visitor->character->id;
            const auto has_copy = [&] { return scene_of(ada).dynamics->find_object(id) != nullptr; };
            ASSERT_TRUE(despawns || session.run_until(has_copy, 60));
            session.network.peers_to_remove.push_back(peer_id);
            session.run(10);
            const auto is_as_on_server = [&]
            {
                const c_pseudo_object* const character = server.dynamics->find_object(id);
                return despawns ? !character : character && has_copy() == (character->live != nullptr);
            };
            EXPECT_TRUE(session.run_until(is_as_on_server, 60)) << "despawns: " << despawns;
        }
    }
}

// Otherwise anybody could fill the world with the characters of new accounts, which cost nothing.
TEST_F(survivors, visitors_of_a_few_minutes_are_forgotten_once_there_are_a_thousand)
{
    session.server.settings.mode.despawn_on_leave = false;
    mm_mat4d far_away;
    mat4d_get_translation(far_away) = {9000, 5, 9000};
    for (uint64_t account = 1000; account < 1999; ++account)
        server.dynamics->spawn_character(far_away, e_char_type::npc, 0, 0, {}).char_steam_id = account;
    const auto stays_after_leaving = [&](uint64_t account, uint32_t ticks_played)
    {
        const uint16_t peer_id = session.join(account).get_id();
        c_pseudo_object& character = *session.network.find_joined_peer(peer_id)->character;
        const uint32_t id = character.id;
        character.time_alive = ticks_played;
        session.network.peers_to_remove.push_back(peer_id);
        session.run(70);
        return server.dynamics->find_object(id) != nullptr;
    };
    EXPECT_TRUE(stays_after_leaving(13, 20000)) << "the thousandth";
    EXPECT_FALSE(stays_after_leaving(14, 20000));
    EXPECT_TRUE(stays_after_leaving(15, 40000)) << "eleven minutes";
}

TEST_F(survivors, players_who_only_looked_in_leave_no_character)
{
    session.server.settings.mode.despawn_on_leave = false;
    const struct
    {
        const char* reason_to_keep;
        std::function<void(mm_network_peer&)> prepare;
    } cases[] = {
        {"", [](mm_network_peer&) {}},
        {"six minutes", [](mm_network_peer& visitor) { visitor.character->time_alive = 22500; }},
        {"an item", [](mm_network_peer& visitor)
         { visitor.character->set_inventory_item(2, make_full_item(c_item_data::inventory_equipment_flashlight)); }},
        {"rights", [&](mm_network_peer& visitor) { session.network.settings.add_authorized(visitor.steam_id); }},
        {"a vehicle",
         [&](mm_network_peer& visitor)
         {
             const uint32_t id = session.place_vehicle(make_rigid_transform(origin + mm_vec3d{0, 0, 90}, {}),
                                                       vehicle_design().fill({0, 0, 0}, {1, 1, 1}).to_xml());
             server.vehicles->find_record(id)->spawner_account = visitor.steam_id;
         }},
        {"death", [](mm_network_peer& visitor) { visitor.character->pseudo_health = 0; }},
        {"a broken connection", [](mm_network_peer& visitor) { visitor.round_trip_ms = 60000; }}};
    uint64_t account = 20;
    std::vector<uint32_t> kept;
    for (const auto& [reason_to_keep, prepare] : cases)
    {
        const uint16_t peer_id = session.join(++account).get_id();
        mm_network_peer& visitor = *session.network.find_joined_peer(peer_id);
        const uint32_t id = visitor.character->id;
        ASSERT_TRUE(session.run_until([&] { return scene_of(ada).dynamics->find_object(id); }, 60));
        prepare(visitor);
        session.network.peers_to_remove.push_back(peer_id);
        session.run(70);
        EXPECT_EQ(server.dynamics->find_object(id) != nullptr, *reason_to_keep != 0) << reason_to_keep;
        if (*reason_to_keep)
            kept.push_back(id);
    }

    test_addon addon(*server.scripts);
    connect_addon(session, addon);
    evaluate_on_server(session, addon, "server.setGameSetting('despawn_on_leave', true)");
    session.run(70);
    for (const uint32_t id : kept)
        EXPECT_FALSE(server.dynamics->find_object(id) || scene_of(ada).dynamics->find_object(id));
    EXPECT_TRUE(server.dynamics->find_object(id_of(ada)));
}

TEST_F(survivors, characters_of_banned_players_are_removed)
{
    session.server.settings.mode.despawn_on_leave = false;
    const auto is_anywhere = [&](uint32_t id)
    { return server.dynamics->find_object(id) || scene_of(ada).dynamics->find_object(id); };
    const auto ban = [&](uint64_t account)
    { session.network.ban_account(session.server.platform.file_system, {.steam_id = account}); };

    for (const uint64_t account : {12, 13})
        session.network.settings.add_authorized(account); // The server keeps the characters of authorized players.
    const uint32_t id = id_of(bob);
    session.stop_client(bob);
    ASSERT_TRUE(session.run_until([&] { return !copy_on(ada, id).is_player(); }));
    ada.ask<c_client_to_server_request_attach_character_to_character>(id_of(ada), id);
    ASSERT_TRUE(session.run_until([&] { return copy_on(session.server, id).is_held() && copy_on(ada, id).is_held(); }));
    ban(12);
    EXPECT_TRUE(session.run_until([&] { return !is_anywhere(id); }, 60)) << "has left, and is carried";
    session.run(10);
    for (simulated_machine* const machine : {&session.server, &ada})
        EXPECT_FALSE(copy_on(*machine, id_of(ada)).record->attach_state.carrying_object.is_attached);

    for (const bool is_banned : {false, true})
    {
        const uint16_t peer_id = session.join(13).get_id();
        const uint32_t visitor = session.network.find_joined_peer(peer_id)->character->id;
        ASSERT_TRUE(session.run_until([&] { return scene_of(ada).dynamics->find_object(visitor); }, 60));
        if (is_banned)
            ban(13);
        else
            session.network.kick_peer(peer_id);
        session.run(60);
        EXPECT_EQ(is_anywhere(visitor), !is_banned);
    }
}

TEST_F(survivors, a_returning_player_is_free_of_whoever_carries_them)
{
    const uint32_t id = id_of(bob);
    session.server.settings.mode.despawn_on_leave = false;
    copy_on(session.server, id).record->time_alive = 22500; // The server keeps characters older than five minutes.
    session.stop_client(bob);
    ASSERT_TRUE(session.run_until([&] { return !copy_on(ada, id).is_player(); }));
    ada.ask<c_client_to_server_request_attach_character_to_character>(id_of(ada), id);
    ASSERT_TRUE(session.run_until([&] { return copy_on(session.server, id).is_held(); }, 60));

    simulated_machine& again = session.start_client(12);
    ASSERT_TRUE(session.run_until([&] { return scene_of(again).get_local_character() != nullptr; }));
    session.run(10);
    for (simulated_machine* const machine : {&session.server, &ada, &again})
        EXPECT_FALSE(copy_on(*machine, id).is_held());
}

TEST_F(survivors, a_player_who_was_carried_when_the_server_stopped_is_free_when_they_return)
{
    constexpr uint64_t ada_account = 11, bob_account = 12;
    const uint32_t carrier = id_of(ada), id = id_of(bob);
    const mm_vec3d place = origin + mm_vec3d{20, 0.2, 0};
    const double wall = place.z + 0.75;
    const uint32_t vehicle = session.place_vehicle(
        make_rigid_transform(place, {}),
        vehicle_design().fill({-8, 0, -8}, {8, 0, 8}).fill({-8, 1, 3}, {8, 10, 3}).make_static().to_xml());
    ASSERT_TRUE(session.run_until_loaded(vehicle));
    copy_on(session.server, id).record->time_alive = 22500; // The server keeps characters older than five minutes.
    session.stop_client(bob);
    ASSERT_TRUE(session.run_until([&] { return !copy_on(ada, id).is_player(); }));
    teleport(ada, place + mm_vec3d{0, 1.3, 0});
    face(ada, place + mm_vec3d{0, 1.3, 100});
    ada.ask<c_client_to_server_request_attach_character_to_character>(carrier, id);
    hold(ada, {character_button_up});
    session.run(120);
    ASSERT_TRUE(copy_on(session.server, id).is_held());
    ASSERT_GT(copy_on(session.server, id).get_position().z, wall) << "in somebody's hands, people pass through walls";
    session.server.save();

    for (const std::vector<uint64_t>& accounts : {std::vector{bob_account}, {ada_account, bob_account}})
    {
        session.restart_server();
        for (const uint64_t account : accounts)
            join(session, account);
        session.run(60);
        std::vector<simulated_machine*> all = {&session.server};
        for (const auto& client : session.clients)
            all.push_back(client.get());
        for (simulated_machine* const machine : all)
        {
            EXPECT_FALSE(copy_on(*machine, id).is_held()) << machine->carrier.account;
            EXPECT_LT(copy_on(*machine, id).get_position().z, wall) << machine->carrier.account;
        }
    }
}

// A client that is still loading knows what others carry from their records alone.
TEST_F(survivors, what_a_player_puts_down_is_not_taken_up_later_by_a_client_that_is_still_loading)
{
    c_attachment_scene_object& link = copy_on(ada, id_of(bob)).record->attach_state.carrying_object;
    link = {/*scene_object_id*/ 1'000'000, true};
    session.run(20);
    EXPECT_TRUE(link.is_attached);
    bob.ask<c_client_to_server_request_pickup_movable_object>(id_of(bob), 0u, false, mm_vec3());
    session.run(20);
    EXPECT_FALSE(link.is_attached);
}

TEST_F(survivors, conditions_end_when_the_players_switch_damage_off)
{
    for (const bool is_damage_on : {true, false})
    {
        for (simulated_machine* const machine : machines)
            machine->settings.difficulty.player_damage = is_damage_on;
        if (is_damage_on)
            own(ada).record->pseudo_dryness = 0;
        session.run(60);
        EXPECT_EQ((own(ada).record->pseudo_debuffs & debuff_wet) != 0, is_damage_on);
    }
}

TEST_F(survivors, first_aid_and_beds_heal_but_nothing_hurts_while_damage_is_off)
{
    constexpr mm_vec3i bed = {0, 1, 0};
    for (simulated_machine* const machine : machines)
        machine->settings.difficulty.player_damage = machine->settings.difficulty.npc_damage = false;
    const mm_vec3d place = origin + mm_vec3d{20, 0.13, 0};
    const uint32_t ward =
        session.place_vehicle(make_rigid_transform(place, {}),
                              vehicle_design().add("seat_medical_bed", bed).fill({-4, 0, -4}, {4, 0, 4}).to_xml());
    ASSERT_TRUE(session.run_until_loaded(ward));
    const uint32_t treated = add_survivor(origin + mm_vec3d{2, 1, 0}),
                   resting = add_survivor(place + mm_vec3d{2, 1, 0});
    session.server.ask<c_client_to_server_request_attach_character_to_seat>(resting, c_component_address{ward, 0, bed});
    ASSERT_TRUE(session.run_until([&] { return copy_on(bob, resting).is_seated(); }, 120));

    const auto expect_health = [&](uint32_t id, float least, float most)
    {
        for (simulated_machine* const machine : machines)
        {
            EXPECT_GE(copy_on(*machine, id).record->pseudo_health, least);
            EXPECT_LE(copy_on(*machine, id).record->pseudo_health, most);
        }
    };
    for (const uint32_t id : {treated, resting, id_of(ada)})
        session.server.network->send_to_all<c_server_to_client_event_set_character_data>(id, 20.0f, true, false);
    session.run(20);
    for (const uint32_t id : {treated, id_of(ada)})
        bob.ask<c_client_to_server_request_recover_character>(id, 50.0f, false);
    for (uint32_t tick = 0; tick < 300; ++tick)
    {
        copy_on(session.server, treated).damage_rates[damage_rate_burning] =
            own(ada).damage_rates[damage_rate_burning] = -10;
        session.run(1);
    }
    expect_health(treated, 69, 70);
    expect_health(id_of(ada), 69, 70);
    expect_health(resting, 22, 100);
}

TEST_F(survivors, scripts_revive_players_as_soon_as_they_die)
{
    test_addon addon(*server.scripts, R"lua(
        function onPlayerDie(account, name, peer)
            local id = server.getPlayerCharacterID(peer)
            local data = server.getObjectData(id)
            hear("onPlayerDie", data.hp, data.incapacitated)
            if revives then server.reviveCharacter(id) else server.setCharacterData(id, 60, true, false) end
        end)lua");
    connect_addon(session, addon);
    const std::string id = std::to_string(id_of(ada));
    for (const bool revives : {true, false})
        for (const std::string& death : {"killCharacter(" + id + ")", "setCharacterData(" + id + ", 0, true, false)"})
        {
            SCOPED_TRACE(death + (revives ? ", revived" : ", healed"));
            addon.script.run_source(revives ? "revives = true" : "revives = false");
            evaluate_on_server(session, addon, "server." + death);
            session.run(60);
            EXPECT_THAT(addon.take_calls("onPlayerDie"), testing::ElementsAre("onPlayerDie 0.0 true"));
            for (simulated_machine* const machine : machines)
            {
                const c_scene_object_character& character = copy_on(*machine, id_of(ada));
                EXPECT_FALSE(character.is_ragdoll);
                EXPECT_NEAR(character.record->pseudo_health, revives ? 10 : 60, 1);
                EXPECT_FALSE(character.record->is_incapacitated());
            }
        }
}

TEST_F(survivors, scripts_learn_of_a_death_that_they_cause_even_without_damage)
{
    test_addon addon(*server.scripts);
    connect_addon(session, addon);
    for (simulated_machine* const player : {&ada, &bob})
    {
        for (simulated_machine* const machine : machines)
            machine->settings.difficulty.player_damage = player == &ada;
        addon.take_calls();
        evaluate_on_server(session, addon,
                           "server.setCharacterData(" + std::to_string(id_of(*player)) + ", 0, true, false)");
        session.run(60);
        EXPECT_EQ(addon.take_calls("onPlayerDie").size(), 1u);
        EXPECT_TRUE(own(*player).is_ragdoll);
    }
}
