#include <gmock/gmock.h>

#include "audio/audio_environment_manager.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "environment/particles/water_trails.h"
#include "game/characters/local_player.h"
#include "game/interaction/interaction_rules.h"
#include "game/interaction/listener.h"
#include "game_states/simulation/simulation_actions.h"
#include "network/events/interface_events.h"
#include "scene/objects/area_objects.h"
#include "scene/objects/marker_objects.h"
#include "scene/sky_state.h"
#include "serialisation/characters/item_definition.h"
#include "serialisation/game_data.h"
#include "server/input/menu_controller.h"
#include "server/islands/island_for_sale.h"
#include "server/player/interaction_session.h"
#include "support/run_until.h"
#include "support/sample_file.h"
#include "support/test_addon.h"
#include "support/turned.h"
#include "tiles/definition/tile_definition.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_streaming_manager.h"
#include "ui/screens/map/mission_map.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/components/crew/button.h"
#include "vehicle/components/crew/inventory.h"
#include "vehicle/components/crew/seat.h"
#include "vehicle/components/propulsion/doors/door_manual.h"
#include "world_objects/ropes/ropes.h"
#include "world_objects/weapons/projectiles.h"

namespace
{
using interaction_slow = interaction;

// One player on the start island.
struct island_interaction_slow : testing::Test
{
    island_interaction_slow()
    {
        EXPECT_TRUE(session.run_until([&] { return tile.is_simulating(); }));
    }
    simulated_machine& join_player()
    {
        put_start_island_up_for_sale(*session.server.application.scene);
        simulated_machine& client = session.start_client(11);
        const auto is_spawned = [&] { return client.application.scene->get_local_character() != nullptr; };
        EXPECT_TRUE(session.run_until(is_spawned));
        client.application.scene->is_local_appearance_ready = true;
        EXPECT_TRUE(session.run_until([&] { return shared_world::is_playing(client); }));
        return client;
    }

    simulated_session session{60, 0, e_test_world::islands};
    simulated_machine& ada = join_player();
    const c_scene& seen = *ada.application.scene;
    player_controls player{session, ada};
    c_pseudo_data_tile& tile = *seen.tiles->find_tile_at(shared_world::own(ada).get_position());
};
} // namespace

TEST_F(interaction, opens_a_door_presses_a_button_and_empties_a_locker)
{
    constexpr mm_vec3i door = {0, 0, 0}, button = {4, 0, 0}, locker = {-5, 0, 0};
    build(vehicle_design()
              .add("door_manual_small", door)
              .add("button_push", button, "custom_name='Horn'")
              .add("inventory_equipment_first_aid", locker));

    EXPECT_EQ(look_at(button), player.keys + "\nHorn");
    player.key(action_interact_right, true, 15);
    EXPECT_TRUE(on_server<c_scene_vehicle_component_button>(button).is_pressed);
    EXPECT_EQ(player.tooltip.text, player.label(action_interact_left) + " \nHorn");
    EXPECT_TRUE(player.tooltip.hands_busy);
    player.key(action_interact_left, true, 5);
    player.key(action_interact_right, false, 15);
    EXPECT_TRUE(on_server<c_scene_vehicle_component_button>(button).is_pressed);
    player.key(action_interact_left, false, 15);
    EXPECT_FALSE(on_server<c_scene_vehicle_component_button>(button).is_pressed);

    EXPECT_EQ(look_at(locker), player.keys + "Equip First Aid Kit\n<2>x<2>4");
    player.tap(action_interact_left);
    EXPECT_EQ(on_server<c_scene_vehicle_component_inventory>(locker).item_data.item, c_item_data::inventory_none);
    EXPECT_TRUE(std::ranges::any_of(ada_on_server().record->inventory.slots, [](const c_item_data& item)
                                    { return item.item == c_item_data::inventory_equipment_first_aid; }));

    EXPECT_EQ(look_at(door), player.keys + "\n Open");
    player.tap(action_interact_right);
    EXPECT_TRUE(on_server<c_scene_vehicle_component_door_manual>(door).is_open);

    EXPECT_EQ(player.look_at(origin + mm_vec3d{0, 1, -5}), "");
}

TEST_F(interaction, prompt_names_damage_until_it_is_repaired)
{
    constexpr mm_vec3i button = {0, 0, 0}, gate = {4, 0, 0};
    build(vehicle_design().add("button_push", button, "custom_name='Horn'").add("gate_not", gate));
    for (const mm_vec3i& voxel : {button, gate})
    {
        const std::string intact = look_at(voxel);
        auto& seen = get_component<c_scene_vehicle_component_base>(
            *ada.application.scene->local_vehicles->find_vehicle(id), voxel);
        seen.set_damage(2);
        EXPECT_EQ(look_at(voxel), intact + "\n<3>Needs repair with a Welding Torch");
        seen.set_damage(0);
        EXPECT_EQ(look_at(voxel), intact);
    }
}

TEST_F(interaction, torch_shows_how_damaged_a_block_still_is)
{
    constexpr mm_vec3i block = {};
    build(vehicle_design().add("01_block", block));
    get_component<c_scene_vehicle_component_base>(*ada.application.scene->local_vehicles->find_vehicle(id), block)
        .set_damage(28);
    EXPECT_EQ(look_at(block), "");
    take_in_hand(c_item_data::inventory_equipment_underwater_welding_torch);
    EXPECT_EQ(look_at(block), "Damaged: 56%");
}

TEST_F(interaction, prompt_of_a_door_that_no_hand_opens_names_what_does)
{
    constexpr mm_vec3i hatch = {0, 0, 0}, hatch_frame = {2, 0, 0}, hatch_corner = {-2, 0, -2}, button = {0, 0, 8},
                       gate = {2, 0, 8}, helm = {6, 0, 8}, valve = {-4, 0, 0}, loose_valve = {-6, 0, 0},
                       automatic_valve = {4, 0, 0}, lamp = {6, 0, 0}, shared_valve = {8, 0, 0};
    vehicle_design design;
    design.add("fluid_valve", shared_valve);
    for (int32_t i = 0; const char* const name : {"Bow", "Bow", "Stern", "Bridge", "Engine Room"})
    {
        const mm_vec3i place = {8, 0, 4 + 2 * i++};
        design.add("button_toggle", place, std::string("custom_name='") + name + "'")
            .link(place, shared_valve, e_logic_node_type::on_off);
    }
    build(design.add("hatch", hatch)
              .add("button_toggle", button, "custom_name='Deck'")
              .add("gate_not", gate)
              .add("seat", helm, "custom_name='Helm'")
              .add("fluid_valve", valve)
              .add("fluid_valve", loose_valve)
              .add("fluid_valve", automatic_valve)
              .add("gate_not", {4, 0, 8})
              .add("light_small", lamp)
              .link(button, gate + mm_vec3i{0, 0, 1}, e_logic_node_type::on_off)
              .link(gate, hatch_corner, e_logic_node_type::on_off)
              .link(helm, valve, e_logic_node_type::on_off)
              .link({4, 0, 8}, automatic_valve, e_logic_node_type::on_off)
              .link(button, lamp, e_logic_node_type::on_off));
    EXPECT_THAT(look_at(hatch_frame), testing::EndsWith("\n<0>Controlled by: Deck"));
    EXPECT_THAT(look_at(valve), testing::EndsWith("\n<0>Controlled by: Helm"));
    EXPECT_THAT(look_at(automatic_valve), testing::EndsWith("\n<0>Works by itself"));
    EXPECT_THAT(look_at(loose_valve), testing::EndsWith("\n<0>Nothing is linked to its inputs"));
    EXPECT_THAT(look_at(shared_valve), testing::EndsWith("\n<0>Controlled by: Bow, Stern, Bridge and others"));
    EXPECT_THAT(look_at(lamp), testing::Not(testing::HasSubstr("Controlled")));
}

TEST_F(interaction, prompts_of_both_halves_of_a_joint_name_the_same_controls)
{
    constexpr mm_vec3i ring = {0, 0, 0}, spring = {8, 0, 0}, helm = {0, 0, 10};
    build(vehicle_design()
              .add("multibody_turret_small_a", ring)
              .add("multibody_suspension_a", spring)
              .add("seat", helm, "custom_name='Helm'")
              .link(helm, ring, e_logic_node_type::number)
              .next_body()
              .add("multibody_turret_small_b", ring + mm_vec3i{0, 1, 0})
              .next_body()
              .add("multibody_suspension_b", spring + mm_vec3i{0, 3, 0}));
    for (const mm_vec3i& half : {ring, ring + mm_vec3i{0, 1, 0}})
        EXPECT_THAT(look_at(half), testing::EndsWith("\n<0>Controlled by: Helm"));
    for (const mm_vec3i& half : {spring, spring + mm_vec3i{0, 3, 0}})
        EXPECT_THAT(look_at(half), testing::Not(testing::HasSubstr("linked")));
}

TEST_F(interaction, opens_a_sliding_hatch)
{
    constexpr mm_vec3i frame = {2, 0, 0};
    build(vehicle_design().add("door_manual_sliding_small", {}));
    EXPECT_EQ(look_at(frame), player.keys + "\n Open");
    player.tap(action_interact_right);
    EXPECT_TRUE(on_server<c_scene_vehicle_component_door_manual_sliding>(frame).is_open);
}

TEST_F(interaction, door_closes_again_for_the_player_if_the_server_refuses_it)
{
    build(vehicle_design().add("door_manual_small", {}));
    on_server<c_scene_vehicle_component_door_manual>({}).open_input.value = true;
    session.run(60);
    auto& door =
        get_component<c_scene_vehicle_component_door_manual>(*scene_of(ada).local_vehicles->find_vehicle(id), {});
    ASSERT_TRUE(door.is_on);
    door.open_input.value = false; // her copy doesn't know about the lock
    look_at(mm_vec3i());
    player.post(c_event_game_to_logic_key_action{action_interact_right, 1});
    EXPECT_TRUE(session.run_until([&] { return door.is_open; }, 20));
    EXPECT_TRUE(session.run_until([&] { return !door.is_open; }, 100));
    EXPECT_FALSE(on_server<c_scene_vehicle_component_door_manual>({}).is_open);
}

TEST_F(interaction, drags_a_lever)
{
    build(vehicle_design().add("button_lever", {}));
    const auto& lever = on_server<c_scene_vehicle_component_button>({});
    const auto look_above_center = [&](double height) {
        player.look_at(lever.get_world_position() + mm_vec3d{0, height, 0});
    };
    EXPECT_THAT(look_at(mm_vec3i()), testing::EndsWith("\nHold and look where to put it"));
    look_above_center(0);
    player.key(action_interact_right, true, 15);
    EXPECT_NEAR(lever.values[0], 0.5, 0.1);
    for (const double height : {0.2, -0.1, 2.0}) // the last one is far above the lever
    {
        look_above_center(height);
        session.run(10);
        EXPECT_NEAR(lever.values[0], min(0.5 + height / 0.625, 1.0), 0.15) << height;
    }
    player.key(action_interact_right, false, 15);
    EXPECT_FALSE(lever.is_pressed);
    EXPECT_EQ(lever.values[0], 1);
}

