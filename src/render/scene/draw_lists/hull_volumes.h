// The closed meshes that keep the sea out of a hull and hold the water in its compartments.
#pragma once

#include "render/scene/draw_lists/world_draw_cache.h"

class c_vehicle_hull;

// Builds and uploads the meshes of a built hull. Their triangles face outwards.
c_hull_volume_meshes build_hull_volume_meshes(c_resource_manager_deferred& resources, const c_vehicle_hull& hull);
