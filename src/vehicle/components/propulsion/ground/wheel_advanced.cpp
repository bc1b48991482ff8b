#include "vehicle/components/propulsion/ground/wheel_advanced.h"

#include "physics/collision_groups.h"
#include "platform/text/text_ids.h"
#include "vehicle/components/propulsion/component_support.h"

using namespace propulsion;

bool c_scene_vehicle_component_wheel_advanced::is_track_wheel() const
{
    return definition->settings->wheel_type != 0;
}

bool c_scene_vehicle_component_wheel_advanced::has_rigid_mount() const
{
    return definition->flags & component_flag_no_suspension;
}

// The limits only matter for sizes that were edited into a file.
float c_scene_vehicle_component_wheel_advanced::get_radius() const
{
    return clamped(definition->settings->wheel_radius - 0.125f + 0.125f * wheel_size, 0.05f, 64.0f);
}

void c_scene_vehicle_component_wheel_advanced::bind_definition_nodes()
{
    c_scene_vehicle_component_wheel_base::bind_definition_nodes();
    axle_horizontal = rotation(1, 1) == 0;
}

void c_scene_vehicle_component_wheel_advanced::serialize(mm_archive& archive,
                                                         const c_vehicle_serialize_context& context)
{
    c_scene_vehicle_component_wheel_base::serialize(archive, context);
    if (context.has_flag(context.design))
    {
        archive.serialize("stiffness_factor", stiffness_factor, 0.4f);
        archive.serialize("damping_factor", damping_factor, 0.11f);
        archive.serialize("tire_type", tire_type, e_tire_type::all_round);
        archive.serialize("wheel_size", wheel_size, 1);
        archive.serialize("tyre_pressure", tyre_pressure, 1);
        if (definition->settings->revision == 1)
        {
            for (float* fraction : {&grip_factor, &stiffness_factor, &damping_factor, &tyre_pressure})
                clamp(*fraction, 0.0f, 1.0f);
            clamp(wheel_size, 0.0f, 8.0f);
        }
    }
    // The damper must not take the whole distance to the ground for movement within one tick.
    if (context.has_flag(context.physics) && sphere && !archive.is_writing())
        contact_distance = get_radius() + get_body_position(definition->constraint_pos_parent).y -
                           static_cast<float>(to_object_space(*body->physics_object, position_of(*sphere)).y);
}

void c_scene_vehicle_component_wheel_advanced::register_update_lists(c_component_update_lists& lists)
{
    for (auto* list : {&lists.update, &lists.post_update, &lists.body_forces})
        list->push_back(this);
}

// ---- The sphere ----

void c_scene_vehicle_component_wheel_advanced::create_physics(mm_physics_scene& physics,
                                                              mm_physics_scene_object& body_object, const mm_vec3&)
{
    const mm_mat3 hub_rotation = rigid_rotation(*this);
    const mm_vec3 hub = get_body_position(definition->constraint_pos_parent);
    const mm_mat4d transform = body_object.transform * make_frame(hub_rotation, hub);
    sphere = physics.create_sphere(mat4d_get_translation(transform), 0.65f * get_radius(), get_moving_mass(),
                                   g_is_server ? collision::sensor | collision::loose : collision::moving,
                                   g_is_server ? collision::everything : 0, !g_is_server);
    owner_record = make_part_record(*this, body_object);
    sphere->owner = &owner_record;
    physics.set_transform(sphere, transform);
    physics.set_friction(sphere, 0.001f);
    physics.set_damping(0, 0.3f, sphere);

    const mm_mat3 z_to_axle = rotation_x(quarter_turn);
    hinge_frame_a = make_frame(hub_rotation * z_to_axle, hub);
    hinge_frame_b = make_frame(z_to_axle);
    if (!g_is_server)
        return physics.set_gravity(0, sphere); // no hinge holds it
    hinge = physics.create_constraint_hinge(&body_object, sphere, hinge_frame_a, hinge_frame_b, true);
    prev_rotation = hinge->get_value();
}

void c_scene_vehicle_component_wheel_advanced::destroy_physics(mm_physics_scene& physics)
{
    if (hinge)
        physics.destroy_constraint_hinge(std::exchange(hinge, nullptr));
    if (sphere)
        physics.destroy_sphere(std::exchange(sphere, nullptr));
}

