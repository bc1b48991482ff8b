#include "foundation/math/matrix.h"
#include "support/near.h"

#include <numbers>

namespace
{

constexpr float quarter_turn = std::numbers::pi_v<float> / 2;

mm_mat4d transform(double x, double y, double z, const mm_vec3d& translation)
{
    mm_mat4d m;
    mat4d_set_rotation_euler(m, x, y, z);
    mat4d_get_translation(m) = translation;
    return m;
}

// No element is 0 and the last row is not that of a transform.
mm_mat4d irregular_matrix()
{
    mm_mat4d m;
    for (uint32_t i = 0; i < 16; ++i)
        m[i] = std::sin(i * i * 1.7 + 1);
    return m;
}

double determinant(const mm_mat3i& m)
{
    const mm_mat3 f = mat3i_to_mat3(m);
    return vec3_dot(f.columns[0], vec3_cross(f.columns[1], f.columns[2]));
}

} // namespace

TEST(matrix, stores_columns_and_applies_the_right_factor_first)
{
    const mm_mat4d moved_then_turned = transform(0, 0, std::numbers::pi / 2, {}) * transform(0, 0, 0, {1, 0, 0});
    EXPECT_TRUE(near(mat4d_mul_vec3d(moved_then_turned, {}), {0, 1, 0}, 1e-7));
    EXPECT_NEAR(moved_then_turned[13], 1, 1e-7);
    EXPECT_NEAR(moved_then_turned(1, 3), 1, 1e-7);

    const mm_mat4d a = irregular_matrix();
    const mm_mat4d product = a * a;
    for (uint32_t row = 0; row < 4; ++row)
    {
        for (uint32_t column = 0; column < 4; ++column)
        {
            double sum = 0;
            for (uint32_t k = 0; k < 4; ++k)
                sum += a(row, k) * a(k, column);
            EXPECT_NEAR(product(row, column), sum, 1e-15);
        }
    }
}

TEST(matrix, transforms_points_with_and_vectors_without_translation)
{
    const mm_mat4d m = transform(0.3, -0.7, 1.1, {10, 20, 30});
    const mm_vec3d p = {1, 2, 3};
    EXPECT_TRUE(near(mat4d_transform_point(m, p) - mat4d_transform_vector(m, p), {10, 20, 30}));
    EXPECT_TRUE(near(mat4d_inverse_transform_point(m, m * p), p, 1e-5));
    // The transposed rotation undoes the rotation.
    EXPECT_TRUE(
        near(mat4d_transform_point_transposed(mat4d_transform_vector(m, p), m), p + mm_vec3d{10, 20, 30}, 1e-5));

    const mm_mat4 f = mat4_init_from_mat4d(m);
    EXPECT_TRUE(near(mat4_mul_vec3(f, {1, 2, 3}), vec3_init_from_vec3d(m * p), 1e-5));
    EXPECT_EQ(mat4d_init_from_mat4(f)[12], 10);
}

TEST(matrix, inverts_any_matrix)
{
    const mm_mat4d m = irregular_matrix();
    EXPECT_TRUE(near(m * mat4d_inverse(m), {}));
    const mm_mat4 f = mat4_init_from_mat4d(m);
    EXPECT_TRUE(near(mat4_inverse(f) * f, {}, 1e-4));

    const mm_mat3 r = mat4_get_rotation(f);
    EXPECT_TRUE(near(r * mat3_inverse(r), {}, 1e-5));
    EXPECT_TRUE(near(mat3_inverse_mul_vec3(r, r * mm_vec3{1, 2, 3}), {1, 2, 3}, 1e-4));

    mm_mat3 flat;
    mat3_set_scale(flat, {1, 0, 1});
    EXPECT_EQ(mat3_inverse(flat), mm_mat3{}) << "a matrix without an inverse gives the identity";
}

TEST(matrix, euler_angles_turn_about_x_then_y_then_z)
{
    EXPECT_TRUE(near(mat3_from_euler(quarter_turn, 0, 0) * mm_vec3{0, 1, 0}, {0, 0, 1}));
    EXPECT_TRUE(near(mat3_from_euler(0, quarter_turn, 0) * mm_vec3{0, 0, 1}, {1, 0, 0}));
    EXPECT_TRUE(near(mat3_from_euler(0, 0, quarter_turn) * mm_vec3{1, 0, 0}, {0, 1, 0}));

    mm_mat3 rx, ry, rz;
    mat3_set_rotation_x(rx, 0.4f);
    mat3_set_rotation_y(ry, -1.2f);
    mat3_set_rotation_z(rz, 2.5f);
    EXPECT_TRUE(near(mat3_from_euler(0.4f, -1.2f, 2.5f), rz * ry * rx));
}

