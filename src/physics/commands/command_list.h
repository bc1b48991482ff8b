// The list of all physics commands. Their records are defined in commands.h; mm_physics_scene has one operation for
// each, which fills the record and queues it.
#pragma once

// clang-format off
#define PHYSICS_COMMANDS(row) \
    /* objects */ \
    row(event_create_box) \
    row(event_destroy_box) \
    row(event_create_cylinder) \
    row(event_destroy_cylinder) \
    row(event_create_sphere) \
    row(event_destroy_sphere) \
    row(event_create_capsule) \
    row(event_destroy_capsule) \
    row(event_create_capsule_tree) \
    row(event_destroy_capsule_tree) \
    row(event_create_convex_mesh) \
    row(event_destroy_convex_mesh) \
    row(event_create_triangle_mesh_prebuilt) \
    row(event_destroy_triangle_mesh) \
    row(event_create_compound_shape) \
    row(event_destroy_compound_shape) \
    /* ropes and ghosts */ \
    row(event_create_rope) \
    row(event_destroy_rope) \
    row(event_create_ghost) \
    row(event_destroy_ghost) \
    /* constraints */ \
    row(event_create_constraint_fixed) \
    row(event_destroy_constraint_fixed) \
    row(event_create_constraint_ball_socket) \
    row(event_destroy_constraint_ball_socket) \
    row(event_create_constraint_cone_twist) \
    row(event_destroy_constraint_cone_twist) \
    row(event_create_constraint_slider) \
    row(event_destroy_constraint_slider) \
    row(event_create_constraint_hinge) \
    row(event_destroy_constraint_hinge) \
    /* settings of bodies and objects */ \
    row(event_set_transform) \
    row(event_set_transform_kinematic) \
    row(event_set_transform_ghost) \
    row(event_set_friction) \
    row(event_set_collision_flags) \
    row(event_set_collision_masks) \
    row(event_set_overlap_group) \
    row(event_set_ccd) \
    row(event_set_linear_velocity) \
    row(event_set_angular_velocity) \
    row(event_set_impulse) \
    row(event_set_impulse_threshold) \
    row(event_set_torque) \
    row(event_set_damping) \
    row(event_set_gravity) \
    row(event_set_mass) \
    row(event_set_active) \
    row(event_set_activate) \
    row(event_put_to_sleep) \
    row(event_set_activate_threshold) \
    row(event_set_deactivation_time) \
    row(event_set_sleeping_thresholds) \
    row(event_set_angular_factor) \
    row(event_set_angular_factor_axes) \
    row(event_set_linear_factor) \
    row(event_set_ignore_collision_check) \
    row(event_set_clear_ignore_collision_checks) \
    row(event_set_object_ghost_ignore_collisions) \
    row(event_set_object_ghost_ignore_collisions_ghost) \
    /* settings of ropes */ \
    row(event_set_object_rope_rest_length) \
    row(event_set_object_rope_node_impulse) \
    row(event_set_object_rope_node_link_data) \
    /* settings of constraints */ \
    row(event_set_constraint_silder_linear_limits) \
    row(event_set_constraint_silder_angular_limits) \
    row(event_set_constraint_slider_power) \
    row(event_set_constraint_slider_power_angular) \
    row(event_set_constraint_slider_set_frames) \
    row(event_set_constraint_cone_twist_limits) \
    row(event_set_constraint_cone_twist_damping) \
    row(event_set_constraint_cone_twist_power) \
    row(event_set_constraint_fixed_set_frames) \
    row(event_set_constraint_ball_socket_pivot_a) \
    row(event_set_constraint_ball_socket_feedback) \
    row(event_set_constraint_hinge_angular_limits) \
    row(event_set_constraint_hinge_power) \
    row(event_set_constraint_hinge_set_frames)
// clang-format on
