#include "game_states/simulation_state.h"

#include "network/network_api.h"
#include "network/requests/world_requests.h"
#include "platform/application_data.h"
#include "platform/platform.h"
#include "scene/logic_to_game_events.h"
#include "scene/scene.h"
#include "scene/working_folder.h"
#include "vehicle/framework/definition_library.h"

void c_game_state_simulation::initialise(mm_platform& platform, mm_resource_manager& resources,
                                         c_application_data& application_data, c_scene& scene,
                                         c_logic_to_game_queue& logic_to_game)
{
    session_data = &application_data;
    game_logic.initialise(platform, application_data);
}

void c_game_state_simulation::unload(mm_platform& platform, c_application_data& application_data)
{
    game_logic.wait_for_save(); // it may still be copying the folder
    platform.file_system.delete_user_directory(working_folder::path);
}

void c_game_state_simulation::enter(const c_game_state_context& context)
{
    {
        const std::lock_guard guard(input_lock);
        player_input.reset();
    }
    labels_detailed_held = false;
    game_logic.scene.tech_tree->update_unlock_states(*game_logic.scene.game_data);
    const e_game_state left = context.states.current_index;
    const bool was_in_editor = left == e_game_state::vehicle_editor || left == e_game_state::character_editor ||
                               left == e_game_state::mission_editor;
    if (!was_in_editor)
        return;
    game_logic.save_requested |= !context.application_data.no_save_on_return;
    record_sender<c_client_to_server_request_update_time_of_day>()(context.application_data.network->requests);
}

void c_game_state_simulation::apply_logic_to_game_event(const c_event_logic_to_game& event)
{
    if (std::holds_alternative<c_event_logic_to_game_refresh_player_list_ui>(event.payload))
        player_list_dirty = false;
    else if (const auto* resume = std::get_if<c_event_logic_to_game_set_resume_save_name>(&event.payload))
        session_data->save_name = resume->save_name;
}
