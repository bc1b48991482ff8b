// The editor's operations on a vehicle. They keep joints whole and leave no empty body or dangling link behind.
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/components/machinery/plants/machinery_groups.h"
#include "vehicle/components/machinery/plants/modular_engine.h"
#include "vehicle/components/propulsion/couplings/connector.h"
#include "vehicle/framework/component_factory.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/definition/definition_library.h"

namespace
{
// Returns null if the component isn't the first half of a joint, or if the second half has no usable definition.
std::unique_ptr<c_scene_vehicle_component_base> create_second_half(c_vehicle_component_definition_library& library,
                                                                   c_scene_vehicle_component_base& component,
                                                                   const c_scene_vehicle_component_base* color_source)
{
    const c_vehicle_component_definition& definition = *component.definition;
    if (!(definition.flags & component_flag_has_second_half) || !component.as_dynamic() ||
        !component.as_dynamic()->is_joint_half())
        return nullptr;
    const c_vehicle_component_definition* const child = library.find_definition(definition.settings->child_name);
    if (!child)
        return nullptr;
    std::unique_ptr<c_scene_vehicle_component_base> second = create_vehicle_component(
        child->get_variant(definition.mirror_bits), {component.to_body_voxel(definition.voxel_location_child)}, 0);
    if (!second || !second->as_dynamic() || !second->as_dynamic()->is_joint_half())
        return nullptr;
    second->rotation = component.rotation;
    if (color_source)
    {
        second->color_base = color_source->color_base;
        second->color_base_2 = color_source->color_base_2;
        second->color_base_3 = color_source->color_base_3;
        second->surface_colors = color_source->surface_colors;
        second->resize_surface_colors();
    }
    return second;
}

bool has_joint_to(const c_scene_vehicle_body& body, const c_scene_vehicle_body& other)
{
    return std::any_of(body.dynamic_components.begin(), body.dynamic_components.end(),
                       [&](const auto* component)
                       { return component->other_half && component->other_half->body == &other; });
}
} // namespace

c_scene_vehicle_body& c_scene_vehicle::add_body(uint32_t body_id)
{
    c_scene_vehicle_body& body = *bodies.push_back(std::make_unique<c_scene_vehicle_body>(body_id));
    body.vehicle = this;
    body.physics_user.index = bodies.size() - 1;
    return body;
}

bool c_scene_vehicle::add_component(c_vehicle_component_definition_library& library,
                                    std::unique_ptr<c_scene_vehicle_component_base>& component,
                                    const c_scene_vehicle_component_base* color_source,
                                    c_scene_vehicle_component_base** out_attached_part)
{
    c_scene_vehicle_component_base& first = *component;
    std::unique_ptr<c_scene_vehicle_component_base> second = create_second_half(library, first, color_source);
    if (out_attached_part)
        *out_attached_part = nullptr;
    if (!first.body || (second && !c_scene_vehicle_body(0).has_room_for(*second)) ||
        !first.body->add_component(component))
        return false;
    if (!second)
        return true;

    first.as_dynamic()->pair_with_secondary(*second->as_dynamic());
    if (out_attached_part)
        *out_attached_part = second.get();
    return add_body(++next_body_id).add_component(second);
}

bool c_scene_vehicle::remove_component(c_resource_manager_deferred* resources,
                                       c_scene_vehicle_component_base* component, c_vehicle_component_removal& removal)
{
    if (!component || !component->body || component->body->vehicle != this)
        return false;
    c_scene_vehicle_component_base* const other =
        component->as_dynamic() ? component->as_dynamic()->other_half : nullptr;

    for (c_vehicle_logic_node_link& link : std::exchange(logic_node_links, {}))
    {
        c_scene_vehicle_component_base* const ends[] = {find_component_at_voxel(link.voxel_pos_0),
                                                        find_component_at_voxel(link.voxel_pos_1)};
        if (std::ranges::none_of(ends, [&](const auto* end) { return end && (end == component || end == other); }))
        {
            logic_node_links.push_back(link);
            continue;
        }
        for (uint32_t i = 0; i < 2; ++i)
            if (ends[i])
                ends[i]->notify_link_changed(i ? link.voxel_pos_1 : link.voxel_pos_0, link.type, false);
        removal.links.push_back({.voxel_pos_0 = link.voxel_pos_0, .voxel_pos_1 = link.voxel_pos_1, .type = link.type});
    }

    c_scene_vehicle_body* const own_body = component->body;
    c_scene_vehicle_body* const other_body = other ? other->body : nullptr;
    for (c_scene_vehicle_component_base* removed : {other, component})
    {
        if (!removed)
            continue;
        if (resources && removed->as_dynamic())
            removed->as_dynamic()->release_resources(*resources);
        removed->body->remove_component(removed);
    }
    removal.body_removed = own_body->components.empty();
    removal.counterpart_body = other_body && !other_body->components.empty() ? other_body : nullptr;
    for (uint32_t i = bodies.size(); i-- > 0;)
        if ((bodies[i].get() == own_body || bodies[i].get() == other_body) && bodies[i]->components.empty())
            bodies.remove_at(i);
    index_bodies();
    return true;
}

