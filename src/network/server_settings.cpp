#include "network/server_settings.h"

#include "foundation/io/archive.h"
#include "foundation/io/file_system.h"
#include "foundation/log.h"
#include "foundation/math/values.h"
#include "network/server_config_check.h"
#include "serialisation/game_data.h"
#include "serialisation/game_settings.h"

#include <cstring>
#include <random>

static bool contains(const mm_ring_queue<uint64_t>& ids, uint64_t id)
{
    return std::find(ids.begin(), ids.end(), id) != ids.end();
}

bool c_server_settings::is_admin(uint64_t account_id) const
{
    return contains(admins, account_id);
}

bool c_server_settings::is_authorized(uint64_t account_id) const
{
    return is_admin(account_id) || contains(authorized, account_id);
}

void c_server_settings::add_authorized(uint64_t account_id)
{
    if (!is_authorized(account_id))
        authorized.push_back(account_id);
}

void c_server_settings::apply_to(c_game_settings& settings) const
{
    settings.reset(false);

    c_difficulty_settings& difficulty = settings.difficulty;
    difficulty.third_person = third_person;
    difficulty.third_person_vehicle = third_person_vehicle;
    difficulty.vehicle_damage = vehicle_damage;
    difficulty.player_damage = player_damage;
    difficulty.npc_damage = npc_damage;
    difficulty.sharks = sharks || aggressive_animals;
    difficulty.megalodon = megalodon || sea_monsters;
    difficulty.lightning = lightning;
    difficulty.teleport_vehicle = teleport_vehicle;
    difficulty.fast_travel = fast_travel;
    difficulty.rogue_mode = false;
    difficulty.auto_refuel = auto_refuel;
    difficulty.starting_currency = starting_currency;
    difficulty.map_show_players = map_show_players;
    difficulty.map_show_vehicles = map_show_vehicles;
    difficulty.show_3d_waypoints = show_3d_waypoints;
    difficulty.show_name_plates = show_name_plates;

    c_game_mode_settings& mode = settings.mode;
    mode.day_night_length = day_night_length;
    mode.sunrise = sunrise;
    mode.sunset = sunset;
    mode.infinite_money = infinite_money || infinite_resources;
    mode.unlock_all_islands = unlock_all_islands;
    mode.creative_menu = settings_menu;
    mode.base_island = base_island;
    mode.despawn_on_leave = despawn_on_leave;
    mode.unlock_all_components = unlock_components;
    mode.host_lock = settings_menu_lock;
    mode.infinite_batteries = infinite_batteries;
    mode.infinite_fuel = infinite_fuel;
    mode.engine_overheating = engine_overheating;
    mode.ceasefire = ceasefire;
    mode.infinite_ammo = infinite_ammo;
    mode.no_clip = no_clip;
    mode.dev_goto = map_teleport;
    mode.vehicle_spawning = vehicle_spawn;
    mode.photo_mode = photo_mode;
    mode.respawning = respawning;
    mode.cleanup_vehicle = cleanup_vehicle;
    mode.clear_fow = clear_fow;
    mode.override_weather = override_weather;
    mode.override_time = override_time;
    mode.override_wind = override_wind;
    limit_day(mode.day_night_length, mode.sunrise, mode.sunset);
}

