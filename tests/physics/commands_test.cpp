#include "physics/joints/physics_constraint.h"
#include "physics/joints/physics_rope.h"
#include "physics/physics_ghost_object.h"
#include "physics/ticking_world.h"

#include <BulletCollision/CollisionShapes/btBoxShape.h>
#include <BulletDynamics/Dynamics/btRigidBody.h>
#include <gtest/gtest.h>

namespace
{

struct floating_boxes : testing::Test
{
    mm_physics_scene_object_box* make(double x, float mass = 1)
    {
        auto* box = world.physics.create_box({x, 10, 0}, {0.5f, 0.5f, 0.5f}, mass, 0, 0, false, false);
        world.physics.set_gravity(0, box);
        return box;
    }

    ticking_world world;
};

} // namespace

TEST_F(floating_boxes, settings_are_seen_at_once_and_applied_in_order)
{
    auto* box = make(0, 2);
    world.physics.set_transform(box, at(5, 6, 7));
    EXPECT_EQ(position_of(box), (mm_vec3d{5, 6, 7}));
    world.physics.set_linear_velocity(box, {60, 0, 0});
    world.physics.set_mass(4, box);
    EXPECT_EQ(box->inverse_mass, 0.25f);
    world.tick();
    EXPECT_NEAR(position_of(box).x, 6, 1e-6);

    // A force of 240 N on 4 kg for a tick of 1/60 s.
    world.physics.set_impulse(box, {0, 240, 0}, {}, true);
    world.tick();
    EXPECT_NEAR(box->linear_velocity.y, 1, 1e-5);
}

TEST_F(floating_boxes, redundant_settings_are_not_posted)
{
    auto* box = make(0);
    world.physics.set_damping(0.5f, 0.25f, box);
    const uint32_t count = world.physics.commands.count();
    world.physics.set_damping(0.5f, 0.25f, box);
    world.physics.set_impulse(box, {}, {}, true);
    EXPECT_EQ(world.physics.commands.count(), count);
    world.physics.set_impulse_clamped(box, {}, {}, false, 1, 1);
    EXPECT_EQ(world.physics.commands.count(), count + 1);
}

TEST_F(floating_boxes, clamped_impulses_are_bounded_and_finite)
{
    const float nan = std::numeric_limits<float>::quiet_NaN();
    const struct
    {
        mm_vec3 impulse;
        float maximum, divisor;
        mm_vec3 expected;
    } rows[] = {
        {{30, 40, 0}, 10, 1, {6, 8, 0}},
        {{30, 40, 0}, 10, 2, {12, 16, 0}},
        {{3, 4, 0}, 10, 1, {3, 4, 0}},
        {{nan, 4, 0}, 10, 1, {0, 4, 0}},
    };
    for (const auto& row : rows)
    {
        auto* box = make(0);
        world.physics.set_impulse_clamped(box, row.impulse, {}, true, row.maximum, row.divisor);
        world.physics.apply_commands();
        const btVector3& force = box->body->getTotalForce();
        EXPECT_NEAR(force.x(), row.expected.x, 1e-4);
        EXPECT_NEAR(force.y(), row.expected.y, 1e-4);
        world.physics.destroy_box(box);
    }
}

TEST_F(floating_boxes, small_changes_of_force_or_value_let_a_body_sleep)
{
    auto* box = make(0);
    const mm_shared_ptr<mm_vec3> force(new mm_vec3);
    const mm_shared_ptr<float> value(new float(0));
    world.tick();
    world.physics.set_impulse_threshold(box, {0, 0.1f, 0}, force, {}, 100, 1);
    world.physics.set_activate_threshold(3, box, value);
    world.physics.apply_commands();
    EXPECT_EQ(*force, (mm_vec3{0, 0.1f, 0}));
    EXPECT_EQ(*value, 3);

    const auto wakes = [&](auto post)
    {
        box->body->forceActivationState(ISLAND_SLEEPING);
        post();
        world.physics.apply_commands();
        return box->body->isActive();
    };
    auto& physics = world.physics;
    EXPECT_FALSE(wakes([&] { physics.set_impulse_threshold(box, {0, 0.9f, 0}, force, {}, 100, 1); }));
    EXPECT_TRUE(wakes([&] { physics.set_impulse_threshold(box, {0, 1, 0}, force, {}, 100, 1); }));
    EXPECT_FALSE(wakes([&] { physics.set_activate_threshold(3.005f, box, value); }));
    EXPECT_TRUE(wakes([&] { physics.set_activate_threshold(3.02f, box, value); }));
}

