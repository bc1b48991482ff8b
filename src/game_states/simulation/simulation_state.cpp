#include "game_states/simulation/simulation_state.h"

#include "audio/audio_environment_manager.h"
#include "characters/character.h"
#include "environment/weather/scene_weather.h"
#include "game_states/creative_menu/ui_creative_menu.h"
#include "game_states/hud/ui_button_keypad_input.h"
#include "game_states/hud/ui_element_hud_interface.h"
#include "game_states/hud/ui_element_notification_system.h"
#include "game_states/hud/ui_element_rogue_mode_end_screen.h"
#include "game_states/pause_menu/ui_element_chat_box.h"
#include "game_states/pause_menu/ui_pause_menu_multiplayer_waiting.h"
#include "game_states/simulation/monitor_views.h"
#include "game_states/simulation/simulation_interface.h"
#include "game_states/simulation/system_report.h"
#include "network/network_api.h"
#include "network/requests/interaction_requests.h"
#include "network/requests/world_requests.h"
#include "platform/application_data.h"
#include "platform/platform.h"
#include "platform/role.h"
#include "render/base/ui/ui_element_graphic.h"
#include "render/scene/draw_list_set.h"
#include "scene/events/game_to_logic_events.h"
#include "scene/events/logic_to_game_events.h"
#include "scene/events/notification_kind.h"
#include "scene/scene.h"
#include "vehicle/framework/definition/definition_library.h"
#include "world_objects/pseudo_objects/pseudo_object.h"

c_game_state_simulation::c_game_state_simulation(c_game_logic& logic) : game_logic(logic) {}

c_game_state_simulation::~c_game_state_simulation() = default;

void c_game_state_simulation::initialise(mm_platform& platform, mm_resource_manager& resources,
                                         c_application_data& application_data, c_scene& scene,
                                         c_logic_to_game_queue& logic_to_game)
{
    session_data = &application_data;
    if (!g_is_dedicated_server)
        create_interface(platform, resources, application_data);
}

void c_game_state_simulation::create_interface(mm_platform& platform, mm_resource_manager& resources,
                                               c_application_data& application_data)
{
    session_data = &application_data;
    interface =
        std::make_unique<c_simulation_interface>(platform, resources, *session_data, session_data->network->requests,
                                                 game_logic.scene.clock->get_day_fraction());
    monitors = std::make_unique<c_video_surface_renderer>(platform.file_system, resources);
    const c_scene_weather& weather = *game_logic.scene.weather;
    interface->creative_menu->set_weather_values(interface->ui, weather.fog_override.target,
                                                 weather.rain_override.target, weather.wind_override.target,
                                                 weather.wind_direction_override);
    interface->hud->notifications->set_callback(
        [this](int32_t kind)
        {
            if (in_bed && (kind == notification_new_mission || kind == notification_research))
                set_sleeping(false);
        });
}

void c_game_state_simulation::start_benchmark_report()
{
    mm_string folder;
    folder.assign_wstring(get_user_data_folder());
    interface->info_banner_text->set_text(interface->ui,
                                          write_system_report(*session_data, folder, std::time(nullptr)));
    interface->info_banner_background->is_visible = interface->info_banner_title->is_visible = true;
    interface->info_banner_text->is_visible = true;
    interface->crosshair_dot->is_visible = false;
}

void c_game_state_simulation::unload(mm_platform& platform, c_application_data& application_data)
{
    current_frame.reset();
    monitors.reset();
    interface.reset();
}

void c_game_state_simulation::enter(const c_game_state_context& context)
{
    {
        const std::lock_guard guard(input_lock);
        player_input.reset();
        player_input.active = true;
    }
    context.platform.input.joystick_button_events.clear();
    labels_detailed_held = secondary_mouse_held = false;
    if (interface && context.application_data.is_benchmark)
        start_benchmark_report();
    game_logic.scene.tech_tree->update_unlock_states(*game_logic.scene.game_data);
    game_logic.scene.environment_audio->set_stopped(false);
    if (!is_editor(context.states.current_index))
        return;
    game_logic.saver.save_requested |= !context.application_data.no_save_on_return;
    send_record<c_client_to_server_request_update_time_of_day>(context.application_data.network->requests);
}

void c_game_state_simulation::leave(const c_game_state_context& context)
{
    if (interface)
    {
        close_keypad(context);
        interface->hide_target(true);
    }
    release_controls(context);
    if (c_scene_object_character* const character = game_logic.scene.get_local_character())
    {
        character->input.reset();
        if (character->is_seated())
            send_record<c_client_to_server_request_detach_character_from_seat>(
                context.application_data.network->requests, character->record->id);
    }
    const std::lock_guard guard(input_lock);
    player_input.reset();
    player_input.active = false;
}

void c_game_state_simulation::apply_logic_to_game_event(const c_event_logic_to_game& event)
{
    if (event.is<c_event_logic_to_game_refresh_player_list_ui>())
        player_list_dirty = false;
    else if (const auto* resume = event.get_if<c_event_logic_to_game_set_resume_save_name>())
    {
        const mm_ticket_lock world(world_lock); // "?save" reads the name
        session_data->save_name = resume->save_name;
    }
    else if (const auto* photo = event.get_if<c_event_logic_to_game_set_is_photo_mode>())
        photo_mode_active = photo->enabled;
    else if (const auto* death = event.get_if<c_event_logic_to_game_set_is_death_screen>())
        death_screen_active = death->shown;
    else if (event.is<c_event_logic_to_game_rogue_mode_end>())
        rogue_mode_ended = true;
    else if (const auto* bed = event.get_if<c_event_logic_to_game_set_is_in_bed>())
        in_bed = bed->in_bed;
    if (widgets.ui)
        feed_widgets(event);
}

void c_game_state_simulation::feed_widgets(const c_event_logic_to_game& event)
{
    if (const auto* chat = event.get_if<c_event_logic_to_game_chat_message>())
        widgets.chat_box->add_message(*widgets.ui, chat->sender, chat->message);
    else if (event.is<c_event_logic_to_game_rogue_mode_end>())
        widgets.end_screen->shown = true;
    else if (const auto* notice = event.get_if<c_event_logic_to_game_refresh_multiplayer_ui>())
    {
        if (notice->visible)
            widgets.multiplayer_waiting->show_notice(*widgets.ui, notice->text, notice->color, notice->has_spinner,
                                                     notice->is_busy);
        else
            widgets.multiplayer_waiting->set_open(false, false);
    }
}
