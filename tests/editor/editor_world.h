// A live world with everything that the application gives its game states.
#pragma once

#include "characters/character.h"
#include "game_states/game_state.h"
#include "platform/application_data.h"
#include "render/base/resources/deferred_resources.h"
#include "render/base/resources/resource_manager.h"
#include "render/scene/draw_lists/render_resource_set.h"
#include "serialisation/characters/character_visual_data.h"
#include "support/interface_on_screen.h"
#include "support/live_world.h"

// Owns what the scene's graphics resources refer to, so it must outlive the scene.
struct editor_resources
{
    mm_resource_manager manager;
    c_resource_manager_deferred deferred;
};

struct editor_world : editor_resources, live_world
{
    editor_world()
    {
        g_is_dedicated_server = false;
        open_wide_screen(platform);
    }

    // Turns the player's character into the one that is controlled on this machine.
    c_scene_object_character& spawn_local_character()
    {
        objects.unregister_object(*player.character);
        objects.make_live(scene, *player.character);
        scene.local_player = player.character;
        c_scene_object_character& character = *scene.get_local_character();
        character.is_local = true;
        return character;
    }

    mm_platform platform;
    uint64_t connect_target = 0;
    c_application_data application_data{std::make_shared<mm_network_api>(), connect_target,
                                        std::make_shared<c_character_visual_data>()};
    c_game_state_indices states;
    c_game_to_logic_queue game_to_logic;
    c_logic_to_game_queue logic_to_game;
    const c_game_state_context context = {platform, application_data, states, game_to_logic};
    c_render_resource_set render_resources;
};
