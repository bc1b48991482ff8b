#include "environment/ocean/fft.h"

#include "foundation/math/values.h"
#include <bit>
#include <cmath>
#include <cstring>
#include <utility>
#include <vector>

namespace
{

// exp(-2 pi i index / size), evaluated in double precision and rounded once.
void unit_root(uint64_t index, uint64_t size, float& real, float& imaginary)
{
    const double angle = -2.0 * pi_f64 * double(index % size) / double(size);
    real = float(std::cos(angle));
    imaginary = float(std::sin(angle));
}

// Radix 2 without reordering (Stockham): each pass reads one array and writes the other.
class power_of_two_plan final : public mm_fft_plan
{
public:
    explicit power_of_two_plan(uint32_t size) : size_(size), roots_(size), work_(2 * size_t(size))
    {
        for (uint32_t i = 0; i < size / 2; ++i)
        {
            unit_root(i, size, roots_[i], roots_[size / 2 + i]);
        }
    }

    void transform(const float* input, float* output) override
    {
        const uint32_t passes = uint32_t(std::countr_zero(size_));
        const float* source = input;
        for (uint32_t pass = 0; pass < passes; ++pass)
        {
            float* target = (passes - pass) % 2 == 1 ? output : work_.data();
            run_pass(source, target, 1u << pass);
            source = target;
        }
    }

private:
    void run_pass(const float* source, float* target, uint32_t stride) const
    {
        const uint32_t half = size_ / 2;
        for (uint32_t first = 0; first < half; first += stride)
        {
            const float wr = roots_[first];
            const float wi = roots_[half + first];
            for (uint32_t q = 0; q < stride; ++q)
            {
                const uint32_t a = first + q;
                const uint32_t b = a + half;
                const uint32_t sum = 2 * first + q;
                const uint32_t difference = sum + stride;
                const float dr = source[a] - source[b];
                const float di = source[size_ + a] - source[size_ + b];
                target[sum] = source[a] + source[b];
                target[size_ + sum] = source[size_ + a] + source[size_ + b];
                target[difference] = dr * wr - di * wi;
                target[size_ + difference] = dr * wi + di * wr;
            }
        }
    }

    uint32_t size_;
    std::vector<float> roots_;
    std::vector<float> work_;
};

// Bluestein's algorithm for other sizes: with n k = (n^2 + k^2 - (k - n)^2) / 2 the transform becomes a convolution
// with a chirp, which is computed by a power-of-two plan.
class chirp_plan final : public mm_fft_plan
{
public:
    explicit chirp_plan(uint32_t size)
        : size_(size),
          inner_size_(std::bit_ceil(2 * size)),
          inner_(inner_size_),
          chirp_(2 * size_t(size)),
          chirp_spectrum_(2 * size_t(inner_size_)),
          work_(2 * size_t(inner_size_)),
          product_(2 * size_t(inner_size_))
    {
        for (uint32_t n = 0; n < size; ++n)
        {
            unit_root(uint64_t(n) * n % (2ull * size), 2ull * size, chirp_[n], chirp_[size + n]);
        }
        // The conjugate chirp around index 0, premultiplied by the scale of the inverse transform.
        const float scale = 1.0f / float(inner_size_);
        for (uint32_t n = 0; n < size; ++n)
        {
            const uint32_t mirrored = (inner_size_ - n) % inner_size_;
            work_[n] = work_[mirrored] = chirp_[n] * scale;
            work_[inner_size_ + n] = work_[inner_size_ + mirrored] = -chirp_[size + n] * scale;
        }
        inner_.transform(work_.data(), chirp_spectrum_.data());
    }

    void transform(const float* input, float* output) override
    {
        const uint32_t m = inner_size_;
        std::memset(work_.data(), 0, work_.size() * sizeof(float));
        for (uint32_t n = 0; n < size_; ++n)
        {
            multiply(input[n], input[size_ + n], chirp_[n], chirp_[size_ + n], work_[n], work_[m + n]);
        }
        inner_.transform(work_.data(), product_.data());
        // Swapping real and imaginary parts before and after a forward transform gives the inverse transform.
        for (uint32_t k = 0; k < m; ++k)
        {
            multiply(product_[k], product_[m + k], chirp_spectrum_[k], chirp_spectrum_[m + k], work_[m + k], work_[k]);
        }
        inner_.transform(work_.data(), product_.data());
        for (uint32_t k = 0; k < size_; ++k)
        {
            multiply(product_[m + k], product_[k], chirp_[k], chirp_[size_ + k], output[k], output[size_ + k]);
        }
    }

private:
    static void multiply(float ar, float ai, float br, float bi, float& real, float& imaginary)
    {
        real = ar * br - ai * bi;
        imaginary = ar * bi + ai * br;
    }

