// Matrices and quaternions.
//
// All matrices are column-major: element (row r, column c) is m[4c + r], or m[3c + r] of a 3x3 matrix. Vectors are
// columns, so a * b applies b first. A 4x4 transform keeps its translation in elements 12 to 14; the operations that
// set its rotation or scale write only the upper-left 3x3 block. Angles are radians; Euler angles (x, y, z) compose as
// Rz(z) * Ry(y) * Rx(x).
#pragma once

#include "foundation/math/vector.h"

// One column of a 4x4 matrix, also a homogeneous vector.
struct mm_vec4
{
    mm_vec3 xyz;
    float w = 0;

    constexpr bool operator==(const mm_vec4&) const = default;
};

struct mm_vec4d
{
    mm_vec3d xyz;
    double w = 0;

    constexpr bool operator==(const mm_vec4d&) const = default;
};

// Rotation and scale blocks.
struct mm_mat3
{
    mm_vec3 columns[3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};

    float& operator[](uint32_t i) { return reinterpret_cast<float*>(this)[i]; }
    const float& operator[](uint32_t i) const { return reinterpret_cast<const float*>(this)[i]; }
    float& operator()(uint32_t row, uint32_t column) { return (*this)[3 * column + row]; }
    float operator()(uint32_t row, uint32_t column) const { return (*this)[3 * column + row]; }
    constexpr bool operator==(const mm_mat3&) const = default;
};

// Transforms handed to drawing.
struct mm_mat4
{
    mm_vec4 columns[4] = {{{1, 0, 0}, 0}, {{0, 1, 0}, 0}, {{0, 0, 1}, 0}, {{0, 0, 0}, 1}};

    float& operator[](uint32_t i) { return reinterpret_cast<float*>(this)[i]; }
    const float& operator[](uint32_t i) const { return reinterpret_cast<const float*>(this)[i]; }
    float& operator()(uint32_t row, uint32_t column) { return (*this)[4 * column + row]; }
    float operator()(uint32_t row, uint32_t column) const { return (*this)[4 * column + row]; }
    constexpr bool operator==(const mm_mat4&) const = default;
};

// World transforms.
struct mm_mat4d
{
    mm_vec4d columns[4] = {{{1, 0, 0}, 0}, {{0, 1, 0}, 0}, {{0, 0, 1}, 0}, {{0, 0, 0}, 1}};

    double& operator[](uint32_t i) { return reinterpret_cast<double*>(this)[i]; }
    const double& operator[](uint32_t i) const { return reinterpret_cast<const double*>(this)[i]; }
    double& operator()(uint32_t row, uint32_t column) { return (*this)[4 * column + row]; }
    double operator()(uint32_t row, uint32_t column) const { return (*this)[4 * column + row]; }
    constexpr bool operator==(const mm_mat4d&) const = default;
};

// Quarter-turn orientations on the voxel grid.
struct mm_mat3i
{
    mm_vec3i columns[3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};

    int32_t& operator[](uint32_t i) { return reinterpret_cast<int32_t*>(this)[i]; }
    const int32_t& operator[](uint32_t i) const { return reinterpret_cast<const int32_t*>(this)[i]; }
    int32_t& operator()(uint32_t row, uint32_t column) { return (*this)[3 * column + row]; }
    int32_t operator()(uint32_t row, uint32_t column) const { return (*this)[3 * column + row]; }
    constexpr bool operator==(const mm_mat3i&) const = default;
};

struct mm_quat
{
    float x = 0, y = 0, z = 0, w = 1;

    constexpr bool operator==(const mm_quat&) const = default;
};

// Keep each operation on one line.
// clang-format off

// ---- products ----

constexpr mm_vec3 operator*(const mm_mat3& m, const mm_vec3& v) {
    return m.columns[0] * v.x + m.columns[1] * v.y + m.columns[2] * v.z;
}
constexpr mm_mat3 operator*(const mm_mat3& a, const mm_mat3& b) {
    return {{a * b.columns[0], a * b.columns[1], a * b.columns[2]}};
}

