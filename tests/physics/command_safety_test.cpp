// Every physics command, with non-finite numbers and with targets that were destroyed earlier in the same drain.
#include "physics/joints/physics_constraint.h"
#include "physics/joints/physics_rope.h"
#include "physics/physics_ghost_object.h"
#include "physics/ticking_world.h"

#include <BulletCollision/CollisionDispatch/btGhostObject.h>
#include <BulletCollision/CollisionShapes/btSphereShape.h>
#include <BulletDynamics/Dynamics/btRigidBody.h>
#include <gtest/gtest.h>

namespace
{

// Two overlapping boxes with every kind of joint, a rope and two ghosts. `x` is the number under test.
struct command_targets
{
    explicit command_targets(float value) : x(value), v{x, x, x}, d{x, x, x}
    {
        for (uint32_t i = 0; i < 15; ++i)
            m[i] = x == 1 ? m[i] : x;
        world.tick();
    }

    void destroy_all()
    {
        p.destroy_ghost(ghost);
        p.destroy_rope(rope);
        p.destroy_constraint_fixed(fixed);
        p.destroy_constraint_ball_socket(ball);
        p.destroy_constraint_cone_twist(cone);
        p.destroy_constraint_slider(slider);
        p.destroy_constraint_hinge(hinge);
        p.destroy_box(a);
    }

    mm_physics_scene_object_box* make_box(double y) { return p.create_box({0, y, 0}, {1, 1, 1}, 1, 0, 0, false, true); }
    mm_physics_ghost_object* make_ghost()
    {
        return p.create_ghost(std::make_unique<btSphereShape>(20), mm_mat4d(), 1, 127);
    }

