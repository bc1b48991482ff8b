// The goals and working state of an AI-controlled character. Not saved.
#pragma once

#include "foundation/math/vector.h"

struct c_character_ai
{
    mm_vec3d target_position;
    int32_t target_vehicle_id = -1;   // -1 none
    int32_t target_character_id = -1; // an object id
    int32_t state = 0;                // its meaning depends on the seat's pilot type
    int32_t attack_phase = 0;         // aircraft only: 0 flying away, 1 approaching, 2 attacking
    mm_vec2 run_out_direction;        // x and z, from the target; zero while none is chosen
    uint32_t fire_countdown = 0;
    // A gunner's or designator's yaw and pitch error in the last tick, in radians; zero while idle. For a diving plane,
    // their weighted sums.
    mm_vec2 aim_error;
};
