// A server's session without its main loop.
#pragma once

#include "game/game_logic.h"
#include "platform/application_data.h"
#include "platform/platform.h"
#include "scene/scene.h"
#include "serialisation/game_settings.h"

struct game_session
{
    explicit game_session(const char* save_name, uint32_t seed = 1,
                          const mm_ring_queue<c_server_playlist_entry>& playlists = {})
    {
        get_game_settings().reset(false);
        application_data.save_name = save_name;
        application_data.seed = seed;
        application_data.playlists = playlists;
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

    mm_platform platform;
    uint64_t connect_target = 0;
    c_application_data application_data{nullptr, connect_target, nullptr};
    c_scene scene;
    c_game_logic logic{scene};
};
