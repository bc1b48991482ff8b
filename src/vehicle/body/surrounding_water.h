// The water around a vehicle body: the open sea, or what has flooded the compartment that the body is in.
#pragma once

#include "foundation/math/vector.h"

class c_scene_ocean;
class c_scene_vehicle_body;

// Returns the height of the surface at a point of the body. It is far below the floor in another vehicle's dry hold.
float get_surrounding_water_level(const c_scene_vehicle_body& body, const mm_vec3d& point, const c_scene_ocean& ocean);
