#include "characters/ragdoll.h"

#include "characters/skeletal_animation.h"
#include "foundation/math/rigid_transform.h"
#include "foundation/math/values.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "physics/physics_user_record.h"

#include <algorithm>
#include <limits>

static mm_physics_scene_object_capsule* create_bone_capsule(mm_physics_scene& physics, const c_skeleton_bone& bone,
                                                            const mm_mat4d& placement, const c_ragdoll_options& options,
                                                            bool is_driven)
{
    const float radius = bone.radius * options.scale, length = bone.length * options.scale;
    const float mass = 2 * pi * radius * (radius * 1.3333f + length);
    mm_physics_scene_object_capsule* const body =
        physics.create_capsule(placement.columns[3].xyz, max(radius, c_ragdoll::min_radius), length, mass,
                               options.group, options.mask, is_driven, /*keep_awake*/ true, /*axis*/ 2);
    physics.set_transform(body, placement);
    physics.set_damping(0.1f, 0.95f, body);
    physics.set_deactivation_time(0.8f, body);
    physics.set_sleeping_thresholds(1.6f, 2.5f, body);
    return body;
}

static mm_physics_constraint* join_bone_capsules(mm_physics_scene& physics, const c_skeleton_bone& bone,
                                                 mm_physics_scene_object& parent, mm_physics_scene_object& child,
                                                 float scale)
{
    // The joint is at the bone's origin. Bullet twists about a frame's x axis, and the capsule lies along y.
    mm_mat4d in_child;
    mat4d_set_rotation_z(in_child, pi_f64 / 2);
    in_child.columns[3].xyz = mat4d_inverse(bone.capsule_frame).columns[3].xyz * scale;
    const mm_mat4d in_parent = mat4d_inverse(parent.transform) * child.transform * in_child;

    mm_physics_constraint* const joint = physics.create_constraint_cone_twist(&parent, &child, in_parent, in_child);
    physics.set_constraint_cone_twist_limits(joint, bone.swing_limit, bone.swing_limit, 2 * bone.twist_limit,
                                             /*softness*/ 0.6f, /*bias*/ 0.2f);
    physics.set_constraint_cone_twist_damping(1, joint);
    return joint;
}

bool c_ragdoll::build(mm_physics_scene& physics, const c_skeletal_animation& skeleton, const c_bone_matrices& model,
                      const mm_mat4d& transform, c_physics_user_record& owner, const c_ragdoll_options& options)
{
    destroy(physics);
    if (skeleton.bones.empty() || !skeleton.bones[0].is_physical)
        return false;

    std::array<int32_t, max_skeleton_bones> link_of_bone;
    link_of_bone.fill(-1);
    for (size_t i = 0; i < skeleton.bones.size(); ++i)
    {
        const c_skeleton_bone& bone = skeleton.bones[i];
        const int32_t parent_link = bone.parent < 0 ? -1 : link_of_bone[static_cast<size_t>(bone.parent)];
        if (!bone.is_physical || (i > 0 && parent_link < 0))
            continue;

        mm_mat4d in_model = mat4d_init_from_mat4(model[i]) * bone.capsule_frame;
        in_model.columns[3].xyz = in_model.columns[3].xyz * options.scale;
        const mm_mat4d placement = make_rigid_transform(transform * in_model);
        link added = {static_cast<int32_t>(i), parent_link,
                      create_bone_capsule(physics, bone, placement, options, options.is_root_driven && i == 0)};
        added.body->owner = &owner;
        if (parent_link >= 0)
            added.joint = join_bone_capsules(physics, bone, *links[static_cast<size_t>(parent_link)].body, *added.body,
                                             options.scale);
        link_of_bone[i] = static_cast<int32_t>(links.size());
        links.push_back(added);
    }
    return true;
}

void c_ragdoll::destroy(mm_physics_scene& physics)
{
    for (const link& part : links)
    {
        if (part.joint)
            physics.destroy_constraint_cone_twist(part.joint);
    }
    for (const link& part : links)
        physics.destroy_capsule(part.body);
    links.clear();
}

void c_ragdoll::move_by(mm_physics_scene& physics, const mm_vec3d& offset)
{
    for (const link& part : links)
    {
        mm_mat4d moved = part.body->transform;
        moved.columns[3].xyz += offset;
        physics.set_transform(part.body, moved);
        if (part.body->get_collision_flags() & physics_flag_driven)
            physics.set_transform_kinematic(part.body, moved);
    }
}

