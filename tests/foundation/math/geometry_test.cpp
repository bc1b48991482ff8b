#include "foundation/math/geometry.h"
#include "support/near.h"

#include <numbers>

namespace
{

constexpr mm_aabb unit_box = {{0, 0, 0}, {1, 1, 1}};

mm_oriented_box box_at(const mm_vec3d& place, double turn_about_y = 0)
{
    mm_oriented_box box;
    mat4d_set_rotation_y(box.transform, turn_about_y);
    mat4d_get_translation(box.transform) = place;
    box.local_box = {{-0.5, -0.5, -0.5}, {0.5, 0.5, 0.5}};
    return box;
}

mm_triangle triangle(const mm_vec3d& a, const mm_vec3d& b, const mm_vec3d& c)
{
    mm_triangle t;
    t.vertices[0] = {a, {1, 0, 0}};
    t.vertices[1] = {b, {0, 1, 0}};
    t.vertices[2] = {c, {0, 0, 1}};
    return t;
}

} // namespace

TEST(box, transformed_encloses_its_eight_corners)
{
    mm_mat4d m;
    mat4d_set_rotation_y(m, std::numbers::pi / 4);
    const double diagonal = std::sqrt(2.0);
    const mm_aabb turned = aabb_transform(m, {{-1, -1, -1}, {1, 1, 1}});
    EXPECT_TRUE(near(turned.min, {-diagonal, -1, -diagonal}));
    EXPECT_TRUE(near(turned.max, {diagonal, 1, diagonal}));

    mat4d_set_rotation_euler(m, 0.4, -1.9, 2.8);
    mat4d_get_translation(m) = {100, -200, 300};
    const mm_aabb box = {{-3, 1, 2}, {4, 7, 5}};
    mm_aabb corners = {m * box.min, m * box.min};
    for (uint32_t i = 1; i < 8; ++i)
    {
        const mm_vec3d corner =
            m * mm_vec3d{i & 1 ? box.max.x : box.min.x, i & 2 ? box.max.y : box.min.y, i & 4 ? box.max.z : box.min.z};
        corners = {vec3d_min(corners.min, corner), vec3d_max(corners.max, corner)};
    }
    EXPECT_EQ(aabb_transform(m, box), corners);
}

TEST(plane, classifies_points_and_boxes)
{
    const mm_plane floor = {5, {0, 1, 0}};
    EXPECT_FALSE(aabb_outside_plane({{0, 0, 0}, {1, 5, 1}}, floor)) << "the top face touches";
    EXPECT_TRUE(aabb_outside_plane({{0, 0, 0}, {1, 4.9, 1}}, floor));
    EXPECT_TRUE(plane_point_above({9, 4.9, 9}, floor, 0.2f));
    EXPECT_FALSE(plane_point_above({9, 4.9, 9}, floor, 0));

    const mm_plane through = plane_from_points({1, 0, 2}, {2, 0, 2}, {1, 1, 2});
    EXPECT_EQ(through.normal, (mm_vec3{0, 0, 1}));
    EXPECT_EQ(through.distance, 2);
}

TEST(plane, crosses_the_line_through_a_segment)
{
    const mm_plane floor = {5, {0, 1, 0}};
    mm_vec3d point = {7, 7, 7};
    EXPECT_FALSE(segment_plane_intersect({{0, 5, 0}, {1, 5, 0}}, floor, point));
    EXPECT_EQ(point, (mm_vec3d{7, 7, 7}));
    EXPECT_TRUE(segment_plane_intersect({{0, 0, 0}, {1, 1, 0}}, floor, point));
    EXPECT_TRUE(near(point, {5, 5, 0}));
}

