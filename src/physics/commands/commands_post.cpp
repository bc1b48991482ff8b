// The operations that post commands: each updates the cached fields immediately and queues one record.
#include <BulletCollision/CollisionShapes/btConvexShape.h>

#include "foundation/math/values.h"
#include "physics/commands/commands.h"
#include "physics/library/finite_values.h"
#include "physics/library/physics_scene_library.h"
#include "physics/shapes/physics_mesh_data.h"

namespace
{

// Clears the owner first, because it may be destroyed before the command is applied.
template <class record, class object> void post_destroy(mm_physics_scene& physics, object* target)
{
    target->owner = nullptr;
    physics.post(record{target});
}

template <class record, class object> object* post_create(mm_physics_scene& physics, std::unique_ptr<object> owned)
{
    object* created = owned.get();
    physics.post(record{std::move(owned)});
    return created;
}

std::unique_ptr<mm_physics_constraint> make_constraint(mm_physics_scene_object* object_a,
                                                       mm_physics_scene_object* object_b, const mm_mat4d& frame_a,
                                                       const mm_mat4d& frame_b, bool disable_collisions)
{
    auto constraint = std::make_unique<mm_physics_constraint>();
    constraint->object_a = object_a;
    constraint->object_b = object_b;
    constraint->disable_collisions = disable_collisions;
    constraint->frame_a = frame_a;
    constraint->frame_b = frame_b;
    return constraint;
}

// Returns a finite vector no longer than maximum * divisor, for any input.
mm_vec3 clamp_impulse(const mm_vec3& impulse, float maximum, float divisor)
{
    mm_vec3 v = finite_part(impulse / divisor);
    if (vec3_length_squared(v) > maximum * maximum)
        v = vec3_normalized(v) * maximum;
    return finite_part(v * divisor);
}

} // namespace

// ---- objects ----

mm_physics_scene_object_box* mm_physics_scene::create_box(const mm_vec3d& position, const mm_vec3& half_extents,
                                                          float mass, int32_t group, int32_t mask, bool driven,
                                                          bool keep_awake)
{
    return post_create<event_create_box>(*this, std::make_unique<mm_physics_scene_object_box>(
                                                    position, half_extents, mass, group, mask, driven, keep_awake));
}

void mm_physics_scene::destroy_box(mm_physics_scene_object_box* object)
{
    post_destroy<event_destroy_box>(*this, object);
}

mm_physics_scene_object_cylinder* mm_physics_scene::create_cylinder(const mm_vec3d& position, float height,
                                                                    float radius, float mass, int32_t group,
                                                                    int32_t mask, bool driven, int32_t axis)
{
    return post_create<event_create_cylinder>(*this, std::make_unique<mm_physics_scene_object_cylinder>(
                                                         position, height, radius, mass, group, mask, driven, axis));
}

void mm_physics_scene::destroy_cylinder(mm_physics_scene_object_cylinder* object)
{
    post_destroy<event_destroy_cylinder>(*this, object);
}

mm_physics_scene_object_sphere* mm_physics_scene::create_sphere(const mm_vec3d& position, float radius, float mass,
                                                                int32_t group, int32_t mask, bool keep_awake)
{
    return post_create<event_create_sphere>(
        *this, std::make_unique<mm_physics_scene_object_sphere>(position, radius, mass, group, mask, keep_awake));
}

void mm_physics_scene::destroy_sphere(mm_physics_scene_object_sphere* object)
{
    post_destroy<event_destroy_sphere>(*this, object);
}

mm_physics_scene_object_capsule* mm_physics_scene::create_capsule(const mm_vec3d& position, float radius, float height,
                                                                  float mass, int32_t group, int32_t mask, bool driven,
                                                                  bool keep_awake, int32_t axis)
{
    return post_create<event_create_capsule>(
        *this, std::make_unique<mm_physics_scene_object_capsule>(position, radius, height, mass, group, mask, driven,
                                                                 keep_awake, axis));
}

void mm_physics_scene::destroy_capsule(mm_physics_scene_object_capsule* object)
{
    post_destroy<event_destroy_capsule>(*this, object);
}

mm_physics_scene_object_capsule* mm_physics_scene::create_capsule_tree(const mm_vec3d& position, float radius,
                                                                       float height, float mass, int32_t group,
                                                                       int32_t mask)
{
    return post_create<event_create_capsule_tree>(
        *this, std::make_unique<mm_physics_scene_object_capsule>(position, radius, height, mass, group, mask, false,
                                                                 false, 0));
}

void mm_physics_scene::destroy_capsule_tree(mm_physics_scene_object_capsule* object)
{
    post_destroy<event_destroy_capsule_tree>(*this, object);
}

