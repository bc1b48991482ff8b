#include "render/base/resources/resource_texture.h"
#include "render/base/ui/ui_drawer.h"
#include "support/captured_log.h"
#include "ui/widgets/controls/ui_element_buttons.h"
#include "ui/widgets/display/ui_element_pictures.h"
#include "ui/widgets/display/ui_element_shapes.h"
#include "ui/widgets/display/ui_element_text.h"
#include "ui/widgets/drawn_widgets.h"
#include "ui/widgets/ui_style.h"

// A 300 x 200 image, in which one interface unit is 100 pixels.
struct interface_pixels_slow : drawn_widgets
{
    static constexpr mm_color8 black = {0, 0, 0, 255}, white = {255, 255, 255, 255};

    interface_pixels_slow() { resize(300, 200); }

    c_ui_element_rectangle& add_rectangle()
    {
        return root.add_child(ui, std::make_unique<c_ui_element_rectangle>(mm_vec2{0.25f, 0.5f}, mm_vec2{1, 0.5f},
                                                                           e_ui_anchor::bottom_left, ui_color::orange));
    }

    // Adds "AAAA AA" in a font whose "A" is a white 8 x 8 square.
    c_ui_element_text& add_text()
    {
        auto font = std::make_shared<mm_bitmap_font>();
        font->line_height = 10;
        font->glyphs.push_back({.code = ' ', .x_advance = 10});
        font->glyphs.push_back({.code = 'A', .width = 8, .height = 8, .x_offset = 1, .y_offset = 1, .x_advance = 10});
        mm_resource_texture* const texture = resources.create_texture(mm_file_root::rom, "", {});
        EXPECT_TRUE(texture->set_texture_data(2, 1, 1, {&white, 4}));
        ui.primary_font = font;
        ui.primary_font_texture = texture;
        const c_ui_text_look look = {white, 0.01f, 1, e_ui_anchor::top_left, true};
        return root.add_child(ui, std::make_unique<c_ui_element_text>(mm_vec2(), mm_vec2{0.5f, 0},
                                                                      e_ui_anchor::bottom_left, "AAAA AA", look));
    }

    static bool is_in_rectangle(int32_t column, int32_t row)
    {
        return column >= 25 && column <= 124 && row >= 50 && row <= 99;
    }

    static mm_color8 text_pixel(int32_t column, int32_t row)
    {
        const bool is_in_square = column % 10 >= 1 && column % 10 <= 8 && row % 10 >= 1 && row % 10 <= 8;
        return is_in_square && row < 20 && column < (row < 10 ? 20 : 40) ? white : black;
    }
};

TEST_F(interface_pixels_slow, rectangle_covers_exactly_its_pixels)
{
    c_ui_element_rectangle& rectangle = add_rectangle();
    for (const auto& [opacity, color] :
         {std::pair{255, mm_color8{200, 128, 94, 255}}, {128, mm_color8{100, 64, 47, 255}}})
    {
        rectangle.set_visible(ui, static_cast<uint8_t>(opacity));
        EXPECT_TRUE(capture().matches([&](int32_t column, int32_t row)
                                      { return is_in_rectangle(column, row) ? color : black; }));
    }
}

TEST_F(interface_pixels_slow, point_button_is_hit_only_within_its_radius)
{
    page->add<c_ui_element_point_button>(ui, {}, 0.14f, centre, 5u, "tick");
    const struct
    {
        float pressed_x, released_x;
        size_t action_count;
    } cases[] = {{0.04f, 0.04f, 1}, {0.05f, 0.05f, 0}, {0.04f, 0.2f, 0}};
    for (const auto& [pressed_x, released_x, action_count] : cases)
    {
        root.handle_mouse_move(pointer = {pressed_x, 0}, {}, 0);
        press();
        root.handle_mouse_move(pointer = {released_x, 0}, {}, 0);
        release_press();
        EXPECT_EQ(take_actions().size(), action_count) << pressed_x << " to " << released_x;
    }
}

