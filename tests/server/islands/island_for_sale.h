// Takes the start island from the players, so that a test can buy it.
#pragma once

#include "foundation/io/byte_stream.h"
#include "scene/scene.h"
#include "tiles/definition/tile_definition.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_streaming_manager.h"

// Call it on the server, before a client joins.
inline void put_start_island_up_for_sale(c_scene& server)
{
    c_pseudo_data_tile& tile = *server.tiles->find_tile_at({});
    tile.is_purchased = false;
    if (c_scene_tile_definition* const island = tile.get_definition())
    {
        mm_byte_stream stream(island->pristine_state, false);
        island->serialize_state(*server.physics, stream);
    }
}
