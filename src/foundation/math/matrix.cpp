#include "foundation/math/matrix.h"

#include "foundation/math/values.h"

#include "foundation/math/values.h"

namespace
{

// Single-precision rotations take sine and cosine in double precision and round them once.
float sine(float angle)
{
    return static_cast<float>(std::sin(static_cast<double>(angle)));
}
float cosine(float angle)
{
    return static_cast<float>(std::cos(static_cast<double>(angle)));
}

void set_block(mm_mat4d& m, const mm_vec3d& column0, const mm_vec3d& column1, const mm_vec3d& column2)
{
    m.columns[0].xyz = column0;
    m.columns[1].xyz = column1;
    m.columns[2].xyz = column2;
}

// The rotation about a unit axis, for either precision.
template <class matrix, class vector, class scalar>
void axis_angle_columns(matrix& out, const vector& a, scalar c, scalar s)
{
    const scalar t = 1 - c;
    out[0] = {t * a.x * a.x + c, t * a.x * a.y + s * a.z, t * a.x * a.z - s * a.y};
    out[1] = {t * a.x * a.y - s * a.z, t * a.y * a.y + c, t * a.y * a.z + s * a.x};
    out[2] = {t * a.x * a.z + s * a.y, t * a.y * a.z - s * a.x, t * a.z * a.z + c};
}

// The adjugate divided by the determinant. m and out hold 16 elements, column after column.
template <class matrix> matrix general_inverse(const matrix& m)
{
    // Determinants of the 2x2 minors of rows 0 and 1 (upper) and of rows 2 and 3 (lower), by their two columns.
    const auto upper = [&m](uint32_t c0, uint32_t c1) { return m(0, c0) * m(1, c1) - m(0, c1) * m(1, c0); };
    const auto lower = [&m](uint32_t c0, uint32_t c1) { return m(2, c0) * m(3, c1) - m(2, c1) * m(3, c0); };
    const auto u01 = upper(0, 1), u02 = upper(0, 2), u03 = upper(0, 3);
    const auto u12 = upper(1, 2), u13 = upper(1, 3), u23 = upper(2, 3);
    const auto l01 = lower(0, 1), l02 = lower(0, 2), l03 = lower(0, 3);
    const auto l12 = lower(1, 2), l13 = lower(1, 3), l23 = lower(2, 3);

    matrix adjugate;
    adjugate(0, 0) = m(1, 1) * l23 - m(1, 2) * l13 + m(1, 3) * l12;
    adjugate(0, 1) = m(0, 2) * l13 - m(0, 1) * l23 - m(0, 3) * l12;
    adjugate(0, 2) = m(3, 1) * u23 - m(3, 2) * u13 + m(3, 3) * u12;
    adjugate(0, 3) = m(2, 2) * u13 - m(2, 1) * u23 - m(2, 3) * u12;
    adjugate(1, 0) = m(1, 2) * l03 - m(1, 0) * l23 - m(1, 3) * l02;
    adjugate(1, 1) = m(0, 0) * l23 - m(0, 2) * l03 + m(0, 3) * l02;
    adjugate(1, 2) = m(3, 2) * u03 - m(3, 0) * u23 - m(3, 3) * u02;
    adjugate(1, 3) = m(2, 0) * u23 - m(2, 2) * u03 + m(2, 3) * u02;
    adjugate(2, 0) = m(1, 0) * l13 - m(1, 1) * l03 + m(1, 3) * l01;
    adjugate(2, 1) = m(0, 1) * l03 - m(0, 0) * l13 - m(0, 3) * l01;
    adjugate(2, 2) = m(3, 0) * u13 - m(3, 1) * u03 + m(3, 3) * u01;
    adjugate(2, 3) = m(2, 1) * u03 - m(2, 0) * u13 - m(2, 3) * u01;
    adjugate(3, 0) = m(1, 1) * l02 - m(1, 0) * l12 - m(1, 2) * l01;
    adjugate(3, 1) = m(0, 0) * l12 - m(0, 1) * l02 + m(0, 2) * l01;
    adjugate(3, 2) = m(3, 1) * u02 - m(3, 0) * u12 - m(3, 2) * u01;
    adjugate(3, 3) = m(2, 0) * u12 - m(2, 1) * u02 + m(2, 2) * u01;

    const auto determinant =
        m(0, 0) * adjugate(0, 0) + m(1, 0) * adjugate(0, 1) + m(2, 0) * adjugate(0, 2) + m(3, 0) * adjugate(0, 3);
    const auto reciprocal = 1 / determinant;
    for (uint32_t i = 0; i < 16; ++i)
        adjugate[i] *= reciprocal;
    return adjugate;
}

template <class matrix, class scalar>
void decompose_euler(const matrix& m, scalar& angle_y, scalar& angle_x, scalar& angle_z)
{
    // Rounding can leave the sine just outside [-1, 1], where asin has no value.
    const scalar sine_y = -m[2] < -1 ? scalar(-1) : -m[2] > 1 ? scalar(1) : -m[2];
    angle_y = std::asin(sine_y);
    if (m[0] == 0 && m[1] == 0)
    {
        // Gimbal lock: X and Z rotate about the same axis, so the whole rotation is assigned to X.
        angle_x = sine_y > 0 ? std::atan2(m[4], m[5]) : std::atan2(-m[4], m[5]);
        angle_z = 0;
        return;
    }
    angle_x = std::atan2(m[6], m[10]);
    angle_z = std::atan2(m[1], m[0]);
}

// The quaternion of a rotation block given by its elements; sums are formed in the matrix's own precision.
template <class matrix> mm_quat quaternion_of(const matrix& r)
{
    const float tw = static_cast<float>(r(0, 0) + r(1, 1) + r(2, 2));
    const float tx = static_cast<float>(r(0, 0) - r(1, 1) - r(2, 2));
    const float ty = static_cast<float>(r(1, 1) - r(0, 0) - r(2, 2));
    const float tz = static_cast<float>(r(2, 2) - r(0, 0) - r(1, 1));

    float largest = tw;
    uint32_t winner = 0;
    if (tx > largest)
        largest = tx, winner = 1;
    if (ty > largest)
        largest = ty, winner = 2;
    if (tz > largest)
        largest = tz, winner = 3;

    const float h = std::sqrt(largest + 1.0f) * 0.5f;
    const float k = 0.25f / h;
    const auto difference = [&r, k](uint32_t a, uint32_t b) { return static_cast<float>(r(a, b) - r(b, a)) * k; };
    const auto sum = [&r, k](uint32_t a, uint32_t b) { return static_cast<float>(r(a, b) + r(b, a)) * k; };
    switch (winner)
    {
    case 1:
        return {h, sum(0, 1), sum(0, 2), difference(2, 1)};
    case 2:
        return {sum(0, 1), h, sum(1, 2), difference(0, 2)};
    case 3:
        return {sum(0, 2), sum(1, 2), h, difference(1, 0)};
    default:
        return {difference(2, 1), difference(0, 2), difference(1, 0), h};
    }
}

mm_mat3 rotation_of(const mm_quat& q)
{
    return {{{1 - 2 * (q.y * q.y + q.z * q.z), 2 * (q.x * q.y + q.w * q.z), 2 * (q.x * q.z - q.w * q.y)},
             {2 * (q.x * q.y - q.w * q.z), 1 - 2 * (q.x * q.x + q.z * q.z), 2 * (q.y * q.z + q.w * q.x)},
             {2 * (q.x * q.z + q.w * q.y), 2 * (q.y * q.z - q.w * q.x), 1 - 2 * (q.x * q.x + q.y * q.y)}}};
}

} // namespace

