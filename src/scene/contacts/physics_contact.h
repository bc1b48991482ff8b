// A contact point between two physics objects, copied out of the physics step.
#pragma once

#include "foundation/math/vector.h"

struct mm_physics_scene_object;

struct c_physics_contact
{
    struct side
    {
        const mm_physics_scene_object* object;
        mm_vec3d point;      // world space
        mm_vec3 local_point; // object space
        mm_vec3 inward;      // object space; unit vector pointing away from the other object
    };

    side a, b;
    float impulse;
    uint32_t index;   // among the contacts of this pair
    uint32_t substep; // identifies the substep
    bool breaks_tree = false;
};
