#include "environment/ocean/ocean_waves.h"

#include "environment/ocean/ocean_surface_table.h"
#include "foundation/math/random.h"

#include "foundation/math/values.h"
#include <algorithm>
#include <cmath>

namespace
{

constexpr uint32_t side = c_ocean_waves::side;
constexpr uint32_t node_count = c_ocean_waves::node_count;
constexpr float gravity = 9.8f;
constexpr float wave_number_step = float(2 * pi_f64 / c_ocean_surface_table::patch_length);
constexpr float base_frequency = float(2 * pi_f64 / c_ocean_waves::period);
constexpr uint32_t frequency_count = 117; // the shortest wave, 32 periods along both axes, has frequency 116

typedef float four_floats __attribute__((vector_size(16), may_alias));

// The phase of each frequency at one time: first for forward waves, then for backward waves.
struct moment_phases
{
    float cosine[2 * frequency_count];
    float sine[2 * frequency_count];
};

constexpr int signed_index(uint32_t index)
{
    return index < side / 2 ? int(index) : int(index) - int(side);
}

// Two independent numbers with the normal distribution, by the polar method.
void random_gaussian_pair(uint32_t& state, float& first, float& second)
{
    const auto draw = [&] { return float(random_lcg_next(state)) / 32767 * 2 - 1; };
    float u, v, square;
    do
    {
        u = draw();
        v = draw();
        square = u * u + v * v;
    } while (square >= 1);
    const float factor = std::sqrt(-2 * std::log(square) / square);
    first = factor * u;
    second = factor * v;
}

} // namespace

c_ocean_waves::c_ocean_waves(uint32_t& random_state) : transform_(mm_fft_create_2d())
{
    // Drawn from the lowest wave number to the highest, with one extra row and column that are discarded.
    for (uint32_t row = 0; row <= side; ++row)
    {
        for (uint32_t column = 0; column <= side; ++column)
        {
            float drawn[4];
            random_gaussian_pair(random_state, drawn[0], drawn[1]);
            random_gaussian_pair(random_state, drawn[2], drawn[3]);
            if (row < side && column < side)
            {
                const uint32_t node = (row ^ (side / 2)) * side + (column ^ (side / 2));
                for (uint32_t i = 0; i < 4; ++i)
                {
                    gaussian_[i][node] = drawn[i];
                }
            }
        }
    }

    for (uint32_t node = 0; node < node_count; ++node)
    {
        const mm_vec2 wave_number = {signed_index(node % side) * wave_number_step,
                                     signed_index(node / side) * wave_number_step};
        wave_number_squared_[node] = vec2_length_squared(wave_number);
        const float length = std::sqrt(wave_number_squared_[node]);
        direction_x_[node] = node == 0 ? 0 : wave_number.x / length;
        direction_z_[node] = node == 0 ? 0 : wave_number.y / length;
        frequency_[node] = uint8_t(std::sqrt(gravity * length) / base_frequency);
    }
}

void c_ocean_waves::rebuild_spectrum(float amplitude, mm_vec2 wind)
{
    const float speed = std::sqrt(vec2_length_squared(wind));
    if (!(speed >= 0.001f))
    {
        std::fill_n(wave_.real, node_count, 0.0f);
        std::fill_n(wave_.imaginary, node_count, 0.0f);
        std::fill_n(phase_, node_count, uint8_t(0));
        return;
    }
    const mm_vec2 wind_direction = wind / speed;
    const float largest_wave = speed * speed / gravity;
    const float largest_squared = largest_wave * largest_wave;
    const float smallest_squared = largest_squared * 0.001f * 0.001f;
    const float scale = std::sqrt(amplitude * 0.5f);

    // Ignoring direction, the strengths are the same in all four quadrants.
    alignas(16) float strengths[side / 2 + 1][side];
    for (uint32_t row = 0; row <= side / 2; ++row)
    {
        for (uint32_t column = 0; column <= row; ++column)
        {
            const float squared = wave_number_squared_[row * side + column];
            const float strength =
                scale / squared * std::exp(-0.5f * (1 / (largest_squared * squared) + smallest_squared * squared));
            strengths[row][column] = strengths[row][(side - column) % side] = strength;
            strengths[column][row] = strengths[column][(side - row) % side] = strength;
        }
    }
    strengths[0][0] = 0;

    for (uint32_t node = 0; node < node_count; node += 4)
    {
        const auto at = [&](const float* values) { return *reinterpret_cast<const four_floats*>(values + node); };
        const auto keep = [&](float* values, four_floats v) { *reinterpret_cast<four_floats*>(values + node) = v; };
        // Of two opposite waves, only the one that travels with the wind is kept.
        const four_floats along = at(direction_x_) * wind_direction.x + at(direction_z_) * wind_direction.y;
        const auto is_along = along > 0;
        const four_floats cosine = is_along ? along : -along;
        const float* row = strengths[std::abs(signed_index(node / side))];
        const four_floats strength =
            cosine * cosine * cosine * *reinterpret_cast<const four_floats*>(row + node % side);
        keep(wave_.real, (is_along ? at(gaussian_[0]) : at(gaussian_[2])) * strength);
        keep(wave_.imaginary, (is_along ? at(gaussian_[1]) : -at(gaussian_[3])) * strength);
        for (uint32_t n = 0; n < 4; ++n)
            phase_[node + n] = uint8_t(frequency_[node + n] + (frequency_count & ~is_along[n]));
    }
}

