#include "wildlife/creatures/creature.h"

#include <BulletCollision/CollisionShapes/btCapsuleShape.h>

#include "characters/character.h"
#include "characters/skeleton_library.h"
#include "environment/ocean/water_query.h"
#include "foundation/math/random.h"
#include "foundation/math/rigid_transform.h"
#include "physics/physics_ghost_object.h"
#include "physics/physics_scene.h"
#include "platform/role.h"
#include "scene/scene.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/components/crew/seat.h"
#include "wildlife/wildlife_math.h"
#include "world_objects/pseudo_objects/pseudo_object.h"

static constexpr float creature_foot_mass_share = 0.1f;

c_scene_object_creature::c_scene_object_creature(c_pseudo_object& record, const mm_mat4d& placement,
                                                 const c_creature_definition& type, float spawn_scale)
    : c_scene_object(placement),
      owner(record),
      definition(type),
      scale(spawn_scale * type.scale),
      id(record.id),
      random_state(record.id),
      move_target(get_position()),
      physics_user_record{.kind = e_physics_user::creature, .object_id = record.id, .owner = &record}
{
    action_counter = static_cast<uint32_t>(random_lcg_next(random_state)) % 301;
    mode_counter = static_cast<uint32_t>(random_lcg_next(random_state)) % 301;
}

c_scene_object_creature::~c_scene_object_creature() = default;

void c_scene_object_creature::initialise(mm_physics_scene& physics, c_skeleton_library& skeletons)
{
    create_physics(physics);
    skeleton = &skeletons.get(definition.get_seasonal_mesh());
    animation_source = &skeletons.get(get_creature_definition(definition.animation_source_type)->get_seasonal_mesh());
    animation_set.build(*animation_source);
    neck_bone = skeleton->find_bone_index("neck");
    head_bone = skeleton->find_bone_index("head");
    jaw_bone = skeleton->find_bone_index("jaw");
}

// ---- The rig ----

static std::unique_ptr<btConvexShape> make_creature_sensor_shape(int32_t axis, float radius, float length)
{
    if (axis == c_creature_definition::axis_x)
        return std::make_unique<btCapsuleShapeX>(radius, length);
    if (axis == c_creature_definition::axis_z)
        return std::make_unique<btCapsuleShapeZ>(radius, length);
    return std::make_unique<btCapsuleShape>(radius, length);
}

float c_scene_object_creature::get_foot_drop() const
{
    return definition.leg_height * scale + 0.06f + 0.05f * get_radius();
}

void c_scene_object_creature::create_physics(mm_physics_scene& physics)
{
    constexpr int32_t rig_group = collision::creature | collision::strikable | collision::living;
    constexpr int32_t sensor_group = collision::sensor | collision::living;
    constexpr int32_t solid_mask = collision::ray_mask & ~collision::loose;
    const int32_t mask = g_is_server ? solid_mask : 0;
    const int32_t axis = definition.capsule_axis;
    const float radius = get_radius(), length = definition.capsule_length * scale, mass = definition.mass * scale;

    body = physics.create_capsule(get_position(), radius, length, mass, rig_group, mask, /*driven*/ !g_is_server,
                                  /*keep_awake*/ false, axis);
    body->owner = &physics_user_record;
    physics.set_damping(0.1f, 0.95f, body);
    ground_sensor = physics.create_ghost(make_creature_sensor_shape(axis, radius - 0.03f, max(length - 0.05f, 0.0f)),
                                         transform, sensor_group, solid_mask);
    ground_sensor->owner = &physics_user_record;
    physics.set_object_ghost_ignore_collisions(ground_sensor, body, true);
    for (size_t i = 0; i < 2; ++i)
    {
        const double along = (i == 0 ? -0.5 : 0.5) * length;
        foot_pivots[i] = {axis == definition.axis_x ? along : 0, -get_foot_drop(),
                          axis == definition.axis_z ? along : 0};
        feet[i] = physics.create_sphere(transform * foot_pivots[i], 0.95f * radius, creature_foot_mass_share * mass,
                                        rig_group, mask, /*keep_awake*/ false);
        feet[i]->owner = &physics_user_record;
        physics.set_friction(feet[i], 2.5f);
        foot_joints[i] = physics.create_constraint_ball_socket(body, feet[i], foot_pivots[i], {}, true);
        physics.set_object_ghost_ignore_collisions(ground_sensor, feet[i], true);
    }
    physics.set_ignore_collision_check(feet[0], feet[1], true);
    place_at(physics, get_position());
    set_collision_mask(physics, 0);
}

void c_scene_object_creature::destroy_physics(mm_physics_scene& physics)
{
    mm_assert(!seat && !carrier && !held_constraint);
    ragdoll.destroy(physics);
    for (mm_physics_constraint_ball_socket*& joint : foot_joints)
        physics.destroy_constraint_ball_socket(std::exchange(joint, nullptr));
    physics.destroy_ghost(std::exchange(ground_sensor, nullptr));
    physics.destroy_capsule(std::exchange(body, nullptr));
    for (mm_physics_scene_object_sphere*& foot : feet)
        physics.destroy_sphere(std::exchange(foot, nullptr));
}

