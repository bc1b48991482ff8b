// A body's part of the vehicle file (the design) and of the state file.
#include "foundation/containers/visit_ahead.h"
#include "foundation/io/archive.h"
#include "physics/physics_scene_object.h"
#include "physics/physics_state.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/body/component_printer.h"
#include "vehicle/body/effects/vehicle_body_breach_serialize.h"
#include "vehicle/body/scene_vehicle_body.h"
#include "vehicle/body/voxels/voxel_limit.h"
#include "vehicle/framework/component_factory.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/definition/definition_library.h"
#include <charconv>

namespace
{
const c_vehicle_component_definition* find_variant(const c_vehicle_serialize_context& context, const mm_string& name,
                                                   uint32_t mirror_bits)
{
    const c_vehicle_component_definition* definition =
        context.library && mirror_bits < 8 ? context.library->find_definition(name) : nullptr;
    return definition ? &definition->get_variant(static_cast<uint8_t>(mirror_bits)) : nullptr;
}

struct component_xml_names
{
    const char *item, *definition, *default_definition, *mirror_bits, *state;
};
constexpr component_xml_names component_names = {"c", "d", "01_block", "t", "o"};
constexpr component_xml_names version_0_component_names = {"component_class", "definition", "", "trans_index",
                                                           "component"};

bool is_orthonormal(const mm_mat4& transform)
{
    constexpr float tolerance = 0.01f;
    for (uint32_t i = 0; i < 3; ++i)
        for (uint32_t j = 0; j <= i; ++j)
            if (!(std::abs(vec3_dot(transform.columns[i].xyz, transform.columns[j].xyz) - (i == j)) <= tolerance))
                return false;
    return true;
}

mm_string indexed(const char* name, uint32_t index)
{
    return name + mm_string::from_int(static_cast<int32_t>(index), "%u");
}
} // namespace

bool c_scene_vehicle_body::serialize(mm_archive& archive, const c_vehicle_serialize_context& context,
                                     uint32_t data_version)
{
    if (context.has_flag(context.design))
    {
        archive.serialize("unique_id", unique_id);
        archive.serialize("initial_local_transform", initial_local_transform);
        archive.serialize("local_transform", local_transform);
        for (mm_mat4* transform : {&initial_local_transform, &local_transform})
            if (!archive.is_writing() && !is_orthonormal(*transform))
                *transform = {};
    }
    if (context.has_flag(context.physics) && physics_object)
        serialize_rigid_body_state(archive, "body_physics", *context.physics_scene, *physics_object);
    if (!archive.is_binary() && archive.is_writing())
        write_components_xml(archive, context);
    else if (!archive.is_binary())
        read_components_xml(archive, context, data_version);
    else if (!serialize_components_binary(archive, context, data_version))
        return false;
    if (context.has_flag(context.running))
        fire.serialize(archive);
    return true;
}

void c_scene_vehicle_body::write_component_xml(mm_archive& archive, const c_vehicle_serialize_context& context,
                                               uint32_t index) const
{
    if (!archive.begin_object(component_names.item))
        return;
    mm_string definition_name = components[index]->definition->name;
    uint32_t mirror_bits = components[index]->definition->mirror_bits;
    archive.serialize(component_names.definition, definition_name, component_names.default_definition);
    archive.serialize(component_names.mirror_bits, mirror_bits);
    archive.serialize(component_names.state, *components[index], context);
    archive.end_object(false);
}

void c_scene_vehicle_body::write_components_xml(mm_archive& archive, const c_vehicle_serialize_context& context) const
{
    if (!archive.begin_object("components"))
        return;
    bool is_in_run = false;
    for (uint32_t i = 0; i < components.size(); ++i)
    {
        const bool is_marked = context.marks_plain_runs && !components[i]->as_dynamic();
        if (is_marked && context.printer)
            context.printer->end_run();
        if (!is_marked)
            write_component_xml(context.printer ? context.printer->begin_component(archive) : archive, context, i);
        else if (!is_in_run)
            archive.child_node(archive.node(), plain_run_element);
        is_in_run = is_marked;
    }
    if (context.printer)
        context.printer->end_run();
    archive.end_object(false);
}

void c_scene_vehicle_body::read_components_xml(mm_archive& archive, const c_vehicle_serialize_context& context,
                                               uint32_t data_version)
{
    const component_xml_names& name = data_version == 0 ? version_0_component_names : component_names;
    uint32_t* const dynamic_left = context.dynamic_components_left;
    archive.serialize_items("components", name.item, 0,
                            [&](uint32_t)
                            {
                                // Otherwise the vehicle will be refused.
                                if (voxel_map.count() > max_vehicle_voxels || (dynamic_left && *dynamic_left == 0))
                                    return;
                                mm_string definition_name;
                                uint32_t mirror_bits = 0;
                                archive.serialize(name.definition, definition_name, name.default_definition);
                                archive.serialize(name.mirror_bits, mirror_bits);
                                const c_vehicle_component_definition* definition =
                                    find_variant(context, definition_name, mirror_bits);
                                std::unique_ptr<c_scene_vehicle_component_base> component =
                                    definition ? make_component(*definition, data_version) : nullptr;
                                if (!component && !definition_name.empty())
                                {
                                    is_incomplete = true;
                                    changed_components.add(definition_name, 1);
                                }
                                if (!component)
                                    return;
                                if (dynamic_left && component->as_dynamic())
                                    --*dynamic_left;
                                archive.serialize(name.state, *component, context);
                                has_misfits |= !place_loaded_component(std::move(component));
                            });
}

