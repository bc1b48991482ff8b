// Vectors, the 32-bit color and the fixed-size bit sets: plain values that every subsystem copies freely.
//
// Angles are radians and follow the right-hand rule. Normalising never divides by zero: a vector whose length is not
// greater than 0 becomes the unit X vector. World positions are double precision (mm_vec3d); directions, normals and
// local positions are single precision.
#pragma once

#include <cmath>
#include <cstdint>

struct mm_vec2
{
    float x = 0, y = 0;

    constexpr float& operator[](uint32_t i) { return i == 0 ? x : y; }
    constexpr float operator[](uint32_t i) const { return i == 0 ? x : y; }
    constexpr mm_vec2& operator+=(mm_vec2 b) { return x += b.x, y += b.y, *this; }
    constexpr mm_vec2& operator-=(mm_vec2 b) { return x -= b.x, y -= b.y, *this; }
    constexpr mm_vec2& operator*=(float s) { return x *= s, y *= s, *this; }
    constexpr mm_vec2& operator/=(float s) { return x /= s, y /= s, *this; }
    constexpr bool operator==(const mm_vec2&) const = default;
};

struct mm_vec2i
{
    int32_t x = 0, y = 0;

    constexpr int32_t& operator[](uint32_t i) { return i == 0 ? x : y; }
    constexpr int32_t operator[](uint32_t i) const { return i == 0 ? x : y; }
    constexpr mm_vec2i& operator+=(mm_vec2i b) { return x += b.x, y += b.y, *this; }
    constexpr mm_vec2i& operator-=(mm_vec2i b) { return x -= b.x, y -= b.y, *this; }
    constexpr bool operator==(const mm_vec2i&) const = default;
};

struct mm_vec3
{
    float x = 0, y = 0, z = 0;

    constexpr float& operator[](uint32_t i) { return i == 0 ? x : i == 1 ? y : z; }
    constexpr float operator[](uint32_t i) const { return i == 0 ? x : i == 1 ? y : z; }
    constexpr mm_vec3& operator+=(const mm_vec3& b) { return x += b.x, y += b.y, z += b.z, *this; }
    constexpr mm_vec3& operator-=(const mm_vec3& b) { return x -= b.x, y -= b.y, z -= b.z, *this; }
    constexpr mm_vec3& operator*=(float s) { return x *= s, y *= s, z *= s, *this; }
    constexpr mm_vec3& operator/=(float s) { return x /= s, y /= s, z /= s, *this; }
    constexpr bool operator==(const mm_vec3&) const = default;
};

struct mm_vec3d
{
    double x = 0, y = 0, z = 0;

    constexpr double& operator[](uint32_t i) { return i == 0 ? x : i == 1 ? y : z; }
    constexpr double operator[](uint32_t i) const { return i == 0 ? x : i == 1 ? y : z; }
    constexpr mm_vec3d& operator+=(const mm_vec3d& b) { return x += b.x, y += b.y, z += b.z, *this; }
    constexpr mm_vec3d& operator-=(const mm_vec3d& b) { return x -= b.x, y -= b.y, z -= b.z, *this; }
    constexpr mm_vec3d& operator*=(double s) { return x *= s, y *= s, z *= s, *this; }
    constexpr mm_vec3d& operator/=(double s) { return x /= s, y /= s, z /= s, *this; }
    constexpr bool operator==(const mm_vec3d&) const = default;
};

struct mm_vec3i
{
    int32_t x = 0, y = 0, z = 0;

    constexpr int32_t& operator[](uint32_t i) { return i == 0 ? x : i == 1 ? y : z; }
    constexpr int32_t operator[](uint32_t i) const { return i == 0 ? x : i == 1 ? y : z; }
    constexpr mm_vec3i& operator+=(const mm_vec3i& b) { return x += b.x, y += b.y, z += b.z, *this; }
    constexpr mm_vec3i& operator-=(const mm_vec3i& b) { return x -= b.x, y -= b.y, z -= b.z, *this; }
    constexpr bool operator==(const mm_vec3i&) const = default;
};

// Read as one little-endian u32 the value is 0xAABBGGRR.
struct mm_color8
{
    uint8_t r = 0, g = 0, b = 0, a = 0;

    constexpr bool operator==(const mm_color8&) const = default;
};

struct mm_bitset32
{
    uint32_t bits = 0;

    constexpr bool operator==(const mm_bitset32&) const = default;
};

struct mm_bitset128
{
    uint64_t words[2] = {0, 0}; // bits 0 to 63, bits 64 to 127

    constexpr bool operator==(const mm_bitset128&) const = default;
};

// Keep each operation on one line.
// clang-format off

// ---- operators ----

