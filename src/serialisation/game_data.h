// The progress of a session: the calendar, the totals, what was unlocked and earned. Saved as the element "game_data".
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/string.h"
#include "serialisation/characters/character_visual_data.h"

class mm_archive;
struct c_game_settings;
struct c_server_playlist_entry;

struct c_game_data
{
    // The start of a new world, with the addons that it loads.
    void reset(const mm_ring_queue<c_server_playlist_entry>& playlists);

    // Names of components, whatever their case.
    void add_unlocked_component(const mm_string& name);
    bool is_component_unlocked(const mm_string& name) const;

    // The game settings are saved along. Only the load of the session reads them into those of the process
    // (get_game_settings): any other reader gives a record of its own, since live readers have no lock.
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
    mm_ring_queue<mm_string> unlocked_components; // from a save in any case
    mm_ring_queue<uint32_t> unlocked_research;
    int32_t currency = 0;
    int32_t research_points = 5;
    mm_ring_queue<mm_string> missions;
    mm_string rogue_mode_save; // the save that a lost character takes with it
};

inline constexpr const char* default_save_name = "autosave_server";

// The folder below "saves/" for a name from a save, a player or the configuration: the name itself if it is one plain
// component of a path, else the default.
mm_string get_save_name(const mm_string& name);