void c_ragdoll::free_stuck_limbs(mm_physics_scene& physics)
{
    constexpr double half_limb = 0.25; // meters
    const auto is_solid = [](const mm_raycast_hit& hit)
    {
        const c_physics_user_record* const owner = hit.object ? hit.object->get_owner() : nullptr;
        return !owner || owner->kind == e_physics_user::none || owner->kind == e_physics_user::vehicle_body;
    };
    double lowest = std::numeric_limits<double>::max();
    for (const link& part : links)
        lowest = min(lowest, part.body->transform.columns[3].xyz.y);
    // Follows the bones over the joint, since a limb may hang over an edge.
    for (const link& part : links)
    {
        if (part.parent_link < 0)
            continue;
        const mm_vec3d& parent = links[static_cast<size_t>(part.parent_link)].body->transform.columns[3].xyz;
        const mm_vec3d& center = part.body->transform.columns[3].xyz;
        const mm_vec3d half = part.body->transform.columns[1].xyz * (part.body->height / 2);
        const bool is_joint_first = vec3d_distance(center - half, parent) < vec3d_distance(center + half, parent);
        const mm_vec3d joint = is_joint_first ? center - half : center + half;
        for (const mm_ray& ray : {mm_ray{parent, joint}, mm_ray{joint, center}})
        {
            mm_ring_queue<mm_raycast_hit> hits;
            physics.raycast_all(ray, hits);
            const auto ground = std::find_if(hits.begin(), hits.end(), is_solid);
            if (ground != hits.end() && (*ground).point.y > lowest)
                return move_by(physics, {0, (*ground).point.y - lowest + half_limb, 0});
        }
    }
}

void c_ragdoll::set_velocity(mm_physics_scene& physics, const mm_vec3& velocity)
{
    for (const link& part : links)
    {
        physics.set_linear_velocity(part.body, velocity);
        physics.set_angular_velocity(part.body, {});
    }
}

void c_ragdoll::hold_at(mm_physics_scene& physics, const mm_vec3d& position)
{
    constexpr double speed = 0.01; // meters per tick, so that the other links follow smoothly
    mm_physics_scene_object& root = *links[0].body;
    const mm_vec3d way = position - get_position();
    mm_mat4d next = root.transform;
    next.columns[3].xyz += way * min(1.0, speed / max(vec3d_length(way), speed));
    physics.set_collision_flags(&root, root.get_collision_flags() | physics_flag_driven);
    physics.set_transform_kinematic(&root, next);
}

void c_ragdoll::release(mm_physics_scene& physics)
{
    if (!links.empty())
        physics.set_collision_flags(links[0].body, links[0].body->get_collision_flags() & ~physics_flag_driven);
}

float c_ragdoll::float_in_water(mm_physics_scene& physics, float water_level, const mm_vec3& water_velocity,
                                float radius, float mass)
{
    constexpr float drag = 8;
    constexpr float lift = 0.3f; // m/s per tick
    if (links.empty())
        return 0;

    const mm_vec3 push = (water_velocity - links[0].body->linear_velocity) * drag + mm_vec3{0, lift * mass, 0};
    const auto get_submersion = [&](const link& part)
    {
        return clamped(0.5f + (water_level - static_cast<float>(part.body->transform.columns[3].xyz.y)) / radius, 0.0f,
                       1.0f);
    };
    for (const link& part : links)
    {
        const float submersion = get_submersion(part);
        physics.set_impulse(part.body, push * (ticks_per_second * submersion * part.body->mass / mass), {},
                            /*wake*/ submersion > 0.1f);
    }
    return 4 * get_submersion(links[0]) * push.y * links[0].body->mass / mass;
}

void c_ragdoll::get_pose(const c_skeletal_animation& skeleton, const mm_mat4d& transform, c_bone_matrices& local) const
{
    for (size_t i = 0; i < skeleton.bones.size(); ++i)
        local[i] = skeleton.bones[i].rest;

    const auto get_bone_transform = [&](const link& part)
    { return part.body->transform * mat4d_inverse(skeleton.bones[static_cast<size_t>(part.bone)].capsule_frame); };
    for (const link& part : links)
    {
        const bool is_root = part.parent_link < 0;
        const mm_mat4d parent = is_root ? transform : get_bone_transform(links[static_cast<size_t>(part.parent_link)]);
        mm_mat4 relative = mat4_init_from_mat4d(mat4d_inverse(parent) * get_bone_transform(part));
        if (!is_root)
        {
            mat4_copy_rotation(local[static_cast<size_t>(part.bone)], relative); // a stretched joint isn't drawn
            continue;
        }
        for (uint32_t axis = 0; axis < 3; ++axis) // the parent may be scaled
            relative.columns[axis].xyz = vec3_normalized(relative.columns[axis].xyz);
        local[static_cast<size_t>(part.bone)] = relative;
    }
}

const mm_vec3d& c_ragdoll::get_position() const
{
    return links[0].body->transform.columns[3].xyz;
}
