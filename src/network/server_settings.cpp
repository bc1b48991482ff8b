#include "network/server_settings.h"

#include "foundation/io/archive.h"
#include "foundation/io/disk_error.h"
#include "foundation/io/file_system.h"
#include "foundation/io/flag_text.h"
#include "foundation/io/xml_library.h"
#include "foundation/log.h"
#include "foundation/math/values.h"
#include "network/server_config_check.h"
#include "platform/p2p/account.h"
#include "serialisation/game_data.h"
#include "serialisation/game_settings.h"

#include <cstring>
#include <random>
#include <set>

static bool contains(const mm_ring_queue<c_listed_account>& accounts, uint64_t id)
{
    return std::find(accounts.begin(), accounts.end(), id) != accounts.end();
}

void c_listed_account::serialize(mm_archive& archive)
{
    archive.get_xml_document()->serialize_u64(archive.node(), "value", id, 0, /*skip*/ false);
    archive.serialize("name", name);
}

bool c_server_settings::is_admin(uint64_t account_id) const
{
    return contains(admins, account_id);
}

bool c_server_settings::is_authorized(uint64_t account_id) const
{
    return is_admin(account_id) || contains(authorized, account_id);
}

void c_server_settings::add_authorized(const c_listed_account& account)
{
    if (!is_authorized(account.id))
        authorized.push_back(account);
}

bool c_server_settings::ban(const c_listed_account& account)
{
    const bool had_rights = is_authorized(account.id);
    for (auto* const list : {&admins, &authorized})
        while (list->remove_value(account.id))
            ;
    blacklist.push_back(account);
    return had_rights;
}

mm_string c_server_settings::find_name(uint64_t account_id) const
{
    for (const auto* const list : {&admins, &authorized, &whitelist, &blacklist})
        for (const c_listed_account& account : *list)
            if (account == account_id && !account.name.empty())
                return account.name;
    return {};
}

mm_ring_queue<mm_string> c_server_settings::get_names_owned_by_others(uint64_t account_id) const
{
    mm_ring_queue<mm_string> own, others;
    for (const auto* const list : {&admins, &authorized})
        for (const c_listed_account& account : *list)
            if (!account.name.empty())
                (account == account_id ? own : others).push_back(account.name);
    for (const mm_string& name : own) // an operator can give two accounts the same name
        while (others.remove_value(name))
            ;
    return others;
}

void c_server_settings::set_name(uint64_t account_id, const mm_string& new_name)
{
    for (auto* const list : {&admins, &authorized, &whitelist})
        for (c_listed_account& account : *list)
            if (account == account_id)
                account.name = new_name;
}

// Calls assign(setting, rule) for each setting that is also a rule of the world.
template <class config_type, class rules_type, class function>
static void for_each_rule(config_type& config, rules_type& rules, function assign)
{
    assign(config.third_person, rules.difficulty.third_person);
    assign(config.third_person_vehicle, rules.difficulty.third_person_vehicle);
    assign(config.vehicle_damage, rules.difficulty.vehicle_damage);
    assign(config.player_damage, rules.difficulty.player_damage);
    assign(config.npc_damage, rules.difficulty.npc_damage);
    assign(config.aggressive_animals, rules.difficulty.sharks);
    assign(config.sea_monsters, rules.difficulty.megalodon);
    assign(config.lightning, rules.difficulty.lightning);
    assign(config.teleport_vehicle, rules.difficulty.teleport_vehicle);
    assign(config.fast_travel, rules.difficulty.fast_travel);
    assign(config.auto_refuel, rules.difficulty.auto_refuel);
    assign(config.starting_currency, rules.difficulty.starting_currency);
    assign(config.map_show_players, rules.difficulty.map_show_players);
    assign(config.map_show_vehicles, rules.difficulty.map_show_vehicles);
    assign(config.show_3d_waypoints, rules.difficulty.show_3d_waypoints);
    assign(config.show_name_plates, rules.difficulty.show_name_plates);
    assign(config.day_night_length, rules.mode.day_night_length);
    assign(config.sunrise, rules.mode.sunrise);
    assign(config.sunset, rules.mode.sunset);
    assign(config.infinite_resources, rules.mode.infinite_money);
    assign(config.unlock_all_islands, rules.mode.unlock_all_islands);
    assign(config.settings_menu, rules.mode.creative_menu);
    assign(config.base_island, rules.mode.base_island);
    assign(config.despawn_on_leave, rules.mode.despawn_on_leave);
    assign(config.unlock_components, rules.mode.unlock_all_components);
    assign(config.settings_menu_lock, rules.mode.host_lock);
    assign(config.infinite_batteries, rules.mode.infinite_batteries);
    assign(config.infinite_fuel, rules.mode.infinite_fuel);
    assign(config.engine_overheating, rules.mode.engine_overheating);
    assign(config.ceasefire, rules.mode.ceasefire);
    assign(config.infinite_ammo, rules.mode.infinite_ammo);
    assign(config.no_clip, rules.mode.no_clip);
    assign(config.map_teleport, rules.mode.dev_goto);
    assign(config.vehicle_spawn, rules.mode.vehicle_spawning);
    assign(config.photo_mode, rules.mode.photo_mode);
    assign(config.respawning, rules.mode.respawning);
    assign(config.cleanup_vehicle, rules.mode.cleanup_vehicle);
    assign(config.clear_fow, rules.mode.clear_fow);
    assign(config.override_weather, rules.mode.override_weather);
    assign(config.override_time, rules.mode.override_time);
    assign(config.override_wind, rules.mode.override_wind);
}