TEST_F(floating_boxes, a_sleeping_body_falls_when_the_one_below_it_is_removed)
{
    auto* table = make(0);
    auto* load = world.physics.create_box({0, 10.99, 0}, {0.5f, 0.5f, 0.5f}, 1, 0, 0, false, false);
    world.physics.apply_commands();
    for (auto* box : {table, load})
        box->body->forceActivationState(ISLAND_SLEEPING);
    world.tick(10);
    EXPECT_NEAR(position_of(load).y, 10.99, 1e-6);
    world.physics.destroy_box(table);
    world.tick(10);
    EXPECT_LT(position_of(load).y, 10.95);
}

TEST_F(floating_boxes, a_sleeping_load_falls_when_its_joint_its_rope_or_its_holder_is_removed)
{
    auto& physics = world.physics;
    const auto make_load = [&](double x) {
        return physics.create_box({x, 5, 0}, {0.5f, 0.5f, 0.5f}, 1, 0, 0, false, false);
    };
    auto* const jointed = make_load(0);
    auto* const roped = make_load(10);
    auto* const orphaned = make_load(20);
    auto* const holder = make(20, 0);
    auto* const joint = physics.create_constraint_ball_socket(make(0, 0), jointed, {0, -5, 0}, {}, false);
    auto* const rope =
        physics.create_rope({10, 10, 0}, {}, {10, 5, 0}, {}, 3, 20, {{0, make(10, 0), {}}, {4, roped, {}}}, 6);
    physics.create_constraint_ball_socket(holder, orphaned, {0, -5, 0}, {}, false);
    physics.apply_commands();
    for (auto* load : {jointed, roped, orphaned})
        load->body->forceActivationState(ISLAND_SLEEPING);

    physics.destroy_constraint_ball_socket(joint);
    physics.destroy_rope(rope);
    physics.destroy_box(holder);
    world.tick(20);
    for (auto* load : {jointed, roped, orphaned})
        EXPECT_LT(position_of(load).y, 4.7);
}

// An object named by the last step's contacts may be destroyed by a command that is queued before those that use it.
TEST_F(floating_boxes, commands_for_destroyed_objects_do_nothing)
{
    auto* crate = make(0);
    auto* magnet = make(3);
    auto* joint = world.physics.create_constraint_ball_socket(crate, magnet, {1.5, 0, 0}, {-1.5, 0, 0}, false);
    auto* ghost = world.physics.create_ghost(std::make_unique<btBoxShape>(btVector3(1, 1, 1)), mm_mat4d(), 1, 127);
    world.tick();

    static mm_physics_constraint_ball_socket* held;
    held = joint;
    crate->add_removal_callback([](void*, mm_physics_scene& physics, mm_physics_scene_object*)
                                { physics.destroy_constraint_ball_socket(held); },
                                nullptr);
    world.physics.destroy_box(crate);
    world.physics.set_impulse(crate, {1, 0, 0}, {}, true);
    world.physics.set_ignore_collision_check(magnet, crate, true);
    world.physics.set_object_ghost_ignore_collisions(ghost, crate, true);
    world.physics.create_constraint_fixed(magnet, crate, {}, {}, true);
    world.physics.destroy_box(crate);
    world.tick(3);
    EXPECT_TRUE(world.physics.ball_socket_constraints.empty());
    ASSERT_EQ(world.physics.fixed_constraints.count(), 1u);
    EXPECT_FALSE(world.physics.fixed_constraints[0]->constraint);
    EXPECT_TRUE(magnet->constraints.empty());
}

TEST_F(floating_boxes, a_joint_outlives_both_its_objects)
{
    auto* crate = make(0);
    auto* magnet = make(3);
    auto* whole = world.physics.create_constraint_fixed(magnet, crate, {}, at(3, 0, 0), true);
    auto* half = world.physics.create_constraint_hinge(magnet, nullptr, {}, {}, true);
    world.tick();
    for (auto* box : {crate, magnet})
    {
        world.physics.destroy_box(box);
        world.tick();
    }
    for (const mm_physics_constraint* joint : {whole, half})
        EXPECT_FALSE(joint->constraint || joint->object_a || joint->object_b);
    world.physics.destroy_constraint_fixed(whole);
    world.physics.destroy_constraint_hinge(half);
    world.tick();
    EXPECT_TRUE(world.physics.fixed_constraints.empty());
}

TEST_F(floating_boxes, a_body_keeps_its_gravity_when_its_filter_changes)
{
    auto* box = make(0);
    world.physics.set_gravity(2, box);
    world.physics.set_collision_masks(box, 4, 4);
    world.tick(60);
    EXPECT_NEAR(box->linear_velocity.y, -2, 1e-4);
}

