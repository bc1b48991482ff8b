#include "foundation/io/texture_file.h"
#include "render/base/resources/resource_texture.h"
#include "support/test_folder.h"
#include "ui/widgets/containers/ui_element_clip_container.h"
#include "ui/widgets/containers/ui_element_tool_shelf.h"
#include "ui/widgets/date_text.h"
#include "ui/widgets/display/ui_element_capsule_tooltip.h"
#include "ui/widgets/display/ui_element_pictures.h"
#include "ui/widgets/ui_style.h"
#include "ui/widgets/widgets_on_screen.h"

using widget_drawing = widgets_on_screen;

TEST_F(widget_drawing, nested_containers_clip_everything_but_tooltips)
{
    auto& outer = root.add_child(
        ui, std::make_unique<c_ui_element_clip_container>(mm_vec2(), mm_vec2{1, 1}, e_ui_anchor::bottom_left));
    const auto fill = [&](c_ui_element_composite_ext& parent) {
        parent.add<c_ui_element_rectangle>(ui, {}, {9, 9}, centre, ui_color::blue);
    };
    fill(outer.add<c_ui_element_clip_container>(ui, {0.5f, 0.75f}, {1, 1}, e_ui_anchor::bottom_left));
    fill(outer.add<c_ui_element_clip_container>(ui, {2, 0}, {1, 1}, e_ui_anchor::bottom_left));
    auto& tooltip = outer.add_child(
        ui, std::make_unique<c_ui_element_capsule_tooltip>(mm_vec2(), mm_vec2(), ui_color::orange, e_ui_side::above));
    tooltip.is_overlay = false;
    tooltip.show();
    wait(1 + tooltip.fade_steps);
    fill(outer);
    fill(*page);

    const std::vector<mm_ui_drawing>& drawn = draw();
    EXPECT_FALSE(drawn.at(0).clip);
    EXPECT_EQ(drawn.at(1).clip, (mm_pixel_rectangle{270, 405, 270, 135}));
    EXPECT_EQ(drawn.at(2).clip->width, 0);
    EXPECT_EQ(drawn.at(3).color, ui_color::orange);
    EXPECT_FALSE(drawn.at(3).clip);
    EXPECT_EQ(drawn.back().clip, (mm_pixel_rectangle{0, 0, 540, 540}));
}

TEST_F(widget_drawing, restores_saved_clip_rectangles)
{
    ui.scissor.push_scissor(platform, {0, 0}, {1, 1});
    const auto clipped = ui.scissor.get_box();
    const mm_ui_scissor::state saved = ui.scissor.save_scissor_state();
    ui.scissor.clear_scissor_stack();
    EXPECT_FALSE(ui.scissor.get_box());
    ui.scissor.push_scissor(platform, {-1, -1}, {0.5f, 0.5f});
    EXPECT_EQ(ui.scissor.get_box()->height, 270);
    ui.scissor.restore_scissor_state(saved);
    EXPECT_EQ(ui.scissor.get_box(), clipped);
    ui.scissor.pop_scissor();
    EXPECT_FALSE(ui.scissor.get_box());
}

TEST_F(widget_drawing, nine_slice_shapes_cover_their_rectangle)
{
    const struct
    {
        c_ui_element_shape& shape;
        mm_vec2 size;
        float radius;
    } cases[] = {
        {page->add<c_ui_element_capsule>(ui, {}, {1, 0.2f}, centre, ui_color::blue), {1, 0.2f}, 0.1f},
        {page->add<c_ui_element_capsule>(ui, {}, {0.1f, 0.2f}, centre, ui_color::blue), {0.2f, 0.2f}, 0.1f},
        {page->add<c_ui_element_capsule_vertical>(ui, {}, {0.2f, 0.1f}, centre, ui_color::blue), {0.2f, 0.2f}, 0.1f},
        {page->add<c_ui_element_rounded_rectangle>(ui, {}, {1, 0}, centre, ui_color::blue), {1, 0.085f}, 0.0425f},
        {page->add<c_ui_element_rounded_rectangle>(ui, {}, {1, 2}, centre, ui_color::blue), {1, 2}, 0.0425f}};
    for (const auto& each : cases)
        each.shape.set_visible(ui, 0);
    for (const auto& [shape, size, radius] : cases)
    {
        shape.set_visible(ui, 128);
        float area = 0;
        for (const mm_ui_drawing& piece : draw())
        {
            area += piece.size.x * piece.size.y;
            EXPECT_EQ(piece.color.a, 128);
        }
        EXPECT_NEAR(area, size.x * size.y, 1e-5f);
        const mm_ui_drawing &first = ui.drawings.at(0), &last = ui.drawings.back();
        EXPECT_TRUE(is_at(first.position, size * -0.5f));
        EXPECT_TRUE(is_at(first.size, {radius, radius}));
        EXPECT_TRUE(is_at(first.picture.uv_max, {0.5f, 0.5f}));
        EXPECT_TRUE(is_at(last.position + last.size, size * 0.5f));
        EXPECT_TRUE(is_at(last.picture.uv_min, {0.5f, 0.5f}));
        shape.set_visible(ui, 0);
    }
}

