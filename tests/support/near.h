// EXPECT_TRUE(near(a, b)): vectors and matrices equal up to rounding, with the first element that differs.
#pragma once

#include "foundation/math/matrix.h"

#include <gtest/gtest.h>

template <class scalar, class record>
testing::AssertionResult near_elements(const record& a, const record& b, double tolerance)
{
    const scalar* actual = reinterpret_cast<const scalar*>(&a);
    const scalar* expected = reinterpret_cast<const scalar*>(&b);
    for (size_t i = 0; i < sizeof(record) / sizeof(scalar); ++i)
    {
        if (!(std::fabs(actual[i] - expected[i]) <= tolerance))
            return testing::AssertionFailure()
                   << "element " << i << " is " << actual[i] << ", expected " << expected[i];
    }
    return testing::AssertionSuccess();
}

// clang-format off
inline auto near(const mm_vec2& a, const mm_vec2& b, double tolerance = 1e-6) { return near_elements<float>(a, b, tolerance); }
inline auto near(const mm_vec3& a, const mm_vec3& b, double tolerance = 1e-6) { return near_elements<float>(a, b, tolerance); }
inline auto near(const mm_mat3& a, const mm_mat3& b, double tolerance = 1e-6) { return near_elements<float>(a, b, tolerance); }
inline auto near(const mm_mat4& a, const mm_mat4& b, double tolerance = 1e-6) { return near_elements<float>(a, b, tolerance); }
inline auto near(const mm_quat& a, const mm_quat& b, double tolerance = 1e-6) { return near_elements<float>(a, b, tolerance); }
inline auto near(const mm_vec3d& a, const mm_vec3d& b, double tolerance = 1e-12) { return near_elements<double>(a, b, tolerance); }
inline auto near(const mm_mat4d& a, const mm_mat4d& b, double tolerance = 1e-12) { return near_elements<double>(a, b, tolerance); }
// clang-format on
