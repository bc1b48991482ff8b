// A vehicle from the spawn message to the other players' worlds, with server and client in memory.
#include "environment/hazards/scene_emitter_registry.h"
#include "game/map/map_hover.h"
#include "game/sync/vehicle_transponders.h"
#include "network/events/component_events.h"
#include "network/events/environment_events.h"
#include "network/events/map_events.h"
#include "network/requests/equipment_requests.h"
#include "network/requests/player_requests.h"
#include "platform/text/localization.h"
#include "scene/contacts/contact_log.h"
#include "scene/events/game_to_logic_events.h"
#include "scripting/operators/script_operators.h"
#include "serialisation/vehicle_serialize_context.h"
#include "server/vehicles/vehicle_session.h"
#include "server/world/world_session.h"
#include "support/captured_log.h"
#include "support/microcontroller_xml.h"
#include "support/near.h"
#include "tiles/map_data.h"
#include "vehicle/components/machinery/plants/machinery_groups.h"
#include "vehicle/framework/definition/component_definition.h"

using testing::ElementsAre, testing::HasSubstr;

namespace
{
using motion_event = c_server_to_client_event_set_vehicle_body_motion_state;
using delta_event = c_server_to_client_event_delta_update_vehicle_state;

class vehicles : public vehicle_session
{
};
using vehicles_slow = vehicles;

// Two rope hooks side by side, with links between them.
std::string tied_hooks(int link_count)
{
    std::string text = vehicle_text({part("rope_hook", 0) + part("rope_hook", 1)});
    std::string links;
    for (int i = 0; i < link_count; ++i)
        links += R"(<logic_node_link type="8"><voxel_pos_0/><voxel_pos_1 x="1"/></logic_node_link>)";
    return text.insert(text.find("</vehicle>"), "<logic_node_links>" + links + "</logic_node_links>");
}

// Many loose blocks, and a lattice whose cells are closed compartments of one voxel.
std::string lattice_and_blocks(int cells, int blocks)
{
    std::vector<std::string> bodies(static_cast<size_t>(blocks), row_of_blocks(1));
    std::string& lattice = bodies.emplace_back();
    for (int x = 0; x <= 2 * cells; ++x)
        for (int y = 0; y <= 2 * cells; ++y)
            for (int z = 0; z <= 2 * cells; ++z)
                if (x % 2 == 0 || y % 2 == 0 || z % 2 == 0)
                    lattice += part_at("01_block", x, y, z);
    return vehicle_text(bodies);
}

// Function blocks and microcontrollers with the longest formulas that a file can have.
std::string calculating_vehicle(int blocks, int microcontrollers)
{
    const std::string formula(4096, '1'), orientation = R"("><o r="1,0,0,0,1,0,0,0,1" )";
    const std::string program = program_component(
        e_microprocessor_component_type::c_microprocessor_component_function_1_input, 3, 1, "e='" + formula + "'");
    const std::string design = microcontroller_xml(e_test_link::number, e_test_link::number, program, 3);
    std::string parts;
    for (int x = 0; x < blocks + microcontrollers; ++x)
        parts += (x < blocks ? "<c d=\"gate_function" + orientation + "property_text=\"" + formula + "\">"
                             : "<c d=\"microprocessor" + orientation + ">" + design) +
                 "<vp x=\"" + std::to_string(x) + "\"/></o></c>";
    return vehicle_text({parts});
}

// A microcontroller whose state alone, with all composite values, takes more than a message has room for.
std::string vehicle_with_large_state()
{
    std::string program;
    for (int id = 3; id < 50000; ++id)
        program +=
            program_component(e_microprocessor_component_type::c_microprocessor_component_composite_write_f32, id);
    return vehicle_text({"<c d=\"microprocessor\"><o r=\"1,0,0,0,1,0,0,0,1\">" +
                         microcontroller_xml(e_test_link::composite, e_test_link::composite, program, 3) + "</o></c>"});
}

const std::string two_bodies = vehicle_text({row_of_blocks(2), part("battery_small", 8) + part("01_block", 14)});

std::string with_first_body_at(const std::string& x, std::string text)
{
    return text.insert(text.find("<components>"), "<initial_local_transform 30=\"" + x + "\" 33=\"0\"/>");
}
} // namespace

TEST_F(vehicles, are_priced_from_their_xml)
{
    const std::string three_blocks = vehicle_text({row_of_blocks(3)});
    const std::string hatch = vehicle_text({part("hatch", 0)}); // costs 75 and is locked
    const struct
    {
        const char* what;
        std::string text;
        int32_t money;
        std::optional<int32_t> left; // empty if the spawn is refused
        bool unlock_all = false;
        bool infinite_money = false;
    } cases[] = {
        {"all bodies count", two_bodies, 100, 44},
        {"both in their places", with_first_body_at("-20", two_bodies), 100, 44},
        {"scattered", with_first_body_at("20000", two_bodies), 100, {}},
        {"just enough", three_blocks, 6, 0},
        {"too dear", three_blocks, 5, {}},
        {"locked", hatch, 100, {}},
        {"locked, whatever the money", hatch, 100, {}, false, true},
        {"for nothing", three_blocks, 5, 5, false, true},
        {"on credit", hatch, 5, -70, true},
        {"the deepest debt", hatch, INT32_MIN + 75, INT32_MIN, true},
        {"too deep to be refunded", hatch, INT32_MIN + 74, {}, true},
        {"without the unknown part", vehicle_text({part("unknown", 9) + row_of_blocks(1)}), 100, 98},
        {"many bodies", vehicle_text(std::vector(1024, row_of_blocks(1))), 2048, 0},
        {"too many", vehicle_text(std::vector(1025, row_of_blocks(1))), 3000, {}},
        {"many ropes", tied_hooks(255), 100, 80, true},
        {"too many ropes", tied_hooks(256), 100, {}, true},
        {"many compartments", lattice_and_blocks(7, 998), 8060, 0},
        {"too many compartments", lattice_and_blocks(8, 998), 20000, {}},
        {"many long formulas", calculating_vehicle(61, 61), 8000, 70, true},
        {"too many in blocks", calculating_vehicle(62, 61), 8000, {}, true},
        {"too many in microcontrollers", calculating_vehicle(61, 62), 8100, {}, true},
        {"empty", vehicle_text({""}), 100, {}},
        {"damaged", three_blocks.substr(0, 80), 100, {}},
    };
    for (const auto& bought : cases)
    {
        SCOPED_TRACE(bought.what);
        currency = bought.money;
        rules.unlock_all_components = bought.unlock_all;
        rules.infinite_money = bought.infinite_money;
        for (const auto& record : scene.vehicles->records)
            record->remove_requested = true; // or their bodies would count against Ada's limit
        const uint32_t id = scene.vehicles->vehicle_counter + 1;
        spawn(bought.text);
        EXPECT_EQ(currency, bought.left.value_or(bought.money));
        EXPECT_EQ(scene.vehicles->find_record(id) != nullptr, bought.left.has_value());
        EXPECT_EQ(read_file(id) != "none", bought.left.has_value());
        EXPECT_EQ(take<c_server_to_client_event_add_hud_notification>(ada).size(), !bought.left.has_value());
        const auto told = take<c_server_to_client_event_set_currency>(ada);
        ASSERT_EQ(told.size(), bought.left.has_value());
        if (!bought.left)
            continue;
        EXPECT_EQ(told[0].currency, *bought.left);
        EXPECT_THAT(addon.take_calls(), ElementsAre("onVehicleSpawn " + std::to_string(id) + " 1 10.0 5.0 0.0 " +
                                                    std::to_string(bought.money - *bought.left) + ".0"));
    }
}