TEST_F(interface_pixels_slow, text_wraps_and_lights_its_glyphs)
{
    EXPECT_FLOAT_EQ(add_text().size.y, 0.2f);
    const test_image image = capture();
    EXPECT_EQ(image.count(white), 384);
    EXPECT_TRUE(image.matches(text_pixel));
}

TEST_F(interface_pixels_slow, broken_shader_hides_only_its_own_drawings)
{
    add_text();
    add_rectangle();
    const test_image intact = capture();
    ASSERT_EQ(intact.count(ui_color::orange), 5000);

    const auto build_programs_again = [&]
    { resources.programs.for_each([&](mm_resource& program) { resources.programs.mark_changed(&program); }); };
    const std::filesystem::path project = std::filesystem::current_path();
    const test_folder folder;
    std::filesystem::copy("system", folder.path + "/system");
    std::ofstream(folder.path + "/system/ui_quad_templated.glslf") << "not a shader";
    const captured_log log;
    std::filesystem::current_path(folder.path);
    build_programs_again();
    const test_image broken = capture();
    std::filesystem::current_path(project);
    EXPECT_TRUE(broken.matches(text_pixel));
    EXPECT_NE(log.text().find("ui_quad_templated.glslf"), std::string::npos);

    build_programs_again();
    EXPECT_TRUE(capture() == intact);
}

TEST_F(interface_pixels_slow, rounded_rectangle_is_one_draw_call_without_seams)
{
    page->add<c_ui_element_rounded_rectangle>(ui, {0.003f, 0.003f}, {1, 1}, centre, white);
    const test_image image = capture();
    EXPECT_EQ(ui.drawings.size(), 9u);
    EXPECT_EQ(root.drawer->draw(ui.drawings, root.camera.view_projection), 1u);
    EXPECT_TRUE(image.matches(
        [&](int32_t column, int32_t row)
        {
            const int32_t distance = std::max(std::abs(column - 150), std::abs(row - 100));
            return distance <= 46 ? white : distance > 51 ? black : image.at(column, row);
        },
        40));
    EXPECT_EQ(image.at(100, 50), black);
}

struct widget_sheets_slow : drawn_widgets
{
};

TEST_F(widget_sheets_slow, every_sprite)
{
    ui.load_atlas(platform.file_system, "graphics/ui/map/atlas_mapicons.xml");
    ui.load_atlas(platform.file_system, "graphics/ui/boxes/atlas_box_icon.xml");
    constexpr uint32_t columns = 20;
    const auto rows = static_cast<int32_t>((ui.sprites.size() + columns - 1) / columns);
    resize(90 * columns, 80 * rows);
    const mm_vec2 cell = {root.size.x / columns, root.size.y / static_cast<float>(rows)};
    const c_ui_text_look look = {ui_color::orange, cell.y / 600, 0.6f, e_ui_anchor::top};
    for (uint32_t i = 0; i < ui.sprites.size(); ++i)
    {
        const mm_vec2 corner = {static_cast<float>(i % columns) * cell.x, -static_cast<float>(i / columns) * cell.y};
        auto& tile =
            root.add_child(ui, std::make_unique<c_ui_element_composite_ext>(corner, cell, e_ui_anchor::top_left));
        tile.add<c_ui_element_icon_rectangle>(ui, {}, cell.y * 0.6f, e_ui_anchor::top, ui.sprites[i].name,
                                              ui_color::light);
        tile.add<c_ui_element_text>(ui, {}, {cell.x * 0.9f, cell.y * 0.4f}, e_ui_anchor::bottom, ui.sprites[i].name,
                                    look);
    }
    const test_image image = capture();
    image.save("sprites");
    for (uint32_t i = 0; i < ui.sprites.size(); ++i)
    {
        int32_t lit = 0;
        for (uint32_t pixel = 0; pixel < 90 * 46; ++pixel)
            lit += image
                       .at(static_cast<int32_t>(i % columns * 90 + pixel % 90),
                           image.height - 1 - static_cast<int32_t>(i / columns * 80 + pixel / 90))
                       .b > 100;
        EXPECT_GT(lit, 20) << ui.sprites[i].name.c_str();
    }
}
