#include "foundation/math/grid_noise.h"

#include "foundation/math/values.h"

namespace
{

float fade(float t)
{
    return t * t * t * (t * (6 * t - 15) + 10);
}

// In (-1, 1), with the sign of the sine.
float hash(float value)
{
    const float sine = static_cast<float>(std::sin(static_cast<double>(value)));
    return static_cast<float>(std::fmod(static_cast<double>(sine * 43758.5469f), 1.0));
}

// Blends what `contribution` gives for the corners of the cell around (x, y).
template <class function> float blend_corners(mm_vec2i cell_size, float x, float y, function contribution)
{
    const float width = static_cast<float>(static_cast<uint32_t>(cell_size.x));
    const float height = static_cast<float>(static_cast<uint32_t>(cell_size.y));
    const int32_t x0 = truncate_to_i32(std::floor(x / width) * width);
    const int32_t y0 = truncate_to_i32(std::floor(y / height) * height);
    const mm_vec2 low = {static_cast<float>(x0), static_cast<float>(y0)};
    const mm_vec2 high = {static_cast<float>(x0 + cell_size.x), static_cast<float>(y0 + cell_size.y)};

    const float u = fade((x - low.x) / width);
    const float v = fade((y - low.y) / height);
    const float bottom = lerp(contribution(low), contribution({high.x, low.y}), u);
    const float top = lerp(contribution({low.x, high.y}), contribution(high), u);
    return lerp(bottom, top, v);
}

} // namespace

float gradient_noise_2d_seeded(mm_vec2i cell_size, float x, float y, uint32_t seed)
{
    const float scale = static_cast<float>(seed);
    return blend_corners(cell_size, x, y,
                         [x, y, scale](mm_vec2 corner)
                         {
                             const float a = corner.x * scale;
                             const float b = corner.y * scale;
                             const float gradient_x = 2 * hash(a * 12.9898f + b * 78.233f) - 1;
                             const float gradient_y = 2 * hash(a * 7.6931f + b * 137.315f) - 1;
                             mm_vec2 offset = corner - mm_vec2{x, y};
                             vec2_normalize(offset);
                             return gradient_x * offset.x + gradient_y * offset.y;
                         });
}

float gradient_noise_2d(mm_vec2i cell_size, float x, float y)
{
    // Every corner has the gradient (-1, -1).
    return blend_corners(cell_size, x, y, [x, y](mm_vec2 corner) { return (x - corner.x) + (y - corner.y); });
}

float gradient_noise_2d_at(mm_vec2i cell_size, int32_t x, int32_t y)
{
    return gradient_noise_2d(cell_size, static_cast<float>(x), static_cast<float>(y));
}
