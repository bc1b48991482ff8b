// Controls, lockers, radars and audio links, with a real server and real clients on a simulated network.
#include <ctime>
#include <gmock/gmock.h>

#include "foundation/io/state_file.h"
#include "logic/blocks/logic_gate.h"
#include "network/events/interface_events.h"
#include "network/events/session_events.h"
#include "network/requests/equipment_requests.h"
#include "network/requests/interaction_requests.h"
#include "network/requests/player_requests.h"
#include "platform/input/input_action.h"
#include "scene/contacts/contact_log.h"
#include "scripting/host/script_host.h"
#include "server/input/character_controls.h"
#include "support/every_definition.h"
#include "support/microcontroller_xml.h"
#include "support/simulated/simulated_session.h"
#include "support/stored_vehicle.h"
#include "support/test_addon.h"
#include "support/vehicle_rig.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/components/crew/button.h"
#include "vehicle/components/crew/indicator.h"
#include "vehicle/components/crew/instrument_panel.h"
#include "vehicle/components/crew/inventory.h"
#include "vehicle/components/crew/radar.h"
#include "vehicle/components/crew/seat.h"
#include "world_objects/pseudo_objects/pseudo_object.h"

namespace
{
struct crew_session_slow : testing::Test
{
    crew_session_slow()
    {
        session.run(10); // the server's own peer first receives the initial rules
        session.server.settings.mode.infinite_batteries = true;
    }

    simulated_machine& join(uint64_t account)
    {
        simulated_machine& client = session.start_client(account);
        EXPECT_TRUE(session.run_until([&] { return client.application.scene->local_player != nullptr; }));
        return client;
    }

    // Adds a fixed vehicle at an offset from the first player, and waits until every machine has it.
    uint32_t spawn(vehicle_design design, const mm_vec3d& offset)
    {
        mm_mat4d transform;
        mat4d_get_translation(transform) = session.network.joined_peers[1]->character->get_position() + offset;
        c_vehicle_record& record = world.vehicles->add_record(transform);
        record.is_no_sleep = true;
        EXPECT_TRUE(session.server.platform.file_system.write_user_text_file_bin(
            get_vehicle_file_path(record.id), mm_string(design.make_static().to_xml())));
        wait_for(record.id);
        return record.id;
    }

    void wait_for(uint32_t vehicle_id)
    {
        const auto has_it = [&](const auto& machine)
        { return machine->application.scene->local_vehicles->find_vehicle(vehicle_id); };
        ASSERT_TRUE(
            session.run_until([&] { return has_it(&session.server) && std::ranges::all_of(session.clients, has_it); }));
    }

    template <class type> static type& get(const simulated_machine& machine, uint32_t vehicle_id, const mm_vec3i& voxel)
    {
        return get_component<type>(*machine.application.scene->local_vehicles->find_vehicle(vehicle_id), voxel);
    }

    simulated_session session;
    c_scene& world = *session.server.application.scene;
};
} // namespace

TEST_F(crew_session_slow, lamp_dial_and_script_follow_a_player_on_every_machine)
{
    using e_type = e_microprocessor_component_type;
    const std::string doubler = microcontroller_xml(
        e_test_link::number, e_test_link::number,
        "<c type='32'><object id='3'><in2 component_id='1'/></object></c>" +
            program_component(e_type::c_microprocessor_component_lua_script, 4, 3,
                              "script='function onTick() output.setNumber(1, input.getNumber(1) * 2) end'") +
            program_component(e_type::c_microprocessor_component_composite_read_f32, 5, 4),
        5);
    simulated_machine& ada = join(10);
    join(11);
    const uint32_t id = spawn(vehicle_design()
                                  .add("button_toggle", {0, 0, 0})
                                  .add("indicator_lamp", {1, 0, 0})
                                  .add("button_keypad_small", {2, 0, 0})
                                  .add("dial", {3, 0, 0})
                                  .add("microprocessor", {4, 0, 0}, "", doubler)
                                  .add("dial", {5, 0, 0})
                                  .link({0, 0, 0}, {1, 0, 0}, e_logic_node_type::on_off)
                                  .link({2, 0, 0}, {3, 0, 0}, e_logic_node_type::number)
                                  .link({2, 0, 0}, {4, 0, 1}, e_logic_node_type::number)
                                  .link({4, 0, 0}, {5, 0, 0}, e_logic_node_type::number),
                              {0, 20, 0});
    for (const bool press : {true, false})
        ada.ask<c_client_to_server_request_use_vehicle_button>(c_component_address{id, 0, {}}, press, mm_vec3(), false,
                                                               mm_string("Lamp"));
    ada.ask<c_client_to_server_request_set_vehicle_button_float_input>(c_component_address{id, 0, {2, 0, 0}}, 12.5f, 0);
    ada.ask<c_client_to_server_request_set_vehicle_button_float_input>(c_component_address{id, -1, {2, 0, 0}}, 1.0f, 0);
    session.run(30);
    join(12);
    wait_for(id);
    session.run(10);

    for (const simulated_machine* machine : {&session.server, session.clients[1].get(), session.clients[2].get()})
    {
        using indicator = c_scene_vehicle_component_indicator;
        SCOPED_TRACE(machine->carrier.account);
        EXPECT_TRUE(get<indicator>(*machine, id, {1, 0, 0}).is_on);
        EXPECT_EQ(get<indicator>(*machine, id, {3, 0, 0}).value, 12.5f);
        EXPECT_EQ(get<indicator>(*machine, id, {5, 0, 0}).value, 25);
    }
}