constexpr mm_vec2 operator+(mm_vec2 a, mm_vec2 b) { return {a.x + b.x, a.y + b.y}; }
constexpr mm_vec2 operator-(mm_vec2 a, mm_vec2 b) { return {a.x - b.x, a.y - b.y}; }
constexpr mm_vec2 operator-(mm_vec2 v) { return {-v.x, -v.y}; }
constexpr mm_vec2 operator*(mm_vec2 v, float s) { return {v.x * s, v.y * s}; }
constexpr mm_vec2 operator*(float s, mm_vec2 v) { return v * s; }
constexpr mm_vec2 operator/(mm_vec2 v, float s) { return {v.x / s, v.y / s}; }

constexpr mm_vec2i operator+(mm_vec2i a, mm_vec2i b) { return {a.x + b.x, a.y + b.y}; }
constexpr mm_vec2i operator-(mm_vec2i a, mm_vec2i b) { return {a.x - b.x, a.y - b.y}; }

constexpr mm_vec3 operator+(const mm_vec3& a, const mm_vec3& b) { return {a.x + b.x, a.y + b.y, a.z + b.z}; }
constexpr mm_vec3 operator-(const mm_vec3& a, const mm_vec3& b) { return {a.x - b.x, a.y - b.y, a.z - b.z}; }
constexpr mm_vec3 operator-(const mm_vec3& v) { return {-v.x, -v.y, -v.z}; }
constexpr mm_vec3 operator*(const mm_vec3& v, float s) { return {v.x * s, v.y * s, v.z * s}; }
constexpr mm_vec3 operator*(float s, const mm_vec3& v) { return v * s; }
constexpr mm_vec3 operator*(const mm_vec3& a, const mm_vec3& b) { return {a.x * b.x, a.y * b.y, a.z * b.z}; }
constexpr mm_vec3 operator/(const mm_vec3& v, float s) { return {v.x / s, v.y / s, v.z / s}; }

constexpr mm_vec3d operator+(const mm_vec3d& a, const mm_vec3d& b) { return {a.x + b.x, a.y + b.y, a.z + b.z}; }
constexpr mm_vec3d operator-(const mm_vec3d& a, const mm_vec3d& b) { return {a.x - b.x, a.y - b.y, a.z - b.z}; }
constexpr mm_vec3d operator-(const mm_vec3d& v) { return {-v.x, -v.y, -v.z}; }
constexpr mm_vec3d operator*(const mm_vec3d& v, double s) { return {v.x * s, v.y * s, v.z * s}; }
constexpr mm_vec3d operator*(double s, const mm_vec3d& v) { return v * s; }
constexpr mm_vec3d operator/(const mm_vec3d& v, double s) { return {v.x / s, v.y / s, v.z / s}; }

constexpr mm_vec3i operator+(const mm_vec3i& a, const mm_vec3i& b) { return {a.x + b.x, a.y + b.y, a.z + b.z}; }
constexpr mm_vec3i operator-(const mm_vec3i& a, const mm_vec3i& b) { return {a.x - b.x, a.y - b.y, a.z - b.z}; }
constexpr mm_vec3i operator*(const mm_vec3i& a, const mm_vec3i& b) { return {a.x * b.x, a.y * b.y, a.z * b.z}; }
constexpr mm_vec3i operator/(const mm_vec3i& v, int32_t d) { return {v.x / d, v.y / d, v.z / d}; }

// ---- mm_vec2 ----

constexpr mm_vec2 vec2_init_zero() { return {}; }
constexpr mm_vec2 vec2_init(float x, float y) { return {x, y}; }
constexpr mm_vec2 vec2_copy(mm_vec2 v) { return v; }
constexpr mm_vec2& vec2_copy_to(mm_vec2& out, mm_vec2 v) { return out = v; }
constexpr mm_vec2 vec2_add(mm_vec2 a, mm_vec2 b) { return a + b; }
constexpr mm_vec2 vec2_sub(mm_vec2 a, mm_vec2 b) { return a - b; }
constexpr float vec2_length_squared(mm_vec2 v) { return v.x * v.x + v.y * v.y; }

// In place; returns v.
inline mm_vec2& vec2_normalize(mm_vec2& v) {
    const float length = std::sqrt(vec2_length_squared(v));
    return v = length > 0 ? v / length : mm_vec2{1, 0};
}

// The angle in [-pi, pi] that turns the unit vector a to the unit vector b.
float vec2_signed_angle(mm_vec2 a, mm_vec2 b);

// ---- mm_vec3 ----

