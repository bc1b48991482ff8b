#include "editor/vehicle/editor_voxels.h"

#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/framework/component_factory.h"

bool c_editor_cell::operator<(const c_editor_cell& other) const
{
    return std::tie(body_id, voxel.x, voxel.y, voxel.z) <
           std::tie(other.body_id, other.voxel.x, other.voxel.y, other.voxel.z);
}

c_voxel_box c_voxel_box::between(const mm_vec3i& a, const mm_vec3i& b)
{
    return {{std::min(a.x, b.x), std::min(a.y, b.y), std::min(a.z, b.z)},
            {std::max(a.x, b.x), std::max(a.y, b.y), std::max(a.z, b.z)}};
}

bool c_voxel_box::contains(const mm_vec3i& v) const
{
    return v.x >= min.x && v.x <= max.x && v.y >= min.y && v.y <= max.y && v.z >= min.z && v.z <= max.z;
}

namespace editing
{
mm_mat3i transposed(const mm_mat3i& rotation)
{
    mm_mat3i result;
    for (uint32_t row = 0; row < 3; ++row)
        for (uint32_t column = 0; column < 3; ++column)
            result.columns[column][row] = rotation.columns[row][column];
    return result;
}

const c_vehicle_component_definition& get_mirror_variant(const c_vehicle_component_definition& definition,
                                                         const mm_mat3i& rotation, uint32_t axis)
{
    uint8_t bits = definition.mirror_bits;
    for (uint32_t i = 0; i < 3; ++i)
        if (rotation.columns[i][axis] != 0)
            bits ^= 1 << i;
    return definition.get_variant(bits);
}

c_editor_cell get_cell(const c_editor_component& component)
{
    return {component.to_body_voxel(component.get_voxels().front().position), component.body_id};
}

c_voxel_box get_box(const c_editor_component& component)
{
    return c_voxel_box::between(component.to_body_voxel(component.get_voxel_min()),
                                component.to_body_voxel(component.get_voxel_max()));
}

c_editor_component* get_other_half(c_editor_component& component)
{
    return component.as_dynamic() ? component.as_dynamic()->other_half : nullptr;
}

c_editor_component& get_owner(c_editor_component& component)
{
    c_editor_component* const other = get_other_half(component);
    return other && !(component.definition->flags & component_flag_has_second_half) ? *other : component;
}

std::vector<c_editor_component*> list_components(const c_scene_vehicle& vehicle)
{
    std::vector<c_editor_component*> components;
    for (const auto& body : vehicle.bodies)
        for (const auto& component : body->components)
            components.push_back(component.get());
    return components;
}

mm_aabb get_bounds(c_scene_vehicle& vehicle)
{
    mm_aabb bounds;
    vehicle.update_body_bounds();
    vehicle.get_bounds(bounds);
    return bounds;
}

c_scene_vehicle_body& provide_body(c_scene_vehicle& vehicle, uint32_t body_id, const mm_mat4& transform)
{
    if (c_scene_vehicle_body* const body = vehicle.find_body_by_id(body_id))
        return *body;
    c_scene_vehicle_body& body = vehicle.add_body(body_id);
    body.local_transform = body.initial_local_transform = transform;
    vehicle.next_body_id = std::max(vehicle.next_body_id, body_id);
    return body;
}

void copy_design(c_editor_component& source, c_editor_component& target)
{
    target.copy_state_from(source, {.flags = 1 << c_vehicle_serialize_context::design});
    target.resize_surface_colors();
}

std::unique_ptr<c_editor_component> copy_component(c_editor_component& source,
                                                   const c_vehicle_component_definition& definition,
                                                   const mm_vec3i& voxel, const mm_mat3i& rotation)
{
    std::unique_ptr<c_editor_component> copy = create_vehicle_component(definition, {voxel}, source.body_id);
    copy_design(source, *copy);
    copy->rotation = rotation;
    return copy;
}

bool is_transfer_type(e_logic_node_type type)
{
    using enum e_logic_node_type;
    return type == power || type == fluid || type == electric || type == rope;
}

const c_logic_node_definition* find_node(const c_scene_vehicle& vehicle, const mm_vec3i& voxel, e_logic_node_type type)
{
    if (const c_editor_component* const component = vehicle.find_component_at_voxel(voxel))
        for (const c_logic_node_definition& node : component->get_logic_nodes())
            if (node.type == type && component->to_body_voxel(node.position) == voxel)
                return &node;
    return nullptr;
}

bool can_link(const c_logic_node_definition& a, const c_logic_node_definition& b)
{
    return a.type == b.type && (a.mode != b.mode || is_transfer_type(a.type));
}
} // namespace editing
