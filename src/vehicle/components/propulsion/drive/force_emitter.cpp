#include "vehicle/components/propulsion/drive/force_emitter.h"

#include "environment/ocean/scene_ocean.h"
#include "environment/particles/particle_groups.h"
#include "platform/text/text_ids.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/body/surrounding_water.h"
#include "vehicle/components/propulsion/component_support.h"
#include "vehicle/components/propulsion/ground/wheel_base.h"

using namespace propulsion;

bool c_scene_vehicle_component_force_emitter::has_flag(uint32_t flag) const
{
    return definition->flags & flag;
}

void c_scene_vehicle_component_force_emitter::set_definition(const c_vehicle_component_definition* new_definition)
{
    definition = new_definition;
    blade_pitch = definition->settings->force_emitter_default_pitch;
}

void c_scene_vehicle_component_force_emitter::bind_definition_nodes()
{
    bind_slot(*this, x_input, 0);
    bind_slot(*this, y_input, 1);
    bind_slot(*this, collective_input, 2);
    bind_slot(*this, torque_slot, 0);
    bind_slot(*this, pass_through_slot, 1);
    link_torque_slots(torque_slot, pass_through_slot);
    for (const uint32_t axis : {0, 2})
        if (definition->force_dir[axis] != 0)
            mirrored = mirror_signs(*this)[axis] < 0;
    active_rotors = 0xFFFFFFFF;
    inflow_speed = 0;
}

void c_scene_vehicle_component_force_emitter::register_slots()
{
    clear_slot_lists();
    for (c_vehicle_logic_slot* slot : {&x_input, &y_input, &collective_input})
        register_logic_slot(*slot);
    register_torque_slot(torque_slot);
    register_torque_slot(pass_through_slot);
}

void c_scene_vehicle_component_force_emitter::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_scene_vehicle_component_extended_base::serialize(archive, context);
    if (context.has_flag(context.design))
    {
        archive.serialize("blade_count", blade_count, 4);
        archive.serialize("blade_pitch", blade_pitch, definition->settings->force_emitter_default_pitch);
        archive.serialize("blade_length", blade_length, 0.5f);
        clamp(blade_count, 2u, 8u);
        clamp(blade_length, 0.0f, 1.0f);
    }
    if (context.has_flag(context.running))
    {
        const uint32_t old_blades = active_rotors;
        archive.serialize("input_value", input_value);
        archive.serialize("collective", collective);
        archive.serialize("folded", folded);
        archive.serialize("x_axis_value", x_input);
        archive.serialize("y_axis_value", y_input);
        archive.serialize("torque_value", torque_slot);
        archive.serialize("torque_value_2", pass_through_slot);
        archive.serialize("prop_rot", prop_rot);
        archive.serialize("prop_vel", prop_vel);
        archive.serialize("render_rotation_vel", render_rotation_vel);
        archive.serialize("active_rotors", active_rotors, 0xFFFFFFFF);
        archive.serialize("rotor_repair_ticks", rotor_repair_ticks);
        rotor_rebuild_requested |= active_rotors != old_blades && !blade_ghosts.empty();
    }
}

void c_scene_vehicle_component_force_emitter::reset()
{
    input_value = {};
    collective = prop_rot = previous_prop_rot = prop_vel = render_rotation_vel = 0;
    folded = false;
}

void c_scene_vehicle_component_force_emitter::bind_neighbours(const c_vehicle_hull& hull, uint32_t, uint32_t)
{
    is_enclosed = find_neighbour_at_offset(hull, definition->settings->compartment_sample_pos) != hull.no_compartment;
}

void c_scene_vehicle_component_force_emitter::bind_sfx_definitions(uint32_t vehicle_id)
{
    bind_sound(*this, air_sound, vehicle_id, "force_emitter");
    bind_sound(*this, water_sounds[0], vehicle_id, "low");
    bind_sound(*this, water_sounds[1], vehicle_id, "mid");
    bind_sound(*this, water_sounds[2], vehicle_id, "high");
}

void c_scene_vehicle_component_force_emitter::release_sfx_definitions()
{
    air_sound.clear();
    for (c_audio_loop_emitter& sound : water_sounds)
        sound.clear();
}

void c_scene_vehicle_component_force_emitter::register_update_lists(c_component_update_lists& lists)
{
    for (auto* list : {&lists.emitters, &lists.update, &lists.post_update, &lists.body_forces, &lists.contacts[0]})
        list->push_back(this);
}

// ---- The tick ----

float c_scene_vehicle_component_force_emitter::get_max_force() const
{
    return definition->settings->force_emitter_max_force *
           (has_blades() ? static_cast<float>(count_active_blades()) * 0.125f : 1);
}

