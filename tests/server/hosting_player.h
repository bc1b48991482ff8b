// The whole application of a player who hosts a session, with a character on the start island.
#pragma once

#include "network/network_api.h"
#include "server/lone_session.h"
#include "support/interface_on_screen.h"
#include "support/run_until.h"
#include "tiles/definition/tile_definition.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_streaming_manager.h"

struct hosting_player : lone_session
{
    hosting_player()
    {
        g_is_dedicated_server = false;
        application_data.no_save_on_return = true;
        application.use_update_thread = false;
        application.get_time_ms = [this] { return time_ms += c_application_state_game::frame_ms + 1; };
        open_wide_screen(platform);
        network->reset_host();
        network->start_session(0);
        enter();
        scene.is_local_appearance_ready = true;
        EXPECT_TRUE(tick_until([&] { return !network->joined_peers.empty(); }));
        mm_network_peer& host = *network->joined_peers.at(0);
        host.world_position = scene.tiles->spawn_position;
        scene.local_player = &scene.assign_player_character(host, 0, scene.tiles->spawn_position);
        tile = scene.tiles->find_tile_at(scene.tiles->spawn_position);
        EXPECT_TRUE(tick_until([&] { return tile->is_simulating(); }));
    }

    [[nodiscard]] bool tick_until(const std::function<bool()>& is_reached)
    {
        return poll_until(is_reached, [&] { tick(); });
    }

    uint32_t time_ms = 0;
    c_pseudo_data_tile* tile = nullptr;
};
