#include "game/tile_actions.h"

#include "scene/scene.h"
#include "serialisation/game_data.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_streaming_manager.h"

bool purchase_tile(c_scene& scene, c_pseudo_data_tile* tile, bool is_free)
{
    if (!tile || !tile->is_purchasable || tile->is_purchased)
        return false;
    if (!is_free)
    {
        if (int64_t{scene.game_data->currency} < int64_t{tile->purchase_cost})
            return false;
        scene.game_data->currency -= static_cast<int32_t>(tile->purchase_cost);
    }
    tile->purchase(*scene.physics);
    scene.tiles->add_purchased_tile(tile->index);
    return true;
}

bool use_interactable(c_scene& scene, const mm_vec3d& position, uint32_t object_index, bool is_primary_action)
{
    const c_scene_tile_definition* const definition = scene.tiles->find_simulating_definition(position);
    c_scene_object* const object = definition ? definition->find_object(object_index) : nullptr;
    if (!object || !object->as_interactable())
        return false;
    if (is_primary_action)
        object->toggle();
    else
        object->use_alternate();
    return true;
}
