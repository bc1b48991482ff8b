// Sanitizes untrusted floating-point numbers.
#pragma once

#include <cmath>

// Replaces NaN and infinities with 0. Returns whether the value was finite.
template <class number> bool make_finite(number& value)
{
    if (std::isfinite(value))
        return true;
    value = 0;
    return false;
}
