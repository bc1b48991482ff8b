// The physical rotor: a ghost per blade that detects what it strikes, and a hinged rigid body with a box per blade.
#include "vehicle/components/propulsion/drive/force_emitter.h"

#include "physics/collision_groups.h"
#include "physics/physics_ghost_object.h"
#include "vehicle/components/propulsion/component_support.h"

using namespace propulsion;

static constexpr float blade_half_thickness = 0.0625f;
static constexpr float blade_root_radius = 0.25f;
static constexpr float full_rotor_mass = 10;
static constexpr uint32_t flag_has_physics = 1; // a propeller has none

bool c_scene_vehicle_component_force_emitter::has_blades() const
{
    return definition->mesh_1->loaded;
}

uint32_t c_scene_vehicle_component_force_emitter::count_active_blades() const
{
    return static_cast<uint32_t>(std::popcount(active_rotors & ((1u << blade_count) - 1)));
}

// The limits only matter for settings that were edited into a file.
float c_scene_vehicle_component_force_emitter::get_blade_length() const
{
    return clamped((blade_length * 0.4f + 0.8f) * definition->settings->force_emitter_blade_physics_length, 0.01f,
                   64.0f);
}

static mm_mat3 get_blade_rotation(uint32_t blade, uint32_t count)
{
    return rotation_y(two_pi * static_cast<float>(blade) / static_cast<float>(count));
}

mm_vec3 c_scene_vehicle_component_force_emitter::get_blade_center(uint32_t blade) const
{
    return get_blade_rotation(blade, blade_count) *
           mm_vec3{-(get_blade_length() / 2 + blade_root_radius), definition->force_emitter_blade_height, 0};
}

float* c_scene_vehicle_component_force_emitter::get_vehicle_link_value()
{
    rotor_mass = full_rotor_mass;
    return &rotor_mass;
}

bool c_scene_vehicle_component_force_emitter::has_rotor_body() const
{
    return has_flag(flag_has_physics) && !has_flag(flag_no_rotor_body);
}

float c_scene_vehicle_component_force_emitter::get_moving_mass() const
{
    return has_rotor_body() ? full_rotor_mass : 0;
}

void c_scene_vehicle_component_force_emitter::create_physics(mm_physics_scene& physics,
                                                             mm_physics_scene_object& body_object, const mm_vec3&)
{
    blade_ghost_record = rotor_body_record = make_part_record(*this, body_object);
    rotor_body_record.kind = e_physics_user::component;
    rotor_body_record.owner = rotor_body_record.link;

    const float half_length = get_blade_length() / 2;
    const mm_mat4d hub = body_object.transform * make_frame(rigid_rotation(*this), get_body_position());
    for (uint32_t i = 0; i < blade_count; ++i)
    {
        mm_physics_ghost_object* const ghost =
            create_box_ghost(physics, hub * make_frame(get_blade_rotation(i, blade_count), get_blade_center(i)),
                             {half_length, blade_half_thickness, min(1.0f, half_length) / 2});
        ghost->owner = &blade_ghost_record;
        blade_ghosts.push_back(ghost);
    }
    build_rotor(physics);
}

uint32_t c_scene_vehicle_component_force_emitter::get_physics_object_count() const
{
    return has_flag(flag_has_physics) ? blade_count + has_rotor_body() : 0;
}

void c_scene_vehicle_component_force_emitter::destroy_physics(mm_physics_scene& physics)
{
    for (mm_physics_ghost_object* ghost : std::exchange(blade_ghosts, {}))
        physics.destroy_ghost(ghost);
    blade_contacts.clear();
    destroy_rotor(physics);
}

void c_scene_vehicle_component_force_emitter::destroy_rotor(mm_physics_scene& physics)
{
    if (rotor_hinge)
        physics.destroy_constraint_hinge(std::exchange(rotor_hinge, nullptr));
    if (rotor_body)
        physics.destroy_compound_shape(std::exchange(rotor_body, nullptr));
}

void c_scene_vehicle_component_force_emitter::build_rotor(mm_physics_scene& physics)
{
    if (has_flag(flag_no_rotor_body))
        return;
    const float angle = rotor_hinge ? rotor_hinge->get_value() : 0;
    destroy_rotor(physics);
    if (count_active_blades() == 0)
        return;

    rotor_centroid = {};
    for (uint32_t i = 0; i < blade_count; ++i)
        if (is_blade_active(i))
            rotor_centroid += get_blade_center(i) / static_cast<float>(1 + count_active_blades());
    constexpr int32_t server_mask = collision::default_mask & ~collision::rotor;
    rotor_body = physics.create_compound_shape(
        get_world_position(), rotor_mass, g_is_server ? collision::rotor : collision::driven,
        g_is_server ? server_mask : collision::driven | collision::loose, false, !g_is_server);
    for (uint32_t i = 0; i < blade_count; ++i)
        if (is_blade_active(i))
            rotor_body->add_child_box(
                make_frame(get_blade_rotation(i, blade_count), get_blade_center(i) - rotor_centroid),
                get_blade_length() / 2, blade_half_thickness, 0.25f);
    rotor_body->owner = &rotor_body_record;
    physics.set_gravity(rotor_gravity, rotor_body);
    place_rotor(physics, angle);

    if (g_is_server)
    {
        const mm_mat3 z_to_y = rotation_x(-quarter_turn);
        rotor_hinge = physics.create_constraint_hinge(body->physics_object, rotor_body,
                                                      make_frame(rigid_rotation(*this) * z_to_y, get_body_position()),
                                                      make_frame(z_to_y, -rotor_centroid), true);
        rotor_hinge->value = angle;
    }
    previous_hinge_angle = 0;
    for (mm_physics_ghost_object* ghost : blade_ghosts)
        physics.set_object_ghost_ignore_collisions(ghost, rotor_body, true);
}

