// A vehicle from the spawn message to the other players' worlds, with server and client in memory.
#include <thread>

#include "environment/hazards/scene_emitter_registry.h"
#include "foundation/io/archive.h"
#include "game/events/event_handlers.h"
#include "game/requests/request_handlers.h"
#include "game/sync/vehicle_transponders.h"
#include "network/events/interface_events.h"
#include "network/events/vehicle_events.h"
#include "network/peer_data.h"
#include "network/requests/interaction_requests.h"
#include "network/requests/world_requests.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "platform/role.h"
#include "scene/streaming/vehicle_streaming.h"
#include "scene/streaming/world_sync.h"
#include "serialisation/game_data.h"
#include "serialisation/game_settings.h"
#include "server/vehicle_texts.h"
#include "support/near.h"
#include "support/session_in_memory.h"
#include "support/test_addon.h"
#include "support/test_folder.h"
#include "support/values.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_files.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "vehicle/framework/definition/definition_library.h"

using testing::ElementsAre;

namespace
{
using motion_event = c_server_to_client_event_set_vehicle_body_motion_state;
using delta_event = c_server_to_client_event_delta_update_vehicle_state;

struct world_in_memory : session_in_memory
{
    world_in_memory()
    {
        scene.physics->init(nullptr, nullptr);
        scene.tech_tree->load_definitions(files);
    }

    void wait_for_files() const
    {
        c_vehicle_local_container& vehicles = *scene.local_vehicles;
        for (const auto& entry : vehicles.entries)
        {
            if (entry->state != e_vehicle_entry_state::loading)
                continue;
            while (!vehicles.is_loaded(*entry))
                std::this_thread::yield();
            entry->state = e_vehicle_entry_state::loading; // the code under test must detect that the load has finished
        }
    }

    c_scene& scene = *application.scene;
    mm_file_system& files = platform.file_system;
};

class vehicles : public testing::Test, protected world_in_memory
{
protected:
    vehicles()
    {
        g_is_server = true;
        server_directory_override() = folder.path + "/";
        rules.unlock_all_components = rules.infinite_money = false;
        scene.game_data->unlocked_components = {"01_block", "battery_small"};
        scene.tech_tree->update_unlock_states(*scene.game_data);
        currency = 100;
        ada.is_authorized = true;
    }

    void spawn(const std::string& text)
    {
        c_network_message_client_to_server_request_spawn_vehicle message;
        message.transform = at(10, 5, 0);
        message.edit_grid_id = "bench";
        message.peer_id = 77;
        compress_buffer(mm_buffer(text.data(), static_cast<uint32_t>(text.size())), message.vehicle_data);
        handle_spawn_vehicle(session, ada, message);
    }

    void update_world(uint32_t updates)
    {
        for (; updates > 0; --updates)
        {
            ++network.network_tick;
            scene.range_table->update(scene, files, network);
            wait_for_files();
            scene.physics->apply_commands();
            scene.post_physics_sync();
        }
    }

    // Ada's client applies its pending events, then the server handles her requests.
    void exchange()
    {
        g_is_server = false;
        apply_game_events(client.session, c_event_list(std::move(*ada.get_events())));
        for (const auto& message : c_network_message_list(std::move(ada.single_queue)))
            copies.set_vehicle_data(static_cast<c_network_message_server_to_client_set_vehicle_data&>(*message),
                                    *client.scene.tech_tree);
        client.wait_for_files();
        copies.request_vehicle_states(client.network.requests);
        client.scene.physics->apply_commands();
        g_is_server = true;
        c_request_list requests;
        for (std::unique_ptr<c_client_to_server_request> request; client.network.requests.pop(request);)
            requests.push_back(std::move(request));
        handle_client_request(session, ada, requests);
    }

    void let_it_arrive()
    {
        update_world(63);
        for (int step = 0; step < 3; ++step)
            exchange();
        ASSERT_TRUE(copies.find_vehicle(1));
    }

    c_scene_vehicle_body& body(uint32_t index) { return *scene.local_vehicles->find_vehicle(1)->bodies[index]; }
    c_scene_vehicle_body& copied_body(uint32_t index) { return *copies.find_vehicle(1)->bodies[index]; }
    void shift_body(uint32_t index, double x)
    {
        mm_physics_scene_object* const object = body(index).physics_object;
        scene.physics->set_transform(object, at(x, 0, 0) * object->transform);
    }
    void sync_motion(uint32_t ticks_later)
    {
        network.network_tick += ticks_later;
        simulation.game_logic.sync_vehicle_body_motion(network);
    }
    std::string read_file(uint32_t id)
    {
        mm_string text;
        return files.read_user_text_file_bin(get_vehicle_file_path(id), text) ? text.c_str() : "none";
    }

