// Measures the ocean: one wave job per tick, and 36 samples for each of 500 hulls.
#include "environment/ocean/fft.h"
#include "environment/ocean/ocean_surface_table.h"
#include "environment/ocean/ocean_waves.h"
#include "environment/ocean/scene_ocean.h"
#include "foundation/math/random.h"

#include "ratio.h"

#include <atomic>
#include <cstdlib>
#include <fftw3.h>
#include <memory>
#include <new>
#include <vector>

static std::atomic<uint64_t> allocation_count = 0;

void* operator new(size_t size)
{
    ++allocation_count;
    if (void* block = std::malloc(size))
        return block;
    throw std::bad_alloc();
}
void* operator new(size_t size, std::align_val_t alignment)
{
    ++allocation_count;
    const size_t unit = static_cast<size_t>(alignment);
    if (void* block = std::aligned_alloc(unit, (size + unit - 1) / unit * unit))
        return block;
    throw std::bad_alloc();
}
void operator delete(void* block) noexcept
{
    std::free(block);
}
void operator delete(void* block, size_t) noexcept
{
    std::free(block);
}
void operator delete(void* block, std::align_val_t) noexcept
{
    std::free(block);
}
void operator delete(void* block, size_t, std::align_val_t) noexcept
{
    std::free(block);
}

static constexpr uint32_t side = 64;

// Baseline: a bilinear lookup in a height field.
struct plain_table
{
    float heights[side * side];

    float read(double x, double z) const
    {
        const double u = x * (1 / 3.25), v = z * (1 / 3.25);
        const double column = std::floor(u), row = std::floor(v);
        const uint32_t i = static_cast<uint32_t>(static_cast<int32_t>(column)) % side;
        const uint32_t j = static_cast<uint32_t>(static_cast<int32_t>(row)) % side;
        const uint32_t next_i = (i + 1) % side, next_j = (j + 1) % side;
        const float s = static_cast<float>(u - column), t = static_cast<float>(v - row);
        const float low = heights[j * side + i] * (1 - s) + heights[j * side + next_i] * s;
        const float high = heights[next_j * side + i] * (1 - s) + heights[next_j * side + next_i] * s;
        return low * (1 - t) + high * t;
    }
};

int main()
{
    ratio_report report;

    // ---- The transform ----

    alignas(32) static float square[2 * side * side];
    uint32_t random_state = 1;
    for (float& value : square)
        value = random_lcg_range_f32(random_state, -1, 1);
    alignas(32) static float ours[2 * side * side];
    const std::unique_ptr<mm_fft_plan> plan = mm_fft_create_2d();

    fftwf_complex* theirs = fftwf_alloc_complex(side * side);
    const fftwf_plan their_plan = fftwf_plan_dft_2d(side, side, theirs, theirs, FFTW_FORWARD, FFTW_MEASURE);
    const auto fill_theirs = [&]
    {
        for (uint32_t i = 0; i < side * side; ++i)
        {
            theirs[i][0] = square[i];
            theirs[i][1] = square[side * side + i];
        }
    };
    fill_theirs();
    fftwf_execute(their_plan);
    plan->transform(square, ours);
    for (uint32_t i = 0; i < side * side; ++i)
    {
        if (std::abs(ours[i] - theirs[i][0]) > 0.01f || std::abs(ours[side * side + i] - theirs[i][1]) > 0.01f)
        {
            std::printf("the transforms differ\n");
            return 1;
        }
    }
    // Repeated unscaled in-place transforms would overflow; zeros take the same time and don't.
    std::fill_n(&theirs[0][0], 2 * side * side, 0.0f);
    std::fill_n(ours, 2 * side * side, 0.0f);
    const auto run_theirs = [&] { fftwf_execute(their_plan); };
    report.compare(
        "64 x 64 transform / fftwf", 1.5, [&] { plan->transform(ours, ours); }, run_theirs);

    // ---- The job ----

    const std::unique_ptr<c_ocean_waves> waves = std::make_unique<c_ocean_waves>(random_state);
    c_ocean_surface_table table;
    uint32_t tick = 0;
    const auto run_job = [&]
    {
        ++tick;
        waves->rebuild_spectrum(0.00005f, {0.001f * (tick % 2), 10}); // as when the wind direction changes
        waves->update(static_cast<float>(tick % 12000) / 60, 1, table);
    };
    const uint64_t before_jobs = allocation_count;
    report.compare("wave job / five fftwf transforms", 8, run_job,
                   [&]
                   {
                       for (int i = 0; i < 5; ++i)
                           fftwf_execute(their_plan);
                   });
    const uint64_t after_jobs = allocation_count;

    // ---- Samples ----

    c_scene_ocean ocean;
    ocean.start_session(random_state, nullptr);
    ocean.update(1);
    static plain_table plain;
    for (float& height : plain.heights)
        height = random_lcg_range_f32(random_state, -1, 1);

    static constexpr uint32_t sample_count = 18000;
    std::vector<mm_vec3d> anywhere(sample_count), on_grid(sample_count);
    for (uint32_t i = 0; i < sample_count; ++i)
    {
        anywhere[i] = {random_lcg_range_f32(random_state, -9000, 9000), 0,
                       random_lcg_range_f32(random_state, -9000, 9000)};
        on_grid[i] = {3.25 * (random_lcg_next(random_state) % 4000), 0, 3.25 * (random_lcg_next(random_state) % 4000)};
    }
    double sum = 0;
    const auto sample = [&](const std::vector<mm_vec3d>& positions)
    {
        return [&]
        {
            for (const mm_vec3d& position : positions)
            {
                mm_vec3 velocity;
                sum += ocean.get_surface_height_and_velocity(position, velocity) + velocity.y;
            }
        };
    };
    const auto read_plain = [&](const std::vector<mm_vec3d>& positions)
    {
        return [&]
        {
            for (const mm_vec3d& position : positions)
                sum += plain.read(position.x, position.z);
        };
    };
    const uint64_t before_samples = allocation_count;
    report.compare("18,000 samples anywhere / bilinear reads", 10, sample(anywhere), read_plain(anywhere));
    report.compare("18,000 samples on the grid / bilinear reads", 2, sample(on_grid), read_plain(on_grid));
    const uint64_t after_samples = allocation_count;
    keep(sum);

    std::printf("allocations: %llu in the jobs, %llu in the samples\n",
                static_cast<unsigned long long>(after_jobs - before_jobs),
                static_cast<unsigned long long>(after_samples - before_samples));
    const bool has_allocated = after_jobs != before_jobs || after_samples != before_samples;
    return has_allocated ? 1 : report.exit_code();
}
