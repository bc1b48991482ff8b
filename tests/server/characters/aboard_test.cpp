#include <set>

#include "environment/ocean/scene_ocean.h"
#include "game/characters/local_player.h"
#include "network/events/character_control_events.h"
#include "network/events/character_events.h"
#include "physics/physics_scene_object.h"
#include "scene/events/logic_to_game_events.h"
#include "scene/streaming/vehicle_streaming.h"
#include "serialisation/characters/item_definition.h"
#include "server/characters/shared_world.h"
#include "support/sample_file.h"
#include "support/test_addon.h"
#include "support/vehicle_rig.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/components/crew/button.h"
#include "vehicle/components/crew/seat.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/ropes/ropes.h"

namespace
{
// A 5 by 10 m pontoon with a seat and a rope hook on deck and a ladder at the stern.
struct aboard : shared_world
{
    static constexpr mm_vec3d mooring = {origin.x, 0, origin.z + 300};
    static constexpr mm_vec3i seat_voxel = {0, 4, 8}, ladder_voxel = {0, 0, -21}, hook_voxel = {8, 4, -6};

    aboard()
    {
        vehicle_design design;
        design.add("seat", seat_voxel).add("rope_hook", hook_voxel);
        for (int y = -4; y <= 8; ++y)
            design.add("ladder", {0, y, -21}).turn("1,0,0,0,0,-1,0,1,0");
        design.shell({-10, -1, -20}, {10, 3, 20});
        id = session.place_vehicle(make_rigid_transform(mooring, {}), design.to_xml());
        EXPECT_TRUE(session.run_until_loaded(id));
        session.run(180);
    }

    c_scene_vehicle& boat_on(simulated_machine& machine) const
    {
        return *scene_of(machine).local_vehicles->find_vehicle(id);
    }
    mm_vec3d position_of(simulated_machine& machine, const mm_vec3i& voxel) const
    {
        return get_component(boat_on(machine), voxel).get_world_position();
    }
    mm_vec3d place_on_deck(simulated_machine& machine, uint32_t character) const
    {
        return mat4d_inverse_transform_point(boat_on(machine).bodies[0]->physics_object->transform,
                                             copy_on(machine, character).get_position());
    }

    void board(simulated_machine& client) { teleport(client, position_of(client, {5, 3, 0}) + mm_vec3d{0, 1.2, 0}); }

    // Ada steers from the seat while Bob stands on deck. The seat's forward axis pushes the boat.
    void sail(double distance)
    {
        board(ada);
        board(bob);
        ada.ask<c_client_to_server_request_attach_character_to_seat>(id_of(ada),
                                                                     c_component_address{id, 0, seat_voxel});
        session.run(120);
        const auto& seat = get_component<c_scene_vehicle_component_seat>(boat_on(session.server), seat_voxel);
        ASSERT_EQ(seat.character, &copy_on(session.server, id_of(ada)));

        mm_physics_scene_object* const hull = boat_on(session.server).bodies[0]->physics_object;
        const mm_vec3d start = place_on_deck(session.server, id_of(bob));
        double worst = 0;
        hold(ada, {character_button_up});
        ASSERT_TRUE(session.run_until(
            [&]
            {
                const float push = clamped(seat.axis_outputs[1].value * 10 - hull->linear_velocity.z, 0.0f, 5.0f);
                server.physics->set_impulse(hull, {0, 0, push * hull->mass}, {}, true);
                worst = std::max(
                    {worst, vec3d_distance(place_on_deck(ada, id_of(bob)), place_on_deck(session.server, id_of(bob))),
                     vec3d_distance(place_on_deck(bob, id_of(ada)), place_on_deck(session.server, id_of(ada)))});
                return hull->transform.columns[3].xyz.z > mooring.z + distance;
            },
            static_cast<uint32_t>(distance * 30)));
        const double drift = vec3d_distance(place_on_deck(session.server, id_of(bob)), start);
        RecordProperty("worst_error", std::to_string(worst));
        RecordProperty("drift", std::to_string(drift));
        EXPECT_LT(worst, 0.5);
        EXPECT_EQ(own(bob).ground.vehicle_id, id);
        EXPECT_TRUE(own(ada).is_seated());
        EXPECT_EQ(own(bob).record->pseudo_health, 100);
    }

    // Leaves Ada swimming forward.
    void swim_to_ladder()
    {
        hold(ada, {character_button_up});
        ASSERT_TRUE(session.run_until(
            [&]
            {
                face(ada, position_of(ada, ladder_voxel));
                return vec3d_distance(own(ada).get_position(), position_of(ada, ladder_voxel)) < 1.2;
            },
            900));
    }

    uint32_t id = 0;
};
using aboard_slow = aboard;
} // namespace

// A boat on a beach lies with its bow up.
TEST_F(shared_world, people_step_over_the_bulwark_of_a_tilted_deck)
{
    for (const int bow_height : {1, 6, 9}) // in voxels; 3, 17 and 24 degrees
    {
        vehicle_design design;
        design.fill({-4, 0, 0}, {4, 0, 20}).fill({-4, 1, 20}, {4, 1, 20}).fill({-4, -bow_height, 20}, {4, -1, 20});
        const mm_vec3d place = origin + mm_vec3d{-20 + 5.0 * bow_height, 0.2 + 0.25 * bow_height, 0};
        const uint32_t id = session.place_vehicle(make_rigid_transform(place, {}), design.to_xml());
        ASSERT_TRUE(session.run_until_loaded(id));
        session.run(120);
        teleport(ada, place + mm_vec3d{0, 1.5, 2});
        session.run(60);
        ASSERT_EQ(own(ada).ground.vehicle_id, id);
        face(ada, own(ada).get_position() + mm_vec3d{0, 0, 100});
        hold(ada, {character_button_up, character_button_walk}); // as slowly as somebody who carries another
        EXPECT_TRUE(session.run_until([&] { return own(ada).get_position().z > place.z + 6; }, 300))
            << "bow height " << bow_height << ", stopped after " << own(ada).get_position().z - place.z << " m";
        hold(ada, {});
    }
}

TEST_F(aboard, swims_to_the_ladder_and_climbs_on_deck)
{
    teleport(ada, position_of(ada, ladder_voxel) + mm_vec3d{0, 0, -8});
    session.run(120);
    EXPECT_TRUE(own(ada).is_swimming());
    swim_to_ladder();
    ada.ask<c_client_to_server_request_attach_to_ladder>(id_of(ada), c_component_address{id, 0, ladder_voxel}, -1);
    ASSERT_TRUE(session.run_until([&] { return copy_on(bob, id_of(ada)).is_on_ladder(); }, 30));
    ASSERT_TRUE(session.run_until([&] { return !own(ada).is_on_ladder(); }, 300));
    ASSERT_TRUE(session.run_until([&] { return own(ada).ground.vehicle_id == id; }, 120));
    hold(ada, {});
    session.run(90);
    EXPECT_EQ(own(ada).ground.vehicle_id, id);
    EXPECT_EQ(own(ada).submersion, 0);
    EXPECT_LT(vec3d_distance(place_on_deck(bob, id_of(ada)), place_on_deck(ada, id_of(ada))), 0.3);
}

// Climbers hold the key until they see that they are up.
TEST_F(aboard, climbers_land_on_deck_wherever_they_look)
{
    const mm_vec3d ladder = position_of(ada, ladder_voxel);
    for (int angle = 0; angle < 360; angle += 15)
    {
        const mm_vec3d view = mm_vec3d{std::sin(angle * pi / 180), 0, std::cos(angle * pi / 180)} * 100;
        teleport(ada, ladder + mm_vec3d{0, 0, -1});
        ada.ask<c_client_to_server_request_attach_to_ladder>(id_of(ada), c_component_address{id, 0, ladder_voxel}, -1);
        ASSERT_TRUE(session.run_until([&] { return own(ada).is_on_ladder(); }, 60));
        face(ada, own(ada).get_position() + view);
        hold(ada, {character_button_up});
        ASSERT_TRUE(session.run_until([&] { return !own(ada).is_on_ladder(); }, 300));
        session.run(30);
        hold(ada, {});
        session.run(60);
        EXPECT_EQ(own(ada).ground.vehicle_id, id) << "looking to " << angle;
        EXPECT_EQ(own(ada).submersion, 0);
    }
    hold(ada, {character_button_up}); // walks again
    const mm_vec3d start = own(ada).get_position();
    EXPECT_TRUE(session.run_until([&] { return vec3d_distance(own(ada).get_position(), start) > 0.3; }, 60));
    hold(ada, {});
}