void c_scene_vehicle_component_wheel_advanced::apply_body_forces(mm_physics_scene& physics, mm_physics_scene_object&,
                                                                 const mm_vec3&)
{
    if (g_is_server && sphere)
        motion.shown_transform = sphere->transform;
}

bool c_scene_vehicle_component_wheel_advanced::collect_physics_objects(std::vector<c_component_motion_part>& parts)
{
    if (sphere)
        parts.push_back({sphere, &motion});
    return sphere;
}

void c_scene_vehicle_component_wheel_advanced::update_physics_object(mm_physics_scene& physics, uint32_t tick)
{
    if (sphere && !g_is_server && motion.has_target)
        motion.smooth_vehicle_body(physics, *sphere, tick);
}

// ---- Presentation ----

void c_scene_vehicle_component_wheel_advanced::build_property_panel(c_property_rows& rows)
{
    c_scene_vehicle_component_extended_base::build_property_panel(rows);
    if (is_track_wheel())
    {
        add_percent_slider(rows, get_localized_text(e_text::grip), grip_factor, 1);
        return add_percent_slider(rows, get_localized_text(e_text::track_tension), tyre_pressure, 1);
    }
    rows.add_dropdown(get_localized_text(e_text::tire_tread), &tire_type,
                      {{1, get_localized_text(e_text::all_round)},
                       {2, get_localized_text(e_text::high_speed)},
                       {0, get_localized_text(e_text::high_grip)}});
    if (!has_rigid_mount())
    {
        add_percent_slider(rows, get_localized_text(e_text::stiffness), stiffness_factor, 1);
        add_percent_slider(rows, get_localized_text(e_text::damping), damping_factor, 1);
    }
    add_percent_slider(rows, get_localized_text(e_text::grip), grip_factor, 1);
    rows.add_slider(get_localized_text(e_text::tire_radius), "%.2f", 0, 2, 0.25f, &wheel_size);
    add_percent_slider(rows, get_localized_text(e_text::tire_pressure), tyre_pressure, 1);
}

// Returns the direction of the body's down axis along the component's z axis, as -1 or 1.
static float get_suspension_sign(const component& wheel)
{
    const int32_t z_up = wheel.rotation(1, 2);
    return z_up != 0 ? static_cast<float>(-z_up) : mirror_signs(wheel).z;
}

mm_mat4d c_scene_vehicle_component_wheel_advanced::get_tire_pose(float spin, float steering, float offset) const
{
    return make_frame(rotation_z(steering) * rotation_y(-spin),
                      definition->constraint_pos_parent + mm_vec3{0, 0, offset * get_suspension_sign(*this)});
}

void c_scene_vehicle_component_wheel_advanced::render_tire(const c_component_drawing& drawing, const mm_mat4d& pose,
                                                           const mm_mat4d& previous_pose) const
{
    const uint32_t tread = static_cast<uint32_t>(tire_type);
    const mm_mat4d scale = make_scale(mirror_signs(*this) * (get_radius() / definition->settings->wheel_radius));
    c_component_drawing tire = drawing;
    tire.world_transform = drawing.world_transform * pose * scale;
    tire.second_transform = drawing.second_transform * previous_pose * scale;
    add_mesh_resource_to_render_list(
        definition->family_meshes->wheel_lod_meshes[!is_track_wheel() && tread < 3 ? tread : 0], tire,
        definition->mirror_flips_winding());
}

