#include "vehicle/components/propulsion/doors/door_dock.h"

#include "vehicle/body/hull/vehicle_door_opening.h"
#include "vehicle/components/propulsion/component_support.h"

using namespace propulsion;

void c_scene_vehicle_component_door_dock::bind_definition_nodes()
{
    c_scene_vehicle_component_door::bind_definition_nodes();
    bind_slot(*this, attract_input, 1);
    bind_slot(*this, data_bool_input, 2);
    bind_slot(*this, connected_output, 0);
    bind_slot(*this, data_bool_output, 1);
    bind_slot(*this, data_number_input);
    bind_slot(*this, data_number_output);
    bind_slot(*this, composite_input);
    bind_slot(*this, composite_output);
}

void c_scene_vehicle_component_door_dock::register_slots()
{
    c_scene_vehicle_component_door::register_slots();
    for (c_vehicle_logic_slot* slot : std::initializer_list<c_vehicle_logic_slot*>{
             &attract_input, &connected_output, &data_bool_input, &data_bool_output, &data_number_input,
             &data_number_output, &composite_input, &composite_output})
        register_logic_slot(*slot);
}

void c_scene_vehicle_component_door_dock::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_scene_vehicle_component_extended_base::serialize(archive, context);
    if (context.has_flag(context.running))
    {
        archive.serialize("input_bool", open_input);
        archive.serialize("input_attract", attract_input);
        archive.serialize("output_connect", connected_output);
        archive.serialize("input_data_bool", data_bool_input);
        archive.serialize("output_data_bool", data_bool_output);
        archive.serialize("input_data_float", data_number_input);
        archive.serialize("output_data_float", data_number_output);
        archive.serialize("input_electric", electric_slot);
        archive.serialize("is_on", is_on);
        archive.serialize("is_attract", is_attract);
    }
    serialize_leaf(archive, context);
}

void c_scene_vehicle_component_door_dock::register_update_lists(c_component_update_lists& lists)
{
    lists.update.push_back(this);
    lists.post_update.push_back(this);
}

void c_scene_vehicle_component_door_dock::update(const c_component_tick& context)
{
    is_attract = attract_input.value && damage == 0;
    update_powered(context, open_input.value);
    connected_output.value = partner != nullptr;
    if (!partner)
        return;
    partner->data_bool_output.value = data_bool_input.value;
    partner->data_number_output.value = data_number_input.value;
    partner->composite_output.value = composite_input.value;
}

void c_scene_vehicle_component_door_dock::post_update(const c_component_tick& context)
{
    pull.apply(context.physics, *this, definition->settings->magnet_force, corners);
    pull.clear();
}

// ---- Docking ----

void c_scene_vehicle_component_door_dock::join_partner(mm_physics_scene& physics,
                                                       c_scene_vehicle_component_dynamic_base& other)
{
    if (c_scene_vehicle_component_door_dock* const dock = other.as_door_dock())
        connect(physics, *dock);
}

void c_scene_vehicle_component_door_dock::part_from_partner(mm_physics_scene& physics)
{
    disconnect(physics);
}

void c_scene_vehicle_component_door_dock::set_partner(c_scene_vehicle_component_door_dock* other)
{
    partner = other;
    electric_slot.linked_slot = other ? &other->electric_slot : nullptr;
    if (opening)
        opening->linked_opening = other ? other->opening : nullptr;
    if (other)
        return;
    dock_joint = nullptr;
    connected_output.reset_value();
    data_bool_output.reset_value();
    data_number_output.reset_value();
    composite_output.reset_value();
}

// Both of the definition's connector vectors lie in the plane of the door.
static c_coupling_axes get_dock_axes(const component& dock)
{
    return {vec3_cross(dock.definition->connector_axis, dock.definition->connector_up),
            dock.definition->connector_axis};
}

static bool is_square_dock(const component& dock)
{
    return dock.definition->settings->door_side_dist == dock.definition->settings->door_up_dist;
}

void c_scene_vehicle_component_door_dock::connect(mm_physics_scene& physics, c_scene_vehicle_component_door_dock& other)
{
    if (partner || other.partner || other.body == body)
        return;
    // A client's bodies lag behind, so it accepts the server's decision without looking at them.
    if (g_is_server)
    {
        const c_coupling_axes axes = get_dock_axes(*this);
        c_coupling_axes other_axes = get_dock_axes(other);
        const auto get_cosine = [&](const mm_vec3& own, const mm_vec3& others)
        { return vec3_dot(get_world_direction(own), other.get_world_direction(others)); };
        if (std::abs(get_cosine(axes.up, other_axes.up)) <= 0.7f && !(is_square_dock(*this) && is_square_dock(other)))
            return;
        if (get_cosine(axes.normal, other_axes.normal) < 0)
            other_axes.normal = -other_axes.normal;
        dock_joint = other.dock_joint =
            physics.create_constraint_fixed(body->physics_object, other.body->physics_object,
                                            make_frame(rigid_rotation(*this), get_magnet_body_point(*this)),
                                            get_snapped_frame(*this, axes, other, other_axes), true);
    }
    set_partner(&other);
    other.set_partner(this);
    sound.play(1, 1, get_world_position(), false);
}

void c_scene_vehicle_component_door_dock::disconnect(mm_physics_scene& physics)
{
    if (!partner)
        return;
    if (dock_joint)
        physics.destroy_constraint_fixed(dock_joint);
    partner->set_partner(nullptr);
    set_partner(nullptr);
    sound.play(1, 1, get_world_position(), false);
}

// ---- Presentation ----

void c_scene_vehicle_component_door_dock::render(c_mesh_render_list& list, const mm_mat4d& world_transform,
                                                 const mm_mat4d& previous_transform,
                                                 const c_component_render_options& options)
{
    c_scene_vehicle_component_door::render(list, world_transform, previous_transform, options);
    render_magnet_glow(*this, 1, make_drawing(*this, list, world_transform, previous_transform), is_attract && !partner,
                       electric_slot.get_power_factor());
}

void c_scene_vehicle_component_door_dock::draw_debug_overlay(mm_immediate_drawing& drawing, const mm_camera& camera,
                                                             const mm_mat4d& world_transform) const
{
    draw_docking_axes(drawing, camera, world_transform);
}
