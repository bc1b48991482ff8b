// The records of all physics commands, and the function that queues them.
//
// A record's first field is its target. apply() runs on the logic thread inside apply_commands(), while no step is in
// flight. It does nothing if the target has no Bullet body (or, for a joint, no Bullet constraint) by then.
//
// Non-finite numbers are replaced with 0 and non-finite frames with the identity. A command that sets a non-finite
// transform is ignored.
#pragma once

#include "foundation/assert.h"
#include "foundation/threads/world_access.h"
#include "physics/joints/physics_constraint.h"
#include "physics/joints/physics_rope.h"
#include "physics/physics_ghost_object.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"

// ---- objects: a create command owns its object until it is applied ----

struct mm_physics_scene::event_create_box
{
    std::unique_ptr<mm_physics_scene_object_box> object;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_destroy_box
{
    mm_physics_scene_object_box* object = nullptr;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_create_cylinder
{
    std::unique_ptr<mm_physics_scene_object_cylinder> object;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_destroy_cylinder
{
    mm_physics_scene_object_cylinder* object = nullptr;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_create_sphere
{
    std::unique_ptr<mm_physics_scene_object_sphere> object;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_destroy_sphere
{
    mm_physics_scene_object_sphere* object = nullptr;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_create_capsule
{
    std::unique_ptr<mm_physics_scene_object_capsule> object;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_destroy_capsule
{
    mm_physics_scene_object_capsule* object = nullptr;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_create_capsule_tree
{
    std::unique_ptr<mm_physics_scene_object_capsule> object;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_destroy_capsule_tree
{
    mm_physics_scene_object_capsule* object = nullptr;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_create_convex_mesh
{
    std::unique_ptr<mm_physics_scene_object_convex_mesh> object;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_destroy_convex_mesh
{
    mm_physics_scene_object_convex_mesh* object = nullptr;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_create_triangle_mesh_prebuilt
{
    std::unique_ptr<mm_physics_scene_object_triangle_mesh> object;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_destroy_triangle_mesh
{
    mm_physics_scene_object_triangle_mesh* object = nullptr;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_create_compound_shape
{
    std::unique_ptr<mm_physics_scene_object_compound_shape> object;
    bool driven = false;
    bool keep_awake = false;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_destroy_compound_shape
{
    mm_physics_scene_object_compound_shape* object = nullptr;

    void apply(mm_physics_scene& physics);
};

// ---- ropes and ghosts ----

struct mm_physics_scene::event_create_rope
{
    std::unique_ptr<mm_physics_rope> rope;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_destroy_rope
{
    mm_physics_rope* rope = nullptr;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_create_ghost
{
    std::unique_ptr<mm_physics_ghost_object> ghost;
    int32_t group = 0;
    int32_t mask = 0;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_destroy_ghost
{
    mm_physics_ghost_object* ghost = nullptr;

    void apply(mm_physics_scene& physics);
};

// ---- joints ----

struct mm_physics_scene::event_create_constraint_fixed
{
    std::unique_ptr<mm_physics_constraint> constraint;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_destroy_constraint_fixed
{
    mm_physics_constraint* constraint = nullptr;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_create_constraint_ball_socket
{
    std::unique_ptr<mm_physics_constraint_ball_socket> constraint;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_destroy_constraint_ball_socket
{
    mm_physics_constraint_ball_socket* constraint = nullptr;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_create_constraint_cone_twist
{
    std::unique_ptr<mm_physics_constraint> constraint;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_destroy_constraint_cone_twist
{
    mm_physics_constraint* constraint = nullptr;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_create_constraint_slider
{
    std::unique_ptr<mm_physics_constraint> constraint;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_destroy_constraint_slider
{
    mm_physics_constraint* constraint = nullptr;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_create_constraint_hinge
{
    std::unique_ptr<mm_physics_constraint> constraint;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_destroy_constraint_hinge
{
    mm_physics_constraint* constraint = nullptr;

    void apply(mm_physics_scene& physics);
};

// ---- settings of bodies ----

struct mm_physics_scene::event_set_transform
{
    mm_physics_scene_object* object = nullptr;
    mm_mat4d transform;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_set_transform_kinematic
{
    mm_physics_scene_object* object = nullptr;
    mm_mat4d transform;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_set_transform_ghost
{
    mm_physics_ghost_object* ghost = nullptr;
    mm_mat4d transform;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_set_friction
{
    mm_physics_scene_object* object = nullptr;
    float friction = 0;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_set_collision_flags
{
    mm_physics_scene_object* object = nullptr;
    int32_t flags = 0;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_set_collision_masks
{
    mm_physics_scene_object* object = nullptr;
    int32_t group = 0;
    int32_t mask = 0;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_set_overlap_group
{
    mm_physics_scene_object* object = nullptr;
    int32_t overlap_group = 0;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_set_ccd
{
    mm_physics_scene_object* object = nullptr;
    float motion_threshold = 0;
    float swept_sphere_radius = 0;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_set_linear_velocity
{
    mm_physics_scene_object* object = nullptr;
    mm_vec3 velocity;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_set_angular_velocity
{
    mm_physics_scene_object* object = nullptr;
    mm_vec3 velocity;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_set_impulse
{
    mm_physics_scene_object* object = nullptr;
    mm_vec3 impulse;
    mm_vec3 relative_position;
    bool wake = false;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_set_impulse_threshold
{
    mm_physics_scene_object* object = nullptr;
    mm_vec3 impulse;
    mm_shared_ptr<mm_vec3> memory;
    mm_vec3 relative_position;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_set_torque
{
    mm_physics_scene_object* object = nullptr;
    mm_vec3 torque;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_set_damping
{
    mm_physics_scene_object* object = nullptr;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_set_gravity
{
    mm_physics_scene_object* object = nullptr;
    float gravity = 0;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_set_mass
{
    mm_physics_scene_object* object = nullptr;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_set_active
{
    mm_physics_scene_object* object = nullptr;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_set_activate
{
    mm_physics_scene_object* object = nullptr;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_put_to_sleep
{
    mm_physics_scene_object* object = nullptr;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_set_activate_threshold
{
    mm_physics_scene_object* object = nullptr;
    float value = 0;
    mm_shared_ptr<float> memory;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_set_deactivation_time
{
    mm_physics_scene_object* object = nullptr;
    float time = 0;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_set_sleeping_thresholds
{
    mm_physics_scene_object* object = nullptr;
    float linear = 0;
    float angular = 0;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_set_angular_factor
{
    mm_physics_scene_object* object = nullptr;
    float factor = 0;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_set_angular_factor_axes
{
    mm_physics_scene_object* object = nullptr;
    mm_vec3 factors;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_set_linear_factor
{
    mm_physics_scene_object* object = nullptr;
    mm_vec3 factors;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_set_ignore_collision_check
{
    mm_physics_scene_object* object = nullptr;
    mm_physics_scene_object* other = nullptr;
    bool ignore = false;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_set_clear_ignore_collision_checks
{
    mm_physics_scene_object* object = nullptr;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_set_object_ghost_ignore_collisions
{
    mm_physics_ghost_object* ghost = nullptr;
    mm_physics_scene_object* object = nullptr;
    bool ignore = false;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_set_object_ghost_ignore_collisions_ghost
{
    mm_physics_ghost_object* ghost = nullptr;
    mm_physics_ghost_object* other = nullptr;
    bool ignore = false;

    void apply(mm_physics_scene& physics);
};

// ---- settings of ropes ----

struct mm_physics_scene::event_set_object_rope_rest_length
{
    mm_physics_rope* rope = nullptr;
    float length = 0;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_set_object_rope_node_impulse
{
    mm_physics_rope* rope = nullptr;
    int32_t node = 0;
    mm_vec3 impulse;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_set_object_rope_node_link_data
{
    mm_physics_rope* rope = nullptr;
    mm_array<mm_physics_rope_node> nodes;
    mm_array<mm_physics_rope_link> links;

    void apply(mm_physics_scene& physics);
};

// ---- settings of joints ----

struct mm_physics_scene::event_set_constraint_silder_linear_limits
{
    mm_physics_constraint* constraint = nullptr;
    float lower = 0;
    float upper = 0;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_set_constraint_silder_angular_limits
{
    mm_physics_constraint* constraint = nullptr;
    float lower = 0;
    float upper = 0;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_set_constraint_slider_power
{
    mm_physics_constraint* constraint = nullptr;
    bool enabled = false;
    float maximum_force = 0;
    float target_velocity = 0;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_set_constraint_slider_power_angular
{
    mm_physics_constraint* constraint = nullptr;
    bool enabled = false;
    float maximum_force = 0;
    float target_velocity = 0;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_set_constraint_slider_set_frames
{
    mm_physics_constraint* constraint = nullptr;
    mm_mat4d frame_a;
    mm_mat4d frame_b;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_set_constraint_cone_twist_limits
{
    mm_physics_constraint* constraint = nullptr;
    float swing_span_1 = 0;
    float swing_span_2 = 0;
    float twist_span = 0;
    float softness = 0;
    float bias = 0;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_set_constraint_cone_twist_damping
{
    mm_physics_constraint* constraint = nullptr;
    float damping = 0;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_set_constraint_cone_twist_power
{
    mm_physics_constraint* constraint = nullptr;
    bool enabled = false;
    float maximum_impulse = 0;
    mm_quat target;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_set_constraint_fixed_set_frames
{
    mm_physics_constraint* constraint = nullptr;
    mm_mat4d frame_a;
    mm_mat4d frame_b;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_set_constraint_ball_socket_pivot_a
{
    mm_physics_constraint_ball_socket* constraint = nullptr;
    mm_vec3 pivot;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_set_constraint_ball_socket_feedback
{
    mm_physics_constraint_ball_socket* constraint = nullptr;
    bool enabled = false;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_set_constraint_hinge_angular_limits
{
    mm_physics_constraint* constraint = nullptr;
    float low = 0;
    float high = 0;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_set_constraint_hinge_power
{
    mm_physics_constraint* constraint = nullptr;
    bool enabled = false;
    float maximum_impulse = 0;
    float target_velocity = 0;

    void apply(mm_physics_scene& physics);
};

struct mm_physics_scene::event_set_constraint_hinge_set_frames
{
    mm_physics_constraint* constraint = nullptr;
    mm_mat4d frame_a;
    mm_mat4d frame_b;

    void apply(mm_physics_scene& physics);
};

// Each tick posts thousands of commands, so each thread keeps the memory of applied ones for the next.
void* allocate_command(size_t size);
void free_command(void* memory, size_t size);

template <class record> void mm_physics_scene::post(record command)
{
    struct queued final : event
    {
        static void* operator new(size_t size) { return allocate_command(size); }
        static void operator delete(void* memory, size_t size) { free_command(memory, size); }

        explicit queued(record&& command) : command(std::move(command)) {}
        void apply(mm_physics_scene& physics) override { command.apply(physics); }

        record command;
    };
    mm_assert(may_use_world());
    commands.push_back(std::make_unique<queued>(std::move(command)));
}
