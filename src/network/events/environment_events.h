// Time, weather and natural hazards.
#pragma once

#include "network/events/event.h"

struct c_server_to_client_event_set_time_of_day final : event_record<c_server_to_client_event_set_time_of_day>
{
    int32_t minutes = 0;
    int32_t hours = 0;

    auto fields() { return std::tie(minutes, hours); }
};

struct c_server_to_client_event_set_game_date final : event_record<c_server_to_client_event_set_game_date>
{
    uint32_t day = 0;
    uint32_t month = 0;
    uint32_t year = 0;

    auto fields() { return std::tie(day, month, year); }
};

struct c_server_to_client_event_set_time_of_day_stepping final
    : event_record<c_server_to_client_event_set_time_of_day_stepping>
{
    bool stepping = false;

    auto fields() { return std::tie(stepping); }
};

struct c_server_to_client_event_set_weather_parameters final
    : event_record<c_server_to_client_event_set_weather_parameters>
{
    float rain = 0;
    float fog = 0;
    float wind = 0;
    float wind_direction = 0;

    auto fields() { return std::tie(rain, fog, wind, wind_direction); }
};

// Never sent.
struct c_server_to_client_event_set_weather_gust_offset final
    : event_record<c_server_to_client_event_set_weather_gust_offset>
{
    float value_1 = 0;
    float value_0 = 0;
    float value_2 = 0;
    float value_3 = 0;

    auto fields() { return std::tie(value_1, value_0, value_2, value_3); }
};

struct c_server_to_client_event_set_weather_stepping final : event_record<c_server_to_client_event_set_weather_stepping>
{
    bool stepping = false;

    auto fields() { return std::tie(stepping); }
};

// A tsunami or a whirlpool: lifetime in ticks, magnitude now, scale that it rises to.
struct c_server_to_client_event_spawn_rogue_wave final : event_record<c_server_to_client_event_spawn_rogue_wave>
{
    mm_vec2 origin;
    uint32_t lifetime = 0;
    uint32_t state = 0;
    float magnitude = 0;
    float scale = 0;
    uint32_t base_time = 0;
    int32_t type = 0;

    auto fields() { return std::tie(origin, lifetime, state, magnitude, scale, base_time, type); }
};

struct c_server_to_client_event_spawn_tornado final : event_record<c_server_to_client_event_spawn_tornado>
{
    mm_vec3d position;

    auto fields() { return std::tie(position); }
};

struct c_server_to_client_event_despawn_tornado final : event_record<c_server_to_client_event_despawn_tornado>
{
};

struct c_server_to_client_event_spawn_meteor final : event_record<c_server_to_client_event_spawn_meteor>
{
    mm_vec3d position;
    mm_vec3 velocity;
    float magnitude = 0;
    bool is_main = false;

    auto fields() { return std::tie(position, velocity, magnitude, is_main); }
};

struct c_server_to_client_event_meteor_impact final : event_record<c_server_to_client_event_meteor_impact>
{
    mm_vec3d position;
    float magnitude = 0;
    bool large = false;

    auto fields() { return std::tie(position, magnitude, large); }
};

struct c_server_to_client_event_spawn_volcanic_eruption final
    : event_record<c_server_to_client_event_spawn_volcanic_eruption>
{
    int32_t tile_x = 0;
    int32_t tile_y = 0;

    auto fields() { return std::tie(tile_x, tile_y); }
};

// Duration in ticks.
struct c_server_to_client_event_spawn_emp final : event_record<c_server_to_client_event_spawn_emp>
{
    mm_vec3d position;
    uint32_t duration = 0;
    float inner_radius = 0;
    float outer_radius = 0;

    auto fields() { return std::tie(position, duration, inner_radius, outer_radius); }
};

struct c_server_to_client_event_strike_lightning final : event_record<c_server_to_client_event_strike_lightning>
{
    mm_vec3d position;

    auto fields() { return std::tie(position); }
};

struct c_server_to_client_event_set_wind_direction final : event_record<c_server_to_client_event_set_wind_direction>
{
    float wind_direction = 0;

    auto fields() { return std::tie(wind_direction); }
};

struct c_server_to_client_event_set_wind_direction_stepping final
    : event_record<c_server_to_client_event_set_wind_direction_stepping>
{
    bool stepping = false;

    auto fields() { return std::tie(stepping); }
};

// Sunrise and sunset as fractions of the day, its length in minutes.
struct c_server_to_client_event_set_daylight_hours final : event_record<c_server_to_client_event_set_daylight_hours>
{
    float sunrise = 0;
    float sunset = 0;
    uint32_t day_night_length = 0;

    auto fields() { return std::tie(sunrise, sunset, day_night_length); }
};

struct c_server_to_client_event_clear_radiation final : event_record<c_server_to_client_event_clear_radiation>
{
};
