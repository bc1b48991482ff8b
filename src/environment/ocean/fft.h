// Complex Fourier transforms in single precision with plans made ahead.
//
// All are forward and unscaled: X[k] = sum of x[n] * exp(-2 pi i n k / N). An array of N complex values is N real
// parts followed by N imaginary parts, so that a vector register holds parts of one kind.
#pragma once

#include <cstdint>
#include <memory>

class mm_fft_plan
{
public:
    virtual ~mm_fft_plan() = default;

    // Allocates nothing. A plan owns its work buffers, so only one thread may use it at a time.
    virtual void transform(const float* input, float* output) = 0;
};

// Supports any size of 2 or more; returns null for 0 and 1. Input and output must be different arrays.
std::unique_ptr<mm_fft_plan> mm_fft_create_1d(uint32_t size);

// Transforms 64 x 64 values in row-major order. Input and output may be the same array; both must be 32-byte aligned.
std::unique_ptr<mm_fft_plan> mm_fft_create_2d();
