// Undo records from which the vehicle editor recreates deleted components and bodies.
#pragma once

#include <memory>
#include <vector>

#include "foundation/math/matrix.h"
#include "foundation/string.h"
#include "vehicle/body/slots/vehicle_slots.h"

struct c_vehicle_component_definition;

struct c_scene_object_construction_info
{
    virtual ~c_scene_object_construction_info() = default;
};

// The colors of a secondary component, which is recreated together with its primary.
struct c_scene_object_construction_info_reconstruct_secondary_component final : c_scene_object_construction_info
{
    explicit c_scene_object_construction_info_reconstruct_secondary_component(
        const c_scene_vehicle_component_base& second_half);

    mm_color8 color_base, color_base_2, color_base_3;
    std::vector<mm_color8> surface_colors;
};

struct c_scene_object_construction_info_vehicle_component final : c_scene_object_construction_info
{
    explicit c_scene_object_construction_info_vehicle_component(c_scene_vehicle_component_base& component);

    // Recreates the component, undamaged and at rest. It is not yet added to a body.
    std::unique_ptr<c_scene_vehicle_component_base> make_component() const;

    const c_vehicle_component_definition* definition;
    mm_vec3i voxel_position;
    mm_buffer state;
    uint32_t body_id;
    // Set if the component has a secondary in another body. Copies of the record share it.
    std::shared_ptr<const c_scene_object_construction_info_reconstruct_secondary_component> secondary;
    uint32_t secondary_body_id = 0;
    mm_ring_queue<c_vehicle_logic_node_link> links; // logic links made in the editor
};

struct c_scene_object_construction_info_merge_bodies final : c_scene_object_construction_info
{
    uint32_t body_id = 0;
    uint32_t merged_body_id = 0;
    std::vector<mm_vec3i> merged_positions; // positions of the components that came from the merged body
};
