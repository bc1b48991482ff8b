#include "vehicle/body/hull/vehicle_compartment.h"

#include "foundation/math/values.h"

void c_vehicle_compartment::update_fill()
{
    // The capacity can be 0, for example between a door and a wall directly behind it.
    fill = capacity > 0 ? clamped(contents.get_liquid_volume() / capacity, 0.0f, 1.0f) : 0;
    floodwater = clamped(floodwater, 0.0f, contents.vol[fluid_sea_water]);
}

void c_vehicle_leak_record::update(bool comes_in, bool runs_out)
{
    constexpr uint32_t leak_memory = 300; // ticks; waves cover and uncover an opening at the waterline
    constexpr float mean_ticks = 600;     // more than the period of the waves
    leak_ticks = comes_in ? leak_memory : leak_ticks - (leak_ticks > 0);
    inflow_ticks += static_cast<float>(comes_in) - inflow_ticks / mean_ticks;
    outflow_ticks += static_cast<float>(runs_out) - outflow_ticks / mean_ticks;
}

void c_vehicle_door_link::record_inflow(float flow)
{
    constexpr float min_flow = 0.01f; // 6 liters per second
    leak.update(flow > min_flow, flow < -min_flow);
}

bool c_vehicle_compartment::has_face_at(const mm_vec3i& voxel) const
{
    const auto first = std::lower_bound(faces.begin(), faces.end(), c_voxel_face(voxel, 0));
    return first != faces.end() && first->voxel() == voxel;
}
