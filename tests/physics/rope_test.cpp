#include "physics/joints/physics_rope.h"

#include "physics/physics_scene_object.h"
#include "physics/ticking_world.h"

#include <gtest/gtest.h>

namespace
{

double length_of(const mm_physics_rope& rope)
{
    double length = 0;
    for (uint32_t i = 1; i < rope.nodes.count(); ++i)
        length += vec3d_distance(rope.nodes[i - 1].position, rope.nodes[i].position);
    return length;
}

} // namespace

TEST(rope, starts_evenly_between_its_ends)
{
    ticking_world world;
    const mm_physics_rope* rope = world.physics.create_rope({0, 0, 0}, {}, {8, 4, 0}, {4, 0, 8}, 3, 20, {}, 8);
    ASSERT_EQ(rope->nodes.count(), 5u);
    ASSERT_EQ(rope->links.count(), 4u);
    EXPECT_EQ(rope->links[3].rest_length, 2);
    EXPECT_EQ(rope->links[3].c1, 4);
    EXPECT_EQ(rope->nodes[1].position, (mm_vec3d{2, 1, 0}));
    EXPECT_EQ(rope->nodes[3].velocity, (mm_vec3{3, 0, 6}));
    EXPECT_EQ(rope->nodes[3].normal, (mm_vec3{0, 1, 0}));
}

TEST(rope, hangs_at_the_length_it_is_given)
{
    ticking_world world;
    auto* hook = world.physics.create_box({0, 50, 0}, {0.5f, 0.5f, 0.5f}, 0, 0, 0, false, false);
    // The ends start 4 m apart and slightly offset: a perfectly vertical rope would stay folded.
    mm_physics_rope* rope =
        world.physics.create_rope({0, 49.5, 0}, {}, {1, 45.6, 0}, {}, 3, 20, {{0, hook, {0, -0.5f, 0}}}, 8);
    world.tick(600);
    EXPECT_NEAR(length_of(*rope), 8, 0.15);
    EXPECT_NEAR(rope->nodes[4].position.y, 41.5, 0.15);

    world.physics.set_object_rope_rest_length(5, rope);
    world.tick(600);
    EXPECT_NEAR(length_of(*rope), 5, 0.15);
    mm_vec3d anchor;
    rope->get_anchor_position(anchor, 0);
    EXPECT_EQ(anchor, (mm_vec3d{0, 49.5, 0}));
}

TEST(rope, carries_a_load)
{
    ticking_world world;
    auto* hook = world.physics.create_box({0, 50, 0}, {0.5f, 0.5f, 0.5f}, 0, 0, 0, false, false);
    auto* load = world.physics.create_box({0, 45, 0}, {0.5f, 0.5f, 0.5f}, 100, 0, 0, false, false);
    world.physics.create_rope({0, 50, 0}, {}, {0, 45, 0}, {}, 3, 20, {{0, hook, {}}, {4, load, {}}}, 6);
    world.tick(900);
    EXPECT_NEAR(position_of(load).y, 44, 0.5);
}

TEST(rope, is_restored_from_its_records)
{
    ticking_world world;
    mm_physics_rope* rope = world.physics.create_rope({0, 0, 0}, {}, {4, 0, 0}, {}, 1, 20, {}, 4);
    world.tick(30);
    const mm_array<mm_physics_rope_node> nodes = rope->nodes;
    const mm_array<mm_physics_rope_link> links = rope->links;
    ASSERT_NE(links[0].c0, 0);

    // A restored rope continues like the original. Records from before the first step have no c0.
    mm_physics_rope* restored = world.physics.create_rope({0, 0, 0}, {}, {1, 0, 0}, {}, 1, 20, {}, 4);
    const mm_array<mm_physics_rope_link> unstepped_links = restored->links;
    world.physics.set_object_rope_node_link_data(restored, nodes, unstepped_links);
    world.physics.set_object_rope_node_link_data(restored, mm_array<mm_physics_rope_node>(2), links);
    world.tick();
    EXPECT_LT(vec3d_distance(restored->nodes[1].position, rope->nodes[1].position), 1e-7);
    EXPECT_EQ(restored->links[0].c0, links[0].c0);
}

TEST(rope, outlives_the_object_it_hangs_on)
{
    ticking_world world;
    auto* hook = world.physics.create_box({0, 50, 0}, {0.5f, 0.5f, 0.5f}, 0, 0, 0, false, false);
    mm_physics_rope* rope = world.physics.create_rope({0, 50, 0}, {}, {0, 46, 0}, {}, 3, 20, {{0, hook, {}}}, 4);
    world.tick(60);
    world.physics.destroy_box(hook);
    world.tick(60);
    EXPECT_LT(rope->nodes[0].position.y, 48) << "falls";
    mm_vec3d anchor;
    rope->get_anchor_position(anchor, 0);
    EXPECT_EQ(anchor, rope->nodes[0].position);
    world.physics.destroy_rope(rope);
    world.physics.set_object_rope_rest_length(3, rope);
    world.tick();
    EXPECT_TRUE(world.physics.ropes.empty());
}
