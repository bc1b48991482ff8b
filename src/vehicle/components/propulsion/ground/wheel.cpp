#include "vehicle/components/propulsion/ground/wheel.h"

#include "physics/collision_groups.h"
#include "physics/physics_ghost_object.h"
#include "platform/text/text_ids.h"
#include "vehicle/components/propulsion/component_support.h"

using namespace propulsion;

void c_scene_vehicle_component_wheel::register_update_lists(c_component_update_lists& lists)
{
    lists.update.push_back(this);
    lists.post_update.push_back(this);
}

void c_scene_vehicle_component_wheel::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    constexpr uint32_t ticks_until_read_back = 2; // the hinge reports its angle after the next physics step
    const float own_rotation = prev_rotation;
    c_scene_vehicle_component_wheel_base::serialize(archive, context);
    if (archive.is_writing() || !hinge)
        return;
    // The angle in the state is that of another machine's hinge, unless the state turns this wheel to it, too.
    if (context.has_flag(context.physics))
        ticks_without_angle = ticks_until_read_back;
    else
        prev_rotation = own_rotation;
}

// ---- Physics objects ----

float c_scene_vehicle_component_wheel::get_moving_mass() const
{
    return definition->mass;
}

float* c_scene_vehicle_component_wheel::get_vehicle_link_value()
{
    body_mass = get_moving_mass();
    return &body_mass;
}

void c_scene_vehicle_component_wheel::create_physics(mm_physics_scene& physics, mm_physics_scene_object& body_object,
                                                     const mm_vec3&)
{
    const mm_mat3 hub_rotation = rigid_rotation(*this);
    const mm_vec3 hub = get_body_position(definition->constraint_pos_parent);
    previous_sphere_transform = body_object.transform * make_frame(hub_rotation, hub);
    sphere = physics.create_sphere(mat4d_get_translation(previous_sphere_transform),
                                   0.65f * definition->settings->wheel_radius, body_mass,
                                   g_is_server ? 0 : collision::moving, 0, !g_is_server);
    sphere->owner = body_object.owner;
    physics.set_transform(sphere, previous_sphere_transform);
    physics.set_friction(sphere, finite_or_zero(grip_factor * 4));
    physics.set_damping(0, 0.3f, sphere);
    physics.set_gravity(body_gravity, sphere);

    ghost = create_sphere_ghost(physics, position_of(*sphere), definition->settings->wheel_radius);
    ghost->owner = body_object.owner;
    physics.set_object_ghost_ignore_collisions(ghost, sphere, true);
    physics.set_object_ghost_ignore_collisions(ghost, &body_object, true);

    const uint32_t axis = definition->settings->constraint_axis;
    const mm_mat3 z_to_axle = axis == 0 ? rotation_y(quarter_turn) : rotation_x(axis == 1 ? -quarter_turn : 0);
    hinge_frame_a = make_frame(hub_rotation * z_to_axle, hub);
    hinge_frame_b = make_frame(z_to_axle);
    hinge = physics.create_constraint_hinge(&body_object, sphere, hinge_frame_a, hinge_frame_b, true);
    prev_rotation = hinge->get_value();
}

void c_scene_vehicle_component_wheel::destroy_physics(mm_physics_scene& physics)
{
    if (!sphere)
        return;
    physics.destroy_constraint_hinge(std::exchange(hinge, nullptr));
    physics.destroy_sphere(std::exchange(sphere, nullptr));
    physics.destroy_ghost(std::exchange(ghost, nullptr));
    anchors.clear();
}

// ---- The tick ----

void c_scene_vehicle_component_wheel::steer(mm_physics_scene& physics)
{
    update_steering();
    mm_mat4d steered = hinge_frame_a;
    mat4d_set_rotation(steered, rotation_about(rigid_rotation(*this).columns[2], steering_rotation) *
                                    mat4d_get_rotation(hinge_frame_a));
    physics.set_constraint_hinge_set_frames(hinge, steered, hinge_frame_b);
}

