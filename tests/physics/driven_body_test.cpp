#include "physics/physics_scene_object.h"
#include "physics/physics_user_record.h"
#include "physics/ticking_world.h"

#include <gtest/gtest.h>

namespace
{

mm_mat4d turned(const mm_vec3d& position, float angle)
{
    mm_mat4d transform = at(position.x, position.y, position.z);
    transform.columns[0].xyz = {std::cos(angle), 0, -std::sin(angle)};
    transform.columns[2].xyz = {std::sin(angle), 0, std::cos(angle)};
    return transform;
}

void expect_near(const mm_mat4d& a, const mm_mat4d& b)
{
    for (uint32_t i = 0; i < 16; ++i)
        EXPECT_NEAR(a[i], b[i], 1e-12) << "element " << i;
}

} // namespace

TEST(driven_body, reaches_its_target_through_obstacles)
{
    for (const float rate : {180.0f, 120.0f, 60.0f})
    {
        ticking_world world(rate);
        auto* driven = world.physics.create_box({}, {0.5f, 0.5f, 0.5f}, 1000, 0, 0, true, false);
        auto* heavy = world.physics.create_box({1.2, 0, 0}, {0.5f, 0.5f, 0.5f}, 100000, 0, 0, false, false);
        world.physics.set_gravity(0, heavy);
        world.physics.set_ccd(driven, 0.4f);
        world.physics.set_impulse(driven, {0, 1e7f, 0}, {}, true);
        world.physics.set_torque(driven, {0, 0, 1e7f});

        world.physics.set_transform_kinematic(driven, at(1, 0, 0));
        world.tick();
        expect_near(driven->transform, at(1, 0, 0));
        EXPECT_NEAR(driven->linear_velocity.x, 60, 1e-3);

        // Half a turn in one tick exceeds Bullet's limit on rotation per substep.
        world.physics.set_transform_kinematic(driven, turned({1, 0.5, 0}, 3));
        world.tick();
        expect_near(driven->transform, turned({1, 0.5, 0}, 3));

        world.tick(30);
        expect_near(driven->transform, turned({1, 0.5, 0}, 3));
        EXPECT_EQ(driven->linear_velocity, mm_vec3{});
        EXPECT_GT(heavy->linear_velocity.x, 0.01) << "others feel it";
    }
}

// Otherwise it would pass through the world's origin, and fling whoever is there.
TEST(driven_body, stays_where_it_is_created_or_placed_until_it_gets_a_target)
{
    ticking_world world;
    auto* driven = world.physics.create_box({100, 0, 0}, {0.5f, 0.5f, 0.5f}, 1000, 0, 0, true, false);
    world.tick(2);
    expect_near(driven->transform, at(100, 0, 0));
    world.physics.set_transform(driven, turned({0, 0, 100}, 3));
    for (int i = 0; i < 3; ++i)
    {
        world.tick();
        expect_near(driven->transform, turned({0, 0, 100}, 3));
        EXPECT_EQ(driven->linear_velocity, mm_vec3{});
    }
}

TEST(driven_body, carries_a_load_and_stays_put_while_asleep)
{
    ticking_world world;
    auto* lift = world.physics.create_box({}, {2, 0.5f, 2}, 1000, 0, 0, true, false);
    auto* load = world.physics.create_box({0, 1.2, 0}, {0.5f, 0.5f, 0.5f}, 5000, 0, 0, false, false);
    world.tick(300);
    EXPECT_EQ(position_of(lift), mm_vec3d{}) << "pressed down by a sleeping load";
    for (int i = 1; i <= 120; ++i)
    {
        world.physics.set_transform_kinematic(lift, at(0, i * 0.05, 0));
        world.tick();
    }
    EXPECT_NEAR(position_of(load).y, 7, 0.1);
    for (int i = 0; i < 300; ++i)
    {
        world.physics.set_transform_kinematic(lift, at(0, 6, 0));
        world.tick();
    }
    EXPECT_TRUE(load->is_asleep) << "a repeated target wakes nothing";
    // When hit while asleep it doesn't move, not even in the tick of the hit.
    world.physics.create_sphere({0, 12, 1.5}, 0.4f, 50000, 0, 0, false);
    for (int i = 0; i < 120; ++i)
    {
        world.tick();
        ASSERT_NEAR(position_of(lift).y, 6, 1e-12) << i;
    }
}

