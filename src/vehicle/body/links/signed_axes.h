// A component's axes in the body's voxel grid, with its definition's mirroring applied.
#pragma once

#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/framework/component_base.h"
#include "vehicle/framework/definition/component_definition.h"

// Converts a vector of the unmirrored definition to body space.
inline mm_vec3i to_signed_body_vector(const c_scene_vehicle_component_base& component, const mm_vec3i& vector)
{
    return component.rotation * (vector * component.definition->get_mirror_signs());
}

inline mm_vec3i get_signed_axis(const c_scene_vehicle_component_base& component, uint32_t axis)
{
    mm_vec3i unit;
    unit[axis] = 1;
    return to_signed_body_vector(component, unit);
}

constexpr mm_vec3i vec3i_negated(const mm_vec3i& v)
{
    return {-v.x, -v.y, -v.z};
}
constexpr mm_vec3i vec3i_scaled(const mm_vec3i& v, int32_t factor)
{
    return {v.x * factor, v.y * factor, v.z * factor};
}
constexpr int32_t vec3i_dot(const mm_vec3i& a, const mm_vec3i& b)
{
    return a.x * b.x + a.y * b.y + a.z * b.z;
}
