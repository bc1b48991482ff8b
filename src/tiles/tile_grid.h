// The world is cut into square tiles. Tile (x, z) has its centre at (1000 x, 0, 1000 z); its lower edges belong to it.
#pragma once

#include "foundation/math/matrix.h"
#include "foundation/math/values.h"

inline constexpr double tile_side = 1000; // metres

// The index's y is the tile's z.
inline mm_vec2i world_to_tile_index(const mm_vec3d& position)
{
    return {round_to_int(position.x * (1 / tile_side)), round_to_int(position.z * (1 / tile_side))};
}

inline mm_vec3d tile_index_to_world(const mm_vec2i& tile)
{
    return {tile.x * tile_side, 0, tile.y * tile_side};
}

inline mm_mat4d get_tile_transform(const mm_vec2i& tile)
{
    mm_mat4d transform;
    mat4d_get_translation(transform) = tile_index_to_world(tile);
    return transform;
}
