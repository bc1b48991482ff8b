// The dedicated server's settings, stored in server_config.xml.
#pragma once

#include <string>

#include "foundation/containers/ring_queue.h"
#include "foundation/string.h"
#include "platform/settings/server_playlist_entry.h"

class mm_archive;
class mm_file_system;
struct c_game_settings;

// An entry in one of the lists of accounts. It equals its id, whatever its name is.
struct c_listed_account
{
    c_listed_account(uint64_t id = 0, const mm_string& name = {}) : id(id), name(name) {}

    void serialize(mm_archive& archive);
    bool operator==(const c_listed_account&) const = default;
    bool operator==(uint64_t account_id) const { return id == account_id; }

    uint64_t id;
    mm_string name; // may be empty
};

struct c_server_settings
{
    static constexpr const char* file_name = "server_config.xml"; // in the server's folder

    bool is_admin(uint64_t account_id) const;
    bool is_authorized(uint64_t account_id) const; // true for administrators too
    void add_authorized(const c_listed_account& account);

    // Returns whether the account had rights, which a ban takes away. It stays on the whitelist, because an empty one
    // would admit everybody.
    bool ban(const c_listed_account& account);
    mm_string find_name(uint64_t account_id) const; // in any list; empty if it isn't known

    // Administrators and authorized players own the name that is stored beside their account. Returns the names that
    // others own.
    mm_ring_queue<mm_string> get_names_owned_by_others(uint64_t account_id) const;
    void set_name(uint64_t account_id, const mm_string& name); // does nothing for an account without rights

    // Copies the game rules to the session's settings, which keep only their season.
    void apply_to(c_game_settings& settings) const;

    // Logs each setting that differs from the rules, the seed and the content packs of the loaded world, which it
    // keeps.
    void report_differences(const c_game_settings& rules, uint32_t world_seed, bool has_weapons, bool has_arid) const;

    // The element "server_data". XML only; reading appends to the lists.
    void serialize(mm_archive& archive);
    bool operator==(const c_server_settings&) const = default;

    mm_string password;
    uint32_t max_players = 32; // 1 to 32
    mm_string save_name = "autosave_server";
    uint32_t port = 25564;
    mm_string name = "Tidewright-Server";
    uint32_t seed = 0;
    uint32_t day_night_length = 60; // see c_game_mode_settings
    float sunrise = 0.25f;
    float sunset = 0.791f;
    bool infinite_money = false;
    bool infinite_resources = false;
    bool unlock_all_islands = false;
    bool settings_menu = false;
    mm_string base_island = "data/tiles/island12.xml";
    bool settings_menu_lock = true;
    bool infinite_batteries = false;
    bool infinite_fuel = false;
    bool engine_overheating = true;
    bool ceasefire = true;
    bool infinite_ammo = true;
    bool no_clip = false;
    bool map_teleport = false;
    bool vehicle_spawn = true;
    bool photo_mode = true;
    bool respawning = true;
    bool cleanup_vehicle = false;
    bool clear_fow = false;
    bool third_person = true;
    bool third_person_vehicle = true;
    bool vehicle_damage = false;
    bool player_damage = false;
    bool npc_damage = false;
    bool sharks = false;
    bool aggressive_animals = false;
    bool megalodon = false;
    bool sea_monsters = false;
    bool lightning = false;
    bool teleport_vehicle = true;
    bool fast_travel = true;
    bool auto_refuel = false;
    uint32_t starting_currency = 20000; // up to 1,000,000,000
    bool map_show_players = true;
    bool map_show_vehicles = true;
    bool show_3d_waypoints = true;
    bool show_name_plates = true;
    bool despawn_on_leave = false;
    bool override_weather = false;
    bool override_time = false;
    bool override_wind = false;
    float physics_timestep = 0; // steps per second: 60, 120, 180, or 0 for automatic
    bool wildlife_enabled = true;
    uint32_t fish_spawn_rate = 2; // 0 to 3
    mm_ring_queue<c_listed_account> admins;
    mm_ring_queue<c_listed_account> blacklist;        // refused
    mm_ring_queue<c_listed_account> whitelist;        // if not empty, only these are admitted
    mm_ring_queue<c_server_playlist_entry> playlists; // addons and missions to load
    mm_ring_queue<c_listed_account> authorized;
    bool unlock_components = true;
    bool dlc_weapons = false;
    bool dlc_arid = false;

    void use_newer_names(); // moves the flags that have an older name to the newer one

    // Not settings: the file's content as last read or written, to detect the operator's edits, and as last merged with
    // one.
    mm_string file_text;
    mm_string merged_text;
    bool has_random_seed = false; // because the file had none
};

// Reads the file, limits what is out of range and writes it back complete. A missing file is created with the game's
// own addons. Returns false, leaving the file unchanged, if it is empty, unreadable or unusable
// (server_config_check.h); the log says why.
[[nodiscard]] bool load_server_config(c_server_settings& settings, mm_file_system& files, const mm_string& file_name);

// Writes the file. One that was edited since it was last written is left alone if the settings haven't changed, and
// otherwise kept as "server_config.xml.edited-N". Returns false after a failure, which is logged and leaves the old
// file.
bool save_server_config(c_server_settings& settings, mm_file_system& files);

// Returns the rights and bans that the server has changed since it last wrote the file, such as
// "77 (Eve) added to <blacklist>"; empty if there are none.
std::string describe_unstored_rights(const c_server_settings& settings, mm_file_system& files);
