// A scene with its own game data folder, which the test fills with tile files.
#pragma once

#include "environment/hazards/scene_emitter_registry.h"
#include "foundation/io/file_system.h"
#include "foundation/threads/task_thread.h"
#include "network/network_api.h"
#include "physics/physics_scene.h"
#include "scene/scene.h"
#include "support/process_state.h"
#include "support/run_until.h"
#include "support/test_folder.h"
#include "tiles/definition/tile_library.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_streaming_manager.h"
#include "tiles/tree_manager.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

#include <filesystem>
#include <fstream>

struct tile_world : testing::Test
{
    tile_world()
    {
        std::filesystem::current_path(folder.path);
        std::filesystem::create_directories("rom/data/tiles");
        player.state = mm_network_peer::joined;
        player.open_update(0, 16);
        restart();
    }

    ~tile_world() override
    {
        scene.clear_session();
        std::filesystem::current_path(original_folder);
    }

    void restart()
    {
        scene.clear_session();
        scene.files = &files;
        scene.physics->init(nullptr, nullptr);
        scene.physics->destroy_box(scene.physics->anchor_box);
        scene.env_data->particles = scene.particles.get();
        player.character = &scene.dynamics->add_object({}, e_dynamic_object_type::character);
        player.recompute_tile = true;
    }

    static void write_tile(const std::string& name, const std::string& content = "", const std::string& attributes = "")
    {
        std::ofstream("rom/data/tiles/" + name + ".xml")
            << "<definition " << attributes << ">" << content << "</definition>";
    }

    // Places a tile with the given objects at (0, 0) and waits until it simulates.
    c_scene_tile_definition& load(const std::string& content, const std::string& attributes = "")
    {
        write_tile("island12", content, attributes);
        scene.tiles->load_tile_library(files, nullptr);
        home = scene.tiles->place_tile(scene, {}, get_tile_path("island12"), true);
        return come_back();
    }

    void tick(int count = 1)
    {
        for (; count > 0; --count)
        {
            scene.tiles->update(scene, network);
            scene.trees->update(scene, network, {});
            scene.physics->apply_commands();
            scene.tiles->update_player_tiles(scene, network);
        }
    }

    void travel(double x, e_tile_state awaited)
    {
        player.sync_position = {x, 0, 0};
        if (!poll_until([&] { return home->state == awaited; }, [&] { tick(); }))
            throw std::runtime_error("the tile did not reach its state");
    }

    void go_away() { travel(5000, e_tile_state::stored); }

    c_scene_tile_definition& come_back()
    {
        travel(0, e_tile_state::simulating);
        return *home->get_definition();
    }

    // Removes and returns the events of one kind that were sent to the player.
    template <class event> std::vector<event> take_events()
    {
        std::vector<event> found;
        c_event_list& events = *player.get_events();
        for (uint32_t i = 0; i < events.size();)
        {
            if (events[i]->type_id == network_record_id<event>)
                found.push_back(static_cast<event&>(*events.take_at(i)));
            else
                ++i;
        }
        return found;
    }

    const std::filesystem::path original_folder = std::filesystem::current_path();
    test_folder folder;
    const scoped_process_state process{e_test_role::dedicated_server, &folder};
    mm_file_system files;
    mm_network_api network;
    mm_network_peer& player = network.add_peer(1, 42);
    c_scene scene;
    c_pseudo_data_tile* home = nullptr;
};