    uint32_t size_;
    uint32_t inner_size_;
    power_of_two_plan inner_;
    std::vector<float> chirp_;
    std::vector<float> chirp_spectrum_;
    std::vector<float> work_;
    std::vector<float> product_;
};

// ---- 64 x 64 ----
// The transform runs down eight columns at a time, one column a lane, and writes them out as rows; doing that twice
// transforms both directions and restores the order. 64 = 4^3, so a column takes three radix-4 passes.

constexpr uint32_t fft_side = 64;
constexpr uint32_t lanes = 8;

typedef float lane_group __attribute__((vector_size(lanes * sizeof(float)), may_alias));

struct column_group
{
    lane_group real[fft_side];
    lane_group imaginary[fft_side];
};

// For the butterfly that starts at a row below 16: the roots by which its outputs 1, 2 and 3 are multiplied.
struct square_roots
{
    float real[fft_side / 4][3];
    float imaginary[fft_side / 4][3];
};

#define ALWAYS_INLINE __attribute__((always_inline)) inline

// One radix-4 pass. In the last, with a stride of 16, all roots are 1.
template <uint32_t stride>
ALWAYS_INLINE void radix_4_pass(const lane_group* source_real, const lane_group* source_imaginary, uint32_t row_step,
                                const square_roots& roots, column_group& target)
{
    constexpr uint32_t quarter = fft_side / 4;
    for (uint32_t first = 0; first < quarter; first += stride)
    {
        for (uint32_t q = 0; q < stride; ++q)
        {
            const uint32_t row = first + q;
            const lane_group ar = source_real[row * row_step];
            const lane_group ai = source_imaginary[row * row_step];
            const lane_group br = source_real[(row + quarter) * row_step];
            const lane_group bi = source_imaginary[(row + quarter) * row_step];
            const lane_group cr = source_real[(row + 2 * quarter) * row_step];
            const lane_group ci = source_imaginary[(row + 2 * quarter) * row_step];
            const lane_group dr = source_real[(row + 3 * quarter) * row_step];
            const lane_group di = source_imaginary[(row + 3 * quarter) * row_step];
            const lane_group even_sum_r = ar + cr;
            const lane_group even_sum_i = ai + ci;
            const lane_group even_difference_r = ar - cr;
            const lane_group even_difference_i = ai - ci;
            const lane_group odd_sum_r = br + dr;
            const lane_group odd_sum_i = bi + di;
            const lane_group odd_difference_r = br - dr;
            const lane_group odd_difference_i = bi - di;
            const lane_group y1r = even_difference_r + odd_difference_i;
            const lane_group y1i = even_difference_i - odd_difference_r;
            const lane_group y2r = even_sum_r - odd_sum_r;
            const lane_group y2i = even_sum_i - odd_sum_i;
            const lane_group y3r = even_difference_r - odd_difference_i;
            const lane_group y3i = even_difference_i + odd_difference_r;
            const uint32_t out = 4 * first + q;
            target.real[out] = even_sum_r + odd_sum_r;
            target.imaginary[out] = even_sum_i + odd_sum_i;
            if constexpr (stride == quarter)
            {
                target.real[out + stride] = y1r;
                target.imaginary[out + stride] = y1i;
                target.real[out + 2 * stride] = y2r;
                target.imaginary[out + 2 * stride] = y2i;
                target.real[out + 3 * stride] = y3r;
                target.imaginary[out + 3 * stride] = y3i;
            }
            else
            {
                const float* wr = roots.real[first];
                const float* wi = roots.imaginary[first];
                target.real[out + stride] = y1r * wr[0] - y1i * wi[0];
                target.imaginary[out + stride] = y1r * wi[0] + y1i * wr[0];
                target.real[out + 2 * stride] = y2r * wr[1] - y2i * wi[1];
                target.imaginary[out + 2 * stride] = y2r * wi[1] + y2i * wr[1];
                target.real[out + 3 * stride] = y3r * wr[2] - y3i * wi[2];
                target.imaginary[out + 3 * stride] = y3r * wi[2] + y3i * wr[2];
            }
        }
    }
}

// Writes 64 rows of 8 lanes as 8 rows of 64 values.
ALWAYS_INLINE void store_as_rows(const lane_group* source, float* target)
{
    for (uint32_t row = 0; row < fft_side; row += lanes)
    {
        const lane_group* s = source + row;
        const lane_group a0 = __builtin_shufflevector(s[0], s[1], 0, 8, 1, 9, 4, 12, 5, 13);
        const lane_group a1 = __builtin_shufflevector(s[0], s[1], 2, 10, 3, 11, 6, 14, 7, 15);
        const lane_group a2 = __builtin_shufflevector(s[2], s[3], 0, 8, 1, 9, 4, 12, 5, 13);
        const lane_group a3 = __builtin_shufflevector(s[2], s[3], 2, 10, 3, 11, 6, 14, 7, 15);
        const lane_group a4 = __builtin_shufflevector(s[4], s[5], 0, 8, 1, 9, 4, 12, 5, 13);
        const lane_group a5 = __builtin_shufflevector(s[4], s[5], 2, 10, 3, 11, 6, 14, 7, 15);
        const lane_group a6 = __builtin_shufflevector(s[6], s[7], 0, 8, 1, 9, 4, 12, 5, 13);
        const lane_group a7 = __builtin_shufflevector(s[6], s[7], 2, 10, 3, 11, 6, 14, 7, 15);
        const lane_group b0 = __builtin_shufflevector(a0, a2, 0, 1, 8, 9, 4, 5, 12, 13);
        const lane_group b1 = __builtin_shufflevector(a0, a2, 2, 3, 10, 11, 6, 7, 14, 15);
        const lane_group b2 = __builtin_shufflevector(a1, a3, 0, 1, 8, 9, 4, 5, 12, 13);
        const lane_group b3 = __builtin_shufflevector(a1, a3, 2, 3, 10, 11, 6, 7, 14, 15);
        const lane_group b4 = __builtin_shufflevector(a4, a6, 0, 1, 8, 9, 4, 5, 12, 13);
        const lane_group b5 = __builtin_shufflevector(a4, a6, 2, 3, 10, 11, 6, 7, 14, 15);
        const lane_group b6 = __builtin_shufflevector(a5, a7, 0, 1, 8, 9, 4, 5, 12, 13);
        const lane_group b7 = __builtin_shufflevector(a5, a7, 2, 3, 10, 11, 6, 7, 14, 15);
        float* t = target + row;
        *(lane_group*)(t + 0 * fft_side) = __builtin_shufflevector(b0, b4, 0, 1, 2, 3, 8, 9, 10, 11);
        *(lane_group*)(t + 1 * fft_side) = __builtin_shufflevector(b1, b5, 0, 1, 2, 3, 8, 9, 10, 11);
        *(lane_group*)(t + 2 * fft_side) = __builtin_shufflevector(b2, b6, 0, 1, 2, 3, 8, 9, 10, 11);
        *(lane_group*)(t + 3 * fft_side) = __builtin_shufflevector(b3, b7, 0, 1, 2, 3, 8, 9, 10, 11);
        *(lane_group*)(t + 4 * fft_side) = __builtin_shufflevector(b0, b4, 4, 5, 6, 7, 12, 13, 14, 15);
        *(lane_group*)(t + 5 * fft_side) = __builtin_shufflevector(b1, b5, 4, 5, 6, 7, 12, 13, 14, 15);
        *(lane_group*)(t + 6 * fft_side) = __builtin_shufflevector(b2, b6, 4, 5, 6, 7, 12, 13, 14, 15);
        *(lane_group*)(t + 7 * fft_side) = __builtin_shufflevector(b3, b7, 4, 5, 6, 7, 12, 13, 14, 15);
    }
}

ALWAYS_INLINE void transform_columns_to_rows(const float* input, float* output, const square_roots& roots)
{
    constexpr uint32_t row_step = fft_side / lanes;
    column_group a;
    column_group b;
    for (uint32_t column = 0; column < fft_side; column += lanes)
    {
        radix_4_pass<1>((const lane_group*)(input + column), (const lane_group*)(input + fft_side * fft_side + column),
                        row_step, roots, a);
        radix_4_pass<4>(a.real, a.imaginary, 1, roots, b);
        radix_4_pass<16>(b.real, b.imaginary, 1, roots, a);
        store_as_rows(a.real, output + column * fft_side);
        store_as_rows(a.imaginary, output + fft_side * fft_side + column * fft_side);
    }
}

using square_transform = void (*)(const float* input, float* work, float* output, const square_roots& roots);

void transform_square(const float* input, float* work, float* output, const square_roots& roots)
{
    transform_columns_to_rows(input, work, roots);
    transform_columns_to_rows(work, output, roots);
}

#if defined(__x86_64__)
// The same operations in the same order, so the results don't depend on the processor.
__attribute__((target("avx2"))) void transform_square_avx2(const float* input, float* work, float* output,
                                                           const square_roots& roots)
{
    transform_columns_to_rows(input, work, roots);
    transform_columns_to_rows(work, output, roots);
}
#endif

square_transform choose_square_transform()
{
#if defined(__x86_64__)
    if (__builtin_cpu_supports("avx2"))
    {
        return transform_square_avx2;
    }
#endif
    return transform_square;
}

class square_plan final : public mm_fft_plan
{
public:
    square_plan()
    {
        for (uint32_t row = 0; row < fft_side / 4; ++row)
        {
            for (uint32_t k = 0; k < 3; ++k)
            {
                unit_root(row * (k + 1), fft_side, roots_.real[row][k], roots_.imaginary[row][k]);
            }
        }
    }

    void transform(const float* input, float* output) override { run_(input, work_, output, roots_); }

private:
    alignas(32) float work_[2 * fft_side * fft_side];
    square_roots roots_;
    square_transform run_ = choose_square_transform();
};

} // namespace

std::unique_ptr<mm_fft_plan> mm_fft_create_1d(uint32_t size)
{
    if (size < 2)
    {
        return nullptr;
    }
    if (std::has_single_bit(size))
    {
        return std::make_unique<power_of_two_plan>(size);
    }
    return std::make_unique<chirp_plan>(size);
}

std::unique_ptr<mm_fft_plan> mm_fft_create_2d()
{
    return std::make_unique<square_plan>();
}
