// What the players' maps show.
#pragma once

#include "foundation/cell_tree.h"

class c_map_data
{
public:
    void reveal_tile(const mm_vec2i& tile) { revealed.insert(tile, true); }
    bool is_revealed(const mm_vec2i& tile) const { return revealed.contains(tile); }
    void reveal_all();
    void reset() { revealed.clear(); }

private:
    mm_grid_quadtree<bool> revealed;
};
