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

    // Allocates nothing. A plan has work buffers of its own, so one thread at a time may use it.
    virtual void transform(const float* input, float* output) = 0;
};

// Any size from 2 on; nothing for 0 and 1. Input and output must be different arrays.
std::unique_ptr<mm_fft_plan> mm_fft_create_1d(uint32_t size);

// 64 rows of 64 values, row after row. Input and output may be the same array; both are aligned to 32 bytes.
std::unique_ptr<mm_fft_plan> mm_fft_create_2d();