// ---- mm_mat3 ----

mm_mat3 mat3_inverse(const mm_mat3& m)
{
    const float c00 = m(1, 1) * m(2, 2) - m(1, 2) * m(2, 1);
    const float c01 = m(1, 0) * m(2, 2) - m(1, 2) * m(2, 0);
    const float c02 = m(1, 0) * m(2, 1) - m(1, 1) * m(2, 0);
    const float determinant = m(0, 0) * c00 - m(0, 1) * c01 + m(0, 2) * c02;
    if (determinant == 0)
        return {};

    const float s = 1.0f / determinant;
    return {{mm_vec3{c00, -c01, c02} * s,
             mm_vec3{m(0, 2) * m(2, 1) - m(0, 1) * m(2, 2), m(0, 0) * m(2, 2) - m(0, 2) * m(2, 0),
                     m(0, 1) * m(2, 0) - m(0, 0) * m(2, 1)} *
                 s,
             mm_vec3{m(0, 1) * m(1, 2) - m(0, 2) * m(1, 1), m(0, 2) * m(1, 0) - m(0, 0) * m(1, 2),
                     m(0, 0) * m(1, 1) - m(0, 1) * m(1, 0)} *
                 s}};
}

mm_vec3 mat3_inverse_mul_vec3(const mm_mat3& m, const mm_vec3& v)
{
    return mat3_inverse(m) * v;
}

