// Builds one vehicle with every definition in rom/.
#pragma once

#include "support/vehicle_rig.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/definition/definition_library.h"

// Lays the components out in rows, with a gap around each. The second half of each joint gets a body of its own. Calls
// `on_add`, if any, with the position of each component of the first body.
inline vehicle_design design_with_every_definition(
    const c_vehicle_component_definition_library& library,
    const std::function<void(const c_vehicle_component_definition&, const mm_vec3i&)>& on_add = {})
{
    constexpr int32_t edge = 120, gap = 6;
    vehicle_design design;
    mm_vec3i corner = {-edge, 0, -edge};
    int32_t row_depth = 0;
    std::vector<std::pair<std::string, mm_vec3i>> second_halves;
    for (const c_vehicle_component_definition* definition : library.definitions)
    {
        if (definition->flags & component_flag_is_second_half)
            continue;
        const mm_vec3i extent = definition->voxel_max - definition->voxel_min;
        if (corner.x + extent.x > edge)
            corner = {-edge, 0, corner.z + std::exchange(row_depth, 0) + gap};
        const mm_vec3i voxel = corner - definition->voxel_min;
        design.add(std::string(definition->name), voxel);
        if (on_add)
            on_add(*definition, voxel);
        if (definition->flags & component_flag_has_second_half)
            second_halves.emplace_back(definition->settings->child_name, voxel + definition->voxel_location_child);
        corner.x += extent.x + gap;
        row_depth = std::max(row_depth, extent.z);
    }
    for (const auto& [name, voxel] : second_halves)
        design.next_body().add(name, voxel);
    return design.make_static();
}