TEST_F(vehicles, nobody_can_use_up_what_the_others_may_owe)
{
    constexpr int32_t cannon_price = 20000, max_cannons = 250; // 5 million
    mm_network_peer& bob = join(2, {10, 5, 0});
    bob.is_authorized = true;
    rules.unlock_all_components = true;
    const auto buy = [&](mm_network_peer& buyer, int cannons)
    {
        std::string parts;
        for (int i = 0; i < cannons; ++i)
            parts += part("weapon_cannon_siege", i);
        const uint32_t id = scene.vehicles->vehicle_counter + 1;
        send_spawn(buyer, vehicle_text({parts}), {10, 5, 10.0 * id});
        finish_jobs();
        return scene.vehicles->find_record(id);
    };
    currency = cannon_price;
    EXPECT_FALSE(buy(ada, max_cannons + 2));
    EXPECT_THAT(take<c_server_to_client_event_add_hud_notification>(ada).at(0).message.c_str(),
                HasSubstr("more than $5,000,000 into debt"));
    c_vehicle_record* const first = buy(ada, max_cannons + 1);
    ASSERT_TRUE(first);
    EXPECT_EQ(currency, -max_cannons * cannon_price);
    first->request_removal(); // without a refund
    EXPECT_FALSE(buy(ada, 1));
    EXPECT_TRUE(buy(bob, 1));

    // A refund that exceeds the account's recorded debt allows as much again.
    scene.game_data->refund(bob.steam_id, 2 * max_cannons * cannon_price);
    currency -= 2 * max_cannons * cannon_price;
    EXPECT_TRUE(buy(bob, max_cannons));
    EXPECT_FALSE(buy(ada, 1));
    currency = 0; // the players have earned it
    EXPECT_TRUE(buy(ada, 1));
    ada.is_admin = true;
    EXPECT_TRUE(buy(ada, max_cannons));
}

TEST_F(vehicles, that_no_message_can_carry_stay_out_of_the_world)
{
    const std::string large = vehicle_with_large_state();
    currency = 1000;
    rules.unlock_all_components = true;
    spawn(large);
    EXPECT_EQ(currency, 1000);
    EXPECT_TRUE(scene.vehicles->records.empty());
    const auto notes = take<c_server_to_client_event_add_hud_notification>(ada);
    ASSERT_EQ(notes.size(), 1u);
    EXPECT_THAT(notes[0].message.c_str(), HasSubstr("too large to be shown to other players"));

    // A world that was saved earlier may have one.
    spawn(two_bodies);
    ASSERT_EQ(scene.vehicles->records.size(), 1u);
    const c_vehicle_record& record = *scene.vehicles->records[0];
    ASSERT_TRUE(files.write_user_text_file_bin(get_vehicle_file_path(record.id), mm_string(large)));
    const captured_log log;
    update_world(63);
    EXPECT_TRUE(record.is_unreadable);
    EXPECT_FALSE(scene.local_vehicles->find_vehicle(record.id));
    EXPECT_TRUE(read_file(record.id) == large) << "a later version may be able to send it";
    EXPECT_THAT(log.text(), HasSubstr(record.describe_for_log(network) + " is too large to be sent to players"));
}

TEST_F(vehicles, need_the_right_to_use_workbenches)
{
    spawn(two_bodies);
    addon.take_calls();
    const struct
    {
        bool is_admin, is_authorized, vehicle_spawning, teleport_vehicle;
        bool may_spawn, may_reset;
    } cases[] = {{false, false, true, true, false, false},
                 {true, false, true, true, true, true},
                 {false, true, true, false, true, false},
                 {false, true, false, true, false, true},
                 {true, true, false, false, false, false}};
    for (const auto& right : cases)
    {
        ada.is_admin = right.is_admin;
        ada.is_authorized = right.is_authorized;
        rules.vehicle_spawning = right.vehicle_spawning;
        get_difficulty_settings().teleport_vehicle = right.teleport_vehicle;
        network.network_tick += 400;                          // it may be returned once in 5 s
        spawn(vehicle_text({row_of_blocks(1)}), {10, 5, 20}); // away from the place of the one that is returned
        EXPECT_EQ(addon.take_calls("onVehicleSpawn").size(), right.may_spawn) << &right - cases;
        ask<c_client_to_server_request_teleport_vehicle>(ada, 1u, false);
        EXPECT_EQ(addon.take_calls("onVehicleTeleport").size(), right.may_reset) << &right - cases;
    }
    for (const int32_t id : {19, 26})
        EXPECT_EQ(find_request_row(id)->right, e_request_right::workbench);
}

TEST_F(vehicles_slow, xml_is_limited_to_64_mib)
{
    std::string text = two_bodies;
    text.resize((64 << 20) + 1, ' ');
    spawn(text);
    EXPECT_EQ(currency, 100);
    spawn(text.substr(0, 64 << 20));
    EXPECT_EQ(currency, 44);

    c_network_message_server_to_client_set_vehicle_data answer;
    mm_buffer compressed;
    compress_buffer(mm_buffer(text.data(), static_cast<uint32_t>(text.size())), compressed);
    answer.vehicle_data = std::move(compressed);
    const c_vehicle_local_container_entry& entry = copies.add_entry(answer.vehicle_id, {});
    copies.set_vehicle_data(answer, *client.scene.tech_tree);
    client.wait_for_files();
    EXPECT_TRUE(entry.vehicle->load_failed) << "nor does a client take more from a server";
}

TEST_F(vehicles, spawn_as_new)
{
    spawn(vehicle_text({R"(<c><o damage="7"/></c>)"}));
    EXPECT_THAT(read_file(1), testing::HasSubstr("<c"));
    EXPECT_THAT(read_file(1), testing::Not(testing::HasSubstr("damage")));
}

TEST_F(vehicles, keep_live_transponders_and_all_while_unloaded)
{
    spawn(vehicle_text({row_of_blocks(2)}));
    c_scene_emitter_registry& registry = *scene.env_data;
    registry.get_transponder(1, 0, {3, 0, 0});
    keep_vehicle_transponders(scene);
    EXPECT_EQ(registry.transponders.size(), 1u) << "it isn't loaded yet";

    update_world(2);
    EXPECT_TRUE(registry.transponders.empty()) << "its components register their own";
    const mm_shared_ptr<c_scene_transponder> held[] = {registry.get_transponder(1, 0, {1, 0, 0}),
                                                       registry.get_transponder(1, 0, {2, 0, 0})};
    registry.get_transponder(1, 0, {3, 0, 0});
    for (const double x : {5, 6})
    {
        held[1]->position.x = x;
        keep_vehicle_transponders(scene);
        EXPECT_THAT(scene.vehicles->find_record(1)->active_transponders,
                    ElementsAre(c_active_transponder{1, 0, {1, 0, 0}, true, {}},
                                c_active_transponder{1, 0, {2, 0, 0}, true, {x, 0, 0}}));
    }
    EXPECT_EQ(registry.transponders.size(), 2u);

    registry.get_transponder(1, 0, {3, 0, 0});
    scene.local_vehicles->find_vehicle(1)->is_incomplete = true;
    keep_vehicle_transponders(scene);
    EXPECT_EQ(registry.transponders.size(), 3u) << "a missing part may be its holder";
}