void c_server_settings::serialize(mm_archive& archive)
{
    mm_xml_document* const xml = archive.get_xml_document();
    if (!xml)
        return;

    // Written even at their defaults, so that an operator finds every key in the file.
    const auto number = [&](const char* key, uint32_t& value, uint32_t default_value)
    { xml->serialize_u32(archive.node(), key, value, default_value, false); };
    const auto real = [&](const char* key, float& value, float default_value)
    { xml->serialize_f32(archive.node(), key, value, default_value, false); };
    const auto text = [&](const char* key, mm_string& value, const char* default_value)
    { xml->serialize_string(archive.node(), key, value, default_value, false); };
    const auto flag = [&](const char* key, bool& value, bool default_value)
    { xml->serialize_bool(archive.node(), key, value, default_value, false); };

    number("port", port, 25564);
    text("name", name, "Tidewright-Server");
    number("seed", seed, archive.is_writing() ? 0 : std::random_device()() & 0x7FFF);
    text("save_name", save_name, "autosave_server");
    number("max_players", max_players, 32);
    text("password", password, "");
    number("day_night_length", day_night_length, 60);
    real("sunrise", sunrise, 0.25f);
    real("sunset", sunset, 0.791f);
    archive.serialize("infinite_money", infinite_money);
    flag("infinite_resources", infinite_resources, false);
    flag("unlock_all_islands", unlock_all_islands, false);
    flag("settings_menu", settings_menu, false);
    text("base_island", base_island, "data/tiles/island12.xml");
    flag("settings_menu_lock", settings_menu_lock, true);
    flag("infinite_batteries", infinite_batteries, false);
    flag("infinite_fuel", infinite_fuel, false);
    flag("engine_overheating", engine_overheating, true);
    flag("ceasefire", ceasefire, true);
    flag("infinite_ammo", infinite_ammo, true);
    flag("no_clip", no_clip, false);
    flag("map_teleport", map_teleport, false);
    flag("vehicle_spawn", vehicle_spawn, true);
    flag("photo_mode", photo_mode, true);
    flag("respawning", respawning, true);
    flag("cleanup_vehicle", cleanup_vehicle, false);
    flag("clear_fow", clear_fow, false);
    flag("third_person", third_person, true);
    flag("third_person_vehicle", third_person_vehicle, true);
    flag("vehicle_damage", vehicle_damage, false);
    flag("player_damage", player_damage, false);
    flag("npc_damage", npc_damage, false);
    archive.serialize("sharks", sharks);
    flag("aggressive_animals", aggressive_animals, false);
    archive.serialize("megalodon", megalodon);
    flag("sea_monsters", sea_monsters, false);
    flag("lightning", lightning, false);
    flag("teleport_vehicle", teleport_vehicle, true);
    flag("fast_travel", fast_travel, true);
    archive.serialize("auto_refuel", auto_refuel);
    number("starting_currency", starting_currency, 20000);
    flag("despawn_on_leave", despawn_on_leave, false);
    flag("map_show_players", map_show_players, true);
    flag("map_show_vehicles", map_show_vehicles, true);
    flag("show_3d_waypoints", show_3d_waypoints, true);
    flag("show_name_plates", show_name_plates, true);
    flag("override_weather", override_weather, false);
    flag("override_time", override_time, false);
    flag("override_wind", override_wind, false);
    real("physics_timestep", physics_timestep, 0);
    flag("wildlife_enabled", wildlife_enabled, true);
    number("fish_spawn_rate", fish_spawn_rate, 2);
    archive.serialize_list("admins", "id", admins);
    archive.serialize_list("authorized", "id", authorized);
    archive.serialize_list("blacklist", "id", blacklist);
    archive.serialize_list("whitelist", "id", whitelist);
    archive.serialize_list("playlists", "path", playlists);
    flag("unlock_components", unlock_components, true);
    flag("dlc_weapons", dlc_weapons, false);
    flag("dlc_arid", dlc_arid, false);

    for (const uint64_t account_id : whitelist)
        add_authorized(account_id);
}

static void limit_values(c_server_settings& settings)
{
    clamp(settings.max_players, 1u, 32u);
    if (!settings.save_name.empty()) // an empty one starts a new world each time
        settings.save_name = get_save_name(settings.save_name);
    limit_day(settings.day_night_length, settings.sunrise, settings.sunset);
    settings.starting_currency = min(settings.starting_currency, 1000000000u);
    if (settings.physics_timestep != 60 && settings.physics_timestep != 120 && settings.physics_timestep != 180)
        settings.physics_timestep = 0;
    settings.fish_spawn_rate = min(settings.fish_spawn_rate, 3u);
}

bool load_server_config(c_server_settings& settings, mm_file_system& files, const mm_string& file_name)
{
    settings.seed = std::random_device()() & 0x7FFF;
    mm_string text;
    bool is_missing = false;
    if (files.read_user_text_file(file_name, text, &is_missing))
    {
        mm_archive archive(e_archive_format::xml, false);
        if (!is_server_config_usable(text) || !archive.load_text(text))
            return false;
        archive.serialize("server_data", settings);
        limit_values(settings);
        // A file with ignored settings or comments counts as edited, so that a copy of it is kept.
        const bool has_comments = std::strstr(text.c_str(), "<!--") != nullptr;
        settings.file_text = warn_about_ignored_settings(text, settings) == 0 && !has_comments ? text : mm_string();
    }
    else if (is_missing)
        for (const char* path : get_default_playlists())
            settings.playlists.emplace_back(path);
    else
        return false; // never overwrite the operator's file
    save_server_config(settings, files);
    return true;
}

static bool keep_edited_config(mm_file_system& files, const mm_string& text)
{
    for (uint32_t number = 1;; ++number)
    {
        const mm_string name = c_server_settings::file_name + mm_string::from_int(number, ".edited-%u");
        if (files.user_file_exists(name))
            continue;
        if (!files.write_user_text_file(name, text, true))
            return false;
        log_line("Your version of %s is kept as %s.", c_server_settings::file_name, name.c_str());
        return true;
    }
}

void save_server_config(c_server_settings& settings, mm_file_system& files)
{
    mm_archive archive(e_archive_format::xml, true);
    archive.serialize("server_data", settings);
    mm_string text;
    archive.get_output_text(text, true);

    mm_string on_disk;
    bool is_missing = false;
    const bool is_readable = files.read_user_text_file(c_server_settings::file_name, on_disk, &is_missing);
    const bool is_edited = is_readable && on_disk != settings.file_text && on_disk != text;
    if (is_edited && text == settings.file_text)
        return; // nothing new to store, so the edit stays for the next start
    if ((is_readable || is_missing) && (!is_edited || keep_edited_config(files, on_disk)) &&
        files.write_user_text_file(c_server_settings::file_name, text, true)) // private, because it holds the password
        settings.file_text = text;
    else
        log_line("Couldn't write %s", c_server_settings::file_name);
}
