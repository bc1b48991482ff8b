// Loose objects and small vehicles that a player moves by hand.
#include "serialisation/characters/item_definition.h"
#include "server/player/interaction_session.h"
#include "vehicle/components/machinery/plants/machinery_groups.h"
#include "vehicle/components/machinery/plants/steam.h"
#include "world_objects/movables/scene_object_movable.h"

namespace
{
struct carrying : interaction
{
    void walk(const mm_vec3d& target)
    {
        face(ada, target);
        hold(ada, {character_button_up});
        ASSERT_TRUE(session.run_until([&] { return vec3d_distance(own(ada).get_position(), target) < 1.2; }, 900));
        hold(ada, {});
        session.run(60);
    }
};
using carrying_slow = carrying;
} // namespace

TEST_F(carrying_slow, a_crate_goes_with_its_carrier_and_flies_when_thrown)
{
    constexpr e_dynamic_object_type small_crate{38}; // 20 kg
    const uint32_t crate_id =
        server.dynamics->spawn_object(make_rigid_transform(origin + mm_vec3d{0, 0.3, 1.8}, {}), small_crate)->id;
    ASSERT_TRUE(session.run_until(
        [&]
        {
            return std::ranges::all_of(machines, [&](auto* machine)
                                       { return scene_of(*machine).dynamics->find_live_object(crate_id) != nullptr; });
        },
        300));
    const auto position_on = [&](simulated_machine& machine)
    { return scene_of(machine).dynamics->find_live_object(crate_id)->get_position(); };
    session.run(60);

    EXPECT_TRUE(player.look_at(position_on(ada)).starts_with(player.keys + "Pick Up")) << player.tooltip.text.c_str();
    player.tap(action_interact_right);
    EXPECT_EQ(ada_on_server().action_state, e_character_action::carrying_object);
    EXPECT_TRUE(player.tooltip.hands_busy);
    walk(origin + mm_vec3d{0, 0.8, 8});
    for (simulated_machine* const machine : machines)
        EXPECT_LT(vec3d_distance(position_on(*machine), own(ada).get_position()), 3);

    const mm_vec3d before = position_on(session.server);
    player.key(action_interact_right, true, 130);
    player.key(action_interact_right, false, 120);
    for (simulated_machine* const machine : machines)
    {
        EXPECT_EQ(copy_on(*machine, id_of(ada)).action_state, e_character_action::free);
        EXPECT_GT(vec3d_distance(position_on(*machine), before), 3);
        EXPECT_LT(vec3d_distance(position_on(*machine), position_on(session.server)), 0.3);
    }
}

TEST_F(carrying_slow, a_cart_follows_its_handle_until_the_player_leaves)
{
    constexpr mm_vec3i handle = {0, 1, 0};
    place(vehicle_design().add("handle", handle).fill({0, 0, 0}, {1, 0, 1}));
    session.run(60);
    look_at(handle);
    player.tap(action_interact_right);
    ASSERT_NE(ada_on_server().handle_1, nullptr);
    EXPECT_TRUE(ada_on_server().grip_flag_1);
    walk(origin + mm_vec3d{0, 0.8, -10});
    for (simulated_machine* const machine : machines)
    {
        const mm_vec3d cart =
            get_component(*scene_of(*machine).local_vehicles->find_vehicle(id), handle).get_world_position();
        EXPECT_LT(vec3d_distance(cart, own(ada).get_position()), 3);
    }

    teleport(ada, origin + mm_vec3d{20, 1, 0});
    session.run(10);
    for (simulated_machine* const machine : machines)
    {
        EXPECT_EQ(copy_on(*machine, id_of(ada)).handle_1, nullptr);
        EXPECT_FALSE(copy_on(*machine, id_of(ada)).record->attach_state.vehicle_handle_right.is_attached);
    }
}

TEST_F(carrying, hostile_items_leave_a_hopper_as_it_was)
{
    constexpr mm_vec3i hopper = {0, 0, 0}, hook = {5, 0, 0};
    build(vehicle_design().add("coal_hopper", hopper).add("rope_hook", hook));
    auto& store = on_server<c_scene_vehicle_component_steam>(hopper);
    const std::vector<int32_t> before(std::begin(store.coal_island->amount), std::end(store.coal_island->amount));
    const c_component_address hopper_address{id, 0, hopper}, hook_address{id, 0, hook};
    const c_item_data coal = {.item = c_item_data::inventory_equipment_coal, .uses = 1'000'000'000};

    bob.ask<c_client_to_server_request_sync_item_slot>(1, coal);
    for (const bool takes_out : {false, true})
    {
        queue_load_coal(bob.network->requests, hopper_address, 1, coal, takes_out);
        queue_load_coal(bob.network->requests, hopper_address, -1, coal, takes_out);
    }
    bob.ask<c_client_to_server_request_use_vehicle_inventory>(-1, hopper_address, coal);
    bob.ask<c_client_to_server_request_set_active_inventory_slot>(-1);
    const c_item_data rope = {.item = c_item_data::inventory_equipment_rope, .uses = -7};
    for (const bool attaches : {true, true, false})
        queue_use_rope_hook(bob.network->requests, hook_address, 2, rope, attaches);
    session.run(60);

    EXPECT_TRUE(std::ranges::equal(store.coal_island->amount, before));
    EXPECT_EQ(ada.get_player_ids().size(), 2u);
    EXPECT_LT(copy_on(ada, id_of(bob)).record->inventory.active_item_index, c_character_inventory::slot_count);
}

TEST_F(carrying_slow, welding_torch_joins_two_rods_and_cuts_them_again)
{
    // Two rods of 10 m lie on the floor in line, with their ends in front of the player.
    const auto add_rod = [&](double x)
    {
        mm_mat4d transform = make_rigid_transform(origin + mm_vec3d{x, 0.13, 1.2}, {});
        mat4d_set_rotation_euler(transform, 0, pi / 2, 0);
        return server.dynamics->spawn_object(transform, e_dynamic_object_type::drill_rod)->id;
    };
    const uint32_t rods[] = {add_rod(-5.05), add_rod(5.05)};
    const auto get_lengths = [&](simulated_machine& machine)
    {
        std::vector<uint32_t> lengths;
        for (const auto& object : scene_of(machine).dynamics->objects)
        {
            if (object->type == e_dynamic_object_type::drill_rod && object->live && !object->is_marked_for_removal())
                lengths.push_back(object->drill_segments);
        }
        return lengths;
    };
    ASSERT_TRUE(session.run_until([&] { return get_lengths(ada).size() == std::size(rods); }, 300));
    ada.ask<c_client_to_server_request_sync_item_slot>(c_character_inventory::large_slot,
                                                       make_full_item(c_item_data::inventory_equipment_welding_torch));
    session.run(10);
    while (own(ada).record->inventory.get_active_item().item != c_item_data::inventory_equipment_welding_torch)
        player.key(action_equipment_cycle_next, true, 10);

    player.look_at(origin + mm_vec3d{0.1, 0.2, 1.2});
    for (const std::vector<uint32_t>& expected : {std::vector{2u}, {1u, 1u}})
    {
        player.key(action_equipment_use, true, 200); // holding the key doesn't cut the new joint
        player.key(action_equipment_use, false, 30);
        for (simulated_machine* const machine : machines)
            EXPECT_EQ(get_lengths(*machine), expected);
    }
}
