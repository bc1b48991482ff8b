#include <gmock/gmock.h>

#include "physics/physics_scene_object.h"
#include "scene/events/logic_to_game_events.h"
#include "scene/streaming/vehicle_streaming.h"
#include "server/characters/shared_world.h"
#include "support/sample_file.h"
#include "support/vehicle_rig.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "vehicle/body/scene_vehicle_body.h"

using walking = shared_world;

TEST_F(walking, runs_sprints_and_stops_where_all_see_it)
{
    EXPECT_TRUE(own(ada).is_grounded);
    EXPECT_NEAR(own(ada).get_position().y, origin.y + 0.8, 0.05);
    hold(ada, {character_button_up});
    session.run(60);
    EXPECT_NEAR(own(ada).velocity.z, 3, 0.1);
    hold(ada, {character_button_up, character_button_sprint});
    session.run(60);
    EXPECT_NEAR(own(ada).velocity.z, 6, 0.1);
    hold(ada, {});
    session.run(90);
    EXPECT_LT(vec3_length(own(ada).velocity), 0.01);
    for (simulated_machine* const machine : machines)
        EXPECT_LT(vec3d_distance(copy_on(*machine, id_of(ada)).get_position(), own(ada).get_position()), 0.05);
}

TEST_F(walking, jumps_unharmed_and_crouches)
{
    hold(ada, {character_button_jump});
    session.run(5);
    hold(ada, {});
    session.run(25);
    EXPECT_NEAR(own(ada).get_position().y, origin.y + 0.8 + 1.25, 0.15);
    session.run(60);
    EXPECT_EQ(own(ada).record->pseudo_health, 100);

    hold(ada, {character_button_crouch});
    session.run(60);
    for (simulated_machine* const machine : machines)
        EXPECT_NEAR(copy_on(*machine, id_of(ada)).get_head_position().y, origin.y + 1.11, 0.1);
}

TEST_F(walking, players_who_stop_inside_another_step_out_and_push_nobody)
{
    constexpr double apart = 0.35, swimming_height = -100;
    const std::pair<mm_vec3d, double> cases[] = {{{0, 1, 0}, 2},
                                                 {{-59.6, 1, 0}, -0.36 /* the shortest way out leads over the edge */},
                                                 {{-80, swimming_height, 0}, 0.36}};
    for (const auto& [place, side] : cases)
    {
        SCOPED_TRACE(place.x);
        const bool is_at_sea = place.y == swimming_height;
        teleport(ada, origin + place);
        teleport(bob, origin + place + mm_vec3d{side, 0, 0});
        session.run(180);
        const mm_vec3d start = own(ada).get_position();
        const auto get_distance = [&]
        {
            const mm_vec3d offset = own(bob).get_position() - own(ada).get_position();
            return std::hypot(offset.x, offset.z);
        };
        hold(bob, {character_button_up});
        EXPECT_TRUE(session.run_until(
            [&]
            {
                face(bob, own(ada).get_position());
                return get_distance() < 0.15;
            },
            300));
        hold(bob, {});
        session.run(150);
        EXPECT_GT(get_distance(), apart);
        EXPECT_EQ(own(bob).is_grounded, !is_at_sea);
        if (!is_at_sea)
        {
            EXPECT_LT(vec3d_distance(own(ada).get_position(), start), 0.1);
        }
    }

    // Whoever stands still stays, for example after both have arrived at the same place.
    teleport(ada, origin + mm_vec3d{5, 1, 5});
    teleport(bob, origin + mm_vec3d{5, 1, 5});
    session.run(120);
    const mm_vec3d start = own(ada).get_position();
    EXPECT_LT(vec3d_distance(own(bob).get_position(), start), apart);
    hold(bob, {character_button_up});
    session.run(60);
    EXPECT_GT(vec3d_distance(own(bob).get_position(), start), 2);
    EXPECT_LT(vec3d_distance(own(ada).get_position(), start), 0.1);
}

