// Interpolation of a client's copy of a body: it moves evenly and reaches the server's transform when the next one is
// due.
#pragma once

#include "foundation/math/matrix.h"

class mm_physics_scene;
struct mm_physics_scene_object;

struct c_vehicle_body_motion
{
    // The first target is taken at once.
    void set_motion_target(uint32_t tick, const mm_mat4d& transform);
    // Covers an equal share of the remaining distance. Called before the physics step of each network tick.
    void smooth_vehicle_body(mm_physics_scene& physics, mm_physics_scene_object& object, uint32_t tick);

    mm_mat4d relative_transform; // relative to the main body, as last received
    mm_mat4d shown_transform;
    mm_mat4d target_transform;
    uint32_t target_tick = 0;
    uint32_t delay = 0; // ticks after which the body is where the server has it now
    bool has_target = false;
};
