// The working folder: the running session's world on disk, below the user data folder. A session fills it from a save
// or creates it, and a save is a copy of it.
#pragma once

#include "foundation/string.h"

namespace working_folder
{

inline constexpr const char* path = "working_server";
inline constexpr const char* scene_file = "working_server/scene.xml";
inline constexpr const char* tree_state_file = "working_server/tree_state.bin";
inline constexpr const char* oil_spill_state_file = "working_server/oil_spill_state.bin";
// The digest of the default save's scene file before this save, if that was an earlier save of the same world.
inline constexpr const char* previous_digest_file = "working_server/previous_scene.md5";
// A random text that all saves of a world share.
inline constexpr const char* world_id_file = "working_server/world_id.txt";
// When the save was written, in seconds since 1970. Copying a save by hand may change the time of its files.
inline constexpr const char* save_time_file = "working_server/save_time.txt";
inline constexpr const char* script_data = "working_server/script_data/"; // one file per script

} // namespace working_folder

// Returns the save's path below the user data folder. The name must come from get_save_name.
inline mm_string get_save_folder(const mm_string& save_name)
{
    return "saves/" + save_name;
}

inline mm_string get_saved_scene_file(const mm_string& save_name)
{
    return get_save_folder(save_name) + "/scene.xml";
}
