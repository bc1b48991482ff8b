// A fire of the world: on an island, on a character, or set by a script. Its owner keeps one share and the emitter
// registry another.
#pragma once

#include "foundation/matrix.h"

struct c_scene_fire_source
{
    float magnitude = 0; // 0 to 1
    float size = 0;      // its reach in metres
    float ignition = 0;  // at 1 it is lit
    mm_vec3d position;
    bool is_placed = false; // has set fire to the vehicle that it's on
    bool is_lit = true;
    bool spreads = true; // to other fires, and from them
    bool emits = true;
    bool is_explosion_node = false;
    bool is_explosion_detonated = false;
    float explosion_ignition_point = 1; // the magnitude at which it explodes
    float explosion_magnitude = 1;
    uint32_t parent_id = 0; // of the vehicle that it's on; 0: none
    mm_mat4 relative_transform;
};
