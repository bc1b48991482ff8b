// A watertight compartment of a vehicle body and its contents.
#pragma once

#include <vector>

#include "foundation/math/blend_value.h"
#include "vehicle/body/slots/fluid_contents.h"
#include "vehicle/body/voxels/voxel_volume.h"

struct c_vehicle_compartment
{
    // Recomputes `fill`, the fraction of the capacity that liquids use. Gases have no weight and no surface. What has
    // left the compartment no longer counts as floodwater. Call it after every change of the contents.
    void update_fill();
    bool is_dry() const { return fill < 0.001f; }
    // Returns the world height of the water surface, as of the last tick.
    float get_water_level() const { return world_min_height + (world_max_height - world_min_height) * fill; }
    // Returns whether one of the compartment's walls has a face in the voxel.
    bool has_face_at(const mm_vec3i& voxel) const;

    mm_vec3i voxel_min, voxel_max; // bounds of the voxels that hold the wall faces
    float capacity = 0;            // in units of 10 liters
    mm_vec3 centroid;              // body space, meters
    float world_min_height = 0;
    float world_max_height = 0;
    c_vehicle_fluid_contents contents;
    float fill = 0;
    float floodwater = 0; // the sea water that came in through doors and holes, not through pipes
    bool solid = false;   // the interior is part of the collision shape
    // Whether diesel and jet fuel can mix in it without becoming crude oil. True for fuel stations, on the server.
    bool keeps_fuels_apart = false;
    // Whether its ports let nothing out into the pipes. True for fuel stations that don't sell now, on the server.
    bool is_outlet_closed = false;
    c_math_blend_value<float> temperature_target{16, 20}; // temperature of the water entering through doors
    std::vector<c_voxel_face> faces;                      // wall faces, sorted
    std::vector<c_voxel_run> interior;                    // sorted
};

// Tells an opening that floods the hull from one that waves only wash in and out of.
class c_vehicle_leak_record
{
public:
    // Call once per tick.
    void update(bool comes_in, bool runs_out);
    // Returns whether the sea has come in during the last seconds and stays.
    bool is_leaking() const { return leak_ticks > 0 && inflow_ticks > 2 * outflow_ticks; }

private:
    uint32_t leak_ticks = 0;                   // until an inflow is forgotten
    float inflow_ticks = 0, outflow_ticks = 0; // how long water has flowed each way; fades
};

// The compartments on the two sides of a door opening.
struct c_vehicle_door_link
{
    // Call once per tick with the flow from the outside, in units of 10 liters. It is negative if water runs out.
    void record_inflow(float flow);
    bool is_leaking() const { return leak.is_leaking(); }

    c_vehicle_compartment* compartment_a = nullptr; // null for the outside
    c_vehicle_compartment* compartment_b = nullptr;
    const struct c_vehicle_door_opening* opening = nullptr;
    mm_vec3 corner[4]; // body space, meters
    c_vehicle_leak_record leak;
};