bool c_scene_vehicle::merge_bodies(c_scene_vehicle_body& target, c_scene_vehicle_body& source)
{
    for (const std::unique_ptr<c_scene_vehicle_component_base>& component : source.components)
        if (!target.has_room_for(*component))
            return false;
    for (std::unique_ptr<c_scene_vehicle_component_base>& component : std::exchange(source.components, {}))
        target.add_component(component);
    remove_empty_bodies();
    return true;
}

void c_scene_vehicle::rebuild_slot_networks()
{
    for_each_dynamic_component(
        [](auto& component)
        {
            component.detach_slot_networks();
            for (uint32_t i = 0; i < component.get_coupling_slot_count(); ++i)
                component.get_coupling_slot(i)->partner = nullptr;
            if (c_scene_vehicle_component_modular_engine* const part = component.as_modular_engine())
            {
                part->engine_island = nullptr;
                part->manifold_island = nullptr;
            }
        });
    fluid_islands.clear();
    torque_islands.clear();
    engine_islands.clear();
    manifold_islands.clear();
    for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
    {
        build_slot_networks(*body, fluid_islands, torque_islands);
        body->link_couplings();
        body->build_engine_islands();
        body->link_jet_engine_modules();
    }
}

void c_scene_vehicle::rebuild_geometry(c_resource_manager_deferred& resources, bool editor_variant)
{
    for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
    {
        body->build_chunk_meshes(editor_variant);
        body->upload_chunk_meshes(resources);
    }
}

bool c_scene_vehicle::faces_partner(const c_scene_vehicle_component_base& component, const c_scene_vehicle_body& body)
{
    const mm_vec3i side = get_connecting_side(component);
    const c_scene_vehicle_component_base* const neighbor =
        body.find_component_at_voxel(component.voxel_position + side);
    return neighbor && can_connect(*component.definition, *neighbor->definition) &&
           neighbor->voxel_position == component.voxel_position + side &&
           get_connecting_side(*neighbor) + side == mm_vec3i{};
}

bool c_scene_vehicle::are_bodies_touching(const c_scene_vehicle_body& a, const c_scene_vehicle_body& b)
{
    if (has_joint_to(a, b))
        return false;
    const mm_vec3i offset = position_to_voxel(
        vec3d_init_from_vec3(mat4_get_translation(a.local_transform) - mat4_get_translation(b.local_transform)));
    for (const std::unique_ptr<c_scene_vehicle_component_base>& component : a.components)
        for (const c_vehicle_component_surface& surface : component->get_surfaces())
        {
            const mm_vec3i direction = component->rotation * voxel_direction_to_vector(surface.orientation);
            const mm_vec3i beyond = component->to_body_voxel(surface.position) + direction + offset;
            const c_scene_vehicle_component_base* const neighbor = b.find_component_at_voxel(beyond);
            if (!neighbor)
                continue;
            for (const c_vehicle_component_surface& other : neighbor->get_surfaces())
                if (neighbor->to_body_voxel(other.position) == beyond &&
                    neighbor->rotation * voxel_direction_to_vector(other.orientation) + direction == mm_vec3i{} &&
                    can_surfaces_join(&surface, &other))
                    return true;
        }
    return false;
}
