// Hull openings that are closed by doors, hatches and turret rings, and the frames that they dock to.
#pragma once

#include "foundation/math/vector.h"

class c_scene_vehicle_body;
struct c_vehicle_door_link;
struct mm_physics_constraint;

// A rectangle of voxels. The extents are the offsets of the last cell: a 2 x 2 hole has extents 1 and 1.
struct c_vehicle_opening_area
{
    mm_vec3i normal = {0, 0, 1};
    mm_vec3i axis_a = {1, 0, 0};
    mm_vec3i axis_b = {0, 1, 0};
    int32_t extent_a = 0;
    int32_t extent_b = 0;
    mm_vec3i voxel; // the corner at which both axes start

    bool has_cell(const mm_vec3i& cell) const
    {
        const mm_vec3i offset = cell - voxel;
        const auto along = [&](const mm_vec3i& axis)
        { return offset.x * axis.x + offset.y * axis.y + offset.z * axis.z; };
        return along(normal) == 0 && along(axis_a) >= 0 && along(axis_a) <= extent_a && along(axis_b) >= 0 &&
               along(axis_b) <= extent_b;
    }

    // Calls visit(voxel) for each cell.
    template <class function> void for_each_cell(function visit) const
    {
        for (int32_t i = 0; i <= extent_a; ++i)
            for (int32_t j = 0; j <= extent_b; ++j)
                visit(voxel + axis_a * mm_vec3i{i, i, i} + axis_b * mm_vec3i{j, j, j});
    }
};

// A closed frame of dock pieces, which an opening of another body can pair with.
struct c_vehicle_opening_end : c_vehicle_opening_area
{
    c_scene_vehicle_body* body = nullptr;
    bool is_covered = false; // the frame is completely filled with hull; set by c_vehicle_hull::build
};

struct c_vehicle_door_opening : c_vehicle_opening_area
{
    c_vehicle_opening_end* frame_end = nullptr;       // frame openings only: the facing frame on another body
    c_vehicle_door_opening* linked_opening = nullptr; // the opening joined by a docking door or a turret ring
    mm_physics_constraint* constraint = nullptr;      // exists while docked
    c_vehicle_door_link* link = nullptr;              // set by c_vehicle_hull::build
    int32_t id = 0;                                   // vehicle id
    bool is_frame_opening = false;                    // made of custom door pieces; ignored if hull obstructs it
    bool is_docking = false;
    bool open = false; // water can pass; a frame opening is open unless it is aligned with its frame end
    bool dock_wanted = false;
    bool docked = false;
};