TEST_F(widget_drawing, background_fades_linearly_and_reverses)
{
    auto& background = page->add<c_ui_element_background>(ui, {}, {1, 1}, centre, ui_color::blue, false);
    background.set_shown(true);
    wait(5);
    EXPECT_EQ(draw().at(0).color.a, 85);
    point_at(background);
    EXPECT_EQ(ui.hover_element, &background);
    background.set_shown(false);
    wait(5);
    EXPECT_TRUE(draw().empty());
    point_at(background);
    EXPECT_FALSE(ui.hover_element);
}

TEST_F(widget_drawing, icon_ignores_unknown_sprite)
{
    ui.add_sprite("quarter", ui.add_atlas("sheet.txtr", 256, 128), 64, 128, 0, 64);
    auto& icon = page->add<c_ui_element_icon>(ui, {}, 1, centre, "quarter", ui_color::light, ui_color::blue,
                                              e_circle_style::none);
    icon.set_icon(ui, "unknown");
    ASSERT_EQ(draw().size(), 1u);
    EXPECT_TRUE(is_at(ui.drawings[0].position, {-0.2f, -0.2f}));
    EXPECT_TRUE(is_at(ui.drawings[0].picture.uv_min, {0.25f, 0}));
    EXPECT_TRUE(is_at(ui.drawings[0].picture.uv_max, {0.5f, 0.5f}));
}

TEST_F(widget_drawing, image_accepts_only_512_pixel_thumbnails)
{
    const test_folder folder;
    server_directory_override() = folder.path + "/";
    for (const uint16_t side : {512, 256})
    {
        mm_image picture;
        picture.allocate(e_image_format::rgba, side, side);
        std::ranges::fill(picture.data, 7);
        ASSERT_TRUE(platform.file_system.write_user_png(picture, "thumbnail.png"));
        auto& image =
            page->add<c_ui_element_image>(ui, {}, {1, 1}, centre, ui_color::light,
                                          c_ui_image_file{&platform.file_system, mm_file_root::user, "thumbnail.png"});
        const mm_resource_texture* const texture = draw().at(0).picture.texture;
        EXPECT_EQ(texture->path.empty(), side == 512);

        image.external_texture = ui.atlases[0].texture;
        EXPECT_EQ(draw().at(0).picture.texture, image.external_texture);
        page->remove_child(ui, image);
        EXPECT_FALSE(resources.textures.find([&](const mm_resource& left) { return &left == texture; }));
    }
    server_directory_override() = mm_string();
}