mm_physics_scene_object_convex_mesh*
mm_physics_scene::create_convex_mesh(std::unique_ptr<mm_physics_scene_object_convex_mesh> object)
{
    return post_create<event_create_convex_mesh>(*this, std::move(object));
}

void mm_physics_scene::destroy_convex_mesh(mm_physics_scene_object_convex_mesh* object)
{
    post_destroy<event_destroy_convex_mesh>(*this, object);
}

mm_physics_scene_object_compound_shape* mm_physics_scene::create_compound_shape(const mm_vec3d& position, float mass,
                                                                                int32_t group, int32_t mask,
                                                                                bool driven, bool keep_awake)
{
    auto object = std::make_unique<mm_physics_scene_object_compound_shape>(position, mass, group, mask);
    mm_physics_scene_object_compound_shape* created = object.get();
    post(event_create_compound_shape{std::move(object), driven, keep_awake});
    return created;
}

void mm_physics_scene::destroy_compound_shape(mm_physics_scene_object_compound_shape* object)
{
    post_destroy<event_destroy_compound_shape>(*this, object);
}

mm_physics_mesh_data* mm_physics_scene::add_triangle_mesh_set(std::unique_ptr<mm_physics_mesh_data> set)
{
    set->owns_mesh_objects = false;
    for (mm_physics_scene_object_triangle_mesh* object : set->mesh_objects)
        post(event_create_triangle_mesh_prebuilt{std::unique_ptr<mm_physics_scene_object_triangle_mesh>(object)});
    return triangle_mesh_sets.push_back(std::move(set)).get();
}

bool mm_physics_scene::remove_triangle_mesh_set(mm_physics_mesh_data* set)
{
    for (uint32_t i = 0; i < triangle_mesh_sets.count(); ++i)
    {
        if (triangle_mesh_sets[i].get() != set)
            continue;
        for (mm_physics_scene_object_triangle_mesh* object : set->mesh_objects)
            post_destroy<event_destroy_triangle_mesh>(*this, object);
        triangle_mesh_sets.remove_at(i);
        return true;
    }
    return false;
}

// ---- ropes and ghosts ----

mm_physics_rope* mm_physics_scene::create_rope(const mm_vec3d& from, const mm_vec3& from_velocity, const mm_vec3d& to,
                                               const mm_vec3& to_velocity, int32_t segments, float mass,
                                               mm_ring_queue<mm_physics_rope_anchor> anchors, float length)
{
    auto rope = std::make_unique<mm_physics_rope>();
    rope->create_soft_body(bullet->world_info, finite_part(from), finite_part(from_velocity), finite_part(to),
                           finite_part(to_velocity), segments, std::isnormal(mass) ? mass : rope->mass,
                           finite_or_zero(length));
    rope->anchors = std::move(anchors);
    return post_create<event_create_rope>(*this, std::move(rope));
}

void mm_physics_scene::destroy_rope(mm_physics_rope* rope)
{
    post(event_destroy_rope{rope});
}

mm_physics_ghost_object* mm_physics_scene::create_ghost(std::unique_ptr<btConvexShape> shape, const mm_mat4d& transform,
                                                        int32_t group, int32_t mask)
{
    auto ghost = std::make_unique<mm_physics_ghost_object>(std::move(shape));
    mm_physics_ghost_object* created = ghost.get();
    created->transform = finite_or_identity(transform);
    post(event_create_ghost{std::move(ghost), group, mask});
    return created;
}

void mm_physics_scene::destroy_ghost(mm_physics_ghost_object* ghost)
{
    post_destroy<event_destroy_ghost>(*this, ghost);
}

// ---- joints ----

mm_physics_constraint* mm_physics_scene::create_constraint_fixed(mm_physics_scene_object* object_a,
                                                                 mm_physics_scene_object* object_b,
                                                                 const mm_mat4d& frame_a, const mm_mat4d& frame_b,
                                                                 bool disable_collisions)
{
    return post_create<event_create_constraint_fixed>(
        *this, make_constraint(object_a, object_b, frame_a, frame_b, disable_collisions));
}

void mm_physics_scene::destroy_constraint_fixed(mm_physics_constraint* constraint)
{
    post(event_destroy_constraint_fixed{constraint});
}

