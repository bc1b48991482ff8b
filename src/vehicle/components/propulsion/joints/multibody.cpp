#include "vehicle/components/propulsion/joints/multibody.h"

#include "platform/text/text_ids.h"
#include "vehicle/components/propulsion/component_support.h"

using namespace propulsion;

bool c_scene_vehicle_component_multibody::has_flag(uint32_t flag) const
{
    return definition->flags & flag;
}

bool c_scene_vehicle_component_multibody::is_hinge() const
{
    return definition->settings->constraint_type == 0;
}

bool c_scene_vehicle_component_multibody::is_slider() const
{
    return definition->settings->constraint_type == 1;
}

c_scene_vehicle_component_multibody* c_scene_vehicle_component_multibody::get_secondary() const
{
    component* const secondary = get_secondary_component();
    return secondary ? secondary->as_multibody() : nullptr;
}

void c_scene_vehicle_component_multibody::bind_definition_nodes()
{
    bind_slot(*this, fluid_slot);
    bind_slot(*this, number_input);
    bind_slot(*this, on_off_inputs[0], 0);
    bind_slot(*this, on_off_inputs[1], 1);
    bind_slot(*this, number_output);
    bind_slot(*this, electric_slot);
    bind_slot(*this, torque_slot);
    if (has_flag(flag_pumpjack))
        pumpjack_coupling.coupling = definition->find_coupling("oil_rig", "pumpjack", 1);
}

void c_scene_vehicle_component_multibody::register_slots()
{
    clear_slot_lists();
    register_fluid_slot(fluid_slot);
    register_logic_slot(number_input);
    register_logic_slot(on_off_inputs[0]);
    register_logic_slot(on_off_inputs[1]);
    register_logic_slot(number_output);
    register_electric_slot(electric_slot, false);
    register_torque_slot(torque_slot);
}

void c_scene_vehicle_component_multibody::register_coupling_slots()
{
    coupling_slots.clear();
    if (has_flag(flag_pumpjack))
        coupling_slots.push_back(&pumpjack_coupling);
}

void c_scene_vehicle_component_multibody::link_secondary_torque()
{
    if (c_scene_vehicle_component_multibody* const secondary = get_secondary())
        link_torque_slots(torque_slot, secondary->torque_slot);
}

void c_scene_vehicle_component_multibody::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_scene_vehicle_component_extended_base::serialize(archive, context);
    if (context.has_flag(context.design))
    {
        archive.serialize("max_force_scalar", max_force_scalar, 1);
        archive.serialize("gear_ratio", gear_ratio, e_gear_ratio::ratio_1_8);
        archive.serialize("input_velocity", input_velocity);
        // A file can't go beyond what the editor offers. But a negative speed is valid: it drives a joint to one end,
        // and reverses a winch.
        clamp(max_force_scalar, 0.0f, 1.0f);
        clamp(input_velocity, -max_speed, max_speed);
    }
    if (!context.has_flag(context.running))
        return;
    archive.serialize("input_1_axis", number_input);
    archive.serialize("input_bool_0", on_off_inputs[0]);
    archive.serialize("input_bool_1", on_off_inputs[1]);
    archive.serialize("output_float_0", number_output);
    archive.serialize("fluid", fluid_slot);
    archive.serialize("electric", electric_slot);
    archive.serialize("prev_rotation", previous_position);
    archive.serialize("total_rotation", total_travel);
    archive.serialize("axis_value", axis_value);
    archive.serialize("contained_volume", reservoir, context);
    if (!archive.is_writing())
        held_position = previous_position;
    // The joint only reports its position after the first physics step.
    if (joint && !archive.is_writing() && context.has_flag(context.physics))
        joint->value = previous_position;
}

void c_scene_vehicle_component_multibody::reset()
{
    axis_value = previous_position = total_travel = held_position = 0;
    was_braking = false;
    reservoir.clear();
    for (const mm_shared_ptr<float>& memory : activation_memories)
        *memory = 0;
}

void c_scene_vehicle_component_multibody::bind_sfx_definitions(uint32_t vehicle_id)
{
    bind_sound(*this, sound, vehicle_id, "multibody");
}

void c_scene_vehicle_component_multibody::release_sfx_definitions()
{
    sound.clear();
}

void c_scene_vehicle_component_multibody::register_update_lists(c_component_update_lists& lists)
{
    lists.update.push_back(this);
    lists.post_update.push_back(this);
}

