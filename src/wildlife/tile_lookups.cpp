#include "wildlife/tile_lookups.h"

#include "tiles/definition/tile_definition.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/streaming/simulating_tile.h"
#include "tiles/tile_streaming_manager.h"

std::vector<c_scene_object_perch*> get_perches(const c_pseudo_data_tile& tile)
{
    std::vector<c_scene_object_perch*> perches;
    if (const c_scene_tile_definition* const definition = tile.get_definition())
    {
        for (c_scene_object_perch& perch : definition->perches)
            perches.push_back(&perch);
    }
    return perches;
}

std::vector<c_scene_object_perch*> find_perches_at(const c_tile_streaming_manager& tiles, const mm_vec3d& position)
{
    const c_pseudo_data_tile* const tile = tiles.find_tile_at(position);
    return tile ? get_perches(*tile) : std::vector<c_scene_object_perch*>();
}

float get_climate(const c_pseudo_data_tile& tile)
{
    return tile.get_instance() ? tile.get_instance()->tile_noise_a : 0;
}

bool is_fishing_water(const c_tile_streaming_manager& tiles, const mm_vec3d& position)
{
    const c_pseudo_data_tile* const tile = tiles.find_tile_at(position);
    return tile && (tile->name.empty() || tile->sea_floor_height <= -20);
}