constexpr mm_vec3 vec3_init_zero() { return {}; }
constexpr mm_vec3 vec3_init(float x, float y, float z) { return {x, y, z}; }
constexpr mm_vec3 vec3_copy(const mm_vec3& v) { return v; }
constexpr mm_vec3& vec3_copy_to(mm_vec3& out, const mm_vec3& v) { return out = v; }
constexpr mm_vec3& vec3_add_assign(mm_vec3& a, const mm_vec3& b) { return a += b; }
constexpr mm_vec3& vec3_mul_assign_scalar(mm_vec3& v, float s) { return v *= s; }
constexpr mm_vec3& vec3_div_assign_scalar(mm_vec3& v, float s) { return v /= s; }
constexpr mm_vec3 vec3_add(const mm_vec3& a, const mm_vec3& b) { return a + b; }
constexpr mm_vec3 vec3_sub(const mm_vec3& a, const mm_vec3& b) { return a - b; }
constexpr mm_vec3 vec3_mul_scalar(const mm_vec3& v, float s) { return v * s; }
constexpr mm_vec3 scalar_mul_vec3(float s, const mm_vec3& v) { return v * s; }
constexpr mm_vec3 vec3_mul(const mm_vec3& a, const mm_vec3& b) { return a * b; }
constexpr mm_vec3 vec3_div_scalar(const mm_vec3& v, float s) { return v / s; }
constexpr mm_vec3 vec3_negate(const mm_vec3& v) { return -v; }
constexpr float vec3_dot(const mm_vec3& a, const mm_vec3& b) { return a.x * b.x + a.y * b.y + a.z * b.z; }
constexpr float vec3_length_squared(const mm_vec3& v) { return vec3_dot(v, v); }
inline float vec3_length(const mm_vec3& v) { return std::sqrt(vec3_dot(v, v)); }
inline float vec3_distance(const mm_vec3& a, const mm_vec3& b) { return vec3_length(b - a); }
constexpr mm_vec3 vec3_cross(const mm_vec3& a, const mm_vec3& b) {
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}
inline mm_vec3 vec3_normalized(const mm_vec3& v) {
    const float length = vec3_length(v);
    return length > 0 ? v / length : mm_vec3{1, 0, 0};
}
// In place; returns v.
inline mm_vec3& vec3_normalize(mm_vec3& v) { return v = vec3_normalized(v); }
// Not clamped.
constexpr mm_vec3 vec3_lerp(const mm_vec3& a, const mm_vec3& b, float t) { return a + (b - a) * t; }
// The horizontal part.
constexpr mm_vec2 vec3_get_xz(const mm_vec3& v) { return {v.x, v.z}; }
mm_vec3 vec3_rotate_x(const mm_vec3& v, float angle);
mm_vec3 vec3_rotate_y(const mm_vec3& v, float angle);
constexpr mm_vec3 vec3_init_from_vec3d(const mm_vec3d& v) {
    return {static_cast<float>(v.x), static_cast<float>(v.y), static_cast<float>(v.z)};
}

// ---- mm_vec3d ----

constexpr mm_vec3d vec3d_init_zero() { return {}; }
constexpr mm_vec3d vec3d_init(double x, double y, double z) { return {x, y, z}; }
constexpr mm_vec3d vec3d_copy(const mm_vec3d& v) { return v; }
constexpr mm_vec3d& vec3d_add_assign(mm_vec3d& a, const mm_vec3d& b) { return a += b; }
constexpr mm_vec3d& vec3d_sub_assign(mm_vec3d& a, const mm_vec3d& b) { return a -= b; }
constexpr mm_vec3d& vec3d_mul_assign_scalar(mm_vec3d& v, double s) { return v *= s; }
constexpr mm_vec3d& vec3d_div_assign_scalar(mm_vec3d& v, double s) { return v /= s; }
constexpr mm_vec3d vec3d_add(const mm_vec3d& a, const mm_vec3d& b) { return a + b; }
constexpr mm_vec3d vec3d_sub(const mm_vec3d& a, const mm_vec3d& b) { return a - b; }
constexpr mm_vec3d vec3d_mul_scalar(const mm_vec3d& v, double s) { return v * s; }
constexpr mm_vec3d scalar_mul_vec3d(double s, const mm_vec3d& v) { return v * s; }
constexpr mm_vec3d vec3d_div_scalar(const mm_vec3d& v, double s) { return v / s; }
constexpr mm_vec3d vec3d_negate(const mm_vec3d& v) { return -v; }
constexpr double vec3d_dot(const mm_vec3d& a, const mm_vec3d& b) { return a.x * b.x + a.y * b.y + a.z * b.z; }
inline double vec3d_length(const mm_vec3d& v) { return std::sqrt(vec3d_dot(v, v)); }
constexpr double vec3d_distance_squared(const mm_vec3d& a, const mm_vec3d& b) { return vec3d_dot(b - a, b - a); }
inline double vec3d_distance(const mm_vec3d& a, const mm_vec3d& b) { return vec3d_length(b - a); }
constexpr mm_vec3d vec3d_cross(const mm_vec3d& a, const mm_vec3d& b) {
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}
inline mm_vec3d vec3d_normalized(const mm_vec3d& v) {
    const double length = vec3d_length(v);
    return length > 0 ? v / length : mm_vec3d{1, 0, 0};
}
// In place; returns v.
inline mm_vec3d& vec3d_normalize(mm_vec3d& v) { return v = vec3d_normalized(v); }
// If either component is NaN, the result has b's component.
constexpr mm_vec3d vec3d_min(const mm_vec3d& a, const mm_vec3d& b) {
    return {a.x < b.x ? a.x : b.x, a.y < b.y ? a.y : b.y, a.z < b.z ? a.z : b.z};
}
constexpr mm_vec3d vec3d_max(const mm_vec3d& a, const mm_vec3d& b) {
    return {a.x > b.x ? a.x : b.x, a.y > b.y ? a.y : b.y, a.z > b.z ? a.z : b.z};
}
mm_vec3d vec3d_rotate_z(const mm_vec3d& v, double angle);
// Each component to the nearest multiple of step.
mm_vec3d vec3d_round_to_step(const mm_vec3d& v, double step);
constexpr mm_vec3d vec3d_init_from_vec3(const mm_vec3& v) { return {v.x, v.y, v.z}; }

