// The process-wide state that a session depends on, set up for one test and restored afterwards.
#pragma once

#include "foundation/io/file_system.h"
#include "foundation/threads/world_access.h"
#include "platform/role.h"
#include "platform/settings/content_packs.h"
#include "serialisation/game_settings.h"
#include "support/test_folder.h"

enum class e_test_role
{
    client,
    hosting_player,
    dedicated_server
};

// Sets the role and default game settings, and points the user data folder at `folder` if one is given.
class scoped_process_state
{
public:
    explicit scoped_process_state(e_test_role role, const test_folder* folder = nullptr)
    {
        claim_world();
        g_is_server = role != e_test_role::client;
        g_is_dedicated_server = role == e_test_role::dedicated_server;
        if (folder)
            server_directory_override() = folder->path + "/";
        get_game_settings().reset(false);
    }
    // Only restores, for a fixture that switches roles itself.
    scoped_process_state() = default;
    scoped_process_state(const scoped_process_state&) = delete;
    ~scoped_process_state()
    {
        release_world();
        g_is_server = was_server;
        g_is_dedicated_server = was_dedicated_server;
        server_directory_override() = previous_folder;
        get_game_settings() = previous_settings;
        get_content_pack_flags() = previous_content;
    }

private:
    const bool was_server = g_is_server;
    const bool was_dedicated_server = g_is_dedicated_server;
    const mm_string previous_folder = server_directory_override();
    const c_game_settings previous_settings = get_game_settings();
    const c_content_pack_flags previous_content = get_content_pack_flags();
};