void c_server_settings::use_newer_names()
{
    aggressive_animals |= std::exchange(sharks, false);
    sea_monsters |= std::exchange(megalodon, false);
    infinite_resources |= std::exchange(infinite_money, false);
}

void c_server_settings::apply_to(c_game_settings& settings) const
{
    settings.reset(false);
    settings.difficulty.rogue_mode = false;
    c_server_settings config = *this;
    config.use_newer_names();
    for_each_rule(config, settings, [](const auto& setting, auto& rule) { rule = setting; });
    limit_day(settings.mode.day_night_length, settings.mode.sunrise, settings.mode.sunset);
}

void c_server_settings::report_differences(const c_game_settings& rules, uint32_t world_seed, bool has_weapons,
                                           bool has_arid) const
{
    c_server_settings config = *this;
    config.use_newer_names();
    c_server_settings world = config;
    for_each_rule(world, rules, [](auto& setting, const auto& rule) { setting = rule; });
    world.seed = world_seed;
    world.dlc_weapons = has_weapons;
    world.dlc_arid = has_arid;
    mm_archive configured(e_archive_format::xml, true), effective(e_archive_format::xml, true);
    configured.serialize("server_data", config);
    effective.serialize("server_data", world);
    const mm_xml_node* const used = mm_xml_document::first_child(effective.node(), "server_data");
    const mm_xml_node* const given = mm_xml_document::first_child(configured.node(), "server_data");
    const auto get_value = [](const mm_xml_node* node, const char* name)
    {
        const auto* const attribute = node->first_attribute(name);
        return std::string(attribute ? attribute->value() : "false"); // some flags are written only when true
    };
    const auto report = [&](const char* name)
    {
        if (get_value(given, name) != get_value(used, name))
            log_line("%s: %s=\"%s\" has no effect on this world, which keeps \"%s\".", file_name, name,
                     get_value(given, name).c_str(), get_value(used, name).c_str());
    };
    for (const auto* setting = used->first_attribute(); setting; setting = setting->next_attribute())
        report(setting->name());
    if (!used->first_attribute("auto_refuel"))
        report("auto_refuel");
}

void c_server_settings::serialize(mm_archive& archive)
{
    mm_xml_document* const xml = archive.get_xml_document();
    if (!xml)
        return;

    // Written even at their defaults, so that an operator finds every key in the file. Older names are omitted.
    const auto number = [&](const char* key, uint32_t& value, uint32_t default_value)
    {
        if (archive.is_writing())
            return xml->serialize_u32(archive.node(), key, value, default_value, false);
        int64_t given = 0;
        xml->serialize_i64(archive.node(), key, given, default_value);
        value = static_cast<uint32_t>(clamped<int64_t>(given, 0, UINT32_MAX));
    };
    const auto real = [&](const char* key, float& value, float default_value)
    { xml->serialize_f32(archive.node(), key, value, default_value, false); };
    const auto text = [&](const char* key, mm_string& value, const char* default_value)
    { xml->serialize_string(archive.node(), key, value, default_value, false); };
    const auto flag = [&](const char* key, bool& value, bool default_value, bool is_omitted = false)
    {
        if (archive.is_writing())
            return xml->serialize_bool(archive.node(), key, value, default_value, is_omitted);
        mm_string given;
        xml->serialize_string(archive.node(), key, given, default_value ? "true" : "false");
        value = parse_flag(given).value_or(default_value);
    };

    number("port", port, 25564);
    text("name", name, "Tidewright-Server");
    if (!archive.is_writing())
    {
        int64_t given = INT64_MIN;
        xml->serialize_i64(archive.node(), "seed", given, INT64_MIN);
        has_random_seed = given == INT64_MIN;
    }
    number("seed", seed, archive.is_writing() ? 0 : std::random_device()() & 0x7FFF);
    text("save_name", save_name, "autosave_server");
    number("max_players", max_players, 32);
    text("password", password, "");
    number("day_night_length", day_night_length, 60);
    real("sunrise", sunrise, 0.25f);
    real("sunset", sunset, 0.791f);
    flag("infinite_money", infinite_money, false, true);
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
    flag("sharks", sharks, false, true);
    flag("aggressive_animals", aggressive_animals, false);
    flag("megalodon", megalodon, false, true);
    flag("sea_monsters", sea_monsters, false);
    flag("lightning", lightning, false);
    flag("teleport_vehicle", teleport_vehicle, true);
    flag("fast_travel", fast_travel, true);
    flag("auto_refuel", auto_refuel, false, true);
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

    for (const c_listed_account& account : whitelist)
        add_authorized(account);
}