    const test_folder folder;
    c_game_mode_settings& rules = get_game_mode_settings();
    int32_t& currency = scene.game_data->currency;
    mm_network_peer& ada = join(1, {10, 5, 0});
    test_addon addon{*scene.scripts};
    world_in_memory client;
    c_vehicle_local_container& copies = *client.scene.local_vehicles;
};

using vehicles_slow = vehicles;

const std::string two_bodies = vehicle_text({row_of_blocks(2), part("battery_small", 8) + part("01_block", 14)});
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
        {"just enough", three_blocks, 6, 0},
        {"too dear", three_blocks, 5, {}},
        {"locked", hatch, 100, {}},
        {"locked, whatever the money", hatch, 100, {}, false, true},
        {"for nothing", three_blocks, 5, 5, false, true},
        {"on credit", hatch, 5, -70, true},
        {"the deepest debt", hatch, INT32_MIN + 1, INT32_MIN, true},
        {"without the unknown part", vehicle_text({part("unknown", 9) + row_of_blocks(1)}), 100, 98},
        {"which can't be cut from this", vehicle_text({part("unknown", 9) + part("battery_small", 0)}), 100, {}},
        {"many bodies", vehicle_text(std::vector(1024, row_of_blocks(1))), 2048, 0},
        {"too many", vehicle_text(std::vector(1025, row_of_blocks(1))), 3000, {}},
        {"empty", vehicle_text({""}), 100, {}},
        {"damaged", three_blocks.substr(0, 80), 100, {}},
    };
    for (const auto& bought : cases)
    {
        SCOPED_TRACE(bought.what);
        currency = bought.money;
        rules.unlock_all_components = bought.unlock_all;
        rules.infinite_money = bought.infinite_money;
        const uint32_t id = scene.vehicles->vehicle_counter + 1;
        spawn(bought.text);
        EXPECT_EQ(currency, bought.left.value_or(bought.money));
        EXPECT_EQ(scene.vehicles->find_record(id) != nullptr, bought.left.has_value());
        EXPECT_EQ(read_file(id) != "none", bought.left.has_value());
        const auto told = take<c_server_to_client_event_set_currency>(ada);
        ASSERT_EQ(told.size(), bought.left.has_value());
        if (!bought.left)
            continue;
        EXPECT_EQ(told[0].currency, *bought.left);
        EXPECT_THAT(addon.take_calls(), ElementsAre("onVehicleSpawn " + std::to_string(id) + " 1 10.0 5.0 0.0 " +
                                                    std::to_string(bought.money - *bought.left) + ".0"));
    }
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
        spawn(vehicle_text({row_of_blocks(1)}));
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
    compress_buffer(mm_buffer(text.data(), static_cast<uint32_t>(text.size())), answer.vehicle_data);
    const c_vehicle_local_container_entry& entry = copies.add_entry(answer.vehicle_id, {});
    copies.set_vehicle_data(answer, *client.scene.tech_tree);
    EXPECT_EQ(entry.state, e_vehicle_entry_state::requested) << "nor does a client take more from a server";
}

TEST_F(vehicles, spawn_as_new_but_keep_data_of_components_without_a_class)
{
    spawn(vehicle_text({R"(<c><o damage="7"/></c>)"}));
    EXPECT_THAT(read_file(1), testing::Not(testing::HasSubstr("damage")));

    const std::string charged = vehicle_text({R"(<c d="battery_small"><o charge="0.5"/></c>)"});
    spawn(charged);
    EXPECT_EQ(read_file(2), charged);
    update_world(2);
    ask<c_client_to_server_request_get_vehicle_data>(ada, 2u);
    ASSERT_EQ(ada.single_queue.size(), 1u);
    mm_buffer sent;
    ASSERT_TRUE(decompress_peer_data(
        static_cast<c_network_message_server_to_client_set_vehicle_data&>(*ada.single_queue[0]).vehicle_data, sent));
    EXPECT_EQ(std::string(sent.data, sent.data + sent.size), charged);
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
    std::string text = two_bodies;
    text.insert(text.find("<components>"), R"(<initial_local_transform 30="1e30" 33="0"/>)");
    spawn(text);
    update_world(2);
    EXPECT_TRUE(near(body(0).physics_object->transform, at(1e6 + 10.125, 5, 0), 1e-6));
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

TEST_F(vehicles, downloads_need_an_announcement_and_are_limited)
{
    spawn(two_bodies);
    update_world(2);
    mm_network_peer& uninformed = join(2, {});
    ask<c_client_to_server_request_get_vehicle_data>(uninformed, 1u);
    EXPECT_TRUE(uninformed.single_queue.empty());
    for (int i = 0; i < 1000; ++i)
    {
        ask<c_client_to_server_request_get_vehicle_data>(ada, 1u);
        ask<c_client_to_server_request_get_vehicle_state>(ada, 1u);
    }
    EXPECT_EQ(ada.single_queue.size(), 8u);
    EXPECT_EQ(take<c_server_to_client_event_sync_vehicle_physics>(ada).size(), 8u);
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
    ASSERT_TRUE(files.write_user_text_file_bin(get_vehicle_file_path(1), // as a save does
                                               write_vehicle_file(*scene.local_vehicles->find_vehicle(1))));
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