TEST_F(interaction, locker_names_the_item_that_takes_the_only_slot)
{
    constexpr mm_vec3i rope = {-5, 0, 0}, outfit = {0, 0, 0}, first_aid = {5, 0, 0};
    build(vehicle_design()
              .add("inventory_equipment_rope", rope)
              .add("inventory_outfit_parachute", outfit)
              .add("inventory_equipment_first_aid", first_aid));
    c_character_inventory& inventory = own(ada).record->inventory;
    inventory.slots[c_character_inventory::large_slot].item = c_item_data::inventory_equipment_rifle;
    inventory.slots[c_character_inventory::outfit_slot].item = c_item_data::inventory_outfit_arctic;
    EXPECT_EQ(look_at(rope), "[Inventory Full] Rope\nSelect the Rifle to drop it first");
    EXPECT_THAT(look_at(outfit), testing::EndsWith("\nSelect the Thermal Clothing to take it off first"));
    const std::string drop = player.label(action_equipment_drop);
    inventory.active_item_index = c_character_inventory::large_slot;
    EXPECT_EQ(look_at(rope), "[Inventory Full] Rope\n" + drop + " Drop the Rifle first");
    inventory.active_item_index = c_character_inventory::outfit_slot;
    EXPECT_THAT(look_at(outfit), testing::EndsWith("\n" + drop + " Take off the Thermal Clothing first"));
    EXPECT_THAT(look_at(first_aid), testing::StartsWith(player.keys + "Equip First Aid Kit"));
}

TEST_F(interaction_slow, ties_a_rope_between_two_hooks_and_detaches_it)
{
    constexpr mm_vec3i locker = {0, 0, 0}, first = {-5, 0, 0}, second = {5, 0, 0};
    build(vehicle_design().add("inventory_equipment_rope", locker).add("rope_hook", first).add("rope_hook", second));
    look_at(locker);
    player.tap(action_interact_right);
    for (uint32_t i = 0; i < 11 && own(ada).record->inventory.active_item_index != c_character_inventory::large_slot;
         ++i)
    {
        player.key(action_equipment_cycle_next, true, 10);
    }
    for (const mm_vec3i& hook : {first, second})
    {
        EXPECT_EQ(look_at(hook), player.label(action_equipment_use) + " Attach Rope\nRope Anchor");
        player.tap(action_equipment_use);
    }
    ASSERT_EQ(server.ropes->active.size(), 1u);
    EXPECT_FALSE(server.ropes->active[0]->is_held());

    c_item_data& in_hand = own(ada).record->inventory.slots[c_character_inventory::large_slot];
    in_hand.item = c_item_data::inventory_equipment_fire_extinguisher;
    EXPECT_EQ(look_at(second),
              player.label(action_equipment_drop) + " Drop the Fire Extinguisher to detach the Rope\nRope Anchor");
    in_hand = {};
    EXPECT_EQ(look_at(second), player.keys + "Detach Rope\nRope Anchor");
    player.tap(action_interact_right);
    EXPECT_NE(server.ropes->find_held_rope(id_of(ada)), nullptr);
}

TEST_F(interaction, anchor_of_a_hose_is_occupied_for_the_next_one)
{
    constexpr mm_vec3i first = {-3, 0, 0}, second = {3, 0, 0};
    build(vehicle_design().add("rope_hook_fluid", first).add("rope_hook_fluid", second));
    const std::string name = on_server(first).as_dynamic()->get_name().c_str();
    const std::string drop = player.label(action_equipment_drop) + " ";
    for (const bool is_tied : {false, true})
    {
        take_in_hand(c_item_data::inventory_equipment_hose);
        for (const mm_vec3i& hook : {first, second})
        {
            const std::string offer = player.label(action_equipment_use) + " Attach Hose\n" + name;
            EXPECT_EQ(look_at(hook),
                      is_tied ? name + " Occupied\n" + drop + "Drop this Hose to detach the other one" : offer);
            player.tap(action_equipment_use);
        }
    }
}

TEST_F(interaction, prompt_of_an_anchor_leads_to_a_rope_on_the_ground)
{
    constexpr mm_vec3i hook = {};
    build(vehicle_design().add("rope_hook", hook));
    take_in_hand(c_item_data::inventory_equipment_rope);
    player.tap(action_equipment_drop);
    EXPECT_THAT(look_at(hook), testing::MatchesRegex("Attach the Rope that lies [0-9]+ m .*\nRope Anchor"));
}

TEST_F(interaction, prompt_of_an_anchor_says_what_it_takes_and_what_keeps_it_from_being_untied)
{
    constexpr mm_vec3i hook = {-3, 0, 0}, other = {3, 0, 0}, winch = {0, 0, 3};
    build(vehicle_design().add("rope_hook", hook).add("rope_hook", other).add("rope_hook_winch", winch));
    const std::string attach = player.label(action_equipment_use) + " Attach ", winch_name = "Rope Winch\n<3>No power";
    EXPECT_EQ(look_at(hook), "Attach a Rope from an equipment locker\nRope Anchor");
    EXPECT_EQ(look_at(winch), "Attach a Rope, Hose or Cable from an equipment locker\n" + winch_name);

    take_in_hand(c_item_data::inventory_equipment_hose);
    EXPECT_EQ(look_at(hook), "Attach a Rope from an equipment locker\nRope Anchor");
    EXPECT_EQ(look_at(winch), attach + "Hose\n" + winch_name);
    player.key(action_equipment_cycle_next, true, 10);
    EXPECT_EQ(look_at(winch), "Select Hose to attach it\n" + winch_name);

    server.ropes->add_pending_rope(id, hook, id, other, e_rope_type::rope, 10);
    scene_of(ada).ropes->add_pending_rope(id, hook, id, other, e_rope_type::rope, 10);
    ASSERT_TRUE(session.run_until([&] { return scene_of(ada).ropes->active.size() == 1; }, 100));
    EXPECT_EQ(look_at(hook), "Drop the Hose to detach the Rope\nRope Anchor");
    take_in_hand(c_item_data::inventory_equipment_hose);
    const std::string drop = player.label(action_equipment_drop) + " ";
    EXPECT_EQ(look_at(hook), drop + "Drop the Hose to detach the Rope\nRope Anchor");
    EXPECT_FALSE(player.tooltip.can_interact);
    own(ada).record->inventory.slots[c_character_inventory::large_slot] = {};
    take_in_hand(c_item_data::inventory_equipment_rope);
    EXPECT_EQ(look_at(hook), attach + "Rope\n" + drop + "Drop this Rope to detach the other one\nRope Anchor");
}

TEST_F(interaction, parts_that_take_no_hose_name_the_way_to_one_that_does)
{
    constexpr mm_vec3i port = {-3, 0, 0}, occupied = {0, 0, 0}, free = {4, 0, 0};
    build(vehicle_design().add("fluid_port", port).add("rope_hook_fluid", occupied).add("rope_hook_fluid", free));
    EXPECT_EQ(look_at(port), "Fluid Port");
    take_in_hand(c_item_data::inventory_equipment_hose);
    EXPECT_THAT(look_at(port), testing::StartsWith("Fluid Port\n<0>Attach the Hose to a Hose Anchor, "));
    for (const mm_vec3i& anchor : {occupied, free})
    {
        look_at(anchor);
        player.tap(action_equipment_use);
    }
    take_in_hand(c_item_data::inventory_equipment_hose);
    EXPECT_EQ(look_at(port), "Fluid Port\n<0>Attach the Hose to a Hose Anchor") << "both are occupied";
}

TEST_F(interaction, list_of_a_seats_controls_names_forgotten_lines)
{
    constexpr mm_vec3i seat = {}, hook = {5, 0, 0}, between_hooks = {3, 0, 0};
    build(vehicle_design()
              .add("seat", seat, "control_label_8='Horn'")
              .add("rope_hook_winch", hook)
              .add("rope_hook_winch", hook + between_hooks));
    ada.ask<c_client_to_server_request_attach_character_to_seat>(id_of(ada), c_component_address{id, 0, seat});
    const vehicle_design post = vehicle_design().add("rope_hook_winch", {}).add("rope_hook_winch", between_hooks);
    const struct
    {
        bool is_fixed;
        e_rope_type type;
        uint32_t count;
        std::string alert;
    } cases[] = {{true, e_rope_type::rope, 1, "\n<3>Rope attached"},
                 {true, e_rope_type::rope, 2, "\n<3>Ropes attached: 2"},
                 {true, e_rope_type::hose, 1, "\n<3>Hose attached"},
                 {false, e_rope_type::hose, 1, "\n<0>Hose attached"},
                 {false, e_rope_type::rope, 1, ""}}; // It tows the other vehicle.
    for (const auto& [is_fixed, type, count, alert] : cases)
    {
        const uint32_t other = session.place_vehicle(make_rigid_transform(origin + mm_vec3d{8, 0.75, 1.5}, {}),
                                                     (is_fixed ? vehicle_design(post).make_static() : post).to_xml());
        ASSERT_TRUE(session.run_until_loaded(other));
        for (const c_scene* const world : {&server, &scene_of(ada)})
        {
            world->ropes->add_pending_rope(id, hook, other, {}, type, 10);
            if (count > 1)
                world->ropes->add_pending_rope(id, hook + between_hooks, other, between_hooks, type, 10);
        }
        ASSERT_TRUE(session.run_until([&] { return scene_of(ada).ropes->active.size() == count; }, 100));
        session.run(60);
        EXPECT_EQ(player.seat_controls, "[1] Horn" + alert);
        server.vehicles->find_record(other)->request_removal();
        EXPECT_TRUE(session.run_until([&] { return player.seat_controls == "[1] Horn"; }, 600));
    }
}

TEST_F(interaction, locker_takes_its_item_back_only_while_that_is_selected)
{
    constexpr mm_vec3i locker = {-3, 0, 0};
    build(vehicle_design().add("inventory_equipment_hose", locker));
    look_at(locker);
    player.tap(action_interact_right);
    const c_character_inventory& items = own(ada).record->inventory;
    for (const bool is_selected : {false, true})
    {
        for (int i = 0; i < 11 && (items.active_item_index == c_character_inventory::large_slot) != is_selected; ++i)
            player.key(action_equipment_cycle_next, true, 10);
        EXPECT_EQ(look_at(locker), is_selected ? player.keys + "Store Hose" : "Select Hose to store it");
        EXPECT_EQ(player.tooltip.can_interact, is_selected);
    }
}

