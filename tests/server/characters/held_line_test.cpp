// Ropes between a boat and a player's hand.
#include "physics/physics_scene_object.h"
#include "scene/events/logic_to_game_events.h"
#include "server/characters/shared_world.h"
#include "support/vehicle_rig.h"
#include "world_objects/ropes/ropes.h"

namespace
{

struct held_line : shared_world
{
    static constexpr mm_vec3d quay = {origin.x, 0, origin.z + 300}; // its edge; the sea is in the direction of z
    static constexpr mm_vec3i hook_voxel = {0, 3, 0};
    enum rope_setting // of the item
    {
        as_needed = 0,
        two_meters = 2,
        eight_meters = 4
    };

    held_line()
    {
        session.server.ask<c_client_to_server_request_set_weather_parameters>(0.0f, 0.0f, /*wind*/ 0.0f);
        for (simulated_machine* const machine : machines)
            scene_of(*machine).physics->create_box(quay - mm_vec3d{0, 1, 30}, {30, 2, 30}, 0, 0, 0, false, false);
    }

    // A raft of 0.7 t, 3 by 6 m.
    void add_boat(double distance)
    {
        vehicle_design design;
        design.add("rope_hook", hook_voxel).shell({-6, 0, -12}, {6, 2, 12});
        boat = session.place_vehicle(make_rigid_transform(quay + mm_vec3d{0, 0, distance}, {}), design.to_xml());
        ASSERT_TRUE(session.run_until_loaded(boat));
        session.run(120);
    }
    mm_physics_scene_object& hull() const
    {
        return *server.local_vehicles->find_vehicle(boat)->bodies[0]->physics_object;
    }
    mm_vec3d get_boat_position() const { return hull().transform.columns[3].xyz - quay; }

    void take_rope(const mm_vec3d& position, rope_setting setting)
    {
        teleport(ada, position);
        session.run(30);
        const c_item_data item = {.item = c_item_data::inventory_equipment_rope, .uses = setting};
        for (simulated_machine* const machine : machines)
        {
            c_character_inventory& items = copy_on(*machine, id_of(ada)).record->inventory;
            items.slots[c_character_inventory::large_slot] = item;
            items.active_item_index = c_character_inventory::large_slot;
        }
        ada.ask<c_client_to_server_request_use_rope_hook>(c_component_address{boat, 0, hook_voxel},
                                                          static_cast<int32_t>(c_character_inventory::large_slot), item,
                                                          true);
        ASSERT_TRUE(session.run_until([&] { return count_ropes() == machines.size(); }, 60));
    }
    void take_rope_ashore(rope_setting setting) { take_rope(quay + mm_vec3d{0, 2, -1}, setting); }
    size_t count_ropes() const // on all machines
    {
        return static_cast<size_t>(
            std::ranges::count_if(machines, [&](simulated_machine* machine)
                                  { return scene_of(*machine).ropes->find_held_rope(id_of(ada)); }));
    }
    // Runs for some seconds while a force in newtons acts on the boat.
    void push_boat(int seconds, const mm_vec3& force)
    {
        for (int tick = 0; tick < seconds * 60; ++tick, session.run(1))
            server.physics->set_impulse(&hull(), force, {}, true);
    }

    uint32_t boat = 0;
};

} // namespace

TEST_F(held_line, boat_under_power_tears_its_rope_out_of_the_hand)
{
    std::vector<mm_string> notes;
    ada.application.on_logic_to_game_event = [&](const c_event_logic_to_game& event)
    {
        if (const auto* const note = event.get_if<c_event_logic_to_game_notification>())
            notes.push_back(note->text);
    };
    add_boat(5);
    for (const auto& [setting, seconds] : {std::pair(eight_meters, 3), {as_needed, 7}})
    {
        notes.clear();
        take_rope_ashore(setting);
        push_boat(seconds, {0, 0, 6000});
        EXPECT_GT(hull().linear_velocity.z, 6);
        EXPECT_EQ(count_ropes(), 0u);
        EXPECT_EQ(notes, std::vector<mm_string>{"It was torn out of your hands: the other end is too far away."});
        EXPECT_NEAR(own(ada).get_position().z, quay.z - 1, 0.5);
        server.physics->set_transform(&hull(), make_rigid_transform(quay + mm_vec3d{0, 0.2, 5}, {}));
        server.physics->set_linear_velocity(&hull(), {});
        session.run(60);
    }
}