void c_scene_object_creature::set_collision_mask(mm_physics_scene& physics, int32_t mask)
{
    const bool is_passive = mask & physics_flag_no_contact_response;
    int32_t body_flags = mask;
    if (!carrier && !seat && !g_is_server)
        body_flags |= physics_flag_driven; // also with a ragdoll: Bullet doesn't move a kinematic body to its target
    else if (!carrier && !seat && !ragdoll.empty())
        body_flags |= physics_flag_kinematic;
    const auto set_up = [&](mm_physics_scene_object* part, int32_t flags, float mass)
    {
        physics.set_angular_factor(0, part);
        physics.set_angular_velocity(part, {});
        physics.set_mass(mass, part);
        physics.set_collision_flags(part, flags);
        physics.set_activate(part);
    };
    set_up(body, body_flags, definition.mass * (is_passive ? 0.05f : scale));
    for (mm_physics_scene_object_sphere* const foot : feet)
        set_up(foot, mask, is_passive ? 1e-8f : creature_foot_mass_share * definition.mass * scale);
    drive = e_drive::unset;
}

void c_scene_object_creature::place_ground_sensor(mm_physics_scene& physics, float drop)
{
    mm_mat4d lowered = transform;
    mat4d_get_translation(lowered).y -= drop;
    if (lowered != ground_sensor->transform)
        physics.set_transform_ghost(ground_sensor, lowered);
}

void c_scene_object_creature::place_at(mm_physics_scene& physics, const mm_vec3d& position)
{
    mat4d_get_translation(transform) = position;
    if (!body)
        return;
    physics.set_transform(body, transform);
    physics.set_activate(body);
    if (!g_is_server)
        physics.set_transform_kinematic(body, transform);
    animated_mesh_state.reset();
    for (size_t i = 0; i < 2; ++i)
        physics.set_transform(feet[i], make_rigid_transform(transform * foot_pivots[i], {}));
    place_ground_sensor(physics, get_foot_drop() + 0.04f);
    if (ragdoll.empty())
        return;
    // The ragdoll may lie anywhere within the height of the standing creature.
    mm_vec3d offset = position - ragdoll.get_position();
    offset.y -= clamped<double>(offset.y, -get_radius(), get_radius() + definition.leg_height * scale);
    if (vec3d_dot(offset, offset) > 0.0001)
        ragdoll.move_by(physics, offset);
}

void c_scene_object_creature::clear_velocity(mm_physics_scene& physics)
{
    previous_velocity = velocity = {};
    if (!body)
        return;
    for (mm_physics_scene_object* const part : std::initializer_list<mm_physics_scene_object*>{body, feet[0], feet[1]})
    {
        physics.set_linear_velocity(part, {});
        physics.set_angular_velocity(part, {});
    }
    ragdoll.set_velocity(physics, {});
}

void c_scene_object_creature::set_position(mm_physics_scene& physics, const mm_vec3d& position)
{
    place_at(physics, position);
    clear_velocity(physics);
}

void c_scene_object_creature::set_rotation(mm_physics_scene& physics, const mm_mat3& rotation)
{
    mat4d_set_rotation(transform, rotation);
    place_at(physics, get_position());
}

mm_mat4d c_scene_object_creature::get_transform() const
{
    if (carrier)
    {
        const double size = max(scale, 1.0f);
        return carrier->get_carry_frame() * make_rigid_transform({0, 0.12 * size, 0.1 * size}, {});
    }
    mm_mat4d result = transform;
    if (seat)
    {
        mm_mat4d half_turn;
        mat4d_set_rotation_y(half_turn, pi_f64);
        result = body->transform * half_turn;
    }
    mat4d_get_translation(result) = result * vec3d_init_from_vec3(definition.model_offset * scale);
    return result;
}

mm_mat4d c_scene_object_creature::get_mouth_frame() const
{
    mm_mat4d frame = mat4d_init_from_mat4(jaw_matrix);
    mat4d_get_translation(frame) =
        frame * (mm_vec3d{0, -0.025, -0.1} * scale) + vec3d_init_from_vec3(definition.mouth_offset * scale);
    return make_rigid_transform(frame);
}

// ---- The tick ----

void c_scene_object_creature::end_ragdoll(mm_physics_scene& physics)
{
    if (ragdoll.empty())
        return;
    ragdoll.destroy(physics);
    set_collision_mask(physics, 0);
    clear_velocity(physics);
}

// Rolls the ragdoll over its feet. Otherwise a four-legged body would stay balanced on its legs. The side depends on
// the id, so that it is the same on all machines.
void c_scene_object_creature::topple_ragdoll(mm_physics_scene& physics)
{
    constexpr float speed = 3; // rad/s
    const mm_vec3 spin = get_axis(transform, 2) * (id % 2 == 0 ? speed : -speed);
    const mm_vec3d sole = get_position() - mm_vec3d{0, get_foot_drop() + get_radius(), 0};
    for (const c_ragdoll::link& part : ragdoll.links)
    {
        physics.set_linear_velocity(part.body, vec3_cross(spin, get_offset(sole, part.body->transform.columns[3].xyz)));
        physics.set_angular_velocity(part.body, spin);
    }
}

