// Two players who use the same thing in the same tick.
#include "server/player/interaction_session.h"
#include "vehicle/components/crew/inventory.h"
#include "vehicle/components/crew/seat.h"
#include "vehicle/components/propulsion/doors/door_manual.h"
#include "world_objects/ropes/ropes.h"

namespace
{
struct shared_machine : interaction
{
    shared_machine() { teleport(bob, origin + mm_vec3d{1, 1, 0}); }

    template <class type> const type& on(simulated_machine& machine, const mm_vec3i& voxel)
    {
        return get_component<type>(*scene_of(machine).local_vehicles->find_vehicle(id), voxel);
    }
    // Both look at the points and press the key.
    void use_together(const mm_vec3d& adas_point, const mm_vec3d& bobs_point, e_input_action action)
    {
        player.look_at(adas_point);
        bobs_controls.look_at(bobs_point);
        for (const bool is_down : {true, false})
        {
            player.post(c_event_game_to_logic_key_action{static_cast<int32_t>(action), is_down});
            bobs_controls.key(action, is_down, is_down ? 5 : 60);
        }
    }
    void use_together(const mm_vec3i& voxel, e_input_action action)
    {
        const mm_vec3d point = on_server(voxel).get_world_position();
        use_together(point, point, action);
    }
    static uint32_t count_carried(simulated_machine& machine, uint32_t character, c_item_data::e_item item)
    {
        return static_cast<uint32_t>(
            std::ranges::count(copy_on(machine, character).record->inventory.slots, item, &c_item_data::item));
    }
    // Counts the item in the hands of both, in the locker and on the ground.
    uint32_t count_all(simulated_machine& machine, const mm_vec3i* locker, c_item_data::e_item item)
    {
        uint32_t count = count_carried(machine, id_of(ada), item) + count_carried(machine, id_of(bob), item);
        if (locker)
            count += on<c_scene_vehicle_component_inventory>(machine, *locker).item_data.item == item;
        for (const c_pseudo_object* const object : scene_of(machine).dynamics->live_objects)
            count += object->type == e_dynamic_object_type::item && object->item.item == item;
        return count;
    }

    player_controls bobs_controls{session, bob};
};
} // namespace

TEST_F(shared_machine, one_item_in_a_locker_or_on_the_ground_goes_to_one_of_them)
{
    constexpr mm_vec3i locker = {0, 0, 0};
    constexpr c_item_data::e_item kit = c_item_data::inventory_equipment_first_aid;
    build(vehicle_design().add("inventory_equipment_first_aid", locker));
    use_together(locker, action_interact_left);
    for (simulated_machine* const machine : machines)
    {
        EXPECT_EQ(count_all(*machine, &locker, kit), 1u);
        EXPECT_EQ(on<c_scene_vehicle_component_inventory>(*machine, locker).item_data.item,
                  c_item_data::inventory_none);
    }

    // One holds it and stores it again while the other one reaches for it.
    use_together(locker, action_interact_left);
    for (simulated_machine* const machine : machines)
        EXPECT_EQ(count_all(*machine, &locker, kit), 1u);

    c_pseudo_object& flare = *server.dynamics->spawn_object(make_rigid_transform(origin + mm_vec3d{0.5, 0.2, -1.2}, {}),
                                                            e_dynamic_object_type::item);
    flare.item = make_full_item(c_item_data::inventory_equipment_flare);
    const uint32_t flare_id = flare.id;
    ASSERT_TRUE(session.run_until(
        [&]
        {
            return std::ranges::all_of(machines, [&](auto* machine)
                                       { return scene_of(*machine).dynamics->find_live_object(flare_id) != nullptr; });
        },
        600));
    session.run(60);
    const mm_vec3d lying = server.dynamics->find_live_object(flare_id)->get_position();
    use_together(lying, lying, action_interact_left);
    for (simulated_machine* const machine : machines)
    {
        EXPECT_EQ(count_all(*machine, nullptr, c_item_data::inventory_equipment_flare), 1u);
        EXPECT_EQ(scene_of(*machine).dynamics->find_live_object(flare_id), nullptr);
    }
}

