#include "game_states/spawning_state.h"

#include "audio/audio_environment_manager.h"
#include "network/network_api.h"
#include "network/requests/player_requests.h"
#include "platform/application_data.h"
#include "scene/scene.h"

void c_game_state_spawning::initialise(mm_platform& platform, mm_resource_manager& resources,
                                       c_application_data& application_data, c_scene& world,
                                       c_logic_to_game_queue& logic_to_game)
{
    scene = &world;
}

void c_game_state_spawning::enter(const c_game_state_context& context)
{
    record_sender<c_client_to_server_request_notify_waiting_to_spawn>()(context.application_data.network->requests);
    spawn_phase = e_phase::waiting_for_server;
    spawn_countdown = ticks_before_spawn;
    scene->environment_audio->set_stopped(true);
}

void c_game_state_spawning::notify_ready_to_spawn()
{
    if (spawn_phase == e_phase::waiting_for_server)
        spawn_phase = e_phase::waiting_for_world;
}

void c_game_state_spawning::update(const c_game_state_context& context, c_logic_to_game_queue& logic_to_game)
{
    switch (spawn_phase)
    {
    case e_phase::waiting_for_server:
        break;
    case e_phase::waiting_for_world:
        if (spawn_countdown != 0)
            --spawn_countdown;
        if (spawn_countdown == 0 && scene->pending_load_count == 0)
            spawn_phase = e_phase::placing_characters;
        break;
    case e_phase::placing_characters:
        spawn_phase = e_phase::done;
        break;
    case e_phase::done:
        context.states.requested_index =
            scene->is_local_appearance_ready ? e_game_state::simulation : e_game_state::character_editor;
        break;
    }
}
