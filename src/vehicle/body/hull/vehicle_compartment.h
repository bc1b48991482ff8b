// A watertight room of a vehicle body, with what it holds.
#pragma once

#include <vector>

#include "foundation/math/blend_value.h"
#include "vehicle/body/slots/fluid_contents.h"
#include "vehicle/body/voxels/voxel_volume.h"

struct c_vehicle_compartment
{
    /// The share of the capacity that is taken, 0 to 1. Call it after every change of the contents.
    void update_fill();
    bool is_dry() const { return fill < 0.001f; }
    /// In the world, from the last tick.
    float get_water_level() const { return world_min_height + (world_max_height - world_min_height) * fill; }
    /// Whether one of its walls has a face in the voxel.
    bool has_face_at(const mm_vec3i& voxel) const;

    mm_vec3i voxel_min, voxel_max; // of the voxels that hold its walls' faces
    float capacity = 0;            // in the contents' units of 10 litres
    mm_vec3 centroid;              // metres, in the body
    float world_min_height = 0;
    float world_max_height = 0;
    c_vehicle_fluid_contents contents;
    float fill = 0;
    bool solid = false;                                   // filled with something that things bump into
    c_math_blend_value<float> temperature_target{16, 20}; // outside, as open doors let it in
    std::vector<c_voxel_face> faces;                      // of its walls, ascending
    std::vector<c_voxel_run> interior;                    // ascending
};

/// The two sides of a door opening.
struct c_vehicle_door_link
{
    c_vehicle_compartment* compartment_a = nullptr; // null for the outside
    c_vehicle_compartment* compartment_b = nullptr;
    const struct c_vehicle_door_opening* opening = nullptr;
    mm_vec3 corner[4]; // metres, in the body
};