TEST(matrix, decomposes_into_the_euler_angles_it_was_made_of)
{
    float y, x, z;
    mm_mat4 m;
    mat4_set_rotation_euler(m, 0.1f, 0.2f, 0.3f);
    mat4_get_euler(m, y, x, z);
    EXPECT_TRUE(near(mm_vec3{x, y, z}, {0.1f, 0.2f, 0.3f}));

    // At a right angle about Y, X and Z turn about one axis: the angles differ, the rotation must not.
    const float right = quarter_turn;
    for (const mm_vec3& angles : {mm_vec3{0.7f, right, 0.2f}, mm_vec3{0.7f, -right, 0.2f}, mm_vec3{right, right, 0}})
    {
        mat4_set_rotation_euler(m, angles.x, angles.y, angles.z);
        mm_mat4 exact = m; // a turn of the voxel grid has true zeros
        exact[0] = exact[1] = exact[6] = exact[10] = 0;
        for (const mm_mat4& turned : {m, exact})
        {
            mat4_get_euler(turned, y, x, z);
            EXPECT_TRUE(near(mat3_from_euler(x, y, z), mat4_get_rotation(m), 1e-5));
        }
    }

    // Rounding may leave an element above 1.
    m = {};
    m[0] = m[1] = 0;
    m[2] = -1.0000001f;
    mat4_get_euler(m, y, x, z);
    EXPECT_FLOAT_EQ(y, quarter_turn);
}

TEST(matrix, setting_a_rotation_or_scale_keeps_the_translation)
{
    const mm_vec3d place = {5, 6, 7};
    const std::pair<const char*, void (*)(mm_mat4d&)> setters[] = {
        {"x", [](mm_mat4d& m) { mat4d_set_rotation_x(m, 1); }},
        {"y", [](mm_mat4d& m) { mat4d_set_rotation_y(m, 1); }},
        {"z", [](mm_mat4d& m) { mat4d_set_rotation_z(m, 1); }},
        {"axis",
         [](mm_mat4d& m) {
             mat4d_set_rotation_axis_angle(m, {0, 1, 0}, 1);
         }},
        {"scale", [](mm_mat4d& m) { mat4d_set_scale(m, 1, 2, 3); }},
        {"scaled rotation", [](mm_mat4d& m) { mat4d_set_rotation_scaled(m, 2, {}); }},
        {"direction",
         [](mm_mat4d& m) {
             mat4d_set_rotation_z_to_direction(m, {1, 0, 0});
         }},
        {"quaternion",
         [](mm_mat4d& m) {
             quat_to_mat4d_rotation({1, 0, 0, 0}, m);
         }},
    };
    for (const auto& [name, set] : setters)
    {
        mm_mat4d m;
        mat4d_get_translation(m) = place;
        set(m);
        EXPECT_EQ(mat4d_get_translation(m), place) << name;
        EXPECT_NE(mat4d_get_rotation(m), mm_mat3{}) << name;
        for (uint32_t column = 0; column < 4; ++column)
            EXPECT_EQ(m(3, column), column == 3) << name;
    }
}

TEST(matrix, axis_angle_agrees_with_the_elementary_rotations)
{
    mm_mat4d by_axis, elementary;
    mat4d_set_rotation_axis_angle(by_axis, {1, 0, 0}, 0.8);
    mat4d_set_rotation_x(elementary, 0.8);
    EXPECT_TRUE(near(by_axis, elementary));
    mat4d_set_rotation_axis_angle(by_axis, {0, 1, 0}, 0.8);
    mat4d_set_rotation_y(elementary, 0.8);
    EXPECT_TRUE(near(by_axis, elementary));
    mat4d_set_rotation_axis_angle(by_axis, {0, 0, 1}, 0.8);
    mat4d_set_rotation_z(elementary, 0.8);
    EXPECT_TRUE(near(by_axis, elementary));
}

TEST(matrix, turns_z_onto_a_direction)
{
    const mm_vec3 directions[] = {{0, 0, 1}, {0, 0, -1}, {1, 0, 0}, {0, -1, 0}, {0.48f, -0.6f, 0.64f}};
    for (const mm_vec3& direction : directions)
    {
        mm_mat3 m;
        mat3_rotation_z_to_direction(m, direction.x, direction.y, direction.z);
        EXPECT_TRUE(near(m * mm_vec3{0, 0, 1}, direction));
        EXPECT_TRUE(near(mat3_inverse(m) * m, {}));
        EXPECT_NEAR(vec3_dot(m.columns[0], vec3_cross(m.columns[1], m.columns[2])), 1, 1e-6);
    }
}