TEST_F(crew_session_slow, locker_keeps_a_radio_through_a_restart_and_gives_it_to_one_player)
{
    using use_locker = c_client_to_server_request_use_vehicle_inventory;
    constexpr int32_t slot = 8;
    simulated_machine& ada = join(10);
    join(11);
    const bare_client& listener = session.join(12);
    constexpr mm_vec3i second = {5, 0, 0};
    const c_component_address locker = {
        spawn(vehicle_design().add("inventory_small", {}).add("inventory_small", second), {0, 20, 0}), 0, {}};
    const c_item_data radio = {.item = c_item_data::inventory_equipment_radio, .oxygen = 37.5f, .uses = 4};
    ada.ask<c_client_to_server_request_sync_item_slot>(slot, radio);
    ada.ask<use_locker>(slot, locker, radio);
    session.run(30);
    ada.ask<use_locker>(slot, c_component_address{locker.vehicle_id, 0, second}, radio); // as if on a slow line
    session.run(30);
    EXPECT_EQ(get<c_scene_vehicle_component_inventory>(session.server, locker.vehicle_id, second).item_data,
              c_item_data());
    const auto sounds = listener.get_events<c_server_to_client_event_play_equipment_sfx>();
    ASSERT_EQ(sounds.size(), 1u);
    EXPECT_EQ(sounds[0]->sound_name, "equip");

    session.server.save();
    session.restart_server();
    simulated_machine &returned_ada = join(10), &returned_bob = join(11);
    wait_for(locker.vehicle_id);
    const c_item_data& stored =
        get<c_scene_vehicle_component_inventory>(session.server, locker.vehicle_id, {}).item_data;
    ASSERT_EQ(stored, radio);

    returned_ada.ask<use_locker>(slot, locker, c_item_data());
    returned_bob.ask<use_locker>(slot, locker, c_item_data());
    session.run(30);
    EXPECT_THAT((std::vector{returned_ada.application.scene->local_player->inventory.slots[slot],
                             returned_bob.application.scene->local_player->inventory.slots[slot]}),
                testing::UnorderedElementsAre(radio, c_item_data()));
    EXPECT_EQ(stored, c_item_data());
}

TEST_F(crew_session_slow, radar_detector_is_on_only_on_the_vehicle_that_is_seen)
{
    using block = c_scene_vehicle_component_logic_gate;
    const simulated_machine& ada = join(10);
    const uint32_t seeker =
        spawn(vehicle_design().add("sensor_radar_wide", {}).add("sensor_radar_detector", {1, 0, 0}), {0, 900, 0});
    get<block>(session.server, seeker, {}).input_float_1.value = 0.25f;
    const uint32_t target = spawn(vehicle_design().add("sensor_radar_detector", {}), {0, 900, 100});
    world.local_vehicles->find_body(target, 0)->physics_object->mass = 200; // a fixed body has none
    session.run(20);
    int ticks_on_at_client = 0;
    for (int tick = 0; tick < 20; ++tick)
    {
        session.run(1);
        EXPECT_TRUE(get<block>(session.server, target, {}).output_bool.value);
        EXPECT_FALSE(get<block>(session.server, seeker, {1, 0, 0}).output_bool.value);
        ticks_on_at_client += get<block>(ada, target, {}).output_bool.value;
    }
    EXPECT_GT(ticks_on_at_client, 0);
    session.server.settings.mode.infinite_batteries = false;
    session.run(5);
    EXPECT_FALSE(get<block>(session.server, target, {}).output_bool.value);
}

