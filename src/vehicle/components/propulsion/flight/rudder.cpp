#include "vehicle/components/propulsion/flight/rudder.h"

#include "vehicle/body/surrounding_water.h"
#include "vehicle/components/propulsion/component_support.h"

using namespace propulsion;

// Returns whether the surface stands upright and is the mirror image of one on the vehicle's other side. Both then
// deflect to the same side, so that twin rudders steer together. Mirrored elevators, and a rudder at the bow that is
// the image of one at the stern, act together by moving as mirror images.
static bool is_twin_fin(const component& surface, uint32_t axis)
{
    const mm_vec3i signs = surface.definition->get_mirror_signs();
    const int32_t chord = surface.rotation.columns[2].z * signs.z;
    return signs.x * signs.y * signs.z < 0 && surface.rotation.columns[axis].y != 0 && chord > 0;
}

void c_scene_vehicle_component_rudder::bind_definition_nodes()
{
    bind_slot(*this, input);
    bind_slot(*this, electric_slot);
    for (uint32_t axis = 3; axis-- > 0;)
        if (definition->settings->dynamic_rotation_axes[axis] != 0)
            mirrored = is_spin_mirrored(*this, axis) != is_twin_fin(*this, axis);
}

void c_scene_vehicle_component_rudder::register_slots()
{
    clear_slot_lists();
    register_logic_slot(input);
    register_electric_slot(electric_slot, false);
}

void c_scene_vehicle_component_rudder::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_scene_vehicle_component_extended_base::serialize(archive, context);
    if (!context.has_flag(context.running))
        return;
    archive.serialize("input_value", input);
    archive.serialize("input_electric", electric_slot);
    archive.serialize("rotation", angle);
    archive.serialize("input_rotation", input_rotation);
}

void c_scene_vehicle_component_rudder::reset()
{
    input_rotation = 0;
    angle = lerp(definition->settings->dynamic_min_rotation, definition->settings->dynamic_max_rotation, 0.5f);
}

void c_scene_vehicle_component_rudder::bind_neighbours(const c_vehicle_hull& hull, uint32_t, uint32_t)
{
    is_enclosed = find_neighbour_at_offset(hull, definition->settings->compartment_sample_pos) != hull.no_compartment;
}

void c_scene_vehicle_component_rudder::register_update_lists(c_component_update_lists& lists)
{
    lists.update.push_back(this);
}

void c_scene_vehicle_component_rudder::move_surface()
{
    const float command = damage == 0 ? clamped(mirrored ? -input.value : input.value, -1.0f, 1.0f) : 0;
    const float remaining = command - input_rotation;
    if (const float cost = std::abs(remaining) * 0.099999994f; cost > 0)
        input_rotation += clamped(electric_slot.draw_power(cost) / cost, 0.0f, 1.0f) * remaining;
    const float low = definition->settings->dynamic_min_rotation, high = definition->settings->dynamic_max_rotation;
    angle = clamped(lerp(low, high, (input_rotation + 1) * 0.5f), low, high);
}

mm_vec3 c_scene_vehicle_component_rudder::get_normal() const
{
    return rotation_about(definition->settings->dynamic_rotation_axes, angle) * definition->dynamic_side_axis;
}

void c_scene_vehicle_component_rudder::update(const c_component_tick& context)
{
    move_surface();
    mm_physics_scene_object& object = context.body_object;
    const mm_vec3 normal = get_world_direction(get_normal());
    force_point = get_world_position({0, 0.5f * mirror_signs(*this).y, 0});
    const mm_vec3 velocity = velocity_at(object, force_point);
    const float height =
        static_cast<float>(force_point.y) - get_surrounding_water_level(*body, force_point, context.ocean);
    const float wetness = clamped((0.25f - height) * 2, 0.0f, 1.0f);

    force_sum = {};
    const auto apply = [&](const mm_vec3& force)
    {
        force_sum += force;
        if (g_is_server && !is_enclosed)
            context.physics.set_impulse_clamped(&object, force, offset_from(object, force_point), false, 5,
                                                context.group_mass);
    };
    if (wetness > 0)
        apply(normal * (-clamped(vec3_dot(normal, velocity), -50.0f, 50.0f) * min(400.0f, object.mass * 0.5f) *
                        wetness * clamped(definition->settings->rudder_surface_area * 60, 0.5f, 10.0f)));
    if (wetness < 1)
        apply(get_air_force(normal, velocity - context.wind, object.mass) * (1 - wetness));
}

mm_vec3 c_scene_vehicle_component_rudder::get_air_force(const mm_vec3& normal, const mm_vec3& air_velocity,
                                                        float body_mass) const
{
    constexpr float min_speed = 15;
    const float speed = vec3_length(air_velocity);
    if (!(speed > min_speed))
        return {};
    float pressure = vec3_dot(normal, air_velocity);
    if (definition->flags & flag_air_lift)
    {
        const mm_vec3 axis = get_world_direction(rotation_about(definition->settings->dynamic_rotation_axes, angle) *
                                                 (definition->settings->dynamic_rotation_axes * mirror_signs(*this)));
        const float alignment = max(-vec3_dot(air_velocity, axis) / speed, 0.0f);
        pressure += 3 * std::pow(alignment, 5.0f) * min((speed - min_speed) / 25, 1.0f);
    }
    return normal * (-pressure * min(0.2f, body_mass * 0.00003f) * (speed - min_speed) *
                     definition->settings->rudder_surface_area * 24);
}

auto c_scene_vehicle_component_rudder::list_required_links() const -> std::vector<required_link>
{
    return {{&electric_slot, electric_not_connected}, {&input, "Missing Input"}};
}

void c_scene_vehicle_component_rudder::render(c_mesh_render_list& list, const mm_mat4d& world_transform,
                                              const mm_mat4d& previous_transform,
                                              const c_component_render_options& options)
{
    const mm_mat4d pose = make_frame(rotation_about(definition->settings->dynamic_rotation_axes, angle),
                                     voxel_to_position(definition->dynamic_body_position));
    render_mesh_0(*definition, make_drawing(*this, list, world_transform * pose, previous_transform * pose));
}

void c_scene_vehicle_component_rudder::render_extra(c_mesh_render_list& list, const mm_mat4d& world_transform) const
{
    render_editor_mesh(*definition, list, world_transform);
}

void c_scene_vehicle_component_rudder::draw_debug_overlay(mm_immediate_drawing& drawing, const mm_camera& camera,
                                                          const mm_mat4d& world_transform) const
{
    const mm_vec3d normal = mat4d_transform_vector(world_transform, to_f64(get_normal()));
    drawing.draw_line(camera, force_point, force_point + to_f64(force_sum * 0.01f), packed_color(0x7F0000FF));
    drawing.draw_line(camera, force_point, force_point + normal, packed_color(0xFF0080FF));
    drawing.draw_line(camera, force_point, force_point - normal, packed_color(0xFF00FFFF));
}
