#include "foundation/math/vector.h"

#include "foundation/math/values.h"
#include "support/near.h"

#include <numbers>

namespace
{

constexpr float nan_f = std::numeric_limits<float>::quiet_NaN();
constexpr double nan_d = std::numeric_limits<double>::quiet_NaN();

} // namespace

TEST(vector, normalises_what_has_no_direction_to_the_unit_x_vector)
{
    mm_vec2 flat;
    EXPECT_EQ(vec2_normalize(flat), (mm_vec2{1, 0}));
    mm_vec3 zero;
    EXPECT_EQ(vec3_normalize(zero), (mm_vec3{1, 0, 0}));
    mm_vec3 broken = {0, nan_f, 0};
    EXPECT_EQ(vec3_normalize(broken), (mm_vec3{1, 0, 0}));
    mm_vec3d broken_position = {1, 2, nan_d};
    EXPECT_EQ(vec3d_normalize(broken_position), (mm_vec3d{1, 0, 0}));

    mm_vec3 v = {2, -3, 6};
    EXPECT_TRUE(near(vec3_normalize(v), {2 / 7.0f, -3 / 7.0f, 6 / 7.0f}));
    EXPECT_EQ(v, vec3_normalized({2, -3, 6})) << "normalising changes its operand";
}

TEST(vector, rotates_by_the_right_hand_rule)
{
    EXPECT_EQ(vec3_cross({1, 0, 0}, {0, 1, 0}), (mm_vec3{0, 0, 1}));
    EXPECT_EQ(vec3d_cross({0, 1, 0}, {0, 0, 1}), (mm_vec3d{1, 0, 0}));
    EXPECT_TRUE(near(vec3_rotate_x({5, 1, 0}, pi / 2), {5, 0, 1}));
    EXPECT_TRUE(near(vec3_rotate_y({0, 5, 1}, pi / 2), {1, 5, 0}));
    EXPECT_TRUE(near(vec3d_rotate_z({1, 0, 5}, std::numbers::pi / 2), {0, 1, 5}));
}

TEST(vector, signed_angle_has_the_sign_of_the_rotation)
{
    const struct
    {
        mm_vec2 to;
        float angle;
    } cases[] = {{{0, 1}, (pi / 2)}, {{0, -1}, -(pi / 2)}, {{-1, 0}, -2 * (pi / 2)}, {{1, 0}, -0.0f}};
    for (const auto& [to, angle] : cases)
    {
        EXPECT_FLOAT_EQ(vec2_signed_angle({1, 0}, to), angle) << to.x << ", " << to.y;
        EXPECT_EQ(std::signbit(vec2_signed_angle({1, 0}, to)), std::signbit(angle)) << to.x << ", " << to.y;
    }
}

TEST(vector, minimum_and_maximum_prefer_the_second_operand_where_one_is_not_a_number)
{
    EXPECT_EQ(vec3d_min({nan_d, 1, 5}, {3, 2, 4}), (mm_vec3d{3, 1, 4}));
    EXPECT_EQ(vec3d_max({nan_d, 1, 5}, {3, 2, 4}), (mm_vec3d{3, 2, 5}));
    EXPECT_TRUE(std::isnan(vec3d_min({3, 0, 0}, {nan_d, 0, 0}).x));
}

TEST(vector, integer_vectors_truncate_and_wrap)
{
    EXPECT_EQ(vec3i_div_scalar({-7, 7, 0}, 2), (mm_vec3i{-3, 3, 0}));
    EXPECT_EQ(vec3i_add({INT32_MAX, 1, 2}, {1, 1, 1}), (mm_vec3i{INT32_MIN, 2, 3}));
}

TEST(color, is_stored_as_rgba)
{
    EXPECT_EQ(std::bit_cast<uint32_t>(color8_from_palette_index(1)), 0xFF532B1D);
    EXPECT_EQ(std::bit_cast<uint32_t>(color8_from_palette_index(16)), 0xFFE8F1FF);
    EXPECT_EQ(std::bit_cast<uint32_t>(color8_from_palette_index(31)), 0xFFAACCFF);
}

TEST(color, converts_hue_saturation_and_value)
{
    const struct
    {
        mm_vec3 hsv;
        mm_color8 color;
    } cases[] = {
        {{0, 1, 1}, {255, 0, 0, 255}},        {{1, 1, 1}, {255, 0, 0, 255}},
        {{0.5f, 1, 1}, {0, 255, 255, 255}},   {{0.25f, 0.5f, 1}, {191, 255, 127, 255}},
        {{0.4f, 0, 0.2f}, {51, 51, 51, 255}}, {{0.75f, 1, 1}, {127, 0, 255, 255}},
        {{-5, 7, nan_f}, {0, 0, 0, 255}},     {{0.9f, 1, 0.5f}, {127, 0, 76, 255}},
    };
    for (const auto& [hsv, color] : cases)
        EXPECT_EQ(color8_from_hsv(hsv.x, hsv.y, hsv.z), color) << hsv.x << ", " << hsv.y << ", " << hsv.z;
}

TEST(color, blends_each_channel_truncating)
{
    EXPECT_EQ(color8_lerp({0, 0, 0, 0}, {255, 255, 255, 255}, 0.5f), (mm_color8{127, 127, 127, 127}));
    EXPECT_EQ(color8_lerp({255, 10, 0, 100}, {0, 20, 1, 100}, 0.5f), (mm_color8{128, 15, 0, 100}));
}

TEST(quarter_turns, agree_with_sine_and_cosine)
{
    for (int32_t n = -9; n <= 9; ++n)
    {
        EXPECT_EQ(cos_quarter_turns(n), std::lround(std::cos(n * std::numbers::pi / 2))) << n;
        EXPECT_EQ(sin_quarter_turns(n), std::lround(std::sin(n * std::numbers::pi / 2))) << n;
    }
}

TEST(bit_sets, keep_each_member_apart)
{
    mm_bitset32 small;
    bitset32_set(small, 33, true);
    EXPECT_EQ(small.bits, 2u);
    EXPECT_TRUE(bitset32_test(small, 1));
    bitset32_set(small, 2, false);
    bitset32_set(small, 1, false);
    EXPECT_EQ(small.bits, 0u);

    mm_bitset128 large;
    bitset128_set(large, 64, true);
    bitset128_set(large, 128, true);
    EXPECT_EQ(large, (mm_bitset128{{0, 1}}));
    EXPECT_TRUE(bitset128_test(large, 64));
    EXPECT_FALSE(bitset128_test(large, 0));
    EXPECT_FALSE(bitset128_test(large, 128));
    EXPECT_FALSE(bitset128_test(large, 192));
}
