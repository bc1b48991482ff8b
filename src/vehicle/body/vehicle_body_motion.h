// How a client moves its copy of a body: evenly, so that it is where the server has said by the time of the next word.
#pragma once

#include "foundation/math/matrix.h"

class mm_physics_scene;
struct mm_physics_scene_object;

struct c_vehicle_body_motion
{
    /// The first target is taken at once.
    void set_motion_target(uint32_t tick, const mm_mat4d& transform);
    /// Before the physics step of a network tick: covers an equal share of the way that is left.
    void smooth_vehicle_body(mm_physics_scene& physics, mm_physics_scene_object& object, uint32_t tick);

    mm_mat4d relative_transform; // to the main body, as last told
    mm_mat4d shown_transform;
    mm_mat4d target_transform;
    uint32_t target_tick = 0;
    bool has_target = false;
};
