// The advanced wheel's per-tick suspension and tire model. A client runs it too, but applies no forces.
#include "vehicle/components/propulsion/ground/wheel_advanced.h"

#include <algorithm>

#include "vehicle/components/propulsion/component_support.h"

using namespace propulsion;

float c_scene_vehicle_component_wheel_advanced::get_tread_coefficient() const
{
    if (is_track_wheel())
        return !track_engaged ? 0.5f : definition->settings->revision == 1 ? 2 : 1;
    return tire_type == e_tire_type::all_round ? 0.1875f : tire_type == e_tire_type::high_speed ? 0.125f : 0.25f;
}

// Returns the fraction of the spin that is left after a tick.
float c_scene_vehicle_component_wheel_advanced::get_rolling_loss() const
{
    if (is_track_wheel())
        return track_engaged ? 0.975f : 0.7f;
    return tire_type == e_tire_type::high_grip ? 0.99f : tire_type == e_tire_type::all_round ? 0.995f : 1;
}

auto c_scene_vehicle_component_wheel_advanced::get_ray_zones() const -> ray_zones
{
    const float radius = get_radius();
    const float travel = has_rigid_mount() ? 0.3f * radius : radius;
    const float solid = (has_rigid_mount() ? 0.8f : 0.5f) * radius;
    return {travel, solid + 0.2f * radius, solid + travel};
}

void c_scene_vehicle_component_wheel_advanced::update(const c_component_tick& context)
{
    is_on = brake_input.value && damage == 0;
    const float brake = damage != 0 ? 0 : is_on ? 1 : clamped(variable_brake_input.value, 0.0f, 1.0f);
    wake_if_released(context, brake);
    if (axle_horizontal)
        update_contact(context, brake);

    prev_rotation = finite_or_zero(std::remainder(prev_rotation + rotation_speed / ticks_per_second * two_pi, two_pi));
    if (torque_slot.network)
    {
        const float sense = spin_flip ? -1 : 1;
        torque_slot.mass = definition->mass * (definition->settings->revision != 1 ? 1 : has_rigid_mount() ? 3 : 2);
        torque_slot.demand = sense * rotation_speed;
        rotation_speed = sense * torque_slot.flow;
        wake_if_turned(context, brake);
    }
    rotation_speed *= (1 - brake) * get_rolling_loss();
}

void c_scene_vehicle_component_wheel_advanced::post_update(const c_component_tick& context)
{
    is_on &= damage == 0;
}

void c_scene_vehicle_component_wheel_advanced::update_contact(const c_component_tick& context, float brake)
{
    update_steering();
    const mm_mat3 hub_rotation = rigid_rotation(*this);
    const mm_mat3 steering = rotation_about(hub_rotation.columns[2], steering_rotation);

    const mm_physics_scene_object& object = context.body_object;
    const mm_mat3 body_rotation = rotation_of(object);
    const float radius = get_radius();
    const ray_zones zones = get_ray_zones();
    mm_vec3 hub = get_body_position(definition->constraint_pos_parent);
    const mm_vec3d mount = object.transform * to_f64(hub);
    mm_vec3 direction = -body_rotation.columns[1];
    mm_raycast_hit hit;
    const bool has_contact = find_ground(context, mount, direction, hit);
    debug_points[0] = debug_points[2] = mount + to_f64(direction * (zones.length - zones.travel));
    debug_points[1] = has_contact ? hit.point : mount + to_f64(direction * zones.length);
    debug_points[3] = mount + to_f64(direction * zones.bump_end);

    c_tire_slip slip;
    if (has_contact)
    {
        const float distance = vec3_dot(to_f32(hit.point - mount), direction);
        update_parked(context, *hit.object, hit.point);
        apply_suspension(context, hit, direction, distance);
        contact_distance = distance;
        suspension_offset = distance - radius;
        bump_ratio = clamped((zones.bump_end - distance) / (0.2f * radius), 0.0f, 1.0f);
        spring_ratio = clamped((zones.length - distance) / zones.travel, 0.0f, 1.0f);
        slip =
            apply_friction(context, hit, mount, direction, body_rotation * (steering * hub_rotation.columns[1]), brake);
    }
    else
    {
        contact_distance = zones.travel;
        suspension_offset = zones.length - radius;
        bump_ratio = spring_ratio = 0;
        anchor_object = nullptr;
    }
    if (has_rigid_mount())
        suspension_offset = 0;

    hub.y -= suspension_offset;
    if (sphere)
    {
        mm_mat4d transform = sphere->transform;
        mat4d_get_translation(transform) = object.transform * to_f64(hub);
        context.physics.set_transform(sphere, transform);
    }
    if (hinge)
        context.physics.set_constraint_hinge_set_frames(
            hinge, make_frame(steering * mat4d_get_rotation(hinge_frame_a), hub), hinge_frame_b);
    effects.update(context.particles, get_world_position(), slip, 24);
}