// The ship lies 5 km away, where neither the server nor the client loads it.
TEST_F(crew_session_slow, radars_of_server_and_client_show_a_parked_ship)
{
    using radar_type = c_scene_vehicle_component_radar;
    const simulated_machine& ada = join(10);
    const uint32_t seeker = spawn(vehicle_design().add("radar", {}, "m_sweep_mode='0'"), {0, 900, 0});
    mm_mat4d place;
    place.columns[3].xyz = get<radar_type>(session.server, seeker, {}).get_world_position() + mm_vec3d{0, 0, 5000};
    c_vehicle_record& ship = world.vehicles->add_record(place);
    ship.bounds = {{-3, -1, -6}, {3, 3, 6}};
    const auto get_distance = [&](const simulated_machine& machine)
    { return get<radar_type>(machine, seeker, {}).output.value.channels[0]; };
    EXPECT_TRUE(
        session.run_until([&] { return get_distance(session.server) > 4990 && get_distance(ada) > 4990; }, 300));
    EXPECT_NEAR(get_distance(ada), get_distance(session.server), 1);
}

TEST_F(crew_session_slow, radio_carries_a_voice_from_a_microphone_to_a_distant_speaker)
{
    using block = c_scene_vehicle_component_logic_gate;
    bare_client &ada = session.join(10), &bob = session.join(11);
    const auto move_to = [&](bare_client& player, const mm_vec3d& position) {
        send_record<c_client_to_server_request_set_authoritative_transform>(player.requests(), position, position, 0u,
                                                                            0u);
    };
    const auto position_of = [&](uint32_t id) { return get<block>(session.server, id, {}).get_world_position(); };
    const uint32_t studio = spawn(vehicle_design()
                                      .add("microphone", {}, "is_inverted='true'")
                                      .add("radio_small", {1, 0, 0})
                                      .link({}, {1, 0, 0}, e_logic_node_type::audio),
                                  {0, 200, 0});
    // At 85% of the radios' range, the signal strength is 0.15.
    const uint32_t outpost = spawn(
        vehicle_design().add("speaker", {}).add("radio_small", {1, 0, 0}).link({1, 0, 1}, {}, e_logic_node_type::audio),
        {170, 200, 0});
    vehicle_rig::set_input(*world.local_vehicles->find_vehicle(studio), {1, 0, 0}, true);
    send_record<c_client_to_server_request_update_voice_state>(ada.requests(), true);

    for (const double distance : {5, 21})
    {
        for (int tick = 0; tick < 30; ++tick)
        {
            move_to(ada, position_of(studio) + mm_vec3d{distance, 0, 0});
            move_to(bob, position_of(outpost) + mm_vec3d{1, 0, 0});
            session.run(1);
        }
        EXPECT_EQ(get<block>(session.server, outpost, {}).output_bool.value, distance < 20);
        send_record<c_client_to_server_request_send_voice_message>(ada.requests(), mm_buffer("hi", 2), 0);
        session.run(10);
        const auto voices = bob.get_events<c_server_to_client_event_voice_message>();
        ASSERT_EQ(voices.size(), 1u) << "nobody hears the second one, " << distance << " m from the microphone";
        EXPECT_EQ(voices.back()->peer_id, ada.get_id());
        EXPECT_TRUE(voices.back()->via_radio);
        EXPECT_NEAR(voices.back()->radio_level, 0.7f, 0.001);
    }
}

