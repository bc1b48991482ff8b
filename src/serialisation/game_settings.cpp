#include "serialisation/game_settings.h"

#include "foundation/io/archive.h"
#include "foundation/math/values.h"

#include <chrono>

c_game_settings& get_game_settings()
{
    static c_game_settings settings = []
    {
        c_game_settings fresh;
        fresh.reset(true);
        return fresh;
    }();
    return settings;
}

c_game_mode_settings& get_game_mode_settings()
{
    return get_game_settings().mode;
}

c_difficulty_settings& get_difficulty_settings()
{
    return get_game_settings().difficulty;
}

uint32_t& get_seasonal_flags()
{
    return get_game_settings().seasonal_flags;
}

void c_game_settings::reset(bool recompute_seasonal)
{
    mode = {};
    difficulty = {};
    if (recompute_seasonal)
    {
        using namespace std::chrono;
        const year_month_day today = floor<days>(system_clock::now());
        seasonal_flags = get_seasonal_flags_of(unsigned(today.month()), unsigned(today.day()));
    }
}

uint32_t get_seasonal_flags_of(uint32_t month, uint32_t day)
{
    if ((month == 10 && day >= 24) || (month == 11 && day == 1))
        return seasonal_flag_halloween;
    if (month == 12 && day >= 8)
        return seasonal_flag_christmas;
    return 0;
}

void limit_day(uint32_t& day_night_length, float& sunrise, float& sunset)
{
    clamp(day_night_length, 1u, 1440u);
    clamp(sunrise, 0.01f, 0.99f);
    clamp(sunset, 0.01f, 0.99f);
}

void c_game_settings::serialize(mm_archive& archive)
{
    archive.serialize("difficulty_settings", difficulty);
    archive.serialize("game_mode_settings", mode);
    archive.serialize("seasonal_flags", seasonal_flags);
}

// Existing saves rely on these defaults. Some differ from the initial values, and none may change.

void c_difficulty_settings::serialize(mm_archive& archive)
{
    archive.serialize("third_person", third_person, true);
    archive.serialize("third_person_vehicle", third_person_vehicle, true);
    archive.serialize("vehicle_damage", vehicle_damage);
    archive.serialize("player_damage", player_damage);
    archive.serialize("npc_damage", npc_damage);
    archive.serialize("sharks", sharks);
    archive.serialize("starting_currency", starting_currency, 20000);
    archive.serialize("fast_travel", fast_travel, true);
    archive.serialize("teleport_vehicle", teleport_vehicle, true);
    archive.serialize("rogue_mode", rogue_mode);
    archive.serialize("auto_refuel", auto_refuel);
    archive.serialize("megalodon", megalodon, sharks); // older saves have only the sharks setting
    archive.serialize("lightning", lightning);
    archive.serialize("map_show_players", map_show_players, true);
    archive.serialize("map_show_vehicles", map_show_vehicles, true);
    archive.serialize("show_3d_waypoints", show_3d_waypoints, true);
    archive.serialize("show_name_plates", show_name_plates, true);
}

void c_game_mode_settings::serialize(mm_archive& archive)
{
    archive.serialize("day_night_length", day_night_length, 30);
    archive.serialize("sunrise", sunrise, 0.25f);
    archive.serialize("sunset", sunset, 0.79f);
    archive.serialize("infinite_money", infinite_money);
    archive.serialize("creative_menu", creative_menu);
    archive.serialize("base_island", base_island, "data/tiles/island12.xml");
    archive.serialize("unlock_all_islands", unlock_all_islands);
    archive.serialize("infinite_batteries", infinite_batteries);
    archive.serialize("infinite_fuel", infinite_fuel);
    archive.serialize("engine_overheating", engine_overheating, true);
    archive.serialize("ceasefire", ceasefire);
    archive.serialize("infinite_ammo", infinite_ammo);
    archive.serialize("no_clip", no_clip);
    archive.serialize("dev_goto", dev_goto);
    archive.serialize("cleanup_vehicle", cleanup_vehicle);
    archive.serialize("clear_fow", clear_fow);
    archive.serialize("vehicle_spawning", vehicle_spawning, true);
    archive.serialize("photo_mode", photo_mode, true);
    archive.serialize("respawning", respawning, true);
    archive.serialize("host_lock", host_lock, true);
    archive.serialize("despawn_on_leave", despawn_on_leave);
    archive.serialize("unlock_all_components", unlock_all_components, true);
    archive.serialize("override_weather", override_weather);
    archive.serialize("override_time", override_time);
    archive.serialize("override_wind", override_wind);
    limit_day(day_night_length, sunrise, sunset);
}