TEST_F(floating_boxes, new_joint_keeps_resting_contacts)
{
    make(0, 0);
    auto* resting = world.physics.create_box({0, 11, 0}, {0.5f, 0.5f, 0.5f}, 1, 0, 0, false, true);
    auto* other = make(5);
    world.tick(60);
    const double height = position_of(resting).y;
    auto* slider = world.physics.create_constraint_slider(resting, other, {}, at(0, height - 10, 0), true);
    world.physics.set_constraint_slider_linear_limits(-9, 9, slider);
    for (int i = 0; i < 10; ++i)
    {
        world.tick();
        ASSERT_NEAR(position_of(resting).y, height, 0.002) << i;
    }
}

TEST(ball_socket, reports_the_same_load_at_every_rate)
{
    for (const float rate : {60.0f, 120.0f, 180.0f})
    {
        ticking_world world(rate);
        auto* load = world.physics.create_box({0, -2, 0}, {0.5f, 0.5f, 0.5f}, 3600, 0, 0, false, true);
        auto* joint =
            world.physics.create_constraint_ball_socket(world.physics.anchor_box, load, {0, -1, 0}, {0, 1, 0}, true);
        world.physics.set_constraint_ball_socket_feedback(joint, true);
        world.tick(60);
        EXPECT_NEAR(joint->applied_impulse, 200, 0.5) << rate;
    }
}

TEST_F(floating_boxes, a_cone_twist_joint_swings_no_further_than_its_limits)
{
    auto* arm = make(2);
    world.physics.set_gravity(10, arm);
    auto* joint = world.physics.create_constraint_cone_twist(make(0, 0), arm, {}, at(-2, 0, 0));
    world.physics.set_constraint_cone_twist_limits(joint, 0.5f, 0.5f, 0.1f, 1, 0.3f);
    world.tick(300);
    EXPECT_NEAR(position_of(arm).y, 10 - 2 * std::sin(0.5), 0.05);
}

TEST_F(floating_boxes, ignored_pairs_are_kept_once_and_forgotten_with_their_bodies)
{
    // Boxes that overlap push each other apart unless they ignore each other.
    const auto parts = [&](mm_physics_scene_object* a, mm_physics_scene_object* b)
    {
        world.physics.set_transform(a, at(0, 10, 0));
        world.physics.set_transform(b, at(0.8, 10, 0));
        world.physics.set_linear_velocity(a, {});
        world.physics.set_linear_velocity(b, {});
        world.tick(30);
        return vec3d_distance(position_of(a), position_of(b)) > 0.81;
    };
    auto* a = make(0);
    auto* b = make(0.8);
    world.physics.set_ignore_collision_check(a, b, true);
    world.physics.set_ignore_collision_check(a, b, true);
    EXPECT_FALSE(parts(a, b));
    world.physics.set_ignore_collision_check(a, b, false);
    EXPECT_TRUE(parts(a, b)) << "posted twice, taken back once";

    // A joint's own entry survives the clearing of the others.
    auto* joint = world.physics.create_constraint_slider(a, b, {}, {}, true);
    world.physics.set_constraint_slider_linear_limits(-5, 5, joint);
    world.physics.set_ignore_collision_check(a, b, true);
    world.physics.clear_ignore_collision_checks(a);
    EXPECT_FALSE(parts(a, b));
    world.physics.destroy_constraint_slider(joint);
    EXPECT_TRUE(parts(a, b));

    // A new body may reuse the address of the previous one.
    for (int i = 0; i < 20; ++i)
    {
        world.physics.set_ignore_collision_check(a, b, true);
        world.physics.destroy_box(b);
        world.tick();
        b = make(0.8);
        ASSERT_TRUE(parts(a, b));
    }
}

TEST_F(floating_boxes, joints_report_position_angle_and_load)
{
    auto* hook = make(0, 0);
    auto* load = make(0, 1000);
    world.physics.set_transform(load, at(0, 8, 0));
    world.physics.set_gravity(10, load);
    auto* joint = world.physics.create_constraint_ball_socket(hook, load, {0, -1, 0}, {0, 1, 0}, false);
    world.tick(60);
    EXPECT_EQ(joint->applied_impulse, 0);
    world.physics.set_constraint_ball_socket_feedback(joint, true);
    world.tick(60);
    EXPECT_NEAR(joint->applied_impulse, 10000 / 180.0, 0.5);

    auto* rail = make(20, 0);
    auto* cart = make(22);
    auto* slider = world.physics.create_constraint_slider(rail, cart, {}, {}, true);
    world.physics.set_constraint_slider_linear_limits(-3, 3, slider);
    auto* frame = make(40, 0);
    auto* wheel = make(40);
    auto* hinge = world.physics.create_constraint_hinge(frame, wheel, {}, {}, true);
    world.physics.set_constraint_hinge_power(hinge, true, 1, 1000);
    auto* loose = world.physics.create_constraint_hinge(frame, nullptr, {}, {}, true);
    world.tick(60);
    EXPECT_NEAR(slider->get_value(), 2, 0.02);
    EXPECT_NEAR(std::abs(hinge->get_value()), 1, 0.05);
    EXPECT_EQ(loose->get_value(), 0);
}