static void limit_values(c_server_settings& settings)
{
    for (c_server_playlist_entry& playlist : settings.playlists)
        while (playlist.path.view().ends_with('/'))
            playlist.path.pop_back();
    clamp(settings.max_players, 1u, 32u);
    if (!settings.save_name.empty()) // an empty one starts a new world each time
        settings.save_name = get_save_name(settings.save_name);
    limit_day(settings.day_night_length, settings.sunrise, settings.sunset);
    settings.starting_currency = min(settings.starting_currency, 1000000000u);
    if (settings.physics_timestep != 60 && settings.physics_timestep != 120 && settings.physics_timestep != 180)
        settings.physics_timestep = 0;
    settings.fish_spawn_rate = min(settings.fish_spawn_rate, 3u);
}

// An id with a missing digit would silently give nobody the rights, or ban nobody.
static void warn_about_impossible_accounts(const c_server_settings& settings)
{
    std::set<uint64_t> ids;
    for (const auto* const list : {&settings.admins, &settings.authorized, &settings.blacklist, &settings.whitelist})
        for (const c_listed_account& account : *list)
            ids.insert(account.id);
    for (const uint64_t id : ids)
        if (!is_account_id(id))
            log_line("[WARNING] %s: no player can have the account id %s.", c_server_settings::file_name,
                     std::to_string(id).c_str());
}

