// References to the parts of a vehicle under edit, and the voxel arithmetic that the editor's tools share.
#pragma once

#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/framework/definition/component_definition.h"

#include <compare>

using c_editor_component = c_scene_vehicle_component_base;

// A voxel of a body. It is looked up at each use, so it is safe to keep across edits.
struct c_editor_cell
{
    bool operator==(const c_editor_cell&) const = default;
    bool operator<(const c_editor_cell& other) const;

    mm_vec3i voxel;
    uint32_t body_id = 0;
};

// An inclusive box of voxels.
struct c_voxel_box
{
    static c_voxel_box between(const mm_vec3i& a, const mm_vec3i& b);
    bool operator==(const c_voxel_box&) const = default;
    bool contains(const mm_vec3i& voxel) const;

    template <class function> void for_each(function visit, const mm_vec3i& step = {1, 1, 1}) const
    {
        for (int32_t x = min.x; x <= max.x; x += step.x)
            for (int32_t y = min.y; y <= max.y; y += step.y)
                for (int32_t z = min.z; z <= max.z; z += step.z)
                    visit(mm_vec3i{x, y, z});
    }

    mm_vec3i min, max;
};

namespace editing
{
constexpr mm_vec3i scaled(const mm_vec3i& v, int32_t factor)
{
    return {v.x * factor, v.y * factor, v.z * factor};
}
constexpr int32_t dot(const mm_vec3i& a, const mm_vec3i& b)
{
    return a.x * b.x + a.y * b.y + a.z * b.z;
}
constexpr mm_vec3d to_meters(const mm_vec3i& voxel)
{
    return vec3d_init_from_vec3(voxel_to_position(voxel));
}
mm_mat3i transposed(const mm_mat3i& rotation);
// Returns the variant that mirrors a component with this rotation along a vehicle axis.
const c_vehicle_component_definition& get_mirror_variant(const c_vehicle_component_definition& definition,
                                                         const mm_mat3i& rotation, uint32_t axis);

c_editor_cell get_cell(const c_editor_component& component); // one that the component occupies
c_voxel_box get_box(const c_editor_component& component);
c_editor_component* get_other_half(c_editor_component& component);
c_editor_component& get_owner(c_editor_component& component); // the first half of a joint, or the component itself
std::vector<c_editor_component*> list_components(const c_scene_vehicle& vehicle);
mm_aabb get_bounds(c_scene_vehicle& vehicle); // up to date, in the vehicle's frame
c_scene_vehicle_body& provide_body(c_scene_vehicle& vehicle, uint32_t body_id, const mm_mat4& transform);

// Returns a copy, in no body, that may have another mirror variant.
std::unique_ptr<c_editor_component> copy_component(c_editor_component& source,
                                                   const c_vehicle_component_definition& definition,
                                                   const mm_vec3i& voxel, const mm_mat3i& rotation);
void copy_design(c_editor_component& source, c_editor_component& target);

bool is_transfer_type(e_logic_node_type type); // its links have no direction
const c_logic_node_definition* find_node(const c_scene_vehicle& vehicle, const mm_vec3i& voxel, e_logic_node_type type);
bool can_link(const c_logic_node_definition& a, const c_logic_node_definition& b);
} // namespace editing