constexpr mm_vec4 operator*(const mm_mat4& m, const mm_vec4& v) {
    const mm_vec4* c = m.columns;
    return {c[0].xyz * v.xyz.x + c[1].xyz * v.xyz.y + c[2].xyz * v.xyz.z + c[3].xyz * v.w,
            c[0].w * v.xyz.x + c[1].w * v.xyz.y + c[2].w * v.xyz.z + c[3].w * v.w};
}
constexpr mm_mat4 operator*(const mm_mat4& a, const mm_mat4& b) {
    return {{a * b.columns[0], a * b.columns[1], a * b.columns[2], a * b.columns[3]}};
}
// The point p, translation included.
constexpr mm_vec3 operator*(const mm_mat4& m, const mm_vec3& p) {
    const mm_vec4* c = m.columns;
    return c[0].xyz * p.x + c[1].xyz * p.y + c[2].xyz * p.z + c[3].xyz;
}

constexpr mm_vec4d operator*(const mm_mat4d& m, const mm_vec4d& v) {
    const mm_vec4d* c = m.columns;
    return {c[0].xyz * v.xyz.x + c[1].xyz * v.xyz.y + c[2].xyz * v.xyz.z + c[3].xyz * v.w,
            c[0].w * v.xyz.x + c[1].w * v.xyz.y + c[2].w * v.xyz.z + c[3].w * v.w};
}
constexpr mm_mat4d operator*(const mm_mat4d& a, const mm_mat4d& b) {
    return {{a * b.columns[0], a * b.columns[1], a * b.columns[2], a * b.columns[3]}};
}
// The point p, translation included.
constexpr mm_vec3d operator*(const mm_mat4d& m, const mm_vec3d& p) {
    const mm_vec4d* c = m.columns;
    return c[0].xyz * p.x + c[1].xyz * p.y + c[2].xyz * p.z + c[3].xyz;
}

constexpr mm_vec3i operator*(const mm_mat3i& m, const mm_vec3i& v) {
    const mm_vec3i* c = m.columns;
    return {c[0].x * v.x + c[1].x * v.y + c[2].x * v.z, c[0].y * v.x + c[1].y * v.y + c[2].y * v.z,
            c[0].z * v.x + c[1].z * v.y + c[2].z * v.z};
}
constexpr mm_mat3i operator*(const mm_mat3i& a, const mm_mat3i& b) {
    return {{a * b.columns[0], a * b.columns[1], a * b.columns[2]}};
}

// ---- mm_mat3 ----

constexpr mm_mat3 mat3_init_identity() { return {}; }
constexpr mm_mat3 mat3_copy(const mm_mat3& m) { return m; }
constexpr mm_mat3& mat3_assign(mm_mat3& out, const mm_mat3& m) { return out = m; }
constexpr mm_vec3& mat3_get_column(mm_mat3& m, uint16_t index) { return m.columns[index]; }
constexpr const mm_vec3& mat3_get_column(const mm_mat3& m, uint16_t index) { return m.columns[index]; }
constexpr mm_mat3 mat3_multiply(const mm_mat3& a, const mm_mat3& b) { return a * b; }
constexpr mm_mat3& mat3_multiply_assign(mm_mat3& a, const mm_mat3& b) { return a = a * b; }
constexpr mm_vec3 mat3_mul_vec3(const mm_mat3& m, const mm_vec3& v) { return m * v; }
// The identity when the determinant is exactly 0.
mm_mat3 mat3_inverse(const mm_mat3& m);
mm_vec3 mat3_inverse_mul_vec3(const mm_mat3& m, const mm_vec3& v);
mm_mat3 mat3_from_euler(float x, float y, float z);
void mat3_set_rotation_x(mm_mat3& m, float angle);
void mat3_set_rotation_y(mm_mat3& m, float angle);
void mat3_set_rotation_z(mm_mat3& m, float angle);
constexpr void mat3_set_scale(mm_mat3& m, const mm_vec3& v) { m = {{{v.x, 0, 0}, {0, v.y, 0}, {0, 0, v.z}}}; }
constexpr void mat3_set_scale_uniform(mm_mat3& m, float s) { mat3_set_scale(m, {s, s, s}); }
// The rotation that turns +Z onto the unit vector (x, y, z).
void mat3_rotation_z_to_direction(mm_mat3& m, float x, float y, float z);

// ---- mm_mat4 ----

