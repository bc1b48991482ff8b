// A doorway that is built from frame and panel pieces.
#pragma once

#include "support/vehicle_rig.h"

// A submerged compartment. Its wall at x = 0 has a frame around a hole of 2 x 5, which a hinged panel fills.
inline vehicle_design make_custom_door(const char* frame_edge = "door_frame_straight")
{
    // The pieces' z axis points along +x. The names say where their x and y axes point.
    const char* const z_y = "0,0,-1,0,1,0,1,0,0";
    const char* const y_z = "0,1,0,0,0,1,1,0,0";
    const char* const z_down = "0,0,1,0,-1,0,1,0,0";
    const char* const down_z = "0,-1,0,0,0,-1,1,0,0";
    vehicle_design design;
    design.add("multibody_door_hinge_a", {0, 2, 3}, R"(input_velocity="2" gear_ratio="1")")
        .add("door_frame_corner", {0, 0, 0})
        .turn(z_y)
        .add("door_frame_corner", {0, 3, 0})
        .turn(y_z)
        .add("door_frame_corner", {0, 3, 6})
        .turn(z_down)
        .add("door_frame_corner", {0, 0, 6})
        .turn(down_z)
        .add("door_frame_controller", {0, 0, 2})
        .turn(z_y)
        .add(frame_edge, {0, 0, 4})
        .turn(z_y);
    for (int32_t x = 1; x <= 4; ++x)
        for (int32_t y = 0; y <= 3; ++y)
            for (int32_t z = 0; z <= 6; ++z)
                if (x == 4 || y % 3 == 0 || z % 6 == 0)
                    design.add("01_block", {x, y, z});
    design.make_static()
        .next_body()
        .add("multibody_door_hinge_b", {0, 2, 3})
        .add("door_panel_corner", {0, 1, 1})
        .turn(z_y)
        .add("door_panel_corner", {0, 2, 1})
        .turn(y_z)
        .add("door_panel_corner", {0, 2, 5})
        .turn(z_down)
        .add("door_panel_corner", {0, 1, 5})
        .turn(down_z);
    for (int32_t z = 2; z <= 4; ++z)
        design.add("door_panel_straight", {0, 1, z}).turn(z_y);
    return design;
}