// ---- The joint ----

// A hinge turns about its frames' z axis, and a slider moves along their x axis.
void c_scene_vehicle_component_multibody::create_constraint(mm_physics_scene& physics,
                                                            mm_physics_scene_object& body_object,
                                                            mm_physics_scene_object& secondary_object, const mm_vec3&,
                                                            const mm_vec3&)
{
    // Bullet can't join a body to itself, which happens if a file has both halves in one body.
    if ((!g_is_server && !has_flag(flag_pumpjack)) || &body_object == &secondary_object)
        return;
    const uint32_t axis = definition->settings->constraint_axis;
    const mm_vec3 parent_point = get_body_position(definition->constraint_pos_parent);
    const mm_vec3 child_point =
        get_secondary_component()->get_body_position() + mat3i_to_mat3(rotation) * definition->constraint_pos_child;
    const float half_range = definition->settings->constraint_range_of_motion / 2;
    if (is_hinge())
    {
        const mm_mat3 frame =
            rigid_rotation(*this) * (axis == 0 ? rotation_y(quarter_turn) : rotation_x(axis == 1 ? quarter_turn : 0));
        joint = physics.create_constraint_hinge(&body_object, &secondary_object, make_frame(frame, parent_point),
                                                make_frame(frame, child_point), false);
        if (has_flag(flag_motor) && !has_flag(flag_velocity))
            physics.set_constraint_hinge_angular_limits(has_flag(flag_one_sided) ? 0 : -half_range * two_pi,
                                                        half_range * two_pi, joint);
        // For axis 1 the frame points along -y.
        reversed = is_spin_mirrored(*this, axis) != (axis == 1);
    }
    else if (is_slider())
    {
        const mm_mat3 frame =
            rigid_rotation(*this) * (axis == 1 ? rotation_z(quarter_turn) : rotation_y(axis == 2 ? quarter_turn : 0));
        joint = physics.create_constraint_slider(&body_object, &secondary_object, make_frame(frame, parent_point),
                                                 make_frame(frame, child_point), false);
        physics.set_constraint_slider_linear_limits(-half_range, half_range, joint);
        physics.set_constraint_slider_angular_limits(0, 0, joint);
        reversed = axis < 3 && mirror_signs(*this)[axis] < 0;
    }
}

void c_scene_vehicle_component_multibody::destroy_constraint(mm_physics_scene& physics)
{
    if (joint && is_hinge())
        physics.destroy_constraint_hinge(joint);
    else if (joint)
        physics.destroy_constraint_slider(joint);
    joint = nullptr;
}

// ---- The tick ----

// Returns the range of motion for use as a divisor.
float c_scene_vehicle_component_multibody::get_range() const
{
    return max(definition->settings->constraint_range_of_motion, 0.001f);
}

float get_gear_factor(e_gear_ratio ratio)
{
    return static_cast<float>(1u << static_cast<uint32_t>(std::min(ratio, e_gear_ratio::ratio_1_32)));
}

std::vector<c_property_option> list_gear_ratios()
{
    return {{0, "1:1"}, {1, "1:2"}, {2, "1:4"}, {3, "1:8"}, {4, "1:16"}, {5, "1:32"}};
}

// Returns the fraction of the full motor force that the power setting and the damage leave.
float c_scene_vehicle_component_multibody::get_strength() const
{
    return max_force_scalar * (damage == 0 ? 1 : damage == 1 ? 0.5f : 0);
}

void c_scene_vehicle_component_multibody::update(const c_component_tick& context)
{
    c_scene_vehicle_component_multibody* const secondary = get_secondary();
    if (!secondary || has_flag(component_flag_is_second_half) || !fluid_slot.network)
        return;
    if (has_flag(flag_pumpjack))
        pump_oil();
    else if (secondary->fluid_slot.network)
        pass_fluid(fluid_slot, secondary->fluid_slot, get_world_position(), 1);
}

// The lower the stroke, the more of the reservoir is pressed out.
void c_scene_vehicle_component_multibody::pump_oil()
{
    const float stroke = clamped(mirror_signs(*this).y * stroke_position / get_range() + 0.5f, 0.0f, 1.0f);
    c_vehicle_fluid_contents moved;
    fluid_slot.exchange_with_reservoir(get_world_position(),
                                       {.max_drain = reservoir.vol_total,
                                        .reservoir_pressure = definition->settings->pump_pressure,
                                        .opening = clamped(reservoir.vol_total - 10 * stroke, 0.0f, 1.0f),
                                        .outlet_only = true},
                                       reservoir, moved);
}