constexpr mm_mat4 mat4_init_identity() { return {}; }
constexpr void mat4_set_identity(mm_mat4& m) { m = {}; }
constexpr mm_mat4 mat4_copy(const mm_mat4& m) { return m; }
constexpr mm_vec3& mat4_get_translation(mm_mat4& m) { return m.columns[3].xyz; }
constexpr const mm_vec3& mat4_get_translation(const mm_mat4& m) { return m.columns[3].xyz; }
// A direction: the translation is left out.
constexpr mm_vec3 mat4_transform_vector(const mm_mat4& m, const mm_vec3& v) {
    return m.columns[0].xyz * v.x + m.columns[1].xyz * v.y + m.columns[2].xyz * v.z;
}
constexpr mm_vec3 mat4_mul_vec3(const mm_mat4& m, const mm_vec3& p) { return m * p; }
constexpr mm_mat4 mat4_multiply(const mm_mat4& a, const mm_mat4& b) { return a * b; }
// The general inverse; there is no test for a singular matrix.
mm_mat4 mat4_inverse(const mm_mat4& m);
mm_mat4 mat4_transpose_to(const mm_mat4& m);
constexpr mm_mat3 mat4_get_rotation(const mm_mat4& m) {
    return {{m.columns[0].xyz, m.columns[1].xyz, m.columns[2].xyz}};
}
constexpr void mat4_set_rotation(mm_mat4& m, const mm_mat3& r) {
    for (uint32_t i = 0; i < 3; ++i)
        m.columns[i].xyz = r.columns[i];
}
constexpr void mat4_copy_rotation(mm_mat4& m, const mm_mat4& from) { mat4_set_rotation(m, mat4_get_rotation(from)); }
inline void mat4_set_rotation_euler(mm_mat4& m, float x, float y, float z) {
    mat4_set_rotation(m, mat3_from_euler(x, y, z));
}
// Undoes mat4_set_rotation_euler. Mind the order of the results.
void mat4_get_euler(const mm_mat4& m, float& angle_y, float& angle_x, float& angle_z);
constexpr void mat4_set_scale(mm_mat4& m, float x, float y, float z) {
    mat4_set_rotation(m, {{{x, 0, 0}, {0, y, 0}, {0, 0, z}}});
}
constexpr void mat4_set_scale_uniform(mm_mat4& m, float s) { mat4_set_scale(m, s, s, s); }
void mat4_set_view_from_basis(mm_mat4& m, const mm_vec3& eye, const mm_vec3& forward, const mm_vec3& up,
                              const mm_vec3& right);
// Interpolates the rotation along the shortest arc, and the translation linearly.
mm_mat4 mat4_slerp(const mm_mat4& from, const mm_mat4& to, float t);
mm_mat4 mat4_init_from_mat4d(const mm_mat4d& m);

// ---- mm_mat4d ----