namespace
{
// A closed cabin, 1.25 m high, with a seat.
struct low_cabin : shared_world
{
    static constexpr mm_vec3i seat = {0, 1, 3};

    low_cabin()
    {
        const mm_vec3d place = origin + mm_vec3d{10, 0.4, 0};
        id = session.place_vehicle(
            make_rigid_transform(place, {}),
            vehicle_design().add("seat", seat).shell({-6, 0, -8}, {6, 6, 8}).make_static().to_xml());
        EXPECT_TRUE(session.run_until_loaded(id));
        inside = place + mm_vec3d{0, 0.13 + 0.8, -1};
    }

    // Expects that the character keeps still inside, crouching on every machine.
    void expect_crouching(uint32_t character, const char* reason)
    {
        session.run(60);
        const mm_vec3d start = copy_on(session.server, character).get_position();
        session.run(60);
        for (simulated_machine* const machine : machines)
        {
            const c_scene_object_character& copy = copy_on(*machine, character);
            EXPECT_TRUE(copy.is_crouching) << reason;
            EXPECT_NEAR(copy.get_position().y, inside.y, 0.06) << reason;
            EXPECT_LT(vec3d_distance(copy.get_position(), start), 0.05) << reason;
            EXPECT_LT(std::abs(copy.get_position().x - inside.x), 1.2) << reason;
            EXPECT_LT(std::abs(copy.get_position().z - inside.z - 1), 1.75) << reason; // a wall gives a little
        }
    }

    uint32_t id = 0;
    mm_vec3d inside; // of a character behind the seat
};
} // namespace

TEST_F(low_cabin, nobody_stands_with_the_head_in_the_roof)
{
    const uint32_t player = id_of(ada);
    teleport(ada, inside);
    expect_crouching(player, "a teleport");

    ada.ask<c_client_to_server_request_attach_character_to_seat>(player, c_component_address{id, 0, seat});
    ASSERT_TRUE(session.run_until([&] { return own(ada).is_seated(); }, 60));
    session.run(30);
    ada.ask<c_client_to_server_request_detach_character_from_seat>(player);
    ASSERT_TRUE(session.run_until([&] { return !own(ada).is_seated(); }, 60));
    EXPECT_TRUE(own(ada).is_crouching);
    expect_crouching(player, "a seat");

    hold(ada, {character_button_crouch});
    session.run(20);
    hold(ada, {});
    expect_crouching(player, "the key");

    const uint32_t survivor = add_survivor(inside);
    expect_crouching(survivor, "an appearance");
    ada.ask<c_client_to_server_request_attach_character_to_character>(player, survivor);
    ASSERT_TRUE(session.run_until([&] { return own(ada).carried_object != nullptr; }, 60));
    expect_crouching(player, "a load");
    ada.ask<c_client_to_server_request_pickup_movable_object>(player, survivor, false, mm_vec3());
    ASSERT_TRUE(session.run_until([&] { return own(ada).carried_object == nullptr; }, 60));
    expect_crouching(survivor, "being put down");

    own(ada).direct_damage = 1000;
    ASSERT_TRUE(session.run_until([&] { return copy_on(bob, player).is_ragdoll; }, 60));
    session.run(60);
    bob.ask<c_client_to_server_request_recover_character>(player, 0.0f, true);
    ASSERT_TRUE(session.run_until([&] { return !own(ada).is_ragdoll; }, 60));
    expect_crouching(player, "a revival");

    session.server.settings.mode.despawn_on_leave = false;
    session.network.settings.add_authorized(11); // The bodies of other short visitors are stored.
    session.stop_client(ada);
    ASSERT_TRUE(session.run_until([&] { return !copy_on(session.server, player).is_player(); }));
    session.run(60);
    EXPECT_TRUE(copy_on(session.server, player).is_crouching) << "a departure";

    bob.ask<c_client_to_server_request_attach_character_to_seat>(id_of(bob), c_component_address{id, 0, seat});
    ASSERT_TRUE(session.run_until([&] { return own(bob).is_seated(); }, 60));
    despawn_vehicle(server, *server.vehicles->find_record(id), 0);
    ASSERT_TRUE(session.run_until([&] { return !own(bob).is_seated(); }, 60));
    session.run(60);
    for (const uint32_t character : {player, survivor, id_of(bob)})
        for (simulated_machine* const machine : {&session.server, &bob})
        {
            EXPECT_FALSE(copy_on(*machine, character).is_crouching);
            EXPECT_NEAR(copy_on(*machine, character).get_position().y, origin.y + 0.8, 0.06);
        }
}