TEST_F(widget_drawing, tooltip_fits_content_and_points_at_anchor)
{
    auto& tooltip = page->add_child(
        ui, std::make_unique<c_ui_element_capsule_tooltip>(mm_vec2(), mm_vec2(), ui_color::orange, e_ui_side::above));
    tooltip.set_content(ui, std::make_unique<c_ui_element_rectangle>(mm_vec2(), mm_vec2{0.3f, 0.05f},
                                                                     e_ui_anchor::top_left, ui_color::blue));
    EXPECT_TRUE(is_at(tooltip.size, {0.35f, 0.14f}));
    EXPECT_TRUE(draw().empty());
    tooltip.show();
    wait(tooltip.fade_steps);
    for (const e_ui_side side : {e_ui_side::above, e_ui_side::below, e_ui_side::left, e_ui_side::right})
    {
        tooltip.set_side(ui, side);
        const mm_vec2 away = get_direction(side), reach = {away.x * tooltip.size.x, away.y * tooltip.size.y};
        EXPECT_TRUE(is_at(tooltip.get_absolute_position() - root.size * 0.5f, (reach - tooltip.size) * 0.5f));
        const auto arrow = std::ranges::find(draw(), mm_vec2{0.04f, 0.04f}, &mm_ui_drawing::size);
        ASSERT_NE(arrow, ui.drawings.end());
        EXPECT_TRUE(is_at(arrow->position + arrow->size * 0.5f, away * 0.02f));
        EXPECT_EQ(arrow->color, ui_color::orange);
    }

    tooltip.hide(false);
    wait(tooltip.fade_steps / 2);
    EXPECT_NEAR(draw().at(0).color.a, 144, 1);
    wait(tooltip.fade_steps);
    EXPECT_TRUE(draw().empty());
}

TEST_F(widget_drawing, tooltip_stays_on_the_screen_and_keeps_pointing_at_its_anchor)
{
    constexpr mm_vec2 content = {0.6f, 0.3f};
    const mm_vec2 edge = root.size * 0.5f - mm_vec2{0.06f, 0.06f};
    for (const e_ui_side side : {e_ui_side::above, e_ui_side::below, e_ui_side::left, e_ui_side::right})
        for (const mm_vec2 corner : {mm_vec2{1, 1}, {1, -1}, {-1, 1}, {-1, -1}, {1, 0}, {0, 1}})
        {
            const mm_vec2 point = {corner.x * edge.x, corner.y * edge.y};
            auto& tooltip = page->add_child(
                ui, std::make_unique<c_ui_element_capsule_tooltip>(point, mm_vec2(), ui_color::orange, side));
            tooltip.set_content(ui, std::make_unique<c_ui_element_rectangle>(mm_vec2(), content, e_ui_anchor::top_left,
                                                                             ui_color::blue));
            tooltip.show();
            wait(tooltip.fade_steps);
            const auto shown = std::ranges::find(draw(), content, &mm_ui_drawing::size);
            ASSERT_NE(shown, ui.drawings.end());
            const mm_vec2 low = shown->position, high = low + content;
            EXPECT_TRUE(low.x > -root.size.x / 2 && low.y > -1 && high.x < root.size.x / 2 && high.y < 1);
            const auto arrow = std::ranges::find(ui.drawings, mm_vec2{0.04f, 0.04f}, &mm_ui_drawing::size);
            ASSERT_NE(arrow, ui.drawings.end());
            const mm_vec2 way = arrow->position + arrow->size * 0.5f - point;
            EXPECT_LT(std::abs(way.x) + std::abs(way.y), 0.08f) << corner.x << " " << corner.y;
            page->remove_child(ui, tooltip);
        }
}

TEST_F(widget_drawing, shelf_lines_up_tools_and_separators)
{
    auto& shelf = page->add<c_ui_element_tool_shelf>(ui, {}, 0.1f, centre);
    const auto add_tool = [&](float height, float gap_before)
    {
        return &shelf.add_tool(ui,
                               std::make_unique<c_ui_element_rectangle>(mm_vec2(), mm_vec2{0.14f, height},
                                                                        e_ui_anchor::top_left, ui_color::blue),
                               gap_before);
    };
    add_tool(0.2f, 0);
    shelf.add_separator(ui, 0.05f);
    EXPECT_FLOAT_EQ(add_tool(0.05f, 0.1f)->position.x, 0.29f);
    EXPECT_TRUE(is_at(shelf.size, {0.43f, 0.2f}));
    EXPECT_TRUE(is_at(draw().at(1).position, {0.165f - 0.215f, -0.07f}));
    shelf.set_visible(ui, 0);
    EXPECT_EQ(draw().size(), 2u);
}

TEST(date_text, is_in_utc)
{
    EXPECT_EQ(format_date_time(1'709'251'140), "29-02-24 23:59");
    EXPECT_EQ(format_date_time(INT64_MAX), "");
}
