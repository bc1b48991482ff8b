// What players do to tiles.
#pragma once

#include <cstdint>

class c_pseudo_data_tile;
class c_scene;
struct mm_vec3d;

// Buys the tile. Returns false if it is null, not for sale, already bought or too expensive.
bool purchase_tile(c_scene& scene, c_pseudo_data_tile* tile, bool is_free);

// Uses an interactable of the tile at `position`. Returns false if that tile isn't simulating or has no such object.
bool use_interactable(c_scene& scene, const mm_vec3d& position, uint32_t object_index, bool is_primary_action);
