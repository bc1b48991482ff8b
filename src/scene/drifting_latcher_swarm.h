// A swarm of creatures that swim towards a point, latch onto the bodies in their way and pull them down.
#pragma once

#include "foundation/math/matrix.h"

#include <vector>

class mm_physics_scene;
struct mm_physics_scene_object;

class c_drifting_latcher_swarm
{
public:
    struct latcher
    {
        mm_mat4d transform;
        mm_mat4d latched_transform; // relative to the body
        mm_vec3 velocity;
        mm_physics_scene_object* body = nullptr; // null while it swims
        uint16_t phase = 0;                      // of its animation; wraps around
    };

    // The swarm must outlive the physics world, whose bodies tell it when they are removed.
    void step(mm_physics_scene& physics, const mm_vec3d& center);

    std::vector<latcher> latchers;

private:
    void swim(mm_physics_scene& physics, latcher& swimmer, const mm_vec3d& center);
    static void on_body_removed(void* swarm, mm_physics_scene& physics, mm_physics_scene_object* body);

    uint32_t step_count = 0;
};