TEST_F(vehicles, spawn_position_is_clamped)
{
    spawn(with_first_body_at("1e30", vehicle_text({row_of_blocks(2)})));
    update_world(2);
    EXPECT_TRUE(near(body(0).physics_object->transform, at(1e6 + 10.125, 5, 0), 1e-6));
}

TEST_F(vehicles, spawn_from_a_file_that_another_thread_copies)
{
    ASSERT_TRUE(files.write_user_text_file("data/vehicles/raft.xml", mm_string(two_bodies)));
    const auto add = [&](const char* path)
    { return load_vehicle_file(scene, files, path, at(10, 5, 0), mm_file_root::user); };
    EXPECT_FALSE(add("data/vehicles/missing.xml"));
    ASSERT_TRUE(add("data/vehicles/raft.xml"));
    update_world(130);
    EXPECT_TRUE(scene.local_vehicles->find_vehicle(1));

    files.delete_user_directory("working_server/vehicles");
    ASSERT_TRUE(files.write_user_text_file("working_server/vehicles", "in the way"));
    addon.take_calls();
    ASSERT_TRUE(add("data/vehicles/raft.xml"));
    finish_jobs();
    EXPECT_THAT(addon.take_calls(), ElementsAre("onVehicleDespawn 2 -1"));
    EXPECT_TRUE(scene.vehicles->find_record(2)->remove_requested);
}

TEST_F(vehicles, cost_nothing_when_their_file_cannot_be_written)
{
    ASSERT_TRUE(files.write_user_text_file("working_server/vehicles", "in the way"));
    spawn(two_bodies);
    EXPECT_EQ(currency, 100);
    EXPECT_TRUE(scene.vehicles->records.empty());
}

TEST_F(vehicles, reach_a_client_with_their_current_state)
{
    spawn(two_bodies);
    update_world(2);
    body(0).components[0]->damage = 1;
    exchange();
    body(0).components[1]->damage = 2; // while the client reads the file
    shift_body(1, 3);
    exchange();
    EXPECT_FALSE(copies.find_vehicle(1)) << "not without its state";
    exchange();
    ASSERT_TRUE(copies.find_vehicle(1));
    EXPECT_EQ(copies.find_entry(1)->edit_grid_id, "bench");
    EXPECT_EQ(copied_body(0).components[0]->damage, 1u);
    EXPECT_EQ(copied_body(0).components[1]->damage, 2u);
    for (const uint32_t i : {0u, 1u})
        EXPECT_TRUE(near(copied_body(i).physics_object->transform, body(i).physics_object->transform, 1e-6));

    update_world(20);
    EXPECT_TRUE(take<delta_event>(ada).empty()) << "nothing has changed";
    body(1).components[1]->damage = 3;
    ada.sync_position.x += 1100;
    update_world(20);
    EXPECT_TRUE(take<delta_event>(ada).empty()) << "too far away";
    ada.sync_position.x -= 200;
    update_world(6);
    exchange();
    EXPECT_EQ(copied_body(1).components[1]->damage, 3u);

    ada.sync_position.x = 3000;
    update_world(61);
    exchange();
    EXPECT_FALSE(copies.find_entry(1)) << "left behind";
    EXPECT_TRUE(ada.loaded_vehicles.empty());
    EXPECT_TRUE(client.scene.physics->compound_shapes.empty());
}

// Neither a delta nor the answer to a request can turn one length into another.
TEST_F(vehicles, a_state_of_another_length_comes_with_a_new_download)
{
    rules.infinite_money = true;
    spawn(vehicle_text(
        {row_of_blocks(1) + part("battery_small", 8) + part("battery_small", 14) + part("battery_small", 20)}));
    const auto lose_a_battery = [&] { EXPECT_TRUE(body(0).remove_component(body(0).components.back().get())); };
    const auto expect_the_same_vehicle = [&](uint32_t component_count)
    {
        for (int step = 0; step < 6; ++step)
            exchange();
        ASSERT_TRUE(copies.find_vehicle(1));
        ASSERT_EQ(copied_body(0).components.size(), component_count);
        EXPECT_EQ(copied_body(0).components.back()->damage, body(0).components.back()->damage);
    };
    update_world(2);
    exchange();
    lose_a_battery(); // while the client reads the design
    body(0).components.back()->damage = 1;
    expect_the_same_vehicle(3);

    lose_a_battery();
    body(0).components.back()->damage = 2;
    update_world(63);
    EXPECT_TRUE(take<delta_event>(ada).empty());
    expect_the_same_vehicle(2);

    body(0).components.back()->damage = 3;
    update_world(63);
    EXPECT_EQ(take<delta_event>(ada).size(), 1u) << "deltas continue from the new baseline";
}

TEST_F(vehicles, downloads_need_an_announcement_and_are_limited)
{
    spawn(two_bodies);
    update_world(2);
    mm_network_peer& uninformed = join(2, {});
    ask<c_client_to_server_request_get_vehicle_data>(uninformed, 1u);
    answer_requests();
    EXPECT_TRUE(uninformed.single_queue.empty());

    const auto ask_often = [&]
    {
        for (int i = 0; i < 100; ++i)
        {
            ask<c_client_to_server_request_get_vehicle_data>(ada, 1u);
            ask<c_client_to_server_request_get_vehicle_state>(ada, 1u);
        }
        answer_requests();
        answer_requests();
    };
    ask_often();
    EXPECT_EQ(ada.single_queue.size(), 1u) << "waiting requests are merged";
    for (int round = 0; round < 20; ++round)
        ask_often();
    EXPECT_EQ(ada.single_queue.size(), 8u);
    EXPECT_EQ(take<c_server_to_client_event_sync_vehicle_physics>(ada).size(), 8u);
}

TEST_F(vehicles, a_player_gets_four_answers_per_update)
{
    for (int i = 0; i < 6; ++i)
        spawn(vehicle_text({row_of_blocks(1)}), {10.0 * i, 5, 0});
    update_world(2);
    for (uint32_t id = 1; id <= 6; ++id)
        ask<c_client_to_server_request_get_vehicle_data>(ada, id);
    answer_vehicle_requests(scene, files, network);
    EXPECT_EQ(ada.single_queue.size(), 4u);
    answer_vehicle_requests(scene, files, network);
    EXPECT_EQ(ada.single_queue.size(), 6u);
}

TEST_F(vehicles, players_who_load_one_later_get_its_current_state)
{
    mm_network_peer& bob = join(2, {});
    spawn(two_bodies);
    update_world(2);
    const auto get_baseline = [](mm_network_peer& peer) { return peer.find_loaded_vehicle(1)->baseline; };
    ask<c_client_to_server_request_get_vehicle_data>(ada, 1u);
    answer_requests();
    const mm_shared_buffer first = get_baseline(ada);
    body(0).components[0]->damage = 3;
    ask<c_client_to_server_request_get_vehicle_data>(bob, 1u);
    answer_requests();
    EXPECT_EQ(get_baseline(bob), first) << "both got the same one";
    for (mm_network_peer* const player : {&ada, &bob})
    {
        ask<c_client_to_server_request_get_vehicle_state>(*player, 1u);
        answer_requests();
        EXPECT_EQ(get_baseline(*player),
                  scene.local_vehicles->find_vehicle(1)->write_state(
                      {scene.tech_tree.get(), scene.physics.get(), 1 << c_vehicle_serialize_context::running}));
    }
}