TEST_F(crew_session_slow, restart_resumes_counters_and_starts_scripts_again)
{
    using e_type = e_microprocessor_component_type;
    const std::string counter =
        microcontroller_xml(e_test_link::on_off, e_test_link::number,
                            program_component(e_type::c_microprocessor_component_constant_bool, 3) +
                                program_component(e_type::c_microprocessor_component_up_down, 4, 3),
                            4);
    const std::string script =
        script_microcontroller_xml("function onTick() n = (n or 0) + 1 output.setNumber(1, n) end");
    join(10);
    const uint32_t id =
        spawn(vehicle_design().add("microprocessor", {}, "", counter).add("microprocessor", {1, 0, 0}, "", script),
              {0, 20, 0});
    const auto get_counts = [&]
    {
        const c_scene_vehicle& vehicle = *world.local_vehicles->find_vehicle(id);
        const auto& composite = vehicle_rig::get_output<c_vehicle_logic_data_composite>(vehicle, {1, 0, 0});
        return std::pair(vehicle_rig::get_output<float>(vehicle, {}), composite.channels[0]);
    };
    session.run(50);
    session.server.save();
    const auto saved = get_counts();
    ASSERT_GT(saved.first, 40);
    ASSERT_GT(saved.second, 40);
    session.run(20); // these ticks are lost

    std::vector<std::pair<float, float>> after_restart;
    session.after_server_step = [&]
    {
        if (world.local_vehicles->find_vehicle(id))
            after_restart.push_back(get_counts());
    };
    session.restart_server();
    join(10);
    wait_for(id);
    session.after_server_step = {};
    EXPECT_THAT(after_restart, testing::Contains(std::pair(saved.first + 1, 1.0f)));
}

// The script of a player who joins late hasn't seen the button.
TEST_F(crew_session_slow, joiners_see_the_lamp_that_a_script_has_switched)
{
    using e_type = e_microprocessor_component_type;
    const std::string toggle = microcontroller_xml(
        e_test_link::on_off, e_test_link::on_off,
        "<c type='30'><object id='3'><in2 component_id='1'/></object></c>" +
            program_component(e_type::c_microprocessor_component_lua_script, 4, 3,
                              "script='function onTick() local press = input.getBool(1) "
                              "if press and not was then on = not on end was = press output.setBool(1, on) end'") +
            program_component(e_type::c_microprocessor_component_composite_read_bool, 5, 4),
        5);
    simulated_machine& ada = join(10);
    const uint32_t id = spawn(vehicle_design()
                                  .add("button_push", {0, 0, 0})
                                  .add("microprocessor", {4, 0, 0}, "", toggle)
                                  .add("indicator_lamp", {6, 0, 0})
                                  .link({0, 0, 0}, {4, 0, 1}, e_logic_node_type::on_off)
                                  .link({4, 0, 0}, {6, 0, 0}, e_logic_node_type::on_off),
                              {0, 20, 0});
    const auto expect_lamp = [&](bool is_on)
    {
        for (const bool press : {true, false})
        {
            ada.ask<c_client_to_server_request_use_vehicle_button>(c_component_address{id, 0, {}}, press, mm_vec3(),
                                                                   !press, mm_string("Lamp"));
            session.run(20);
        }
        session.run(400);
        for (const auto* machine : {&session.server, session.clients[0].get(), session.clients.back().get()})
            EXPECT_EQ(get<c_scene_vehicle_component_indicator>(*machine, id, {6, 0, 0}).is_on, is_on)
                << machine->carrier.account;
    };
    expect_lamp(true);
    join(11);
    wait_for(id);
    session.run(400);
    EXPECT_TRUE(get<c_scene_vehicle_component_indicator>(*session.clients.back(), id, {6, 0, 0}).is_on);
    expect_lamp(false);
    expect_lamp(true);
}