mm_physics_constraint_ball_socket* mm_physics_scene::create_constraint_ball_socket(mm_physics_scene_object* object_a,
                                                                                   mm_physics_scene_object* object_b,
                                                                                   const mm_vec3d& pivot_a,
                                                                                   const mm_vec3d& pivot_b,
                                                                                   bool disable_collisions)
{
    auto constraint = std::make_unique<mm_physics_constraint_ball_socket>();
    constraint->object_a = object_a;
    constraint->object_b = object_b;
    constraint->disable_collisions = disable_collisions;
    constraint->pivot_a = pivot_a;
    constraint->pivot_b = pivot_b;
    return post_create<event_create_constraint_ball_socket>(*this, std::move(constraint));
}

void mm_physics_scene::destroy_constraint_ball_socket(mm_physics_constraint_ball_socket* constraint)
{
    post(event_destroy_constraint_ball_socket{constraint});
}

mm_physics_constraint* mm_physics_scene::create_constraint_cone_twist(mm_physics_scene_object* object_a,
                                                                      mm_physics_scene_object* object_b,
                                                                      const mm_mat4d& frame_a, const mm_mat4d& frame_b)
{
    return post_create<event_create_constraint_cone_twist>(*this,
                                                           make_constraint(object_a, object_b, frame_a, frame_b, true));
}

void mm_physics_scene::destroy_constraint_cone_twist(mm_physics_constraint* constraint)
{
    post(event_destroy_constraint_cone_twist{constraint});
}

mm_physics_constraint* mm_physics_scene::create_constraint_slider(mm_physics_scene_object* object_a,
                                                                  mm_physics_scene_object* object_b,
                                                                  const mm_mat4d& frame_a, const mm_mat4d& frame_b,
                                                                  bool disable_collisions)
{
    return post_create<event_create_constraint_slider>(
        *this, make_constraint(object_a, object_b, frame_a, frame_b, disable_collisions));
}

void mm_physics_scene::destroy_constraint_slider(mm_physics_constraint* constraint)
{
    post(event_destroy_constraint_slider{constraint});
}

mm_physics_constraint* mm_physics_scene::create_constraint_hinge(mm_physics_scene_object* object_a,
                                                                 mm_physics_scene_object* object_b,
                                                                 const mm_mat4d& frame_a, const mm_mat4d& frame_b,
                                                                 bool disable_collisions)
{
    return post_create<event_create_constraint_hinge>(
        *this, make_constraint(object_a, object_b, frame_a, frame_b, disable_collisions));
}

void mm_physics_scene::destroy_constraint_hinge(mm_physics_constraint* constraint)
{
    post(event_destroy_constraint_hinge{constraint});
}

// ---- settings of bodies ----

void mm_physics_scene::set_transform(mm_physics_scene_object* object, const mm_mat4d& transform)
{
    if (is_finite_transform(transform))
        object->transform = transform;
    post(event_set_transform{object, transform});
}

void mm_physics_scene::move_by(mm_physics_scene_object* object, const mm_vec3d& way)
{
    if (way == mm_vec3d()) // otherwise a resting body would wake
        return;
    mm_mat4d moved = object->transform;
    mat4d_get_translation(moved) += way;
    set_transform(object, moved);
}

void mm_physics_scene::set_transform_kinematic(mm_physics_scene_object* object, const mm_mat4d& transform)
{
    post(event_set_transform_kinematic{object, transform});
}

void mm_physics_scene::set_transform_ghost(mm_physics_ghost_object* ghost, const mm_mat4d& transform)
{
    if (is_finite_transform(transform))
        ghost->transform = transform;
    post(event_set_transform_ghost{ghost, transform});
}

void mm_physics_scene::set_friction(mm_physics_scene_object* object, float friction)
{
    post(event_set_friction{object, friction});
}

void mm_physics_scene::set_collision_flags(mm_physics_scene_object* object, int32_t flags)
{
    object->collision_flags = flags;
    post(event_set_collision_flags{object, flags});
}

void mm_physics_scene::set_collision_masks(mm_physics_scene_object* object, int32_t group, int32_t mask)
{
    post(event_set_collision_masks{object, group, mask});
}

void mm_physics_scene::set_overlap_group(mm_physics_scene_object* object, int32_t overlap_group)
{
    object->overlap_group = overlap_group;
    post(event_set_overlap_group{object, overlap_group});
}

void mm_physics_scene::set_ccd(mm_physics_scene_object* object, float swept_sphere_radius)
{
    constexpr float motion_threshold = 0.08f; // meters in one substep
    post(event_set_ccd{object, motion_threshold, swept_sphere_radius});
}

void mm_physics_scene::set_linear_velocity(mm_physics_scene_object* object, const mm_vec3& velocity)
{
    object->linear_velocity = finite_part(velocity);
    post(event_set_linear_velocity{object, velocity});
}

