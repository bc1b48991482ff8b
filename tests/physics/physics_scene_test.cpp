#include "physics/physics_scene_object.h"
#include "physics/ticking_world.h"

#include <gtest/gtest.h>

TEST(physics_scene, falls_as_far_as_its_substeps_say)
{
    // Half-implicit steps of length h fall g h² n (n + 1) / 2 in n steps.
    for (const auto& [rate, height] : {std::pair(180.0f, 94.972), {120.0f, 94.958}, {60.0f, 94.917}})
    {
        ticking_world world(rate);
        const auto* box = world.physics.create_box({0, 100, 0}, {0.5f, 0.5f, 0.5f}, 1, 0, 0, false, false);
        world.tick(60);
        EXPECT_NEAR(box->transform.columns[3].xyz.y, height, 0.0005) << rate;
        EXPECT_NEAR(box->linear_velocity.y, -10, 0.0005) << rate;
    }
}

TEST(physics_scene, groups_and_masks_decide_what_rests_on_what)
{
    ticking_world world;
    world.physics.create_box({0, -0.5, 0}, {50, 0.5f, 50}, 0, 0, 0, false, false);
    const auto* resting = world.physics.create_box({-3, 3, 0}, {0.5f, 0.5f, 0.5f}, 1, 0, 0, false, false);
    const auto* falling = world.physics.create_box({3, 3, 0}, {0.5f, 0.5f, 0.5f}, 1, 128, -1, false, false);
    world.tick(120);
    EXPECT_NEAR(resting->transform.columns[3].xyz.y, 0.45, 0.05);
    EXPECT_NEAR(falling->transform.columns[3].xyz.y, -17.06, 0.005);
}
