// The whole application as a server without players, in its own folder and in real time.
#pragma once

#include "game_states/game_state_set.h"
#include "game_states/simulation/simulation_state.h"
#include "network/network_api.h"
#include "platform/application_data.h"
#include "platform/platform.h"
#include "platform/role.h"
#include "scene/scene.h"
#include "serialisation/characters/character_visual_data.h"
#include "serialisation/game_settings.h"
#include "server/application/application_state_game.h"
#include "support/process_state.h"
#include "support/test_folder.h"

class lone_session : public testing::Test
{
protected:
    ~lone_session() override
    {
        if (is_entered)
            leave();
    }

    void enter()
    {
        application.enter(platform, application_data);
        is_entered = true;
    }
    void leave()
    {
        application.leave(platform, application_data);
        is_entered = false;
    }
    void tick() { application.tick(platform, application_data); }
    c_game_logic& logic() { return application.simulation->game_logic; }

    const test_folder folder;
    const scoped_process_state process{e_test_role::dedicated_server, &folder};
    mm_platform platform;
    mm_file_system& files = platform.file_system;
    const std::shared_ptr<mm_network_api> network = std::make_shared<mm_network_api>();
    c_application_data application_data{network, network->connect_target_steam_id,
                                        std::make_shared<c_character_visual_data>()};
    c_application_state_game application;
    c_scene& scene = *application.scene;
    bool is_entered = false;
};
