#include "foundation/math/grid_noise.h"

#include <gtest/gtest.h>

#include "foundation/math/values.h"

TEST(grid_noise, unseeded_repeats_from_cell_to_cell)
{
    const mm_vec2i cell = {512, 512};
    for (const mm_vec2i& still : {mm_vec2i{0, 0}, {512, 0}, {256, 256}, {1024, 512}, {-512, -256}})
        EXPECT_EQ(gradient_noise_2d_at(cell, still.x, still.y), 0) << still.x << ", " << still.y;
    EXPECT_FLOAT_EQ(gradient_noise_2d(cell, 128, 0), 75);
    EXPECT_FLOAT_EQ(gradient_noise_2d(cell, 128 - 512, 512), 75);
    EXPECT_FLOAT_EQ(gradient_noise_2d(cell, -1, 0), gradient_noise_2d(cell, 511, 0));
    EXPECT_FLOAT_EQ(gradient_noise_2d({512, 256}, 0, 64), 37.5f);
}

TEST(grid_noise, seeded_joins_without_seams_and_depends_on_the_seed)
{
    const mm_vec2i cell = {100, 100};
    EXPECT_NEAR(gradient_noise_2d_seeded(cell, 50, 50, 0), 0, 1e-6);

    bool seeds_differ = false;
    for (float y = -270; y < 300; y += 50) // avoid the corners, where the value is discontinuous
    {
        for (const float border : {-200.0f, -100.0f, 0.0f, 100.0f})
        {
            const float left = gradient_noise_2d_seeded(cell, border - 0.01f, y, 7);
            const float right = gradient_noise_2d_seeded(cell, border + 0.01f, y, 7);
            EXPECT_NEAR(left, right, 0.01f) << border << ", " << y;
            seeds_differ = seeds_differ || std::fabs(left - gradient_noise_2d_seeded(cell, border, y, 8)) > 0.1f;
        }
    }
    EXPECT_TRUE(seeds_differ);
}

TEST(values, inverse_lerp_stays_in_the_unit_range)
{
    const struct
    {
        float value, from, to, result;
    } cases[] = {{5, 0, 10, 0.5f}, {15, 0, 10, 1}, {-5, 0, 10, 0}, {3, 3, 3, 0}, {4, 3, 3, 1}, {2.5f, 10, 0, 0.75f}};
    for (const auto& [value, from, to, result] : cases)
        EXPECT_EQ(inverse_lerp_clamped(value, from, to), result) << value << ", " << from << ", " << to;
}

TEST(values, a_vector_rounds_to_a_step)
{
    EXPECT_EQ(vec3d_round_to_step({7.4, -7.5, 2.5}, 5), (mm_vec3d{5, -5, 5}));
}