// Players' clients report where they are, so a modified one could push vehicles and people away.
TEST(driven_body, of_a_character_pushes_no_harder_than_a_person_and_carries_others)
{
    constexpr float strength = 500, seconds = 1, person_mass = 60, vehicle_mass = 2000;
    ticking_world world;
    c_physics_user_record person{e_physics_user::character};
    const auto add_person = [&](const mm_vec3d& position, int32_t flags)
    {
        mm_physics_scene_object* const body =
            world.physics.create_capsule(position, 0.22f, 1.16f, person_mass, 0, 0, false, true, 2);
        body->owner = &person;
        world.physics.set_collision_flags(body, flags);
        world.physics.set_angular_factor(0, body);
        return body;
    };
    mm_physics_scene_object* const pusher = add_person({0, 20, 0}, physics_flag_driven);
    mm_physics_scene_object* const vehicle =
        world.physics.create_box({1.3, 20, 0}, {1, 1, 1}, vehicle_mass, 0, 0, false, false);
    mm_physics_scene_object* const victim = add_person({-0.5, 20, 0}, 0);
    mm_physics_scene_object* const jumper = add_person({0, 22.6, 0}, 0);
    for (mm_physics_scene_object* const body : {vehicle, victim})
        world.physics.set_gravity(0, body);
    world.physics.set_transform_kinematic(pusher, at(0, 20, 0));
    world.tick(40);
    EXPECT_GT(position_of(jumper).y, 21.4) << "lands on the other's head";
    world.physics.set_transform(jumper, at(0, 50, 0));
    EXPECT_EQ(vehicle->linear_velocity, mm_vec3());

    for (int i = 0; i < 60 * seconds; ++i) // to and fro, 0.4 m at 6 m/s
    {
        world.physics.set_transform_kinematic(pusher, at((i % 8 < 4 ? i % 8 : 8 - i % 8) * 0.1, 20, 0));
        world.tick();
    }
    EXPECT_LE(std::abs(vehicle->linear_velocity.x), strength * seconds / vehicle_mass);
    EXPECT_GT(vehicle->linear_velocity.x, 0);
    EXPECT_LE(std::abs(victim->linear_velocity.x), 100 * seconds / person_mass);
}

TEST(passive_body, keeps_its_velocity_and_is_found_by_rays_only)
{
    ticking_world world;
    auto* passive = world.physics.create_sphere({0, 5, 0}, 0.5f, 80, 0, 0, true);
    auto* wall = world.physics.create_box({2, 5, 0}, {0.5f, 5, 5}, 1000, 0, 0, false, false);
    world.physics.set_gravity(0, passive);
    world.physics.set_gravity(0, wall);
    world.physics.set_collision_flags(passive, physics_flag_passive);
    world.physics.set_linear_velocity(passive, {6, 0, 0});
    world.tick(60);
    EXPECT_NEAR(position_of(passive).x, 6, 1e-6);
    EXPECT_EQ(position_of(wall), (mm_vec3d{2, 5, 0}));

    mm_vec3d point;
    mm_physics_scene_object* found = nullptr;
    ASSERT_TRUE(world.physics.raycast_closest({{6, 10, 0}, {6, 0, 0}}, point, found, -1, -1));
    EXPECT_EQ(found, passive);

    // Without the flag it is an ordinary body again.
    world.physics.set_collision_flags(passive, 0);
    world.physics.set_linear_velocity(passive, {-6, 0, 0});
    world.tick(60);
    EXPECT_GT(position_of(passive).x, 2);
    EXPECT_LT(wall->linear_velocity.x, -0.1);
}