void c_scene_vehicle_component_multibody::post_update(const c_component_tick& context)
{
    mm_physics_scene& physics = context.physics;
    motor_result result;
    if (joint)
    {
        result = is_hinge() ? update_hinge(physics) : update_slider(physics);
        mm_physics_scene_object* const objects[] = {&context.body_object,
                                                    get_secondary_component()->body->physics_object};
        for (size_t i = 0; i < std::size(objects); ++i)
        {
            if (result.wakes)
                physics.set_activate(objects[i]);
            if (result.has_target)
                physics.set_activate_threshold(result.target, objects[i], activation_memories[i]);
        }
    }
    const float gain = result.is_moving ? clamped(electric_slot.get_power_factor() * result.volume, 0.0f, 1.0f) : 0;
    sound.update(gain, result.is_moving, get_world_position(), result.pitch, 0);
    context.emitters.add_audible_emitter(sound);
}

static void set_joint_sound(float step, float min_step, bool& is_moving, float& volume, float& pitch)
{
    is_moving = std::abs(step) > min_step;
    volume = clamped((std::abs(step) - min_step) / 0.1f, 0.0f, 1.0f);
    pitch = clamped(std::abs(step) / 0.1f + 0.3f, 0.0f, 1.0f);
}

// Returns the mass that a force between two bodies accelerates. A static body has a mass of 0.
static float get_reduced_mass(float a, float b)
{
    return a > 0 && b > 0 ? a * b / (a + b) : max(a, b);
}

auto c_scene_vehicle_component_multibody::update_slider(mm_physics_scene& physics) -> motor_result
{
    const float position = joint->get_value();
    const float step = position - std::exchange(previous_position, position);
    total_travel = finite_or_zero(total_travel + step);
    motor_result result;
    set_joint_sound(step, 0.01f, result.is_moving, result.volume, result.pitch);

    if (has_flag(flag_motor))
        drive_piston(physics, step, result);
    else if (has_flag(flag_spring))
    {
        // The force acts unchanged for a whole tick. A stronger one would make a light half, such as a wheel's, shake,
        // and with less damping a heavy car would bounce on it.
        const float halves[] = {body->physics_object->mass, get_secondary_component()->body->physics_object->mass};
        const float mass_per_tick = get_reduced_mass(halves[0], halves[1]) * ticks_per_second;
        const float stiffness = min(100000.0f, 0.5f * mass_per_tick * ticks_per_second); // N/m
        const float damping = min(5000.0f, 0.75f * mass_per_tick);                       // N s/m
        const float outward = definition->settings->constraint_axis == 0 ? -get_direction() : get_direction();
        const float compression = get_range() / 2 - position * outward;
        const float force = stiffness * compression - damping * step * outward * ticks_per_second;
        physics.set_constraint_slider_power(joint, true, outward, max(force, 0.0f) * get_strength());
    }
    else if (has_flag(flag_pumpjack))
    {
        previous_stroke_position = std::exchange(stroke_position, position);
        physics.set_constraint_slider_power(joint, true, -get_direction(), 10000);
    }
    else
        physics.set_constraint_slider_power(joint, false, 0, 0);
    if (number_output.node)
        number_output.value = position * get_direction();
    return result;
}

// Returns whether a joint is still moving to its target. Bullet would put slow bodies to sleep on the way, and may do
// so with those that are stuck.
static bool is_under_way(float command, float step)
{
    return std::abs(command) > 0.05f && std::abs(step) > 0.00001f;
}

// Returns the speed that takes a motor at rest back to where it stopped, in meters or radians per second. Bullet lets
// it creep under a load: a pivot by a degree per minute, and a piston between a heavy body and a light one by
// centimeters per second. If the load is too heavy, the motor slips.
float c_scene_vehicle_component_multibody::get_holding_speed()
{
    const float max_error = is_hinge() ? 0.01f : 0.02f, speed_per_error = is_hinge() ? 5 : 20;
    const float position = joint->get_value();
    const float error = is_hinge() ? wrap_once(held_position - position) : held_position - position;
    held_position = position + clamped(error, -max_error, max_error);
    return speed_per_error * clamped(error, -max_error, max_error);
}