void c_scene_vehicle_component_force_emitter::register_emitters(const c_component_tick& context)
{
    context.emitters.engine_noises.push_back(
        {get_world_position(), std::abs(get_max_force() * prop_vel / 4000), context.vehicle_id});
}

void c_scene_vehicle_component_force_emitter::update(const c_component_tick& context)
{
    if (std::exchange(rotor_rebuild_requested, false) && !blade_ghosts.empty())
        build_rotor(context.physics);
    if (!folded)
    {
        const mm_vec3d position = get_world_position();
        if (has_flag(flag_water) && prop_vel > 1 && !g_is_dedicated_server &&
            position.y < context.ocean.get_surface_height(position))
            emit_droplet_box(context.droplets, 1, get_world_position(definition->settings->particle_offset),
                             get_world_direction(vec3i_to_vec3(definition->settings->particle_direction)) *
                                 definition->settings->particle_speed,
                             get_world_direction(definition->settings->particle_bounds));
        const mm_vec3 medium = has_flag(flag_water) ? mm_vec3() : context.wind;
        inflow_speed =
            vec3_dot(medium - velocity_at(context.body_object, position), get_world_direction(definition->force_dir));
    }
    const int32_t collision_flags = folded ? physics_flag_no_contact_response : 0;
    if (rotor_body && rotor_body->get_collision_flags() != collision_flags)
        context.physics.set_collision_flags(rotor_body, collision_flags);
}

void c_scene_vehicle_component_force_emitter::post_update(const c_component_tick& context)
{
    const mm_vec3d position = get_world_position();
    const float shaft_mass = get_max_force() / 1000;
    if (torque_slot.network)
    {
        if (!folded)
            render_rotation_vel = prop_vel;
        torque_slot.mass = shaft_mass;
        torque_slot.demand = prop_vel;
        prop_vel = torque_slot.flow * (folded ? 0.5f : 1);
    }
    if (folded)
        return air_sound.update(0, false, position, 1, 0);

    if (has_flag(flag_single_input))
        collective = x_input.value;
    else
    {
        input_value = {x_input.value, y_input.value};
        collective = collective_input.value;
    }
    for (float* value : {&input_value.x, &input_value.y, &collective})
        clamp(*value, -1.0f, 1.0f);

    // The blades absorb a fraction of the shaft speed that grows with their load, and turn it into thrust.
    const float speed_factor = definition->settings->force_emitter_rotation_speed;
    // A boat's propeller can be outside of the compartment that its body's center of mass is in.
    const double height =
        position.y - (has_flag(flag_water) ? context.ocean.get_surface_height(position)
                                           : get_surrounding_water_level(*body, position, context.ocean));
    dry_ticks = has_flag(flag_water) && height > 0 ? dry_ticks + 1 : 0;
    prop_vel *= 0.9999f;
    const float pitch = clamped(static_cast<float>(blade_pitch) + collective, -1.0f, 1.0f);
    const float blade_speed =
        two_pi * speed_factor * prop_vel * definition->settings->force_emitter_blade_physics_length * 0.75f;
    const float raw_thrust = (inflow_speed + blade_speed) * pitch *
                             definition->settings->force_emitter_blade_efficiency *
                             static_cast<float>(count_active_blades()) * 0.32f;
    const float load = clamped(0.5f * raw_thrust / shaft_mass, -10.0f, 10.0f) * (height < 0 ? 10 : 1);
    const float absorbed = (1 - 1 / (1 + load * load)) * prop_vel;
    prop_vel -= absorbed;

    const float thrust_sign = mirrored ? -1 : 1;
    if (rotor_hinge)
        context.physics.set_constraint_hinge_power(rotor_hinge, torque_slot.network != nullptr, get_hinge_speed(),
                                                   1000);
    if (g_is_server && !is_enclosed && (has_flag(flag_water) ? height <= 0 : height >= 0))
        apply_thrust(context,
                     thrust_sign * (pitch >= 0 ? 1 : -1) * absorbed * shaft_mass * 1500 *
                         definition->settings->force_emitter_efficiency,
                     raw_thrust);

    previous_prop_rot = prop_rot;
    const float step = render_rotation_vel * speed_factor * (has_flag(flag_water) ? -2 : 0.5f) / ticks_per_second;
    prop_rot = finite_or_zero(std::fmod(prop_rot + step, two_pi));
    update_sounds(context, position);
}