void mm_physics_scene::set_angular_velocity(mm_physics_scene_object* object, const mm_vec3& velocity)
{
    object->angular_velocity = finite_part(velocity);
    object->is_asleep = false; // the command wakes the body
    post(event_set_angular_velocity{object, velocity});
}

void mm_physics_scene::set_impulse(mm_physics_scene_object* object, const mm_vec3& impulse,
                                   const mm_vec3& relative_position, bool wake)
{
    if (impulse != mm_vec3{})
        post(event_set_impulse{object, impulse, relative_position, wake});
}

void mm_physics_scene::set_impulse_clamped(mm_physics_scene_object* object, const mm_vec3& impulse,
                                           const mm_vec3& relative_position, bool wake, float maximum, float divisor)
{
    post(event_set_impulse{object, clamp_impulse(impulse, maximum, divisor), relative_position, wake});
}

void mm_physics_scene::set_impulse_threshold(mm_physics_scene_object* object, const mm_vec3& impulse,
                                             const mm_shared_ptr<mm_vec3>& memory, const mm_vec3& relative_position,
                                             float maximum, float divisor)
{
    post(event_set_impulse_threshold{object, clamp_impulse(impulse, maximum, divisor), memory, relative_position});
}

void mm_physics_scene::set_torque(mm_physics_scene_object* object, const mm_vec3& torque)
{
    post(event_set_torque{object, torque});
}

void mm_physics_scene::set_damping(float linear, float angular, mm_physics_scene_object* object)
{
    if (linear == object->linear_damping && angular == object->angular_damping)
        return;
    object->linear_damping = linear;
    object->angular_damping = angular;
    post(event_set_damping{object});
}

void mm_physics_scene::set_gravity(float gravity, mm_physics_scene_object* object)
{
    object->gravity = finite_or_zero(gravity);
    post(event_set_gravity{object, gravity});
}

void mm_physics_scene::set_mass(float mass, mm_physics_scene_object* object)
{
    object->mass = mass;
    object->inverse_mass = mass > 0 ? 1 / mass : 0;
    post(event_set_mass{object});
}

void mm_physics_scene::set_active(mm_physics_scene_object* object)
{
    post(event_set_active{object});
}

void mm_physics_scene::set_activate(mm_physics_scene_object* object)
{
    object->is_asleep = false;
    post(event_set_activate{object});
}

void mm_physics_scene::put_to_sleep(mm_physics_scene_object* object)
{
    object->linear_velocity = object->angular_velocity = {};
    object->is_asleep = true;
    post(event_put_to_sleep{object});
}

void mm_physics_scene::set_activate_threshold(float value, mm_physics_scene_object* object,
                                              const mm_shared_ptr<float>& memory)
{
    post(event_set_activate_threshold{object, value, memory});
}

void mm_physics_scene::set_deactivation_time(float time, mm_physics_scene_object* object)
{
    post(event_set_deactivation_time{object, time});
}

void mm_physics_scene::set_sleeping_thresholds(float linear, float angular, mm_physics_scene_object* object)
{
    post(event_set_sleeping_thresholds{object, linear, angular});
}

void mm_physics_scene::set_angular_factor(float factor, mm_physics_scene_object* object)
{
    post(event_set_angular_factor{object, factor});
}

void mm_physics_scene::set_angular_factor_axes(mm_physics_scene_object* object, const mm_vec3& factors)
{
    post(event_set_angular_factor_axes{object, factors});
}

void mm_physics_scene::set_linear_factor(mm_physics_scene_object* object, const mm_vec3& factors)
{
    post(event_set_linear_factor{object, factors});
}

void mm_physics_scene::set_ignore_collision_check(mm_physics_scene_object* object_a, mm_physics_scene_object* object_b,
                                                  bool ignore)
{
    post(event_set_ignore_collision_check{object_a, object_b, ignore});
}

void mm_physics_scene::clear_ignore_collision_checks(mm_physics_scene_object* object)
{
    post(event_set_clear_ignore_collision_checks{object});
}

void mm_physics_scene::set_object_ghost_ignore_collisions(mm_physics_ghost_object* ghost,
                                                          mm_physics_scene_object* object, bool ignore)
{
    post(event_set_object_ghost_ignore_collisions{ghost, object, ignore});
}

void mm_physics_scene::set_object_ghost_ignore_collisions_ghost(mm_physics_ghost_object* ghost,
                                                                mm_physics_ghost_object* other, bool ignore)
{
    post(event_set_object_ghost_ignore_collisions_ghost{ghost, other, ignore});
}

// ---- settings of ropes ----

void mm_physics_scene::set_object_rope_rest_length(float length, mm_physics_rope* rope)
{
    post(event_set_object_rope_rest_length{rope, length});
}