TEST_F(interaction_slow, fire_hose_throws_water_ten_meters)
{
    constexpr mm_vec3i locker = {-3, 0, 0}, hook = {3, 0, 0}, pump = {3, 0, 2}, battery = {5, 0, 2};
    build(vehicle_design()
              .add("inventory_equipment_hose", locker)
              .add("fluid_tank_medium", {3, 0, 3})
              .turn("1,0,0,0,0,1,0,-1,0")
              .add("fluid_pump", pump)
              .turn(turned::back)
              .add("rope_hook_fluid", hook)
              .turn("1,0,0,0,0,-1,0,1,0")
              .add("battery_small", battery)
              .link(battery, pump, e_logic_node_type::electric));
    look_at(locker);
    player.tap(action_interact_right);
    const c_character_inventory& items = own(ada).record->inventory;
    for (uint32_t i = 0; i < 11 && items.active_item_index != c_character_inventory::large_slot; ++i)
        player.key(action_equipment_cycle_next, true, 10);
    ASSERT_EQ(items.get_active_item().item, c_item_data::inventory_equipment_hose);
    look_at(hook);
    player.tap(action_equipment_use);
    vehicle_rig::set_input(*server.local_vehicles->find_vehicle(id), pump, true);
    player.look_at(origin + mm_vec3d{0, 4, -20});
    player.tap(action_equipment_secondary);
    double reach = 0;
    for (int tick = 0; tick < 300; ++tick)
    {
        session.run(1);
        for (const auto& trail : server.water_trails->trails)
            for (const c_particle_water_point& water : trail->points)
                if (water.position.y > 0)
                    reach = std::max(reach, vec3d_distance(water.position, own(ada).get_position()));
    }
    EXPECT_GT(reach, 10);
}

TEST_F(interaction_slow, grabs_a_handle_and_takes_a_seat)
{
    constexpr mm_vec3i seat = {3, -2, 0}, handle = {-3, 1, 0};
    build(vehicle_design().add("seat", seat).add("handle", handle));
    EXPECT_EQ(look_at(handle), "Tap " + player.keys + "Grab Handle\nHold " + player.keys + "Tether Handle");
    player.key(action_interact_right, true, 30);
    player.key(action_interact_right, false, 15);
    EXPECT_NE(ada_on_server().handle_1, nullptr);
    EXPECT_FALSE(ada_on_server().grip_flag_1);
    player.tap(action_interact_right);
    EXPECT_EQ(ada_on_server().handle_1, nullptr);

    EXPECT_EQ(look_at(seat), player.label(action_use_seat) + " \nPilot Seat");
    player.tap(action_use_seat);
    EXPECT_TRUE(ada_on_server().is_seated());
    player.tap(action_use_seat);
    EXPECT_FALSE(ada_on_server().is_seated());
}

TEST_F(interaction, list_of_a_seats_controls_says_which_toggles_are_on)
{
    build(vehicle_design().add(
        "seat", {}, "control_label_0='Rudder' control_label_8='Magnet' hotkey_0='1' control_label_9='Horn'"));
    ada.ask<c_client_to_server_request_attach_character_to_seat>(id_of(ada), c_component_address{id, 0, {}});
    const std::string off = "[a/d] Rudder\n[lalt] + key: it stays\n[1] Magnet\n[2] Horn",
                      on = "[a/d] Rudder\n[lalt] + key: it stays\n<1>[1] Magnet: On<0>\n[2] Horn";
    EXPECT_TRUE(session.run_until([&] { return player.seat_controls == off; }, 60)) << player.seat_controls;
    constexpr auto second_key = static_cast<e_character_button>(character_button_hotkey_1 + 1);
    for (const std::string& list : {on, off, on})
    {
        hold(ada, {character_button_hotkey_1, second_key});
        session.run(15);
        EXPECT_EQ(player.seat_controls, list);
        hold(ada, {});
        session.run(15);
        EXPECT_EQ(player.seat_controls, list);
    }
    player.tap(action_use_seat);
    EXPECT_EQ(player.seat_controls, "");
    ada.ask<c_client_to_server_request_attach_character_to_seat>(id_of(ada), c_component_address{id, 0, {}});
    EXPECT_TRUE(session.run_until([&] { return player.seat_controls == on; }, 60)) << player.seat_controls;
}

TEST_F(interaction, list_of_a_seats_controls_says_where_incremental_axes_stand)
{
    build(vehicle_design().add("seat", {}, "control_label_1='Throttle' control_mode_1='1' control_label_2='Rudder'"));
    ada.ask<c_client_to_server_request_attach_character_to_seat>(id_of(ada), c_component_address{id, 0, {}});
    const auto shows = [&](const std::string& percent)
    { return player.seat_controls.starts_with("[w/s] Throttle: " + percent + "%\n[left/right] Rudder\n"); };
    EXPECT_TRUE(session.run_until([&] { return shows("0"); }, 60)) << player.seat_controls;
    const c_scene_vehicle_component_seat& seat = *ada_on_server().seat;
    for (const auto& [button, ticks, value] :
         {std::tuple(character_button_down, 120, -100), {character_button_up, 70, -30}})
    {
        hold(ada, {button});
        session.run(ticks);
        hold(ada, {});
        session.run(30);
        EXPECT_NEAR(seat.axis_values[1], value / 100.0f, 0.001f);
        EXPECT_TRUE(shows(std::to_string(value))) << player.seat_controls;
    }
}

TEST_F(interaction, held_axis_ends_on_the_server_as_the_list_of_controls_says)
{
    build(vehicle_design().add("seat", {}, "control_label_1='Throttle'"));
    ada.ask<c_client_to_server_request_attach_character_to_seat>(id_of(ada), c_component_address{id, 0, {}});
    const std::string idle = "[w/s] Throttle\n[lalt] + key: it stays",
                      held = "[w/s] Throttle\n<1>Held until you push the other way for a second<0>";
    ASSERT_TRUE(session.run_until([&] { return player.seat_controls == idle; }, 60)) << player.seat_controls;
    const c_scene_vehicle_component_seat& seat = *ada_on_server().seat;
    const auto press = [&](std::initializer_list<e_character_button> buttons, uint32_t ticks)
    {
        hold(ada, buttons);
        session.run(ticks);
        hold(ada, {});
        session.run(60);
    };
    press({character_button_trim, character_button_up}, 110);
    EXPECT_EQ(player.seat_controls, held);
    EXPECT_EQ(seat.axis_trims[1], 1);
    press({character_button_down}, 12);
    EXPECT_EQ(player.seat_controls, held);
    EXPECT_EQ(seat.axis_trims[1], 1);
    press({character_button_down}, 60);
    EXPECT_EQ(player.seat_controls, idle);
    EXPECT_EQ(seat.axis_trims[1], 0);
    press({character_button_trim, character_button_up}, 30);
    EXPECT_EQ(player.seat_controls, "[w/s] Throttle\n<1>Trimmed: [lalt] + opposite key takes it back<0>");
    press({character_button_trim, character_button_down}, 30);
    EXPECT_EQ(player.seat_controls, idle);
}

TEST_F(interaction, seat_without_labeled_controls_lists_what_is_linked)
{
    constexpr auto number = e_logic_node_type::number, composite = e_logic_node_type::composite;
    constexpr mm_vec3i engine = {5, 0, 0}, other_seat = {-5, 0, 0}, connector = {0, 0, 4};
    const struct
    {
        std::optional<mm_vec3i> linked_seat;
        e_logic_node_type link;
        const char* first_line;
        double offset;
    } cases[] = {{{}, number, "Nothing is linked to the controls", -2},
                 {mm_vec3i{}, number, "[a/d] Small Engine: Throttle", 2},
                 {mm_vec3i{}, composite, "The controls have no labels", 6},
                 {other_seat, number, "<3>Small Engine", 4}}; // a passenger only reads what the engine lacks
    for (const auto& [linked_seat, link, first_line, offset] : cases)
    {
        vehicle_design design;
        design.add("seat", {}).add("seat", other_seat).add("engine", engine, "max_force_scale='1'");
        design.add("rope_hook_composite", connector);
        if (linked_seat)
            design.link(*linked_seat, link == number ? engine : connector, link);
        const mm_vec3d place = origin + mm_vec3d{0, 0.75, offset};
        id = session.place_vehicle(make_rigid_transform(place, {}), design.make_static().to_xml());
        ASSERT_TRUE(session.run_until_loaded(id));
        ada.ask<c_client_to_server_request_attach_character_to_seat>(id_of(ada), c_component_address{id, 0, {}});
        session.run(120);
        EXPECT_EQ(player.seat_controls.substr(0, player.seat_controls.find('\n')), first_line);
        player.tap(action_use_seat);
    }
}

TEST_F(interaction, locker_gives_its_item_to_a_player_with_a_shell_in_hand)
{
    constexpr mm_vec3i first_aid = {}, shells = {4, 0, 0};
    build(
        vehicle_design().add("inventory_equipment_first_aid", first_aid).add("inventory_equipment_shell_l_he", shells));
    const std::string offer = look_at(first_aid);
    look_at(shells);
    player.tap(action_interact_right);
    ASSERT_EQ(own(ada).record->inventory.get_active_item().item, c_item_data::inventory_equipment_shell_l_he);
    EXPECT_EQ(look_at(first_aid), offer);
    player.tap(action_interact_right);
    const c_character_inventory& items = ada_on_server().record->inventory;
    EXPECT_EQ(items.get_active_item().item, c_item_data::inventory_equipment_first_aid);
    EXPECT_EQ(items.slots[c_character_inventory::large_slot].item, c_item_data::inventory_equipment_shell_l_he);
}

TEST_F(interaction, hand_pump_shows_whether_it_moves_water)
{
    for (const bool has_water : {false, true})
    {
        build(vehicle_design()
                  .add("fluid_tank_medium", {0, 0, -1}, has_water ? "" : "fill_fraction='0'")
                  .turn("1,0,0,0,0,-1,0,1,0")
                  .add("fluid_pump_manual", {})
                  .add("fluid_tank_medium", {0, 0, 1}, "fill_fraction='0'")
                  .turn("1,0,0,0,0,1,0,-1,0"));
        const auto get_text = [&]
        {
            const c_scene_vehicle& seen = *ada.application.scene->local_vehicles->find_vehicle(id);
            return std::string(get_component(seen, {}).as_dynamic()->get_tooltip_text({}, 1).c_str());
        };
        EXPECT_EQ(get_text(), "Hand Pump");
        ada.ask<c_client_to_server_request_use_vehicle_button>(c_component_address{id, 0, {}}, true, mm_vec3(), false,
                                                               mm_string());
        session.run(60);
        EXPECT_THAT(get_text(), testing::MatchesRegex(has_water ? "Hand Pump\nPumps [1-9][.0-9]* L/s Fresh Water"
                                                                : "Hand Pump\nPumps nothing"));
        session.server.application.scene->vehicles->find_record(id)->remove_requested = true;
        session.run(60);
    }
}