// Players whose downloads end at different times have different states. Their first deltas end that, so that later ones
// are encoded once for all.
TEST_F(vehicles, players_with_different_states_share_the_next_one)
{
    std::vector<mm_network_peer*> players = {&ada};
    for (uint16_t id = 2; id <= 5; ++id)
        players.push_back(&join(id, {}));
    spawn(two_bodies);
    update_world(2);
    const auto get_baseline = [](mm_network_peer* peer) { return peer->find_loaded_vehicle(1)->baseline; };
    std::vector<mm_buffer> received;
    for (mm_network_peer* const player : players)
    {
        ++body(0).components[0]->damage;
        ask<c_client_to_server_request_get_vehicle_data>(*player, 1u);
        answer_requests();
        ask<c_client_to_server_request_get_vehicle_state>(*player, 1u);
        answer_requests();
        received.push_back(get_baseline(player).get());
    }
    EXPECT_FALSE(received.front() == received.back());

    ++body(0).components[0]->damage;
    send_vehicle_state_delta(scene, *scene.local_vehicles->find_entry(1), network);
    for (size_t i = 0; i < players.size(); ++i)
    {
        const mm_shared_buffer baseline = get_baseline(players[i]);
        EXPECT_EQ(&baseline.get(), &get_baseline(&ada).get()) << "one buffer for all";
        const auto sent = take<delta_event>(*players[i]);
        ASSERT_EQ(sent.size(), 1u);
        apply_buffer_delta(received[i], sent[0].state.data, sent[0].state.size, received[i]);
        EXPECT_EQ(received[i], baseline.get());
    }
}

// Every block of every vehicle changes all the time.
TEST_F(vehicles_slow, large_states_delay_mainly_their_own_vehicles)
{
    constexpr uint32_t seconds = 120, car_side = 4, bytes_per_block = 11;
    const auto cube = [](uint32_t side)
    {
        std::string blocks;
        for (uint32_t i = 0; i < side * side * side; ++i)
            blocks += part_at("01_block", static_cast<int>(i % side), static_cast<int>(i / side % side),
                              static_cast<int>(i / side / side));
        return vehicle_text({blocks});
    };
    struct row
    {
        uint32_t count, side; // of the builder's vehicles
    };
    rules.infinite_money = true;
    mm_network_peer& builder = join(2, {});
    builder.is_authorized = true;
    spawn(cube(car_side));
    const c_vehicle_local_container& vehicles = *scene.local_vehicles;
    for (const row& row : {row{1, 10}, {8, 10}, {20, 5}})
    {
        SCOPED_TRACE(testing::Message() << row.count << " vehicles with a side of " << row.side);
        for (uint32_t i = 1; i <= row.count; ++i)
        {
            send_spawn(builder, cube(row.side), {10, 5, 5.0 * i});
            finish_jobs();
        }
        update_world(63);
        ASSERT_EQ(vehicles.entries.size(), 1 + row.count);
        for (const auto& entry : vehicles.entries)
        {
            ask<c_client_to_server_request_get_vehicle_data>(ada, entry->vehicle_id);
            answer_requests();
            ask<c_client_to_server_request_get_vehicle_state>(ada, entry->vehicle_id);
            answer_requests();
            ASSERT_TRUE(ada.find_loaded_vehicle(entry->vehicle_id)->has_baseline);
        }
        take<delta_event>(ada);

        std::map<int32_t, uint32_t> counts; // of states by vehicle
        uint32_t bytes = 0, pause = 0, longest_pause = 0;
        for (uint32_t tick = 0; tick < 60 * seconds; ++tick)
        {
            for (const auto& entry : vehicles.entries)
                for (const auto& component : entry->vehicle->bodies[0]->components)
                    ++component->damage;
            update_world(1);
            longest_pause = std::max(longest_pause, ++pause);
            for (const delta_event& sent : take<delta_event>(ada))
            {
                ++counts[sent.vehicle_id];
                bytes += sent.state.size;
                if (sent.vehicle_id == 1)
                    pause = 0;
            }
        }
        EXPECT_LT(longest_pause, 240u) << "of the car";
        EXPECT_EQ(counts.size(), 1 + row.count) << "each one gets its turn";
        EXPECT_TRUE(row.count > 1 || counts[2] > 1) << "and another one";
        const uint32_t state_sizes =
            bytes_per_block * (car_side * car_side * car_side + row.count * row.side * row.side * row.side);
        EXPECT_LT(bytes, seconds * (512 + 64 * (1 + row.count)) + state_sizes);
        while (vehicles.entries.size() > 1)
        {
            scene.vehicles->find_record(vehicles.entries.back()->vehicle_id)->remove_requested = true;
            update_world(61);
        }
    }
}

