#include "foundation/math/vector.h"

#include "foundation/math/values.h"

float vec2_signed_angle(mm_vec2 a, mm_vec2 b)
{
    const float dot = a.x * b.x + a.y * b.y;
    const float angle = std::acos(clamped(dot, -1.0f, 1.0f));
    const float c = static_cast<float>(std::cos(static_cast<double>(angle)));
    const float s = static_cast<float>(std::sin(static_cast<double>(angle)));
    const auto distance_to_b = [b](float x, float y) { return std::fabs(x - b.x) + std::fabs(y - b.y); };
    const float turned_forward = distance_to_b(a.x * c - a.y * s, a.x * s + a.y * c);
    const float turned_back = distance_to_b(a.x * c + a.y * s, a.y * c - a.x * s);
    return turned_forward < turned_back ? angle : -angle;
}

mm_vec3 vec3_rotate_x(const mm_vec3& v, float angle)
{
    const float c = static_cast<float>(std::cos(static_cast<double>(angle)));
    const float s = static_cast<float>(std::sin(static_cast<double>(angle)));
    return {v.x, v.y * c - v.z * s, v.y * s + v.z * c};
}

mm_vec3 vec3_rotate_y(const mm_vec3& v, float angle)
{
    const float c = static_cast<float>(std::cos(static_cast<double>(angle)));
    const float s = static_cast<float>(std::sin(static_cast<double>(angle)));
    return {v.x * c + v.z * s, v.y, v.z * c - v.x * s};
}

mm_vec3d vec3d_rotate_z(const mm_vec3d& v, double angle)
{
    const double c = std::cos(angle);
    const double s = std::sin(angle);
    return {v.x * c - v.y * s, v.x * s + v.y * c, v.z};
}

mm_vec3d vec3d_round_to_step(const mm_vec3d& v, double step)
{
    return {round_to_step(v.x, step), round_to_step(v.y, step), round_to_step(v.z, step)};
}

mm_color8 color8_lerp(mm_color8 from, mm_color8 to, float t)
{
    const auto channel = [t](uint8_t a, uint8_t b)
    { return static_cast<uint8_t>(a + truncate_to_i32(static_cast<float>(b - a) * t)); };
    return {channel(from.r, to.r), channel(from.g, to.g), channel(from.b, to.b), channel(from.a, to.a)};
}

mm_color8 color8_from_palette_index(uint32_t index)
{
    static constexpr mm_color8 palette[16] = {
        {255, 241, 232, 255}, {29, 43, 83, 255},    {126, 37, 83, 255},   {0, 135, 81, 255},
        {171, 82, 54, 255},   {95, 87, 79, 255},    {194, 195, 199, 255}, {251, 36, 228, 255},
        {255, 0, 77, 255},    {255, 163, 0, 255},   {255, 255, 39, 255},  {0, 231, 86, 255},
        {41, 173, 255, 255},  {131, 118, 156, 255}, {255, 119, 168, 255}, {255, 204, 170, 255},
    };
    return palette[index & 15];
}

mm_color8 color8_from_vec3(const mm_vec3& rgb)
{
    const auto channel = [](float value) { return static_cast<uint8_t>(truncate_to_i32(value * 255.0f)); };
    return {channel(rgb.x), channel(rgb.y), channel(rgb.z), 255};
}

mm_color8 color8_from_hsv(float hue, float saturation, float value)
{
    hue = clamped(hue, 0.0f, 1.0f);
    saturation = clamped(saturation, 0.0f, 1.0f);
    value = clamped(value, 0.0f, 1.0f);

    const float chroma = saturation * value;
    const float base = value - chroma;
    const float remainder = static_cast<float>(std::fmod(static_cast<double>(hue / 0.16666667f), 2.0));
    const float second = chroma * (1.0f - std::fabs(remainder - 1.0f));

    mm_vec3 rgb;
    if (hue < 1.0f / 6.0f)
        rgb = {chroma, second, 0};
    else if (hue < 1.0f / 3.0f)
        rgb = {second, chroma, 0};
    else if (hue < 0.5f)
        rgb = {0, chroma, second};
    else if (hue < 2.0f / 3.0f)
        rgb = {0, second, chroma};
    else if (hue < 5.0f / 6.0f)
        rgb = {second, 0, chroma};
    else
        rgb = {chroma, 0, second};
    return color8_from_vec3(rgb + mm_vec3{base, base, base});
}
