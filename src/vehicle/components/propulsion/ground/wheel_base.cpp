#include "vehicle/components/propulsion/ground/wheel_base.h"

#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/components/propulsion/component_support.h"

using namespace propulsion;

// Wheels act alike on one signal or shaft, whichever way they were turned or mirrored: a positive speed always drives
// toward the front of the vehicle, or to its left if the axle lies along it, and a positive angle always steers to the
// same side. Mirroring leaves the rotation and so the axle's direction unchanged, but turns the definition's other side
// outward.
static int32_t get_axis_sense(const component& wheel, uint32_t axis)
{
    const mm_vec3i direction = wheel.rotation.columns[axis < 3 ? axis : 2];
    return direction.x + direction.y + direction.z;
}

void c_scene_vehicle_component_wheel_base::bind_definition_nodes()
{
    bind_slot(*this, brake_input);
    bind_slot(*this, torque_slot);
    bind_slot(*this, variable_brake_input, 0);
    bind_slot(*this, steering_input, 1);
    spin_flip = get_axis_sense(*this, definition->settings->constraint_axis) > 0;
    steering_flip = get_axis_sense(*this, 2) < 0;
}

void c_scene_vehicle_component_wheel_base::register_slots()
{
    clear_slot_lists();
    register_logic_slot(brake_input);
    register_logic_slot(variable_brake_input);
    register_logic_slot(steering_input);
    register_torque_slot(torque_slot);
}

void c_scene_vehicle_component_wheel_base::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_scene_vehicle_component_extended_base::serialize(archive, context);
    if (context.has_flag(context.design))
    {
        archive.serialize("grip_factor", grip_factor, 1);
        clamp(grip_factor, 0.0f, 1.0f);
    }
    if (context.has_flag(context.running))
    {
        archive.serialize("input_bool", brake_input);
        archive.serialize("input_torque", torque_slot);
        archive.serialize("input_float", variable_brake_input);
        archive.serialize("input_float_2", steering_input);
        archive.serialize("is_on", is_on);
        archive.serialize("steering_rotation", steering_rotation);
        archive.serialize("prev_rotation", prev_rotation);
        archive.serialize("rotation_speed", rotation_speed);
    }
    if (context.has_flag(context.physics) && sphere)
        serialize_rigid_body_state(archive, "body", *context.physics_scene, *sphere);
}

void c_scene_vehicle_component_wheel_base::reset()
{
    is_on = false;
    prev_rotation = rotation_speed = steering_rotation = 0;
}

void c_scene_vehicle_component_wheel_base::bind_sfx_definitions(uint32_t vehicle_id)
{
    bind_sound(*this, effects.sound, vehicle_id, "wheel");
}

bool c_scene_vehicle_component_wheel_base::tilts_instead_of_steering() const
{
    const auto is_moved_by = [](const c_scene_vehicle_component_dynamic_base* part) // the second half of a joint
    { return part->other_half && !part->get_secondary_component(); };
    return steering_input.editor_connected != 0 && rotation(1, 2) == 0 && body &&
           std::ranges::none_of(body->dynamic_components, is_moved_by);
}

// Returns whether the brake of any wheel is linked.
static bool has_brake(const c_scene_vehicle& vehicle)
{
    const auto brakes = [](const c_scene_vehicle_component_dynamic_base* part)
    {
        const auto* const wheel = dynamic_cast<const c_scene_vehicle_component_wheel_base*>(part);
        return wheel && (wheel->brake_input.editor_connected || wheel->variable_brake_input.editor_connected);
    };
    return std::ranges::any_of(vehicle.bodies, [&](const std::unique_ptr<c_scene_vehicle_body>& each)
                               { return std::ranges::any_of(each->dynamic_components, brakes); });
}

// Wheels that only share an axle with each other, such as a trailer's, need no brake.
auto c_scene_vehicle_component_wheel_base::list_required_links() const -> std::vector<required_link>
{
    const auto drives = [](const c_vehicle_torque_slot* slot)
    { return !dynamic_cast<const c_scene_vehicle_component_wheel_base*>(slot->owner); };
    const bool is_driven = torque_slot.network && std::ranges::any_of(torque_slot.network->slots, drives);
    if (!is_driven || has_brake(*body->vehicle))
        return {};
    return {{&brake_input, "Brake not connected"}};
}

std::vector<mm_string> c_scene_vehicle_component_wheel_base::list_build_faults() const
{
    if (tilts_instead_of_steering())
        return {"Steering only tilts the wheel: turn its mount upright"};
    return {};
}

mm_physics_scene_object* c_scene_vehicle_component_wheel_base::get_own_physics_object() const
{
    return sphere;
}

void c_scene_vehicle_component_wheel_base::move_physics_parts(mm_physics_scene& physics, const mm_mat4d& delta)
{
    if (sphere)
        physics.set_transform(sphere, delta * sphere->transform);
}

float c_scene_vehicle_component_wheel_base::get_reaction_share(const mm_physics_scene_object& ground, float grip)
{
    constexpr float wheels_on_it = 4; // together, they shouldn't reverse the slip within a tick
    return min(ground.mass * ticks_per_second / max(wheels_on_it * grip, 1.0f), 1.0f);
}

void c_scene_vehicle_component_wheel_base::update_steering()
{
    if (damage == 0)
        steering_rotation = steering_flip ? -steering_input.value : steering_input.value;
    clamp(steering_rotation, -1.0f, 1.0f);
}

void c_scene_vehicle_component_wheel_base::wake_if_turned(const c_component_tick& context, float brake) const
{
    constexpr float slowest = 0.002f; // rps; the ground holds the wheels of a heavy vehicle nearly still
    if (g_is_server && brake < 1 && std::abs(torque_slot.flow) > slowest)
        context.physics.set_activate(&context.body_object);
}

void c_scene_vehicle_component_wheel_base::wake_if_released(const c_component_tick& context, float brake)
{
    constexpr float least_change = 0.1f;
    held_brake = max(held_brake, brake);
    if (brake > held_brake - least_change)
        return;
    held_brake = brake;
    if (g_is_server)
        context.physics.set_activate(&context.body_object);
}