void c_scene_vehicle_component_multibody::drive_piston(mm_physics_scene& physics, float step, motor_result& result)
{
    const float power = electric_slot.get_power_factor();
    const float gear = get_gear_factor(gear_ratio);
    axis_value = finite_or_zero(lerp(axis_value, number_input.value * get_direction(), power));
    float force = definition->settings->max_motor_force * gear * get_strength();
    float speed, drain;
    bool is_at_rest = false; // a motor for speed, or a switched one
    if (has_flag(flag_velocity))
    {
        result.wakes = std::abs(axis_value * get_strength()) > 0.00001f;
        result.is_moving = std::abs(axis_value) > 0.01f;
        clamp(axis_value, -1.0f, 1.0f);
        speed = drain =
            clamped(finite_or_zero(definition->settings->max_motor_speed * axis_value / gear), -10.0f, 10.0f);
        force *= power;
        is_at_rest = !result.wakes;
    }
    else
    {
        float command;
        if (has_flag(flag_push_pull))
        {
            const bool pull = on_off_inputs[0].value, push = on_off_inputs[1].value;
            result.wakes = (pull || push) && get_strength() > 0;
            command = static_cast<float>(push - pull) * input_velocity * get_direction() * power;
            is_at_rest = command == 0;
        }
        else
        {
            command =
                clamped(10 * (axis_value - joint->get_value() / (get_range() / 2)), -input_velocity, input_velocity);
            result.is_moving = std::abs(command) > 0.01f;
            result.wakes = is_under_way(command, step);
            result.has_target = true;
            result.target = axis_value;
        }
        drain = definition->settings->max_motor_speed * command;
        speed = drain / gear;
    }
    if (is_at_rest)
        speed = get_holding_speed();
    else
        held_position = joint->get_value();
    physics.set_constraint_slider_power(joint, true, speed, force);
    electric_slot.draw_power(finite_or_zero(0.01f * std::abs(drain)));
}

auto c_scene_vehicle_component_multibody::update_hinge(mm_physics_scene& physics) -> motor_result
{
    const float angle = joint->get_value();
    const float step = wrap_once(angle - std::exchange(previous_position, angle));
    total_travel = finite_or_zero(two_pi * std::floor((total_travel + step - angle) / two_pi + 0.5f) + angle);
    motor_result result;
    set_joint_sound(step, 0.0001f, result.is_moving, result.volume, result.pitch);

    if (damage == 0 && has_flag(flag_motor))
        drive_pivot(physics, step, result);
    else
    {
        const bool is_braking = on_off_inputs[0].value;
        result.wakes = std::exchange(was_braking, is_braking) != is_braking && get_strength() > 0;
        physics.set_constraint_hinge_power(joint, is_braking, 0,
                                           is_braking ? definition->settings->max_motor_force * get_strength() : 0);
    }
    return result;
}

void c_scene_vehicle_component_multibody::drive_pivot(mm_physics_scene& physics, float step, motor_result& result)
{
    const float power = electric_slot.get_power_factor();
    const float gear = get_gear_factor(gear_ratio);
    axis_value = finite_or_zero(lerp(axis_value, number_input.value * get_direction(), power));
    const float impulse = definition->settings->max_motor_force * gear * gear * get_strength();
    if (has_flag(flag_velocity))
    {
        result.wakes = std::abs(axis_value * get_strength()) > 0.00001f;
        if (result.wakes)
            held_position = joint->get_value();
        const float speed =
            two_pi * clamped(finite_or_zero(definition->settings->max_motor_speed * axis_value / gear), -10.0f, 10.0f);
        physics.set_constraint_hinge_power(joint, true, result.wakes ? speed : get_holding_speed(), impulse * power);
        electric_slot.draw_power(finite_or_zero(0.09999999f * std::abs(speed) * max_force_scalar));
    }
    else
    {
        result.has_target = true;
        result.target = definition->settings->constraint_range_of_motion * pi * axis_value;
        const float command = clamped(10 * (result.target - joint->get_value()), -input_velocity, input_velocity);
        result.wakes = is_under_way(command, step);
        physics.set_constraint_hinge_power(joint, true, definition->settings->max_motor_speed * command / gear,
                                           impulse);
        electric_slot.draw_power(0.01f * std::abs(command));
    }
    if (number_output.node)
        number_output.value = (has_flag(flag_velocity) ? total_travel : joint->get_value()) / two_pi * get_direction();
}