TEST_F(shared_world, players_who_act_on_arrival_are_obeyed)
{
    const mm_vec3d places[] = {origin + mm_vec3d{20, 1, 0}, origin + mm_vec3d{20, 1, 600}};
    c_component_address buttons[2];
    teleport(bob, places[1] + mm_vec3d{-1, 1.5, 0}); // keeps the second one loaded
    for (int i = 0; i < 2; ++i)
    {
        const std::string design =
            vehicle_design().add("button_push", {0, 1, 0}).fill({-8, 0, -8}, {8, 0, 8}).make_static().to_xml();
        buttons[i] = {session.place_vehicle(make_rigid_transform(places[i], {}), design), 0, {0, 1, 0}};
        ASSERT_TRUE(session.run_until([&] { return server.local_vehicles->find_component(buttons[i]); }, 2000));
    }
    session.line.loss = 0.05;
    session.line.min_delay_ms = session.line.max_delay_ms = 150; // for each direction
    const uint16_t peer_id = own(ada).record->char_network_peer_id;
    for (int round = 1; round < 25; ++round)
    {
        SCOPED_TRACE(round);
        const mm_vec3d place = places[round % 2] + mm_vec3d{0, 1.5, -1};
        if (round % 3 == 0)
            session.network.send_to_all<c_server_to_client_event_respawn_character>(peer_id, place);
        else if (round % 3 == 1)
            session.network.send_to_all<c_server_to_client_event_teleport_player>(peer_id, place, false);
        else
            ada.ask<c_client_to_server_request_fast_travel>(place, false);
        ASSERT_TRUE(session.run_until([&] { return vec3d_distance(own(ada).get_position(), place) < 3; }, 300));
        session.run(round % 8 * 4);
        const c_component_address& button = buttons[round % 2];
        for (const bool is_on : {true, false})
        {
            ada.ask<c_client_to_server_request_use_vehicle_button>(button, is_on, mm_vec3(), !is_on, mm_string());
            EXPECT_TRUE(session.run_until(
                [&] { return server.local_vehicles->find_component(button)->as_button()->is_pressed == is_on; }, 300));
        }
    }
}

// A boat at a dock is closer behind a climber than the dock is ahead.
TEST_F(shared_world, climbers_land_on_the_deck_that_the_ladder_hangs_on)
{
    constexpr mm_vec3i ladder = {};
    const mm_vec3d place = origin + mm_vec3d{0, 1, 0};
    vehicle_design design;
    for (int y = -4; y <= 8; ++y)
        design.add("ladder", {0, y, 0}).turn("1,0,0,0,0,-1,0,1,0");
    design.fill({-8, 7, 1}, {8, 7, 20}).fill({-8, 2, -12}, {8, 2, -1});
    const uint32_t id = session.place_vehicle(make_rigid_transform(place, {}), design.make_static().to_xml());
    ASSERT_TRUE(session.run_until_loaded(id));
    teleport(ada, place + mm_vec3d{0, 1.6, -1});
    ada.ask<c_client_to_server_request_attach_to_ladder>(id_of(ada), c_component_address{id, 0, ladder}, -1);
    ASSERT_TRUE(session.run_until([&] { return own(ada).is_on_ladder(); }, 60));
    face(ada, own(ada).get_position() + mm_vec3d{0, 0, 100});
    hold(ada, {character_button_up});
    ASSERT_TRUE(session.run_until([&] { return !own(ada).is_on_ladder(); }, 300));
    session.run(30);
    hold(ada, {});
    session.run(60);
    EXPECT_EQ(own(ada).ground.vehicle_id, id);
    EXPECT_GT(own(ada).get_position().z, place.z);
}

// A ladder leads to the loft's edge, or through a hole in its floor up to the roof, which stops the climber.
TEST_F(shared_world, climbers_crouch_in_a_loft_that_is_too_low_to_stand_in)
{
    constexpr int floor = 11, roof = floor + 6;
    constexpr struct
    {
        int ladder_end, min_z, max_z; // of the ladder and the loft's floor
    } cases[] = {{floor, 1, 12}, {roof - 1, -15, -4}};
    for (const auto& [ladder_end, min_z, max_z] : cases)
    {
        SCOPED_TRACE(ladder_end);
        const mm_vec3d place = origin + mm_vec3d{0, 0.2, ladder_end * 2.0};
        vehicle_design design;
        for (int y = 0; y <= ladder_end; ++y)
            design.add("ladder", {0, y, 0}).turn("1,0,0,0,0,-1,0,1,0");
        design.fill({-8, floor, min_z}, {8, floor, max_z}).fill({-8, roof, -15}, {8, roof, 12});
        const uint32_t id = session.place_vehicle(make_rigid_transform(place, {}), design.make_static().to_xml());
        ASSERT_TRUE(session.run_until_loaded(id));
        teleport(ada, place + mm_vec3d{0, 0.8, -1});
        ada.ask<c_client_to_server_request_attach_to_ladder>(id_of(ada), c_component_address{id, 0, {}}, -1);
        ASSERT_TRUE(session.run_until([&] { return own(ada).is_on_ladder(); }, 60));
        face(ada, own(ada).get_position() + mm_vec3d{0, 0, 100});
        hold(ada, {character_button_up});
        EXPECT_TRUE(session.run_until([&] { return !own(ada).is_on_ladder(); }, 300));
        hold(ada, {});
        session.run(60);
        for (simulated_machine* const machine : machines)
        {
            const c_scene_object_character& copy = copy_on(*machine, id_of(ada));
            EXPECT_TRUE(copy.is_crouching);
            EXPECT_NEAR(copy.get_position().y, place.y + (floor + 0.5) * voxel_size + 0.8, 0.1);
        }
    }
}

// The reports from before still arrive afterwards. A climber who is flung heels the boat.
TEST_F(aboard, survivor_follows_from_the_water_up_the_ladder)
{
    teleport(ada, position_of(ada, ladder_voxel) + mm_vec3d{0, 0, -20});
    session.run(120);
    const uint32_t survivor = add_survivor(own(ada).get_position() + mm_vec3d{0, 0, -2});
    ada.ask<c_client_to_server_request_character_follow_character>(id_of(ada), survivor);
    session.run(20);
    ASSERT_TRUE(copy_on(session.server, survivor).is_following());
    swim_to_ladder();
    EXPECT_LT(vec3d_distance(copy_on(session.server, survivor).get_position(), own(ada).get_position()), 3);
    ada.ask<c_client_to_server_request_attach_to_ladder>(id_of(ada), c_component_address{id, 0, ladder_voxel}, -1);
    ASSERT_TRUE(session.run_until([&] { return own(ada).is_on_ladder(); }, 60));
    ASSERT_TRUE(session.run_until([&] { return !own(ada).is_on_ladder(); }, 300));
    session.run(90);
    hold(ada, {});
    EXPECT_EQ(own(ada).ground.vehicle_id, id);
    EXPECT_TRUE(session.run_until(
        [&]
        {
            return copy_on(bob, survivor).ground.vehicle_id == id &&
                   vec3d_distance(copy_on(bob, survivor).get_position(), own(ada).get_position()) < 2;
        },
        900));
}

TEST_F(shared_world, survivor_follows_up_a_tower_of_13_meters)
{
    vehicle_design design;
    design.fill({-6, 0, -32}, {6, 0, 20}).fill({-6, 1, -20}, {6, 52, 20});
    for (int y = 1; y <= 57; ++y)
        design.add("ladder", {0, y, -21}).turn("1,0,0,0,0,-1,0,1,0");
    const mm_vec3d place = origin + mm_vec3d{0, 3, 100};
    const uint32_t id = session.place_vehicle(make_rigid_transform(place, {}), design.make_static().to_xml());
    ASSERT_TRUE(session.run_until_loaded(id));
    teleport(ada, place + mm_vec3d{0, 1.5, -6.5});
    const uint32_t survivor = add_survivor(place + mm_vec3d{0.8, 1.5, -7});
    session.run(60);
    ada.ask<c_client_to_server_request_character_follow_character>(id_of(ada), survivor);
    session.run(20);
    face(ada, place);
    hold(ada, {character_button_up});
    session.run(20);
    ada.ask<c_client_to_server_request_attach_to_ladder>(id_of(ada), c_component_address{id, 0, {0, 2, -21}}, -1);
    ASSERT_TRUE(session.run_until([&] { return own(ada).is_on_ladder(); }, 60));
    ASSERT_TRUE(session.run_until([&] { return !own(ada).is_on_ladder(); }, 600));
    session.run(60);
    hold(ada, {});
    ASSERT_GT(own(ada).get_position().y, place.y + 13);
    EXPECT_TRUE(
        session.run_until([&] { return copy_on(session.server, survivor).get_position().y > place.y + 13; }, 900));
}

// A tower of 13 m in whose platform's edge a ladder ends.
struct tower : shared_world
{
    static constexpr mm_vec3d place = {origin.x, origin.y + 0.13, origin.z + 30};
    static constexpr mm_vec3d foot = place + mm_vec3d{0, 1, -6.5}, top = place + mm_vec3d{0, 14.1, -4};

