// An area on a tile where vehicles are built and spawned.
#pragma once

#include "foundation/math/matrix.h"
#include "foundation/string.h"

struct c_tile_edit_grid_info
{
    mm_mat4d local_transform; // relative to the tile
    mm_mat4d world_transform;
    mm_vec3 size; // metres
    mm_string grid_id;
};