TEST(matrix, view_puts_the_eye_at_the_origin_looking_along_negative_z)
{
    mm_mat4 view;
    mat4_set_view_from_basis(view, {1, 2, 3}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1});
    EXPECT_TRUE(near(view * mm_vec3{1, 2, 3}, {}));
    EXPECT_TRUE(near(view * mm_vec3{6, 2, 3}, {0, 0, -5}));
    EXPECT_TRUE(near(view * mm_vec3{1, 4, 3}, {0, 2, 0}));
    EXPECT_EQ(view[15], 1);
}

TEST(matrix, differs_from_itself_only_with_an_element_that_is_not_a_number)
{
    mm_mat4d m = irregular_matrix();
    EXPECT_FALSE(mat4d_not_equal(m, m));
    m[7] = std::numeric_limits<double>::quiet_NaN();
    EXPECT_TRUE(mat4d_not_equal(m, m));
}

TEST(matrix, integer_orientation_of_each_axis_direction)
{
    mm_mat3i m;
    mat3i_from_direction(m, 0, 1, 0);
    EXPECT_EQ(m, (mm_mat3i{{{1, 0, 0}, {0, 0, -1}, {0, -1, 0}}}));
    mat3i_from_direction(m, 1, 0, 0);
    EXPECT_EQ(m, (mm_mat3i{{{0, 0, -1}, {0, 1, 0}, {-1, 0, 0}}}));

    for (const mm_vec3i& d : {mm_vec3i{1, 0, 0}, {-1, 0, 0}, {0, 1, 0}, {0, -1, 0}, {0, 0, 1}, {0, 0, -1}})
    {
        mat3i_from_direction(m, d.x, d.y, d.z);
        EXPECT_EQ(determinant(m), -1);
        EXPECT_EQ(mat3i_mul_vec3i(m, d), (mm_vec3i{0, 0, -1}));
    }
}

TEST(quaternion, comes_from_and_returns_to_the_same_rotation)
{
    mm_mat3 half_turn;
    mat3_set_scale(half_turn, {1, -1, -1});
    EXPECT_EQ(quat_from_mat3({}), mm_quat{});
    EXPECT_EQ(quat_from_mat3(half_turn), (mm_quat{1, 0, 0, 0}));

    // Near half turns about each axis, x, y, z and w each are the largest once.
    for (const mm_vec3& angles : {mm_vec3{0.1f, 0.2f, 0.3f}, {3, 0.2f, 0.1f}, {0.1f, 0.2f, 3}, {3, 0.2f, 3}})
    {
        const mm_mat3 rotation = mat3_from_euler(angles.x, angles.y, angles.z);
        mm_mat4d back;
        quat_to_mat4d_rotation(quat_from_mat3(rotation), back);
        EXPECT_TRUE(near(mat4d_get_rotation(back), rotation));
    }
}

TEST(quaternion, interpolates_the_shorter_way)
{
    const mm_quat a = quat_from_mat3(mat3_from_euler(0, 0, 0.2f));
    const mm_quat b = quat_from_mat3(mat3_from_euler(0, 0, 1.0f));
    const mm_quat middle = quat_from_mat3(mat3_from_euler(0, 0, 0.4f));
    EXPECT_TRUE(near(quat_slerp(a, b, 0.25f), middle));
    EXPECT_TRUE(near(quat_slerp(a, {-b.x, -b.y, -b.z, -b.w}, 0.25f), middle));
    EXPECT_TRUE(near(quat_slerp(a, {-a.x, -a.y, -a.z, -a.w}, 0.7f), a));
}

TEST(matrix, interpolates_rotation_and_place)
{
    const mm_mat4 from = mat4_init_from_mat4d(transform(0.3, 0.1, 0.2, {1, 2, 3}));
    const mm_mat4 to = mat4_init_from_mat4d(transform(-0.9, 0.5, 1.2, {5, 2, -3}));
    EXPECT_TRUE(near(mat4_slerp(from, to, 0), from));
    EXPECT_TRUE(near(mat4_slerp(from, to, 1), to, 1e-5));

    const mm_mat4 half = mat4_slerp(from, to, 0.5f);
    EXPECT_TRUE(near(mat4_get_translation(half), {3, 2, 0}));
    // Half the turn twice is the whole turn.
    const mm_mat3 half_turn = mat3_inverse(mat4_get_rotation(from)) * mat4_get_rotation(half);
    EXPECT_TRUE(near(mat4_get_rotation(from) * half_turn * half_turn, mat4_get_rotation(to), 1e-5));
}
