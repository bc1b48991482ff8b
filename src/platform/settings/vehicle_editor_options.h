// The player's vehicle editor options, stored with the other settings.
#pragma once

#include "foundation/containers/array.h"
#include "foundation/containers/ring_queue.h"
#include "foundation/math/vector.h"
#include "foundation/string.h"

struct c_vehicle_editor_options
{
    c_vehicle_editor_options();

    // Whether to show the center of mass, rotation labels, direction arrows, grid lines, measurements, warnings.
    bool toggles[6] = {false, true, true, true, true, true};
    uint32_t view_mode = 0;  // of the camera: 0 circles the vehicle, 1 moves freely
    uint32_t paint_mode = 0; // 0 brush, 1 replace a color, 2 fill a plane, 3 additive
    mm_ring_queue<mm_color8> custom_colors;
    mm_array<mm_string> slot_names; // the ten hotbar keys of the vehicle editor
    mm_array<mm_string> slot_codes; // and those of the microcontroller editor
};