TEST_F(walking, jumping_again_on_landing_adds_no_harm_to_a_fall)
{
    teleport(ada, origin + mm_vec3d{-4, 0.8 + 5, 0});
    hold(ada, {character_button_jump});
    session.run(150);
    EXPECT_EQ(own(ada).record->pseudo_health, 100);
}

// Whoever came down before a low step was thrown up to 10 m high.
TEST_F(walking, jumps_as_fast_over_steps_and_on_a_rocking_boat_as_elsewhere)
{
    constexpr float jump_speed = 5;
    const auto watch = [&](int ticks)
    {
        float fastest = 0;
        hold(ada, {character_button_up, character_button_jump});
        for (int tick = 0; tick < ticks; ++tick)
        {
            session.run(1);
            fastest = std::max(fastest, own(ada).velocity.y - own(ada).ground_velocity.y);
        }
        hold(ada, {});
        return fastest;
    };

    for (int i = 0; i < 30; ++i)
        for (simulated_machine* const machine : machines)
            scene_of(*machine).physics->create_box(origin + mm_vec3d{0, 0.15, -45 + i * 3.1}, {2, 0.2f, 0.5f}, 0, 0, 0,
                                                   false, false);
    teleport(ada, origin + mm_vec3d{0, 1, -48});
    face(ada, origin + mm_vec3d{0, 0, 60});
    EXPECT_NEAR(watch(1800), jump_speed, 0.2);

    const uint32_t id = session.place_vehicle(make_rigid_transform({origin.x, 0, origin.z + 300}, {}),
                                              read_example_vehicle("speedboat"));
    ASSERT_TRUE(session.run_until_loaded(id));
    session.run(240);
    const mm_mat4d& hull = server.local_vehicles->find_vehicle(id)->bodies[0]->physics_object->transform;
    for (int i = 0; i < 12; ++i)
    {
        teleport(ada, hull * mm_vec3d{0, 4.5, 2.8});
        face(ada, hull * mm_vec3d{0, 3, -3});
        session.run(20);
        EXPECT_NEAR(watch(100), jump_speed, 0.8) << "jump " << i; // the boat rocks meanwhile
    }
}

// The bumper pushes a player for a moment before the whole car does.
TEST_F(walking, a_fast_car_injures_whom_it_hits)
{
    constexpr float speed = 30, acceleration_per_tick = 1; // m/s
    const uint32_t id =
        session.place_vehicle(make_rigid_transform(origin + mm_vec3d{0, 1, -40}, {}), read_example_vehicle("car"));
    ASSERT_TRUE(session.run_until_loaded(id));
    session.run(120);
    const c_scene_vehicle& car = *server.local_vehicles->find_vehicle(id);
    session.after_server_step = [&]
    {
        for (const auto& body : car.bodies)
        {
            mm_physics_scene_object* const part = body->physics_object;
            mm_vec3 velocity = part->linear_velocity;
            velocity.z = min(velocity.z + acceleration_per_tick, speed);
            server.physics->set_linear_velocity(part, velocity);
        }
    };
    ASSERT_TRUE(session.run_until([&] { return own(ada).velocity.z > speed / 2; }, 300));
    session.run(10);
    EXPECT_LT(own(ada).record->pseudo_health, 95);
    EXPECT_GT(own(ada).record->pseudo_health, 50);
}

