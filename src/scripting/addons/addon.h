// An addon: a folder with a "playlist.xml", which describes its locations, and perhaps a "script.lua".
#pragma once

#include "scripting/addons/addon_component.h"

#include <vector>

// Components that are spawned together, on one tile.
struct c_addon_location
{
    void serialize(mm_archive& archive);

    uint32_t id = 0;
    mm_string tile; // the name of those that it fits on; empty for open ocean
    mm_string name;
    bool is_env_mod = false;        // part of each new world; the others wait for a script
    uint32_t env_mod_spawn_num = 1; // 0: on all tiles that it fits on
    std::vector<c_addon_component> components;
};

struct c_addon
{
    // False when there is no playlist file; then nothing has changed. One that isn't understood has no locations.
    [[nodiscard]] bool load(mm_file_system& files, const mm_string& folder, mm_file_root store);
    void serialize(mm_archive& archive);

    mm_string get_full_path() const; // as the settings name it

    mm_string folder_path;
    mm_file_root file_store = mm_file_root::user;
    mm_string name;
    uint32_t location_id_counter = 0;
    std::vector<c_addon_location> locations;
    uint32_t component_id_counter = 0;
    mm_string script_source;           // empty: it has no script
    std::vector<std::string> mistakes; // of the playlist; logged, but no player has received them yet
};
