#include "render/scene/screen_draw_renderer.h"

#include "logic/microprocessor/microprocessor_screen.h"
#include "render/base/off_screen_test.h"
#include "render/base/resources/resource_program.h"
#include "render/base/resources/resource_texture.h"
#include "render/base/ui/bitmap_font.h"

class screen_draw_renderer_slow : public off_screen_test
{
};

TEST_F(screen_draw_renderer_slow, fills_the_expected_pixels)
{
    const uint8_t letter[] = {255, 255, 255, 255, 0, 0, 0, 0, 0, 0, 0, 0, 255, 255, 255, 255}; // the lower row first
    mm_resource_texture& font = *resources.create_texture(
        mm_file_root::plain, "",
        {.magnification = e_texture_filter::nearest, .minification = e_texture_filter::nearest});
    ASSERT_TRUE(font.set_texture_data(2, 2, 2, {letter, 16}));
    c_screen_draw_renderer renderer(resources);
    bind_target();

    c_screen_draw_list list;
    list.add_command(c_screen_draw_command::e_kind::clear).color = {0, 0, 0, 255};
    // Scripts' filled shapes arrive shifted up by one row.
    list.add_rectangle_filled({0, -1}, {2, 3}, {255, 0, 0, 255});
    list.add_rectangle({3, 0}, {4, 3}, {0, 255, 0, 255});
    list.add_glyph({0.5f, 4.5f}, {.width = 2, .height = 2, .u_left = 0, .u_right = 1, .v_bottom = 0, .v_top = 1},
                   {255, 255, 0, 255});
    list.add_command(c_screen_draw_command::e_kind::map).color = {1, 2, 3, 4};
    list.add_line({4, 6}, {8, 6}, {0, 0, 255, 255});

    mm_color8 ground;
    renderer.render(list, side, side, font, [&](mm_color8 color) { ground = color; });
    EXPECT_EQ(read_picture(), "rr.ggggg\n"
                              "rr.g...g\n"
                              "rr.g...g\n"
                              "...ggggg\n"
                              "........\n"
                              "..y.....\n"
                              ".y..bbbb\n"
                              "........\n");
    EXPECT_EQ(ground.b, 3);
}

TEST_F(screen_draw_renderer_slow, draws_nothing_without_its_program)
{
    mm_resource_program& missing = *resources.create_program(mm_file_root::system, "no_such_shader");
    const int32_t& location = missing.add_uniform("alpha");
    resources.create_pending(files);
    EXPECT_FALSE(missing.bind());
    EXPECT_EQ(location, -1);
}
