#include "environment/sky/scene_clouds.h"
#include "environment/sky/scene_lightning.h"
#include "environment/sky/scene_sky.h"
#include "environment/sky/scene_weather_particles.h"
#include "environment/weather/scene_weather.h"

#include <gtest/gtest.h>

TEST(sky, has_the_same_stars_for_everyone_but_none_at_the_poles)
{
    c_scene_sky a, b;
    uint32_t state_a = 1842597425, state_b = state_a;
    a.initialise({}, {}, state_a);
    b.build_stars(state_b);
    EXPECT_EQ(state_a, state_b);
    ASSERT_EQ(a.stars.size(), 40000u);
    for (uint32_t i = 0; i < a.stars.size(); i += 4)
    {
        ASSERT_EQ(a.stars[i].position, b.stars[i].position);
        const mm_vec3 centre = (a.stars[i].position + a.stars[i + 2].position) / 2;
        ASSERT_NEAR(vec3_length(centre), 19000, 1);
        ASSERT_GT(vec3_distance(centre / 19000, {0, 0, 1}), 0.2399f);
        ASSERT_GT(vec3_distance(centre / 19000, {0, 0, -1}), 0.3199f);
        const float side = vec3_distance(a.stars[i].position, a.stars[i + 1].position);
        ASSERT_GT(side, 9.9f);
        ASSERT_LT(side, 40.1f);
    }
}

TEST(clouds, grow_drift_and_leave)
{
    c_scene_weather calm;
    c_scene_clouds clouds;
    clouds.initialise(7);
    EXPECT_EQ(clouds.clouds.size(), 0u);
    clouds.wanted_count = 50;
    clouds.wind = {-0.4f, 0};
    clouds.update(1, calm, {100000, 0, 0});
    ASSERT_EQ(clouds.clouds.size(), 50u);
    const c_scene_cloud first = clouds.clouds[0];
    EXPECT_NEAR(first.heading, std::acos(-1.0f), 1e-5f); // towards -x
    EXPECT_LT(first.current_scale.x, 0.01f * first.target_scale.x);
    for (int i = 0; i < 600; ++i)
        clouds.update(1, calm, {100000, 0, 0});
    EXPECT_LT(clouds.clouds[0].position.x, first.position.x - 600 * 0.1 * 0.4);
    EXPECT_GT(clouds.clouds[0].position.x, first.position.x - 600 * 0.5 * 0.4);
    EXPECT_GT(clouds.clouds[0].current_scale.x, first.current_scale.x);
    EXPECT_EQ(clouds.clouds[0].transform.columns[3].xyz, clouds.clouds[0].position);
    for (const c_scene_cloud& cloud : clouds.clouds)
        EXPECT_LT(std::abs(cloud.position.x - 100000), 3300);

    clouds.wanted_count = 10;
    for (int i = 0; i < 3000; ++i)
        clouds.update(400, calm, {100000, 0, 0}); // as while time is skipped
    EXPECT_LE(clouds.clouds.size(), 11u);
}

TEST(clouds, swirl_around_a_tornado)
{
    c_scene_weather stormy;
    c_scene_clouds clouds;
    clouds.wanted_count = 200;
    clouds.initialise(1);
    stormy.spawn_tornado(clouds.clouds[3].position.x, 0, clouds.clouds[3].position.z); // right through one of them
    clouds.wind = {};
    const mm_ring_queue<c_scene_cloud> before = clouds.clouds;
    clouds.update(1, stormy, {});
    int swirling = 0;
    for (uint32_t i = 0; i < 100; ++i)
    {
        const mm_vec3d& at = clouds.clouds[i].position;
        ASSERT_TRUE(std::isfinite(at.x) && std::isfinite(clouds.clouds[i].heading));
        const mm_vec3d from_top = before[i].position - stormy.tornadoes[0].top_pos;
        const mm_vec3d moved = at - before[i].position;
        swirling += from_top.x * moved.z - from_top.z * moved.x > 0;
    }
    EXPECT_GE(swirling, 99);
}

TEST(lightning, flickers_and_dies_away)
{
    c_scene_lightning lightning;
    for (int i = 0; i < 15; ++i)
        lightning.update();
    EXPECT_FALSE(lightning.is_visible()); // nothing has struck yet
    lightning.strike({1, 2, 3});
    for (int i = 0; i < 15; ++i)
    {
        EXPECT_TRUE(lightning.is_animating());
        lightning.update();
        EXPECT_LE(lightning.light.color.x, 90000);
        EXPECT_LT(lightning.bolt_mesh_index, 3u);
    }
    EXPECT_EQ(lightning.light.color.x, 90000);
    EXPECT_FALSE(lightning.is_animating());
    int fading = 0;
    for (; lightning.is_visible(); ++fading)
        lightning.update();
    EXPECT_EQ(fading, 52);
    EXPECT_FALSE(lightning.light.is_on);
}

TEST(weather_particles, stay_around_the_viewer)
{
    c_scene_weather_particles rain;
    uint32_t state = 1;
    rain.initialise(state);
    for (c_scene_weather_particles::pool& pool : rain.pools)
        pool.active_count = pool.particles.size();
    rain.pools[0].particles[0] = {{100, 0, 0}, {}};
    rain.pools[0].particles[1] = {{-200, 0, 0}, {}};
    rain.wrap({});
    EXPECT_NEAR(rain.pools[0].particles[0].position.x, 25, 1e-9);
    EXPECT_NEAR(rain.pools[0].particles[1].position.x, 25, 1e-9);

    const mm_vec3d viewers[] = {{0, 0, 0}, {10000, 50, -3}, {1e18, 0, 0}}; // Teleport.
    for (const mm_vec3d& viewer : viewers)
    {
        rain.update(viewer);
        for (const c_scene_weather_particles::pool& pool : rain.pools)
        {
            for (const c_weather_particle& particle : pool.particles)
            {
                for (uint32_t axis = 0; axis < 3; ++axis)
                    ASSERT_LE(std::abs(particle.position[axis] - viewer[axis]), 37.5 + std::abs(viewer[axis]) * 1e-15);
            }
        }
    }

    const struct
    {
        int32_t rate;
        uint32_t alive;
    } bursts[] = {{0, 0}, {60, 20}, {30, 10}};
    for (const auto& b : bursts)
    {
        rain.burst_rate = b.rate;
        for (int i = 0; i < 100; ++i)
            rain.update({});
        EXPECT_NEAR(rain.bursts.size(), b.alive, 1);
    }
}
