// What the logic tells the player's camera about a tick.
#pragma once

#include "foundation/math/matrix.h"
#include <cfloat>

struct c_camera_parameters
{
    mm_mat4d anchor, previous_anchor; // A head, a seat, a vehicle or a free camera's base.
    float field_of_view = 1;          // Radians; used while is_fixed_field_of_view is set.
    float max_distance = 0;           // The largest third-person distance, in meters.
    float max_drop = FLT_MAX;         // How far below the anchor the third-person camera may be, in meters.
    bool is_look_limited = false;     // Yaw and pitch are clamped to the limits below.
    bool is_in_seat = false;
    bool is_third_person = false;
    bool is_free_camera_leashed = false; // A free camera that stays within 80 m of its anchor.
    bool is_free_camera = false;
    bool is_orbit = false;
    bool is_fixed_field_of_view = false;
    float yaw_min = 0, yaw_max = 0;
    float pitch_min = 0, pitch_max = 1;
};