    tower()
    {
        vehicle_design design;
        design.fill({-12, 0, -60}, {12, 0, 20}).fill({-6, 1, -16}, {6, 52, 20}).fill({-6, 52, -19}, {6, 52, -17});
        for (int y = 1; y <= 52; ++y)
            design.add("ladder", {0, y, -21}).turn("1,0,0,0,0,-1,0,1,0");
        id = session.place_vehicle(make_rigid_transform(place, {}), design.make_static().to_xml());
        EXPECT_TRUE(session.run_until_loaded(id));
    }
    void take_ladder()
    {
        const int y = own(ada).get_position().y > place.y + 7 ? 50 : 2;
        ada.ask<c_client_to_server_request_attach_to_ladder>(id_of(ada), c_component_address{id, 0, {0, y, -21}}, -1);
        ASSERT_TRUE(session.run_until([&] { return own(ada).is_on_ladder(); }, 60));
    }
    void leave_ladder()
    {
        ada.ask<c_client_to_server_request_detach_from_ladder>(id_of(ada), mm_vec3{0, 10, 0});
        ASSERT_TRUE(session.run_until([&] { return !own(ada).is_on_ladder(); }, 60));
    }
    uint32_t add_follower(const mm_vec3d& position)
    {
        const uint32_t survivor = add_survivor(position);
        ada.ask<c_client_to_server_request_character_follow_character>(id_of(ada), survivor);
        session.run(60);
        return survivor;
    }
    bool comes_after(uint32_t survivor)
    {
        return session.run_until(
            [&]
            {
                const c_scene_object_character& copy = copy_on(session.server, survivor);
                return copy.is_following() && !copy.is_on_ladder() &&
                       vec3d_distance(copy.get_position(), own(ada).get_position()) < 3.5;
            },
            1500);
    }

    uint32_t id = 0;
};

TEST_F(tower, survivors_climb_down_after_their_leader)
{
    for (const double height : {1.2, 4.0}) // from which the leader jumps
    {
        SCOPED_TRACE(height);
        teleport(ada, top);
        const uint32_t second = add_follower(top + mm_vec3d{0.5, 0, 2}), first = add_follower(top + mm_vec3d{0, 0, 1});
        std::set<uint32_t> climbers, fallen;
        take_ladder();
        hold(ada, {character_button_down});
        EXPECT_TRUE(session.run_until(
            [&]
            {
                for (const uint32_t survivor : {first, second})
                {
                    const c_scene_object_character& copy = copy_on(session.server, survivor);
                    if (copy.is_on_ladder())
                        climbers.insert(survivor);
                    else if (climbers.contains(survivor) || copy.get_position().y < top.y - 1)
                        fallen.insert(survivor);
                }
                return own(ada).get_position().y < place.y + height;
            },
            900));
        hold(ada, {});
        EXPECT_EQ(fallen, std::set<uint32_t>());
        leave_ladder();
        EXPECT_TRUE(comes_after(first));
        EXPECT_TRUE(comes_after(second));
        for (const uint32_t survivor : {first, second})
            ada.ask<c_client_to_server_request_character_follow_character>(id_of(ada), survivor);
        session.run(20);
    }
}

TEST_F(tower, a_survivor_who_cannot_get_to_the_ladder_is_left_behind)
{
    uint32_t notes = 0;
    ada.application.on_logic_to_game_event = [&](const c_event_logic_to_game& event)
    {
        const auto* const note = event.get_if<c_event_logic_to_game_notification>();
        notes += note && note->text.view().starts_with("Left behind: there is no way to you");
    };
    teleport(ada, top);
    const uint32_t survivor = add_follower(top + mm_vec3d{0, 0, 1});
    const mm_vec3d cell = foot + mm_vec3d{2, 0, -3};
    take_ladder();
    for (simulated_machine* const machine : machines)
    {
        mm_physics_scene& physics = *scene_of(*machine).physics;
        for (const mm_vec3d& side : {mm_vec3d{1, 0, 0}, {-1, 0, 0}, {0, 0, 1}, {0, 0, -1}})
            physics.create_box(cell + side, {0.5f, 3, 0.5f}, 0, 0, 0, false, false);
        copy_on(*machine, survivor).set_position(physics, cell);
    }
    EXPECT_TRUE(session.run_until([&] { return notes != 0; }, 600));
    EXPECT_FALSE(copy_on(session.server, survivor).is_following());
}

TEST_F(tower, survivors_rejoin_a_leader_whose_ladder_is_removed)
{
    teleport(ada, foot);
    const uint32_t second = add_follower(foot + mm_vec3d{2.5, 0, 0}), first = add_follower(foot + mm_vec3d{1, 0, 0});
    take_ladder();
    hold(ada, {character_button_up});
    ASSERT_TRUE(session.run_until([&] { return copy_on(session.server, first).is_on_ladder(); }, 300));
    hold(ada, {});
    EXPECT_FALSE(copy_on(session.server, second).is_on_ladder());
    despawn_vehicle(server, *server.vehicles->find_record(id), 0);
    session.run(120);
    face(ada, foot + mm_vec3d{0, 0, -100});
    hold(ada, {character_button_up});
    EXPECT_TRUE(session.run_until([&] { return own(ada).get_position().z < foot.z - 10; }, 300));
    hold(ada, {});
    for (const uint32_t survivor : {first, second})
    {
        EXPECT_TRUE(comes_after(survivor));
        for (simulated_machine* const machine : machines)
        {
            EXPECT_TRUE(copy_on(*machine, survivor).is_following());
            EXPECT_FALSE(copy_on(*machine, survivor).record->attach_state.vehicle_ladder.is_attached);
        }
    }
}

TEST_F(tower, players_who_climb_down_walk_on_at_the_foot)
{
    teleport(ada, foot);
    take_ladder();
    face(ada, place);
    hold(ada, {character_button_up});
    session.run(60);
    ASSERT_GT(own(ada).get_position().y, foot.y + 1);
    hold(ada, {character_button_down});
    EXPECT_TRUE(session.run_until(
        [&] { return !own(ada).is_on_ladder() && own(ada).is_grounded && own(ada).get_position().z < foot.z - 1; },
        180));
    EXPECT_FALSE(copy_on(bob, id_of(ada)).is_on_ladder());
}

TEST_F(tower, players_take_the_ladder_from_the_top_above_another_climber)
{
    teleport(ada, top);
    take_ladder();
    hold(ada, {character_button_down});
    ASSERT_TRUE(session.run_until([&] { return own(ada).get_position().y < top.y - 2; }, 300));
    hold(ada, {});
    teleport(bob, top);
    face(bob, place + mm_vec3d{0, 0, -100});
    bob.ask<c_client_to_server_request_attach_to_ladder>(id_of(bob), c_component_address{id, 0, {0, 50, -21}}, -1);
    session.run(60);
    EXPECT_TRUE(own(bob).is_on_ladder());
    EXPECT_LT(own(bob).get_position().y, top.y - 1);
}

TEST_F(tower, a_survivor_who_has_fallen_down_rejoins_the_leader_from_there)
{
    teleport(ada, top);
    const uint32_t survivor = add_follower(top + mm_vec3d{0, 0, 1});
    take_ladder();
    for (simulated_machine* const machine : machines)
        copy_on(*machine, survivor).set_position(*scene_of(*machine).physics, foot + mm_vec3d{1, 0, 0});
    hold(ada, {character_button_down});
    EXPECT_TRUE(session.run_until([&] { return own(ada).get_position().y < place.y + 1.2; }, 900));
    hold(ada, {});
    leave_ladder();
    face(ada, place + mm_vec3d{0, 0, -100});
    hold(ada, {character_button_up});
    EXPECT_TRUE(session.run_until([&] { return own(ada).get_position().z < place.z - 13; }, 300));
    hold(ada, {});
    EXPECT_TRUE(comes_after(survivor));
}

TEST_F(aboard, survivor_who_falls_overboard_swims_around_the_hull_to_the_ladder)
{
    board(ada);
    const uint32_t survivor = add_survivor(own(ada).get_position() + mm_vec3d{-1, 0, -1});
    ada.ask<c_client_to_server_request_character_follow_character>(id_of(ada), survivor);
    session.run(60);
    for (simulated_machine* const machine : machines)
        copy_on(*machine, survivor)
            .set_position(*scene_of(*machine).physics, position_of(*machine, hook_voxel) + mm_vec3d{2, -1, 5});
    ASSERT_TRUE(session.run_until([&] { return copy_on(session.server, survivor).is_swimming(); }, 120));
    EXPECT_TRUE(session.run_until(
        [&]
        {
            return copy_on(bob, survivor).ground.vehicle_id == id &&
                   vec3d_distance(copy_on(bob, survivor).get_position(), own(ada).get_position()) < 2;
        },
        1800));
    EXPECT_TRUE(copy_on(session.server, survivor).is_following());
}

TEST_F(aboard, survivor_jumps_overboard_after_a_player_who_reads_when_it_stays_behind)
{
    uint32_t notes = 0;
    ada.application.on_logic_to_game_event = [&](const c_event_logic_to_game& event)
    {
        const auto* const note = event.get_if<c_event_logic_to_game_notification>();
        notes += note && note->text.view().starts_with("Left behind: you are too far away");
    };
    board(ada);
    const uint32_t survivor = add_survivor(own(ada).get_position() + mm_vec3d{-1, 0, -1});
    ada.ask<c_client_to_server_request_character_follow_character>(id_of(ada), survivor);
    session.run(60);
    face(ada, own(ada).get_position() + mm_vec3d{100, 0, 0});
    hold(ada, {character_button_up, character_button_jump});
    session.run(60);
    hold(ada, {character_button_up});
    ASSERT_TRUE(session.run_until([&] { return own(ada).get_position().x > mooring.x + 60; }, 3000));
    for (simulated_machine* const machine : machines)
    {
        EXPECT_TRUE(copy_on(*machine, survivor).is_following());
        EXPECT_LT(vec3d_distance(copy_on(*machine, survivor).get_position(), own(ada).get_position()), 5);
    }
    EXPECT_EQ(notes, 0u);

    hold(ada, {});
    teleport(ada, own(ada).get_position() + mm_vec3d{40, 0, 0});
    session.run(60);
    EXPECT_FALSE(copy_on(ada, survivor).is_following());
    EXPECT_EQ(notes, 1u);
}