// The hull of a fast car, for example, jumps over whoever is in its way, and its parts hold them from all sides.
TEST_F(walking, players_inside_solid_parts_of_a_vehicle_get_out)
{
    const mm_vec3d place = origin + mm_vec3d{20, 0, 0};
    const struct
    {
        const char* reason;
        mm_vec3d player; // from the vehicle
        std::string design;
        double height; // of the vehicle above the floor
    } rows[] = {
        {"run over", {0, 0.8, -0.5}, read_example_vehicle("car"), 1},
        {"below a vehicle that spawns", {0.3, 0.8, 0.3}, vehicle_design().fill({-6, 0, -6}, {6, 12, 6}).to_xml(), 0.13},
        {"between a closed cabin and its wall",
         {0, 0.8, -1.75},
         vehicle_design().shell({-6, 0, -8}, {6, 9, 8}).fill({-5, 1, -7}, {5, 8, -6}).to_xml(),
         0.13}};
    for (const auto& row : rows)
    {
        SCOPED_TRACE(row.reason);
        const uint32_t id =
            session.place_vehicle(make_rigid_transform(place + mm_vec3d{0, row.height, 0}, {}), row.design);
        ASSERT_TRUE(session.run_until_loaded(id));
        session.run(180);
        own(ada).set_position(*scene_of(ada).physics, place + row.player);
        own(ada).set_velocity(*scene_of(ada).physics, {});
        session.run(240);
        const mm_vec3d start = own(ada).get_position();
        EXPECT_NEAR(start.y, origin.y + 0.8, 0.1); // on the floor, not in the cabin or on the roof
        double farthest = 0;
        for (const e_character_button key : {character_button_up, character_button_left, character_button_down})
        {
            hold(ada, {key});
            session.run(60);
            farthest = std::max(farthest, vec3d_distance(own(ada).get_position(), start));
        }
        hold(ada, {});
        session.run(60);
        EXPECT_GT(farthest, 1.5);
        for (simulated_machine* const machine : machines)
            EXPECT_LT(vec3d_distance(copy_on(*machine, id_of(ada)).get_position(), own(ada).get_position()), 0.5);
        despawn_vehicle(server, *server.vehicles->find_record(id), 0);
        teleport(ada, origin + mm_vec3d{0, 1, 0});
        session.run(60);
    }
}

TEST_F(walking, divers_inside_the_bottom_of_a_boat_get_out_and_not_into_its_hold)
{
    const mm_vec3d place = {origin.x, 0, origin.z + 300};
    teleport(ada, place + mm_vec3d{0, -1, 0});
    const uint32_t id =
        session.place_vehicle(make_rigid_transform(place, {}),
                              vehicle_design().shell({-6, -4, -8}, {6, 8, 8}).fill({-5, -3, -7}, {5, 0, 7}).to_xml());
    ASSERT_TRUE(session.run_until_loaded(id));
    session.run(300);
    const c_scene_vehicle_body& boat = *scene_of(ada).local_vehicles->find_vehicle(id)->bodies[0];
    const auto get_place = [&]
    {
        return mat4d_inverse_transform_point(boat.physics_object->transform, own(ada).get_position()) +
               vec3d_init_from_vec3(boat.centre_of_mass);
    };
    const auto enclosure = own(ada).enclosure;
    own(ada).set_position(*scene_of(ada).physics,
                          boat.physics_object->transform *
                              (mm_vec3d{0.5, -0.4, 0} - vec3d_init_from_vec3(boat.centre_of_mass)));
    own(ada).enclosure = enclosure; // as if the boat had been pushed over them
    session.run(600);
    EXPECT_TRUE(std::abs(get_place().x) > 1.6 || std::abs(get_place().z) > 2.1 || get_place().y < -1.1)
        << get_place().x << " " << get_place().y << " " << get_place().z;
    EXPECT_EQ(own(ada).compartment.vehicle_id, 0);
}