TEST_F(interaction, list_of_a_seats_controls_names_a_stopped_engine)
{
    for (simulated_machine* const machine : {&session.server, &ada})
        machine->settings.mode.infinite_fuel = machine->settings.mode.infinite_batteries = true;
    constexpr mm_vec3i engine = {5, 0, 0};
    build(vehicle_design()
              .add("seat", {}, "control_label_8='Starter' hotkey_0='1'")
              .add("engine", engine, "custom_name='Diesel' max_force_scale='1'"));
    ada.ask<c_client_to_server_request_attach_character_to_seat>(id_of(ada), c_component_address{id, 0, {}});
    const std::string running = "[1] Starter",
                      stopped = running + "\n<3>Diesel\n<3>Drive shaft not connected\n<0>Needs throttle, then starter";
    for (const bool is_on : {false, true, false})
    {
        vehicle_rig::set_input(*server.local_vehicles->find_vehicle(id), engine, is_on);
        EXPECT_TRUE(session.run_until([&] { return player.seat_controls == (is_on ? running : stopped); }, 600))
            << player.seat_controls;
    }
}

// The map refused the players to whom the list had recommended it.
TEST_F(interaction, only_players_who_may_use_the_map_for_it_read_that_it_can_bring_a_boat_back)
{
    build(vehicle_design()
              .add("seat", {}, "control_label_8='Horn'")
              .add("propeller", {0, 0, 5})
              .turn(turned::y_to_minus_z)
              .add("motor_large", {0, 0, 6}));
    c_scene_vehicle& seen = *scene_of(ada).local_vehicles->find_vehicle(id);
    seen.is_editable = seen.has_workbench = true;
    ada.ask<c_client_to_server_request_attach_character_to_seat>(id_of(ada), c_component_address{id, 0, {}});
    const auto reads = [&](const char* text) { return player.seat_controls.find(text) != std::string::npos; };
    for (const bool is_authorized : {false, true, false})
    {
        ada.network->local_player->is_authorized = is_authorized;
        EXPECT_TRUE(session.run_until(
            [&] { return reads("\n<3>Out of the water") && reads("the map can bring it back") == is_authorized; }, 600))
            << player.seat_controls;
    }
}

TEST_F(interaction, a_player_who_dies_releases_the_button_that_they_hold)
{
    constexpr mm_vec3i button = {0, 0, 0};
    build(vehicle_design().add("button_push", button));
    look_at(button);
    player.key(action_interact_right, true, 15);
    ASSERT_TRUE(on_server<c_scene_vehicle_component_button>(button).is_pressed);
    own(ada).direct_damage = 150;
    ASSERT_TRUE(session.run_until([&] { return own(ada).is_ragdoll; }, 60));
    session.run(15);
    EXPECT_FALSE(on_server<c_scene_vehicle_component_button>(button).is_pressed);
}

TEST_F(interaction, binoculars_that_a_script_takes_away_no_longer_zoom)
{
    take_in_hand(c_item_data::inventory_equipment_binoculars);
    const c_local_player& view = *ada.application.simulation->game_logic.local_player;
    get_difficulty_settings().third_person = own(ada).third_person_view = true;
    player.key(action_equipment_use, true, 15);
    ASSERT_TRUE(view.zoom_view_active && !own(ada).third_person_view);
    session.network.send_to_all<c_server_to_client_event_set_inventory_item>(id_of(ada), 2, c_item_data(), true);
    session.run(15);
    EXPECT_TRUE(!view.zoom_view_active && own(ada).third_person_view);
}

// A load that stood right behind a wagon's seat filled the whole picture.
TEST_F(interaction, only_what_stands_fast_holds_up_the_camera_behind_a_seat)
{
    build(vehicle_design().add("seat", {}));
    ada.ask<c_client_to_server_request_attach_character_to_seat>(id_of(ada), c_component_address{id, 0, {}});
    ASSERT_TRUE(session.run_until([&] { return own(ada).is_seated(); }, 60));
    get_difficulty_settings().third_person_vehicle = own(ada).third_person_view = true;
    c_local_player& view = *ada.application.simulation->game_logic.local_player;
    view.camera_distance = 4;
    session.run(60);
    const auto measure_before = [&](float mass)
    {
        const mm_vec3d behind = own(ada).get_head_position() -
                                vec3d_init_from_vec3(view.get_view_direction() * (0.5f * view.camera_distance));
        mm_physics_scene& physics = *scene_of(ada).physics;
        auto* const box = physics.create_box(behind, {0.4f, 0.4f, 0.4f}, mass,
                                             mass == 0 ? collision::fixed : collision::moving | collision::loose,
                                             collision::everything, false, true);
        session.run(2);
        const float distance = view.view.free_distance;
        physics.destroy_box(box);
        session.run(2);
        return distance;
    };
    EXPECT_EQ(measure_before(50), FLT_MAX);
    EXPECT_LT(measure_before(0), view.camera_distance);
}

TEST_F(interaction, forbidden_view_from_behind_gives_the_reason_once)
{
    player.notifications.clear();
    for (const bool is_allowed : {false, true})
    {
        ada.settings.difficulty.third_person = is_allowed;
        for (int32_t press = 0; press < (is_allowed ? 1 : 2); ++press)
            player.tap(action_camera_mode);
        EXPECT_EQ(own(ada).third_person_view, is_allowed);
    }
    EXPECT_THAT(player.notifications, testing::ElementsAre("The rules of this world forbid it."));
}

TEST_F(interaction, diving_mask_covers_only_what_is_seen_through_it)
{
    get_difficulty_settings().third_person = true;
    bool is_covered = false;
    ada.application.on_logic_to_game_event = [&](const c_event_logic_to_game& event)
    {
        if (const auto* const mask = event.get_if<c_event_logic_to_game_set_is_face_mask_visible>())
            is_covered = mask->visible;
    };
    for (const auto& [outfit, is_mask] : {std::pair{c_item_data::inventory_outfit_scuba, true},
                                          {c_item_data::inventory_outfit_diving, true},
                                          {c_item_data::inventory_outfit_arctic, false}})
    {
        session.network.send_to_all<c_server_to_client_event_set_inventory_item>(
            id_of(ada), c_character_inventory::outfit_slot, c_item_data{.item = outfit}, true);
        for (const bool is_third_person : {false, true})
        {
            own(ada).third_person_view = is_third_person;
            session.run(60);
            EXPECT_EQ(is_covered, is_mask && !is_third_person) << outfit;
        }
        own(ada).third_person_view = false;
        std::atomic<bool>& is_world_shown = ada.application.simulation->game_logic.is_map_minimised;
        is_world_shown = false; // the map covers it
        session.run(60);
        EXPECT_FALSE(is_covered);
        is_world_shown = true;
    }
}

TEST(interaction_rules, workbench_key_operates_a_held_item_that_has_a_second_use)
{
    mm_input_action& workbench = get_input_action_table().actions[action_return_to_workbench];
    const int32_t default_key = workbench.key;
    for (const auto& [item, has_second_use] : {std::pair(c_item_data::inventory_equipment_rope, true),
                                               {c_item_data::inventory_equipment_radio, true},
                                               {c_item_data::inventory_equipment_flaregun, true},
                                               {c_item_data::inventory_equipment_flashlight, false},
                                               {c_item_data::inventory_none, false}})
    {
        EXPECT_EQ(is_workbench_key_taken({.item = item}), has_second_use) << item;
        workbench.key = no_key; // The player has chosen another control.
        EXPECT_FALSE(is_workbench_key_taken({.item = item})) << item;
        workbench.key = default_key;
    }
}

TEST_F(interaction_slow, signal_locator_reads_higher_near_a_transponder)
{
    take_in_hand(c_item_data::inventory_equipment_radio_signal_locator);
    player.tap(action_equipment_use);
    const mm_shared_ptr<c_scene_transponder> transponder = server.env_data->get_character_transponder(12345);
    transponder->is_transmitting = true;
    const c_item_data& locator = own(ada).record->inventory.get_active_item();
    for (const auto& [distance, percent] : {std::pair(20.0, 100), {450.0, 20}, {1950.0, 5}})
    {
        transponder->position = own(ada).get_position() + mm_vec3d{distance, 0, 0};
        session.run(500);
        EXPECT_NEAR(locator.uses, percent, 0.15 * percent + 1) << distance;
    }
}

TEST_F(interaction, player_reads_why_a_weapon_does_not_fire)
{
    ada.settings.mode.ceasefire = true;
    take_in_hand(c_item_data::inventory_equipment_pistol);
    const auto rounds = [&] { return own(ada).record->inventory.get_active_item().uses; };
    const int32_t full = rounds();
    player.tap(action_equipment_use);
    player.tap(action_equipment_use);
    EXPECT_EQ(rounds(), full);
    EXPECT_THAT(player.notifications, testing::ElementsAre("This server's rules don't allow weapons"));
}

TEST_F(interaction, prompt_of_a_hand_loaded_gun_names_what_it_lacks)
{
    constexpr mm_vec3i cannon = {0, 0, 0}, feed = {4, 0, 0};
    session.server.settings.mode.ceasefire = ada.settings.mode.ceasefire = false;
    build(vehicle_design()
              .add("weapon_cannon_battle", cannon)
              .add("weapon_shell_loader", feed, "property_ammo_damage='5'"));
    EXPECT_THAT(look_at(cannon), testing::EndsWith("\n0 / 1\n<3>No ammunition"));
    EXPECT_THAT(look_at(feed), testing::EndsWith("\n0 / 1"));
    ada.settings.mode.ceasefire = true;
    EXPECT_THAT(look_at(cannon), testing::EndsWith("\n<3>No ammunition\n<3>Weapons are disabled"));
}

TEST_F(interaction, prompt_names_the_item_to_select_for_loading)
{
    constexpr mm_vec3i hopper = {-4, 0, 0}, cannon = {4, 0, 0};
    build(vehicle_design().add("coal_hopper", hopper, R"(fill_fraction="0")").add("weapon_cannon_battle", cannon));
    for (const auto& [part, item] : {std::pair(hopper, c_item_data::inventory_equipment_coal),
                                     {cannon, c_item_data::inventory_equipment_shell_l_he}})
    {
        session.network.send_to_all<c_server_to_client_event_set_inventory_item>(
            id_of(ada), int32_t{c_character_inventory::large_slot}, make_full_item(item), true);
        session.run(10);
        for (const bool is_selected : {false, true})
        {
            const auto is_ready = [&]
            { return (own(ada).record->inventory.get_active_item().item == item) == is_selected; };
            for (uint32_t i = 0; i < c_character_inventory::slot_count && !is_ready(); ++i)
                player.key(action_equipment_cycle_next, true, 10);
            ASSERT_TRUE(is_ready());
            const std::string prompt = look_at(part);
            EXPECT_EQ(prompt.find(player.keys) != std::string::npos, is_selected) << prompt;
            EXPECT_EQ(prompt.find("Select ") == std::string::npos, is_selected) << prompt;
        }
    }
}