TEST_F(floating_boxes, a_body_moved_straight_through_the_floor_stays_below_it)
{
    world.physics.create_box({0, 0, 0}, {60, 1, 10}, 0, 0, 0, false, false);
    for (int i = 1; i <= 40; ++i) // Bullet looks for outdated pairs among a few at a time
        world.physics.create_box({i * 1.2, 1.5, 0}, {0.5f, 0.5f, 0.5f}, 1, 0, 0, false, /*keep_awake*/ true);
    auto* capsule = world.physics.create_capsule({0, 2, 0}, 0.2f, 1, 60, 0, 0, /*driven*/ false, /*keep_awake*/ true,
                                                 /*axis*/ 2);
    world.tick(60);
    EXPECT_NEAR(position_of(capsule).y, 1.7, 0.1);
    world.physics.set_transform(capsule, at(0, -8, 0));
    world.physics.set_gravity(0, capsule);
    world.tick(10);
    EXPECT_NEAR(position_of(capsule).y, -8, 0.1);
}

// Somebody who stands is held by friction, and loses it to walk.
TEST(friction, changes_at_once_for_a_body_that_it_holds)
{
    ticking_world world;
    world.physics.create_box({0, -0.5, 0}, {5, 0.5f, 5}, 0, 0, 0, false, false);
    auto* const body = world.physics.create_capsule({0, 1, 0}, 0.3f, 1, 60, 0, 0, /*driven*/ false, /*keep_awake*/ true,
                                                    /*axis*/ 1);
    world.physics.set_angular_factor(0, body);
    world.physics.set_friction(body, 2);
    const auto push = [&]
    {
        const double start = position_of(body).x;
        for (int i = 0; i < 60; ++i)
        {
            world.physics.set_linear_velocity(body, {0.04f, 0, 0});
            world.tick();
        }
        return position_of(body).x - start;
    };
    world.tick(60); // it falls
    EXPECT_NEAR(push(), 0, 0.001);
    world.physics.set_friction(body, 0);
    EXPECT_NEAR(push(), 0.04, 0.002);
}

TEST_F(floating_boxes, a_new_slider_reports_its_position_before_the_first_step)
{
    const mm_physics_constraint* const slider =
        world.physics.create_constraint_slider(make(0), make(3), {}, {}, /*disable_collisions*/ true);
    world.physics.apply_commands();
    world.physics.sync_from_world();
    EXPECT_NEAR(slider->get_value(), 3, 1e-5);
}

TEST_F(floating_boxes, init_resets_the_world_and_drops_posted_commands)
{
    auto* old = make(0);
    world.tick();
    world.physics.set_impulse(old, {1, 0, 0}, {}, true);
    make(3);
    world.physics.init(this, nullptr);
    EXPECT_TRUE(world.physics.boxes.empty());
    world.tick();
    ASSERT_EQ(world.physics.boxes.count(), 1u);
    EXPECT_EQ(world.physics.boxes[0].get(), world.physics.anchor_box);
}

// The logic thread posts, reads cached fields and casts rays while the step runs.
TEST_F(floating_boxes, step_runs_concurrently_with_the_logic_thread)
{
    mm_physics_scene_object_box* boxes[20];
    for (int i = 0; i < 20; ++i)
        boxes[i] = make(i * 2);
    world.tick();
    for (int tick = 0; tick < 60; ++tick)
    {
        world.begin_tick();
        for (auto*& box : boxes)
        {
            world.physics.set_impulse(box, {0, position_of(box).y > 10 ? -5.0f : 5.0f, 0}, {}, true);
            world.physics.set_linear_velocity(box, box->linear_velocity);
        }
        world.physics.destroy_box(boxes[tick % 20]);
        boxes[tick % 20] = make(tick % 20 * 2);
        if (tick % 3 == 0)
        {
            mm_vec3d point;
            mm_physics_scene_object* object = nullptr;
            EXPECT_TRUE(world.physics.raycast_closest({{-5, 10, 0}, {50, 10, 0}}, point, object, -1, -1));
            EXPECT_TRUE(world.physics.is_step_pending());
        }
        world.end_tick();
    }
    EXPECT_EQ(world.physics.boxes.count(), 21u);
}
