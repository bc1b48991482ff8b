// The remainder of a division of floats.
#pragma once

#include <bit>
#include <cmath>
#include <cstdint>

// Returns the same as std::fmod, which takes a step for each bit of the quotient. Players' formulas can divide 1e38 by
// 1e-7 thousands of times per tick.
inline float get_remainder(float a, float b)
{
    constexpr uint32_t fraction_bits = 23, exponent_mask = 0xFF, step = 40;
    constexpr uint32_t fraction_mask = (1u << fraction_bits) - 1, hidden_bit = 1u << fraction_bits;
    const uint32_t a_bits = std::bit_cast<uint32_t>(a), b_bits = std::bit_cast<uint32_t>(b);
    const uint32_t a_exponent = a_bits >> fraction_bits & exponent_mask;
    const uint32_t b_exponent = b_bits >> fraction_bits & exponent_mask;
    if (a_exponent < b_exponent || a_exponent == exponent_mask || b_exponent == 0) // smaller, not finite or denormal
        return std::fmod(a, b);
    const uint64_t divisor = (b_bits & fraction_mask) | hidden_bit;
    uint64_t rest = (a_bits & fraction_mask) | hidden_bit;
    uint32_t shift = a_exponent - b_exponent;
    for (; shift > step; shift -= step)
        rest = (rest << step) % divisor;
    rest = (rest << shift) % divisor;
    constexpr int exponent_bias = 127;
    return std::copysign(
        static_cast<float>(std::ldexp(static_cast<double>(rest),
                                      static_cast<int>(b_exponent) - exponent_bias - static_cast<int>(fraction_bits))),
        a);
}
