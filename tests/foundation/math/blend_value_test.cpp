#include "foundation/math/blend_value.h"

#include <gtest/gtest.h>

namespace
{

constexpr uint32_t ease_in = 1, ease_out = 2, ease_in_out = 3;

// The curve from 0 to 1 over 100 steps.
float curve_at(float step, uint32_t mode, uint32_t family, uint8_t power = 2)
{
    c_math_blend_value<float> curve(100);
    curve.curve_power = power;
    return c_math_blend_value<float>::evaluate_curve(0, 1, 100, mode, family, curve, step);
}

template <class T> void update_times(c_math_blend_value<T>& value, uint32_t count)
{
    for (uint32_t i = 0; i < count; ++i)
        value.update();
}

} // namespace

TEST(blend_value, reaches_its_target_after_one_resting_update)
{
    c_math_blend_value<float> value(20, 10);
    EXPECT_FALSE(value.is_blending());
    value.set_target(30);
    EXPECT_TRUE(value.is_blending());
    value.update();
    EXPECT_EQ(value.get(), 10);
    for (uint32_t step = 1; step <= 20; ++step)
    {
        value.update();
        EXPECT_FLOAT_EQ(value.get(), 10.0f + step);
    }
    EXPECT_TRUE(value.is_blending());
    value.update();
    EXPECT_FALSE(value.is_blending());
    EXPECT_EQ(value.get(), 30);
}

TEST(blend_value, only_a_large_change_of_target_restarts_it)
{
    c_math_blend_value<float> value(20);
    value.set_target(1);
    update_times(value, 15);
    EXPECT_EQ(value.step, 15);
    value.set_target(1);
    EXPECT_EQ(value.step, 15);
    EXPECT_EQ(value.start, 0);

    value.set_target(1.05f);
    const float rest = 1.05f - value.current;
    value.update();
    EXPECT_FLOAT_EQ(value.current, value.start + rest * 0.75f);

    value.set_target(3);
    EXPECT_EQ(value.step, 0);
}

TEST(blend_value, snaps_without_distance_or_duration)
{
    c_math_blend_value<float> near_target(20);
    near_target.set_target(0.001f);
    near_target.update();
    EXPECT_EQ(near_target.get(), 0.001f);

    c_math_blend_value<float> at_once(0);
    at_once.set_target(5);
    at_once.update();
    EXPECT_EQ(at_once.get(), 0);
    at_once.update();
    EXPECT_EQ(at_once.get(), 5);

    c_math_blend_value<float> held(3, 0, 4);
    held.set_target(5);
    update_times(held, 4);
    EXPECT_EQ(held.get(), 0) << "an unknown mode holds the start";
    held.update();
    EXPECT_EQ(held.get(), 5);
}

TEST(blend_value, every_family_joins_start_and_target)
{
    for (uint32_t family = 0; family <= 6; ++family)
    {
        for (uint8_t power = 1; power <= (family == 0 ? 6 : 1); ++power)
        {
            SCOPED_TRACE(testing::Message() << "family " << family << ", power " << int(power));
            const float reach = family == 1 ? 0.001f : 1e-6f; // the exponential never quite starts or ends
            for (uint32_t mode = ease_in; mode <= ease_in_out; ++mode)
            {
                EXPECT_NEAR(curve_at(0, mode, family, power), 0, reach);
                EXPECT_NEAR(curve_at(100, mode, family, power), 1, reach);
            }
            for (float step = 0; step <= 100; step += 7)
            {
                EXPECT_NEAR(curve_at(step, ease_in, family, power), 1 - curve_at(100 - step, ease_out, family, power),
                            1e-5);
                EXPECT_NEAR(curve_at(step, ease_in_out, family, power),
                            1 - curve_at(100 - step, ease_in_out, family, power), 1e-5);
            }
        }
    }
}

TEST(blend_value, each_easing_curve_gives_its_expected_value)
{
    const struct
    {
        uint32_t mode, family;
        uint8_t power;
        float step, value;
    } cases[] = {
        {ease_in, 0, 2, 50, 0.25f},
        {ease_in, 0, 3, 50, 0.125f},
        {ease_in, 0, 4, 50, 0.0625f},
        {ease_in, 0, 5, 50, 0.03125f},
        {ease_in, 0, 9, 50, 0.03125f},
        {ease_in_out, 0, 3, 25, 0.0625f},
        {ease_in, 1, 0, 90, 0.5f},
        {ease_out, 2, 0, 50, 0.70710677f},
        {ease_in, 3, 0, 60, 0.2f},
        {ease_out, 4, 0, 50, 0.765625f},
        {ease_out, 7, 0, 50, 0.765625f},
        {ease_in, 5, 0, 50, -0.0875f},
        {ease_in_out, 5, 0, 25, -0.09953125f},
    };
    for (const auto& [mode, family, power, step, value] : cases)
        EXPECT_NEAR(curve_at(step, mode, family, power), value, 1e-6) << mode << ", " << family << ", " << int(power);
}

TEST(blend_value, short_durations_are_not_overshot)
{
    // Half a step of duration still takes the curve as one whole step long.
    const c_math_blend_value<float> curve(0.5f);
    EXPECT_FLOAT_EQ(c_math_blend_value<float>::evaluate_curve(0, 1, 0.5f, ease_in, 0, curve, 0.5f), 0.25f);
    EXPECT_FLOAT_EQ(c_math_blend_value<float>::evaluate_curve(0, 1, 0.5f, ease_in, 3, curve, 0.6f), 0.2f);
}

TEST(blend_color8, channels_move_linearly_and_truncate)
{
    blend_color8 color(20, {255, 255, 255, 0});
    color.channels[0].set_target(0);
    color.channels[3].set_target(255);
    for (auto& channel : color.channels)
        update_times(channel, 8);
    EXPECT_EQ(color.channels[0].get(), 165); // 255 - 89.25
    EXPECT_EQ(color.channels[1].get(), 255);
    EXPECT_EQ(color.channels[3].get(), 89);

    color.reset({1, 2, 3, 4});
    color.channels[0].update();
    EXPECT_EQ(color.channels[0].get(), 1);
}
