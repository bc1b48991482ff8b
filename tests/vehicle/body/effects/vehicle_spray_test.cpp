#include "vehicle/body/effects/vehicle_spray.h"

TEST(vehicle_spray, grows_with_speed_up_to_its_capacity)
{
    const c_spray_source source = {{1, 0, 2}, {}, {1, 1, 0}, 30};
    const struct
    {
        size_t spray, trail, splash;
        float speed;
        uint32_t before, added;
    } cases[] = {{400, 400, 0, 5.9f, 0, 0}, {400, 0, 0, 15, 0, 20},    {0, 40, 0, 15, 0, 10}, {0, 0, 2, 0, 0, 40},
                 {400, 0, 0, 50, 1000, 8},  {0, 400, 0, 50, 1000, 12}, {0, 0, 5, 0, 1000, 24}};
    for (const auto& row : cases)
    {
        c_spray_particle_system system;
        for (uint32_t i = 0; i < row.before; ++i)
            system.particles.push_back({.life = 5});
        system.update_body_spray(
            {std::vector(row.spray, source), std::vector(row.trail, source), std::vector(row.splash, source)},
            {0, 0, row.speed});
        EXPECT_EQ(system.particles.size(), row.before + row.added) << &row - cases;
        for (int tick = 0; tick < 40; ++tick)
            system.update_body_spray({}, {});
        EXPECT_TRUE(system.particles.empty());
    }
}

TEST(vehicle_spray, splash_of_a_fast_hull_stays_near_it)
{
    c_spray_particle_system system;
    system.update_body_spray({{}, {}, {{{}, {0, 0, 30}, {0, 1, -1}, 30}}}, {0, 0, 30});
    for (int tick = 0; tick < 20; ++tick)
        system.update_body_spray({}, {});
    ASSERT_FALSE(system.particles.empty());
    for (const c_spray_particle& particle : system.particles)
        EXPECT_LT(vec3d_distance(particle.position, {0, 0, 10}), 5) << "of the hull's place after 20 ticks";
}

TEST(vehicle_spray, foam_drifts_grows_and_ends)
{
    c_wake_patch_set set;
    set.configure(40, 500);
    EXPECT_EQ(set.patches.size(), 500u);
    EXPECT_FLOAT_EQ(set.scale, 1.7f);
    set.configure(10, 500);
    EXPECT_EQ(set.patches.size(), 200u);
    EXPECT_FLOAT_EQ(set.scale, 1.02f);

    set.update_body({{.position = {100, 1, 0}}}, {0, 0, 25});
    c_wake_patch& patch = set.patches[0];
    EXPECT_NEAR(patch.full_half_size, 0.6875f * 1.02f, 0.1875f * 1.02f + 1e-5f);
    patch.lifetime = 50;
    for (int tick = 0; tick < 25; ++tick)
        set.update_body({}, {});
    EXPECT_FLOAT_EQ(patch.get_half_size(), patch.full_half_size * 0.625f);
    EXPECT_NEAR(patch.position.z, 25.0 / 60 * (1 - std::pow(0.95, 25)) / 0.05, 0.06);
    for (int tick = 25; tick < 50; ++tick)
    {
        EXPECT_TRUE(patch.is_active());
        set.update_body({}, {});
    }
    EXPECT_FALSE(patch.is_active());
}
