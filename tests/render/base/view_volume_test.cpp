#include "render/base/view_volume.h"

#include "render/base/camera.h"
#include "support/near.h"

TEST(view_volume, box_view_culls_what_is_outside)
{
    mm_camera_orthographic camera;
    camera.near_distance = 0;
    camera.far_distance = 100;
    camera.update();
    const c_view_planes planes = build_box_view_planes(camera);
    EXPECT_TRUE(box_intersects_view_planes(planes, {{1, 0, 5}, {2, 1, 6}})) << "touching counts";
    for (const mm_vec3d& outside :
         {mm_vec3d{1.1, 0, 5}, {-1.1, 0, 5}, {0, 1.1, 5}, {0, -1.1, 5}, {0, 0, -1}, {0, 0, 101}})
        EXPECT_FALSE(box_intersects_view_planes(planes, {outside, outside}));
}

TEST(view_volume, secondary_view_is_refreshed_less_and_less)
{
    for (const uint32_t frame : {0, 99, 100})
        EXPECT_TRUE(is_refresh_frame(frame)) << frame;
    for (const uint32_t frame : {101, 300, 304})
        EXPECT_FALSE(is_refresh_frame(frame)) << frame;
}
