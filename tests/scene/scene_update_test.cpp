#include "environment/hazards/scene_emitter_registry.h"
#include "environment/ocean/scene_ocean.h"
#include "network/events/component_events.h"
#include "network/messages/messages.h"
#include "network/network_api.h"
#include "platform/role.h"
#include "scene/scene.h"
#include "scene/world_clock.h"

#include <gtest/gtest.h>

TEST(scene_update, gives_all_machines_of_a_session_the_same_sea)
{
    mm_p2p_service service;
    mm_network_api network{service};
    c_scene scene;
    scene.clock->prepare();
    scene.update(network, 0);
    scene.update(network, 0);
    EXPECT_EQ(scene.ocean->ocean_time, 2u); // alone
    network.session_active = true;
    network.network_tick = 5000;
    scene.update(network, 4999);
    EXPECT_EQ(scene.ocean->ocean_time, 5000u);
}

TEST(scene_update, tells_the_players_which_drill_rods_are_gone)
{
    mm_p2p_service service;
    mm_network_api network{service};
    mm_network_peer& player = network.add_peer(5, 5);
    player.state = mm_network_peer::joined;
    player.open_update(1, 16);
    c_scene scene;
    scene.clock->prepare();
    c_env_drill_rod& rod = *scene.env_data->drill_rods.emplace_back(new c_env_drill_rod);
    rod.pseudo_id = 42;
    g_is_server = true;
    scene.update(network, 0);
    EXPECT_TRUE(player.get_events()->empty());
    rod.removed = true;
    scene.update(network, 0);
    g_is_server = false;
    ASSERT_EQ(player.get_events()->size(), 1u);
    EXPECT_EQ(dynamic_cast<c_server_to_client_event_remove_drill_rod_data&>(*(*player.get_events())[0]).object_id, 42u);
    EXPECT_TRUE(scene.env_data->drill_rods.empty());
}