// Casts along the body's down axis. A body that is roughly upright also casts along the steepest direction in the
// wheel's plane, and `direction` changes to that if it hits something nearer.
bool c_scene_vehicle_component_wheel_advanced::find_ground(const c_component_tick& context, const mm_vec3d& mount,
                                                           mm_vec3& direction, mm_raycast_hit& hit) const
{
    const auto is_wheel = [](const mm_physics_scene_object& object)
    {
        component* const owner = find_part_owner(object);
        return owner && owner->as_wheel_advanced();
    };
    const float length = get_ray_zones().length;
    const bool has_hit = cast_ground_ray(context.physics, mount, direction * length, is_wheel, hit);
    if (!(-direction.y > 0.7f))
        return has_hit;

    const mm_vec3 axle = get_world_direction(unit_axis(definition->settings->constraint_axis));
    const mm_vec3 steepest = vec3_cross(vec3_normalized(vec3_cross(axle, {0, -1, 0})), axle);
    mm_raycast_hit second;
    if (!cast_ground_ray(context.physics, mount, steepest * length, is_wheel, second) ||
        (has_hit && second.distance_squared >= hit.distance_squared))
        return has_hit;
    hit = second;
    direction = steepest;
    return true;
}

void c_scene_vehicle_component_wheel_advanced::update_parked(const c_component_tick& context,
                                                             const mm_physics_scene_object& ground,
                                                             const mm_vec3d& point)
{
    constexpr float max_speed = 0.3f, max_mean_speed = 0.15f;
    const mm_vec3 velocity = velocity_at(context.body_object, point) - velocity_at(ground, point);
    // A vehicle that trembles moves back in every second tick.
    const mm_vec3 mean = (velocity + std::exchange(contact_velocity, velocity)) * 0.5f;
    is_parked = std::abs(rotation_speed) * two_pi * get_radius() < max_speed &&
                (std::hypot(velocity.x, velocity.z) < max_speed || std::hypot(mean.x, mean.z) < max_mean_speed);
}

void c_scene_vehicle_component_wheel_advanced::apply_suspension(const c_component_tick& context,
                                                                const mm_raycast_hit& hit, const mm_vec3& direction,
                                                                float distance)
{
    if (!g_is_server || !(context.group_mass > 0))
        return;
    const auto push_apart = [&](float speed_change, const mm_shared_ptr<mm_vec3>& memory)
    {
        constexpr float max_acceleration = 7.5000005f;
        const mm_vec3 acceleration = direction * (speed_change * ticks_per_second * tyre_pressure);
        context.physics.set_impulse_threshold(&context.body_object, acceleration * -context.group_mass, memory,
                                              offset_from(context.body_object, hit.point), max_acceleration,
                                              context.group_mass);
        // A deck carries the vehicle's weight, not its own. A light ramp would be thrown down by all of it.
        const float reaction_mass = std::min(hit.object->mass, context.group_mass);
        if (reaction_mass > 0)
            context.physics.set_impulse_clamped(hit.object, acceleration * reaction_mass,
                                                offset_from(*hit.object, hit.point), false, max_acceleration,
                                                context.group_mass);
    };
    const ray_zones zones = get_ray_zones();
    const float compression_step = contact_distance - distance;
    // The bump stops of more wheels than this would throw a parked vehicle up and down between them.
    constexpr float steady_count = 8;
    const float bump_share = is_parked ? min(steady_count / static_cast<float>(wheel_count), 1.0f) : 1;
    if (distance < zones.bump_end)
        push_apart((compression_step * 4 + zones.bump_end - distance) * bump_share, bump_memory);
    if (distance < zones.length && !has_rigid_mount())
        push_apart(compression_step * (4.5f * damping_factor + 0.5f) +
                       (zones.length - distance) * (0.45f * stiffness_factor + 0.05f),
                   spring_memory);
}

