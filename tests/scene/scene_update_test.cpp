#include "environment/hazards/flares_and_lights.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "environment/ocean/scene_ocean.h"
#include "environment/particles/particle_manager.h"
#include "environment/particles/water_trails.h"
#include "network/events/component_events.h"
#include "network/events/environment_events.h"
#include "network/events/object_events.h"
#include "network/messages/messages.h"
#include "network/network_api.h"
#include "physics/physics_scene.h"
#include "platform/p2p/p2p_service.h"
#include "platform/platform.h"
#include "platform/role.h"
#include "scene/scene.h"
#include "scene/world_clock.h"
#include "support/captured_log.h"
#include "tiles/tree_manager.h"

#include <gtest/gtest.h>

TEST(scene_update, ocean_time_follows_network_tick)
{
    mm_platform platform;
    mm_p2p_service service;
    mm_network_api network{service};
    c_scene scene;
    scene.clock->prepare();
    scene.update(platform, network, 0);
    scene.update(platform, network, 0);
    EXPECT_EQ(scene.ocean->ocean_time, 2u); // no session is active
    network.session_active = true;
    network.network_tick = 5000;
    scene.update(platform, network, 4999);
    EXPECT_EQ(scene.ocean->ocean_time, 5000u);
}

TEST(scene_update, announces_removed_drill_rods)
{
    mm_platform platform;
    mm_p2p_service service;
    mm_network_api network{service};
    mm_network_peer& player = network.add_peer(5, 5);
    player.state = mm_network_peer::joined;
    player.open_update(1, 16);
    c_scene scene;
    scene.clock->prepare();
    scene.physics->init(nullptr, nullptr);
    c_env_drill_rod& rod = *scene.env_data->drill_rods.emplace_back(new c_env_drill_rod);
    rod.pseudo_id = 42;
    g_is_server = true;
    scene.update(platform, network, 0);
    EXPECT_TRUE(player.get_events()->empty());
    rod.removed = true;
    scene.env_data->blast_markers.push_back({});
    scene.update(platform, network, 0);
    g_is_server = false;
    ASSERT_EQ(player.get_events()->size(), 1u);
    EXPECT_EQ(dynamic_cast<c_server_to_client_event_remove_drill_rod_data&>(*(*player.get_events())[0]).object_id, 42u);
    EXPECT_TRUE(scene.env_data->drill_rods.empty());
    EXPECT_TRUE(scene.env_data->blast_markers.empty()) << "blast markers last one tick";
}

TEST(scene_update, only_the_server_ignites_trees_near_flares)
{
    mm_platform platform;
    mm_p2p_service service;
    mm_network_api network{service};
    c_scene scene;
    scene.clock->prepare();
    scene.physics->init(nullptr, nullptr);
    scene.trees->add_tree(1, {3, 20, 0});
    const mm_shared_ptr<c_scene_flare> flare = scene.flares_and_lights->add_flare(
        *scene.particles, {3, 20, 0}, {255, 0, 0, 255}, c_scene_flare::e_state::burning, {});
    for (const bool is_server : {false, true})
    {
        g_is_server = is_server;
        scene.update(platform, network, 0);
        EXPECT_EQ(!scene.trees->cells[0]->burning.empty(), is_server);
    }
    g_is_server = false;
}

// Burnt trees don't grow again.
TEST(scene_update, flares_of_players_who_may_not_build_ignite_no_tree)
{
    mm_platform platform;
    mm_p2p_service service;
    mm_network_api network{service};
    network.settings.authorized = {5};
    g_is_server = true;
    const captured_log log;
    struct c_case
    {
        uint64_t account; // 0 is nobody
        uint32_t launcher_id;
    };
    for (const auto& [account, launcher_id] : {c_case{4, 0}, {5, 0}, {0, 0}, {4, 7}, {5, 7}, {0, 8}})
    {
        c_scene scene;
        scene.clock->prepare();
        scene.physics->init(nullptr, nullptr);
        for (const double x : {3, 4})
            scene.trees->add_tree(1, {x, 20, 0});
        const mm_shared_ptr<c_scene_flare> flare = scene.flares_and_lights->add_flare(
            *scene.particles, {3.5, 20, 0}, {255, 0, 0, 255}, c_scene_flare::e_state::burning, {});
        flare->thrower_account = account;
        flare->launcher_id = launcher_id;
        for (int tick = 0; tick < 3; ++tick)
            scene.update(platform, network, 0);
        EXPECT_EQ(scene.trees->cells[0]->burning.size(), account == 4 ? 0u : 2u) << account;
    }
    g_is_server = false;
    std::string lines = log.text();
    for (const std::string_view line :
         {"The player of account 5 set trees on fire", "Vehicle 7 of account 5 set trees on fire"})
    {
        const size_t start = lines.find(line);
        ASSERT_NE(start, std::string::npos) << line << " isn't in " << log.text();
        lines.erase(start, line.size());
    }
    EXPECT_EQ(lines.find("trees on fire"), std::string::npos) << "once for all trees";
}

