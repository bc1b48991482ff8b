// A point at which two physics objects touched, copied out of the step that found it.
#pragma once

#include "foundation/math/vector.h"

struct mm_physics_scene_object;

struct c_physics_contact
{
    struct side
    {
        const mm_physics_scene_object* object;
        mm_vec3d point;      // in the world
        mm_vec3 local_point; // in the object's frame, as the next
        mm_vec3 inward;      // of length 1: away from the other one
    };

    side a, b;
    float impulse;
    uint32_t index;   // among those of the pair
    uint32_t substep; // a number that only the contacts of one substep share
};