mm_mat3 mat3_from_euler(float x, float y, float z)
{
    const float cx = cosine(x), sx = sine(x);
    const float cy = cosine(y), sy = sine(y);
    const float cz = cosine(z), sz = sine(z);
    return {{{cz * cy, sz * cy, -sy},
             {cz * sy * sx - sz * cx, sz * sy * sx + cz * cx, cy * sx},
             {cz * sy * cx + sz * sx, sz * sy * cx - cz * sx, cy * cx}}};
}

void mat3_set_rotation_x(mm_mat3& m, float angle)
{
    const float c = cosine(angle), s = sine(angle);
    m = {{{1, 0, 0}, {0, c, s}, {0, -s, c}}};
}

void mat3_set_rotation_y(mm_mat3& m, float angle)
{
    const float c = cosine(angle), s = sine(angle);
    m = {{{c, 0, -s}, {0, 1, 0}, {s, 0, c}}};
}

void mat3_set_rotation_z(mm_mat3& m, float angle)
{
    const float c = cosine(angle), s = sine(angle);
    m = {{{c, s, 0}, {-s, c, 0}, {0, 0, 1}}};
}

void mat3_rotation_z_to_direction(mm_mat3& m, float x, float y, float z)
{
    if (z == 1)
    {
        m = {};
    }
    else if (z == -1)
    {
        mat3_set_rotation_y(m, pi);
    }
    else
    {
        const mm_vec3 axis = vec3_normalized({-y, x, 0});
        const float angle = std::acos(clamped(z, -1.0f, 1.0f));
        axis_angle_columns(m.columns, axis, cosine(angle), sine(angle));
    }
}

// ---- mm_mat4 ----

mm_mat4 mat4_inverse(const mm_mat4& m)
{
    return general_inverse(m);
}

mm_mat4 mat4_transpose_to(const mm_mat4& m)
{
    mm_mat4 out;
    for (uint32_t row = 0; row < 4; ++row)
        for (uint32_t column = 0; column < 4; ++column)
            out(column, row) = m(row, column);
    return out;
}

void mat4_get_euler(const mm_mat4& m, float& angle_y, float& angle_x, float& angle_z)
{
    decompose_euler(m, angle_y, angle_x, angle_z);
}

void mat4_set_view_from_basis(mm_mat4& m, const mm_vec3& eye, const mm_vec3& forward, const mm_vec3& up,
                              const mm_vec3& right)
{
    m = {};
    for (uint32_t i = 0; i < 3; ++i)
        m.columns[i].xyz = {right[i], up[i], -forward[i]};
    m.columns[3].xyz -= mat4_transform_vector(m, eye);
}

mm_mat4 mat4_slerp(const mm_mat4& from, const mm_mat4& to, float t)
{
    mm_quat turn;
    quat_set_from_mat4(turn, mat4_inverse(from) * to);
    mm_mat4 partial;
    mat4_set_rotation(partial, rotation_of(quat_slerp({}, turn, t)));

    mm_mat4 out = from * partial;
    const mm_vec3& start = mat4_get_translation(from);
    mat4_get_translation(out) = vec3_lerp(start, mat4_get_translation(to), t);
    return out;
}

mm_mat4 mat4_init_from_mat4d(const mm_mat4d& m)
{
    mm_mat4 out;
    for (uint32_t i = 0; i < 16; ++i)
        out[i] = static_cast<float>(m[i]);
    return out;
}

// ---- mm_mat4d ----

mm_mat4d mat4d_init_from_mat4(const mm_mat4& m)
{
    mm_mat4d out;
    for (uint32_t i = 0; i < 16; ++i)
        out[i] = m[i];
    return out;
}

mm_mat4d mat4d_inverse(const mm_mat4d& m)
{
    return general_inverse(m);
}

mm_vec3d mat4d_inverse_transform_point(const mm_mat4d& m, const mm_vec3d& p)
{
    return general_inverse(m) * p;
}

mm_mat3 mat4d_get_rotation(const mm_mat4d& m)
{
    return {{vec3_init_from_vec3d(m.columns[0].xyz), vec3_init_from_vec3d(m.columns[1].xyz),
             vec3_init_from_vec3d(m.columns[2].xyz)}};
}