// ---- mm_vec2i, mm_vec3i ----

constexpr mm_vec2i vec2i_init(int32_t x, int32_t y) { return {x, y}; }
constexpr mm_vec2i vec2i_add(mm_vec2i a, mm_vec2i b) { return a + b; }

constexpr mm_vec3i vec3i_init(int32_t x, int32_t y, int32_t z) { return {x, y, z}; }
constexpr mm_vec3i vec3i_add(const mm_vec3i& a, const mm_vec3i& b) { return a + b; }
constexpr mm_vec3i vec3i_sub(const mm_vec3i& a, const mm_vec3i& b) { return a - b; }
constexpr mm_vec3i vec3i_mul(const mm_vec3i& a, const mm_vec3i& b) { return a * b; }
constexpr mm_vec3i& vec3i_add_assign(mm_vec3i& a, const mm_vec3i& b) { return a += b; }
// Truncates toward zero; d must not be 0.
constexpr mm_vec3i vec3i_div_scalar(const mm_vec3i& v, int32_t d) { return v / d; }
constexpr bool vec3i_equal(const mm_vec3i& a, const mm_vec3i& b) { return a == b; }
constexpr bool vec3i_not_equal(const mm_vec3i& a, const mm_vec3i& b) { return a != b; }
constexpr mm_vec3 vec3i_to_vec3(const mm_vec3i& v) {
    return {static_cast<float>(v.x), static_cast<float>(v.y), static_cast<float>(v.z)};
}

// ---- mm_color8 ----

constexpr mm_color8 color8_init(uint8_t r, uint8_t g, uint8_t b, uint8_t a) { return {r, g, b, a}; }
mm_color8 color8_lerp(mm_color8 from, mm_color8 to, float t);
// One of 16 fixed colors, by the low four bits of index; opaque.
mm_color8 color8_from_palette_index(uint32_t index);
// Hue, saturation and value are clamped to [0, 1]; opaque.
mm_color8 color8_from_hsv(float hue, float saturation, float value);
// Components in [0, 1]; opaque.
mm_color8 color8_from_vec3(const mm_vec3& rgb);

// ---- quarter turns and bit sets ----

constexpr int32_t cos_quarter_turns(int32_t n) {
    constexpr int32_t cosines[4] = {1, 0, -1, 0};
    return cosines[static_cast<uint32_t>(n) & 3];
}
constexpr int32_t sin_quarter_turns(int32_t n) {
    constexpr int32_t sines[4] = {0, 1, 0, -1};
    return sines[static_cast<uint32_t>(n) & 3];
}

// The index counts modulo 32.
constexpr bool bitset32_test(const mm_bitset32& set, uint32_t index) { return set.bits >> (index & 31) & 1; }
constexpr void bitset32_set(mm_bitset32& set, uint32_t index, bool on) {
    const uint32_t bit = 1u << (index & 31);
    set.bits = on ? set.bits | bit : set.bits & ~bit;
}

// An index above 127 is never set.
constexpr bool bitset128_test(const mm_bitset128& set, uint32_t index) {
    return index < 128 && (set.words[index / 64] >> (index & 63) & 1);
}
constexpr void bitset128_set(mm_bitset128& set, uint32_t index, bool on) {
    if (index >= 128)
        return;
    const uint64_t bit = uint64_t(1) << (index & 63);
    set.words[index / 64] = on ? set.words[index / 64] | bit : set.words[index / 64] & ~bit;
}

// clang-format on
