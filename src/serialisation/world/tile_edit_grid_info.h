// A workbench of a tile, with the edit area in which its vehicles are built and spawned.
#pragma once

#include "foundation/math/matrix.h"
#include "foundation/string.h"

struct c_tile_edit_grid_info
{
    mm_mat4d grid_transform;      // of the edit area, in world space
    mm_mat4d workbench_transform; // of the interactable that opens it, in world space
    mm_vec3 workbench_size;       // meters
    mm_string grid_id;
};