constexpr mm_mat4d mat4d_init_identity() { return {}; }
constexpr void mat4d_set_identity(mm_mat4d& m) { m = {}; }
constexpr mm_mat4d mat4d_copy(const mm_mat4d& m) { return m; }
mm_mat4d mat4d_init_from_mat4(const mm_mat4& m);
constexpr mm_vec4d& mat4d_get_column(mm_mat4d& m, uint16_t index) { return m.columns[index]; }
constexpr const mm_vec4d& mat4d_get_column(const mm_mat4d& m, uint16_t index) { return m.columns[index]; }
constexpr mm_vec3d& mat4d_get_translation(mm_mat4d& m) { return m.columns[3].xyz; }
constexpr const mm_vec3d& mat4d_get_translation(const mm_mat4d& m) { return m.columns[3].xyz; }
constexpr mm_vec3d mat4d_transform_point(const mm_mat4d& m, const mm_vec3d& p) { return m * p; }
constexpr mm_vec3d mat4d_mul_vec3d(const mm_mat4d& m, const mm_vec3d& p) { return m * p; }
// A direction: the translation is left out.
constexpr mm_vec3d mat4d_transform_vector(const mm_mat4d& m, const mm_vec3d& v) {
    return m.columns[0].xyz * v.x + m.columns[1].xyz * v.y + m.columns[2].xyz * v.z;
}
// The transposed 3x3 block times p, plus the translation.
constexpr mm_vec3d mat4d_transform_point_transposed(const mm_vec3d& p, const mm_mat4d& m) {
    return mm_vec3d{vec3d_dot(m.columns[0].xyz, p), vec3d_dot(m.columns[1].xyz, p), vec3d_dot(m.columns[2].xyz, p)} +
           m.columns[3].xyz;
}
constexpr mm_vec4d mat4d_mul_vec4d(const mm_mat4d& m, const mm_vec4d& v) { return m * v; }
constexpr mm_mat4d mat4d_multiply(const mm_mat4d& a, const mm_mat4d& b) { return a * b; }
// The general inverse; there is no test for a singular matrix.
mm_mat4d mat4d_inverse(const mm_mat4d& m);
// Forms the inverse on every call: keep the inverse to transform many points.
mm_vec3d mat4d_inverse_transform_point(const mm_mat4d& m, const mm_vec3d& p);
// Matrices that contain a NaN always differ.
constexpr bool mat4d_not_equal(const mm_mat4d& a, const mm_mat4d& b) { return a != b; }
mm_mat3 mat4d_get_rotation(const mm_mat4d& m);
void mat4d_set_rotation(mm_mat4d& m, const mm_mat3& r);
void mat4d_set_rotation_scaled(mm_mat4d& m, float s, const mm_mat3& r);
void mat4d_set_rotation_euler(mm_mat4d& m, double x, double y, double z);
// Undoes mat4d_set_rotation_euler. Mind the order of the results.
void mat4d_get_euler(const mm_mat4d& m, double& angle_y, double& angle_x, double& angle_z);
void mat4d_set_rotation_x(mm_mat4d& m, double angle);
void mat4d_set_rotation_y(mm_mat4d& m, double angle);
void mat4d_set_rotation_z(mm_mat4d& m, double angle);
// The axis is a unit vector.
void mat4d_set_rotation_axis_angle(mm_mat4d& m, const mm_vec3d& axis, double angle);
constexpr void mat4d_set_scale(mm_mat4d& m, double x, double y, double z) {
    m.columns[0].xyz = {x, 0, 0};
    m.columns[1].xyz = {0, y, 0};
    m.columns[2].xyz = {0, 0, z};
}
constexpr void mat4d_set_scale_uniform(mm_mat4d& m, double s) { mat4d_set_scale(m, s, s, s); }
void mat4d_set_rotation_z_to_direction(mm_mat4d& m, const mm_vec3& direction);

// ---- mm_mat3i ----

constexpr mm_mat3i mat3i_init_identity() { return {}; }
// An orientation from one of the six axis directions; a mirror (determinant -1), not a rotation.
void mat3i_from_direction(mm_mat3i& m, int32_t a, int32_t b, int32_t c);
constexpr mm_mat3 mat3i_to_mat3(const mm_mat3i& m) {
    return {{vec3i_to_vec3(m.columns[0]), vec3i_to_vec3(m.columns[1]), vec3i_to_vec3(m.columns[2])}};
}
constexpr bool mat3i_equal(const mm_mat3i& a, const mm_mat3i& b) { return a == b; }
constexpr mm_vec3i mat3i_mul_vec3i(const mm_mat3i& m, const mm_vec3i& v) { return m * v; }
constexpr mm_mat3i mat3i_multiply(const mm_mat3i& a, const mm_mat3i& b) { return a * b; }

// ---- mm_quat ----

constexpr mm_quat quat_init_identity() { return {}; }
constexpr mm_quat quat_init(float x, float y, float z, float w) { return {x, y, z, w}; }
constexpr mm_quat quat_copy(const mm_quat& q) { return q; }
// Writes the 3x3 block of out only.
void quat_to_mat4d_rotation(const mm_quat& q, mm_mat4d& out);
mm_quat quat_from_mat3(const mm_mat3& m);
void quat_set_from_mat4(mm_quat& q, const mm_mat4& m);
mm_quat quat_from_mat4d(const mm_mat4d& m);
// Interpolates along the shortest arc. The result is not renormalized.
mm_quat quat_slerp(const mm_quat& a, const mm_quat& b, float t);

// clang-format on
