// The maths of the waves: a spectrum that the wind feeds, and the surface that it makes at a moment.
//
// 64 x 64 waves whose frequencies are multiples of one base, so that the sea repeats after 200 s, and after 208 m.
// One thread at a time may use it. It is half a megabyte, to be kept on the heap; nothing here allocates.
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

    // What only drawing reads of a node.
    struct shading
    {
        mm_vec3 normal = {0, 1, 0};
        float foam = 0; // 0 to 1
    };

    // Draws the random part of the waves; the state goes on from there for whoever draws next.
    explicit c_ocean_waves(uint32_t& random_state);

    // The wind in m/s; below 0.001 m/s there are no waves.
    void rebuild_spectrum(float amplitude, mm_vec2 wind);
    // Fills the table with the surface at a time in seconds. Velocities are measured from the last other time.
    // Choppiness is how far the nodes move sideways, which sharpens the crests.
    void update(float time, float choppiness, c_ocean_surface_table& table);
    // Normals and foam for what update() made last.
    void update_shading();
    const shading& get_shading(uint32_t row, uint32_t column) const
    {
        return shading_[row % side * side + column % side];
    }

private:
    // Before the transform node (row, column) is the wave with `row` and `column` periods in 208 m along z and x, where
    // 32 to 63 stand for -32 to -1; after it the surface at row and column times 3.25 m from the corner of the square.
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
    uint8_t frequency_[node_count]; // in multiples of the base

    // Per wave, from the wind.
    complex_plane wave_;
    uint8_t phase_[node_count]; // which phase of the moment turns it

    std::unique_ptr<mm_fft_plan> transform_;
    complex_plane height_, move_x_, move_z_;
    complex_plane slope_x_, slope_z_;
    displacement displacements_[2]; // at time_, and at the last other time
    uint32_t newest_ = 0;
    uint32_t known_times_ = 0; // up to 2
    float time_ = 0;
    float ticks_between_ = 1;
    shading shading_[node_count];
};
