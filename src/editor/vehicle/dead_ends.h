// Finds pipes and shafts of the vehicle under edit that lead nowhere, although the player has built them against the
// part that they should join.
#pragma once

#include "editor/vehicle/editor_voxels.h"

struct c_dead_end
{
    const c_editor_component* part;     // whose port leads there
    const c_editor_component* obstacle; // whose closed side is there
    bool can_turn;                      // The obstacle is a pipe that has an end to spare.
};

// Leaves out ends in the open, ends at blocks, and pipes that also join another part.
std::optional<c_dead_end> find_dead_end(const c_scene_vehicle& vehicle);
