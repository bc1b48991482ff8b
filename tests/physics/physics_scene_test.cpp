#include "foundation/containers/aligned_memory.h"
#include "physics/joints/physics_constraint.h"
#include "physics/joints/physics_rope.h"
#include "physics/physics_scene_object.h"
#include "physics/physics_snapshot.h"
#include "physics/ticking_world.h"

#include <gtest/gtest.h>

TEST(physics_scene, free_fall_matches_the_integrator)
{
    // Semi-implicit Euler steps of length h fall g h² n (n + 1) / 2 in n steps.
    for (const auto& [rate, height] : {std::pair(180.0f, 94.972), {120.0f, 94.958}, {60.0f, 94.917}})
    {
        ticking_world world(rate);
        const auto* box = world.physics.create_box({0, 100, 0}, {0.5f, 0.5f, 0.5f}, 1, 0, 0, false, false);
        world.tick(60);
        EXPECT_NEAR(position_of(box).y, height, 0.0005) << rate;
        EXPECT_NEAR(box->linear_velocity.y, -10, 0.0005) << rate;
    }
}

TEST(physics_scene, groups_and_masks_filter_collisions)
{
    ticking_world world;
    world.physics.create_box({0, -0.5, 0}, {50, 0.5f, 50}, 0, 0, 0, false, false);
    const auto* resting = world.physics.create_box({-3, 3, 0}, {0.5f, 0.5f, 0.5f}, 1, 0, 0, false, false);
    const auto* falling = world.physics.create_box({3, 3, 0}, {0.5f, 0.5f, 0.5f}, 1, 128, -1, false, false);
    world.tick(120);
    EXPECT_NEAR(position_of(resting).y, 0.45, 0.05);
    EXPECT_NEAR(position_of(falling).y, -17.06, 0.005);
}

// As on a wagon, which an engine pulls against its resistance.
TEST(physics_scene, load_comes_to_rest_on_a_vehicle_that_a_coupling_pulls)
{
    ticking_world world;
    mm_physics_scene& physics = world.physics;
    const auto add_vehicle = [&](double z)
    {
        auto* const vehicle = physics.create_compound_shape({0, 0, z}, 1000, 0, 0, false, /*keep_awake*/ true);
        vehicle->add_child_box(mat4d_init_identity(), 2, 0.5f, 2);
        return vehicle;
    };
    auto *const wagon = add_vehicle(5), *const engine = add_vehicle(10);
    physics.create_constraint_fixed(physics.anchor_box, engine, engine->transform, {}, true);
    physics.create_constraint_fixed(engine, wagon, mat4d_inverse(engine->transform) * wagon->transform, {}, true);
    auto* const load = physics.create_box({-0.5, 0.7, 5}, {0.4f, 0.2f, 0.3f}, 20, 0, 0, false, /*keep_awake*/ true);
    world.tick(60);
    physics.set_linear_velocity(load, {0.5f, 0, 0.2f});
    const auto run = [&](int ticks)
    {
        for (int i = 0; i < ticks; ++i)
        {
            physics.set_impulse(wagon, {0, 0, -3000}, {}, true);
            world.tick();
        }
        return position_of(load);
    };
    const mm_vec3d place = run(60);
    EXPECT_GT(place.x, -0.49);
    EXPECT_LT(vec3d_distance(run(600), place), 0.001);
}

TEST(physics_scene, snapshot_is_a_file_for_the_librarys_tools)
{
    ticking_world world;
    const uint32_t empty_size = take_physics_snapshot(world.physics).size;
    world.physics.create_box({0, 3, 0}, {0.5f, 0.5f, 0.5f}, 1, 0, 0, false, false);
    world.tick(1);
    const mm_buffer snapshot = take_physics_snapshot(world.physics);
    EXPECT_GT(snapshot.size, empty_size);
    EXPECT_EQ(std::string_view(reinterpret_cast<const char*>(snapshot.data), 7), "BULLETd");
}

namespace
{

// Fragments the heap in a seeded order, so that Bullet's objects get different addresses, in a different order, in each
// run.
class shuffled_heap
{
public:
    explicit shuffled_heap(uint32_t seed)
    {
        std::vector<void*> gaps;
        for (uint32_t i = 0; i < 60000; ++i)
            (i % 2 ? walls : gaps).push_back(mm_aligned_alloc(16 + i / 2 % 60 * 16));
        for (uint32_t i = 0; i < gaps.size(); ++i)
        {
            seed = seed * 1664525 + 1013904223;
            std::swap(gaps[i], gaps[(seed >> 8) % gaps.size()]);
        }
        for (void* gap : gaps)
            mm_aligned_free(gap);
    }

    ~shuffled_heap()
    {
        for (void* wall : walls)
            mm_aligned_free(wall);
    }

private:
    std::vector<void*> walls; // keep the gaps from merging
};

// Drops a pile of boxes, capsules and jointed pairs onto a floor, with ropes on some of them. Wide plates fall on top:
// each hits many bodies in one step, and the order of those contacts must not depend on addresses.
std::vector<mm_mat4d> tumble(uint32_t heap_seed)
{
    const shuffled_heap heap(heap_seed);
    ticking_world world;
    world.physics.create_box({0, -0.5, 0}, {50, 0.5f, 50}, 0, 0, 0, false, false);
    std::vector<mm_physics_scene_object*> objects;
    for (int i = 0; i < 120; ++i)
    {
        const mm_vec3d position = {i % 5 * 1.1, 2 + i / 25 * 1.2, i / 5 % 5 * 1.1 + i * 0.003};
        if (i % 4 == 3)
            objects.push_back(world.physics.create_capsule(position, 0.4f, 0.5f, 2, 0, 0, false, false, i % 3 + 1));
        else
            objects.push_back(world.physics.create_box(position, {0.5f, 0.3f, 0.5f}, 1, 0, 0, false, false));
        if (i % 10 == 9)
            world.physics.create_constraint_ball_socket(objects[i - 1], objects[i], {0.6, 0, 0}, {-0.6, 0, 0},
                                                        i % 20 == 9);
        if (i % 50 == 49)
            world.physics.create_rope(position, {}, position + mm_vec3d{0, 4, 0}, {}, 4, 5, {{0, objects[i], {}}}, 4);
    }
    for (int i = 0; i < 8; ++i)
        objects.push_back(world.physics.create_box({2.2, 12 + i * 2.0, 2.2}, {3, 0.1f, 3}, 5, 0, 0, false, false));
    world.tick(180);
    std::vector<mm_mat4d> state;
    for (const mm_physics_scene_object* object : objects)
        state.push_back(object->transform);
    for (const auto& rope : world.physics.ropes)
        for (const mm_physics_rope_node& node : rope->nodes)
            state.push_back(at(node.position.x, node.position.y, node.position.z));
    return state;
}

} // namespace

TEST(physics_scene_slow, simulation_is_deterministic)
{
    const std::vector<mm_mat4d> first = tumble(1);
    const std::vector<mm_mat4d> again = tumble(2);
    ASSERT_EQ(first.size(), again.size());
    EXPECT_EQ(std::memcmp(first.data(), again.data(), first.size() * sizeof(mm_mat4d)), 0);
}