void c_scene_vehicle_component_wheel::update(const c_component_tick& context)
{
    if (!sphere)
        return;
    steer(context.physics);
    context.physics.set_transform_ghost(ghost, sphere->transform);

    // All contacts with one object that lie within the width of the tire are merged.
    struct merged_contact
    {
        mm_physics_scene_object* object;
        mm_vec3 first_normal, normal_sum;
        float depth;
    };
    std::vector<merged_contact> merged;
    const mm_vec3 axle = get_world_direction(unit_axis(definition->settings->constraint_axis));
    for (const mm_physics_ghost_contact& contact : ghost->contacts)
    {
        const mm_vec3 offset = offset_from(*sphere, contact.point);
        if (!contact.other || !contact.other->body || is_part_of_vehicle(*contact.other, context.vehicle_id) ||
            !(std::abs(vec3_dot(axle, offset)) < 0.6f * definition->settings->wheel_radius))
            continue;
        const float depth = -vec3_dot(contact.normal, offset);
        const auto known = std::ranges::find(merged, contact.other, &merged_contact::object);
        if (known == merged.end())
            merged.push_back({contact.other, contact.normal, contact.normal, depth});
        else
        {
            known->normal_sum += contact.normal;
            known->depth = min(known->depth, depth);
        }
    }

    for (contact_anchor& anchor : anchors)
        anchor.is_touched = false;
    c_tire_slip worst_slip;
    for (const merged_contact& contact : merged)
        if (contact.depth < definition->settings->wheel_radius)
            apply_friction(context, *contact.object, vec3_normalized(contact.normal_sum), contact.first_normal,
                           contact.depth, worst_slip);
    std::erase_if(anchors, [](const contact_anchor& anchor) { return !anchor.is_touched; });
    effects.update(context.particles, get_world_position(), worst_slip, 15);
}

void c_scene_vehicle_component_wheel::apply_friction(const c_component_tick& context, mm_physics_scene_object& ground,
                                                     const mm_vec3& normal, const mm_vec3& first_normal, float depth,
                                                     c_tire_slip& worst_slip)
{
    const mm_vec3d point = position_of(*sphere) - to_f64(normal * depth);
    auto record = std::ranges::find(anchors, &ground, &contact_anchor::object);
    if (record == anchors.end())
    {
        record = anchors.insert(record, {.object = &ground});
        record->anchor_local = to_object_space(*sphere, point);
    }
    record->is_touched = true;
    record->point = point;
    record->normal = normal;

    const mm_vec3 tire_velocity = velocity_at(*sphere, point);
    const mm_vec3 slip = limit_length(velocity_at(ground, point) - tire_velocity, 5);
    record->slip = slip - first_normal * vec3_dot(first_normal, slip);
    if (vec3_length_squared(record->slip) > worst_slip.speed_squared)
        worst_slip = {vec3_length_squared(record->slip), point, normal, tire_velocity};

    const mm_vec3 stretch =
        is_on ? limit_length(to_f32(sphere->transform * record->anchor_local - point), 1) : mm_vec3();
    record->anchor = point + to_f64(stretch);
    record->anchor_local = to_object_space(*sphere, record->anchor);
    const float grip = 100 * grip_factor * (definition->settings->revision == 1 ? 0.6f : 0.4f);
    record->force = (stretch + record->slip) * grip;
    const mm_vec3 parking_force = update_parking_force(context, ground, *record);
    if (!g_is_server)
        return;
    context.physics.set_impulse_clamped(sphere, record->force, offset_from(*sphere, point), false, 100,
                                        context.group_mass);
    context.physics.set_impulse_threshold(&context.body_object, record->force * 5 + parking_force, impulse_memory,
                                          offset_from(context.body_object, point), 100, context.group_mass);
    // Without its reaction, the grip would drive a ferry whose deck is aslant, or whose bulwark stops the vehicle.
    if (ground.mass > 0)
        context.physics.set_impulse_clamped(&ground,
                                            record->force * (-6 * get_reaction_share(ground, 6 * grip)) - parking_force,
                                            offset_from(ground, point), false, 100, context.group_mass);
}