// Two parallel wishbones tilt with the hub, and the spring spans from the mount to the end of the lower one. All
// positions are those of the unmirrored definition.
void c_scene_vehicle_component_wheel_advanced::render_suspension(const c_component_drawing& drawing, float offset) const
{
    if (has_rigid_mount())
        return;
    const c_component_family_meshes& meshes = *definition->family_meshes;
    const auto add = [&](const c_component_mesh* mesh, float tilt, const mm_vec3& position)
    {
        const mm_mat4d local = make_scale(mirror_signs(*this)) * make_frame(rotation_x(tilt), position);
        c_component_drawing part = drawing;
        part.world_transform = drawing.world_transform * local;
        part.second_transform = drawing.second_transform * local;
        add_mesh_resource_to_render_list(mesh, part, definition->mirror_flips_winding());
    };
    constexpr float half_voxel = voxel_size / 2;
    const float margin = definition->settings->wheel_wishbone_margin;
    const float arm_length = definition->settings->wheel_wishbone_length - 2 * margin;
    const float drop = offset * get_suspension_sign(*this) * mirror_signs(*this).z;
    const float tilt = std::asin(clamped(drop / arm_length, -1.0f, 1.0f));

    const mm_vec3 lower_pivot = {0, margin - half_voxel,
                                 definition->settings->wheel_wishbone_offset - margin + half_voxel};
    const mm_vec3 upper_pivot = lower_pivot - mm_vec3{0, 0, definition->settings->wheel_suspension_height - 2 * margin};
    const mm_vec3 spring_top = {0, definition->settings->wheel_suspension_offset - half_voxel, upper_pivot.z};
    const mm_vec3 arm_end = lower_pivot + rotation_x(tilt) * mm_vec3{0, arm_length, 0};
    const float spring_tilt = std::atan2(arm_end.z - spring_top.z, arm_end.y - spring_top.y);
    add(meshes.wheel_plate_mesh, 0, {});
    add(meshes.wheel_wishbone_mesh, tilt, lower_pivot);
    add(meshes.wheel_wishbone_mesh, tilt, upper_pivot);
    add(meshes.wheel_sus_base_mesh, spring_tilt, spring_top);
    add(meshes.wheel_sus_spring_mesh, spring_tilt, arm_end);
}

void c_scene_vehicle_component_wheel_advanced::render(c_mesh_render_list& list, const mm_mat4d& world_transform,
                                                      const mm_mat4d& previous_transform,
                                                      const c_component_render_options& options)
{
    const c_component_drawing drawing = make_drawing(*this, list, world_transform, previous_transform);
    const float last_step = rotation_speed * two_pi / ticks_per_second;
    render_tire(drawing, get_tire_pose(prev_rotation, steering_rotation, suspension_offset),
                get_tire_pose(prev_rotation - last_step, steering_rotation, suspension_offset));
    render_suspension(drawing, suspension_offset);
}

void c_scene_vehicle_component_wheel_advanced::render_extra(c_mesh_render_list& list,
                                                            const mm_mat4d& world_transform) const
{
    render_editor_mesh(*definition, list, world_transform);
}

void c_scene_vehicle_component_wheel_advanced::build_static_geometry(c_mesh_render_list& list,
                                                                     const mm_mat4d& world_transform, bool use_outlined,
                                                                     const c_component_colors& colors) const
{
    c_component_drawing drawing = {list, world_transform, world_transform, colors};
    render_static_parts(*definition, drawing, use_outlined);
    drawing.flag_1 = true;
    render_tire(drawing, get_tire_pose(0, 0, 0), get_tire_pose(0, 0, 0));
    render_suspension(drawing, 0);
}

void c_scene_vehicle_component_wheel_advanced::draw_debug_overlay(mm_immediate_drawing& drawing,
                                                                  const mm_camera& camera,
                                                                  const mm_mat4d& world_transform) const
{
    const auto draw_disc = [&](const mm_vec3d& center, mm_color8 color)
    { drawing.draw_disc_solid(camera, world_transform * make_frame(rotation_x(quarter_turn)), center, 0.05f, color); };
    drawing.draw_line(camera, hit_point, hit_point + to_f64(friction_force * 0.001f), packed_color(0xFFFFFF00));
    for (const uint32_t first : {0, 2})
    {
        const mm_color8 color = color8_from_hsv((1 - (first == 0 ? spring_ratio : bump_ratio)) * 0.333f, 1, 1);
        draw_disc(debug_points[first], color);
        draw_disc(debug_points[first + 1], color);
        drawing.draw_line(camera, debug_points[first], debug_points[first + 1], color);
    }
    draw_disc(anchor_world, packed_color(0xFFFF00FF));

    constexpr mm_color8 tire_color = packed_color(0xFF00FFFF);
    const float radius = get_radius();
    const mm_mat4d tire = world_transform * get_tire_pose(prev_rotation, steering_rotation, suspension_offset) *
                          make_frame(rotation_x(quarter_turn));
    drawing.draw_circle(camera, tire, radius, radius, 16, tire_color);
    drawing.draw_line_transformed(camera, tire, {-radius, 0, 0}, {radius, 0, 0}, tire_color);
    drawing.draw_line_transformed(camera, tire, {0, -radius, 0}, {0, radius, 0}, tire_color);
}
