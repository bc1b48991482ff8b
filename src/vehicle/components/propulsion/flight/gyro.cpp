#include "vehicle/components/propulsion/flight/gyro.h"

#include "platform/text/text_ids.h"
#include "vehicle/components/propulsion/component_support.h"

using namespace propulsion;

void c_scene_vehicle_component_gyro::bind_definition_nodes()
{
    for (uint32_t i = 0; i < 4; ++i)
    {
        bind_slot(*this, inputs[i], i);
        bind_slot(*this, outputs[i], i);
    }
    bind_slot(*this, hold_input);
    bind_slot(*this, electric_slot);
    clear_outputs();
    damage_cycle.set_phase(voxel_position);
}

void c_scene_vehicle_component_gyro::register_slots()
{
    clear_slot_lists();
    for (c_vehicle_logic_slot& slot : inputs)
        register_logic_slot(slot);
    register_logic_slot(hold_input);
    for (c_vehicle_logic_slot& slot : outputs)
        register_logic_slot(slot);
    register_electric_slot(electric_slot, false);
}

void c_scene_vehicle_component_gyro::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_scene_vehicle_component_extended_base::serialize(archive, context);
    if (context.has_flag(context.design))
    {
        archive.serialize("throttle_min", throttle_min, 0.01f);
        archive.serialize("throttle_max", throttle_max, 1);
        archive.serialize("delta_damping", delta_damping, {1, 1, 1});
    }
    if (!context.has_flag(context.running))
        return;
    archive.serialize("input_x_value", inputs[0]);
    archive.serialize("input_y_value", inputs[1]);
    archive.serialize("input_z_value", inputs[2]);
    archive.serialize("input_w_value", inputs[3]);
    archive.serialize("output_x_value", outputs[0]);
    archive.serialize("output_y_value", outputs[1]);
    archive.serialize("output_z_value", outputs[2]);
    archive.serialize("output_w_value", outputs[3]);
    archive.serialize("input_bool_value", hold_input);
    archive.serialize("electric", electric_slot);
    archive.serialize("axis_value", axis, {{}, 1});
    archive.serialize("vel_value", previous_velocity);
    archive.serialize("damage_counter", damage_cycle.counter);
}

void c_scene_vehicle_component_gyro::reset()
{
    axis = {};
    previous_velocity = {};
}

void c_scene_vehicle_component_gyro::register_update_lists(c_component_update_lists& lists)
{
    lists.update.push_back(this);
}

void c_scene_vehicle_component_gyro::clear_outputs()
{
    for (c_vehicle_logic_slot& output : outputs)
        output.reset_value();
}

void c_scene_vehicle_component_gyro::update(const c_component_tick& context)
{
    if (damage == 1 && !damage_cycle.step())
        return;
    if (damage > 1 || !(electric_slot.draw_power(0.001f) > 0.01f))
        return clear_outputs();

    for (uint32_t i = 0; i < 3; ++i)
        axis.xyz[i] = clamped(inputs[i].value, -1.0f, 1.0f);
    axis.w = clamped(inputs[3].value, -4.0f, 4.0f);
    if (definition->settings->gyro_type == 0)
        stabilize(context.body_object);
    previous_velocity = context.body_object.linear_velocity;
}

void c_scene_vehicle_component_gyro::stabilize(const mm_physics_scene_object& object)
{
    const mm_mat3 rotation = rotation_of(object), to_body = transposed(rotation);
    const mm_vec3 angular_velocity = to_body * object.angular_velocity;
    const mm_vec3& velocity = object.linear_velocity;
    float roll = axis.xyz.x, pitch = axis.xyz.y;
    if (hold_input.node && hold_input.value)
    {
        // Leans against the drift along a body axis, by at most 0.1. The climb is no drift: leaning against its part
        // along a tilted axis would tilt the vehicle further.
        const mm_vec3 drift = to_body * mm_vec3{velocity.x, 0, velocity.z};
        const mm_vec3 change = to_body * (velocity - previous_velocity);
        const auto hold = [&](float command, uint32_t i)
        {
            const float lean = clamped(change[i] - (command - drift[i]) * 0.1f, -0.1f, 0.1f);
            return command - 2 * (lean - rotation.columns[i].y);
        };
        roll = hold(roll, 0);
        pitch = hold(pitch, 2);
    }
    outputs[0].value = clamped((roll + angular_velocity.z) * delta_damping.x, -1.0f, 1.0f);
    outputs[1].value = clamped(2 * (pitch - angular_velocity.x) * delta_damping.y, -1.0f, 1.0f);
    outputs[2].value = clamped((2 * axis.xyz.z - angular_velocity.y) * delta_damping.z, -1.0f, 1.0f);
    const float climb = (to_body * velocity).y;
    outputs[3].value = lerp(throttle_min, throttle_max, clamped((axis.w * 10 - climb) * 0.5f + 0.5f, 0.0f, 1.0f));
}

void c_scene_vehicle_component_gyro::build_property_panel(c_property_rows& rows)
{
    c_scene_vehicle_component_extended_base::build_property_panel(rows);
    const std::pair<e_text, float*> sliders[] = {{e_text::min_throttle, &throttle_min},
                                                 {e_text::max_throttle, &throttle_max},
                                                 {e_text::roll, &delta_damping.x},
                                                 {e_text::pitch, &delta_damping.y},
                                                 {e_text::yaw, &delta_damping.z}};
    for (const auto& [label, value] : sliders)
        rows.add_slider(get_localized_text(label), "%.f%%", 0, 100, 1, value, 0.01f);
}

auto c_scene_vehicle_component_gyro::list_required_links() const -> std::vector<required_link>
{
    return {{&electric_slot, electric_not_connected}};
}