float c_scene_vehicle_component_force_emitter::get_hinge_speed() const
{
    const mm_vec3 signs = mirror_signs(*this);
    return -render_rotation_vel * (mirrored ? -1 : 1) * definition->settings->force_emitter_rotation_speed * signs.x *
           signs.z;
}

// Puts the rotor body where its hinge holds it, moving with the vehicle body and spinning. If it stood still, its motor
// would jerk the vehicle round. A hinge's angle grows when its second body turns in the negative sense.
void c_scene_vehicle_component_force_emitter::place_rotor(mm_physics_scene& physics, float hinge_angle) const
{
    const mm_physics_scene_object& body_object = *body->physics_object;
    const mm_mat3 turned = rigid_rotation(*this) * rotation_y(-hinge_angle);
    physics.set_transform(rotor_body,
                          body_object.transform * make_frame(turned, get_body_position() + turned * rotor_centroid));
    if (!g_is_server)
        return physics.set_linear_velocity(rotor_body, velocity_at(body_object, position_of(*rotor_body)));
    const mm_mat3 to_world = rotation_of(body_object);
    const mm_vec3 spin = to_world * (rigid_rotation(*this) * mm_vec3{0, folded ? 0 : -get_hinge_speed(), 0});
    physics.set_linear_velocity(rotor_body, velocity_at(body_object, position_of(*rotor_body)) +
                                                vec3_cross(spin, to_world * (turned * rotor_centroid)));
    physics.set_angular_velocity(rotor_body, body_object.angular_velocity + spin);
}

mm_physics_scene_object* c_scene_vehicle_component_force_emitter::get_own_physics_object() const
{
    return rotor_body;
}

void c_scene_vehicle_component_force_emitter::move_physics_parts(mm_physics_scene& physics, const mm_mat4d& delta)
{
    if (rotor_body)
        place_rotor(physics, rotor_hinge ? rotor_hinge->get_value() : 0);
    for (mm_physics_ghost_object* ghost : blade_ghosts)
        physics.set_transform_ghost(ghost, delta * ghost->transform);
}

void c_scene_vehicle_component_force_emitter::apply_body_forces(mm_physics_scene& physics, mm_physics_scene_object&,
                                                                const mm_vec3&)
{
    blade_contacts.clear();
    const mm_vec3 signs = mirror_signs(*this);
    const float handedness = signs.x * signs.y * signs.z;
    // Nothing else holds a client's rotor body.
    if (rotor_body && !rotor_hinge)
        place_rotor(physics, -prop_rot * handedness);
    if (folded || blade_ghosts.empty())
        return;

    const mm_mat4d hub = body->physics_object->transform * make_frame(rigid_rotation(*this), get_body_position());
    const mm_mat4d to_blade =
        make_frame({}, {get_blade_length() / 2 + blade_root_radius, definition->force_emitter_blade_height, 0});
    for (uint32_t i = 0; i < blade_ghosts.size(); ++i)
    {
        for (const mm_physics_ghost_contact& contact : blade_ghosts[i]->contacts)
            if (contact.other && std::abs(render_rotation_vel) > 0.0001f)
                blade_contacts.push_back({contact.point, i, contact.other,
                                          rotor_body ? velocity_at(*rotor_body, contact.point) : mm_vec3()});

        const float azimuth = two_pi * static_cast<float>(i) / static_cast<float>(blade_count);
        const mm_mat3 turn = rotor_hinge ? rotation_about(vec3_normalized(definition->force_dir),
                                                          azimuth - rotor_hinge->get_value() * signs.y + pi)
                                         : rotation_y((prop_rot + azimuth) * handedness + pi);
        physics.set_transform_ghost(blade_ghosts[i], hub * make_frame(turn) * to_blade);
    }
}

void c_scene_vehicle_component_force_emitter::collect_contacts(std::vector<c_component_contact>& contacts) const
{
    for (const c_blade_contact& contact : blade_contacts)
        if (is_blade_active(contact.blade))
            contacts.push_back({contact.object, prop_vel});
}

// ---- Damage ----

bool c_scene_vehicle_component_force_emitter::break_blade_at(mm_physics_scene& physics, const mm_vec3& local_hit,
                                                             mm_mat4d& out_rotor_transform)
{
    const mm_vec3 from_hub = local_hit + rotor_centroid;
    if (!rotor_body || !(vec3_length(from_hub) >= 0.0001f))
        return false;
    // Blade 0 points along -x, and the others follow in the positive sense about y.
    const float count = static_cast<float>(blade_count);
    const int32_t nearest = round_to_int_f32(std::atan2(from_hub.z, -from_hub.x) / two_pi * count + count);
    const uint32_t blade = static_cast<uint32_t>(nearest) % blade_count;
    if (!is_blade_active(blade))
        return false;
    out_rotor_transform = rotor_body->transform;
    active_rotors &= ~(1u << blade);
    build_rotor(physics);
    return true;
}

bool c_scene_vehicle_component_force_emitter::lacks_blade() const
{
    return has_blades() && static_cast<uint32_t>(std::countr_one(active_rotors)) < blade_count;
}

bool c_scene_vehicle_component_force_emitter::repair_blade_step()
{
    constexpr uint32_t steps_per_blade = 5;
    if (damage != 0 || !lacks_blade() || ++rotor_repair_ticks < steps_per_blade)
        return false;
    rotor_repair_ticks = 0;
    active_rotors |= active_rotors + 1; // the first missing one
    rotor_rebuild_requested = true;
    return true;
}
