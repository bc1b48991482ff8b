// One script of the world: whose it is, and under which number its data are saved.
#pragma once

#include "scripting/host/playlist_lua_script.h"

class mm_archive;

struct c_playlist_script_instance
{
    static constexpr const char* default_path = "data/missions/autosave";

    void serialize(mm_archive& archive);

    // Reads the addon's "script.lua" and runs it in a new state. When it isn't there, the text read last runs; that is
    // none after a restart, and the state then only holds the data until the addon is back. So does that of a
    // removed addon.
    void load_script(mm_file_system& files);
    // From the working folder. If they can't be loaded, the script is stopped and the file is kept.
    void load_savedata(mm_file_system& files);
    mm_string get_savedata_path() const;
    void stop_without_savedata(); // leaves the file in the working folder

    uint32_t script_id = 0;
    mm_string source;
    c_playlist_lua_script script;
    mm_file_root store = mm_file_root::user;
    mm_string path = default_path;  // the addon's folder
    bool is_removed = false;        // the operator has removed the addon; an update may have restored its script alone
    bool has_former_source = false; // the last load_script found no file, so what it had read before goes on
    bool is_new = false;            // joins an existing world: "onCreate" is called as in a new one
    bool has_no_savedata = false;   // when the world was saved, so the save isn't incomplete without the file
    uint64_t tick_time = 0;         // nanoseconds of CPU time, since the overload guard cleared it
};