TEST(box, is_hit_where_a_segment_enters)
{
    const struct
    {
        const char* what;
        mm_ray segment;
        bool hits;
        mm_ray_hit hit;
    } cases[] = {
        {"through", {{-5, 0.5, 0.5}, {5, 0.5, 0.5}}, true, {{0, 0.5, 0.5}, {-1, 0, 0}, 25}},
        {"back", {{5, 0.5, 0.25}, {-5, 0.5, 0.25}}, true, {{1, 0.5, 0.25}, {1, 0, 0}, 16}},
        {"from above", {{0.5, 3, 0.5}, {0.5, 0.5, 0.5}}, true, {{0.5, 1, 0.5}, {0, 1, 0}, 4}},
        {"from inside", {{0.5, 0.5, 0.5}, {9, 9, 9}}, true, {{0.5, 0.5, 0.5}, {0, 1, 0}, 0}},
        {"along an edge", {{-5, 1, 1}, {5, 1, 1}}, false, {}},
        {"past a corner", {{-1, 0.5, 0.5}, {0.5, 3, 0.5}}, false, {}},
        {"beyond one face", {{-5, 0.5, 0.5}, {-1, 0.5, 0.5}}, false, {}},
    };
    for (const auto& [what, segment, hits, expected] : cases)
    {
        mm_ray_hit hit;
        EXPECT_EQ(segment_box_hit(unit_box, segment, hit), hits) << what;
        EXPECT_TRUE(near(hit.point, expected.point)) << what;
        EXPECT_EQ(hit.normal, expected.normal) << what;
        EXPECT_FLOAT_EQ(hit.distance, expected.distance) << what;
    }
}

TEST(oriented_box, is_hit_and_entered_in_the_world)
{
    const mm_oriented_box box = box_at({10, 0, 0}, std::numbers::pi / 2);
    mm_ray_hit hit;
    ASSERT_TRUE(ray_hit_oriented_box(box, {{0, 0, 0.25}, {20, 0, 0.25}}, hit));
    EXPECT_TRUE(near(hit.point, {9.5, 0, 0.25}));
    EXPECT_TRUE(near(hit.normal, {-1, 0, 0}));
    EXPECT_FLOAT_EQ(hit.distance, 9.5f * 9.5f);

    EXPECT_TRUE(oriented_box_contains_point(10, 0.5, 0, box));
    EXPECT_FALSE(oriented_box_contains_point(10, 0.51, 0, box));
    EXPECT_FALSE(oriented_box_contains_point(0, 0, 0, box));
}

TEST(oriented_box, overlaps_until_an_axis_separates)
{
    const double eighth = std::numbers::pi / 4;
    EXPECT_TRUE(oriented_box_overlap(box_at({}), box_at({1, 0, 0}))) << "touching";
    EXPECT_FALSE(oriented_box_overlap(box_at({}), box_at({1.0001, 0, 0})));
    EXPECT_TRUE(oriented_box_overlap(box_at({}), box_at({1.2, 0, 0}, eighth)));
    EXPECT_FALSE(oriented_box_overlap(box_at({}), box_at({1.21, 0, 0}, eighth)));

    // Only the cross product of two edges separates these.
    mm_oriented_box a = box_at({});
    mat4d_set_rotation_x(a.transform, eighth);
    mm_oriented_box b = box_at({0, 1.35, 0});
    mat4d_set_rotation_z(b.transform, eighth);
    EXPECT_TRUE(oriented_box_overlap(a, b));
    mat4d_get_translation(b.transform).y = 1.42;
    EXPECT_FALSE(oriented_box_overlap(a, b));
}

TEST(sphere, is_hit_in_front_of_the_ray)
{
    mm_ray_hit hit;
    ASSERT_TRUE(ray_dir_sphere_intersect({{0, 0, -10}, {0, 0, 1}}, {}, hit));
    EXPECT_FLOAT_EQ(hit.distance, 9);
    EXPECT_EQ(hit.normal, (mm_vec3{0, 0, -1}));
    ASSERT_TRUE(ray_dir_sphere_intersect({{0, 0, 0}, {0, 0, 1}}, {}, hit));
    EXPECT_FLOAT_EQ(hit.distance, 1);
    EXPECT_EQ(hit.normal, (mm_vec3{0, 0, 1}));
    EXPECT_FALSE(ray_dir_sphere_intersect({{0, 0, -10}, {0, 0, -1}}, {}, hit));
    EXPECT_FALSE(ray_dir_sphere_intersect({{0, 1.1, -10}, {0, 0, 1}}, {}, hit));
}

