// Small numeric helpers. The clamps and conversions never return NaN.
#pragma once

#include <cmath>
#include <cstdint>
#include <limits>
#include <numbers>

inline constexpr float pi = std::numbers::pi_v<float>;
inline constexpr double pi_f64 = std::numbers::pi;

// The nominal rate of the simulation, for converting between seconds and ticks.
inline constexpr float ticks_per_second = 60;

// These return b if the values are equal or either is NaN.
template <class T> constexpr T min(T a, T b)
{
    return a < b ? a : b;
}

template <class T> constexpr T max(T a, T b)
{
    return a > b ? a : b;
}

// Returns lo for NaN, and hi if the bounds are reversed, which std::clamp leaves undefined.
template <class T> [[nodiscard]] constexpr T clamped(T value, T lo, T hi)
{
    return min(max(value, lo), hi);
}

template <class T> constexpr void clamp(T& value, T lo, T hi)
{
    value = clamped(value, lo, hi);
}

template <class T> constexpr T lerp(const T& a, const T& b, float t)
{
    return a + (b - a) * t;
}

// Returns the value's position between `from` and `to`, clamped to [0, 1]; 0 if all three are equal.
template <class T> constexpr T inverse_lerp_clamped(T value, T from, T to)
{
    return clamped((value - from) / (to - from), T(0), T(1));
}

inline float finite_or_zero(float x)
{
    return std::isfinite(x) ? x : 0.0f;
}

// Truncates toward zero. Returns INT32_MIN for NaN and out-of-range values.
constexpr int32_t truncate_to_i32(double x)
{
    return x > -2147483649.0 && x < 2147483648.0 ? static_cast<int32_t>(x) : std::numeric_limits<int32_t>::min();
}

// Truncates toward zero. Returns 0 for NaN and out-of-range values.
constexpr uint32_t truncate_to_u32(double x)
{
    return x > -1.0 && x < 4294967296.0 ? static_cast<uint32_t>(x) : 0;
}

// Halves go up: 2.5 gives 3 and -2.5 gives -2.
inline int32_t round_to_int(double x)
{
    return truncate_to_i32(std::floor(x + 0.5));
}

inline int32_t round_to_int_f32(float x)
{
    return truncate_to_i32(std::floor(x + 0.5f));
}

inline double round_to_step(double x, double step)
{
    return std::floor(x * (1.0 / step) + 0.5) * step;
}
