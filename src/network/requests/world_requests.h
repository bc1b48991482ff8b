// Requests for time, weather, hazards, research, settings and spawning.
#pragma once

#include "network/creative_menu_settings.h"
#include "network/requests/request.h"

struct c_client_to_server_request_set_time_of_day final : request_record<c_client_to_server_request_set_time_of_day>
{
    int32_t minutes = 0;
    int32_t hours = 0;

    auto fields() { return std::tie(minutes, hours); }
};

struct c_client_to_server_request_update_time_of_day final
    : request_record<c_client_to_server_request_update_time_of_day>
{
};

// Ignored.
struct c_client_to_server_request_set_weather final : request_record<c_client_to_server_request_set_weather>
{
    int32_t weather_value = 0;

    auto fields() { return std::tie(weather_value); }
};

struct c_client_to_server_request_debug_spawn_vehicle final
    : request_record<c_client_to_server_request_debug_spawn_vehicle>
{
    c_wire_matrix transform;
    mm_string vehicle_path;

    auto fields() { return std::tie(transform, vehicle_path); }
};

struct c_client_to_server_request_debug_spawn_character final
    : request_record<c_client_to_server_request_debug_spawn_character>
{
    c_wire_matrix transform;
    mm_vec2 char_orientation;
    int32_t outfit_kind = 0;
    int32_t color_seed = 0;
    bool is_male = false;
    int32_t outfit_item = 0;

    auto fields() { return std::tie(transform, char_orientation, outfit_kind, color_seed, is_male, outfit_item); }
};

struct c_client_to_server_request_debug_spawn_animal final
    : request_record<c_client_to_server_request_debug_spawn_animal>
{
    c_wire_matrix transform;
    int32_t animal_kind = 0;
    float scale = 0;

    auto fields() { return std::tie(transform, animal_kind, scale); }
};

struct c_client_to_server_request_spawn_creature final : request_record<c_client_to_server_request_spawn_creature>
{
    c_wire_matrix transform;
    int32_t creature_type = 0;
    float scale = 0;

    auto fields() { return std::tie(transform, creature_type, scale); }
};

struct c_client_to_server_request_spawn_fish final : request_record<c_client_to_server_request_spawn_fish>
{
    int32_t fish_kind = 0;
    mm_vec3d position;
    mm_vec3 target_heading;
    float scale = 0;

    auto fields() { return std::tie(fish_kind, position, target_heading, scale); }
};

struct c_client_to_server_request_update_tile_state final : request_record<c_client_to_server_request_update_tile_state>
{
    int32_t tile_x = 0;
    int32_t tile_z = 0;

    auto fields() { return std::tie(tile_x, tile_z); }
};

struct c_client_to_server_request_set_weather_parameters final
    : request_record<c_client_to_server_request_set_weather_parameters>
{
    float rain = 0;
    float fog = 0;
    float wind = 0;

    auto fields() { return std::tie(rain, fog, wind); }
};

struct c_client_to_server_request_clear_fow final : request_record<c_client_to_server_request_clear_fow>
{
};

struct c_client_to_server_request_set_weather_stepping final
    : request_record<c_client_to_server_request_set_weather_stepping>
{
    bool stepping = false;

    auto fields() { return std::tie(stepping); }
};

struct c_client_to_server_request_set_time_of_day_percent final
    : request_record<c_client_to_server_request_set_time_of_day_percent>
{
    float fraction = 0;

    auto fields() { return std::tie(fraction); }
};

struct c_client_to_server_request_set_time_of_day_stepping final
    : request_record<c_client_to_server_request_set_time_of_day_stepping>
{
    bool stepping = false;

    auto fields() { return std::tie(stepping); }
};

struct c_client_to_server_request_spawn_rogue_wave final : request_record<c_client_to_server_request_spawn_rogue_wave>
{
    mm_vec3d position;
    float magnitude = 0;

    auto fields() { return std::tie(position, magnitude); }
};

struct c_client_to_server_request_cancel_rogue_wave final : request_record<c_client_to_server_request_cancel_rogue_wave>
{
};

struct c_client_to_server_request_spawn_whirlpool final : request_record<c_client_to_server_request_spawn_whirlpool>
{
    mm_vec3d position;
    float magnitude = 0;

    auto fields() { return std::tie(position, magnitude); }
};

struct c_client_to_server_request_spawn_tornado final : request_record<c_client_to_server_request_spawn_tornado>
{
    mm_vec3d position;

    auto fields() { return std::tie(position); }
};

struct c_client_to_server_request_despawn_tornado final : request_record<c_client_to_server_request_despawn_tornado>
{
};

struct c_client_to_server_request_spawn_meteor final : request_record<c_client_to_server_request_spawn_meteor>
{
    mm_vec3d position;
    float magnitude = 0;

    auto fields() { return std::tie(position, magnitude); }
};

struct c_client_to_server_request_spawn_volcanic_eruption final
    : request_record<c_client_to_server_request_spawn_volcanic_eruption>
{
    mm_vec3d position;

    auto fields() { return std::tie(position); }
};

// Duration in ticks.
struct c_client_to_server_request_spawn_emp final : request_record<c_client_to_server_request_spawn_emp>
{
    mm_vec3d position;
    uint32_t duration = 0;
    float inner_radius = 0;
    float outer_radius = 0;

    auto fields() { return std::tie(position, duration, inner_radius, outer_radius); }
};

struct c_client_to_server_request_set_master_data final : request_record<c_client_to_server_request_set_master_data>
{
    uint32_t peer_id = 0;
    uint32_t mode = 0;

    auto fields() { return std::tie(peer_id, mode); }
};

struct c_client_to_server_request_strike_lightning final : request_record<c_client_to_server_request_strike_lightning>
{
};

// Kind 0 selects the research by id, and kind 1 by name.
struct c_client_to_server_request_begin_research final : request_record<c_client_to_server_request_begin_research>
{
    uint32_t kind = 0;
    uint32_t research_id = 0;
    mm_string research_name;

    auto fields() { return std::tie(kind, research_id, research_name); }
};

struct c_client_to_server_request_sync_creative_menu_settings final
    : request_record<c_client_to_server_request_sync_creative_menu_settings>
{
    c_creative_menu_settings settings;

    auto fields() { return settings.request_fields(); }
};

struct c_client_to_server_request_set_wind_direction final
    : request_record<c_client_to_server_request_set_wind_direction>
{
    float direction = 0;

    auto fields() { return std::tie(direction); }
};

struct c_client_to_server_request_set_wind_direction_stepping final
    : request_record<c_client_to_server_request_set_wind_direction_stepping>
{
    bool stepping = false;

    auto fields() { return std::tie(stepping); }
};

// Sunrise and sunset as fractions of the day, its length in minutes.
struct c_client_to_server_request_set_daylight_hours final
    : request_record<c_client_to_server_request_set_daylight_hours>
{
    float sunrise = 0;
    float sunset = 0;
    uint32_t day_night_length = 0;

    auto fields() { return std::tie(sunrise, sunset, day_night_length); }
};

struct c_client_to_server_request_clear_radiation final : request_record<c_client_to_server_request_clear_radiation>
{
};

struct c_client_to_server_request_pet_creature final : request_record<c_client_to_server_request_pet_creature>
{
    uint32_t character_id = 0;
    uint32_t creature_id = 0;

    auto fields() { return std::tie(character_id, creature_id); }
};

struct c_client_to_server_request_sync_tree_velocity final
    : request_record<c_client_to_server_request_sync_tree_velocity>
{
    uint32_t tree_id = 0;

    auto fields() { return std::tie(tree_id); }
};