TEST_F(shared_machine, two_items_stored_in_one_locker_are_both_kept)
{
    constexpr mm_vec3i locker = {0, 0, 0};
    build(vehicle_design().add("inventory_small", locker));
    struct
    {
        c_item_data::e_item adas, bobs;
    } const rows[] = {{c_item_data::inventory_equipment_compass, c_item_data::inventory_equipment_flashlight},
                      {c_item_data::inventory_equipment_flare, c_item_data::inventory_equipment_flare}};
    for (const auto& [adas, bobs] : rows)
    {
        for (const auto& [machine, item, controls] :
             {std::tuple{&ada, adas, &player}, std::tuple{&bob, bobs, &bobs_controls}})
        {
            machine->ask<c_client_to_server_request_sync_item_slot>(2, make_full_item(item));
            session.run(10);
            for (int i = 0; i < 11 && own(*machine).record->inventory.get_active_item().item != item; ++i)
                controls->key(action_equipment_cycle_next, true, 10);
            ASSERT_EQ(own(*machine).record->inventory.get_active_item().item, item);
        }
        use_together(locker, action_interact_left);
        for (simulated_machine* const machine : machines)
        {
            EXPECT_EQ(count_all(*machine, &locker, adas), adas == bobs ? 2u : 1u) << adas;
            EXPECT_EQ(count_all(*machine, &locker, bobs), adas == bobs ? 2u : 1u) << bobs;
        }
        EXPECT_NE(on<c_scene_vehicle_component_inventory>(session.server, locker).item_data.item,
                  c_item_data::inventory_none);

        // Empties their hands and the locker for the next row.
        for (simulated_machine* const machine : {&ada, &bob})
        {
            machine->ask<c_client_to_server_request_sync_item_slot>(2, c_item_data());
            session.run(10);
        }
        use_together(locker, action_interact_left);
        for (simulated_machine* const machine : {&ada, &bob})
            for (int32_t slot = 1; slot < 10; ++slot)
                machine->ask<c_client_to_server_request_sync_item_slot>(slot, c_item_data());
        session.run(30);
    }
}

TEST_F(shared_machine, one_seat_takes_one_of_them)
{
    constexpr mm_vec3i seat = {2, -2, 0};
    build(vehicle_design().add("seat", seat));
    use_together(seat, action_use_seat);
    const bool has_ada = ada_on_server().is_seated();
    EXPECT_NE(has_ada, copy_on(session.server, id_of(bob)).is_seated());
    for (simulated_machine* const machine : machines)
    {
        EXPECT_EQ(copy_on(*machine, id_of(ada)).is_seated(), has_ada);
        EXPECT_EQ(copy_on(*machine, id_of(bob)).is_seated(), !has_ada);
        const auto* const occupant = on<c_scene_vehicle_component_seat>(*machine, seat).character;
        ASSERT_TRUE(occupant);
        EXPECT_EQ(occupant->record->id, id_of(has_ada ? ada : bob));
    }
}

TEST_F(shared_machine, all_see_the_same_door)
{
    constexpr mm_vec3i door = {2, 0, 0};
    build(vehicle_design().add("door_manual_small", door));
    for (int i = 0; i < 3; ++i)
    {
        use_together(door, action_interact_left);
        for (simulated_machine* const machine : machines)
            EXPECT_EQ(on<c_scene_vehicle_component_door_manual>(*machine, door).is_open,
                      on<c_scene_vehicle_component_door_manual>(session.server, door).is_open);
    }
}

TEST_F(shared_machine, one_rope_stays_one_rope)
{
    constexpr mm_vec3i first = {-4, 0, 0}, second = {6, 0, 0};
    build(vehicle_design().add("rope_hook", first).add("rope_hook", second));
    take_in_hand(c_item_data::inventory_equipment_rope);
    for (const mm_vec3i& hook : {first, second})
    {
        look_at(hook);
        player.tap(action_equipment_use);
    }
    ASSERT_EQ(server.ropes->active.size(), 1u);
    const auto expect_one = [&]
    {
        const c_rope& rope = *server.ropes->active[0];
        for (simulated_machine* const machine : machines)
        {
            ASSERT_EQ(scene_of(*machine).ropes->active.size(), 1u);
            for (simulated_machine* const holder : {&ada, &bob})
                EXPECT_EQ(scene_of(*machine).ropes->find_held_rope(id_of(*holder)) != nullptr,
                          server.ropes->find_held_rope(id_of(*holder)) != nullptr);
        }
        EXPECT_TRUE(rope.is_held());
    };
    // One end each, at the same moment.
    use_together(on_server(first).get_world_position(), on_server(second).get_world_position(), action_interact_left);
    expect_one();
}
