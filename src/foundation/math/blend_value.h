// A value that eases toward a target, one step per update.
#pragma once

#include <cmath>
#include <cstdint>

template <class T> class c_math_blend_value
{
public:
    explicit c_math_blend_value(float duration, const T& initial = {}, uint32_t ease_mode = 0, uint32_t ease_family = 0)
        : ease_mode(ease_mode),
          ease_family(ease_family),
          target(initial),
          current(initial),
          duration(duration),
          start(initial)
    {
    }

    T get() const { return current; }
    // Starts blending from the current value. A change of target by at most 0.1 doesn't restart the curve.
    c_math_blend_value& set_target(const T& value);
    // The first update after a restart doesn't move the value yet.
    void update();
    bool is_blending() const { return std::fabs(static_cast<float>(delta)) > 0.001f; }
    // The eased value at a step; overshoot and curve power are those of `curve`.
    static T evaluate_curve(const T& start, const T& delta, float duration, uint32_t ease_mode, uint32_t ease_family,
                            const c_math_blend_value& curve, float step);

    uint32_t ease_mode;   // 0 linear, 1 ease-in, 2 ease-out, 3 ease-in-out; any other holds the start until the end
    uint32_t ease_family; // 0 polynomial, 1 exponential, 2 sine, 3 circular, 4 and all others bounce, 5 back
    T target;
    T current;
    float step = 0;
    float duration; // in updates
    T start;
    T delta = {};
    float overshoot = 1.7f;  // of the back family
    uint8_t curve_power = 2; // of the polynomial family: 1 to 4; any other is 5
};

// A color whose channels blend on their own: set the targets of the channels and update each.
class blend_color8
{
public:
    blend_color8(float duration, const uint8_t (&rgba)[4]);
    // Sets the color immediately.
    void reset(const uint8_t (&rgba)[4]);

    c_math_blend_value<int16_t> channels[4]; // r, g, b, a
};

extern template class c_math_blend_value<float>;
extern template class c_math_blend_value<int16_t>;
