// What birds and fish need to know about the tiles.
#pragma once

#include <vector>

#include "scene/objects/marker_objects.h"

class c_pseudo_data_tile;
class c_tile_streaming_manager;

// These return nothing unless the tile is simulating.
std::vector<c_scene_object_perch*> get_perches(const c_pseudo_data_tile& tile);
std::vector<c_scene_object_perch*> find_perches_at(const c_tile_streaming_manager& tiles, const mm_vec3d& position);

inline bool is_bird_perch(const c_scene_object_perch& perch)
{
    return perch.type == 0;
}

// Returns a value from 0 to 1 that varies smoothly from tile to tile, or 0 unless the tile is simulating.
float get_climate(const c_pseudo_data_tile& tile);
// Returns whether the position is on the open sea or on a tile with a deep floor.
bool is_fishing_water(const c_tile_streaming_manager& tiles, const mm_vec3d& position);