TEST_F(held_line, stops_a_drifting_boat_and_hauls_it_to_the_quay_at_a_walking_pace)
{
    add_boat(12);
    take_rope_ashore(as_needed);
    server.physics->set_linear_velocity(&hull(), {0, 0, 1});
    double farthest = 0;
    float top_speed = 0;
    EXPECT_TRUE(session.run_until(
        [&]
        {
            farthest = std::max(farthest, get_boat_position().z);
            top_speed = std::max(top_speed, -hull().linear_velocity.z);
            return get_boat_position().z < 4;
        },
        1500));
    EXPECT_LT(farthest, 14);
    EXPECT_LT(top_speed, 1.5f);
    EXPECT_EQ(count_ropes(), machines.size());
}

TEST_F(held_line, tows_a_boat_by_walking_away)
{
    add_boat(6);
    take_rope_ashore(eight_meters);
    face(ada, own(ada).get_position() - mm_vec3d{0, 0, 100});
    hold(ada, {character_button_up});
    EXPECT_TRUE(session.run_until([&] { return get_boat_position().z < 4; }, 900));
    EXPECT_EQ(count_ropes(), machines.size());
    EXPECT_LT(vec3d_distance(own(ada).get_position(), hull().transform.columns[3].xyz), 10);
}

TEST_F(held_line, does_not_drive_the_boat_that_its_holder_stands_on)
{
    add_boat(30);
    take_rope(hull().transform.columns[3].xyz + mm_vec3d{0, 1.5, 1.5}, two_meters);
    const mm_vec3d start = get_boat_position();
    face(ada, own(ada).get_position() + mm_vec3d{0, 0, 100});
    hold(ada, {character_button_up}); // until the rope is taut
    session.run(600);
    EXPECT_EQ(own(ada).ground.vehicle_id, boat);
    EXPECT_LT(vec3d_distance(get_boat_position(), start), 1);
}

TEST_F(held_line, lifts_a_person_but_no_person_lifts_a_boat)
{
    add_boat(5);
    take_rope_ashore(eight_meters);
    for (int tick = 0; tick < 480; ++tick, session.run(1)) // as a modified client may
        own(ada).set_velocity(*scene_of(ada).physics, {0, 2, 0});
    EXPECT_LT(get_boat_position().y, 0.5);

    take_rope_ashore(eight_meters);
    const auto climb = [&] { return mm_vec3{0, 10 + 3 * (2 - hull().linear_velocity.y), 0} * hull().mass; };
    for (int tick = 0; tick < 600; ++tick)
    {
        server.physics->set_impulse(&hull(), climb(), {}, true);
        session.run(1);
    }
    EXPECT_GT(get_boat_position().y, 15);
    EXPECT_GT(own(ada).get_position().y, 5);
    EXPECT_EQ(count_ropes(), machines.size());
}

TEST_F(held_line, wreck_drags_nobody_down_a_beach)
{
    constexpr float slope = 0.45f;
    const mm_vec3d beach = quay + mm_vec3d{100, 20, 0}, wreck = beach + mm_vec3d{0, -4, 14};
    mm_mat4d ground;
    mat4d_set_rotation_x(ground, slope);
    ground.columns[3].xyz = beach;
    for (simulated_machine* const machine : machines)
    {
        mm_physics_scene& physics = *scene_of(*machine).physics;
        physics.set_transform(physics.create_box(beach, {4, 1, 30}, 0, 0, 0, false, false), ground);
        physics.create_box(wreck - mm_vec3d{0, 1, 0}, {4, 1, 4}, 0, 0, 0, false, false);
    }
    add_boat(40);
    server.physics->set_transform(&hull(), make_rigid_transform(wreck + mm_vec3d{0, 0.2, 0}, {}));
    session.run(120);
    take_rope(beach + mm_vec3d{0, 2.5, 0}, as_needed);
    const double start = own(ada).get_position().z;
    session.run(600);
    EXPECT_EQ(count_ropes(), machines.size());
    EXPECT_NEAR(own(ada).get_position().z, start, 0.3);
}