TEST_F(aboard, taking_a_ladder_across_the_rudder_flings_nobody)
{
    constexpr mm_vec3i rung = {3, 1, -13};
    vehicle_design design;
    for (int y = -3; y <= 5; ++y)
        design.add("ladder", {rung.x, y, rung.z}).turn("1,0,0,0,0,-1,0,1,0");
    design.shell({-6, -1, -12}, {6, 3, 12}).fill({0, -1, -17}, {0, 2, -13});
    id = session.place_vehicle(make_rigid_transform(mooring + mm_vec3d{30, 0, 0}, {}), design.to_xml());
    ASSERT_TRUE(session.run_until_loaded(id));
    session.run(120);
    for (const double height : {0.0, 0.25, 0.5})
    {
        teleport(ada, position_of(ada, rung) + mm_vec3d{-1.25, height, -0.25});
        session.run(60);
        ada.ask<c_client_to_server_request_attach_to_ladder>(id_of(ada), c_component_address{id, 0, rung}, -1);
        ASSERT_TRUE(session.run_until([&] { return copy_on(session.server, id_of(ada)).is_on_ladder(); }, 30));
        float fastest = 0;
        for (int tick = 0; tick < 60; ++tick)
        {
            session.run(1);
            fastest = std::max(fastest, vec3_length(copy_on(session.server, id_of(ada)).get_body()->linear_velocity));
        }
        EXPECT_LT(fastest, 4) << "height " << height;
        ada.ask<c_client_to_server_request_detach_from_ladder>(id_of(ada), mm_vec3{});
        ASSERT_TRUE(session.run_until([&] { return !own(ada).is_on_ladder(); }, 60));
    }
}

TEST_F(aboard, climbers_touch_no_walls_and_do_not_load_the_boat)
{
    constexpr mm_vec3i rung = {0, 6, -3};
    constexpr double radius = c_scene_object_character::radius;
    const struct
    {
        int wall;                          // z; one voxel from the middle of the climber's path
        double min_distance, max_distance; // from the ladder
    } boats[] = {{-4, 1.5 * voxel_size + radius, 0.7}, {-6, 0.3, 2.5 * voxel_size - radius}};
    double x = 30;
    for (const auto& [wall, min_distance, max_distance] : boats)
    {
        SCOPED_TRACE(wall);
        vehicle_design design;
        for (int y = 4; y <= 8; ++y)
            design.add("ladder", {0, y, rung.z}).turn("1,0,0,0,0,-1,0,1,0");
        design.shell({-4, -1, -4}, {4, 3, 4}).fill({0, 4, -2}, {0, 8, -2});
        if (wall < -4)
            design.fill({-4, 3, wall}, {4, 3, -5}).fill({-4, 4, wall}, {4, 8, wall});
        design.make_static();
        id = session.place_vehicle(make_rigid_transform(mooring + mm_vec3d{x, 0, 0}, {}), design.to_xml());
        x += 30;
        ASSERT_TRUE(session.run_until_loaded(id));
        const mm_physics_scene_object& hull = *boat_on(session.server).bodies[0]->physics_object;
        teleport(ada, position_of(ada, rung) + mm_vec3d{0, 0, -0.5});
        ada.ask<c_client_to_server_request_attach_to_ladder>(id_of(ada), c_component_address{id, 0, rung}, -1);
        ASSERT_TRUE(session.run_until([&] { return copy_on(session.server, id_of(ada)).is_on_ladder(); }, 60));
        session.run(180);
        const mm_vec3d offset = mat4d_inverse_transform_point(hull.transform, position_of(session.server, rung)) -
                                place_on_deck(session.server, id_of(ada));
        EXPECT_GT(offset.z, min_distance);
        EXPECT_LT(offset.z, max_distance);
        EXPECT_EQ(copy_on(session.server, id_of(ada)).get_body()->gravity, 0) << "would sink a small boat";
        ada.ask<c_client_to_server_request_detach_from_ladder>(id_of(ada), mm_vec3{});
        ASSERT_TRUE(session.run_until([&] { return !own(ada).is_on_ladder(); }, 60));
    }
}

TEST_F(aboard, climbers_on_one_ladder_leave_each_other_in_place)
{
    const auto get_gap = [&] { return own(bob).get_position().y - own(ada).get_position().y; };
    for (const double distance : {0.2, 0.6})
    {
        teleport(ada, position_of(ada, ladder_voxel) + mm_vec3d{0, 0, -0.7});
        teleport(bob, position_of(bob, ladder_voxel) + mm_vec3d{0, distance, -0.7});
        for (simulated_machine* const client : {&ada, &bob})
        {
            client->ask<c_client_to_server_request_attach_to_ladder>(id_of(*client),
                                                                     c_component_address{id, 0, ladder_voxel}, -1);
        }
        ASSERT_TRUE(session.run_until([&] { return own(ada).is_on_ladder() && own(bob).is_on_ladder(); }, 30));
        const double gap = get_gap();
        session.run(120);
        EXPECT_NEAR(get_gap(), gap, 0.1) << "distance " << distance;
        for (simulated_machine* const client : {&ada, &bob})
            client->ask<c_client_to_server_request_detach_from_ladder>(id_of(*client), mm_vec3{});
        ASSERT_TRUE(session.run_until([&] { return !own(ada).is_on_ladder() && !own(bob).is_on_ladder(); }, 60));
    }
}

TEST_F(aboard, players_read_why_they_lose_a_rope_or_the_vehicle_below_them)
{
    std::vector<mm_string> notes;
    bob.application.on_logic_to_game_event = [&](const c_event_logic_to_game& event)
    {
        if (const auto* const note = event.get_if<c_event_logic_to_game_notification>())
            notes.push_back(note->text);
    };
    const auto has_read = [&](std::string_view end)
    {
        const auto fits = [&](const mm_string& note) { return note.view().ends_with(end); };
        return session.run_until([&] { return std::ranges::count_if(notes, fits) == 1; }, 60);
    };

    board(bob);
    session.run(60);
    for (simulated_machine* const machine : machines)
    {
        c_character_inventory& items = copy_on(*machine, id_of(bob)).record->inventory;
        items.slots[c_character_inventory::large_slot].item = c_item_data::inventory_equipment_rope;
        items.active_item_index = c_character_inventory::large_slot;
    }
    bob.ask<c_client_to_server_request_use_rope_hook>(c_component_address{id, 0, hook_voxel},
                                                      static_cast<int32_t>(c_character_inventory::large_slot),
                                                      own(bob).record->inventory.get_active_item(), true);
    ASSERT_TRUE(session.run_until([&] { return scene_of(bob).ropes->find_held_rope(id_of(bob)); }, 60));
    bob.ask<c_client_to_server_request_attach_to_ladder>(id_of(bob), c_component_address{id, 0, ladder_voxel}, -1);
    ASSERT_TRUE(session.run_until([&] { return own(bob).is_on_ladder(); }, 60));
    session.run(120);
    for (simulated_machine* const machine : machines)
        EXPECT_TRUE(scene_of(*machine).ropes->find_held_rope(id_of(bob)));
    EXPECT_TRUE(notes.empty());
    bob.ask<c_client_to_server_request_detach_from_ladder>(id_of(bob), mm_vec3{});
    const uint32_t survivor = add_survivor(own(bob).get_position() + mm_vec3d{0, 0, -1});
    bob.ask<c_client_to_server_request_attach_character_to_character>(id_of(bob), survivor);
    EXPECT_TRUE(has_read("You let go of it, because your hands are taken."));
    for (simulated_machine* const machine : machines)
        EXPECT_FALSE(scene_of(*machine).ropes->find_held_rope(id_of(bob)));

    board(bob);
    session.run(60);
    c_vehicle_record& record = *server.vehicles->find_record(id);
    record.player_created = true;
    record.edit_grid_id = "bench";
    session.server.settings.difficulty.teleport_vehicle = session.server.settings.mode.cleanup_vehicle = true;
    for (mm_network_peer* const peer : session.network.joined_peers)
        peer->is_admin = true;
    ada.ask<c_client_to_server_request_teleport_vehicle>(id, /*remove*/ true);
    EXPECT_TRUE(has_read(" has taken away the vehicle that you were on."));
}

