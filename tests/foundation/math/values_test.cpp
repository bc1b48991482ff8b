#include "foundation/clock.h"
#include "foundation/math/random.h"
#include "foundation/math/remainder.h"
#include "foundation/math/values.h"

#include <gtest/gtest.h>

static constexpr float nan_f32 = std::numeric_limits<float>::quiet_NaN();
static constexpr float infinity = std::numeric_limits<float>::infinity();

TEST(values, clamp_gives_a_number_for_every_input)
{
    EXPECT_EQ(clamped(5, 0, 3), 3);
    EXPECT_EQ(clamped(-1, 0, 3), 0);
    EXPECT_EQ(clamped(2, 3, 1), 1);
    EXPECT_EQ(clamped(nan_f32, -1.0f, 1.0f), -1.0f);
    EXPECT_EQ(clamped(nan_f32, 1.0f, -1.0f), -1.0f);
    uint32_t value = 4'000'000'000;
    clamp(value, 1u, 64u);
    EXPECT_EQ(value, 64u);
}

TEST(values, min_and_max_give_the_second_of_two_equals)
{
    EXPECT_TRUE(std::signbit(min(0.0f, -0.0f)));
    EXPECT_TRUE(std::signbit(max(0.0f, -0.0f)));
    EXPECT_EQ(lerp(2.0, 4.0, 0.5f), 3.0);
}

TEST(remainder, is_the_same_as_that_of_fmod)
{
    std::vector<float> numbers = {0.0f, 1e-45f, 1e-38f, 1.2e-7f, 0.1f, 1, 9, 1e7f, 3.4e38f, infinity, nan_f32};
    for (uint32_t i = 0; i < 2000; ++i)
        numbers.push_back(std::bit_cast<float>(i * 2654435761u));
    for (const float a : numbers)
        for (const float b : numbers)
            for (const float dividend : {a, -a})
            {
                const float expected = std::fmod(dividend, b), found = get_remainder(dividend, b);
                ASSERT_TRUE(std::isnan(expected) ? std::isnan(found)
                                                 : std::bit_cast<uint32_t>(expected) == std::bit_cast<uint32_t>(found))
                    << dividend << " % " << b << " = " << expected << ", not " << found;
            }
}

TEST(values, floats_become_integers_without_undefined_results)
{
    struct
    {
        double x;
        int32_t as_i32;
        uint32_t as_u32;
    } cases[] = {{-0.9, 0, 0},
                 {1.9, 1, 1},
                 {-1.5, -1, 0},
                 {2147483647.9, 2147483647, 2147483647u},
                 {2147483648.0, INT32_MIN, 2147483648u},
                 {-2147483648.9, INT32_MIN, 0},
                 {4294967295.9, INT32_MIN, 4294967295u},
                 {4294967296.0, INT32_MIN, 0},
                 {1e300, INT32_MIN, 0},
                 {-infinity, INT32_MIN, 0},
                 {nan_f32, INT32_MIN, 0}};
    for (const auto& [x, as_i32, as_u32] : cases)
    {
        EXPECT_EQ(truncate_to_i32(x), as_i32) << x;
        EXPECT_EQ(truncate_to_u32(x), as_u32) << x;
    }
    for (float x : {infinity, -infinity, nan_f32})
        EXPECT_EQ(finite_or_zero(x), 0.0f);
    EXPECT_EQ(finite_or_zero(1e30f), 1e30f);
}

TEST(values, rounding_takes_halves_up)
{
    for (auto [x, rounded] : {std::pair{2.5, 3}, {2.4, 2}, {-2.5, -2}, {-2.6, -3}})
    {
        EXPECT_EQ(round_to_int(x), rounded);
        EXPECT_EQ(round_to_int_f32(static_cast<float>(x)), rounded);
    }
    EXPECT_EQ(round_to_step(7.4, 5), 5.0);
    EXPECT_EQ(round_to_step(7.5, 5), 10.0);
}

TEST(random, seeded_numbers_are_the_same_everywhere)
{
    uint32_t state = 0;
    EXPECT_EQ(random_lcg_next(state), 38);
    EXPECT_EQ(state, 2531011u);
    EXPECT_EQ(random_lcg_next(state), 7719);
}

TEST(random, ranges_include_their_documented_ends)
{
    int lowest = 0, highest = 0, largest = 0;
    uint32_t state = 0;
    bool drawn[3] = {};
    for (int i = 0; i < 200'000; ++i)
    {
        const int value = random_lcg_range_i16(state, -63, 64);
        lowest = std::min(lowest, value);
        highest = std::max(highest, value);
        ASSERT_LT(random_range_u16(0, 2), 2);
        drawn[random_lcg_range_u16(state, 0, 2)] = true;
        const float real = random_lcg_range_f32(state, 1, 3);
        ASSERT_TRUE(real >= 1 && real <= 3);
        largest = std::max(largest, mm_rand());
        ASSERT_GE(random_range_f32(5, 6), 5.0f);
    }
    EXPECT_EQ(lowest, -63);
    EXPECT_EQ(highest, 64);
    EXPECT_TRUE(drawn[0] && drawn[1] && drawn[2]);
    EXPECT_GT(largest, 32'000);
    EXPECT_LE(largest, 32'767);
}

TEST(clock, milliseconds_follow_the_nanoseconds)
{
    get_time_milliseconds();
    const uint64_t begin = get_time_nanoseconds();
    const uint32_t begin_ms = get_time_milliseconds();
    while (get_time_nanoseconds() - begin < 3'000'000)
    {
    }
    const uint32_t passed = get_time_milliseconds() - begin_ms;
    EXPECT_GE(passed, 2u);
    EXPECT_LE(passed, (get_time_nanoseconds() - begin) / 1'000'000 + 1);
}
