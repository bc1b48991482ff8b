#include "environment/weather/scene_weather.h"
#include "game/characters/local_player.h"
#include "game/events/event_handlers.h"
#include "network/creative_rules.h"
#include "network/events/environment_events.h"
#include "network/events/interface_events.h"
#include "scene/events/logic_to_game_events.h"
#include "scene/scene.h"
#include "scene/sky_state.h"
#include "scene/world_clock.h"
#include "serialisation/game_settings.h"

void apply_event(const c_session& session, c_server_to_client_event_set_time_of_day& event)
{
    session.scene.clock->set_time(std::clamp(event.minutes, 0, 59), std::clamp(event.hours, 0, 24));
}

void apply_event(const c_session& session, c_server_to_client_event_set_game_date& event)
{
    session.scene.clock->set_date(static_cast<int32_t>(std::min(event.day, 30u)),
                                  static_cast<int32_t>(std::min(event.month, 11u)),
                                  static_cast<int32_t>(std::min(event.year, 1000000u)));
}

void apply_event(const c_session& session, c_server_to_client_event_set_time_of_day_stepping& event)
{
    get_game_mode_settings().override_time = !event.stepping;
    post_event(session.logic_to_game, c_event_logic_to_game_set_override_time{!event.stepping});
}

void apply_event(const c_session& session, c_server_to_client_event_set_weather_parameters& event)
{
    c_scene_weather& weather = *session.scene.weather;
    weather.set_weather(event.fog, event.rain, event.wind, session.network);
    weather.set_wind_direction(event.wind_direction, session.network); // a late joiner's only source of the direction
}

void apply_event(const c_session& session, c_server_to_client_event_set_weather_stepping& event)
{
    get_game_mode_settings().override_weather = !event.stepping;
    post_event(session.logic_to_game, c_event_logic_to_game_set_override_weather{!event.stepping});
}

void apply_event(const c_session& session, c_server_to_client_event_set_wind_direction& event)
{
    session.scene.weather->set_wind_direction(event.wind_direction, session.network);
}

void apply_event(const c_session& session, c_server_to_client_event_set_wind_direction_stepping& event)
{
    get_game_mode_settings().override_wind = !event.stepping;
    post_event(session.logic_to_game, c_event_logic_to_game_set_override_wind_direction{!event.stepping});
}

void apply_event(const c_session& session, c_server_to_client_event_set_daylight_hours& event)
{
    c_game_mode_settings& rules = get_game_mode_settings();
    rules.day_night_length = event.day_night_length;
    rules.sunrise = event.sunrise;
    rules.sunset = event.sunset;
    limit_day(rules.day_night_length, rules.sunrise, rules.sunset);
    session.scene.clock->prepare();
    session.scene.sky_state->rebuild_keyframes();
}

void apply_event(const c_session& session, c_server_to_client_event_sync_creative_menu_settings& event)
{
    set_creative_menu_settings(event.settings);
    enforce_view_settings(session);
}

void apply_event(const c_session&, c_server_to_client_event_clear_unlisted_rules&)
{
    get_game_mode_settings().unlock_all_components = get_game_mode_settings().unlock_all_islands = false;
    get_difficulty_settings().rogue_mode = false;
}

void apply_event(const c_session&, c_server_to_client_event_unlock_all_components&)
{
    get_game_mode_settings().unlock_all_components = true;
}

void apply_event(const c_session&, c_server_to_client_event_unlock_all_islands&)
{
    get_game_mode_settings().unlock_all_islands = true;
}

void apply_event(const c_session&, c_server_to_client_event_start_rogue_mode&)
{
    get_difficulty_settings().rogue_mode = true;
}