// What lies between may be a modified client's character, of which only a report is known.
TEST_F(aboard, nobody_takes_the_boat_from_players_who_stand_on_something_else_on_deck)
{
    c_vehicle_record& record = *server.vehicles->find_record(id);
    record.player_created = true;
    record.edit_grid_id = "bench";
    session.server.settings.difficulty.teleport_vehicle = session.server.settings.mode.cleanup_vehicle = true;
    session.network.find_joined_peer(own(bob).peer_id)->is_authorized = true;
    const uint32_t car =
        session.place_vehicle(make_rigid_transform(position_of(ada, {0, 3, 12}) + mm_vec3d{0, 2, 0}, {}),
                              vehicle_design().fill({-4, 0, -3}, {4, 4, 3}).to_xml());
    ASSERT_TRUE(session.run_until_loaded(car));
    const uint32_t crate =
        server.dynamics
            ->spawn_object(make_rigid_transform(position_of(ada, {-5, 3, 0}) + mm_vec3d{0, 0.5, 0}, {}),
                           static_cast<e_dynamic_object_type>(2))
            ->id;
    ASSERT_TRUE(session.run_until([&] { return scene_of(ada).dynamics->find_object(crate); }, 600));
    session.run(60);

    const auto stand_on = [&](const mm_physics_scene_object& support)
    {
        const mm_vec3d& place = support.transform.columns[3].xyz;
        teleport(ada, place + mm_vec3d{0, support.local_bounds.max.y + 0.85, 0});
    };
    bool is_bob_in_deck = false;
    session.after_server_step = [&]
    {
        if (is_bob_in_deck)
            own(bob).set_position(*scene_of(bob).physics, own(ada).get_position() - mm_vec3d{0, 1.2, 0});
    };
    const struct
    {
        const char* name;
        std::function<void()> place_ada;
    } cases[] = {
        {"on a crate", [&] { stand_on(*server.dynamics->find_object(crate)->live->get_body()); }},
        {"on a car", [&] { stand_on(*server.local_vehicles->find_vehicle(car)->bodies[0]->physics_object); }},
        {"on Bob",
         [&]
         {
             board(bob);
             session.run(60);
             teleport(ada, own(bob).get_position() + mm_vec3d{0, 1.65, 0});
         }},
        {"above Bob, who reports that he is in the deck",
         [&]
         {
             board(ada);
             session.run(60);
             is_bob_in_deck = true;
         }},
    };
    for (const auto& [name, place_ada] : cases)
    {
        SCOPED_TRACE(name);
        place_ada();
        session.run(30);
        ASSERT_FALSE(own(ada).is_swimming());
        bob.ask<c_client_to_server_request_teleport_vehicle>(id, /*remove*/ true);
        session.run(30);
        ASSERT_TRUE(server.vehicles->find_record(id));
    }
    teleport(ada, mooring + mm_vec3d{20, 0, 0});
    session.run(20);
    bob.ask<c_client_to_server_request_teleport_vehicle>(id, /*remove*/ true);
    EXPECT_TRUE(session.run_until([&] { return !server.vehicles->find_record(id); }, 60));
}

TEST_F(aboard, crew_on_deck_reads_once_that_water_comes_in)
{
    std::vector<std::string> notes;
    bob.application.on_logic_to_game_event = [&](const c_event_logic_to_game& event)
    {
        if (const auto* const note = event.get_if<c_event_logic_to_game_notification>())
            notes.push_back(note->text.c_str());
    };
    board(bob);
    session.run(60);
    EXPECT_TRUE(notes.empty());
    for (simulated_machine* const machine : machines)
    {
        c_scene_vehicle_body& hull = *boat_on(*machine).bodies[0];
        hull.queue_impact(5000, 0, voxel_to_position({10, 0, 0}, hull.centre_of_mass), {}, false, 0.25f);
    }
    session.run(600);
    EXPECT_THAT(notes, testing::ElementsAre(testing::HasSubstr("Water comes in near the middle, on the right.")));
    bob.application.on_logic_to_game_event = nullptr;
}

// Somebody who stops on the ladder of a narrow shaft is partly inside those who stand below.
TEST_F(shared_world, climbers_and_people_at_the_foot_of_a_shaft_leave_each_other_in_place)
{
    vehicle_design design;
    for (int y = 1; y <= 12; ++y)
        design.add("ladder", {0, y, 2}).turn("1,0,0,0,0,-1,0,1,0");
    const mm_vec3d place = origin + mm_vec3d{10, 0.2, 0};
    const uint32_t id = session.place_vehicle(make_rigid_transform(place, {}),
                                              design.shell({-2, 0, -2}, {2, 16, 3}).make_static().to_xml());
    ASSERT_TRUE(session.run_until_loaded(id));
    const mm_vec3d foot = place + mm_vec3d{0, 0.93, -0.1};
    const uint32_t survivor = add_survivor(foot);
    teleport(ada, foot);
    const auto expect_on_floor = [&]
    {
        EXPECT_NEAR(own(ada).get_position().y, foot.y, 0.1);
        EXPECT_NEAR(copy_on(session.server, survivor).get_position().y, foot.y, 0.1);
    };
    for (const double height : {0.3, 0.7})
    {
        SCOPED_TRACE(height);
        teleport(bob, foot + mm_vec3d{0, height, 0});
        bob.ask<c_client_to_server_request_attach_to_ladder>(id_of(bob), c_component_address{id, 0, {0, 4, 2}}, -1);
        ASSERT_TRUE(session.run_until([&] { return own(bob).is_on_ladder(); }, 60));
        session.run(300);
        EXPECT_NEAR(own(bob).get_position().y, foot.y + height, 0.1);
        expect_on_floor();
        bob.ask<c_client_to_server_request_detach_from_ladder>(id_of(bob), mm_vec3{});
        ASSERT_TRUE(session.run_until([&] { return !own(bob).is_on_ladder(); }, 60));
        session.run(240);
        expect_on_floor();
    }
}

TEST_F(aboard, scripts_learn_that_a_player_who_disconnects_gets_off_the_ladder)
{
    test_addon addon(*server.scripts);
    board(bob);
    bob.ask<c_client_to_server_request_attach_to_ladder>(id_of(bob), c_component_address{id, 0, ladder_voxel}, -1);
    ASSERT_TRUE(session.run_until([&] { return copy_on(session.server, id_of(bob)).is_on_ladder(); }, 60));
    const size_t player_count = session.network.joined_peers.size();
    session.stop_client(bob);
    ASSERT_TRUE(session.run_until([&] { return session.network.joined_peers.size() < player_count; }));
    session.run(5);
    EXPECT_EQ(addon.take_calls("onPlayerUnsit").size(), 1u);
}

TEST_F(aboard, seats_and_ladders_are_free_once_their_users_have_despawned)
{
    const uint32_t survivor = add_survivor(position_of(ada, {5, 3, 0}) + mm_vec3d{0, 1.2, 0});
    auto& operators = session.server.application.simulation->game_logic.script_operators;
    ASSERT_TRUE(operators.set_seated(session.network, survivor, {.vehicle_id = id, .voxel = seat_voxel}));
    board(bob);
    const uint32_t climber = id_of(bob);
    bob.ask<c_client_to_server_request_attach_to_ladder>(climber, c_component_address{id, 0, ladder_voxel}, -1);
    const std::vector<simulated_machine*> watched = {&session.server, &ada};
    ASSERT_TRUE(session.run_until(
        [&]
        {
            return std::ranges::all_of(
                watched, [&](simulated_machine* machine)
                { return copy_on(*machine, survivor).is_seated() && copy_on(*machine, climber).is_on_ladder(); });
        },
        120));

    session.server.settings.mode.despawn_on_leave = true;
    session.stop_client(bob);
    operators.despawn_object(survivor, /*is_instant*/ true);
    const auto has_gone = [&](uint32_t character)
    {
        return std::ranges::none_of(watched, [&](simulated_machine* machine)
                                    { return scene_of(*machine).dynamics->find_character(character) != nullptr; });
    };
    ASSERT_TRUE(session.run_until([&] { return has_gone(survivor) && has_gone(climber); }));
    for (simulated_machine* const machine : watched)
        EXPECT_FALSE(boat_on(*machine).has_occupant());
}

TEST_F(aboard, player_who_disconnects_takes_off_the_hat_of_their_seat)
{
    constexpr e_hat_mesh headset{11};
    const uint32_t pilot = id_of(bob);
    const auto wears_headset = [&](simulated_machine& machine)
    { return copy_on(machine, pilot).record->visual_data.hat_mesh_override == headset; };
    get_component<c_scene_vehicle_component_seat>(boat_on(bob), seat_voxel).outfit_style = headset;
    board(bob);
    bob.ask<c_client_to_server_request_attach_character_to_seat>(pilot, c_component_address{id, 0, seat_voxel});
    ASSERT_TRUE(session.run_until([&] { return wears_headset(session.server) && wears_headset(ada); }, 120));

    session.server.settings.mode.despawn_on_leave = false;
    session.stop_client(bob);
    ASSERT_TRUE(session.run_until([&] { return !copy_on(ada, pilot).is_player(); }));
    EXPECT_FALSE(wears_headset(session.server) || wears_headset(ada));
}

TEST_F(aboard, incapacitated_player_stays_on_deck)
{
    constexpr double standing_height = 0.8;
    // In the middle: whoever falls near the edge of a rolling boat goes overboard.
    teleport(ada, position_of(ada, {0, 3, 0}) + mm_vec3d{0, 1.2, 0});
    session.run(120);
    ASSERT_EQ(own(ada).ground.vehicle_id, id);
    const double deck = place_on_deck(ada, id_of(ada)).y - standing_height;
    own(ada).direct_damage = 1000;
    ASSERT_TRUE(session.run_until([&] { return own(ada).is_ragdoll; }, 60));
    session.run(180);
    for (simulated_machine* const machine : machines)
        EXPECT_GT(place_on_deck(*machine, id_of(ada)).y, deck - 0.3);
}

