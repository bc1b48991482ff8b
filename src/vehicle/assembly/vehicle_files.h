// The paths of a vehicle's design file (compressed) and state file in the working folder.
#pragma once

#include "foundation/io/file_system.h"
#include "foundation/string.h"

inline mm_string get_vehicle_file_path(uint32_t vehicle_id)
{
    return "working_server/vehicles/" + mm_string::from_int(static_cast<int32_t>(vehicle_id), "%u") + ".xml";
}

inline mm_string get_vehicle_state_file_path(uint32_t vehicle_id)
{
    return "working_server/vehicles/" + mm_string::from_int(static_cast<int32_t>(vehicle_id), "%u") + "_state.xml";
}

// Returns the name of the vehicle's design file within a save's folder.
inline mm_string get_saved_vehicle_file_name(mm_file_system& files, uint32_t vehicle_id)
{
    const mm_string path = get_vehicle_file_path(vehicle_id);
    const mm_string name = path.substr(std::string_view("working_server/").size());
    return files.user_file_exists(path + ".bin") ? name + ".bin" : name;
}

inline void delete_vehicle_files(mm_file_system& files, uint32_t vehicle_id)
{
    const mm_string design = get_vehicle_file_path(vehicle_id);
    for (const mm_string& path : {design, design + ".bin", get_vehicle_state_file_path(vehicle_id)})
        files.delete_user_path(path, false);
}
