// Holes in a vehicle's hull that doors, hatches and turret rings close, and the frames that they dock to.
#pragma once

#include "foundation/math/vector.h"

class c_scene_vehicle_body;
struct c_vehicle_door_link;
struct mm_physics_constraint;

/// A rectangle of voxels, seen along its normal. The extents are those of the last cell: a hole of 2 x 2 has 1 and 1.
struct c_vehicle_opening_area
{
    mm_vec3i normal = {0, 0, 1};
    mm_vec3i axis_a = {1, 0, 0};
    mm_vec3i axis_b = {0, 1, 0};
    int32_t extent_a = 0;
    int32_t extent_b = 0;
    mm_vec3i voxel; // the corner from which the axes span it

    bool has_cell(const mm_vec3i& cell) const
    {
        const mm_vec3i offset = cell - voxel;
        const auto along = [&](const mm_vec3i& axis)
        { return offset.x * axis.x + offset.y * axis.y + offset.z * axis.z; };
        return along(normal) == 0 && along(axis_a) >= 0 && along(axis_a) <= extent_a && along(axis_b) >= 0 &&
               along(axis_b) <= extent_b;
    }

    /// visit(voxel) for each cell.
    template <class function> void for_each_cell(function visit) const
    {
        for (int32_t i = 0; i <= extent_a; ++i)
            for (int32_t j = 0; j <= extent_b; ++j)
                visit(voxel + axis_a * mm_vec3i{i, i, i} + axis_b * mm_vec3i{j, j, j});
    }
};

/// A frame of dock pieces, which the openings of other bodies can pair with.
struct c_vehicle_opening_end : c_vehicle_opening_area
{
    c_scene_vehicle_body* body = nullptr;
    bool is_covered = false; // nothing but hull lies in it; written by the hull's build
};

struct c_vehicle_door_opening : c_vehicle_opening_area
{
    c_vehicle_opening_end* frame_end = nullptr;       // the frame of another body that it faces; for frame openings
    c_vehicle_door_opening* linked_opening = nullptr; // of another body, which a docking door or a turret joins it to
    mm_physics_constraint* constraint = nullptr;      // while docked
    c_vehicle_door_link* link = nullptr;              // what the hull's build found on its two sides
    int32_t id = 0;                                   // of the vehicle
    bool is_frame_opening = false;                    // made of custom door pieces, and void while hull lies in it
    bool is_docking = false;
    bool open = false; // water passes. Of a frame opening: it doesn't line up with its frame end
    bool dock_wanted = false;
    bool docked = false;
};
