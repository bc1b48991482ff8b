// The paths of a vehicle's design file (compressed) and state file in the working folder.
#pragma once

#include "foundation/string.h"

inline mm_string get_vehicle_file_path(uint32_t vehicle_id)
{
    return "working_server/vehicles/" + mm_string::from_int(static_cast<int32_t>(vehicle_id), "%u") + ".xml";
}

inline mm_string get_vehicle_state_file_path(uint32_t vehicle_id)
{
    return "working_server/vehicles/" + mm_string::from_int(static_cast<int32_t>(vehicle_id), "%u") + "_state.xml";
}
