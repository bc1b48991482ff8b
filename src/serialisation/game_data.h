// The progress of a session: calendar, totals, unlocks and earnings. Saved as the element "game_data".
#pragma once

#include <cstdint>
#include <vector>

#include "foundation/containers/ring_queue.h"
#include "foundation/string.h"
#include "serialisation/characters/character_visual_data.h"

class mm_archive;
struct c_game_settings;
struct c_server_playlist_entry;

// The part of the shared debt that the vehicles of one account have caused.
struct c_account_debt
{
    void serialize(mm_archive& archive);
    bool operator==(const c_account_debt&) const = default;

    uint64_t account = 0;
    int64_t amount = 0; // negative if refunds have reduced a debt that isn't in the list
};

struct c_game_data
{
    // Resets to the start of a new world that loads the given addons.
    void reset(const mm_ring_queue<c_server_playlist_entry>& playlists);

    // Component names are compared ignoring case.
    void add_unlocked_component(const mm_string& name);
    bool is_component_unlocked(const mm_string& name) const;

    // Buys a vehicle for an account. The money can become negative where everything is unlocked.
    void charge(uint64_t account, int32_t price);
    void refund(uint64_t account, int64_t amount);
    // Returns the account's part of the debt after such a purchase, or 0 if the money suffices.
    int64_t get_debt_after(uint64_t account, int64_t price) const;

    // The game settings are saved with the data. Only the session load may pass the process's settings
    // (get_game_settings); any other reader passes its own record, because the live settings are read without a lock.
    void serialize(mm_archive& archive, c_game_settings& settings);

    bool is_create_character = false;
    c_character_visual_data character_visual_data;
    mm_vec3d player_pos = {0, 8, 0};
    uint32_t mission_difficulty = 1;
    int32_t minute = 55;
    int32_t hour = 11;
    int32_t day = 0;
    int32_t month = 5;
    uint32_t year = 2032;
    uint32_t weather = 0;
    int32_t total_playtime = 0;
    int32_t total_missions_completed = 0;
    int32_t total_missions_failed = 0;
    int32_t total_loot_found = 0;
    mm_ring_queue<mm_string> active_playlists;    // folders of addons
    mm_ring_queue<mm_string> unlocked_components; // names loaded from a save may have any letter case
    mm_ring_queue<uint32_t> unlocked_research;
    int32_t currency = 0;
    std::vector<c_account_debt> debts;
    int32_t research_points = 5;
    mm_ring_queue<mm_string> missions;
    mm_string rogue_mode_save; // the save that is deleted when the character dies
};

inline constexpr const char* default_save_name = "autosave_server";

// Returns the folder below "saves/" for an untrusted name: the name itself if it is a single plain path component,
// otherwise the default.
mm_string get_save_name(const mm_string& name);