// ---- Presentation ----

bool c_scene_vehicle_component_multibody::can_rename() const
{
    return !has_flag(component_flag_is_second_half) &&
           (((is_hinge() || is_slider()) && has_flag(flag_motor)) || has_flag(flag_spring));
}

void c_scene_vehicle_component_multibody::build_property_panel(c_property_rows& rows)
{
    c_scene_vehicle_component_extended_base::build_property_panel(rows);
    const uint32_t axis = definition->settings->constraint_axis;
    if ((is_hinge() || is_slider()) && has_flag(flag_motor) && !has_flag(flag_velocity) && (axis == 1 || axis == 2))
        rows.add_slider(get_localized_text(e_text::speed), "%.1f", min_speed, max_speed, 0.1f, &input_velocity);
    if (has_flag(flag_spring))
        rows.add_slider(get_localized_text(e_text::max_power), "%.f%%", 1, 100, 1, &max_force_scalar, 0.01f);
    if (!has_flag(flag_motor))
        return;
    rows.add_slider(get_localized_text(e_text::max_power), "%.f%%", 0, 100, 1, &max_force_scalar, 0.01f);
    rows.add_selector(get_localized_text(e_text::gear_ratio), &gear_ratio, list_gear_ratios());
}

auto c_scene_vehicle_component_multibody::list_required_links() const -> std::vector<required_link>
{
    return {{&electric_slot, electric_not_connected}};
}

// Returns whether the base's body has solid parts beside a wide head, in the way of its corners. A head that is one
// voxel wide slips past them.
static bool blocks_turning(const c_scene_vehicle_body& base, const c_scene_vehicle_component_multibody& head,
                           uint32_t axis)
{
    const mm_vec3i min = head.get_voxel_min(), max = head.get_voxel_max();
    const mm_vec3i size = max - min;
    const bool is_wide = size[(axis + 1) % 3] != 0 || size[(axis + 2) % 3] != 0;
    const auto is_in_head = [&](const mm_vec3i& voxel)
    {
        return voxel.x >= min.x && voxel.x <= max.x && voxel.y >= min.y && voxel.y <= max.y && voxel.z >= min.z &&
               voxel.z <= max.z;
    };
    const auto is_solid = [&](const mm_vec3i& voxel)
    {
        const c_vehicle_voxel_entry* const entry =
            c_scene_vehicle_body::is_in_grid(voxel) ? base.voxel_map.find(voxel) : nullptr;
        return entry && entry->flags & c_vehicle_voxel_entry::solid;
    };
    for (const c_vehicle_component_voxel& voxel : head.get_voxels())
        for (uint32_t i = 0; i < 6 && is_wide; ++i)
            if (const mm_vec3i beside = voxel.position + voxel_direction(i);
                i % 3 != axis && !is_in_head(beside) && is_solid(head.to_body_voxel(beside)))
                return true;
    return false;
}

std::vector<mm_string> c_scene_vehicle_component_multibody::list_build_faults() const
{
    const c_scene_vehicle_component_multibody* const head = get_secondary();
    if (has_flag(flag_pumpjack))
    {
        std::vector<mm_string> faults;
        if (fluid_slot.node && !fluid_slot.is_connected())
            faults.push_back("Oil not connected");
        if (head && head->body && head->body->components.size() == 1)
            faults.push_back("Nothing moves its head: merge it with a piston's");
        return faults;
    }
    if (is_hinge() && head && body && body != head->body &&
        blocks_turning(*body, *head, definition->settings->constraint_axis))
        return {"Needs room to turn: remove the parts beside its moving half"};
    return {};
}

// A slider's moving meshes are the beam of a pumpjack, which rocks with the stroke.
void c_scene_vehicle_component_multibody::render(c_mesh_render_list& list, const mm_mat4d& world_transform,
                                                 const mm_mat4d& previous_transform,
                                                 const c_component_render_options& options)
{
    if (!is_slider())
        return;
    const mm_mat4d tilt =
        make_frame(rotation_z(joint ? -0.7f * joint->get_value() / get_range() * mirror_signs(*this).y : 0));
    const c_component_drawing drawing = make_drawing(*this, list, world_transform * tilt, previous_transform * tilt);
    render_mesh_0(*definition, drawing);
    render_mesh_1(*definition, drawing);
}