    ticking_world world;
    mm_physics_scene& p = world.physics;
    const float x;
    const mm_vec3 v;
    const mm_vec3d d;
    mm_mat4d m;
    mm_physics_scene_object_box* const a = make_box(10);
    mm_physics_scene_object_box* const b = make_box(10.5);
    mm_physics_scene_object_box* const touching = make_box(11.5);
    mm_physics_ghost_object* const ghost = make_ghost();
    mm_physics_ghost_object* const other_ghost = make_ghost();
    mm_physics_rope* const rope = p.create_rope({0, 10, 0}, {}, {5, 10, 0}, {}, 3, 1, {{0, a, {}}}, 5);
    mm_physics_constraint* const fixed = p.create_constraint_fixed(a, b, {}, {}, true);
    mm_physics_constraint_ball_socket* const ball = p.create_constraint_ball_socket(a, b, {}, {}, true);
    mm_physics_constraint* const cone = p.create_constraint_cone_twist(a, b, {}, {});
    mm_physics_constraint* const slider = p.create_constraint_slider(a, b, {}, {}, true);
    mm_physics_constraint* const hinge = p.create_constraint_hinge(a, b, {}, {}, true);
};

struct command_case
{
    const char* text;
    void (*post)(command_targets& t);
};

#define COMMAND(...)                                                                                                   \
    {                                                                                                                  \
#__VA_ARGS__, [](command_targets & t) { t.p.__VA_ARGS__; }                                                     \
    }

// clang-format off
const command_case command_cases[] = {
    COMMAND(create_box(t.d, t.v, t.x, 0, 0, false, true)),
    COMMAND(create_box({0, 11, 0}, t.v, 1, 0, 0, false, true)),
    COMMAND(create_cylinder(t.d, t.x, t.x, 1, 0, 0, false, 2)),
    COMMAND(create_sphere(t.d, t.x, 1, 0, 0, true)),
    COMMAND(create_capsule(t.d, t.x, t.x, 1, 0, 0, false, true, 2)),
    COMMAND(create_capsule_tree(t.d, t.x, t.x, t.x, 0, 0)),
    COMMAND(create_compound_shape(t.d, 1, 0, 0, false, true)->add_child_box(t.m, t.x, t.x, t.x)),
    COMMAND(create_compound_shape(t.d, 1, 0, 0, false, true)->add_child_sphere(t.m, t.x)),
    COMMAND(create_rope(t.d, t.v, {5, 10, 0}, t.v, 3, t.x, {{0, t.a, t.v}}, t.x)),
    COMMAND(create_constraint_fixed(t.a, t.touching, t.m, t.m, true)),
    COMMAND(create_constraint_ball_socket(t.a, t.touching, t.d, t.d, true)),
    COMMAND(create_constraint_cone_twist(t.a, t.touching, t.m, t.m)),
    COMMAND(create_constraint_slider(t.a, t.touching, t.m, t.m, true)),
    COMMAND(create_constraint_hinge(t.a, t.touching, t.m, t.m, true)),
    COMMAND(destroy_box(t.a)),
    COMMAND(destroy_ghost(t.ghost)),
    COMMAND(destroy_rope(t.rope)),
    COMMAND(destroy_constraint_fixed(t.fixed)),
    COMMAND(destroy_constraint_ball_socket(t.ball)),
    COMMAND(destroy_constraint_cone_twist(t.cone)),
    COMMAND(destroy_constraint_slider(t.slider)),
    COMMAND(destroy_constraint_hinge(t.hinge)),
    COMMAND(set_transform(t.a, t.m)),
    COMMAND(set_transform_kinematic(t.a, t.m); t.p.set_collision_flags(t.a, physics_flag_driven)),
    COMMAND(set_transform_ghost(t.ghost, t.m)),
    COMMAND(set_friction(t.a, t.x)),
    COMMAND(set_collision_masks(t.a, 1, 1)),
    COMMAND(set_ccd(t.a, t.x)),
    COMMAND(set_linear_velocity(t.a, t.v)),
    COMMAND(set_angular_velocity(t.a, t.v)),
    COMMAND(set_impulse(t.a, t.v, t.v, true)),
    COMMAND(set_impulse_clamped(t.a, {1, 2, 3}, t.v, true, t.x, t.x)),
    COMMAND(set_impulse_threshold(t.a, {1, 2, 3}, mm_shared_ptr(new mm_vec3), t.v, 10, 1)),
    COMMAND(set_torque(t.a, t.v)),
    COMMAND(set_damping(t.x, t.x, t.a)),
    COMMAND(set_gravity(t.x, t.a); t.p.set_collision_masks(t.a, 1, 127)),
    COMMAND(set_mass(t.x, t.a)),
    COMMAND(set_active(t.a)),
    COMMAND(set_activate(t.a)),
    COMMAND(set_activate_threshold(t.x, t.a, mm_shared_ptr(new float(0)))),
    COMMAND(set_deactivation_time(t.x, t.a)),
    COMMAND(set_sleeping_thresholds(t.x, t.x, t.a)),
    COMMAND(set_angular_factor(t.x, t.a)),
    COMMAND(set_angular_factor_axes(t.a, t.v)),
    COMMAND(set_linear_factor(t.a, t.v)),
    COMMAND(set_ignore_collision_check(t.a, t.b, true)),
    COMMAND(set_ignore_collision_check(t.b, t.a, true)),
    COMMAND(set_ignore_collision_check(t.b, t.ghost, true)),
    COMMAND(clear_ignore_collision_checks(t.a)),
    COMMAND(set_object_ghost_ignore_collisions(t.ghost, t.b, true)),
    COMMAND(set_object_ghost_ignore_collisions(t.other_ghost, t.ghost, true)),
    COMMAND(set_object_ghost_ignore_collisions(t.other_ghost, t.a, true)),
    COMMAND(set_object_ghost_ignore_collisions_ghost(t.ghost, t.other_ghost, true)),
    COMMAND(set_object_ghost_ignore_collisions_ghost(t.other_ghost, t.ghost, true)),
    COMMAND(set_object_rope_rest_length(t.x, t.rope)),
    COMMAND(set_object_rope_node_impulse(t.rope, 1, t.v)),
    COMMAND(set_object_rope_node_impulse(t.rope, 1000, t.v)),
    COMMAND(set_object_rope_node_link_data(t.rope, [&] { auto nodes = t.rope->nodes; nodes[1] = {t.d, t.d, t.v, t.v}; return nodes; }(), {})),
    COMMAND(set_object_rope_node_link_data(t.rope, {}, [&] { auto links = t.rope->links; links[1] = {t.x, t.x, t.x, t.x, t.v}; return links; }())),
    COMMAND(set_constraint_slider_linear_limits(t.x, t.x, t.slider)),
    COMMAND(set_constraint_slider_angular_limits(t.x, t.x, t.slider)),
    COMMAND(set_constraint_slider_power(t.slider, true, t.x, 10)),
    COMMAND(set_constraint_slider_power(t.slider, true, 1, t.x)),
    COMMAND(set_constraint_slider_power_angular(t.slider, true, t.x, t.x)),
    COMMAND(set_constraint_slider_set_frames(t.slider, t.m, t.m)),
    COMMAND(set_constraint_cone_twist_limits(t.cone, t.x, t.x, t.x, t.x, t.x)),
    COMMAND(set_constraint_cone_twist_damping(t.x, t.cone)),
    COMMAND(set_constraint_cone_twist_power(t.cone, true, t.x, {t.x, 0, 0, 0})),
    COMMAND(set_constraint_fixed_set_frames(t.fixed, t.m, t.m)),
    COMMAND(set_constraint_ball_socket_pivot_a(t.ball, t.v)),
    COMMAND(set_constraint_ball_socket_feedback(t.ball, true)),
    COMMAND(set_constraint_hinge_angular_limits(t.x, t.x, t.hinge)),
    COMMAND(set_constraint_hinge_power(t.hinge, true, t.x, 10)),
    COMMAND(set_constraint_hinge_power(t.hinge, true, 1, t.x)),
    COMMAND(set_constraint_hinge_set_frames(t.hinge, t.m, t.m)),
};
// clang-format on

#undef COMMAND

bool is_world_finite(const mm_physics_scene& physics)
{
    double sum = 0;
    const auto add_objects = [&](const auto&... lists)
    {
        const auto add = [&](const auto& objects)
        {
            for (const auto& object : objects)
            {
                sum += vec3d_length(position_of(object.get())) + object->transform[0] + object->inverse_mass +
                       vec3_length(object->linear_velocity) + vec3_length(object->angular_velocity) +
                       vec3d_length(object->local_bounds.max) + object->collision_object()->getFriction() +
                       object->collision_object()->getWorldTransform().getOrigin().length();
            }
        };
        (add(lists), ...);
    };
    add_objects(physics.boxes, physics.cylinders, physics.spheres, physics.capsules, physics.capsule_trees,
                physics.compound_shapes, physics.ghosts);
    for (const auto& rope : physics.ropes)
    {
        for (const mm_physics_rope_node& node : rope->nodes)
            sum += vec3d_length(node.position);
    }
    return std::isfinite(sum);
}

} // namespace

TEST(physics_commands, keep_the_world_finite)
{
    for (const float value : {std::numeric_limits<float>::quiet_NaN(), std::numeric_limits<float>::infinity()})
    {
        for (const command_case& command : command_cases)
        {
            command_targets targets(value);
            command.post(targets);
            targets.world.tick(3);
            EXPECT_TRUE(is_world_finite(targets.p)) << command.text << " with " << value;
        }
    }
}

TEST(physics_commands, ignore_destroyed_targets)
{
    for (const command_case& command : command_cases)
    {
        command_targets targets(1);
        targets.destroy_all();
        command.post(targets);
        targets.world.tick(3);
        EXPECT_TRUE(is_world_finite(targets.p)) << command.text;
        for (const mm_physics_scene_object* survivor :
             std::initializer_list<const mm_physics_scene_object*>{targets.b, targets.other_ghost})
        {
            EXPECT_TRUE(survivor->ignored.empty() && survivor->ignored_by.empty()) << command.text;
            EXPECT_TRUE(survivor->constraints.empty()) << command.text;
        }
    }
}