TEST(scene_update, announces_fires_and_explosions)
{
    mm_platform platform;
    mm_p2p_service service;
    mm_network_api network{service};
    mm_network_peer& player = network.add_peer(5, 5);
    player.state = mm_network_peer::joined;
    player.open_update(1, 16);
    c_event_list& events = *player.get_events();
    c_scene scene;
    scene.clock->prepare();
    scene.physics->init(nullptr, nullptr);
    scene.env_data->particles = scene.particles.get();
    const mm_shared_ptr<c_scene_fire_source> fire = scene.env_data->create_fire_effect(1);
    fire->owner_id = 42;
    fire->position.y = 10;
    fire->magnitude = 0.1f;
    const mm_shared_ptr<c_particle_water_trail> jet = scene.water_trails->add_trail(false);
    const auto spray = [&] { jet->push({0, 10, 0}, {}, false, {}, 1); };
    g_is_server = true;
    scene.update(platform, network, 0);
    EXPECT_TRUE(events.empty());
    spray();
    scene.update(platform, network, 0);
    ASSERT_EQ(events.size(), 1u);
    spray();
    spray();
    scene.particles->queue_explosion(0, 500, {1, 2, 3}, 3600);
    scene.particles->queue_explosion(50, 1, {4, 5, 6}, 1);
    scene.update(platform, network, 0);
    scene.update(platform, network, 0);
    g_is_server = false;

    ASSERT_EQ(events.size(), 5u);
    const auto& weakened = dynamic_cast<c_server_to_client_event_sync_fire_magnitude&>(*events[0]);
    EXPECT_EQ(weakened.object_id, 42u);
    EXPECT_NEAR(weakened.magnitude, 0.04f, 0.001f);
    EXPECT_TRUE(weakened.is_lit);
    EXPECT_FALSE(dynamic_cast<c_server_to_client_event_sync_fire_magnitude&>(*events[1]).is_lit);
    const auto& pulse = dynamic_cast<c_server_to_client_event_spawn_emp&>(*events[2]);
    EXPECT_EQ(pulse.duration, 3600u);
    EXPECT_EQ(pulse.inner_radius, 250);
    EXPECT_EQ(pulse.outer_radius, 500);
    dynamic_cast<c_server_to_client_event_spawn_emp&>(*events[3]);
    EXPECT_EQ(dynamic_cast<c_server_to_client_event_spawn_explosion&>(*events[4]).magnitude, 50);
}

// A tile's fire has no id on the wire, so each machine puts it out by itself.
TEST(scene_update, water_puts_out_an_islands_fire_on_a_client_too)
{
    mm_platform platform;
    mm_p2p_service service;
    mm_network_api network{service};
    c_scene scene;
    scene.clock->prepare();
    scene.physics->init(nullptr, nullptr);
    scene.env_data->particles = scene.particles.get();
    const mm_shared_ptr<c_scene_fire_source> island_fire = scene.env_data->create_fire_effect(1);
    const mm_shared_ptr<c_scene_fire_source> object_fire = scene.env_data->create_fire_effect(1);
    object_fire->owner_id = 42; // the server sends its magnitude
    for (c_scene_fire_source* const fire : {&*island_fire, &*object_fire})
    {
        fire->position.y = 10;
        fire->magnitude = 0.1f;
    }
    const mm_shared_ptr<c_particle_water_trail> jet = scene.water_trails->add_trail(false);
    for (int i = 0; i < 4; ++i)
    {
        jet->push({0, 10, 0}, {}, false, {}, 1);
        scene.update(platform, network, 0);
    }
    EXPECT_FALSE(island_fire->is_lit);
    EXPECT_TRUE(object_fire->is_lit);
}
