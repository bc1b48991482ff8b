#include "render/base/camera.h"

// A camera far from the origin that looks along -x, with y up.
static mm_mat4d get_far_place()
{
    mm_mat4d place;
    mat4d_set_rotation(place, {{{0, 0, 1}, {0, 1, 0}, {-1, 0, 0}}});
    mat4d_get_translation(place) = {100000, 20, -70000};
    return place;
}

static void expect_on_ray(const mm_camera& camera, mm_vec2 point, mm_vec2 expected, float distance, float aspect)
{
    const mm_ray_dir ray = camera.screen_to_ray(point, aspect);
    const mm_vec2 seen = camera.project_to_screen(ray.origin + vec3d_init_from_vec3(ray.direction) * distance);
    EXPECT_NEAR(seen.x, expected.x, 1e-5);
    EXPECT_NEAR(seen.y, expected.y, 1e-5);
}

TEST(camera, perspective_projection_matches_field_of_view)
{
    mm_camera_perspective camera;
    camera.transform = get_far_place();
    camera.field_of_view = 1.5707963f; // The view is twice as high as the distance.
    camera.update(2);

    // 10 m ahead the view reaches 10 m up and 20 m to the right, which is +z here.
    const mm_vec2 corner = camera.project_to_screen({99990, 30, -69980});
    EXPECT_NEAR(corner.x, 1, 1e-6);
    EXPECT_NEAR(corner.y, 1, 1e-6);
    expect_on_ray(camera, {0.5f, 0.25f}, {0.5f, -0.25f}, 300, 2); // the pointer's y grows downwards

    // The near and far distances map to depths -1 and 1.
    for (const auto& [distance, depth] : {std::pair(0.1f, -1.0), {1024.0f, 1.0}})
    {
        const mm_vec4d clip = camera.view_projection_d * mm_vec4d{{100000 - double(distance), 20, -70000}, 1};
        EXPECT_NEAR(clip.xyz.z / clip.w, depth, 1e-5);
    }
    EXPECT_TRUE(camera.is_behind_near_plane({100000 - 0.09, 20, -70000}));
    EXPECT_FALSE(camera.is_behind_near_plane({100000 - 0.11, 20, -70000}));
}

TEST(camera, orthographic_projection_ignores_distance)
{
    mm_camera_orthographic camera;
    camera.transform = get_far_place();
    camera.set_bounds(-10, 30, -5, 15);
    camera.update();
    for (const double x : {99999.0, 99000.0})
    {
        const mm_vec2 middle = camera.project_to_screen({x, 25, -69990}),
                      corner = camera.project_to_screen({x, 35, -69970});
        EXPECT_NEAR(middle.x, 0, 1e-6);
        EXPECT_NEAR(middle.y, 0, 1e-6);
        EXPECT_NEAR(corner.x, 1, 1e-6);
        EXPECT_NEAR(corner.y, 1, 1e-6);
    }
    expect_on_ray(camera, {0.5f, 0.25f}, {0.5f, 0.25f}, 300, 1);
}
