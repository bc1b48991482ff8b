// The rules of the running session: one record per process, read by every subsystem. The server fills it from its
// configuration, sends it to joining players and stores it in the save.
//
// After start-up, only the logic thread changes it.
#pragma once

#include "foundation/string.h"

class mm_archive;

// These are the values of a new record. Keys missing from a save may have other defaults: see serialize.
struct c_game_mode_settings
{
    uint32_t day_night_length = 60; // minutes of play for a day, 1 to 1440
    float sunrise = 0.25f;          // fraction of a day, 0.01 to 0.99
    float sunset = 0.791f;
    bool infinite_money = false;
    bool unlock_all_islands = false;
    bool creative_menu = false;
    mm_string base_island = "data/tiles/island12.xml";
    bool despawn_on_leave = false;
    bool unlock_all_components = true;
    bool host_lock = true;
    bool infinite_batteries = false;
    bool infinite_fuel = false;
    bool engine_overheating = true;
    bool ceasefire = false;
    bool infinite_ammo = false;
    bool no_clip = false;
    bool dev_goto = false;
    bool vehicle_spawning = true;
    bool photo_mode = true;
    bool respawning = true;
    bool cleanup_vehicle = false;
    bool clear_fow = false;
    bool override_weather = false;
    bool override_time = false;
    bool override_wind = false;

    void serialize(mm_archive& archive);
    bool operator==(const c_game_mode_settings&) const = default;
};

struct c_difficulty_settings
{
    bool third_person = true;
    bool third_person_vehicle = true;
    bool vehicle_damage = false;
    bool player_damage = false;
    bool npc_damage = false;
    bool sharks = false;
    bool megalodon = false;
    bool lightning = true;
    bool teleport_vehicle = true;
    bool fast_travel = true;
    bool rogue_mode = false; // one life: the save is deleted with the character
    bool auto_refuel = true;
    uint32_t starting_currency = 30000;
    bool map_show_players = false;
    bool map_show_vehicles = false;
    bool show_3d_waypoints = false;
    bool show_name_plates = true;

    void serialize(mm_archive& archive);
    bool operator==(const c_difficulty_settings&) const = default;
};

enum e_seasonal_flag : uint32_t
{
    seasonal_flag_halloween = 1,
    seasonal_flag_christmas = 2
};

struct c_game_settings
{
    // Restores the initial values. The season is kept unless it is recomputed from today's date.
    void reset(bool recompute_seasonal);

    void serialize(mm_archive& archive); // the form sent to joining players

    bool operator==(const c_game_settings&) const = default;

    c_game_mode_settings mode;
    c_difficulty_settings difficulty;
    uint32_t seasonal_flags = 0; // e_seasonal_flag bits
};

c_game_settings& get_game_settings();
c_game_mode_settings& get_game_mode_settings();
c_difficulty_settings& get_difficulty_settings();
uint32_t& get_seasonal_flags();

// Clamps the day settings. Call it on all untrusted values: the world clock relies on the ranges.
void limit_day(uint32_t& day_night_length, float& sunrise, float& sunset);

uint32_t get_seasonal_flags_of(uint32_t month, uint32_t day); // month and day count from 1