void c_scene_object_creature::update_ragdoll(mm_physics_scene& physics)
{
    if (alive)
        return end_ragdoll(physics);
    if (ragdoll.empty() && !carrier && !seat)
    {
        c_bone_matrices local, model;
        evaluate_clips(local);
        skeleton->compute_bone_matrices(local, nullptr, model);
        if (ragdoll.build(physics, *skeleton, model, get_transform(), physics_user_record, {.scale = scale}))
        {
            set_collision_mask(physics, physics_flag_no_contact_response);
            topple_ragdoll(physics);
        }
    }
    if (ragdoll.empty())
        return;
    mm_vec3d position = ragdoll.get_position();
    position.y =
        clamped(get_position().y, position.y - get_radius(), position.y + get_radius() + definition.leg_height * scale);
    // A client's body follows the server's snapshots, and takes the ragdoll along when they disagree.
    if (g_is_server)
        place_at(physics, position);
    else if (vec3d_distance_squared(position, get_position()) > 1)
        ragdoll.move_by(physics, get_position() - position);
}

void c_scene_object_creature::environment_step(c_scene& scene)
{
    mm_physics_scene& physics = *scene.physics;
    const c_water_at_point water = get_water_at(get_position(), *scene.ocean, scene.local_vehicles->hulls);
    const float height = static_cast<float>(get_position().y - water.level);
    const float mass = definition.mass * scale;
    on_vehicle = water.hull != nullptr;
    water_level = water.level;
    submersion = get_submerged_share(height, get_radius());

    if (!ragdoll.empty())
    {
        const float strength = ragdoll.float_in_water(physics, water_level, water.velocity, get_radius(), mass);
        if (strength > 0.5f)
            splash.feed(*scene.particle_groups, get_position(), (strength - 2) * 0.25f, strength > 4);
    }
    else if (!seat && !carrier)
    {
        const mm_vec3 drag = (water.velocity - body->linear_velocity) * (2 * submersion);
        const float lift = ((has_flag(creature_is_swimmer) ? 0.35f : 0.4f) * mass + 0.1f) * submersion;
        physics.set_impulse(body, (drag + mm_vec3{0, lift, 0}) * ticks_per_second, {}, true);
        physics.set_damping(0, 0.05f + 0.9f * get_submerged_share(height - 1, 1.6f * get_radius()), body);
        if (lift + drag.y > 0.5f)
            splash.feed(*scene.particle_groups, get_position(), lift + drag.y - 2);
    }
    splash.update(submersion > 0);
}

void c_scene_object_creature::read_motion()
{
    previous_velocity = velocity;
    velocity = body->linear_velocity;
    ground_contact = !ground_sensor->contacts.empty();
}

void c_scene_object_creature::read_back_from_physics(mm_physics_scene& physics)
{
    transform = body->transform;
    if (g_is_server)
    {
        animated_mesh_state.ground = {};
        mm_physics_scene_object* ground = nullptr;
        if (ground_sensor->get_first_contact_object(ground) && ground->owner &&
            ground->owner->kind == e_physics_user::vehicle_body)
            animated_mesh_state.ground = {
                ground->owner->id, ground->owner->index,
                vec3_init_from_vec3d(mat4d_inverse_transform_point(ground->transform, get_position()))};
    }
    place_ground_sensor(physics, definition.leg_height * scale + 0.15f);
    if (held_constraint)
        physics.set_constraint_fixed_set_frames(held_constraint, get_mouth_frame(), {});
    else if (held_object) // a character, which is dragged along on its back
    {
        mm_mat4d lying;
        mat4d_set_rotation_x(lying, -pi_f64 / 2);
        mat4d_get_translation(lying).z = -(definition.capsule_length * scale / 2 + get_radius() + 0.6);
        held_object->as_character()->place(physics, transform * lying);
        held_object->as_character()->set_velocity(physics, body->linear_velocity);
    }
}

void c_scene_object_creature::animation_step()
{
    animation_set.update({.speed = speed,
                          .submersion = submersion,
                          .walk_rate = definition.walk_animation_rate,
                          .run_rate = definition.run_animation_rate,
                          .is_picked_up = carrier != nullptr,
                          .is_happy = alive && behaviour_mode == e_creature_mode::petted,
                          .is_lying = seat && seat->get_pose() == seat->pose_lying,
                          .is_sitting = seat != nullptr,
                          .is_on_ground = ground_contact});
}

void c_scene_object_creature::update(c_scene& scene, mm_network_api& network)
{
    update_ragdoll(*scene.physics);
    environment_step(scene);
    read_motion();
    sound_cooldown = max(sound_cooldown - 1, 0);
    impact_cooldown = max(impact_cooldown - 1, 0);
    settling_ticks = max(settling_ticks - 1, 0);
    if (alive)
    {
        behaviour_step(scene, network);
        head_look_step();
    }
    if (alive || seat || carrier)
        animation_step();
}