TEST_F(interaction, opening_an_editor_releases_the_held_keys_and_leaves_the_seat)
{
    constexpr mm_vec3i button = {3, 0, 0}, seat = {-3, -2, 0};
    build(vehicle_design().add("button_push", button).add("seat", seat));
    c_game_state_simulation& play = *ada.application.simulation;
    const auto open_editor = [&](bool is_open)
    {
        ada.application.request_game_state(is_open ? e_game_state::character_editor : e_game_state::simulation);
        session.run(20);
    };
    look_at(button);
    const int32_t key = get_input_action_table().actions[action_interact_right].key;
    play.on_key(ada.application.get_state_context(), key, press_action);
    hold(ada, {character_button_up});
    session.run(15);
    ASSERT_TRUE(on_server<c_scene_vehicle_component_button>(button).is_pressed);
    open_editor(true);
    EXPECT_FALSE(on_server<c_scene_vehicle_component_button>(button).is_pressed);
    EXPECT_EQ(own(ada).input.buttons | ada_on_server().input.buttons, 0u);

    open_editor(false);
    ada.ask<c_client_to_server_request_attach_character_to_seat>(id_of(ada), c_component_address{id, 0, seat});
    session.run(20);
    ASSERT_TRUE(ada_on_server().is_seated());
    open_editor(true);
    EXPECT_FALSE(ada_on_server().is_seated() || own(ada).is_seated());
}

TEST_F(interaction, a_player_chooses_to_sleep_in_a_bed)
{
    constexpr mm_vec3i bed = {0, -2, 0};
    build(vehicle_design().add("seat_bed", bed));
    c_game_state_simulation& play = *ada.application.simulation;
    ada.ask<c_client_to_server_request_attach_character_to_seat>(id_of(ada), c_component_address{id, 0, bed});
    ASSERT_TRUE(session.run_until([&] { return play.in_bed; }, 60));
    const bool& is_asleep = session.network.find_joined_peer(own(ada).peer_id)->sleeping;
    EXPECT_FALSE(is_asleep);
    play.handle_ui_action(ada.application.get_state_context(), sim_action_sleep);
    EXPECT_TRUE(session.run_until([&] { return is_asleep; }, 60));
}

TEST_F(interaction_slow, prompt_of_an_incapacitated_player_names_the_defibrillator_that_revives_them)
{
    const c_character_inventory& items = own(ada).record->inventory;
    take_in_hand(c_item_data::inventory_equipment_first_aid);
    teleport(bob, origin + mm_vec3d{0, 1, 1.5});
    const uint32_t patient = id_of(bob);
    const auto get_lag = [&] { return vec3d_distance(copy_on(ada, patient).get_position(), own(bob).get_position()); };
    ASSERT_TRUE(session.run_until([&] { return get_lag() < 0.1; }, 60)) << "others are seen with a delay";
    own(bob).direct_damage = 150;
    ASSERT_TRUE(session.run_until([&] { return own(bob).is_death_screen && copy_on(ada, patient).is_ragdoll; }, 60));
    session.run(120); // until the body lies still

    const auto look = [&] { return player.look_at(copy_on(ada, patient).get_position()); };
    using testing::EndsWith;
    constexpr mm_vec3d head = {0, 0, -0.65}, feet = {0.09, 0, 0.7}, above = {0, 0.6, 0}; // of a body on its back
    for (const mm_vec3d& place : {mm_vec3d(), head, feet})
        EXPECT_THAT(player.look_at(copy_on(ada, patient).get_transform() * place),
                    EndsWith("\nNeeds a Defibrillator\nStay close to gain time"))
            << place.z;
    EXPECT_EQ(player.look_at(copy_on(ada, patient).get_transform() * above), "");
    ada.ask<c_client_to_server_request_sync_item_slot>(c_character_inventory::large_slot,
                                                       make_full_item(c_item_data::inventory_equipment_defibrillator));
    session.run(10);
    EXPECT_THAT(look(), EndsWith("\nSelect Defibrillator to use it"));
    take_in_hand(c_item_data::inventory_equipment_defibrillator);
    EXPECT_THAT(look(), EndsWith("\n" + player.label(action_equipment_use) + " Revive"));
    player.tap(action_equipment_use);
    for (simulated_machine* const machine : machines)
    {
        const c_scene_object_character& revived = copy_on(*machine, patient);
        EXPECT_FALSE(revived.is_ragdoll);
        EXPECT_EQ(revived.record->pseudo_health, 10);
    }
    EXPECT_FALSE(own(bob).is_death_screen);
    EXPECT_EQ(items.get_active_item().uses, make_full_item(c_item_data::inventory_equipment_defibrillator).uses - 1);
}

// Has Ada stick a bomb where she looks, and returns the server's record of it.
static const c_pseudo_object& stick_bomb(interaction& test, const mm_vec3d& point)
{
    get_content_pack_flags().weapons_content_enabled = true;
    test.ada.ask<c_client_to_server_request_sync_item_slot>(1, make_full_item(c_item_data::inventory_equipment_c4));
    test.session.run(30);
    EXPECT_TRUE(step_until(
        [&] {
            return interaction::own(test.ada).record->inventory.get_active_item().item ==
                   c_item_data::inventory_equipment_c4;
        },
        [&] { test.player.key(action_equipment_cycle_next, true, 10); }, 20));
    test.player.look_at(point);
    const c_bomb_preview preview = interaction::scene_of(test.ada).projectiles->bomb_preview;
    EXPECT_TRUE(preview.is_shown);
    EXPECT_LT(vec3d_distance(mat4d_get_translation(preview.transform), point), 0.4);
    test.player.tap(action_equipment_use);
    for (const c_pseudo_object* const object : test.server.dynamics->live_objects)
        if (object->type == e_dynamic_object_type::bomb)
            return *object;
    throw std::runtime_error("there is no bomb");
}

TEST_F(interaction_slow, bomb_sticks_to_a_survivor_where_the_player_aims)
{
    const c_scene_object_character& victim = copy_on(session.server, add_survivor(origin + mm_vec3d{0, 1, 1.5}));
    session.run(60); // lands on the floor
    const c_pseudo_object& bomb = stick_bomb(*this, victim.get_head_position());
    EXPECT_EQ(bomb.bomb_unique_id, victim.record->id);
    EXPECT_LT(vec3d_distance(bomb.get_position(), victim.get_head_position()), 0.4);
}

TEST_F(interaction_slow, bomb_sticks_to_a_door_where_the_player_aims)
{
    // The blocks put the vehicle's center of mass far from the door.
    build(vehicle_design().add("door_manual_small", {}).fill({4, 0, 0}, {12, 2, 0}));
    const mm_vec3d leaf = on_server({}).get_world_position();
    const c_pseudo_object& bomb = stick_bomb(*this, leaf);
    EXPECT_TRUE(bomb.bomb_component);
    EXPECT_LT(vec3d_distance(bomb.get_position(), leaf), 0.4);
}

TEST_F(interaction_slow, flare_gun_shoots_its_flare_into_the_sky)
{
    ada.ask<c_client_to_server_request_sync_item_slot>(1, make_full_item(c_item_data::inventory_equipment_flaregun));
    session.run(30);
    ASSERT_TRUE(step_until(
        [&] { return own(ada).record->inventory.get_active_item().item == c_item_data::inventory_equipment_flaregun; },
        [&] { player.key(action_equipment_cycle_next, true, 10); }, 20));
    player.look_at(own(ada).get_head_position() + mm_vec3d{0, 20, 20});
    player.key(action_equipment_use, true, 5);
    const auto is_high_flare = [](const c_pseudo_object* object)
    { return object->type == e_dynamic_object_type::small_flare && object->get_position().y > origin.y + 20; };
    EXPECT_TRUE(
        session.run_until([&] { return std::ranges::any_of(server.dynamics->live_objects, is_high_flare); }, 120));
}

TEST_F(interaction_slow, tap_makes_a_survivor_follow_and_a_long_press_lifts_them)
{
    const uint32_t survivor = add_survivor(origin + mm_vec3d{0, 1, 1.5});
    session.run(30);
    const auto look = [&] { return player.look_at(copy_on(ada, survivor).get_position()); };
    EXPECT_EQ(look(), player.keys + "Follow\nHold " + player.keys + "Pick Up Character\n");
    EXPECT_TRUE(player.tooltip.has_health);
    // Waves move the crosshair off the survivor before the key is released.
    player.key(action_interact_right, true, 2);
    player.aim_at(origin + mm_vec3d{5, 1, 0});
    session.run(5);
    player.key(action_interact_right, false, 30);
    EXPECT_TRUE(copy_on(session.server, survivor).is_following());

    EXPECT_EQ(look(), player.keys + "Stop Following\nHold " + player.keys + "Pick Up Character\n");
    player.key(action_interact_right, true, 40);
    player.key(action_interact_right, false, 15);
    EXPECT_EQ(ada_on_server().action_state, e_character_action::carrying_character);
    player.tap(action_interact_right);
    EXPECT_EQ(ada_on_server().action_state, e_character_action::free);

    copy_on(session.server, survivor).direct_damage = 150;
    ASSERT_TRUE(session.run_until([&] { return copy_on(ada, survivor).is_ragdoll; }, 120));
    const std::string prompt = look();
    EXPECT_TRUE(prompt.ends_with("\nHold " + player.keys + "Pick Up Character\nNeeds a Defibrillator")) << prompt;
    EXPECT_EQ(prompt.find("Follow"), prompt.npos) << prompt;
    player.tap(action_interact_right);
    EXPECT_FALSE(copy_on(session.server, survivor).is_following());
}

TEST_F(interaction_slow, survivor_is_put_down_wherever_the_keys_have_no_other_use)
{
    constexpr mm_vec3i hook = {0, 0, 0}, gate = {4, 0, 0};
    build(vehicle_design().add("rope_hook", hook).add("gate_not", gate));
    const uint32_t survivor = add_survivor(origin + mm_vec3d{1, 1, 0});
    for (const auto& [voxel, name] : {std::pair(hook, "Rope Anchor"), {gate, "NOT"}})
        for (const uint32_t ticks : {5, 40}) // A long press must not lift them again.
        {
            SCOPED_TRACE(testing::Message() << name << ", " << ticks << " ticks");
            ada.ask<c_client_to_server_request_attach_character_to_character>(id_of(ada), survivor);
            session.run(30);
            EXPECT_EQ(look_at(voxel), name + ("\n" + player.keys) + "Release Character");
            EXPECT_TRUE(player.tooltip.can_interact);
            player.key(action_interact_right, true, ticks);
            player.key(action_interact_right, false, 30);
            EXPECT_EQ(ada_on_server().action_state, e_character_action::free);
            EXPECT_EQ(copy_on(session.server, survivor).action_state, e_character_action::free);
        }
}