TEST_F(crew_session_slow, player_with_200_looping_scripts_takes_only_the_time_of_their_share)
{
    vehicle_design design;
    for (int x = 0; x < 200; ++x)
        design.add("microprocessor", {x, 0, 0}, "",
                   script_microcontroller_xml("function onTick() while true do end end"));
    const std::string text = design.make_static().to_xml();
    mm_buffer compressed;
    compress_buffer(mm_buffer(text.data(), static_cast<uint32_t>(text.size())), compressed);

    bare_client& ada = session.join(10);
    mm_network_peer& peer = *session.network.find_joined_peer(ada.get_id());
    peer.is_authorized = true;
    session.server.settings.mode.unlock_all_components = true;
    session.server.settings.mode.host_lock = false; // vehicles may be anywhere
    const mm_vec3d position = peer.character->get_position() + mm_vec3d{0, 20, 0};
    mm_mat4d transform;
    mat4d_get_translation(transform) = position;
    queue_message_client_to_server_request_spawn_vehicle(ada.said, transform, "bench", position, compressed, {}, 0,
                                                         "Loops");

    std::vector<double> ticks; // seconds of CPU time, which doesn't depend on other programs
    session.after_server_step = [&, before = std::clock()]() mutable
    {
        const std::clock_t now = std::clock();
        ticks.push_back(static_cast<double>(now - std::exchange(before, now)) / CLOCKS_PER_SEC);
    };
    ASSERT_TRUE(session.run_until(
        [&]
        {
            return !world.vehicles->records.empty() &&
                   world.local_vehicles->find_vehicle(world.vehicles->records.front()->id);
        }));
    const std::string counter =
        script_microcontroller_xml("function onTick() n = (n or 0) + 1 output.setNumber(1, n) end");
    mat4d_get_translation(transform) = position + mm_vec3d{0, 10, 0};
    const uint32_t other = session.place_vehicle(
        transform, vehicle_design().add("microprocessor", {}, "", counter).make_static().to_xml());
    ASSERT_TRUE(session.run_until_loaded(other));
    session.run(10);

    const auto get_count = [&]
    {
        return vehicle_rig::get_output<c_vehicle_logic_data_composite>(*world.local_vehicles->find_vehicle(other), {})
            .channels[0];
    };
    const float count = get_count();
    session.run(300);
    EXPECT_GT(get_count() - count, 240);
    EXPECT_LT(*std::ranges::max_element(ticks), 0.3) << "also while the vehicle loads";
    ticks.erase(ticks.begin(), ticks.end() - 300);
    std::ranges::sort(ticks);
    EXPECT_GT(ticks[150], 0.003) << "the loops don't run";
    EXPECT_LT(ticks[150], 0.03);
}

TEST_F(crew_session_slow, every_definition_takes_the_same_damage_on_server_and_client_and_keeps_it)
{
    const auto list_damage = [](const simulated_machine& machine, uint32_t id)
    {
        std::vector<std::pair<std::string, uint32_t>> found;
        for (const auto& body : machine.application.scene->local_vehicles->find_vehicle(id)->bodies)
            for (const auto& component : body->components)
                found.emplace_back(component->definition->name, component->damage);
        return found;
    };
    const simulated_machine* client = &join(10);
    const uint32_t id = spawn(design_with_every_definition(*world.tech_tree), {0, 40, 0});
    session.run(600);
    EXPECT_EQ(list_damage(*client, id), list_damage(session.server, id));

    for (const auto& body : world.local_vehicles->find_vehicle(id)->bodies)
        for (const auto& component : body->components)
        {
            const mm_vec3i voxel = component->to_body_voxel(component->get_voxels()[0].position);
            world.contacts->add_vehicle_damage({.vehicle_id = id,
                                                .body_index = body->get_index(),
                                                .amount = component->definition->settings->phys_collision_dampen + 1,
                                                .position = voxel_to_position(voxel, body->centre_of_mass)});
        }
    session.run(60);
    const auto damage = list_damage(session.server, id);
    EXPECT_EQ(damage.size(), world.tech_tree->definitions.size());
    EXPECT_THAT(damage, testing::Each(testing::Pair(testing::_, testing::Gt(0u))));
    EXPECT_EQ(list_damage(*client, id), damage);

    session.server.save();
    session.restart_server();
    client = &join(10);
    wait_for(id);
    EXPECT_EQ(list_damage(session.server, id), damage);
    EXPECT_EQ(list_damage(*client, id), damage);
}

