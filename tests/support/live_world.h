// A server's scene on a calm sea with one player at the origin. It streams and ticks objects and vehicles.
#pragma once

#include <thread>

#include "environment/hazards/flares_and_lights.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "foundation/io/file_system.h"
#include "network/messages/messages.h"
#include "network/network_api.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "physics/ticking_world.h"
#include "platform/role.h"
#include "scene/scene.h"
#include "scene/streaming/world_sync.h"
#include "support/near.h"
#include "support/process_state.h"
#include "support/run_until.h"
#include "support/test_folder.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_files.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "vehicle/framework/definition/definition_library.h"
#include "world_objects/movables/scene_object_movable.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

struct live_world : testing::Test
{
    live_world()
    {
        scene.physics->init(nullptr, nullptr);
        scene.physics->destroy_box(scene.physics->anchor_box);
        scene.env_data->particles = scene.particles.get();
        player.character = &objects.spawn_character({}, e_char_type::player, 0, 0, {});
        player.state = mm_network_peer::joined;
        player.open_update(0, 16);
    }

    // `prepare` fills the record before it goes live.
    template <class function>
    c_pseudo_object& add(e_dynamic_object_type type, const mm_mat4d& transform, function prepare)
    {
        c_pseudo_object& object = objects.add_object(transform, type);
        prepare(object);
        objects.make_live(scene, object);
        return object;
    }
    c_pseudo_object& add(e_dynamic_object_type type, const mm_mat4d& transform)
    {
        return add(type, transform, [](c_pseudo_object&) {});
    }

    // Adds a row of three blocks along x, starting at the vehicle's origin. Its body has id 1.
    c_vehicle_record& add_vehicle(const mm_mat4d& transform)
    {
        if (scene.tech_tree->definitions.empty())
            scene.tech_tree->load_definitions(files);
        c_vehicle_record& record = scene.vehicles->add_record(transform);
        mm_string text = "<vehicle data_version=\"3\"><bodies><body unique_id=\"1\"><components>";
        for (const char* x : {"0", "1", "2"})
            text += mm_string("<c><o r=\"1,0,0,0,1,0,0,0,1\"><vp x=\"") + x + "\"/></o></c>";
        text += "</components></body></bodies></vehicle>";
        EXPECT_TRUE(files.write_user_text_file_bin(get_vehicle_file_path(record.id), text));
        return record;
    }
    c_scene_vehicle& wait_until_loaded(const c_vehicle_record& record)
    {
        const auto is_loaded = [&] { return scene.local_vehicles->find_vehicle(record.id) != nullptr; };
        if (!poll_until(is_loaded, [&] { scene.range_table->update(scene, files, network); }))
            throw std::runtime_error("the vehicle did not load");
        return *scene.local_vehicles->find_vehicle(record.id);
    }

    // Runs ticks in the same order as the game logic.
    void run(int ticks)
    {
        for (int i = 0; i < ticks; ++i)
        {
            ++network.network_tick;
            objects.update_live_objects(scene, network);
            static_cast<void>(scene.env_data->update(*scene.ocean, scene.local_vehicles->hulls));
            scene.flares_and_lights->prune_flares_and_lights();
            scene.physics->apply_commands();
            scene.physics->step(1.0f / 60, 1.0f / 180);
            scene.range_table->update(scene, files, network);
            scene.physics->apply_commands();
            scene.physics->sync_from_world();
            scene.post_physics_sync();
        }
    }

    // Pauses between the ticks, since vehicles load and are saved on another thread.
    template <class condition> [[nodiscard]] bool run_until(condition is_reached)
    {
        return poll_until(is_reached, [&] { run(1); });
    }

    // Returns the events of one kind sent to the player so far.
    template <class event> std::vector<event> told()
    {
        std::vector<event> found;
        for (const std::unique_ptr<c_server_to_client_event>& any : *player.get_events())
        {
            if (any->type_id == network_record_id<event>)
                found.push_back(static_cast<event&>(*any));
        }
        return found;
    }

    test_folder folder;
    const scoped_process_state process{e_test_role::dedicated_server, &folder};
    mm_file_system files;
    mm_network_api network;
    mm_network_peer& player = network.add_peer(1, 42);
    c_scene scene;
    c_pseudo_object_table& objects = *scene.dynamics;
};