// The cyclic tilts the thrust and moves it away from the hub.
void c_scene_vehicle_component_force_emitter::apply_thrust(const c_component_tick& context, float impulse,
                                                           float raw_thrust) const
{
    constexpr float max_acceleration = 100;
    mm_physics_scene_object& object = context.body_object;
    const mm_vec3 signs = mirror_signs(*this);
    const mm_vec3 cyclic = {input_value.x * signs.x, 0, input_value.y * signs.z};
    const auto offset_of = [&](const mm_vec3& point) { return rotation_of(object) * get_body_position(point); };
    context.physics.set_impulse_threshold(&object, get_world_direction(definition->force_dir + cyclic * 0.4f) * impulse,
                                          impulse_memory, offset_of(cyclic * -4), max_acceleration, context.group_mass);
    wake_if_driven(context.physics, object, impulse, context.group_mass);
    if (!has_flag(flag_reaction_torque))
        return;
    const float drag = min(std::abs(static_cast<float>(blade_pitch) + collective + 0.1f), 1.0f);
    const mm_vec3 couple = get_world_direction({1, 0, 0}) * (drag * raw_thrust * signs.x * signs.y * signs.z * 800);
    for (const float side : {1.0f, -1.0f})
        context.physics.set_impulse_clamped(&object, couple * -side, offset_of({0, 0, side}), false, max_acceleration,
                                            context.group_mass);
}

void c_scene_vehicle_component_force_emitter::update_sounds(const c_component_tick& context, const mm_vec3d& position)
{
    const float speed_factor = definition->settings->force_emitter_rotation_speed;
    if (!has_flag(flag_water))
    {
        const float level = clamped(std::abs(prop_vel) / 10, 0.0f, 1.0f);
        air_sound.update(level, level > 0, position, clamped(std::abs(prop_vel / (speed_factor * 10)), 0.1f, 2.0f), 0);
        return context.emitters.add_audible_emitter(air_sound);
    }
    // Each layer fades in and out over a range of speeds.
    constexpr struct
    {
        float silent_below, full_from, full_to, silent_above, pitch_divisor;
    } layers[] = {{0, 2, 4, 5, 3}, {4, 5, 7, 8, 6}, {7, 8, 120, 200, 9}};
    const float speed = std::abs(render_rotation_vel * speed_factor);
    for (size_t i = 0; i < std::size(layers); ++i)
    {
        const float level = min(inverse_lerp_clamped(speed, layers[i].silent_below, layers[i].full_from),
                                inverse_lerp_clamped(speed, layers[i].silent_above, layers[i].full_to));
        water_sounds[i].update(level * 0.5f, level > 0, position, speed / layers[i].pitch_divisor, 0);
    }
    context.emitters.add_audible_emitter(water_sounds[0]);
}

// ---- Interaction and presentation ----

void c_scene_vehicle_component_force_emitter::use(bool press, const mm_vec3&, bool)
{
    if (press && has_blades())
        folded = !folded;
}

// Returns whether the vehicle also drives on land, where its propeller is dry.
static bool has_wheels(const c_scene_vehicle& vehicle)
{
    const auto is_wheel = [](const c_scene_vehicle_component_dynamic_base* part)
    { return dynamic_cast<const c_scene_vehicle_component_wheel_base*>(part) != nullptr; };
    return std::ranges::any_of(vehicle.bodies, [&](const std::unique_ptr<c_scene_vehicle_body>& each)
                               { return std::ranges::any_of(each->dynamic_components, is_wheel); });
}

mm_string c_scene_vehicle_component_force_emitter::get_tooltip_text(const mm_vec3& point, uint32_t detail) const
{
    mm_string text = c_scene_vehicle_component_extended_base::get_tooltip_text(point, detail);
    if (folded)
        append_fault(text, "Blades folded");
    if (has_blades() && count_active_blades() < blade_count)
        append_fault(text, "Lost blades need repair");
    if (is_enclosed)
        append_fault(text, "Enclosed by the hull");
    constexpr uint32_t aground = 2 * ticks_per_second; // Waves lift a propeller out for less.
    if (dry_ticks > aground && !has_wheels(*body->vehicle))
        append_fault(text, body->vehicle->can_be_returned()
                               ? "Out of the water. If the boat is aground, the map can bring it back. If it floats, "
                                 "place the propeller lower."
                               : "Out of the water");
    if (!torque_slot.network)
        append_fault(text, "Shaft not connected");
    return text;
}

auto c_scene_vehicle_component_force_emitter::list_required_links() const -> std::vector<required_link>
{
    if (blade_pitch != 0)
        return {};
    if (has_flag(flag_single_input))
        return {{&x_input, "Missing Pitch"}};
    return {{&collective_input, "Missing Collective"}};
}