TEST(triangle, is_hit_from_its_back)
{
    const mm_triangle t = triangle({0, 0, 0}, {1, 0, 0}, {0, 1, 0});
    mm_ray_hit hit;
    ASSERT_TRUE(ray_dir_triangle_intersect({{0.125, 0.25, -1}, {0, 0, 1}}, t, hit));
    EXPECT_FLOAT_EQ(hit.distance, 1);
    EXPECT_TRUE(near(hit.point, {0.125, 0.25, 0}));
    EXPECT_TRUE(near(hit.normal, {0.625f, 0.125f, 0.25f})) << "the corners' normals by their weights";

    for (const mm_ray_dir& miss : {mm_ray_dir{{0.25, 0.25, 1}, {0, 0, -1}}, // from the front
                                   mm_ray_dir{{0.25, 0.25, 1}, {0, 0, 1}},  // behind the start
                                   mm_ray_dir{{0.6, 0.6, -1}, {0, 0, 1}}, mm_ray_dir{{-0.1, 0.5, -1}, {0, 0, 1}},
                                   mm_ray_dir{{0.5, -0.1, -1}, {0, 0, 1}}, mm_ray_dir{{-1, 0.2, 0}, {1, 0, 0}}})
        EXPECT_FALSE(ray_dir_triangle_intersect(miss, t, hit)) << miss.origin.x << ", " << miss.origin.y;
}

TEST(segment, closest_point_stays_on_the_segment)
{
    const mm_ray segment = {{0, 0, 0}, {4, 0, 0}};
    mm_vec3d closest;
    float t;
    segment_closest_point({1, 5, 0}, segment, 4, closest, t);
    EXPECT_EQ(closest, (mm_vec3d{1, 0, 0}));
    EXPECT_EQ(t, 0.25f);
    segment_closest_point({9, 5, 0}, segment, 4, closest, t);
    EXPECT_EQ(closest, (mm_vec3d{4, 0, 0}));
    segment_closest_point({9, 5, 0}, {{2, 2, 2}, {2, 2, 2}}, 0, closest, t);
    EXPECT_EQ(closest, (mm_vec3d{2, 2, 2})) << "a segment without length";
}

TEST(sphere, encloses_eight_points)
{
    mm_vec3d corners[8];
    for (uint32_t i = 0; i < 8; ++i)
        corners[i] = {i & 1 ? 2.0 : 0.0, i & 2 ? 2.0 : 0.0, i & 4 ? 2.0 : 0.0};
    mm_sphere sphere;
    bounding_sphere_of_corners(corners, sphere);
    EXPECT_TRUE(near(sphere.center, {1, 1, 1}));
    EXPECT_FLOAT_EQ(sphere.radius, std::sqrt(3.0f));

    for (uint32_t i = 0; i < 8; ++i)
        corners[i] = {std::sin(i * 2.1) * 1000, std::cos(i * i * 1.3) * 10, std::sin(i * 5.7) * 900};
    bounding_sphere_of_corners(corners, sphere);
    for (const mm_vec3d& corner : corners)
        EXPECT_LE(vec3d_distance(sphere.center, corner), sphere.radius * 1.001);
}

TEST(segment2d, crosses_the_border_of_a_rectangle)
{
    mm_vec2 point;
    ASSERT_TRUE(segment2d_rect_crossing(point, 0, 0, 2, 0.5f, -0.9f, 0.9f, 0.9f, -0.9f));
    EXPECT_TRUE(near(point, {0.9f, 0.225f}));
    ASSERT_TRUE(segment2d_rect_crossing(point, 0, 0, 0, -1, -0.9f, 0.9f, 0.9f, -0.9f));
    EXPECT_TRUE(near(point, {0, -0.9f}));
    EXPECT_FALSE(segment2d_rect_crossing(point, 0, 0, 0.1f, 0.1f, -0.9f, 0.9f, 0.9f, -0.9f));
}