TEST_F(aboard, a_firefighting_outfit_protects_on_a_burning_deck)
{
    board(ada);
    session.run(120);
    const auto measure_burns = [&]
    {
        own(ada).record->pseudo_health = 100;
        session.run(60);
        return 100 - own(ada).record->pseudo_health;
    };
    ASSERT_EQ(measure_burns(), 0);
    c_scene_vehicle_body& body = *boat_on(ada).bodies[0];
    for (int x = 2; x <= 8; ++x)
        for (int z = -3; z <= 3; ++z)
            body.fire.ignite(body.simulation, {x, 3, z}, 2);
    const float exposed = measure_burns();
    EXPECT_GT(exposed, 2);
    ada.ask<c_client_to_server_request_sync_item_slot>(static_cast<int32_t>(c_character_inventory::outfit_slot),
                                                       make_full_item(c_item_data::inventory_outfit_firefighting));
    session.run(10);
    EXPECT_NEAR(measure_burns(), 0.05 * exposed, 0.02 * exposed);
}

TEST_F(aboard, player_who_disconnects_stays_on_deck)
{
    session.network.settings.add_authorized(12); // The bodies of other short visitors are stored.
    board(bob);
    session.run(120);
    const uint32_t sleeper = id_of(bob);
    const double height = place_on_deck(session.server, sleeper).y;
    session.server.settings.mode.despawn_on_leave = false;
    session.stop_client(bob);
    ASSERT_TRUE(session.run_until([&] { return !copy_on(ada, sleeper).is_player(); }));
    session.run(120);
    EXPECT_NEAR(place_on_deck(session.server, sleeper).y, height, 0.2);
}

// Otherwise new accounts could fill somebody's boat with their bodies, or the water around it.
TEST_F(aboard, short_visitors_leave_no_body_and_return_to_their_place_on_a_boat_under_way)
{
    session.server.settings.mode.despawn_on_leave = false;
    const uint32_t visitor = id_of(bob);
    mm_physics_scene_object* const hull = boat_on(session.server).bodies[0]->physics_object;
    const auto is_stored = [&]
    { return !server.dynamics->find_character(visitor) && !scene_of(ada).dynamics->find_character(visitor); };
    board(ada);
    board(bob);
    session.run(60);
    const mm_vec3d place = place_on_deck(session.server, visitor);
    session.stop_client(bob);
    ASSERT_TRUE(session.run_until(is_stored, 300));
    session.after_server_step = [&]
    {
        const float push = clamped(5 - hull->linear_velocity.z, 0.0f, 5.0f);
        server.physics->set_impulse(hull, {0, 0, push * hull->mass}, {}, true);
    };
    ASSERT_TRUE(session.run_until([&] { return hull->transform.columns[3].xyz.z > mooring.z + 50; }, 1500));
    simulated_machine& again = join(session, 12);
    session.run(60);
    EXPECT_EQ(own(again).ground.vehicle_id, id);
    EXPECT_LT(vec3d_distance(place_on_deck(session.server, visitor), place), 1.5);

    session.after_server_step = {};
    teleport(again, hull->transform.columns[3].xyz + mm_vec3d{20, 0, 0});
    session.run(60);
    ASSERT_TRUE(own(again).is_swimming());
    session.stop_client(again);
    EXPECT_TRUE(session.run_until(is_stored, 300));
}

TEST_F(aboard, both_stay_aboard_and_leave_with_the_boat)
{
    sail(60);
    ada.ask<c_client_to_server_request_detach_character_from_seat>(id_of(ada));
    hold(ada, {});
    session.run(90);
    EXPECT_EQ(own(ada).ground.vehicle_id, id);
    ada.ask<c_client_to_server_request_attach_character_to_seat>(id_of(ada), c_component_address{id, 0, seat_voxel});
    session.run(30);

    server.vehicles->find_record(id)->request_removal();
    session.run(180);
    for (simulated_machine* const machine : machines)
    {
        EXPECT_FALSE(copy_on(*machine, id_of(ada)).is_seated());
        EXPECT_FALSE(copy_on(*machine, id_of(ada)).record->attach_state.vehicle_seat.is_attached);
    }
    EXPECT_TRUE(own(ada).is_swimming());
}

TEST_F(aboard, a_taken_seat_stays_taken_where_the_boat_loads_later)
{
    const c_component_address seat{id, 0, seat_voxel};
    board(ada);
    board(bob);
    bob.ask<c_client_to_server_request_attach_character_to_seat>(id_of(bob), seat);
    ASSERT_TRUE(session.run_until([&] { return copy_on(session.server, id_of(bob)).is_seated(); }, 60));

    // The server sends no design while it is being written.
    const std::shared_ptr<c_vehicle_sent_design> design = server.local_vehicles->find_entry(id)->sent_design;
    design->compressed.free();
    design->is_being_written = true;
    simulated_machine& late = session.start_client(13);
    ASSERT_TRUE(session.run_until(
        [&]
        {
            scene_of(late).is_local_appearance_ready = true;
            return is_playing(late) && scene_of(late).dynamics->find_character(id_of(ada)) &&
                   scene_of(late).dynamics->find_character(id_of(bob));
        },
        1000));
    // The regular correction of her state would hide a wrong link, so hers isn't due yet.
    server.dynamics->find_object(id_of(ada))->last_sync_tick = session.network.network_tick;
    ada.ask<c_client_to_server_request_attach_character_to_seat>(id_of(ada), seat);
    session.run(10);
    ASSERT_EQ(scene_of(late).local_vehicles->find_vehicle(id), nullptr);

    design->is_being_written = false;
    const auto sits = [&](simulated_machine& player) { return copy_on(late, id_of(player)).is_seated(); };
    ASSERT_TRUE(session.run_until([&] { return sits(ada) || sits(bob); }));
    EXPECT_TRUE(sits(bob));
    EXPECT_FALSE(sits(ada));
}

TEST_F(aboard, seats_agree_after_a_new_download_a_journey_and_a_departure)
{
    session.network.settings.add_authorized(11); // The bodies of other short visitors are stored.
    const c_component_address seat{id, 0, seat_voxel};
    const uint32_t traveller = id_of(ada);
    const auto expect_seated = [&](const std::vector<simulated_machine*>& watched, bool is_seated)
    {
        // The regular correction of the character's state would hide a wrong link.
        server.dynamics->find_object(traveller)->last_sync_tick = session.network.network_tick;
        session.run(60);
        ASSERT_TRUE(session.run_until(
            [&]
            {
                return std::ranges::all_of(watched, [&](auto* machine)
                                           { return scene_of(*machine).local_vehicles->find_vehicle(id) != nullptr; });
            },
            300));
        session.run(5);
        for (simulated_machine* const machine : watched)
            EXPECT_EQ(copy_on(*machine, traveller).is_seated(), is_seated) << machine->carrier.account;
    };
    board(ada);
    ada.ask<c_client_to_server_request_attach_character_to_seat>(traveller, seat);
    expect_seated({&session.server, &ada, &bob}, true);

    c_scene_vehicle_body& hull = *boat_on(session.server).bodies[0];
    ASSERT_TRUE(hull.remove_component(&get_component(boat_on(session.server), {0, 8, ladder_voxel.z})));
    const c_scene_vehicle* const before = &boat_on(bob);
    ASSERT_TRUE(session.run_until([&] { return scene_of(bob).local_vehicles->find_vehicle(id) != before; }, 600));
    expect_seated({&session.server, &ada, &bob}, true);

    ada.ask<c_client_to_server_request_detach_character_from_seat>(traveller);
    expect_seated({&session.server, &ada, &bob}, false);
    ada.ask<c_client_to_server_request_attach_character_to_seat>(traveller, seat);
    ada.ask<c_client_to_server_request_fast_travel>(mooring + mm_vec3d{0, 1, 12}, false);
    expect_seated({&session.server, &ada, &bob}, false);

    // Bob receives the departure together with the updates before it.
    ada.ask<c_client_to_server_request_attach_character_to_seat>(traveller, seat);
    std::vector<std::unique_ptr<simulated_machine>> all = std::move(session.clients);
    session.clients.clear();
    session.clients.push_back(std::move(all[0]));
    ASSERT_TRUE(session.run_until([&] { return copy_on(session.server, traveller).is_seated(); }, 60));
    session.network.peers_to_remove.push_back(ada.network->own_peer_id);
    session.run(2);
    session.clients = std::move(all);
    std::erase(session.clients, nullptr);
    expect_seated({&session.server, &bob}, false);
}

TEST_F(aboard_slow, both_stay_aboard_for_a_kilometre_on_a_lossy_line)
{
    session.line.loss = 0.05;
    sail(1000);
}