bool c_scene_vehicle_body::serialize_components_binary(mm_archive& archive, const c_vehicle_serialize_context& context,
                                                       uint32_t data_version)
{
    mm_byte_stream& stream = *archive.get_stream();
    uint32_t count = components.size();
    stream.serialize_value_or_zero(count);
    for (uint32_t i = 0; i < count; ++i)
    {
        mm_string definition_name;
        uint8_t mirror_bits = 0;
        if (archive.is_writing())
        {
            definition_name = components[i]->definition->name;
            mirror_bits = components[i]->definition->mirror_bits;
        }
        stream.serialize(definition_name, mirror_bits);
        if (archive.is_writing())
        {
            components[i]->serialize(archive, context);
            continue;
        }
        const c_vehicle_component_definition* definition = find_variant(context, definition_name, mirror_bits);
        std::unique_ptr<c_scene_vehicle_component_base> component =
            definition ? make_component(*definition, data_version) : nullptr;
        if (!component || voxel_map.count() > max_vehicle_voxels)
            return false;
        component->serialize(archive, context);
        has_misfits |= !place_loaded_component(std::move(component));
    }
    return true;
}

std::unique_ptr<c_scene_vehicle_component_base>
c_scene_vehicle_body::make_component(const c_vehicle_component_definition& definition, uint32_t data_version) const
{
    std::unique_ptr<c_scene_vehicle_component_base> component = create_vehicle_component_by_type(definition.type);
    if (component)
    {
        component->data_version = data_version;
        component->body_id = unique_id;
        component->set_definition(&definition);
    }
    return component;
}

bool c_scene_vehicle_body::place_loaded_component(std::unique_ptr<c_scene_vehicle_component_base> component)
{
    for (uint32_t i = 0; i < 9; ++i)
        if (component->rotation[i] < -1 || component->rotation[i] > 1)
            return false;
    constexpr int32_t farthest = 1 << 20; // well outside the grid, but safe to calculate with
    for (uint32_t axis = 0; axis < 3; ++axis)
        if (component->voxel_position[axis] < -farthest || component->voxel_position[axis] > farthest)
            return false;
    component->bind_definition_nodes();
    component->resize_surface_colors();
    for (const c_vehicle_component_voxel& voxel : component->get_voxels())
        if (find_component_at_voxel(component->to_body_voxel(voxel.position)))
        {
            rejected_components.add(component->get_name(), 1);
            return false;
        }
    return add_component(component);
}

void c_scene_vehicle_body::serialize_state(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    may_have_emp |= !archive.is_writing();
    if (context.has_flag(context.running))
    {
        for (uint32_t i = 0; i < simulation.compartments.size(); ++i)
        {
            c_vehicle_compartment& room = *simulation.compartments[i];
            archive.serialize(indexed("compartment_", i).c_str(), room.fill);
            archive.serialize(indexed("volume_", i).c_str(), room.contents, context);
            if (!archive.is_binary()) // Clients count for themselves.
                archive.serialize(indexed("floodwater_", i).c_str(), room.floodwater);
            room.update_fill();
        }
    }
    if (context.has_flag(context.physics))
    {
        archive.serialize("local_transform", local_transform);
        if (physics_object)
            serialize_rigid_body_state(archive, "physics", *context.physics_scene, *physics_object);
    }
    if (!archive.is_binary() && !archive.is_writing())
        read_component_states_xml(archive, context);
    else if (archive.is_binary())
        visit_ahead(components, 0,
                    [&](const std::unique_ptr<c_scene_vehicle_component_base>& component)
                    { component->serialize(archive, context); });
    else
        for (uint32_t i = 0; i < components.size(); ++i)
        {
            c_scene_vehicle_component_base& component = *components[i];
            if (component.damage > 0 || component.as_dynamic()) // an intact plain component has no state
                write_component_state_xml(context.printer ? context.printer->begin_component(archive) : archive,
                                          context, i);
        }
    if (context.printer)
        context.printer->end_run();
    // Parts whose own motion isn't saved have to follow the body that was just read, or they would brake it.
    if (context.has_flag(context.physics) && !archive.is_writing())
        for (c_scene_vehicle_component_dynamic_base* component : dynamic_components)
            component->move_physics_parts(*context.physics_scene, {});
    // The binary running state has a fixed length, because it is sent as a difference, so clients get the breaches with
    // the physics state that follows it.
    if (context.has_flag(archive.is_binary() ? context.physics : context.running))
        serialize_breaches(archive, *this);
}

// The type shows whether the definition still is of the type that the settings and the state belong to.
static constexpr const char* type_attribute = "definition_type";

void c_scene_vehicle_body::write_component_state_xml(mm_archive& archive, const c_vehicle_serialize_context& context,
                                                     uint32_t index)
{
    if (!archive.begin_object(indexed("c_", index).c_str()))
        return;
    auto type = static_cast<uint32_t>(components[index]->definition->type);
    components[index]->serialize(archive, context);
    if (components[index]->as_dynamic())
        archive.serialize(type_attribute, type);
    archive.end_object();
}

// Walks the elements that are there; looking each component up by name would take quadratic time.
void c_scene_vehicle_body::read_component_states_xml(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    for (mm_xml_node* element = mm_xml_document::first_child(archive.node()); element;
         element = mm_xml_document::next_sibling(element))
    {
        const std::string_view name = mm_xml_document::get_name(element);
        uint32_t index = UINT32_MAX;
        if (name.starts_with("c_"))
            std::from_chars(name.data() + 2, name.data() + name.size(), index);
        if (index >= components.size())
            continue;
        const auto type = static_cast<uint32_t>(components[index]->definition->type);
        uint32_t saved_type = type;
        archive.serialize_u32(element, type_attribute, saved_type, type);
        if (saved_type == type)
            archive.serialize_in(element, *components[index], context);
        else
            changed_components.add(components[index]->definition->name, 1);
    }
}
