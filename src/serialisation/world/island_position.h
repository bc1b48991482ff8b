// The position of an island, sent to joining players for their maps.
#pragma once

#include <cstdint>

struct c_island_position
{
    int32_t tile_x = 0;
    int32_t tile_z = 0;
    float map_x = 0; // four times the tile coordinate
    float map_z = 0;
    float sea_floor_height = 0;

    template <class stream_type> void serialize(stream_type& stream)
    {
        stream.serialize(tile_x, tile_z, map_x, map_z, sea_floor_height);
    }

    bool operator==(const c_island_position&) const = default;
};