TEST_F(interaction_slow, seat_key_takes_the_seat_that_the_crosshair_just_left)
{
    constexpr mm_vec3i seat = {2, -2, 0}, survivors_seat = {-2, -2, 0};
    build(vehicle_design().add("seat", seat).add("seat_passenger", survivors_seat));
    const uint32_t survivor = add_survivor(origin + mm_vec3d{0, 1, 4});
    EXPECT_TRUE(session.server.application.simulation->game_logic.script_operators.set_seated(
        session.network, survivor, {.vehicle_id = id, .voxel = survivors_seat}));
    ASSERT_TRUE(session.run_until([&] { return copy_on(ada, survivor).is_seated(); }, 60));
    const auto aim_at_survivor = [&](uint32_t ticks)
    {
        player.aim_at(on_server(survivors_seat).get_world_position() + mm_vec3d{0, 0.1, 0});
        session.run(ticks);
        EXPECT_NE(std::string(player.tooltip.text.c_str()).find("Pick Up Character"), std::string::npos);
    };

    EXPECT_EQ(look_at(seat), player.label(action_use_seat) + " \nPilot Seat");
    aim_at_survivor(60);
    player.tap(action_use_seat);
    EXPECT_FALSE(ada_on_server().is_seated()) << "the prompt is long gone";

    look_at(seat);
    teleport(ada, origin + mm_vec3d{0, 1, -6});
    player.tap(action_use_seat);
    EXPECT_FALSE(ada_on_server().is_seated()) << "the seat is out of reach";
    teleport(ada, origin + mm_vec3d{0, 1, 0});
    session.run(30);

    look_at(seat);
    aim_at_survivor(8);
    player.tap(action_use_seat);
    ASSERT_TRUE(ada_on_server().is_seated());
    EXPECT_EQ(ada_on_server().seat_link.voxel_position, seat);
    player.aim_at(copy_on(ada, survivor).get_head_position());
    session.run(8);
    player.tap(action_use_seat);
    EXPECT_FALSE(ada_on_server().is_seated());
}

// The cabin is too low for the eyes of a crouching player, and below the sea's surface.
TEST_F(interaction_slow, passenger_of_a_submarine_uses_what_is_around_right_after_getting_up)
{
    constexpr mm_vec3i pilot_seat = {0, 7, 0}, passenger_seat = {0, 7, -3}, roof = {0, 12, -3};
    constexpr mm_vec3i exit_button = {0, 13, 2};
    id = session.place_vehicle(make_rigid_transform({origin.x, 1.5, origin.z + 300}, {}),
                               read_example_vehicle("submarine"));
    ASSERT_TRUE(session.run_until_loaded(id));
    session.run(240);
    teleport(ada, on_server(pilot_seat).get_world_position() + mm_vec3d{0, 1.5, 0});
    ada.ask<c_client_to_server_request_attach_character_to_seat>(id_of(ada),
                                                                 c_component_address{id, 0, passenger_seat});
    ASSERT_TRUE(session.run_until([&] { return own(ada).is_seated(); }, 120));
    player.tap(action_use_seat);
    ASSERT_FALSE(own(ada).is_seated());
    EXPECT_THAT(look_at(pilot_seat), testing::HasSubstr("Pilot Seat"));
    EXPECT_THAT(look_at(exit_button), testing::HasSubstr("Emergency Exit"));
    EXPECT_THAT(look_at(passenger_seat), testing::HasSubstr("Passenger Seat"));

    hold(ada, {character_button_jump});
    for (int i = 0; i < 120; ++i)
    {
        session.run(1);
        EXPECT_FALSE(own(ada).is_swimming()) << i;
        for (simulated_machine* const machine : machines)
        {
            const c_scene_vehicle& submarine = *scene_of(*machine).local_vehicles->find_vehicle(id);
            const double ceiling = get_component(submarine, roof).get_world_position({0, -voxel_size / 2, 0}).y;
            EXPECT_LT(copy_on(*machine, id_of(ada)).get_head_position().y, ceiling) << i;
        }
    }
    hold(ada, {});
    player.tap(action_use_seat);
    EXPECT_TRUE(own(ada).is_seated());
}

TEST_F(interaction, seat_is_offered_behind_a_survivor_who_stands_before_it)
{
    constexpr mm_vec3i seat = {0, -2, 4};
    build(vehicle_design().add("seat", seat));
    const uint32_t survivor = add_survivor(origin + mm_vec3d{0, 1, 1.2});
    ada.ask<c_client_to_server_request_character_follow_character>(id_of(ada), survivor);
    session.run(60);
    const std::string prompt = player.look_at(on_server(seat).get_world_position());
    EXPECT_TRUE(prompt.starts_with(player.label(action_use_seat) + " Pilot Seat\n" + player.keys + "Stop Following"))
        << prompt;
    player.tap(action_use_seat);
    EXPECT_TRUE(ada_on_server().is_seated());
}

TEST_F(interaction, wall_or_hull_hides_what_is_behind_it_but_not_what_is_set_into_it)
{
    constexpr mm_vec3i button = {-4, 0, 0}, seat = {0, -2, 1}, locker = {4, 0, 0};
    build(vehicle_design()
              .add("button_push", button, "custom_name='Horn'")
              .add("seat", seat)
              .add("inventory_equipment_first_aid", locker));
    std::vector<mm_vec3d> points;
    for (const mm_vec3i& voxel : {button, seat, locker})
        points.push_back(on_server(voxel).get_world_position());
    const uint32_t survivor = add_survivor(origin + mm_vec3d{-2, 1, 1.5});
    session.run(30);
    points.push_back(copy_on(ada, survivor).get_position());
    const auto count_prompts = [&]
    { return std::ranges::count_if(points, [&](const mm_vec3d& point) { return !player.look_at(point).empty(); }); };
    EXPECT_EQ(count_prompts(), 4);

    mm_physics_scene& physics = *scene_of(ada).physics;
    mm_physics_scene_object_box* const wall =
        physics.create_box(origin + mm_vec3d{0, 1, 0.9}, {4, 2, 0.05f}, 0, 0, 0, false, false);
    EXPECT_EQ(count_prompts(), 0);
    physics.set_transform(wall, make_rigid_transform(origin + mm_vec3d{0, 1, 1.35}, {}));
    EXPECT_THAT(player.look_at(points[0]), testing::HasSubstr("Horn")) << "7 cm below the wall's surface";
    physics.destroy_box(wall);
    EXPECT_EQ(count_prompts(), 4);

    place(vehicle_design().fill({-16, -3, -2}, {16, 6, -2}).make_static());
    EXPECT_EQ(count_prompts(), 0);
}

TEST_F(interaction, buttons_around_a_drill_are_usable_past_its_head)
{
    constexpr mm_vec3i drill = {0, 3, 4};
    constexpr mm_vec3i buttons[] = {{-1, 3, 5}, {1, 3, 5}, {0, 4, 5}};
    vehicle_design design;
    design.add("mineral_drill", drill).turn("1,0,0,0,0,-1,0,1,0"); // towards the player
    for (const mm_vec3i& button : buttons)
        design.add("button_push", button);
    build(design);
    for (const mm_vec3i& button : buttons)
        EXPECT_THAT(look_at(button), testing::HasSubstr("Push Button")) << button.x << ", " << button.y;
}

TEST_F(interaction, switch_behind_a_player_who_has_left_keeps_its_prompt)
{
    constexpr mm_vec3i button = {0, 0, 0};
    build(vehicle_design().add("button_push", button, "custom_name='Horn'"));
    const uint32_t person = add_survivor(origin + mm_vec3d{0, 1, 0.9});
    session.run(30);
    EXPECT_THAT(look_at(button), testing::HasSubstr("Pick Up"));
    for (simulated_machine* const machine : machines)
        copy_on(*machine, person).record->char_steam_id = 77;
    EXPECT_EQ(look_at(button), player.keys + "\nHorn");
}

TEST_F(interaction, prompt_of_a_taken_seat_does_not_offer_it)
{
    constexpr mm_vec3i seat = {0, -2, 0};
    build(vehicle_design().add("seat", seat));
    bob.ask<c_client_to_server_request_attach_character_to_seat>(id_of(bob), c_component_address{id, 0, seat});
    ASSERT_TRUE(session.run_until([&] { return copy_on(ada, id_of(bob)).is_seated(); }, 60));
    EXPECT_EQ(player.look_at(on_server(seat).get_world_position() + mm_vec3d{0.3, 0.1, 0}), "Pilot Seat Occupied");
    EXPECT_FALSE(player.tooltip.can_interact);
}

TEST_F(interaction_slow, long_press_puts_a_survivor_down_in_front_of_another)
{
    const uint32_t carried = add_survivor(origin + mm_vec3d{1, 1, 0});
    const uint32_t bystander = add_survivor(origin + mm_vec3d{0, 1, 1.5});
    ada.ask<c_client_to_server_request_attach_character_to_character>(id_of(ada), carried);
    session.run(30);
    player.look_at(copy_on(ada, bystander).get_position());
    player.key(action_interact_right, true, 40);
    EXPECT_EQ(ada_on_server().action_state, e_character_action::carrying_character);
    player.key(action_interact_right, false, 30);
    EXPECT_EQ(ada_on_server().action_state, e_character_action::free);
}

TEST_F(interaction_slow, view_darkens_with_depth_and_clears_at_the_surface)
{
    const c_sky_state& sky = *scene_of(ada).sky_state;
    player.post(c_event_game_to_logic_set_is_photo_mode{true});
    const struct
    {
        double height;
        bool is_active;
        float tint;
    } cases[] = {{-7, true, 0}, {-70, true, 0.41f}, {-200, true, 1}, {20, false, 0}};
    for (const auto& row : cases)
    {
        player.post(c_event_game_to_logic_set_camera_controller_status{.position = {origin.x, row.height, origin.z}});
        session.run(5);
        EXPECT_EQ(sky.underwater_tint_active, row.is_active) << row.height;
        EXPECT_EQ(sky.underwater_sound.is_on, row.is_active) << row.height;
        EXPECT_NEAR(sky.underwater_tint, row.tint, 0.05) << row.height;
    }
    EXPECT_EQ(sky.underwater_sound.loop_file, "audio/fx2/tidewright_underwater_loop.ogg");
    EXPECT_FALSE(server.sky_state->underwater_tint_active);
}

