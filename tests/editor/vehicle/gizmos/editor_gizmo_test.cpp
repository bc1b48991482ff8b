#include "editor/vehicle/gizmos/axis_gizmos.h"
#include "editor/vehicle/gizmos/box_gizmo.h"
#include "editor/vehicle/view/overlay_list.h"
#include "foundation/math/transforms.h"
#include "foundation/math/values.h"
#include "render/base/camera.h"

#include <gtest/gtest.h>

namespace
{
constexpr double near_enough = 1e-3;

// A camera that looks at the origin from a corner, far away from the world's origin.
struct editor_gizmo : testing::Test
{
    editor_gizmo()
    {
        mat4d_set_rotation(camera.transform, mat3_from_euler(pi / 5, 3 * pi / 4, 0));
        mat4d_get_translation(camera.transform) =
            mat4d_get_translation(parent) - mat4d_transform_vector(camera.transform, {0, 0, 8});
        camera.update(1);
    }
    // Returns a pointer over a point of the parent's frame.
    c_gizmo_pointer over(const mm_vec3d& point) const
    {
        return {camera, ray_dir_from_points(mat4d_get_translation(camera.transform), parent * point)};
    }

    mm_mat4d parent = make_translation({52000, 12, -31000});
    mm_camera_perspective camera;
};

void expect_near(const mm_vec3d& a, const mm_vec3d& b)
{
    for (uint32_t axis = 0; axis < 3; ++axis)
        EXPECT_NEAR(a[axis], b[axis], near_enough) << "axis " << axis;
}
} // namespace

TEST_F(editor_gizmo, box_handles_move_their_side_in_whole_steps)
{
    const mm_aabb start = {{-1, -1, -1}, {1, 1, 1}};
    for (uint32_t handle = 0; handle < 6; ++handle)
    {
        mm_vec3d outward;
        outward[handle % 3] = handle < 3 ? 1 : -1;
        c_editor_box_widget gizmo;
        mm_aabb box = start;
        if (!gizmo.update_pointer(over(outward * 1.5), parent, box, 0.25)) // the box itself blocks no handle
            continue;
        EXPECT_FALSE(gizmo.handle_mouse_button(over(outward * 1.5), 1, true, parent, box, 0.25));
        ASSERT_TRUE(gizmo.handle_mouse_button(over(outward * 1.5), 0, true, parent, box, 0.25));
        EXPECT_TRUE(gizmo.update_pointer(over(outward * 2.13), parent, box, 0.25));
        EXPECT_TRUE(gizmo.handle_mouse_button(over(outward * 2.13), 0, false, parent, box, 0.25));
        mm_aabb expected = start;
        (handle < 3 ? expected.max : expected.min)[handle % 3] += 0.75 * outward[handle % 3];
        expect_near(box.min, expected.min);
        expect_near(box.max, expected.max);
        EXPECT_FALSE(gizmo.handle_mouse_button(over({}), 0, false, parent, box, 0.25));
    }
}

TEST_F(editor_gizmo, arrows_move_the_target_along_their_axis)
{
    for (const double step : {0.25, 0.0})
        for (uint32_t axis = 0; axis < 3; ++axis)
        {
            mm_vec3d along;
            along[axis] = 1;
            c_editor_widget_move gizmo;
            const mm_mat4d start = make_translation({0.3, 0.3, 0.3});
            const mm_vec3d& origin = mat4d_get_translation(start);
            mm_mat4d target = start;
            ASSERT_TRUE(gizmo.update_pointer(over(origin + along * 0.7), parent, target, step)) << axis;
            ASSERT_TRUE(gizmo.handle_mouse_button(over(origin + along * 0.7), 0, true, parent, target));
            EXPECT_TRUE(gizmo.update_pointer(over(origin + along * 0.8), parent, target, step));
            mm_vec3d expected = step > 0 ? mm_vec3d{0.25, 0.25, 0.25} : origin;
            expected[axis] = step > 0 ? 0.5 : 0.4;
            expect_near(mat4d_get_translation(target), expected);
            EXPECT_TRUE(gizmo.handle_mouse_button(over(origin), 0, false, parent, target));
            EXPECT_FALSE(gizmo.is_dragging);
        }
}

TEST_F(editor_gizmo, arrows_can_face_the_camera)
{
    c_editor_widget_move gizmo;
    gizmo.face_to_camera = true;
    mm_mat4d target;
    c_overlay_list overlays;
    gizmo.render(overlays, camera, parent, target);
    ASSERT_EQ(overlays.items.size(), 3u);
    for (uint32_t axis = 0; axis < 3; ++axis)
    {
        const mm_vec3d tip = overlays.items[axis].transform * mm_vec3d{0, 0.0063, 0} - mat4d_get_translation(parent);
        EXPECT_NEAR(std::abs(tip[axis]), 1, 0.01);
        EXPECT_LT(tip[axis] * camera.forward[axis], 0) << "arrow " << axis << " points away from the camera";
        EXPECT_TRUE(gizmo.update_pointer(over(tip * 0.8), parent, target, 0));
    }
}

TEST_F(editor_gizmo, rings_turn_the_target_with_the_pointer)
{
    c_editor_widget_rotate gizmo;
    gizmo.axis_shown[0] = gizmo.axis_shown[2] = false;
    mm_mat4d target = parent;
    gizmo.update_pointer(over({0.9, 0, 0}), target);
    ASSERT_TRUE(gizmo.handle_mouse_button(over({0.9, 0, 0}), 0, true, target));
    for (int step = 1; step <= 9; ++step) // a quarter turn counterclockwise, seen from above
        gizmo.update_pointer(over({0.9 * std::cos(step * pi / 18), 0, -0.9 * std::sin(step * pi / 18)}), target);
    expect_near(target.columns[0].xyz, {0, 0, -1});
    expect_near(target.columns[1].xyz, {0, 1, 0});
    expect_near(mat4d_get_translation(target), mat4d_get_translation(parent));
    EXPECT_FALSE(gizmo.handle_mouse_button(over({}), 0, false, target));
    EXPECT_FALSE(gizmo.is_dragging);
}

TEST_F(editor_gizmo, scale_handles_grow_the_box_on_both_sides)
{
    c_editor_widget_scale gizmo;
    mm_aabb box = {{-1, -1, -1}, {1, 1, 1}};
    gizmo.update_pointer(over({0, 0.9, 0}), parent, box);
    ASSERT_TRUE(gizmo.handle_mouse_button(over({0, 0.9, 0}), 0, true, parent));
    gizmo.update_pointer(over({0, 1.4, 0}), parent, box);
    expect_near(box.min, {-1, -1.5, -1});
    expect_near(box.max, {1, 1.5, 1});
    gizmo.update_pointer(over({0, 1.1, 0}), parent, box);
    expect_near(box.max, {1, 1.2, 1});
}
