// Shorthands for building test values.
#pragma once

#include "foundation/io/byte_stream.h"
#include "foundation/math/matrix.h"

#include <string>

// Returns an unrotated transform at the given position.
inline mm_mat4d at(double x, double y = 0, double z = 0)
{
    mm_mat4d transform;
    transform.columns[3].xyz = {x, y, z};
    return transform;
}

inline std::string bytes(std::initializer_list<int> values)
{
    return {values.begin(), values.end()};
}

inline mm_buffer to_buffer(const std::string& text)
{
    return {text.data(), static_cast<uint32_t>(text.size())};
}
