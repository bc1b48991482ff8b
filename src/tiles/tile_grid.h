// The world is divided into square tiles. Tile (x, z) is centered on (1000 x, 0, 1000 z) and includes its lower edges.
// In an mm_vec2i tile index, y holds the tile's z.
#pragma once

#include "foundation/math/matrix.h"
#include "foundation/math/values.h"

inline constexpr double tile_side = 1000; // meters
inline constexpr int32_t min_tile_index = -128;
inline constexpr int32_t max_tile_index = 127;

inline bool is_in_tile_grid(const mm_vec2i& tile)
{
    return tile.x >= min_tile_index && tile.x <= max_tile_index && tile.y >= min_tile_index && tile.y <= max_tile_index;
}

// Any position, finite or not, gives an index that is safe to compute with. It may be outside the grid.
inline mm_vec2i world_to_tile_index(const mm_vec3d& position)
{
    const auto to_index = [](double coordinate)
    { return round_to_int(clamped(coordinate * (1 / tile_side), -1e6, 1e6)); };
    return {to_index(position.x), to_index(position.z)};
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

// Calls visit(tile) for the grid's tiles within `radius` of `center` on both axes, x outermost.
template <class function> void for_each_tile_around(const mm_vec2i& center, int32_t radius, function visit)
{
    for (int32_t x = max(center.x - radius, min_tile_index); x <= min(center.x + radius, max_tile_index); ++x)
    {
        for (int32_t z = max(center.y - radius, min_tile_index); z <= min(center.y + radius, max_tile_index); ++z)
            visit(mm_vec2i{x, z});
    }
}