void c_scene_vehicle_component_force_emitter::build_property_panel(c_property_rows& rows)
{
    c_scene_vehicle_component_extended_base::build_property_panel(rows);
    if (has_blades())
    {
        std::vector<c_property_option> counts;
        for (int32_t count = 2; count <= 8; ++count)
            counts.push_back({count, get_localized_text(e_text::two_blades + (count - 2))});
        rows.add_selector(get_localized_text(e_text::blade_count), &blade_count, std::move(counts));
        rows.add_selector(get_localized_text(e_text::blade_pitch), &blade_pitch,
                          {{1, get_localized_text(e_text::positive)}, {0, get_localized_text(e_text::neutral)}});
    }
    if (has_flag(flag_reaction_torque))
        add_percent_slider(rows, get_localized_text(e_text::blade_length), blade_length, 0);
}

// The blade mesh extends from the hub along -x.
void c_scene_vehicle_component_force_emitter::render_at_angle(const c_component_drawing& drawing, float angle,
                                                              float previous_angle) const
{
    const mm_vec3 axis = vec3_normalized(definition->force_dir);
    c_component_drawing hub = drawing;
    hub.world_transform = drawing.world_transform * make_frame(rotation_about(axis, angle));
    hub.second_transform = drawing.second_transform * make_frame(rotation_about(axis, previous_angle));
    render_mesh_0(*definition, hub);

    const mm_vec3 signs = mirror_signs(*this);
    for (uint32_t i = 0; has_blades() && i < blade_count; ++i)
    {
        if (!is_blade_active(i))
            continue;
        const float azimuth =
            two_pi * static_cast<float>(i) / static_cast<float>(blade_count) * signs.x * signs.y * signs.z;
        const mm_vec3 direction = rotation_about(axis, angle) * rotation_y(azimuth) * mm_vec3{-1, 0, 0};
        const float cyclic =
            has_flag(flag_single_input) ? 0 : input_value.x * direction.x + input_value.y * direction.z;
        const float pitch = clamped(static_cast<float>(blade_pitch) + collective + cyclic, -1.0f, 1.0f);
        const mm_mat4d pose =
            make_frame(rotation_y(azimuth)) *
            make_frame(rotation_y(folded ? quarter_turn : 0) * rotation_x(-0.75f * signs.y * signs.z * pitch),
                       {-0.25f * signs.x, definition->force_emitter_blade_height, 0}) *
            make_scale({blade_length * 0.4f + 0.8f, 1, 1});
        c_component_drawing blade = hub;
        blade.world_transform = hub.world_transform * pose;
        blade.second_transform = hub.second_transform * pose;
        render_mesh_1(*definition, blade);
    }
}

void c_scene_vehicle_component_force_emitter::render(c_mesh_render_list& list, const mm_mat4d& world_transform,
                                                     const mm_mat4d& previous_transform,
                                                     const c_component_render_options& options)
{
    const c_component_drawing drawing = make_drawing(*this, list, world_transform, previous_transform);
    const mm_vec3 signs = mirror_signs(*this);
    const float handedness = signs.x * signs.y * signs.z;
    if (!rotor_hinge)
        return render_at_angle(drawing, prop_rot * handedness, previous_prop_rot * handedness);
    const float angle = -rotor_hinge->get_value() * signs.y;
    render_at_angle(drawing, angle, std::exchange(previous_hinge_angle, angle));
}

void c_scene_vehicle_component_force_emitter::render_extra(c_mesh_render_list& list,
                                                           const mm_mat4d& world_transform) const
{
    render_editor_mesh(*definition, list, world_transform);
}

void c_scene_vehicle_component_force_emitter::build_static_geometry(c_mesh_render_list& list,
                                                                    const mm_mat4d& world_transform, bool use_outlined,
                                                                    const c_component_colors& colors) const
{
    const c_component_drawing drawing = {list, world_transform, world_transform, colors};
    render_static_parts(*definition, drawing, use_outlined);
    const float angle = definition->mirror_flips_winding() ? -1 : 1;
    render_at_angle({list, world_transform, world_transform, colors, true}, angle, angle);
}

void c_scene_vehicle_component_force_emitter::draw_debug_overlay(mm_immediate_drawing& drawing, const mm_camera& camera,
                                                                 const mm_mat4d& world_transform) const
{
    const mm_vec3 signs = mirror_signs(*this);
    const mm_vec3 start = mm_vec3{input_value.x * signs.x, 0, input_value.y * signs.z} * -4;
    drawing.draw_line_transformed(camera, world_transform, to_f64(start),
                                  to_f64(start + definition->force_dir * (prop_vel * 0.001f + 0.5f)),
                                  packed_color(0x96FFFF00));
    for (const c_blade_contact& contact : blade_contacts)
        draw_marker(drawing, camera, contact.point, 0.2, color8_from_palette_index(contact.blade));
}
