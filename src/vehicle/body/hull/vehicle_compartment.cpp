#include "vehicle/body/hull/vehicle_compartment.h"

#include "foundation/math/values.h"

void c_vehicle_compartment::update_fill()
{
    // The capacity can be 0, for example between a door and a wall directly behind it.
    fill = capacity > 0 ? clamped(contents.get_liquid_volume() / capacity, 0.0f, 1.0f) : 0;
}

bool c_vehicle_compartment::has_face_at(const mm_vec3i& voxel) const
{
    const auto first = std::lower_bound(faces.begin(), faces.end(), c_voxel_face(voxel, 0));
    return first != faces.end() && first->voxel() == voxel;
}