// A player, a survivor and an incapacitated survivor are in its way side by side.
TEST_F(walking, people_in_the_water_slip_past_a_moving_hull)
{
    constexpr float speed = 5;
    const mm_vec3d sea = {origin.x, 0, origin.z + 300};
    const std::string boat = read_example_vehicle("fishing_boat");
    const std::string barge = vehicle_design().shell({-10, -1, -20}, {10, 3, 20}).to_xml();
    const struct
    {
        const char* reason;
        const std::string& design;
        mm_vec3d player;  // from the vehicle
        double depth = 0; // of the vehicle
    } rows[] = {{"ahead of a pointed bow", boat, {0.1, -0.3, 8}},
                {"below a keel", boat, {0, -2.2, 1}},
                {"ahead of a wide bow", barge, {0.3, -0.3, 7}},
                {"below a flat bottom", barge, {0.3, -1.5, 3}},
                {"ahead of a submerged hull", barge, {0.3, 0, 7}, 4}};

    teleport(ada, sea + mm_vec3d{30, 0, 0});
    const uint32_t survivor = add_survivor(sea + mm_vec3d{32, 0, 0}), body = add_survivor(sea + mm_vec3d{34, 0, 0});
    copy_on(session.server, body).direct_damage = 1000;
    for (const auto& row : rows)
    {
        SCOPED_TRACE(row.reason);
        teleport(ada, sea + mm_vec3d{30, 0, 0});
        const uint32_t id =
            session.place_vehicle(make_rigid_transform(sea - mm_vec3d{0, row.depth, 0}, {}), row.design);
        ASSERT_TRUE(session.run_until_loaded(id));
        const auto get_hull = [&](simulated_machine& machine) -> const mm_mat4d&
        { return scene_of(machine).local_vehicles->find_vehicle(id)->transform; };
        session.after_server_step = [&]
        {
            mm_physics_scene_object* const hull = server.local_vehicles->find_vehicle(id)->bodies[0]->physics_object;
            const double rise = -row.depth - hull->transform.columns[3].xyz.y;
            server.physics->set_linear_velocity(hull, {0, static_cast<float>(rise), speed});
            server.physics->set_angular_velocity(hull, {});
        };
        session.run(60);
        const auto put = [&](simulated_machine& machine, uint32_t person, double aside)
        {
            const mm_vec3d place = get_hull(machine) * (row.player + mm_vec3d{aside, 0, 0});
            copy_on(machine, person).place(*scene_of(machine).physics, make_rigid_transform(place, {}));
            copy_on(machine, person).set_velocity(*scene_of(machine).physics, {});
        };
        put(ada, id_of(ada), 0);
        put(session.server, survivor, 0.8);
        put(session.server, body, -0.8);
        session.run(600);
        EXPECT_TRUE(copy_on(session.server, body).is_ragdoll);
        for (simulated_machine* const machine : machines)
            for (const uint32_t person : {id_of(ada), survivor, body})
                EXPECT_LT((copy_on(*machine, person).get_position() - get_hull(*machine).columns[3].xyz).z, -10)
                    << person;
        EXPECT_LT(own(ada).swim_depth, 1);
        session.after_server_step = {};
        despawn_vehicle(server, *server.vehicles->find_record(id), 0);
    }
}

TEST_F(walking, a_long_fall_incapacitates_and_a_defibrillator_revives)
{
    teleport(ada, origin + mm_vec3d{-4, 60, 0});
    const uint32_t id = id_of(ada);
    ASSERT_TRUE(session.run_until([&] { return copy_on(bob, id).is_ragdoll; }, 400));
    session.run(120);
    EXPECT_TRUE(own(ada).is_ragdoll && own(ada).is_death_screen);
    for (simulated_machine* const machine : machines)
        EXPECT_LT(copy_on(*machine, id).record->pseudo_incapacitated_ticks, 301);

    bob.ask<c_client_to_server_request_recover_character>(id, 0.0f, true);
    session.run(120);
    EXPECT_FALSE(own(ada).is_death_screen);
    for (simulated_machine* const machine : machines)
    {
        const c_scene_object_character& revived = copy_on(*machine, id);
        EXPECT_FALSE(revived.is_ragdoll);
        EXPECT_GT(revived.record->pseudo_health, 0);
        EXPECT_NEAR(revived.get_position().y, origin.y + 0.8, 0.1);
    }
}

