#include "environment/ocean/fft.h"
#include "foundation/math/random.h"

#include <gtest/gtest.h>

#include <complex>
#include <numbers>

static std::complex<double> wave(double turns)
{
    return std::polar(1.0, 2 * std::numbers::pi * turns);
}

TEST(fft, agrees_with_the_definition_for_any_size)
{
    EXPECT_EQ(mm_fft_create_1d(0), nullptr);
    EXPECT_EQ(mm_fft_create_1d(1), nullptr);
    uint32_t random_state = 1;
    for (const uint32_t size : {2u, 3u, 4u, 7u, 8u, 16u, 32u, 60u, 64u, 100u, 256u, 1000u})
    {
        const std::unique_ptr<mm_fft_plan> plan = mm_fft_create_1d(size);
        std::vector<float> input(2 * size), output(2 * size);
        for (int repeat = 0; repeat < 2; ++repeat) // A plan keeps no state between transforms.
        {
            for (float& value : input)
                value = random_lcg_range_f32(random_state, -1, 1);
            plan->transform(input.data(), output.data());
            for (uint32_t k = 0; k < size; k += 1 + size / 20)
            {
                std::complex<double> sum = 0;
                for (uint32_t n = 0; n < size; ++n)
                    sum +=
                        std::complex<double>(input[n], input[size + n]) * wave(-double(uint64_t(n) * k % size) / size);
                EXPECT_NEAR(output[k], sum.real(), 1e-4) << size;
                EXPECT_NEAR(output[size + k], sum.imag(), 1e-4) << size;
            }
        }
    }
}

TEST(fft, square_transform_finds_known_frequencies)
{
    constexpr uint32_t side = 64, count = side * side;
    alignas(32) static float input[2 * count], output[2 * count];
    const std::unique_ptr<mm_fft_plan> plan = mm_fft_create_2d();
    const auto expect_only = [&](uint32_t row, uint32_t column, float height)
    {
        for (uint32_t i = 0; i < count; ++i)
        {
            ASSERT_NEAR(output[i], i == row * side + column ? height : 0, 0.01f);
            ASSERT_NEAR(output[count + i], 0, 0.01f);
        }
    };
    for (uint32_t i = 0; i < count; ++i)
    {
        const std::complex<double> value = wave((3.0 * (i / side) + 5.0 * (i % side)) / side);
        input[i] = static_cast<float>(value.real());
        input[count + i] = static_cast<float>(value.imag());
    }
    plan->transform(input, output);
    expect_only(3, 5, 4096);
    plan->transform(input, input); // in place
    EXPECT_TRUE(std::equal(input, input + 2 * count, output));
    // Transforming twice gives the input with reversed indices.
    plan->transform(input, output);
    EXPECT_NEAR(output[0], 4096, 0.01f);
    EXPECT_NEAR(output[1], 4096 * wave(-5.0 / side).real(), 0.1);
}