void mat4d_set_rotation(mm_mat4d& m, const mm_mat3& r)
{
    set_block(m, vec3d_init_from_vec3(r.columns[0]), vec3d_init_from_vec3(r.columns[1]),
              vec3d_init_from_vec3(r.columns[2]));
}

void mat4d_set_rotation_scaled(mm_mat4d& m, float s, const mm_mat3& r)
{
    mat4d_set_rotation(m, {{r.columns[0] * s, r.columns[1] * s, r.columns[2] * s}});
}

void mat4d_set_rotation_euler(mm_mat4d& m, double x, double y, double z)
{
    mat4d_set_rotation(m, mat3_from_euler(static_cast<float>(x), static_cast<float>(y), static_cast<float>(z)));
}

void mat4d_get_euler(const mm_mat4d& m, double& angle_y, double& angle_x, double& angle_z)
{
    decompose_euler(m, angle_y, angle_x, angle_z);
}

void mat4d_set_rotation_x(mm_mat4d& m, double angle)
{
    const double c = std::cos(angle), s = std::sin(angle);
    set_block(m, {1, 0, 0}, {0, c, s}, {0, -s, c});
}

void mat4d_set_rotation_y(mm_mat4d& m, double angle)
{
    const double c = std::cos(angle), s = std::sin(angle);
    set_block(m, {c, 0, -s}, {0, 1, 0}, {s, 0, c});
}

void mat4d_set_rotation_z(mm_mat4d& m, double angle)
{
    const double c = std::cos(angle), s = std::sin(angle);
    set_block(m, {c, s, 0}, {-s, c, 0}, {0, 0, 1});
}

void mat4d_set_rotation_axis_angle(mm_mat4d& m, const mm_vec3d& axis, double angle)
{
    mm_vec3d columns[3];
    axis_angle_columns(columns, axis, std::cos(angle), std::sin(angle));
    set_block(m, columns[0], columns[1], columns[2]);
}

void mat4d_set_rotation_z_to_direction(mm_mat4d& m, const mm_vec3& direction)
{
    mm_mat3 rotation;
    mat3_rotation_z_to_direction(rotation, direction.x, direction.y, direction.z);
    mat4d_set_rotation(m, rotation);
}

// ---- mm_mat3i ----

void mat3i_from_direction(mm_mat3i& m, int32_t a, int32_t b, int32_t c)
{
    const int32_t s = b == 1 || b == -1 ? 0 : 1;
    const int32_t t = b == 1 ? -1 : b == -1 ? 1 : 0;
    const mm_vec3i row0 = {c * s - b * t, a * t, -a * s};
    const mm_vec3i row2 = {-a, -b, -c};
    const mm_vec3i row1 = {row0.y * row2.z - row0.z * row2.y, row0.z * row2.x - row0.x * row2.z,
                           row0.x * row2.y - row0.y * row2.x};
    m = {{{row0.x, row1.x, row2.x}, {row0.y, row1.y, row2.y}, {row0.z, row1.z, row2.z}}};
}

// ---- mm_quat ----

void quat_to_mat4d_rotation(const mm_quat& q, mm_mat4d& out)
{
    mat4d_set_rotation(out, rotation_of(q));
}

mm_quat quat_from_mat3(const mm_mat3& m)
{
    return quaternion_of(m);
}

void quat_set_from_mat4(mm_quat& q, const mm_mat4& m)
{
    q = quaternion_of(m);
}

mm_quat quat_from_mat4d(const mm_mat4d& m)
{
    return quaternion_of(m);
}

mm_quat quat_slerp(const mm_quat& a, const mm_quat& b, float t)
{
    float dot = a.x * b.x + a.y * b.y + a.z * b.z + a.w * b.w;
    const float sign = dot < 0 ? -1.0f : 1.0f;
    dot *= sign;

    float wa = 1 - t;
    float wb = t;
    if (1 - dot > 0.0001f)
    {
        const float angle = std::acos(dot);
        const float sine_of_angle = std::sin(angle);
        wa = std::sin((1 - t) * angle) / sine_of_angle;
        wb = std::sin(t * angle) / sine_of_angle;
    }
    wb *= sign;
    return {a.x * wa + b.x * wb, a.y * wa + b.y * wb, a.z * wa + b.z * wb, a.w * wa + b.w * wb};
}
