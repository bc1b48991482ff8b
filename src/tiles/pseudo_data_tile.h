// What is known of a tile whether it is loaded or not.
#pragma once

#include "foundation/math/vector.h"
#include "foundation/string.h"

class c_pseudo_data_tile
{
public:
    mm_vec2i index;
    mm_string name; // the path of its definition; empty for open ocean
};

// Those that the world has only once, far in the north.
bool is_unique_tile_name(std::string_view name);
