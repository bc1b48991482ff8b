#include "environment/ocean/scene_ocean.h"
#include "foundation/archive.h"
#include "foundation/geometry.h"

#include <gtest/gtest.h>

#include <thread>

namespace
{

// A sea of its own from a world's seed.
struct ocean_world
{
    explicit ocean_world(uint32_t seed = 1, const uint8_t* map = nullptr) : random_state(seed)
    {
        ocean.start_session(random_state, map);
    }
    void run_to(uint32_t tick)
    {
        while (ocean.ocean_time < tick)
            ocean.update(ocean.ocean_time + 1);
    }
    float height(double x, double z) const { return ocean.get_surface_height({x, 0, z}); }
    // Of the water at the surface.
    mm_vec3 velocity(double x, double z) const
    {
        mm_vec3 result;
        ocean.get_surface_height_and_velocity({x, 100, z}, result);
        return result;
    }

    uint32_t random_state;
    c_scene_ocean ocean;
};

void expect_near(const mm_vec3& a, const mm_vec3& b, float tolerance)
{
    EXPECT_NEAR(a.x, b.x, tolerance);
    EXPECT_NEAR(a.y, b.y, tolerance);
    EXPECT_NEAR(a.z, b.z, tolerance);
}

} // namespace

TEST(ocean, is_the_same_for_a_seed_in_every_place_and_at_any_time)
{
    ocean_world world;
    EXPECT_EQ(world.random_state, 1842597425u); // where the sky goes on drawing
    const auto check = [&]
    {
        for (const double shift : {0.0, 208.0, -208.0 * 100})
        {
            EXPECT_NEAR(world.height(0, shift), -0.240f, 0.003f);
            EXPECT_NEAR(world.height(10 + shift, 20), 0.488f, 0.003f);
            EXPECT_NEAR(world.height(-50, 35 + shift), -0.268f, 0.003f);
            EXPECT_NEAR(world.height(100 + shift, -100 + shift), -0.129f, 0.003f);
            expect_near(world.velocity(10, 20 + shift), {-0.37f, -0.01f, 0.77f}, 0.01f);
        }
    };
    world.run_to(600);
    check();
    // The waves repeat after 12000 ticks; the readers see those of the tick before.
    const uint32_t thirty_days = 30u * 24 * 3600 * 60;
    world.ocean.update(thirty_days + 598);
    world.ocean.update(thirty_days + 599);
    world.ocean.update(thirty_days + 600);
    check();
}

TEST(ocean, moves_no_faster_at_the_start_of_a_session_than_later)
{
    ocean_world world;
    for (uint32_t tick = 1; tick < 5; ++tick)
    {
        EXPECT_GT(std::abs(world.height(10, 20)), 0.01f);
        EXPECT_LT(vec3_length(world.velocity(10, 20)), 3.0f);
        world.run_to(tick);
    }
}