TEST_F(aboard_slow, a_swimmer_gives_up_when_the_boat_with_the_ladder_sails_away)
{
    board(ada);
    const uint32_t survivor = add_survivor(own(ada).get_position() + mm_vec3d{-1, 0, -1});
    ada.ask<c_client_to_server_request_character_follow_character>(id_of(ada), survivor);
    ada.ask<c_client_to_server_request_attach_character_to_seat>(id_of(ada), c_component_address{id, 0, seat_voxel});
    session.run(60);
    for (simulated_machine* const machine : machines)
        copy_on(*machine, survivor)
            .set_position(*scene_of(*machine).physics, position_of(*machine, hook_voxel) + mm_vec3d{2, -1, 5});
    const c_scene_object_character& swimmer = copy_on(session.server, survivor);
    const auto heads_for_ladder = [&] {
        return !swimmer.follow.waypoints.empty() && swimmer.follow.waypoints[0].type == c_follow_waypoint::mount_ladder;
    };
    ASSERT_TRUE(session.run_until(heads_for_ladder, 300));
    mm_physics_scene_object* const hull = boat_on(session.server).bodies[0]->physics_object;
    EXPECT_TRUE(session.run_until(
        [&]
        {
            const float push = clamped(8 - hull->linear_velocity.z, 0.0f, 3.0f);
            server.physics->set_impulse(hull, {0, 0, push * hull->mass}, {}, true);
            return !swimmer.is_following();
        },
        2400));
}

TEST_F(aboard_slow, a_player_who_is_put_into_a_light_hull_does_not_fling_it_away)
{
    constexpr mm_vec3i helm = {0, 3, 0};
    vehicle_design design;
    design.add("seat", helm).shell({-2, -1, -12}, {2, 2, 12});
    id = session.place_vehicle(make_rigid_transform(mooring + mm_vec3d{30, 0, 0}, {}), design.to_xml());
    ASSERT_TRUE(session.run_until_loaded(id));
    mm_physics_scene_object& hull = *boat_on(session.server).bodies[0]->physics_object;
    teleport(ada, hull.transform.columns[3].xyz + mm_vec3d{5, 0, 0});
    for (const mm_vec3d& offset : {mm_vec3d{0, 0.3, 0}, mm_vec3d{0.4, 0.3, 0}})
    {
        ada.ask<c_client_to_server_request_attach_character_to_seat>(id_of(ada), c_component_address{id, 0, helm});
        ASSERT_TRUE(session.run_until([&] { return copy_on(session.server, id_of(ada)).is_seated(); }, 60));
        ASSERT_TRUE(session.run_until(
            [&]
            {
                server.physics->set_impulse(&hull, {0, 0, 5 * hull.mass}, {}, true);
                return hull.linear_velocity.z > 7;
            },
            300));
        ada.ask<c_client_to_server_request_detach_character_from_seat>(id_of(ada));
        ada.ask<c_client_to_server_request_teleport>(hull.transform.columns[3].xyz + offset);
        EXPECT_FALSE(session.run_until([&] { return vec3_length(hull.linear_velocity) > 10; }, 90))
            << hull.linear_velocity.x << " " << hull.linear_velocity.y << " " << hull.linear_velocity.z;
    }
}

TEST_F(aboard_slow, a_survivor_who_leans_on_a_wall_does_not_drive_the_boat)
{
    vehicle_design design;
    design.shell({-10, -1, -20}, {10, 3, 20}).fill({-9, 4, 0}, {9, 8, 0});
    id = session.place_vehicle(make_rigid_transform(mooring + mm_vec3d{30, 0, 0}, {}), design.to_xml());
    ASSERT_TRUE(session.run_until_loaded(id));
    session.run(120);
    const mm_physics_scene_object& hull = *boat_on(session.server).bodies[0]->physics_object;
    const uint32_t survivor = add_survivor(hull.transform.columns[3].xyz + mm_vec3d{0, 2.2, 1.5});
    const auto has_speed = [&]
    {
        c_scene_object_character& character = copy_on(session.server, survivor);
        character.set_move_target(/*sprint*/ false, character.get_position() + mm_vec3d{0, 0, -10});
        return std::abs(hull.linear_velocity.z) > 0.8f;
    };
    EXPECT_FALSE(session.run_until(has_speed, 300)) << hull.linear_velocity.z;
    EXPECT_EQ(copy_on(session.server, survivor).ground.vehicle_id, id);
}

// Whoever isn't aboard for the server sees the vehicle move unevenly, and falls out of an aircraft.
TEST_F(shared_world, people_are_aboard_also_over_a_crack_in_the_deck)
{
    constexpr double crack = 0.125; // from the middle of a block; between the two boxes that the deck consists of
    const mm_vec3d place = origin + mm_vec3d{10, 0.5, 0};
    const uint32_t id = session.place_vehicle(
        make_rigid_transform(place, {}),
        vehicle_design().fill({-4, 0, -4}, {0, 0, 4}).fill({1, 0, -3}, {4, 0, 3}).make_static().to_xml());
    ASSERT_TRUE(session.run_until_loaded(id));
    teleport(ada, place + mm_vec3d{-0.2, 0.95, 0});
    session.run(60);
    for (int shift = -3; shift <= 3; ++shift)
    {
        own(ada).set_position(*scene_of(ada).physics,
                              {place.x + crack + shift * 0.001, own(ada).get_position().y, place.z});
        session.run(5);
        EXPECT_EQ(own(ada).ground.vehicle_id, id) << shift << " mm beside it";
    }
}

using cabin_slow = shared_world;

// The walls are one block thick. The players hop about, also onto each other, while the aircraft speeds up and flies
// on.
TEST_F(cabin_slow, nobody_falls_out_of_a_fast_aircraft)
{
    constexpr float cruising_speed = 150, acceleration = 20;
    constexpr mm_vec3i corner = {4, 9, 8};
    const mm_vec3d start = origin + mm_vec3d{300, 300, 0};
    const uint32_t id = session.place_vehicle(make_rigid_transform(start, {}),
                                              vehicle_design().shell({-corner.x, 0, -corner.z}, corner).to_xml());
    const auto hull_on = [&](simulated_machine& machine) -> mm_physics_scene_object*
    {
        const c_scene_vehicle* const aircraft = scene_of(machine).local_vehicles->find_vehicle(id);
        return aircraft ? aircraft->bodies[0]->physics_object : nullptr;
    };
    float speed = 0;
    session.after_server_step = [&]
    {
        if (mm_physics_scene_object* const hull = hull_on(session.server))
        {
            server.physics->set_linear_velocity(hull, {0, 0, speed});
            server.physics->set_angular_velocity(hull, {});
        }
    };
    for (simulated_machine* const player : {&ada, &bob})
        player->ask<c_client_to_server_request_teleport>(start + mm_vec3d{0, 1.2, player == &ada ? -1.0 : 1.0});
    ASSERT_TRUE(session.run_until_loaded(id));
    session.run(60);
    session.line.min_delay_ms = session.line.max_delay_ms = 75; // for each direction

    const auto is_inside = [&](simulated_machine& machine, simulated_machine& player)
    {
        const mm_vec3d place =
            mat4d_inverse_transform_point(hull_on(machine)->transform, copy_on(machine, id_of(player)).get_position());
        return std::abs(place.x) < corner.x * 0.25 && std::abs(place.y) < corner.y * 0.125 &&
               std::abs(place.z) < corner.z * 0.25;
    };
    for (int tick = 0; tick < 2400; ++tick)
    {
        speed = std::min(speed + acceleration / 60, cruising_speed);
        for (simulated_machine* const player : {&ada, &bob})
        {
            own(*player).set_look({static_cast<float>(tick / 40) * (player == &ada ? 2.0f : 2.7f), 0});
            hold(*player, tick / 40 % 3 == 0 ? std::vector{character_button_up}
                                             : std::vector{character_button_up, character_button_jump});
        }
        session.run(1);
        for (simulated_machine* const player : {&ada, &bob})
        {
            ASSERT_EQ(own(*player).ground.vehicle_id, id) << "in tick " << tick << " at " << speed << " m/s";
            for (simulated_machine* const machine : machines)
                ASSERT_TRUE(is_inside(*machine, *player)) << "in tick " << tick << " at " << speed << " m/s";
        }
    }
    for (simulated_machine* const player : {&ada, &bob})
        EXPECT_EQ(own(*player).record->pseudo_health, 100);
}

TEST_F(cabin_slow, players_who_stand_on_a_speeding_boat_keep_their_place)
{
    const uint32_t id = session.place_vehicle(make_rigid_transform({origin.x, 0, origin.z + 300}, {}),
                                              read_example_vehicle("speedboat"));
    ASSERT_TRUE(session.run_until_loaded(id));
    session.run(240);
    const auto get_hull = [&](simulated_machine& machine) -> const mm_mat4d&
    { return scene_of(machine).local_vehicles->find_vehicle(id)->transform; };
    const auto get_place = [&] { return mat4d_inverse_transform_point(get_hull(ada), own(ada).get_position()); };
    teleport(ada, get_hull(session.server) * mm_vec3d{1.3, 2.5, -1.6});
    teleport(bob, get_hull(session.server) * mm_vec3d{0, 2.7, 0.5});
    bob.ask<c_client_to_server_request_attach_character_to_seat>(id_of(bob), c_component_address{id, 0, {2, 6, 4}});
    ASSERT_TRUE(session.run_until([&] { return own(bob).is_seated(); }, 60));
    hold(bob, {character_button_up});
    session.run(900);
    const mm_vec3d start = get_place(), first = get_hull(ada).columns[3].xyz;
    session.run(3600);
    EXPECT_LT(vec3d_distance(get_place(), start), 0.3);
    EXPECT_GT(vec3d_distance(get_hull(ada).columns[3].xyz, first), 300);
    EXPECT_EQ(own(ada).ground.vehicle_id, id);
}