void mm_physics_scene::set_object_rope_node_impulse(mm_physics_rope* rope, int32_t node, const mm_vec3& impulse)
{
    post(event_set_object_rope_node_impulse{rope, node, impulse});
}

void mm_physics_scene::set_object_rope_node_link_data(mm_physics_rope* rope, mm_array<mm_physics_rope_node> nodes,
                                                      mm_array<mm_physics_rope_link> links)
{
    post(event_set_object_rope_node_link_data{rope, std::move(nodes), std::move(links)});
}

// ---- settings of joints ----

void mm_physics_scene::set_constraint_slider_linear_limits(float lower, float upper, mm_physics_constraint* slider)
{
    post(event_set_constraint_silder_linear_limits{slider, lower, upper});
}

void mm_physics_scene::set_constraint_slider_angular_limits(float lower, float upper, mm_physics_constraint* slider)
{
    post(event_set_constraint_silder_angular_limits{slider, lower, upper});
}

// Returns false if the joint already has this motor, as most do in most ticks.
static bool change_motor(mm_physics_constraint* joint, const mm_physics_constraint::motor& wanted)
{
    return !joint || std::exchange(joint->posted_motor, wanted) != wanted;
}

void mm_physics_scene::set_constraint_slider_power(mm_physics_constraint* slider, bool enabled, float target_velocity,
                                                   float maximum_force)
{
    if (change_motor(slider, {enabled, target_velocity, maximum_force}))
        post(event_set_constraint_slider_power{slider, enabled, maximum_force, target_velocity});
}

void mm_physics_scene::set_constraint_slider_power_angular(mm_physics_constraint* slider, bool enabled,
                                                           float target_velocity, float maximum_force)
{
    post(event_set_constraint_slider_power_angular{slider, enabled, maximum_force, target_velocity});
}

void mm_physics_scene::set_constraint_slider_set_frames(mm_physics_constraint* slider, const mm_mat4d& frame_a,
                                                        const mm_mat4d& frame_b)
{
    post(event_set_constraint_slider_set_frames{slider, frame_a, frame_b});
}

void mm_physics_scene::set_constraint_cone_twist_limits(mm_physics_constraint* cone_twist, float swing_span_1,
                                                        float swing_span_2, float twist_span, float softness,
                                                        float bias)
{
    post(event_set_constraint_cone_twist_limits{cone_twist, swing_span_1, swing_span_2, twist_span, softness, bias});
}

void mm_physics_scene::set_constraint_cone_twist_damping(float damping, mm_physics_constraint* cone_twist)
{
    post(event_set_constraint_cone_twist_damping{cone_twist, damping});
}

void mm_physics_scene::set_constraint_cone_twist_power(mm_physics_constraint* cone_twist, bool enabled,
                                                       float maximum_impulse, const mm_quat& target)
{
    post(event_set_constraint_cone_twist_power{cone_twist, enabled, maximum_impulse, target});
}

void mm_physics_scene::set_constraint_fixed_set_frames(mm_physics_constraint* fixed, const mm_mat4d& frame_a,
                                                       const mm_mat4d& frame_b)
{
    post(event_set_constraint_fixed_set_frames{fixed, frame_a, frame_b});
}

void mm_physics_scene::set_constraint_ball_socket_pivot_a(mm_physics_constraint_ball_socket* ball_socket,
                                                          const mm_vec3& pivot)
{
    post(event_set_constraint_ball_socket_pivot_a{ball_socket, pivot});
}

void mm_physics_scene::set_constraint_ball_socket_feedback(mm_physics_constraint_ball_socket* ball_socket, bool enabled)
{
    post(event_set_constraint_ball_socket_feedback{ball_socket, enabled});
}

void mm_physics_scene::set_constraint_hinge_angular_limits(float low, float high, mm_physics_constraint* hinge)
{
    post(event_set_constraint_hinge_angular_limits{hinge, low, high});
}

void mm_physics_scene::set_constraint_hinge_power(mm_physics_constraint* hinge, bool enabled, float target_velocity,
                                                  float maximum_impulse)
{
    if (change_motor(hinge, {enabled, target_velocity, maximum_impulse}))
        post(event_set_constraint_hinge_power{hinge, enabled, maximum_impulse, target_velocity});
}

void mm_physics_scene::set_constraint_hinge_set_frames(mm_physics_constraint* hinge, const mm_mat4d& frame_a,
                                                       const mm_mat4d& frame_b)
{
    post(event_set_constraint_hinge_set_frames{hinge, frame_a, frame_b});
}