c_tire_slip c_scene_vehicle_component_wheel_advanced::apply_friction(const c_component_tick& context,
                                                                     const mm_raycast_hit& hit, const mm_vec3d& mount,
                                                                     const mm_vec3& direction, const mm_vec3& axle,
                                                                     float brake)
{
    mm_physics_scene_object& ground = *hit.object;
    const float radius = get_radius();
    const mm_vec3 roll = vec3_cross(axle, {0, 1, 0});
    const mm_vec3 tire_velocity =
        velocity_at(context.body_object, hit.point) + roll * (rotation_speed * two_pi * radius);
    const mm_vec3 ground_velocity = context.group_mass > 0 ? velocity_at(ground, hit.point) : mm_vec3();
    mm_vec3 slip = limit_length(ground_velocity - tire_velocity, 5);
    slip = limit_length(slip - direction * vec3_dot(direction, slip), 100 * radius);

    // The brake pulls the contact toward an anchor on the ground, which is dragged along if it gets too far.
    anchor_world = &ground == anchor_object ? ground.transform * anchor_local : hit.point;
    mm_vec3 stretch = to_f32(anchor_world - hit.point) * brake;
    if (vec3_length(stretch) > 0.1f * radius)
    {
        stretch = limit_length(stretch, 0.1f * radius);
        anchor_world = hit.point + to_f64(stretch);
    }
    anchor_local = to_object_space(ground, anchor_world);
    anchor_object = &ground;
    hit_point = hit.point;

    const bool is_revised = definition->settings->revision == 1;
    const float tread = get_tread_coefficient();
    const float full_grip = 100 * tread * grip_factor * (is_revised ? 75 : 50) / radius;
    // Twice as much would stop all slip within a tick, and a vehicle that also rocks and turns would tremble and creep.
    const float steady_grip = 0.5f * context.group_mass * ticks_per_second / static_cast<float>(wheel_count);
    // Full grip can reverse the slip of a light vehicle in every tick. Its left and right tracks would soon push in
    // alternation, which turns the vehicle. So the grip is limited for a while after each reversal.
    constexpr uint32_t limited_ticks = 15;
    if (vec3_dot(slip, friction_force) < 0)
        ticks_until_full_grip = limited_ticks;
    else if (ticks_until_full_grip > 0)
        --ticks_until_full_grip;
    const bool has_reversed = is_track_wheel() && ticks_until_full_grip > 0;
    const float grip = is_parked || has_reversed ? min(full_grip, steady_grip) : full_grip;
    friction_force = (stretch * 20 + slip) * grip;
    if (g_is_server)
    {
        constexpr float max_acceleration = 4;
        context.physics.set_impulse_threshold(&context.body_object, friction_force, friction_memory,
                                              offset_from(context.body_object, mount), max_acceleration,
                                              context.group_mass);
        if (ground.mass > 0)
            context.physics.set_impulse_clamped(&ground, friction_force * -get_reaction_share(ground, grip),
                                                offset_from(ground, hit.point), false, max_acceleration,
                                                context.group_mass);
    }

    float spin_change = vec3_dot(roll, slip) / (two_pi * radius) * (is_revised ? 1 : tread) * grip_factor * 0.5f;
    // With less grip, the same pull takes more slip, but no more of the motor's power.
    if (has_reversed && spin_change * rotation_speed < 0)
        spin_change *= grip / full_grip;
    rotation_speed = finite_or_zero(rotation_speed + spin_change);
    return {vec3_length_squared(slip), hit.point, -direction, tire_velocity};
}