TEST_F(walking, friends_have_time_to_carry_an_incapacitated_player_but_not_forever)
{
    std::vector<std::string> notes[2];
    for (size_t i = 0; i < 2; ++i)
        (i == 0 ? ada : bob).application.on_logic_to_game_event = [&, i](const c_event_logic_to_game& event)
        {
            if (const auto* const note = event.get_if<c_event_logic_to_game_notification>())
                notes[i].push_back(note->text.c_str());
        };
    const uint32_t id = id_of(ada);
    ada.ask<c_client_to_server_request_sync_item_slot>(2,
                                                       c_item_data{.item = c_item_data::inventory_equipment_compass});
    session.run(10);
    own(ada).direct_damage = 1000;
    ASSERT_TRUE(session.run_until([&] { return copy_on(bob, id).is_ragdoll; }, 60));
    bob.ask<c_client_to_server_request_attach_character_to_character>(id_of(bob), id);
    ASSERT_TRUE(session.run_until([&] { return own(ada).carrier != nullptr; }, 60));
    const int32_t start = own(ada).record->pseudo_incapacitated_ticks;
    session.run(1000);
    for (simulated_machine* const machine : machines)
        EXPECT_NEAR(copy_on(*machine, id).record->pseudo_incapacitated_ticks, start - 100, 10);
    EXPECT_TRUE(own(ada).carrier);
    EXPECT_TRUE(notes[0].empty() && notes[1].empty());
    ASSERT_TRUE(session.run_until([&] { return own(ada).record->pseudo_health > 0; }, 2000));
    session.run(30);
    using testing::ElementsAre, testing::HasSubstr;
    EXPECT_THAT(notes[0], ElementsAre(HasSubstr("Your equipment lies beside ")));
    EXPECT_THAT(notes[1], ElementsAre(HasSubstr("Their equipment lies beside you.")));
    for (simulated_machine* const client : {&ada, &bob})
        client->application.on_logic_to_game_event = nullptr;
}

// Players searched the sea floor for equipment that they never had.
TEST_F(walking, who_is_not_revived_reads_what_they_have_lost)
{
    constexpr const char* equipment = "Your equipment lies where you fell";
    constexpr const char* outfit = "The outfit that you wore is lost.";
    const struct
    {
        bool has_compass, has_outfit;
    } rows[] = {{false, false}, {true, false}, {false, true}, {true, true}};
    std::vector<std::string> notes;
    ada.application.on_logic_to_game_event = [&](const c_event_logic_to_game& event)
    {
        if (const auto* const note = event.get_if<c_event_logic_to_game_notification>())
            notes.push_back(note->text.c_str());
    };
    const auto carry = [&](int32_t slot, c_item_data::e_item item)
    { ada.ask<c_client_to_server_request_sync_item_slot>(slot, c_item_data{.item = item}); };
    for (const auto& row : rows)
    {
        if (row.has_compass)
            carry(2, c_item_data::inventory_equipment_compass);
        if (row.has_outfit)
            carry(c_character_inventory::outfit_slot, c_item_data::inventory_outfit_scuba);
        session.run(10);
        notes.clear();
        own(ada).direct_damage = 1000;
        ASSERT_TRUE(session.run_until([&] { return copy_on(session.server, id_of(ada)).is_ragdoll; }, 60));
        ada.ask<c_client_to_server_request_respawn_player>();
        ASSERT_TRUE(session.run_until([&] { return !notes.empty() && own(ada).record->pseudo_health > 0; }, 600));
        EXPECT_THAT(notes[0], testing::HasSubstr("while another player is within 5 m"));
        EXPECT_EQ(notes[0].find(equipment) != notes[0].npos, row.has_compass) << notes[0];
        EXPECT_EQ(notes[0].find(outfit) != notes[0].npos, row.has_outfit) << notes[0];
        EXPECT_EQ(notes[0].ends_with("You have lost nothing."), !row.has_compass && !row.has_outfit) << notes[0];
        ASSERT_TRUE(session.run_until([&] { return is_playing(ada); }, 600));
    }
    ada.application.on_logic_to_game_event = nullptr;
}