TEST(listener, indoor_factor_fades_across_the_margin_of_indoor_zones_only)
{
    c_scene_tile_definition tile;
    for (const uint32_t type : {c_scene_object_tile_zone::audio_indoor, c_scene_object_tile_zone::heater})
    {
        c_scene_object_tile_zone& zone = tile.mission_zones.add();
        zone.zone_type = type;
        zone.size = mm_vec3{4, 4, 4} * (type == c_scene_object_tile_zone::heater ? 10.0f : 1.0f);
        zone.outer_scale = {2, 2, 2};
        zone.update_zone();
    }
    for (const auto& [x, factor] : {std::pair{2.0, 1.0f}, {-3.0, 0.5f}, {3.5, 0.25f}, {4.0, 0.0f}, {9.0, 0.0f}})
        EXPECT_FLOAT_EQ(get_indoor_factor(tile, {x, 0, 0}), factor) << x;
}

TEST_F(island_interaction_slow, reports_the_same_vehicle_for_getting_on_and_off_a_ladder)
{
    constexpr mm_vec3d ladder = {-3.15, 0.5, -52};
    test_addon addon(*session.server.application.scene->scripts);
    ada.ask<c_client_to_server_request_teleport>(ladder + mm_vec3d{-0.6, 0, 0});
    session.run(60);
    player.look_at(ladder);
    player.tap(action_use_seat);
    ASSERT_TRUE(shared_world::own(ada).is_on_ladder()) << player.tooltip.text.c_str();
    ada.ask<c_client_to_server_request_fast_travel>(mm_vec3d{0, 3, 0}, true); // frees the player
    session.run(30);
    EXPECT_FALSE(shared_world::own(ada).is_on_ladder());
    EXPECT_THAT(addon.take_calls("onPlayer"), testing::ElementsAre("onPlayerSit 1 -1 ", "onPlayerUnsit 1 -1 "));
}

TEST_F(island_interaction_slow, swimmer_takes_the_ladder_also_from_below_the_dock)
{
    constexpr mm_vec3d dock_ladder = {-3.15, 0.4, -52}, shed_ladder = {-6.65, 3.5, 20};
    const std::string offer = player.label(action_use_seat) + " Ladder";
    const auto teleport = [&](const mm_vec3d& place)
    {
        ada.ask<c_client_to_server_request_teleport>(place);
        session.run(60);
    };
    teleport(shed_ladder + mm_vec3d{-0.9, -0.5, 0});
    ASSERT_LT(vec3d_distance(shared_world::own(ada).get_head_position(), shed_ladder), 1.2);
    EXPECT_EQ(player.look_at(shed_ladder), "") << "through the wall";
    for (const c_scene_object_ladder& ladder : tile.get_definition()->ladders)
        if (vec3d_distance(ladder.get_position(), dock_ladder) < 2)
            ada.ask<c_client_to_server_request_attach_to_ladder>(shared_world::id_of(ada), c_component_address(),
                                                                 static_cast<int32_t>(ladder.object_index));
    session.run(30);
    EXPECT_FALSE(shared_world::own(ada).is_on_ladder()) << "from 70 m away";

    teleport(dock_ladder + mm_vec3d{-1.4, -0.5, 0});
    EXPECT_EQ(player.look_at(dock_ladder), offer) << "from an arm's length";
    teleport(dock_ladder + mm_vec3d{0.6, -0.5, 0});
    EXPECT_EQ(player.look_at(dock_ladder), offer);
    player.tap(action_use_seat);
    EXPECT_TRUE(shared_world::own(ada).is_on_ladder());
}

TEST_F(island_interaction_slow, swimmer_reads_that_a_high_side_needs_a_ladder)
{
    vehicle_design design;
    const std::string raft = design.fill({-6, 0, -6}, {6, 1, 6}).to_xml();
    const std::string high_raft = design.fill({-6, 2, -6}, {6, 11, 6}).to_xml();
    const std::string raft_with_ladder = design.add("ladder", {0, 12, 0}).to_xml();
    double x = 30;
    for (const auto& [file, prompt] :
         {std::pair(raft, ""), std::pair(high_raft, "Too high here to climb aboard without a Ladder"),
          std::pair(raft_with_ladder, "")})
    {
        const uint32_t id = session.place_vehicle(make_rigid_transform({x += 20, 0, -90}, {}), file);
        ASSERT_TRUE(session.run_until_loaded(id));
        session.run(120);
        const auto get_place = [&] { return seen.local_vehicles->find_vehicle(id)->transform.columns[3].xyz; };
        ada.ask<c_client_to_server_request_teleport>(get_place() + mm_vec3d{0, -0.5, -2.5});
        session.run(60);
        ASSERT_TRUE(shared_world::own(ada).is_swimming());
        EXPECT_EQ(player.look_at(get_place()), prompt);
    }
}

TEST_F(island_interaction_slow, player_climbs_down_the_ladder_from_the_edge_of_the_dock)
{
    constexpr mm_vec3d top = {-3.15, 2.1, -52}, middle = {-3.15, 0.5, -52};
    const auto own = [&]() -> c_scene_object_character& { return shared_world::own(ada); };
    const auto teleport = [&](const mm_vec3d& place)
    {
        ada.ask<c_client_to_server_request_teleport>(place);
        session.run(60);
    };
    teleport({-2, 2.9, -52});
    ASSERT_TRUE(own().is_grounded);
    EXPECT_EQ(player.look_at(middle), "") << "through the deck";
    teleport({-2.9, 2.9, -52});
    ASSERT_TRUE(own().is_grounded);
    EXPECT_EQ(player.look_at(top), player.label(action_use_seat) + " Ladder");

    std::optional<float> view;
    const auto show_prompts =
        std::exchange(ada.application.on_logic_to_game_event,
                      [&](const c_event_logic_to_game& event)
                      {
                          if (const auto* const turn = event.get_if<c_event_logic_to_game_set_camera_orientation>())
                              view = turn->yaw;
                      });
    player.tap(action_use_seat);
    ada.application.on_logic_to_game_event = show_prompts;
    ASSERT_TRUE(own().is_on_ladder());
    EXPECT_LT(own().get_position().y, top.y);
    ASSERT_TRUE(view);
    EXPECT_NEAR(*view, pi / 2, 0.01) << "towards the dock";
    shared_world::hold(ada, {character_button_down});
    EXPECT_TRUE(session.run_until([&] { return own().get_position().y < middle.y; }, 120));
    EXPECT_TRUE(own().is_on_ladder());
}

TEST_F(island_interaction_slow, offers_an_island_for_sale_and_opens_its_workbench)
{
    const auto walk_up_to = [&](const char* id)
    {
        const mm_vec3d position = tile.get_definition()->find_object_by_id(id)->get_position();
        ada.ask<c_client_to_server_request_teleport>(position + mm_vec3d{-1, 0.5, 1.5});
        session.run(90);
        return player.look_at(position);
    };

    EXPECT_THAT(walk_up_to("for_sale"), testing::StartsWith("Purchase Property\n$20000\nThis needs the right"));
    player.tap(action_interact_right);
    EXPECT_FALSE(player.offer);
    session.network.joined_peers[1]->is_authorized = ada.network->local_player->is_authorized = true;
    EXPECT_EQ(walk_up_to("for_sale"), player.keys + "Purchase Property\n$20000");
    player.tap(action_interact_right);
    ASSERT_TRUE(player.offer);
    EXPECT_EQ(player.offer->price, 20000);
    EXPECT_GT(player.offer->currency, 20000);
    session.run(2);
    EXPECT_FALSE(ada.application.menus->mission_map->is_minimised()) << "the offer opens on the map";
    ada.application.menus->mission_map->close();
    EXPECT_EQ(walk_up_to("workbench"), "Boat Workbench\nPurchase Property to Use\nIt is sold at its sign");
    EXPECT_FALSE(player.tooltip.can_interact);
    ada.ask<c_client_to_server_request_purchase_island>(player.offer->tile_x, player.offer->tile_z, false);
    ASSERT_TRUE(session.run_until([&] { return tile.is_purchased; }, 100));

    ada.network->local_player->is_authorized = false;
    EXPECT_EQ(walk_up_to("workbench"), "Boat Workbench\nYou must be authorised to use workbench.");
    EXPECT_FALSE(player.tooltip.can_interact);
    ada.network->local_player->is_authorized = true;
    EXPECT_EQ(walk_up_to("workbench"), player.keys + "Boat Workbench\nCreate Vehicle");
    const mm_vec3d workbench = tile.get_definition()->find_object_by_id("workbench")->get_position();
    mm_mat4d between;
    between.columns[3].xyz = (shared_world::own(ada).get_position() + workbench) / 2;
    c_pseudo_object_table& objects = *session.server.application.scene->dynamics;
    objects.spawn_character(between, e_char_type::npc, 0, 0, {}).char_steam_id = 77; // of a player who has left
    session.run(60);
    EXPECT_EQ(player.look_at(workbench), player.keys + "Boat Workbench\nCreate Vehicle");

    // The server answers a workbench request with the account's balance before it opens the editor.
    const int32_t balance = ++session.server.application.scene->game_data->currency;
    session.run(10);
    ASSERT_NE(seen.game_data->currency, balance);
    player.tap(action_interact_right);
    EXPECT_EQ(seen.game_data->currency, balance);
}