TEST_F(crew_session_slow, joiners_see_the_seat_inputs_that_a_player_and_a_script_hold)
{
    using seat_part = c_scene_vehicle_component_seat;
    simulated_machine& ada = join(10);
    const simulated_machine& bob = join(11);
    constexpr mm_vec3i remote = {8, 0, 0};
    const uint32_t id = spawn(vehicle_design().add("seat", {}).add("seat", remote), {0, 20, 0});
    const uint32_t character = session.network.joined_peers[1]->character->id;
    ada.ask<c_client_to_server_request_attach_character_to_seat>(character, c_component_address{id, 0, {}});
    ASSERT_TRUE(session.run_until([&] { return get<seat_part>(session.server, id, {}).character != nullptr; }, 200));
    ada.ask<c_client_to_server_request_set_input_buttons>(uint64_t{1} << character_button_hotkey_1, uint64_t{0});
    ada.ask<c_client_to_server_request_set_input_axis>(uint8_t{7}, -0.5f);
    constexpr bool buttons[6] = {false, true};
    get<seat_part>(session.server, id, remote).set_remote_inputs(0, 0.25f, 0, 0, buttons, false);
    session.run(120);

    const simulated_machine& cleo = join(12);
    wait_for(id);
    session.run(120);
    for (const simulated_machine* machine :
         std::initializer_list<const simulated_machine*>{&session.server, &bob, &cleo})
    {
        SCOPED_TRACE(machine->carrier.account);
        const seat_part &taken = get<seat_part>(*machine, id, {}), &driven = get<seat_part>(*machine, id, remote);
        EXPECT_TRUE(taken.hotkey_outputs[0].value);
        EXPECT_NEAR(taken.axis_outputs[7].value, -0.5, 0.01);
        EXPECT_TRUE(driven.hotkey_outputs[1].value);
        EXPECT_NEAR(driven.axis_outputs[0].value, 0.25, 0.01);
    }
}

TEST_F(crew_session_slow, press_and_release_in_one_tick_switch_a_seats_toggle)
{
    using seat_part = c_scene_vehicle_component_seat;
    simulated_machine& ada = join(10);
    const simulated_machine& bob = join(11);
    const uint32_t id = spawn(vehicle_design().add("seat", {}), {0, 20, 0});
    const uint32_t character = session.network.joined_peers[1]->character->id;
    ada.ask<c_client_to_server_request_attach_character_to_seat>(character, c_component_address{id, 0, {}});
    ASSERT_TRUE(session.run_until([&] { return get<seat_part>(bob, id, {}).character != nullptr; }, 200));
    for (const simulated_machine* machine : std::initializer_list<const simulated_machine*>{&session.server, &bob})
        get<seat_part>(*machine, id, {}).hotkey_modes[0] = c_seat_controls::e_hotkey_mode::toggle;

    const auto tap_on_a_bad_line = [&]
    {
        ada.ask<c_client_to_server_request_set_input_buttons>(uint64_t{1} << character_button_hotkey_1, uint64_t{0});
        ada.ask<c_client_to_server_request_set_input_buttons>(uint64_t{0}, uint64_t{0});
    };
    const auto tap_at_a_low_frame_rate = [&]
    {
        for (const bool is_pressed : {true, false})
            map_character_keys(ada.application.simulation->player_input,
                               get_input_action_table().actions[action_hotkey_1].key, is_pressed);
    };
    for (const std::function<void()>& tap : {std::function<void()>(tap_on_a_bad_line), {tap_at_a_low_frame_rate}})
    {
        for (const bool is_on : {true, false})
        {
            tap();
            session.run(60);
            EXPECT_EQ(get<seat_part>(session.server, id, {}).hotkey_outputs[0].value, is_on);
            EXPECT_EQ(get<seat_part>(bob, id, {}).hotkey_outputs[0].value, is_on);
        }
    }
}

TEST_F(crew_session_slow, button_is_released_when_its_player_falls_silent_or_leaves)
{
    simulated_machine& ada = join(10);
    const simulated_machine& bob = join(11);
    const uint32_t id = spawn(vehicle_design().add("button_push", {}, R"(custom_name="Horn")"), {0, 20, 0});
    const auto is_on_everywhere = [&](bool is_on)
    {
        return get<c_scene_vehicle_component_button>(session.server, id, {}).button_is_on == is_on &&
               get<c_scene_vehicle_component_button>(bob, id, {}).button_is_on == is_on;
    };
    const auto press_button = [&]
    {
        ada.ask<c_client_to_server_request_use_vehicle_button>(c_component_address{id, 0, {}}, true, mm_vec3(), false,
                                                               mm_string("Vault"));
        session.run(30);
        ASSERT_TRUE(is_on_everywhere(true));
    };
    press_button();
    session.line.is_cut = true;
    session.run(240);
    EXPECT_FALSE(get<c_scene_vehicle_component_button>(session.server, id, {}).button_is_on);
    session.line.is_cut = false;
    EXPECT_TRUE(session.run_until([&] { return is_on_everywhere(false); }));

    press_button();
    test_addon addon(*session.server.application.scene->scripts);
    const std::string press = "onButtonPress " + std::to_string(id) + " " + std::to_string(ada.network->own_peer_id);
    session.stop_client(ada);
    EXPECT_TRUE(session.run_until([&] { return is_on_everywhere(false); }));
    EXPECT_THAT(addon.take_calls("onButtonPress"), testing::ElementsAre(press + " Horn false"));
}