// A ladder leads up to a raised deck. The physics step is in flight when a player takes or leaves it.
TEST_F(cabin_slow, climber_of_a_fast_boat_does_not_fall_behind_the_ladder)
{
    constexpr float cruising_speed = 45;
    constexpr mm_vec3i foot = {0, 1, 3};
    vehicle_design design;
    design.shell({-6, 0, -8}, {6, 20, 12}).fill({-5, 1, foot.z + 1}, {5, 8, foot.z + 1});
    design.fill({-5, 8, foot.z + 2}, {5, 8, 11});
    for (int y = foot.y; y <= 8; ++y)
        design.add("ladder", {foot.x, y, foot.z}).turn("1,0,0,0,0,-1,0,1,0");
    const mm_vec3d start = origin + mm_vec3d{300, 300, 0};
    const uint32_t id = session.place_vehicle(make_rigid_transform(start, {}), design.to_xml());
    float speed = 0;
    session.after_server_step = [&]
    {
        if (const c_scene_vehicle* const boat = server.local_vehicles->find_vehicle(id))
        {
            server.physics->set_linear_velocity(boat->bodies[0]->physics_object, {0, 0, speed});
            server.physics->set_angular_velocity(boat->bodies[0]->physics_object, {});
        }
    };
    for (int i = 0; i < 2; ++i) // the boat is loaded after the first time
    {
        ada.ask<c_client_to_server_request_teleport>(start + mm_vec3d{0, 1.2, 0});
        ASSERT_TRUE(session.run_until_loaded(id));
        session.run(60);
    }
    for (; speed < cruising_speed; speed += 0.2f)
        session.run(1);
    ASSERT_EQ(own(ada).ground.vehicle_id, id);

    const auto get_place = [&]
    {
        return mat4d_inverse_transform_point(scene_of(ada).local_vehicles->find_vehicle(id)->transform,
                                             own(ada).get_position());
    };
    ada.ask<c_client_to_server_request_attach_to_ladder>(id_of(ada), c_component_address{id, 0, foot}, -1);
    ASSERT_TRUE(session.run_until([&] { return own(ada).is_on_ladder(); }, 60));
    const double first = get_place().z;
    session.run(30);
    const double held = get_place().z;
    EXPECT_NEAR(first, held, 0.1);
    own(ada).set_look({});
    hold(ada, {character_button_up});
    ASSERT_TRUE(session.run_until([&] { return !own(ada).is_on_ladder(); }, 300));
    EXPECT_NEAR(get_place().z, held, 0.1);
    session.run(60);
    EXPECT_EQ(own(ada).ground.vehicle_id, id);
    EXPECT_GT(get_place().z, (foot.z + 1) * 0.25);
}

// In the first round somebody is near, so that the character falls into the sea. In the second one it is
// unloaded. In the third one the player leaves with the server.
TEST(returning_players_slow, are_ashore_if_the_boat_that_they_left_at_sea_is_gone)
{
    simulated_session session{60, 0, e_test_world::islands};
    const mm_vec3d sea = {-700, 0.5, -900}, deck = sea + mm_vec3d{1, 2, 0}, land = {0, 3, -43};
    const auto start = [&](uint64_t account) -> simulated_machine& { return shared_world::join(session, account); };
    simulated_machine& ada = start(11);
    for (int round = 1; round <= 3; ++round)
    {
        simulated_machine& bob = start(12);
        bob.ask<c_client_to_server_request_teleport>(deck);
        ada.ask<c_client_to_server_request_teleport>(round == 1 ? sea + mm_vec3d{20, 0, 0} : land);
        session.run(120);
        const uint32_t boat = session.place_vehicle(make_rigid_transform(sea, {}),
                                                    vehicle_design().shell({-8, -1, -8}, {8, 2, 8}).to_xml());
        ASSERT_TRUE(session.run_until([&] { return shared_world::scene_of(bob).local_vehicles->find_vehicle(boat); }));
        bob.ask<c_client_to_server_request_teleport>(deck);
        ASSERT_TRUE(session.run_until([&] { return shared_world::own(bob).ground.vehicle_id == boat; }, 300));
        session.run(30);
        if (round == 3)
        {
            session.server.save();
            session.restart_server();
        }
        else
            session.stop_client(bob);
        session.run(1200);
        session.server.application.scene->vehicles->find_record(boat)->request_removal();
        session.run(300);

        simulated_machine& returning = start(12);
        session.run(60);
        const mm_vec3d place = shared_world::own(returning).get_position();
        EXPECT_GT(vec3d_distance(place, sea), 300) << place.x << ", " << place.y << ", " << place.z;
        EXPECT_EQ(shared_world::own(returning).submersion, 0);
        session.stop_client(returning);
        session.run(60);
    }
}

TEST_F(aboard, camera_behind_the_helm_stays_above_the_waves)
{
    board(ada);
    ada.ask<c_client_to_server_request_attach_character_to_seat>(id_of(ada), c_component_address{id, 0, seat_voxel});
    ASSERT_TRUE(session.run_until([&] { return own(ada).is_seated(); }, 120));
    get_difficulty_settings().third_person_vehicle = own(ada).third_person_view = true;
    c_local_player& player = *ada.application.simulation->game_logic.local_player;
    const auto place_camera = [&](float pitch)
    {
        player.camera_distance = 10;
        player.camera_rotation = mat3_from_euler(pitch, 0, 0);
        session.run(1);
        c_camera_controller camera;
        camera.vehicle_camera_mode = e_third_person_camera_mode::free;
        camera.set_parameters({.anchor = player.view.transform,
                               .previous_anchor = player.view.transform,
                               .max_distance = player.view.free_distance,
                               .max_drop = player.view.max_camera_drop,
                               .is_in_seat = true,
                               .is_third_person = true});
        camera.yaw = 0;
        camera.pitch = pitch;
        for (int frame = 0; frame < 60; ++frame)
            camera.update(1 / 60.0f, false);
        camera.update_cameras(1, 1);
        return camera.view_camera.transform.columns[3].xyz;
    };
    for (const float pitch : {-1.2f, -0.7f, -0.3f}) // upward
        for (int wave = 0; wave < 20; ++wave)
        {
            session.run(15);
            const mm_vec3d place = place_camera(pitch);
            EXPECT_GT(place.y, scene_of(ada).ocean->get_surface_height(place)) << pitch;
            EXPECT_NEAR(vec3d_distance(place, own(ada).get_head_position()), 10, 0.5) << "inside the hull";
        }
    EXPECT_NEAR(vec3d_distance(place_camera(0.5f), own(ada).get_head_position()), 10, 0.5);

    ada.ask<c_client_to_server_request_detach_character_from_seat>(id_of(ada));
    teleport(ada, mooring + mm_vec3d{30, -10, 0});
    session.run(5);
    EXPECT_EQ(player.view.max_camera_drop, FLT_MAX) << "a diver looks up from below";
}

TEST_F(shared_world, view_from_a_seat_that_has_tipped_over_stays_above_the_ground)
{
    struct pose
    {
        const char *name, *rotation;
        double height; // of the eyes above the ground
        bool is_view_moved;
    };
    constexpr double seat_height = 0.5, clearance = 0.2;
    const c_local_view& view = ada.application.simulation->game_logic.local_player->view;
    double x = 0;
    for (const pose& pose : {pose{"upright", "1,0,0,0,1,0,0,0,1", seat_height + 0.74, false},
                             pose{"on its side", "0,1,0,-1,0,0,0,0,1", seat_height, false},
                             pose{"upside down", "-1,0,0,0,-1,0,0,0,1", clearance, true}})
    {
        const mm_vec3d place = origin + mm_vec3d{x += 5, seat_height, 0};
        const uint32_t id =
            session.place_vehicle(make_rigid_transform(place, {}),
                                  vehicle_design().add("seat", {}).turn(pose.rotation).make_static().to_xml());
        ASSERT_TRUE(session.run_until_loaded(id));
        teleport(ada, place + mm_vec3d{0, 0.5, -2});
        ada.ask<c_client_to_server_request_attach_character_to_seat>(id_of(ada), c_component_address{id, 0, {}});
        ASSERT_TRUE(session.run_until([&] { return own(ada).is_seated(); }, 120)) << pose.name;
        session.run(5);
        const mm_vec3d head = own(ada).get_head_position(), eyes = view.transform.columns[3].xyz;
        EXPECT_NEAR(eyes.y - origin.y, pose.height, 0.01) << pose.name;
        EXPECT_EQ(eyes != head, pose.is_view_moved) << pose.name;
        EXPECT_NEAR(std::hypot(eyes.x - head.x, eyes.z - head.z), 0, 0.01) << pose.name;
        const double tilt = pose.is_view_moved ? 1 : own(ada).transform.columns[1].xyz.y;
        EXPECT_NEAR(view.transform.columns[1].xyz.y, tilt, 0.01) << pose.name;
        ada.ask<c_client_to_server_request_detach_character_from_seat>(id_of(ada));
        ASSERT_TRUE(session.run_until([&] { return !own(ada).is_seated(); }, 120)) << pose.name;
    }
}
