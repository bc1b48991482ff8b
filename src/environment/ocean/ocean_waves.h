// The wave model: a wind-driven spectrum and the surface that it yields at a given time.
//
// It has 64 x 64 waves whose frequencies are multiples of one base frequency, so the sea repeats every 200 s and every
// 208 m. Only one thread may use it at a time. It is half a megabyte, so keep it on the heap; it never allocates.
#pragma once

#include "environment/ocean/fft.h"
#include "foundation/math/vector.h"

class c_ocean_surface_table;

class c_ocean_waves
{
public:
    static constexpr uint32_t side = 64;
    static constexpr uint32_t node_count = side * side;
    static constexpr float period = 200; // s

    // Per-node data needed only for rendering.
    struct shading
    {
        mm_vec3 normal = {0, 1, 0};
        float foam = 0; // 0 to 1
    };

    // Draws the random wave coefficients, advancing `random_state`.
    explicit c_ocean_waves(uint32_t& random_state);

    // The wind is in m/s; below 0.001 m/s there are no waves.
    void rebuild_spectrum(float amplitude, mm_vec2 wind);
    // Fills the table with the surface at a time in seconds. Velocities are differences from the previous distinct
    // time. Choppiness scales the horizontal displacement, which sharpens the crests.
    void update(float time, float choppiness, c_ocean_surface_table& table);
    // Computes normals and foam for the most recent update().
    void update_shading();
    const shading& get_shading(uint32_t row, uint32_t column) const
    {
        return shading_[row % side * side + column % side];
    }

private:
    // Before the transform, node (row, column) is the wave with `row` and `column` periods per 208 m along z and x,
    // where 32 to 63 stand for -32 to -1. After it, the node is the surface at (row, column) * 3.25 m from the square's
    // corner.
    struct complex_plane
    {
        alignas(32) float real[node_count];
        float imaginary[node_count];

        void transform(mm_fft_plan& plan) { plan.transform(real, real); }
    };
    struct displacement
    {
        alignas(16) float x[node_count];
        float y[node_count], z[node_count];
    };

    void make_spectra(float time);
    displacement& choose_displacement(float time);

    // Per wave, constant.
    alignas(16) float gaussian_[4][node_count];
    float wave_number_squared_[node_count];
    float direction_x_[node_count];
    float direction_z_[node_count];
    uint8_t frequency_[node_count]; // In multiples of the base frequency.

    // Per wave, from the wind.
    complex_plane wave_;
    uint8_t phase_[node_count]; // Index into moment_phases.

    std::unique_ptr<mm_fft_plan> transform_;
    complex_plane height_, move_x_, move_z_;
    complex_plane slope_x_, slope_z_;
    displacement displacements_[2] = {}; // At time_ and at the previous distinct time.
    uint32_t newest_ = 0;
    uint32_t known_times_ = 0; // up to 2
    float time_ = 0;
    float ticks_between_ = 1;
    shading shading_[node_count];
};
