// A server's session without its main loop.
#pragma once

#include "game/game_logic.h"
#include "game/session.h"
#include "network/network_api.h"
#include "platform/application_data.h"
#include "platform/platform.h"
#include "scene/scene.h"
#include "serialisation/game_settings.h"

// Ignores what handlers ask of the application.
struct idle_game_host final : c_game_host
{
    e_game_state get_game_state() const override { return e_game_state::simulation; }
    void request_game_state(e_game_state) override {}
    void notify_ready_to_spawn() override {}
    void mark_player_list_dirty() override {}
    void set_network_tick_rate(uint32_t) override {}
    void post_game_to_logic_save_scene() override {}
};

struct game_session
{
    explicit game_session(const char* save_name, uint32_t seed = 1,
                          const mm_ring_queue<c_server_playlist_entry>& playlists = {}, bool is_bare_ocean = true)
    {
        get_game_settings().reset(false);
        application_data.save_name = save_name;
        application_data.seed = seed;
        application_data.playlists = playlists;
        application_data.is_bare_ocean = is_bare_ocean;
        scene.start_session(platform.file_system, application_data);
        logic.initialise(platform, application_data);
    }

    void save()
    {
        logic.start_save(platform.file_system, "");
        logic.wait_for_save();
    }
    void save_as(const char* name)
    {
        scene.is_named_save_requested = true;
        scene.requested_save_name = name;
        save();
    }

    // Returns a context for calling handlers directly.
    c_session get_context(mm_network_api& network, c_logic_to_game_queue& logic_to_game)
    {
        return {scene, logic, network, platform, application_data, logic_to_game, host};
    }

    idle_game_host host;
    mm_platform platform;
    uint64_t connect_target = 0;
    c_application_data application_data{nullptr, connect_target, nullptr};
    c_scene scene;
    c_game_logic logic{scene};
};
