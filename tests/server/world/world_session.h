// A server with one joined client, all kinds of damage on, and helpers to put things into its world.
#pragma once

#include "foundation/io/archive.h"
#include "foundation/math/rigid_transform.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "platform/settings/content_packs.h"
#include "server/vehicle_texts.h"
#include "support/simulated/simulated_session.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

#include "environment/weather/scene_weather.h"
#include "network/requests/player_requests.h"
#include "tiles/tile_streaming_manager.h"

inline mm_mat4d placed_at(const mm_vec3d& position)
{
    return make_rigid_transform(position, {});
}

inline std::string part_at(const std::string& definition, int x, int y, int z)
{
    return "<c d=\"" + definition + R"("><o r="1,0,0,0,1,0,0,0,1"><vp x=")" + std::to_string(x) + "\" y=\"" +
           std::to_string(y) + "\" z=\"" + std::to_string(z) + "\"/></o></c>";
}

// Returns the blocks of a closed, hollow box with the given size in voxels.
inline std::string hollow_box(int width, int height, int length)
{
    std::string parts;
    for (int x = 0; x < width; ++x)
        for (int y = 0; y < height; ++y)
            for (int z = 0; z < length; ++z)
                if (x == 0 || y == 0 || z == 0 || x == width - 1 || y == height - 1 || z == length - 1)
                    parts += part_at("01_block", x, y, z);
    return parts;
}

class world_session : public testing::Test, public simulated_session
{
protected:
    explicit world_session(e_test_world test_world = e_test_world::bare_ocean)
        : simulated_session(60, /*seed*/ 0, test_world)
    {
        run(5); // the server first applies the settings that it has sent to itself
        get_content_pack_flags().arid_content_enabled = get_content_pack_flags().weapons_content_enabled = true;
        c_difficulty_settings& rules = server.settings.difficulty;
        rules.vehicle_damage = rules.npc_damage = rules.sharks = rules.megalodon = true;
        join_player();
        const mm_vec2i tile = scene.tiles->find_ocean_tile_in_range(0, 3000, {30000, 0, -30000}).value();
        sea = {tile.x * 1000.0, 0, tile.y * 1000.0};
        teleport_player(sea);
    }
    ~world_session() override { get_content_pack_flags() = saved_packs; }

    void join_player()
    {
        server.settings.mode.override_weather = true; // no wind
        scene.weather->wind_override = {};
        for (const auto& [center, half_size] : walls)
            scene.physics->create_box(center, half_size, 0, 0, 0, false, false);
        client = &start_client(2);
        for (const auto& [center, half_size] : walls)
            seen().physics->create_box(center, half_size, 0, 0, 0, false, false);
        EXPECT_TRUE(run_until([&] { return seen().local_player != nullptr; }));
        get_player().is_admin = true;
    }
    // Saves the world, restarts the server and lets the player join again, at the same place.
    void restart()
    {
        server.save();
        restart_server();
        join_player();
    }
    // Returns once the vehicle is in both worlds.
    void wait_for_vehicle(uint32_t id)
    {
        EXPECT_TRUE(run_until([&] { return find_vehicle(scene, id) && find_vehicle(seen(), id); }, 100000));
    }

    c_scene& seen() const { return *client->application.scene; } // the client's copy of the world
    mm_network_peer& get_player() const { return *network.joined_peers.back(); }

    void teleport_player(const mm_vec3d& position)
    {
        client->ask<c_client_to_server_request_teleport>(position);
        run(30);
    }
    // Returns once the vehicle is in both worlds.
    uint32_t add_vehicle(const std::string& parts, const mm_vec3d& position)
    {
        return add_vehicle_file(vehicle_text({parts}).c_str(), position);
    }
    uint32_t add_vehicle_file(const mm_string& text, const mm_vec3d& position)
    {
        const uint32_t id = place_vehicle(placed_at(position), text.c_str());
        wait_for_vehicle(id);
        return id;
    }
    static c_scene_vehicle* find_vehicle(const c_scene& world, uint32_t id)
    {
        return world.local_vehicles->find_vehicle(id);
    }
    mm_physics_scene_object& get_body(uint32_t vehicle_id) const
    {
        return *find_vehicle(scene, vehicle_id)->bodies[0]->physics_object;
    }
    // Adds a static box to both worlds, also after a restart.
    void add_wall(const mm_vec3d& center, const mm_vec3& half_size)
    {
        walls.push_back({center, half_size});
        for (const c_scene* const world : {&scene, &seen()})
            world->physics->create_box(center, half_size, 0, 0, 0, false, false);
    }
    c_pseudo_object& wait_until_live(c_pseudo_object& object)
    {
        EXPECT_TRUE(run_until([&] { return object.live && seen().dynamics->find_live_object(object.id); }));
        return object;
    }

    const c_content_pack_flags saved_packs = get_content_pack_flags();
    c_scene& scene = *server.application.scene;
    c_pseudo_object_table& objects = *scene.dynamics;
    simulated_machine* client = nullptr;
    mm_vec3d sea; // open water, where the player is
    std::vector<std::pair<mm_vec3d, mm_vec3>> walls;
};