// Exempt from the thread sanitizer, because update() passes over the same memory.
[[gnu::no_sanitize_thread]] void c_ocean_waves::make_spectra(float time)
{
    moment_phases phases;
    for (uint32_t i = 0; i < frequency_count; ++i)
    {
        const double angle = 2 * pi_f64 * i * (double(time) / period);
        phases.cosine[i] = phases.cosine[frequency_count + i] = float(std::cos(angle));
        phases.sine[i] = float(std::sin(angle));
        phases.sine[frequency_count + i] = -phases.sine[i];
    }
    for (uint32_t node = 0; node < node_count; ++node)
    {
        const float cosine = phases.cosine[phase_[node]];
        const float sine = phases.sine[phase_[node]];
        const float real = wave_.real[node] * cosine - wave_.imaginary[node] * sine;
        const float imaginary = wave_.imaginary[node] * cosine + wave_.real[node] * sine;
        height_.real[node] = real;
        height_.imaginary[node] = imaginary;
        move_x_.real[node] = imaginary * direction_x_[node];
        move_x_.imaginary[node] = -real * direction_x_[node];
        move_z_.real[node] = imaginary * direction_z_[node];
        move_z_.imaginary[node] = -real * direction_z_[node];
    }
}

c_ocean_waves::displacement& c_ocean_waves::choose_displacement(float time)
{
    if (known_times_ == 0 || time != time_)
    {
        // Take the shorter way around the period: time can go backwards when following the server's clock.
        const float passed = time - time_;
        ticks_between_ = known_times_ ? std::round((passed - std::round(passed / period) * period) * 60) : 1;
        time_ = time;
        newest_ ^= 1;
        known_times_ = std::min(known_times_ + 1, 2u);
    }
    return displacements_[newest_];
}

void c_ocean_waves::update(float time, float choppiness, c_ocean_surface_table& table)
{
    make_spectra(time);
    height_.transform(*transform_);
    move_x_.transform(*transform_);
    move_z_.transform(*transform_);

    displacement& now = choose_displacement(time);
    const displacement& before = displacements_[newest_ ^ 1];
    const float rate = known_times_ == 2 ? 60 / ticks_between_ : 0;
    c_ocean_surface_table::nodes& nodes = table.get_nodes();
    constexpr uint32_t row_length = c_ocean_surface_table::nodes::row_length;
    constexpr float spacing = c_ocean_surface_table::spacing, patch_length = c_ocean_surface_table::patch_length;
    for (uint32_t row = 0; row < side; ++row)
    {
        for (uint32_t column = 0; column < side; column += 4)
        {
            const uint32_t node = row * side + column, i = row * row_length + column;
            const auto at = [&](const float* values) { return *reinterpret_cast<const four_floats*>(values + node); };
            const auto keep = [&](float* values, four_floats v) { *reinterpret_cast<four_floats*>(values + node) = v; };
            const four_floats x = choppiness * at(move_x_.real), y = at(height_.real),
                              z = choppiness * at(move_z_.real);
            const four_floats speed_x = (x - at(before.x)) * rate, speed_y = (y - at(before.y)) * rate,
                              speed_z = (z - at(before.z)) * rate;
            keep(now.x, x);
            keep(now.y, y);
            keep(now.z, z);
            const float rest_x = static_cast<float>(column) * spacing - patch_length / 2;
            const float rest_z = static_cast<float>(row) * spacing - patch_length / 2;
            for (uint32_t n = 0; n < 4; ++n)
            {
                nodes.x[i + n] = rest_x + static_cast<float>(n) * spacing + x[n];
                nodes.z[i + n] = rest_z + z[n];
                nodes.surface[i + n] = {y[n], {speed_x[n], speed_y[n], speed_z[n]}};
            }
        }
        const uint32_t first = row * row_length, last = first + side;
        nodes.x[last] = nodes.x[first] + patch_length;
        nodes.z[last] = nodes.z[first];
        nodes.surface[last] = nodes.surface[first];
    }
    for (uint32_t first = 0, last = side * row_length; first < row_length; ++first, ++last)
    {
        nodes.x[last] = nodes.x[first];
        nodes.z[last] = nodes.z[first] + patch_length;
        nodes.surface[last] = nodes.surface[first];
    }
}

void c_ocean_waves::update_shading()
{
    make_spectra(time_); // The transform has overwritten the spectra.
    for (uint32_t node = 0; node < node_count; ++node)
    {
        const float x = signed_index(node % side) * wave_number_step;
        const float z = signed_index(node / side) * wave_number_step;
        slope_x_.real[node] = -x * height_.imaginary[node];
        slope_x_.imaginary[node] = x * height_.real[node];
        slope_z_.real[node] = -z * height_.imaginary[node];
        slope_z_.imaginary[node] = z * height_.real[node];
    }
    slope_x_.transform(*transform_);
    slope_z_.transform(*transform_);

    const displacement& moved = displacements_[newest_];
    for (uint32_t row = 0; row < side; ++row)
    {
        const uint32_t above = (row + 1) % side * side, below = (row + side - 1) % side * side;
        for (uint32_t column = 0; column < side; ++column)
        {
            const uint32_t node = row * side + column;
            const uint32_t right = row * side + (column + 1) % side, left = row * side + (column + side - 1) % side;
            // Foam forms where the surface is compressed.
            const float along_x = (moved.x[right] - moved.x[left]) * 0.5f;
            const float along_z = (moved.z[above + column] - moved.z[below + column]) * 0.5f;
            const float across = (moved.z[right] - moved.z[left]) * 0.5f;
            const float stretch = (1 + along_z) * (1 + along_x) - across * across;
            float& foam = shading_[node].foam;
            foam = std::clamp(stretch < 0.3f ? foam + (0.3f - stretch) * 0.2f : foam * 0.98f, 0.0f, 1.0f);
            shading_[node].normal = vec3_normalized({-slope_x_.real[node], 1, -slope_z_.real[node]});
        }
    }
}