TEST_F(island_interaction_slow, workbench_offers_to_edit_only_a_vehicle_that_it_can_take)
{
    constexpr mm_vec3i seat = {0, 1, 0};
    session.network.joined_peers[1]->is_authorized = ada.network->local_player->is_authorized = true;
    ada.ask<c_client_to_server_request_purchase_island>(tile.index.x, tile.index.y, false);
    ASSERT_TRUE(session.run_until([&] { return tile.is_purchased; }, 100));
    c_scene_object& workbench = *tile.get_definition()->find_object_by_id("workbench");
    const c_scene_object_edit_grid& zone = *workbench.as_interactable()->target_object->as_edit_grid();
    constexpr mm_vec3d ashore = {-1, 0.5, 1.5}, at_the_berth = {1, 0.5, -1.5};
    const auto read_prompt = [&](const mm_vec3d& side)
    {
        ada.ask<c_client_to_server_request_teleport>(workbench.get_position() + side);
        session.run(90);
        return player.look_at(workbench.get_position());
    };

    mm_mat4d berth = zone.transform; // Most of the raft is outside the zone.
    berth.columns[3].xyz = zone.transform * mm_vec3d{zone.size.x / 2 + 0.5, 0, 0};
    const uint32_t raft =
        session.place_vehicle(berth, vehicle_design().fill({-4, 0, -4}, {4, 0, 4}).add("seat", seat).to_xml());
    ASSERT_TRUE(session.run_until_loaded(raft));
    EXPECT_EQ(read_prompt(ashore), player.keys + "Boat Workbench\nEdit Vehicle in Zone");
    const uint32_t survivor = session.server.application.scene->dynamics
                                  ->spawn_character(make_rigid_transform(zone.get_position() + mm_vec3d{0, 2, 0}, {}),
                                                    e_char_type::npc, 0, 1, {})
                                  .id;
    ASSERT_TRUE(session.run_until([&] { return seen.dynamics->find_character(survivor) != nullptr; }, 2000));
    EXPECT_TRUE(session.server.application.simulation->game_logic.script_operators.set_seated(
        session.network, survivor, {.vehicle_id = raft, .voxel = seat}));
    EXPECT_EQ(read_prompt(ashore),
              player.keys + "Boat Workbench\nCreate Vehicle\nThe vehicle can't be edited while somebody uses "
                            "its seats or ladders.");

    // A second vehicle blocks the workbench. One that was built there can be taken back without moving the other.
    const auto get_advice = [&](const mm_vec3d& side)
    {
        const std::string prompt = read_prompt(side);
        EXPECT_FALSE(player.tooltip.can_interact);
        return prompt.substr(std::min(prompt.size(), prompt.find(')') + 1));
    };
    const uint32_t blocks = session.place_vehicle(zone.transform, vehicle_design().fill({}, {1, 0, 0}).to_xml());
    ASSERT_TRUE(session.run_until_loaded(blocks));
    using testing::MatchesRegex;
    EXPECT_THAT(get_advice(ashore), MatchesRegex("\nOne is [0-9]+ m ahead.\nMove it away"));
    c_vehicle_local_container_entry& entry = *seen.local_vehicles->find_entry(blocks);
    for (const uint32_t id : {raft, blocks})
        seen.local_vehicles->find_vehicle(id)->has_workbench = true; // on another island
    EXPECT_THAT(get_advice(ashore), testing::EndsWith("\nMove it away, or use the map to\ntake it to its workbench"));
    entry.edit_grid_id = tile.workbenches[0].grid_id;
    entry.edit_grid_position = zone.get_position();
    EXPECT_THAT(get_advice(at_the_berth),
                MatchesRegex("\nOne is [0-9]+ m behind you.\nMove it away, or go there and look at it:\n"
                             "\\[b\\] Return To Workbench"));
    entry.custom_tooltip = "Owner: Ann"; // hides the prompt on the vehicle, but the key still works
    EXPECT_THAT(get_advice(at_the_berth), testing::EndsWith("go there and look at it:\n[b] Return To Workbench"));
    const c_item_data rope = make_full_item(c_item_data::inventory_equipment_rope); // uses the same key
    session.network.send_to_all<c_server_to_client_event_set_inventory_item>(shared_world::id_of(ada), 2, rope, true);
    session.run(10);
    const auto is_held = [&] { return shared_world::own(ada).record->inventory.get_active_item().item == rope.item; };
    for (uint32_t i = 0; i < c_character_inventory::slot_count && !is_held(); ++i)
        player.key(action_equipment_cycle_next, true, 10);
    EXPECT_THAT(get_advice(at_the_berth), testing::HasSubstr("or put away the Rope,\ngo there"));
}

TEST_F(island_interaction_slow, taking_a_vehicle_from_under_a_friend_needs_a_second_press)
{
    simulated_machine& bob = session.start_client(12);
    ASSERT_TRUE(session.run_until([&] { return bob.application.scene->get_local_character() != nullptr; }));
    bob.application.scene->is_local_appearance_ready = true;
    ASSERT_TRUE(session.run_until([&] { return shared_world::is_playing(bob); }));
    session.network.joined_peers[1]->is_authorized = ada.network->local_player->is_authorized = true;
    ada.ask<c_client_to_server_request_purchase_island>(tile.index.x, tile.index.y, false);
    ASSERT_TRUE(session.run_until([&] { return tile.is_purchased; }, 100));
    c_scene_object& workbench = *tile.get_definition()->find_object_by_id("workbench");
    const c_scene_object_edit_grid& zone = *workbench.as_interactable()->target_object->as_edit_grid();

    const struct
    {
        const char* name;
        double distance; // from the zone, in meters
        bool is_bob_aboard;
        const char* question; // or null
        bool is_bobs = false;
    } cases[] = {{"alone at the dock", 0, false, nullptr},
                 {"on a friend's at the dock", 0, false, "This vehicle belongs to ", true},
                 {"on a friend's at sea", 60, false, "This takes you and the vehicle back to the workbench.", true},
                 {"alone at sea", 60, false, "This takes you and the vehicle back to the workbench."},
                 {"with a friend at the dock", 0, true, " is aboard and stays behind without the vehicle."},
                 {"with a friend at sea", 60, true, " is aboard and stays behind without the vehicle."}};
    for (const auto& [name, distance, is_bob_aboard, question, is_bobs] : cases)
    {
        SCOPED_TRACE(name);
        mm_mat4d place = zone.transform;
        place.columns[3].xyz += mm_vec3d{0, 0, -distance};
        const uint32_t raft = session.place_vehicle(place, vehicle_design().fill({-6, 0, -6}, {6, 1, 6}).to_xml());
        c_vehicle_record& record = *session.server.application.scene->vehicles->find_record(raft);
        record.player_created = true;
        record.spawner_account = is_bobs ? 12 : 11;
        record.edit_grid_id = tile.workbenches[0].grid_id;
        record.edit_grid_position = zone.get_position();
        ASSERT_TRUE(session.run_until_loaded(raft));
        session.run(120);
        const auto get_deck = [&] { return seen.local_vehicles->find_vehicle(raft)->transform.columns[3].xyz; };
        ada.ask<c_client_to_server_request_teleport>(get_deck() + mm_vec3d{0, 1.5, 0});
        if (is_bob_aboard)
            bob.ask<c_client_to_server_request_teleport>(get_deck() + mm_vec3d{1, 1.5, 1});
        session.run(120);
        c_vehicle_local_container_entry& entry = *seen.local_vehicles->find_entry(raft);
        for (const auto& [label, is_switched_off, prompt] :
             {std::tuple{"Owner: Ann", false, "Owner: Ann"},
              {"Return it.", true, "Return it.\n[b] Return To Workbench"},
              {"", false, "[b] Return To Workbench"}})
        {
            entry.custom_tooltip = label;
            entry.vehicle->is_switched_off = is_switched_off;
            EXPECT_EQ(player.look_at(get_deck() + mm_vec3d{0.5, 0, 0.5}), prompt);
        }
        player.notifications.clear();
        player.tap(action_return_to_workbench);
        session.run(30); // the server may ask, too
        const auto is_gone = [&] { return seen.local_vehicles->find_vehicle(raft) == nullptr; };
        EXPECT_EQ(is_gone(), question == nullptr);
        ASSERT_EQ(player.notifications.size(), question != nullptr);
        if (question)
        {
            EXPECT_THAT(player.notifications[0], testing::HasSubstr(question));
            player.tap(action_return_to_workbench);
        }
        if (is_bobs && distance > 0) // the server's question
        {
            session.run(30);
            ASSERT_EQ(player.notifications.size(), 2u);
            EXPECT_THAT(player.notifications[1], testing::HasSubstr("This vehicle belongs to "));
            player.tap(action_return_to_workbench);
        }
        EXPECT_TRUE(session.run_until(is_gone, 60));
        ada.application.request_game_state(e_game_state::simulation); // leaves the editor
        ASSERT_TRUE(session.run_until([&] { return shared_world::is_playing(ada); }, 600));
    }
}

TEST_F(interaction_slow, rescuer_in_a_harness_takes_hold_of_a_survivor)
{
    constexpr mm_vec3i harness = {0, 0, 0};
    build(vehicle_design().add("seat_harness", harness));
    ada.ask<c_client_to_server_request_attach_character_to_seat>(id_of(ada), c_component_address{id, 0, harness});
    session.run(30);
    ASSERT_TRUE(ada_on_server().is_seated());
    const uint32_t survivor = add_survivor(ada_on_server().get_position() + mm_vec3d{0, 0, 1.2});
    session.run(30);
    const mm_vec3d place = copy_on(ada, survivor).get_position();
    EXPECT_EQ(player.look_at(place), "Hold " + player.keys + "Pick Up Character\n");
    // The rescuer swings past the survivor, and back while the key is still down.
    player.key(action_interact_right, true, 5);
    player.look_at(place + mm_vec3d{4, 0, 0});
    session.run(30);
    EXPECT_FALSE(copy_on(session.server, survivor).carrier);
    player.look_at(place);
    player.key(action_interact_right, false, 15);
    for (simulated_machine* const machine : {&session.server, &ada})
    {
        const c_scene_object_character& rescuer = copy_on(*machine, id_of(ada));
        const c_scene_object_character& carried = copy_on(*machine, survivor);
        EXPECT_TRUE(rescuer.is_seated());
        EXPECT_EQ(carried.carrier, &rescuer);
        EXPECT_LT(vec3d_distance(rescuer.get_position(), carried.get_position()), 1.5);
    }
    player.tap(action_interact_right);
    EXPECT_FALSE(copy_on(session.server, survivor).carrier);
    EXPECT_TRUE(ada_on_server().is_seated());
}

TEST_F(interaction_slow, rescuer_takes_a_ladder_between_its_rungs)
{
    constexpr mm_vec3i button = {0, 1, 3};
    vehicle_design design;
    for (int y = -5; y <= 9; y += 2)
        design.add("ladder", {0, y, -3}).turn("1,0,0,0,0,-1,0,1,0");
    build(design.add("button_push", button, "custom_name='Horn'"));
    const std::string ladder = player.label(action_use_seat) + " Ladder";
    const auto look_at_ladder = [&](double x, double y) {
        return player.look_at(on_server({0, 1, -3}).get_world_position() + mm_vec3d{x, y, 0});
    };

    EXPECT_EQ(look_at(button), player.keys + "\nHorn") << "through a gap";
    const uint32_t survivor = add_survivor(origin + mm_vec3d{1, 1, 0});
    ada.ask<c_client_to_server_request_attach_character_to_character>(id_of(ada), survivor);
    session.run(30);
    EXPECT_EQ(look_at_ladder(0.6, 0.25), player.keys + "Release Character") << "beside the ladder";
    for (const double y : {-0.75, 0.0, 1.75, 0.25}) // gaps are at odd multiples of 0.25
        EXPECT_EQ(look_at_ladder(0.2, y), ladder) << y;
    player.tap(action_interact_right);
    EXPECT_EQ(ada_on_server().action_state, e_character_action::carrying_character);
    player.tap(action_use_seat);
    EXPECT_TRUE(ada_on_server().is_on_ladder());
    EXPECT_EQ(ada_on_server().action_state, e_character_action::carrying_character);
}