TEST_F(crew_session_slow, button_stays_pressed_until_the_last_player_releases_it)
{
    using button = c_scene_vehicle_component_button;
    constexpr mm_vec3i push = {}, rocker = {4, 0, 0}, panel = {8, 0, 0};
    constexpr mm_vec3 left = {-0.2f, 0, 0.1f}, right = {0.3f, 0, 0.1f};
    simulated_machine& ada = join(10);
    simulated_machine& bob = join(11);
    const std::string two_buttons = "<display_0 type='4'/><display_2 type='4'/>";
    const uint32_t id = spawn(vehicle_design()
                                  .add("button_push", push, R"(custom_name="Horn")")
                                  .add("button_rocker", rocker)
                                  .add("instrument_panel", panel, "", two_buttons),
                              {0, 20, 0});
    const auto use = [&](simulated_machine& player, const mm_vec3i& voxel, const mm_vec3& point, bool press)
    {
        player.ask<c_client_to_server_request_use_vehicle_button>(c_component_address{id, 0, voxel}, press, point,
                                                                  false, mm_string());
        session.run(30);
    };
    for (const bool ada_is_first : {true, false})
    {
        use(ada, push, {}, true);
        use(bob, push, {}, true);
        use(ada_is_first ? ada : bob, push, {}, false);
        for (const simulated_machine* machine : {&session.server, &ada, &bob})
            EXPECT_TRUE(get<button>(*machine, id, push).button_is_on);
        use(ada_is_first ? bob : ada, push, {}, false);
        for (const simulated_machine* machine : {&session.server, &ada, &bob})
            EXPECT_FALSE(get<button>(*machine, id, push).button_is_on);
    }

    use(ada, rocker, right, true);
    use(bob, rocker, left, true);
    EXPECT_FALSE(get<button>(session.server, id, rocker).is_upper_half);
    use(bob, rocker, left, false);
    EXPECT_TRUE(get<button>(ada, id, rocker).button_is_on);
    EXPECT_TRUE(get<button>(ada, id, rocker).is_upper_half) << "the half that Ada holds";

    // A script's press ends after a few ticks.
    use(ada, push, {}, true);
    world.scripts->component_actions.push_back({.voxel = push, .vehicle_id = id});
    session.run(30);
    EXPECT_TRUE(get<button>(session.server, id, push).button_is_on);

    // Two buttons of one panel.
    using panel_component = c_scene_vehicle_component_composite;
    const auto is_pressed = [&](const mm_vec3& point)
    { return get<panel_component>(session.server, id, panel).is_use_point(point); };
    use(ada, panel, left, true);
    use(bob, panel, right, true);
    ASSERT_TRUE(is_pressed(left) && is_pressed(right));
    use(bob, panel, left, false);
    EXPECT_TRUE(is_pressed(left)) << "somebody else released it";
    session.stop_client(ada);
    EXPECT_TRUE(session.run_until([&] { return !is_pressed(left); }));
    EXPECT_TRUE(is_pressed(right));
}

// Scripts learn so that somebody is about to enter a value.
TEST_F(crew_session_slow, keypad_reports_its_use_without_a_press)
{
    simulated_machine& ada = join(10);
    const uint32_t id = spawn(vehicle_design().add("button_keypad_small", {}, R"(custom_name="Code")"), {0, 20, 0});
    test_addon addon(*session.server.application.scene->scripts);
    ada.ask<c_client_to_server_request_use_vehicle_button>(c_component_address{id, 0, {}}, false, mm_vec3(), false,
                                                           mm_string());
    session.run(30);
    const std::string use = "onButtonPress " + std::to_string(id) + " " + std::to_string(ada.network->own_peer_id);
    EXPECT_THAT(addon.take_calls("onButtonPress"), testing::ElementsAre(use + " Code false"));
}
