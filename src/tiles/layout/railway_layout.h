// Lays out the railway: a seeded random walk connects the islands that trains serve with whole track tiles.
#pragma once

#include "foundation/math/vector.h"

#include <functional>
#include <vector>

struct c_railway_tile
{
    mm_vec2i cell;
    const char* base_name; // of its tile file
};

// Returns the tiles to place. `is_occupied` tells which cells already hold a tile.
std::vector<c_railway_tile> generate_track_network(const std::function<bool(const mm_vec2i&)>& is_occupied,
                                                   const mm_vec2i& arctic_center, bool has_arid_content,
                                                   uint32_t random_state);

// Returns the tiles of a line from an island near the players' start to the nearest stop of the network. Lay it after
// all other tiles, since it goes around them. If it can't reach the stop, it joins the network behind it, and a fork
// replaces one of the network's tiles. Returns nothing if there is no way.
std::vector<c_railway_tile> generate_harbor_line(const std::function<bool(const mm_vec2i&)>& is_occupied,
                                                 const std::vector<c_railway_tile>& network, uint32_t random_state);
