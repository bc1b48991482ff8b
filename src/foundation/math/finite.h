// For numbers from outside.
#pragma once

#include <cmath>

// What is infinite or no number becomes 0. Returns whether it was finite.
template <class number> bool make_finite(number& value)
{
    if (std::isfinite(value))
        return true;
    value = 0;
    return false;
}
