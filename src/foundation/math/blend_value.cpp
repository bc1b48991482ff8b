#include "foundation/math/blend_value.h"

#include "foundation/math/values.h"
#include <type_traits>

namespace
{

constexpr float half_pi = pi / 2;

enum : uint32_t
{
    linear,
    ease_in,
    ease_out,
    ease_in_out
};

float power_of(float t, uint8_t power)
{
    const float squared = t * t;
    switch (power)
    {
    case 2:
        return squared;
    case 3:
        return squared * t;
    case 4:
        return squared * squared;
    default:
        return squared * squared * t;
    }
}

// Evaluates the ease-out bounce curve on [0, 1].
float bounce(float x)
{
    if (x < 1 / 2.75)
        return 7.5625f * x * x;
    if (x < 0.72727275f)
        return 7.5625f * (x - 0.54545456f) * (x - 0.54545456f) + 0.75f;
    if (x < 0.90909094f)
        return 7.5625f * (x - 0.8181818f) * (x - 0.8181818f) + 0.9375f;
    return 7.5625f * (x - 0.95454544f) * (x - 0.95454544f) + 0.984375f;
}

// The ease-in of each family, from 0 at t = 0 to 1 at t = 1. Its ease-out is the same curve seen from the end.
float eased_in(float t, uint32_t family, float overshoot, uint8_t power)
{
    switch (family)
    {
    case 0:
        return power_of(t, power);
    case 1:
        return std::pow(2.0f, 10 * (t - 1));
    case 2:
        return 1 - std::cos(t * half_pi);
    case 3:
        return 1 - std::sqrt(1 - t * t);
    case 5:
        return t * t * ((overshoot + 1) * t - overshoot);
    default:
        return 1 - bounce(1 - t);
    }
}

// Returns the eased progress at a step, for the non-linear modes.
float eased_fraction(float step, float duration, uint32_t mode, uint32_t family, float overshoot, uint8_t power)
{
    // The polynomial and circular families never divide by less than 1.
    const bool is_kept = family == 0 || family == 3;
    const float t = step / (is_kept && !(duration > 1) ? 1.0f : duration);
    if (mode == ease_in)
        return eased_in(t, family, overshoot, power);
    if (mode == ease_out)
        return 1 - eased_in(1 - t, family, overshoot, power);

    const bool is_half_kept = is_kept || family == 1;
    const float t2 = step / (is_half_kept && !(duration / 2 > 1) ? 1.0f : duration / 2);
    overshoot *= 1.525f;
    return t2 < 1 ? eased_in(t2, family, overshoot, power) / 2 : 1 - eased_in(2 - t2, family, overshoot, power) / 2;
}

float eased(float start, float delta, float duration, uint32_t mode, uint32_t family, float overshoot, uint8_t power,
            float step)
{
    if (mode > ease_in_out)
        return start;
    if (mode == linear || (family == 0 && power == 1))
        return start + delta * step / duration;
    return start + delta * eased_fraction(step, duration, mode, family, overshoot, power);
}

} // namespace

template <class T> c_math_blend_value<T>& c_math_blend_value<T>::set_target(const T& value)
{
    if (value == target)
        return *this;
    if (std::fabs(static_cast<float>(static_cast<T>(value - target))) > 0.1f)
        step = 0;
    target = value;
    start = current;
    delta = static_cast<T>(value - current);
    return *this;
}

template <class T> void c_math_blend_value<T>::update()
{
    if (is_blending() && step <= duration)
    {
        if (step != 0)
            current = evaluate_curve(start, delta, duration, ease_mode, ease_family, *this, step);
        step += 1;
        return;
    }
    current = target;
    start = target;
    delta = {};
    step = 0;
}

template <class T>
T c_math_blend_value<T>::evaluate_curve(const T& start, const T& delta, float duration, uint32_t ease_mode,
                                        uint32_t ease_family, const c_math_blend_value& curve, float step)
{
    const float value = eased(start, delta, duration, ease_mode, ease_family, curve.overshoot, curve.curve_power, step);
    if constexpr (std::is_integral_v<T>)
        return static_cast<T>(static_cast<int32_t>(value));
    else
        return value;
}

template class c_math_blend_value<float>;
template class c_math_blend_value<int16_t>;

blend_color8::blend_color8(float duration, const uint8_t (&rgba)[4])
    : channels{c_math_blend_value<int16_t>(duration, rgba[0]), c_math_blend_value<int16_t>(duration, rgba[1]),
               c_math_blend_value<int16_t>(duration, rgba[2]), c_math_blend_value<int16_t>(duration, rgba[3])}
{
}

void blend_color8::reset(const uint8_t (&rgba)[4])
{
    for (uint32_t i = 0; i < 4; ++i)
    {
        channels[i].target = channels[i].current = channels[i].start = rgba[i];
        channels[i].delta = 0;
        channels[i].step = 0;
    }
}
