// A server and one client in memory that exchange vehicles. Ada is authorized and has 100 in currency.
#pragma once

#include <thread>

#include "foundation/io/archive.h"
#include "foundation/io/state_file.h"
#include "game/events/event_handlers.h"
#include "game/requests/request_handlers.h"
#include "network/events/interface_events.h"
#include "network/events/vehicle_events.h"
#include "network/requests/interaction_requests.h"
#include "network/requests/world_requests.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "platform/role.h"
#include "scene/streaming/vehicle_streaming.h"
#include "scene/streaming/vehicle_sync.h"
#include "scene/streaming/world_sync.h"
#include "serialisation/game_data.h"
#include "serialisation/game_settings.h"
#include "server/vehicle_texts.h"
#include "support/run_until.h"
#include "support/session_in_memory.h"
#include "support/test_addon.h"
#include "support/test_folder.h"
#include "support/values.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_files.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "vehicle/assembly/vehicle_snapshot.h"
#include "vehicle/framework/definition/definition_library.h"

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
            ASSERT_TRUE(poll_until([&] { return vehicles.is_loaded(*entry); }, [&] { std::this_thread::yield(); }));
            entry->state = e_vehicle_entry_state::loading; // the code under test must detect that the load has finished
        }
    }

    c_scene& scene = *application.scene;
    mm_file_system& files = platform.file_system;
};

class vehicle_session : public testing::Test, protected world_in_memory
{
protected:
    vehicle_session()
    {
        g_is_server = true;
        server_directory_override() = folder.path + "/";
        rules.unlock_all_components = rules.infinite_money = false;
        scene.game_data->unlocked_components = {"01_block", "battery_small"};
        scene.tech_tree->update_unlock_states(*scene.game_data);
        currency = 100;
        ada.is_authorized = true;
        rules.host_lock = false; // the world has no workbench, so vehicles may be anywhere
    }

    ~vehicle_session() override
    {
        rules.host_lock = true; // the default, which later tests rely on
        finish_jobs();          // they use the folder, which the client's end resets
    }

    void send_spawn(mm_network_peer& sender, const std::string& text, const mm_vec3d& position = {10, 5, 0},
                    const mm_string& name = "Error")
    {
        c_network_message_client_to_server_request_spawn_vehicle message;
        message.transform = at(position.x, position.y, position.z);
        message.edit_grid_id = "bench";
        message.peer_id = 77;
        message.vehicle_name = name;
        compress_buffer(mm_buffer(text.data(), static_cast<uint32_t>(text.size())), message.vehicle_data);
        handle_spawn_vehicle(session, sender, message);
    }
    void spawn(const std::string& text, const mm_vec3d& position = {10, 5, 0})
    {
        send_spawn(ada, text, position);
        finish_jobs();
    }
    void finish_jobs() { scene.local_vehicles->jobs.finish_all(); }

    // The first pass may only start writing a design.
    void answer_requests()
    {
        answer_vehicle_requests(scene, files, network);
        finish_jobs();
        answer_vehicle_requests(scene, files, network);
    }

    void update_world(uint32_t updates)
    {
        for (; updates > 0; --updates)
        {
            ++network.network_tick;
            scene.range_table->update(scene, files, network);
            wait_for_files();
            finish_jobs();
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
        answer_requests();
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
