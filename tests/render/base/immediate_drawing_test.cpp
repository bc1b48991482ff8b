#include "render/base/immediate_drawing.h"

#include "render/base/camera.h"
#include "render/base/off_screen_test.h"
#include "render/base/render_state.h"

class immediate_drawing_slow : public off_screen_test
{
protected:
    void SetUp() override
    {
        off_screen_test::SetUp();
        bind_target();
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    }

    // Returns the image as one line and clears the target.
    static std::string read_and_clear()
    {
        std::string picture = read_picture();
        std::replace(picture.begin(), picture.end(), '\n', ' ');
        glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
        return picture;
    }

    mm_immediate_drawing drawing{resources};
};

TEST_F(immediate_drawing_slow, draws_each_shape_at_its_transform)
{
    // One meter is one pixel, and the origin is at the image center.
    mm_camera_orthographic camera;
    camera.set_bounds(-4, 4, -4, 4);
    camera.update();
    mm_mat4d ahead, upright;
    mat4d_get_translation(ahead) = {0.65, 0.65, 10};
    mat4d_set_rotation_x(upright, 1.5707963267948966);
    mat4d_get_translation(upright) = {0.65, 0.65, 10};
    const mm_color8 red = {255, 0, 0, 255};

    // Rows are listed from the top. A line excludes its last pixel.
    drawing.draw_line(camera, {-4, 1.5, 5}, {4, 1.5, 900}, red);
    EXPECT_EQ(read_and_clear(), "........ ........ rrrrrrrr ........ ........ ........ ........ ........ ");
    drawing.draw_triangle(camera, {-4, -4, 5}, {4, -4, 5}, {-4, 4, 5}, red);
    EXPECT_EQ(read_and_clear(), "........ r....... rr...... rrr..... rrrr.... rrrrr... rrrrrr.. rrrrrrr. ");
    drawing.draw_box_sized(camera, ahead, {4, 6, 2}, red);
    EXPECT_EQ(read_and_clear(), "..rrrr.. ..r...r. ..r...r. ..r...r. ..r...r. ..r...r. ..rrrrr. ........ ");
    drawing.draw_box_solid_sized(camera, ahead, {4, 2, 2}, red);
    EXPECT_EQ(read_and_clear(), "........ ........ ..rrrrr. ..rrrrr. ..rrrrr. ........ ........ ........ ");
    drawing.draw_circle(camera, ahead, 3, 2, 16, red);
    EXPECT_EQ(read_and_clear(), "........ ..rrrrr. .r.....r .r.....r ..r...rr ...rrr.. ........ ........ ");
    drawing.draw_disc_solid(camera, {}, {0, 0, 10}, 3, red);
    EXPECT_EQ(read_and_clear(), "........ ...rr... ..rrrr.. .rrrrrr. .rrrrrr. ..rrrr.. ...rr... ........ ");
    drawing.draw_cylinder(camera, upright, 2, 6, 4, red);
    EXPECT_EQ(read_and_clear(), "..rrrrr. ..r.r.r. ..r.r.r. ..r.r.r. ..r.r.r. ..r.r.r. ..rrrrr. ........ ");
    drawing.draw_sphere(camera, ahead, 3, 4, red);
    EXPECT_EQ(read_and_clear(), "....r... ...rrr.. ..rrr.r. .rrrrrrr ..rrrrr. ...rrr.. ....r... ........ ");
    drawing.draw_sphere(camera, ahead, 3, 0, red);
    EXPECT_EQ(read_and_clear(), "........ ........ ........ ........ ........ ........ ........ ........ ");
}

TEST_F(immediate_drawing_slow, shows_solid_boxes_from_outside_only)
{
    mm_render_state::set_cull_face(e_face::back);
    mm_render_state::set_cull_enabled(true);
    mm_camera_perspective camera;
    const auto draw_from = [&](double z)
    {
        mat4d_get_translation(camera.transform).z = z;
        camera.update(1);
        drawing.draw_box_solid_sized(camera, {}, {20, 20, 20}, {0, 0, 255, 255});
        return read_and_clear()[0];
    };
    EXPECT_EQ(draw_from(-12), 'b');
    EXPECT_EQ(draw_from(0), '.');
}

TEST_F(immediate_drawing_slow, respects_depth_and_blend_state)
{
    mm_camera_orthographic camera;
    camera.update();
    const auto fill = [&](double distance, mm_color8 color) {
        drawing.draw_triangle(camera, {-9, -9, distance}, {9, -9, distance}, {0, 9, distance}, color);
    };
    const mm_color8 red = {255, 0, 0, 255}, green = {0, 255, 0, 255}, blue = {0, 0, 255, 255};

    mm_render_state::set_depth(true, true);
    mm_render_state::set_depth_func(e_compare_function::less);
    fill(10, red);
    fill(20, green); // behind it
    EXPECT_EQ(read_picture()[0], 'r');
    mm_render_state::set_depth_func(e_compare_function::greater);
    fill(20, green);
    EXPECT_EQ(read_picture()[0], 'g');

    mm_render_state::set_depth(false, false);
    mm_render_state::set_blend_enabled(true);
    mm_render_state::set_blend_func(e_blend_factor::one, e_blend_factor::one);
    fill(30, blue);
    EXPECT_EQ(read_picture()[0], 'c');
    mm_render_state::set_blend_func(e_blend_factor::target_color, e_blend_factor::zero);
    fill(30, blue);
    EXPECT_EQ(read_picture()[0], 'b');
}
