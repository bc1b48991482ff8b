// The folder below the user data folder that holds the running session's world, one file or folder a system. A session
// fills it from a save or makes it anew, and a save is a copy of it.
#pragma once

#include "foundation/string.h"

namespace working_folder
{

inline constexpr const char* path = "working_server";
inline constexpr const char* scene_file = "working_server/scene.xml";
inline constexpr const char* tree_state_file = "working_server/tree_state.bin";
inline constexpr const char* oil_spill_state_file = "working_server/oil_spill_state.bin";
inline constexpr const char* script_data = "working_server/script_data/"; // a file for each script

} // namespace working_folder

// Below the user data folder, for a name as get_save_name gives it.
inline mm_string get_save_folder(const mm_string& save_name)
{
    return "saves/" + save_name;
}

inline mm_string get_saved_scene_file(const mm_string& save_name)
{
    return get_save_folder(save_name) + "/scene.xml";
}