// The hinges and contacts of locked wheels yield a little in each physics step, so a heavy vehicle would creep down a
// slope. A damped spring to the ground holds it, up to half of its weight.
mm_vec3 c_scene_vehicle_component_wheel::update_parking_force(const c_component_tick& context,
                                                              const mm_physics_scene_object& ground,
                                                              contact_anchor& contact) const
{
    constexpr float max_speed = 1;
    constexpr float stiffness = 150; // per second squared
    constexpr float damping = 15;    // per second
    constexpr float max_acceleration = 5;
    const auto along_ground = [&](const mm_vec3& vector)
    { return vector - contact.normal * vec3_dot(contact.normal, vector); };
    const mm_vec3 velocity =
        along_ground(velocity_at(context.body_object, contact.point) - velocity_at(ground, contact.point));
    mm_vec3 stretch;
    const bool is_parked = is_on && vec3_length(velocity) < max_speed;
    if (is_parked && contact.is_parked)
        stretch = limit_length(along_ground(to_f32(ground.transform * contact.parked_local - contact.point)),
                               max_acceleration / stiffness);
    contact.is_parked = is_parked;
    contact.parked_local = to_object_space(ground, contact.point + to_f64(stretch));
    if (!is_parked)
        return {};
    // A light object below it would be flung away.
    const float mass = ground.mass > 0 ? min(ground.mass, context.body_object.mass) : context.body_object.mass;
    return limit_length(stretch * stiffness - velocity * damping, max_acceleration) *
           (clamped(grip_factor, 0.0f, 1.0f) * mass / static_cast<float>(wheel_count));
}

void c_scene_vehicle_component_wheel::post_update(const c_component_tick& context)
{
    const float brake = brake_input.value ? 1 : clamped(variable_brake_input.value, 0.0f, 1.0f);
    is_on = brake_input.value && damage == 0;
    wake_if_released(context, brake);
    if (!hinge)
        return;
    const float sense = spin_flip ? -1 : 1;
    const float turned = wrap_once(hinge->get_value() - std::exchange(prev_rotation, hinge->get_value()));
    if (ticks_without_angle > 0)
        --ticks_without_angle;
    else
        rotation_speed = finite_or_zero(turned * ticks_per_second * sense);

    float drive_impulse = 0;
    if (torque_slot.network)
    {
        torque_slot.mass = definition->mass * (definition->settings->revision == 1 ? 0.175f : 0.05f);
        // The hinge drives the car at the speed of its shaft. Without a loss, small errors of Bullet's solver would add
        // up to a speed of 0.1 m/s on level ground.
        constexpr float rolling_resistance = 0.1f; // m/s2
        const float lost_speed = rolling_resistance / (ticks_per_second * definition->settings->wheel_radius);
        rotation_speed -= clamped(rotation_speed, -lost_speed, lost_speed);
        torque_slot.demand = rotation_speed / two_pi; // shafts count revolutions
        rotation_speed = torque_slot.flow * two_pi;
        drive_impulse = 1000 * torque_slot.inertia;
        wake_if_turned(context, brake);
    }
    rotation_speed *= 1 - brake;
    context.physics.set_constraint_hinge_power(hinge, true, sense * rotation_speed,
                                               lerp(drive_impulse, 10000.0f, brake));
}

// ---- Presentation ----

void c_scene_vehicle_component_wheel::build_property_panel(c_property_rows& rows)
{
    c_scene_vehicle_component_extended_base::build_property_panel(rows);
    add_percent_slider(rows, get_localized_text(e_text::grip), grip_factor, 1);
}

void c_scene_vehicle_component_wheel::render(c_mesh_render_list& list, const mm_mat4d& world_transform,
                                             const mm_mat4d& previous_transform,
                                             const c_component_render_options& options)
{
    const mm_mat4d transform =
        sphere ? sphere->transform : world_transform * make_frame({}, definition->constraint_pos_parent);
    const mm_mat4d previous = std::exchange(previous_sphere_transform, transform);
    render_mesh_0(*definition, make_drawing(*this, list, transform, sphere ? previous : transform));
}

void c_scene_vehicle_component_wheel::render_extra(c_mesh_render_list& list, const mm_mat4d& world_transform) const
{
    render_editor_mesh(*definition, list, world_transform);
}

void c_scene_vehicle_component_wheel::draw_debug_overlay(mm_immediate_drawing& drawing, const mm_camera& camera,
                                                         const mm_mat4d& world_transform) const
{
    for (const contact_anchor& record : anchors)
    {
        const auto draw_line = [&](const mm_vec3d& offset, uint32_t color)
        { drawing.draw_line(camera, record.point, record.point + offset, packed_color(color)); };
        draw_marker(drawing, camera, record.point, 0.02, packed_color(0xFF0000FF));
        draw_line(to_f64(record.normal * 0.05f), 0xFF0000FF);
        draw_line(to_f64(record.slip), 0xFFFFFF00);
        draw_line(to_f64(record.force * 0.001f), 0xFFFFFFFF);
        draw_line(record.anchor - record.point, 0xFFFF00FF);
    }
}