TEST_F(walking, a_conscious_player_nearby_gives_an_incapacitated_one_more_time)
{
    const uint32_t id = id_of(ada);
    const int32_t& ticks = own(ada).record->pseudo_incapacitated_ticks;
    teleport(bob, own(ada).get_position() + mm_vec3d{3, 0, 0});
    own(ada).direct_damage = 1000;
    ASSERT_TRUE(session.run_until([&] { return copy_on(bob, id).is_ragdoll; }, 60));
    const auto expect_loss = [&](int32_t lost, uint32_t duration)
    {
        const int32_t start = ticks;
        session.run(duration);
        EXPECT_NEAR(ticks, start - lost, 2);
        for (simulated_machine* const machine : machines)
            EXPECT_NEAR(copy_on(*machine, id).record->pseudo_incapacitated_ticks, ticks, 20);
    };
    expect_loss(60, 600);
    teleport(bob, own(ada).get_position() + mm_vec3d{8, 0, 0});
    session.run(30);
    expect_loss(60, 60);
    teleport(bob, own(ada).get_position() + mm_vec3d{3, 0, 0});
    session.run(30);
    own(bob).direct_damage = 1000;
    ASSERT_TRUE(session.run_until([&] { return copy_on(ada, id_of(bob)).is_ragdoll; }, 60));
    expect_loss(30, 30);
}

TEST_F(walking, who_dies_in_a_bed_does_not_sleep)
{
    const c_game_state_simulation& simulation = *ada.application.simulation;
    own(ada).in_bed = own(ada).is_lying_in_seat = true;
    session.run(5);
    EXPECT_TRUE(simulation.in_bed);
    own(ada).record->pseudo_health = 0;
    session.run(30);
    EXPECT_TRUE(own(ada).is_death_screen);
    EXPECT_FALSE(simulation.in_bed);
}

TEST_F(walking, a_returning_player_gets_their_character_back)
{
    const uint32_t id = id_of(bob);
    const mm_vec3d position = own(bob).get_position();
    bob.ask<c_client_to_server_request_sync_item_slot>(2,
                                                       c_item_data{.item = c_item_data::inventory_equipment_compass});
    session.run(10);
    session.server.settings.mode.despawn_on_leave = false;
    simulated_machine* client = &bob;
    for (const bool has_rights : {false, true})
    {
        if (has_rights)
            session.network.settings.add_authorized(12);
        session.stop_client(*client);
        session.run(130);
        EXPECT_EQ(scene_of(ada).dynamics->find_character(id) != nullptr, has_rights) << "visitors leave no body";
        EXPECT_EQ(server.dynamics->find_character(id) != nullptr, has_rights);

        client = &session.start_client(12);
        ASSERT_TRUE(session.run_until([&] { return scene_of(*client).get_local_character() != nullptr; }));
        EXPECT_EQ(id_of(*client), id);
        EXPECT_LT(vec3d_distance(own(*client).get_position(), position), 0.2);
        EXPECT_EQ(own(*client).record->inventory.slots[2].item, c_item_data::inventory_equipment_compass);
        EXPECT_TRUE(copy_on(session.server, id).is_driven);
        session.run(60);
    }
}