TEST_F(vehicles, an_owner_sends_few_huge_states_at_once)
{
    rules.infinite_money = true;
    mm_network_peer& builder = join(2, {});
    builder.is_authorized = true;
    spawn(vehicle_text({row_of_blocks(1)}));
    for (const double z : {5, 10})
    {
        send_spawn(builder, vehicle_text({row_of_blocks(1)}), {10, 5, z});
        finish_jobs();
    }
    update_world(63);
    const auto& entries = scene.local_vehicles->entries;
    ASSERT_EQ(entries.size(), 3u);
    const auto get_waiting = [&](float debt)
    {
        for (const auto& entry : entries)
            entry->state_tick = 0;
        entries[1]->state_debt = debt;
        update_world(60);
        std::vector<uint32_t> waiting;
        for (const auto& entry : entries)
            if (entry->state_tick == 0)
                waiting.push_back(entry->vehicle_id);
        return waiting;
    };
    EXPECT_THAT(get_waiting(0), ElementsAre());
    EXPECT_THAT(get_waiting(250'000), ElementsAre(2u));
    EXPECT_THAT(get_waiting(1'000'000), ElementsAre(2u, 3u));
}

TEST_F(vehicles, spawns_are_limited_per_account)
{
    rules.infinite_money = true;
    for (int i = 0; i < 10; ++i)
        send_spawn(ada, vehicle_text({row_of_blocks(1)}));
    finish_jobs();
    EXPECT_EQ(scene.vehicles->records.size(), 4u) << "the others found the queue full";

    spawn(vehicle_text(std::vector(1021, row_of_blocks(1))));
    EXPECT_EQ(scene.vehicles->records.size(), 4u) << "one body too many";
    spawn(vehicle_text(std::vector(1020, row_of_blocks(1))));
    EXPECT_EQ(scene.vehicles->records.size(), 5u);
}

// Otherwise a player could buy vehicles in different places, and bring them together.
TEST_F(vehicles, bodies_loaded_per_account_stay_limited_after_a_restart)
{
    rules.infinite_money = true;
    ada.steam_id = 76561198012345678;
    ada.sync_position = {5000, 5, 0}; // no vehicle loads yet
    for (int i = 0; i < 3; ++i)
    {
        spawn(vehicle_text(std::vector(500, row_of_blocks(1))), {10, 5, 100.0 * i});
        scene.vehicles->records.back()->is_first_spawn = false; // it was loaded and left behind
    }
    scene.vehicles->records[0]->source_path = "data/vehicles/raft.xml";
    mm_archive written(e_archive_format::xml, true);
    written.serialize("vehicles", *scene.vehicles);
    mm_string text;
    written.get_output_text(text, false);
    mm_archive read(e_archive_format::xml, false);
    ASSERT_TRUE(read.load_buffer(mm_buffer(text.data(), text.length())));
    read.serialize("vehicles", *scene.vehicles);
    ASSERT_EQ(scene.vehicles->records.size(), 3u);
    EXPECT_EQ(c_script_operators::get_vehicle_name(*scene.vehicles->records[0]), "raft");

    const auto count_loaded = [&]
    { return std::ranges::count_if(scene.vehicles->records, [](const auto& record) { return record->entry; }); };
    ada.sync_position = {10, 5, 0};
    update_world(130);
    EXPECT_EQ(count_loaded(), 2);
    scene.vehicles->records[0]->request_removal();
    update_world(130);
    EXPECT_EQ(count_loaded(), 2) << "the third one has taken its place";
    spawn(vehicle_text(std::vector(100, row_of_blocks(1))));
    EXPECT_EQ(scene.vehicles->records.size(), 2u);

    network.settings.admins.push_back(ada.steam_id);
    ada.is_admin = true;
    spawn(vehicle_text(std::vector(100, row_of_blocks(1))));
    update_world(130);
    EXPECT_EQ(count_loaded(), 3);
}

// Otherwise a player could fill the server's disk with vehicles, leaving each lot behind before spawning the next.
TEST_F(vehicles, files_per_account_stay_limited_even_if_unloaded)
{
    using records = c_vehicle_record_list;
    rules.infinite_money = true;
    ada.steam_id = 76561198012345678;
    const auto spawn_and_leave = [&]
    {
        const uint32_t count = scene.vehicles->records.size();
        spawn(vehicle_text({row_of_blocks(1)}), {10, 5, 2.0 * count});
        scene.vehicles->records.back()->is_first_spawn = false;
        return scene.vehicles->records.size() > count;
    };
    ASSERT_TRUE(spawn_and_leave());
    c_vehicle_record& first = *scene.vehicles->records[0];
    EXPECT_EQ(first.spawned_file_size, read_file(first.id).size());

    first.spawned_file_size = records::max_file_size_per_account - 2 * records::min_counted_file_size;
    EXPECT_TRUE(spawn_and_leave());
    EXPECT_TRUE(spawn_and_leave());
    EXPECT_FALSE(spawn_and_leave()) << "small ones count, too";
    ada.steam_id = 76561198087654321;
    EXPECT_TRUE(spawn_and_leave()) << "each account has its own limit";
    ada.steam_id = 76561198012345678;
    first.request_removal();
    EXPECT_TRUE(spawn_and_leave());
}

// Otherwise a player could fill the others' maps within minutes, and an administrator would have to remove each.
TEST_F(vehicles, spawned_in_a_short_time_stay_limited_but_not_edits)
{
    rules.infinite_money = true;
    ada.sync_position = {5000, 5, 0};
    const auto spawn_next = [&]
    {
        const uint32_t count = scene.vehicles->records.size();
        network.network_tick += 60; // within the rate of requests
        spawn(vehicle_text({row_of_blocks(1)}), {10, 5, 2.0 * count});
        return scene.vehicles->records.size() > count;
    };
    for (uint32_t i = 0; i < 2 * c_vehicle_spawner::max_new_vehicles; ++i)
    {
        ASSERT_TRUE(spawn_next()) << i;
        scene.vehicles->records.back()->request_removal(); // as the workbench does
    }
    for (uint32_t i = 0; i < c_vehicle_spawner::max_new_vehicles; ++i)
        ASSERT_TRUE(spawn_next()) << i;
    EXPECT_FALSE(spawn_next());
    mm_network_peer& bob = join(2, {10, 5, 0});
    bob.is_authorized = true;
    const uint32_t count = scene.vehicles->records.size();
    send_spawn(bob, vehicle_text({row_of_blocks(1)}), {10, 5, -10});
    finish_jobs();
    EXPECT_EQ(scene.vehicles->records.size(), count + 1) << "each account has its own limit";
    ada.is_admin = true;
    EXPECT_TRUE(spawn_next());
    ada.is_admin = false;
    EXPECT_FALSE(spawn_next());
    network.network_tick += c_vehicle_spawner::new_vehicle_ticks;
    EXPECT_TRUE(spawn_next());
}

// A file could otherwise place a block that nothing moves, such as around another player.
TEST_F(vehicles, of_players_are_only_static_on_workbenches_for_that)
{
    std::string text = vehicle_text({row_of_blocks(1)});
    text.insert(text.find("><bodies>"), " is_static=\"true\"");
    for (const bool is_admin : {false, true})
    {
        ada.is_admin = is_admin;
        spawn(text);
        const std::string file = read_file(scene.vehicles->records.back()->id);
        EXPECT_EQ(file.find("is_static=\"true\"") != file.npos, is_admin);
    }
}

TEST_F(vehicles, two_buyers_cannot_spend_the_same_money)
{
    mm_network_peer& bob = join(2, {});
    bob.is_authorized = true;
    send_spawn(ada, two_bodies);
    send_spawn(bob, two_bodies);
    finish_jobs();
    EXPECT_EQ(currency, 44);
    EXPECT_EQ(scene.vehicles->records.size(), 1u);
    EXPECT_EQ(read_file(2), "none");
}

TEST_F(vehicles, an_empty_spawn_leaves_no_trace)
{
    spawn("");
    c_network_message_client_to_server_request_spawn_vehicle without_data;
    without_data.edit_grid_id = "bench";
    handle_spawn_vehicle(session, ada, without_data);
    update_world(63);
    scene.scripts->tick({}, 1);
    EXPECT_EQ(currency, 100);
    EXPECT_THAT(addon.take_calls("onVehicle"), ElementsAre());
    EXPECT_TRUE(scene.vehicles->records.empty());
}

TEST_F(vehicles, need_a_workbench_unless_the_player_may_change_the_world)
{
    rules.host_lock = true;
    const std::string text = vehicle_text({row_of_blocks(1)});
    c_network_message_client_to_server_request_spawn_vehicle message;
    compress_buffer(mm_buffer(text.data(), static_cast<uint32_t>(text.size())), message.vehicle_data);
    const auto count_spawned = [&](bool is_admin, const char* workbench)
    {
        const uint32_t before = scene.vehicles->records.size();
        ada.is_admin = is_admin;
        message.edit_grid_id = workbench;
        handle_spawn_vehicle(session, ada, message);
        finish_jobs();
        return scene.vehicles->records.size() - before;
    };
    for (const char* workbench : {"", "any_workbench"}) // their fuel is free
    {
        EXPECT_EQ(count_spawned(false, workbench), 0u) << workbench;
        EXPECT_EQ(count_spawned(true, workbench), 1u) << workbench;
    }
}

TEST_F(vehicles, a_fire_put_out_since_the_last_save_stays_out_after_unloading)
{
    addon.script.context = {&application_data, &simulation.game_logic.script_operators, &platform};
    const auto expect_fires = [&](const std::string& count)
    { EXPECT_EQ(addon.evaluate("server.getVehicleFireCount(1)"), count); };
    spawn(vehicle_text({row_of_blocks(9)}));
    update_world(2);
    for (const int32_t x : {2, 5})
        ASSERT_TRUE(body(0).fire.ignite(body(0).simulation, {x, 0, 0}, 2));
    expect_fires("2 true");
    c_game_saver& saver = session.logic.saver;
    saver.save_requested = true;
    ASSERT_TRUE(poll_until([&] { return saver.save_task != nullptr; },
                           [&] { saver.update(files, network, session.logic_to_game); }));
    ASSERT_TRUE(saver.wait_for_save());
    EXPECT_THAT(read_file(1), testing::HasSubstr("active_fire1"));

    body(0).fire.extinguish_around({3, 0, 0});
    ada.sync_position.x += 2600;
    update_world(130);
    ASSERT_FALSE(scene.local_vehicles->find_entry(1));
    ada.sync_position.x -= 2600;
    update_world(130);
    ASSERT_TRUE(scene.local_vehicles->find_vehicle(1));
    expect_fires("0 true");
}

TEST_F(vehicles, a_fire_put_out_while_a_client_loads_the_vehicle_is_out_there_too)
{
    spawn(vehicle_text({row_of_blocks(9)}));
    update_world(2);
    ASSERT_TRUE(body(0).fire.ignite(body(0).simulation, {2, 0, 0}, 2));
    update_world(1); // the design that was printed while loading is out of date
    take<c_server_to_client_event_add_vehicle>(ada);
    ada.remove_loaded_vehicle(1);
    announce_vehicle(*scene.local_vehicles->find_entry(1), ada); // as to a player who joins now
    exchange();
    body(0).fire.clear();
    exchange();
    exchange();
    ASSERT_TRUE(copies.find_vehicle(1));
    EXPECT_EQ(copied_body(0).fire.count_cells(), 0u);
}

TEST_F(vehicles, a_fire_that_starts_while_a_client_loads_the_vehicle_burns_there_too)
{
    mm_network_peer& bob = join(2, {});
    spawn(vehicle_text({row_of_blocks(9)}));
    update_world(2);
    exchange();
    ASSERT_TRUE(body(0).fire.ignite(body(0).simulation, {2, 0, 0}, 2));
    update_world(1);
    ask<c_client_to_server_request_get_vehicle_data>(bob, 1u); // Bob gets a newer design, with the fire.
    answer_requests();
    ASSERT_TRUE(scene.local_vehicles->find_entry(1)->sent_design->was_burning);
    for (int step = 0; step < 6; ++step)
        exchange();
    ASSERT_TRUE(copies.find_vehicle(1));
    EXPECT_GT(copied_body(0).fire.count_cells(), 0u);
}

TEST_F(vehicles, a_fire_that_starts_before_a_client_requests_the_new_vehicle_burns_there_too)
{
    spawn(vehicle_text({row_of_blocks(9)}));
    update_world(2);
    ASSERT_TRUE(body(0).fire.ignite(body(0).simulation, {2, 0, 0}, 2));
    update_world(1);
    for (int step = 0; step < 3; ++step)
        exchange();
    ASSERT_TRUE(copies.find_vehicle(1));
    EXPECT_GT(copied_body(0).fire.count_cells(), 0u);
}

TEST_F(vehicles, snapshot_has_the_same_design_as_the_vehicle)
{
    rules.unlock_all_components = true;
    spawn(vehicle_text({row_of_blocks(2) + part("battery_small", 8) + part("02_wedge", 14), part("01_block", 20)}));
    update_world(2);
    c_scene_vehicle& vehicle = *scene.local_vehicles->find_vehicle(1);
    constexpr uint32_t flags = 1 << c_vehicle_serialize_context::design;
    const mm_string text = c_vehicle_snapshot(vehicle, flags).get_design_text();
    c_scene_vehicle copy({});
    ASSERT_TRUE(copy.read({scene.tech_tree.get(), nullptr, flags}, mm_buffer(text.data(), text.length()),
                          e_archive_format::xml));
    EXPECT_EQ(copy.write_text(flags), vehicle.write_text(flags));
}

// Otherwise, each vehicle would have a player's share of the scripts' time and memory on all clients.
TEST_F(vehicles, clients_know_which_vehicles_have_the_same_owner)
{
    mm_network_peer& bob = join(2, {10, 5, 0});
    bob.is_authorized = true;
    const std::string text = vehicle_text({row_of_blocks(1)});
    spawn(text);
    send_spawn(bob, text, {20, 5, 0});
    finish_jobs();
    spawn(text, {30, 5, 0});
    ASSERT_NE(ada.steam_id, bob.steam_id);
    let_it_arrive();
    const auto get_key = [&](uint32_t id)
    {
        const c_vehicle_local_container_entry* const entry = copies.find_entry(id);
        return entry ? entry->vehicle->get_owner_key() : 0;
    };
    EXPECT_EQ(get_key(1), get_key(3));
    EXPECT_NE(get_key(1), get_key(2));
    for (const uint32_t id : {1, 2, 3})
        EXPECT_GT(get_key(id), UINT32_MAX) << "could be a vehicle's id";
}

TEST_F(vehicles, only_the_server_may_send_damage_rays)
{
    spawn(vehicle_text({row_of_blocks(1)}), {30, 5, 0});
    let_it_arrive();
    const mm_vec3d place = mat4d_get_translation(body(0).physics_object->transform);
    const auto count_impacts = [&](mm_network_peer& sender)
    {
        ask<c_client_to_server_request_damage_raycast>(sender, place + mm_vec3d{0, 5, 0}, place, 5000.0f);
        scene.contacts->broadcast(network);
        return take<c_server_to_client_event_add_vehicle_physics_contact>(ada).size();
    };
    ada.is_admin = true;
    EXPECT_EQ(count_impacts(ada), 0u);
    EXPECT_EQ(count_impacts(*network.find_peer(0)), 1u);
    body(0).vehicle->is_invulnerable = true;
    EXPECT_EQ(count_impacts(*network.find_peer(0)), 0u);
}

TEST_F(vehicles, repairs_reach_the_clients)
{
    spawn(vehicle_text({row_of_blocks(1)}));
    let_it_arrive();
    copied_body(0).components[0]->damage = 3;
    ask<c_client_to_server_request_repair_vehicle>(ada, c_component_address{.vehicle_id = 1}, mm_vec3d(), 2);
    exchange();
    EXPECT_EQ(copied_body(0).components[0]->damage, 1u);
}

TEST_F(vehicles, players_without_rights_change_nothing)
{
    spawn(two_bodies);
    update_world(2);
    addon.take_calls();
    rules.host_lock = true;
    mm_network_peer& bob = join(2, {10, 5, 0});
    send_spawn(bob, vehicle_text({row_of_blocks(1)}));
    ask<c_client_to_server_request_use_workbench>(bob);
    ask<c_client_to_server_request_edit_vehicle>(bob, 1u);
    ask<c_client_to_server_request_teleport_vehicle>(bob, 1u, false);
    ask<c_client_to_server_request_clear_all_vehicles>(bob);
    ask<c_client_to_server_request_debug_spawn_vehicle>(bob);
    update_world(2);
    EXPECT_EQ(currency, 44);
    EXPECT_EQ(scene.vehicles->records.size(), 1u);
    EXPECT_THAT(addon.take_calls("onVehicle"), ElementsAre());
    for (const int32_t id : {24, 31, 33, 35, 61})
        EXPECT_EQ(find_request_row(id)->right, e_request_right::world) << id;

    ada.is_admin = true;
    ask<c_client_to_server_request_send_chat_message>(ada, mm_string("?add_auth 2"));
    ask<c_client_to_server_request_spawn_meteor>(bob, mm_vec3d{10, 5, 0}, 1.0f);
    rules.host_lock = false;
    send_spawn(bob, vehicle_text({row_of_blocks(1)}), {20, 5, 0});
    finish_jobs();
    EXPECT_EQ(currency, 42);
    EXPECT_TRUE(take<c_server_to_client_event_spawn_meteor>(ada).empty());
}

TEST_F(vehicles, show_their_first_author_on_the_map)
{
    ada.name = "Ada";
    get_difficulty_settings().map_show_vehicles = true;
    get_localization_table().set_text(1387, "Vehicle (Made by ###)");
    const struct
    {
        const char *authors, *title;
    } cases[] = {{R"(<authors><author steam_id="7" username="Ann"/></authors>)", "Vehicle (Made by Ann)"},
                 {"", "Vehicle (Made by Ada)"}}; // who spawned it
    for (const auto& [authors, title] : cases)
    {
        const uint32_t id = scene.vehicles->vehicle_counter + 1;
        std::string text = vehicle_text({row_of_blocks(1)});
        spawn(text.insert(text.find("<bodies>"), authors));
        update_world(63);
        ASSERT_TRUE(scene.local_vehicles->find_vehicle(id));

        c_server_to_client_event_add_map_vehicle shown;
        shown.vehicle_id = id;
        shown.map_kind = 1;
        scene.map_data->map_vehicles.clear();
        scene.map_data->add_map_vehicle(shown);
        scene.map_data->set_map_vehicle_name(id, "Tug");
        scene.map_data->update_map_vehicles(*scene.local_vehicles);
        const mm_vec3d& position = scene.map_data->map_vehicles[0].transform.columns[3].xyz;
        c_event_game_to_logic_map_hover pointer;
        pointer.cursor = {static_cast<float>(position.x), static_cast<float>(position.y)};
        const c_map_hover_data found = resolve_map_hover(scene, pointer);
        EXPECT_EQ(found.kind, map_hover_vehicle);
        EXPECT_EQ(found.title, title);
        EXPECT_EQ(found.text, "Tug");
    }
}

TEST_F(vehicles, are_chosen_on_the_map_by_the_nearest_icon)
{
    get_difficulty_settings().map_show_vehicles = true;
    for (const uint32_t id : {1, 2, 3})
    {
        c_server_to_client_event_add_map_vehicle shown;
        shown.vehicle_id = id;
        shown.map_kind = 1;
        shown.is_editable = true;
        scene.map_data->add_map_vehicle(shown);
        scene.map_data->map_vehicles.back().transform.columns[3].xyz.x = 0.03 * id;
    }
    for (const uint32_t id : {1, 2, 3})
    {
        c_event_game_to_logic_map_hover pointer;
        pointer.cursor = {0.03f * static_cast<float>(id), 0};
        const c_map_hover_data found = resolve_map_hover(scene, pointer);
        EXPECT_EQ(found.value_2, id);
        EXPECT_EQ(found.covered_vehicles.size(), id == 2 ? 2u : 1u);
    }
}

TEST_F(vehicles, are_followed_by_marks_on_a_players_map)
{
    spawn(vehicle_text({row_of_blocks(1)}));
    let_it_arrive();
    c_map_object mark;
    mark.position_type = 1;
    mark.vehicle_id = 1;
    const mm_vec3d position = get_map_object_position(client.scene, mark);
    EXPECT_GT(position.x, 5);
    EXPECT_TRUE(near(position, copies.find_vehicle(1)->transform.columns[3].xyz, 1e-6));
}

TEST_F(vehicles_slow, hostile_files_do_not_keep_a_raft_from_spawning)
{
    const auto with_body_child = [](const std::string& child)
    {
        std::string text = vehicle_text({row_of_blocks(2)});
        return text.insert(text.find("</body>"), child);
    };
    const auto with_authors = [](int count)
    {
        std::string authors, text = vehicle_text({row_of_blocks(1)});
        for (int id = 0; id < count; ++id)
            authors += "<author steam_id=\"" + std::to_string(id) + "\"/>";
        return text.insert(text.find("<bodies>"), "<authors>" + authors + "</authors>");
    };
    std::vector<std::string> texts = {
        with_body_child(R"(<initial_local_transform 30="nan"/>)"),
        with_body_child(R"(<outer_compartment_fires count="4000000000"><active_fire0><nodes>
            <f type="4000000000" active="true"/></nodes></active_fire0></outer_compartment_fires>)"),
        with_authors(100000), with_authors(1000000)};
    // Every definition gets each kind of nonsense.
    for (const char* object : {R"(<o r="1,0,0,0,1,0,0,0,1"><vp x="255"/></o>)", R"(<o r="0,0,0,0,0,0,0,0,0"/>)",
                               R"(<o fluid_type="4000000000" sc="4000000000"/>)",
                               R"(<o><microprocessor_definition width="4294967295" length="1"/></o>)",
                               R"(<o><microprocessor_definition width="0" length="0"/></o>)"})
    {
        std::vector<std::string> bodies;
        for (const c_vehicle_component_definition* definition : scene.tech_tree->definitions)
            bodies.push_back("<c d=\"" + std::string(definition->name) + "\">" + object + "</c>");
        for (const std::string& components : bodies)
            texts.push_back(vehicle_text({components}));
    }

    rules.unlock_all_components = true;
    for (const std::string& text : texts)
    {
        SCOPED_TRACE(text.substr(0, 300));
        spawn(text);
        spawn(vehicle_text({row_of_blocks(4)}), {100, 5, 0});
        update_world(63);
        const c_scene_vehicle* const raft = scene.local_vehicles->find_vehicle(scene.vehicles->vehicle_counter);
        ASSERT_TRUE(raft);
        EXPECT_EQ(raft->total_mass, 4);
        for (const auto& record : scene.vehicles->records)
            record->request_removal();
        update_world(1);
        ada.get_events()->clear();
    }
}

TEST_F(vehicles_slow, coupled_engine_parts_without_number_do_not_keep_a_raft_from_spawning)
{
    const auto get_part = [](const char* name, int x, int y, int z)
    {
        return "<c d='" + std::string(name) + "'><o r='1,0,0,0,1,0,0,0,1'><vp x='" + std::to_string(x) + "' y='" +
               std::to_string(y) + "' z='" + std::to_string(z) + "'/></o></c>";
    };
    std::string parts = get_part("engine_cylinder", -1, 0, 0);
    for (int i = 0; i < 20'000; ++i) // nearly as many as a vehicle may have
        parts += get_part("engine_manifold", i % 250, i / 62'500, i / 250 % 250);
    rules.unlock_all_components = rules.infinite_money = true;
    spawn(vehicle_text({parts}));
    ASSERT_EQ(scene.vehicles->records.size(), 1u);
    spawn(vehicle_text({row_of_blocks(4)}), {200, 5, 0});
    update_world(63);
    const c_scene_vehicle* const engine = scene.local_vehicles->find_vehicle(1);
    ASSERT_TRUE(engine);
    ASSERT_EQ(engine->manifold_islands.size(), 1u);
    EXPECT_EQ(engine->manifold_islands[0]->member_count, 20'001u);
    EXPECT_TRUE(scene.local_vehicles->find_vehicle(2));
}

TEST_F(vehicles_slow, large_components_cannot_fill_the_memory)
{
    const auto get_stack = [](int count)
    {
        std::string parts;
        for (int i = 0; i < count; ++i)
            parts += "<c d='microprocessor'><o r='1,0,0,0,1,0,0,0,1'><vp x='" + std::to_string(i % 4 * 64 - 128) +
                     "' y='" + std::to_string(i / 4) + "'/><microprocessor_definition width='64' length='64'/></o></c>";
        return vehicle_text({parts});
    };
    rules.unlock_all_components = rules.infinite_money = true;
    spawn(get_stack(500));
    EXPECT_TRUE(scene.vehicles->records.empty());
    spawn(get_stack(8));
    EXPECT_EQ(scene.vehicles->records.size(), 1u);
}

TEST_F(vehicles, nearer_ones_are_sent_more_often)
{
    spawn(two_bodies);
    let_it_arrive();
    const auto get_interval = [&](uint32_t ticks_later, double shift) -> uint32_t
    {
        shift_body(0, shift);
        shift_body(1, shift);
        sync_motion(ticks_later);
        const std::vector<motion_event> told = take<motion_event>(ada);
        return told.empty() ? 0 : told[0].tick - network.network_tick;
    };
    EXPECT_EQ(get_interval(0, 0), 5u) << "once at the start";
    EXPECT_EQ(get_interval(100, 0.009), 0u) << "hardly moved";
    EXPECT_EQ(get_interval(0, 0.002), 5u);
    EXPECT_EQ(get_interval(4, 1), 0u) << "not due";
    EXPECT_EQ(get_interval(1, 0), 5u);
    ada.sync_position.z = 1005;
    EXPECT_EQ(get_interval(5, 0.2), 0u) << "too little to see from there";
    EXPECT_EQ(get_interval(0, 0.02), 105u);
    ada.sync_position.z = 7300;
    EXPECT_EQ(get_interval(105, 2), 720u);
    ada.sync_position.z = 0;
    EXPECT_EQ(get_interval(720, 2), 540u);
    EXPECT_TRUE(take<motion_event>(*network.find_peer(0)).empty());
}

TEST_F(vehicles, move_smoothly_on_a_client_body_by_body)
{
    spawn(two_bodies);
    let_it_arrive();
    sync_motion(0);
    exchange();
    const auto play_tick = [&](uint32_t tick)
    {
        copies.push_vehicle_body_transforms(*client.scene.physics, tick);
        client.scene.physics->apply_commands();
        client.scene.physics->step(1 / 60.0f, 1 / 60.0f);
        client.scene.physics->sync_from_world();
    };
    const auto get_lag = [&](uint32_t i)
    { return body(i).physics_object->transform[12] - copied_body(i).physics_object->transform[12]; };

    for (const double second_shift : {1.0, 3.0}) // with the first body, then away from it
    {
        shift_body(0, 1);
        shift_body(1, second_shift);
        sync_motion(5);
        const auto& told = static_cast<const motion_event&>(*ada.get_events()->back());
        EXPECT_EQ(told.entries[1].kind, second_shift == 1 ? c_body_motion::rigid : c_body_motion::relative);
        exchange();
        for (uint32_t tick = 0; tick < 5; ++tick)
        {
            play_tick(network.network_tick + tick);
            EXPECT_NEAR(get_lag(0), (4 - tick) / 5.0, 1e-4);
            EXPECT_NEAR(get_lag(1), second_shift * (4 - tick) / 5, 1e-4);
        }
    }
}

TEST_F(vehicles, can_be_reset_to_their_spawn_or_removed)
{
    spawn(vehicle_text({row_of_blocks(3)}));
    let_it_arrive();
    const mm_mat4d start = body(0).physics_object->transform;
    body(0).components[0]->damage = 9;
    ASSERT_TRUE(take_vehicle_snapshot(scene, *body(0).vehicle)->write_files(files)); // as a save does
    shift_body(0, 40);
    update_world(1);
    addon.take_calls();
    ask<c_client_to_server_request_teleport_vehicle>(ada, 1u, false);
    scene.post_physics_sync(); // the tick runs before the world sync
    let_it_arrive();
    EXPECT_THAT(addon.take_calls("onVehicleTeleport"), ElementsAre("onVehicleTeleport 1 1 50.25 5.0 0.0"));
    EXPECT_TRUE(near(copied_body(0).physics_object->transform, start, 1e-6));
    EXPECT_EQ(copied_body(0).components[0]->damage, 0u);
    EXPECT_EQ(copies.entries.size(), 1u);

    rules.cleanup_vehicle = false;
    ask<c_client_to_server_request_teleport_vehicle>(ada, 1u, true);
    EXPECT_THAT(addon.take_calls(), ElementsAre()) << "removal is switched off";
    rules.cleanup_vehicle = true;
    scene.vehicles->records[0]->edit_grid_id = "";
    ask<c_client_to_server_request_teleport_vehicle>(ada, 1u, true);
    EXPECT_THAT(addon.take_calls(), ElementsAre()) << "it isn't from a workbench";
    scene.vehicles->records[0]->edit_grid_id = "bench";
    ask<c_client_to_server_request_teleport_vehicle>(ada, 1u, true);
    update_world(1);
    exchange();
    EXPECT_THAT(addon.take_calls("onVehicleDespawn"), ElementsAre("onVehicleDespawn 1 -1"));
    EXPECT_TRUE(copies.entries.empty());
    EXPECT_TRUE(scene.vehicles->records.empty());
    EXPECT_EQ(read_file(1), "none");
}

TEST_F(vehicles, emp_weakens_with_distance)
{
    struct upset_component : c_scene_vehicle_component_dynamic_base
    {
        uint32_t get_type() const override { return 0; }
        void add_emp(uint32_t added) override { ticks += added; }
        uint32_t ticks = 0;
    };
    spawn(vehicle_text({row_of_blocks(1)}));
    update_world(63);
    upset_component component;
    body(0).dynamic_components.push_back(&component);
    const mm_vec3d place = mat4d_get_translation(body(0).physics_object->transform);
    c_event_list& own_events = *network.joined_peers[0]->get_events();
    ada.is_admin = true;
    for (const auto& [distance, inner, outer, ticks] : {std::tuple(5.0, 10.0f, 20.0f, 1000),
                                                        {15.0, 10.0f, 20.0f, 500},
                                                        {25.0, 10.0f, 20.0f, 0},
                                                        {10.0, 10.0f, 10.0f, 0},
                                                        {5.0, 20.0f, -1.0f, 0}})
    {
        component.ticks = 0;
        own_events.clear();
        ask<c_client_to_server_request_spawn_emp>(ada, place + mm_vec3d{distance, 0, 0}, 1000u, inner, outer);
        apply_game_events(session, own_events);
        EXPECT_NEAR(component.ticks, ticks, 1) << distance;
    }
    body(0).dynamic_components.pop_back();
}

TEST_F(vehicles, a_requested_save_spreads_large_vehicles_over_ticks)
{
    rules.unlock_all_components = true;
    std::string batteries;
    for (int i = 0; i < 64; ++i)
        batteries += part("battery_small", 3 * i);
    for (int i = 0; i < 3; ++i)
        spawn(vehicle_text({batteries}), {0, 5, 50.0 * i});
    update_world(2);
    c_game_saver& saver = session.logic.saver;
    saver.save_requested = true;
    for (int tick = 0; tick < 3; ++tick)
    {
        saver.update(files, network, session.logic_to_game);
        EXPECT_FALSE(saver.save_task) << tick;
    }
    scene.vehicles->find_record(2)->request_removal();
    update_world(1);
    saver.update(files, network, session.logic_to_game);
    ASSERT_TRUE(saver.wait_for_save());
    EXPECT_FALSE(saver.is_saving());
    for (const uint32_t id : {1u, 2u, 3u})
        EXPECT_EQ(files.user_file_exists(get_vehicle_state_file_path(id)), id != 2) << id;
}