bool load_server_config(c_server_settings& settings, mm_file_system& files, const mm_string& file_name)
{
    settings.seed = std::random_device()() & 0x7FFF;
    settings.has_random_seed = true;
    mm_string text;
    bool is_missing = false;
    if (files.read_user_text_file(file_name, text, &is_missing))
    {
        mm_archive archive(e_archive_format::xml, false);
        if (!is_server_config_usable(text) || !archive.load_text(text))
            return false;
        archive.serialize("server_data", settings);
        limit_values(settings);
        warn_about_impossible_accounts(settings);
        // A file with comments or anything that is ignored counts as edited, so that a copy of it is kept.
        const bool has_comments = std::strstr(text.c_str(), "<!") != nullptr;
        settings.file_text = warn_about_ignored_settings(text, settings) == 0 && !has_comments ? text : mm_string();
    }
    else if (is_missing && !files.user_file_exists(file_name))
    {
        for (const char* path : get_default_playlists())
            if (!files.is_file_missing(mm_file_root::plain, path + mm_string("/playlist.xml")))
                settings.playlists.emplace_back(path);
    }
    else // never overwrite the operator's file
    {
        log_line("[ERROR] %s", is_missing ? "server_config.xml is empty. Restore it, or delete it to get a new one."
                                          : get_disk_error().text.c_str());
        return false;
    }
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

// Puts each attribute of <server_data> on a line of its own, so that the line in an error message finds the setting.
static mm_string split_attributes(std::string_view text)
{
    std::string lines(text);
    char quote = '\0';
    for (size_t i = lines.find("<server_data"); i < lines.size() && (quote || lines[i] != '>'); ++i)
    {
        if (quote)
            quote = lines[i] == quote ? '\0' : quote;
        else if (lines[i] == '"' || lines[i] == '\'')
            quote = lines[i];
        else if (lines[i] == ' ')
            lines.replace(i, 1, "\n\t");
    }
    return lines;
}

static mm_string print_server_config(c_server_settings& settings)
{
    mm_archive archive(e_archive_format::xml, true);
    archive.serialize("server_data", settings);
    mm_string text;
    archive.get_output_text(text, true);
    return split_attributes(text.view());
}

static bool read_server_config(const mm_string& text, c_server_settings& settings)
{
    mm_archive archive(e_archive_format::xml, false);
    if (!archive.load_text(text))
        return false;
    archive.serialize("server_data", settings);
    return true;
}

// Returns whether the settings differ from what the server last wrote, and not only by the players' names.
static bool must_replace_edit(c_server_settings settings)
{
    c_server_settings written;
    if (!read_server_config(settings.file_text, written))
        return true;
    for (const auto list : {&c_server_settings::admins, &c_server_settings::authorized, &c_server_settings::whitelist})
        for (c_listed_account& account : settings.*list)
            if (const auto known = std::find((written.*list).begin(), (written.*list).end(), account.id);
                known != (written.*list).end())
                account.name = known->name;
    return print_server_config(settings) != settings.file_text;
}

static constexpr std::pair<const char*, mm_ring_queue<c_listed_account> c_server_settings::*> lists_of_rights[] = {
    {"admins", &c_server_settings::admins},
    {"authorized", &c_server_settings::authorized},
    {"blacklist", &c_server_settings::blacklist}};

// Adds the rights and bans that the server has changed since it last wrote its file to the operator's newer file, which
// applies at the next start. Returns an empty string if that file can't be used. Sets is_complete unless the result
// lacks something, such as comments.
static mm_string merge_into_edited_config(const c_server_settings& settings, const mm_string& edited_text,
                                          bool& is_complete)
{
    c_server_settings edited, written;
    if (!is_server_config_usable(edited_text) || !read_server_config(edited_text, edited) ||
        !read_server_config(settings.file_text, written))
        return {};
    is_complete = print_server_config(edited) == edited_text;
    if (edited.has_random_seed && edited.save_name == settings.save_name)
        edited.seed = settings.seed;
    for (const auto& [name, list] : lists_of_rights)
    {
        for (const c_listed_account& account : written.*list)
            while (!contains(settings.*list, account.id) && (edited.*list).remove_value(account.id))
                ;
        for (const c_listed_account& account : settings.*list)
            if (!contains(written.*list, account.id) && !contains(edited.*list, account.id))
                (edited.*list).push_back(account);
    }
    return print_server_config(edited);
}

bool save_server_config(c_server_settings& settings, mm_file_system& files)
{
    const mm_string text = print_server_config(settings);
    mm_string on_disk;
    bool is_missing = false;
    const bool is_readable = files.read_user_text_file(c_server_settings::file_name, on_disk, &is_missing);
    const bool is_edited = is_readable && on_disk != settings.file_text && on_disk != text;
    if (is_edited && !must_replace_edit(settings))
        return true; // nothing new to store, so the edit stays for the next start
    mm_string merged;
    bool is_complete = !is_edited;
    if (is_edited && !settings.file_text.empty())
        merged = merge_into_edited_config(settings, on_disk, is_complete);
    if (is_edited && !settings.file_text.empty() && merged.empty())
        log_line("The server writes its last valid settings to %s again.", c_server_settings::file_name);
    bool is_whole = false; // a mistake doesn't undo the edit before it
    if ((is_edited || is_missing) && merged.empty() && !settings.merged_text.empty())
        merged = merge_into_edited_config(settings, settings.merged_text, is_whole);
    if ((is_readable || is_missing) && (is_complete || keep_edited_config(files, on_disk)) &&
        files.write_user_text_file(c_server_settings::file_name, merged.empty() ? text : merged,
                                   true)) // private, because it holds the password
    {
        settings.file_text = text;
        settings.merged_text = merged;
        return true;
    }
    log_line("Couldn't write %s: %s", c_server_settings::file_name, get_disk_error().text.c_str());
    return false;
}

std::string describe_unstored_rights(const c_server_settings& settings, mm_file_system& files)
{
    mm_string text = settings.file_text;
    c_server_settings written;
    const bool is_known = !text.empty() || files.read_user_text_file(c_server_settings::file_name, text);
    if (!is_known || !read_server_config(text, written)) // the server has never written it
        written = {};
    std::string changes;
    for (const auto& [name, list] : lists_of_rights)
    {
        const auto add_missing = [&](const auto& accounts, const auto& others, const char* change)
        {
            for (const c_listed_account& account : accounts)
                if (!contains(others, account.id))
                    changes += (changes.empty() ? "" : ", ") + std::to_string(account.id) +
                               (account.name.empty() ? "" : " (" + std::string(account.name.view()) + ")") + change +
                               "<" + name + ">";
        };
        add_missing(settings.*list, written.*list, " added to ");
        add_missing(written.*list, settings.*list, " removed from ");
    }
    return changes;
}
