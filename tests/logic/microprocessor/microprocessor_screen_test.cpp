#include "logic/microprocessor/microprocessor_screen.h"

#include "logic/lua/lua_script.h"
#include "render/base/ui/bitmap_font.h"

#include <gtest/gtest.h>

using e_kind = c_screen_draw_command::e_kind;

// A script in the middle of a drawing pass, with a font whose letters are 4 pixels wide and 5 apart.
struct c_drawing_script final : c_lua_script
{
    c_drawing_script() : c_lua_script(32 << 20)
    {
        for (uint32_t code = 'a'; code <= 'z'; ++code)
            font.glyphs.push_back({.code = code, .width = 4, .height = 5, .x_advance = 5});
        screen.width = screen.height = 32;
        screen.drawing = true;
        screen.commands = &list;
        screen.font = &font;
        EXPECT_TRUE(create_script_state());
    }
    void register_api(lua_State* lua) override { register_functions(lua, "screen", screen_functions, &screen); }

    const c_screen_draw_list& draw(const char* source)
    {
        list = {};
        list.size = {32, 32};
        EXPECT_TRUE(run_source(source)) << (errors.empty() ? "" : errors.back().c_str());
        return list;
    }

    // Returns the pen positions of the drawn characters.
    std::vector<mm_vec2> draw_text(const char* source)
    {
        std::vector<mm_vec2> pens;
        for (const c_screen_draw_command& command : draw(source).commands)
            for (size_t i = 0; i < command.text_vertices.size(); i += 6)
                pens.push_back({command.text_vertices[i].x, command.text_vertices[i].y});
        return pens;
    }

    mm_bitmap_font font;
    c_screen_draw_list list;
    c_microprocessor_screen_context screen;
};

TEST(microprocessor_screen, primitives_of_one_kind_share_a_command_until_it_is_full)
{
    c_drawing_script script;
    const auto& commands = script
                               .draw("for i = 1, 2048 do screen.drawLine(0, 0, i, i) end\n"
                                     "screen.drawClear() screen.setColor(300, -1, 0) screen.drawClear()\n"
                                     "screen.drawRectF(0, 0, 2, 2) screen.drawLine(1, 2, 3)")
                               .commands;
    ASSERT_EQ(commands.size(), 4u);
    EXPECT_EQ(commands[0].vertices.size(), 4094u);
    EXPECT_EQ(commands[1].vertices.size(), 2u);
    EXPECT_EQ(commands[2].kind, e_kind::clear);
    EXPECT_EQ(commands[2].color, (mm_color8{44, 255, 0, 255}));
    EXPECT_EQ(commands[3].kind, e_kind::triangles);
    EXPECT_EQ(commands[3].vertices[0].y, -1);
    EXPECT_EQ(commands[3].vertices[2].y, 1);
}

TEST(microprocessor_screen, circles_have_8_to_16_sides)
{
    c_drawing_script script;
    const auto triangles = [&](const char* source) { return script.draw(source).commands[0].vertices.size() / 3; };
    EXPECT_EQ(triangles("screen.drawCircleF(0, 0, 4)"), 8u);
    EXPECT_EQ(triangles("screen.drawCircleF(0, 0, -24)"), 12u);
    EXPECT_EQ(triangles("screen.drawCircleF(0, 0, 1e30)"), 16u);
}

TEST(microprocessor_screen, text_boxes_follow_their_alignment)
{
    c_drawing_script script;
    using pens = std::vector<mm_vec2>;
    EXPECT_EQ(script.draw_text("screen.drawText(1.7, 2, 'a b?\\nc')"),
              (pens{{0.5f, 1.5f}, {10.5f, 1.5f}, {0.5f, 7.5f}}));
    EXPECT_EQ(script.draw_text("screen.drawTextBox(0, 0, 20, 11, 'ab')"), (pens{{-0.5f, -0.5f}, {4.5f, -0.5f}}));
    EXPECT_EQ(script.draw_text("screen.drawTextBox(0, 0, 20, 11, 'a<b')").size(), 2u);
    EXPECT_EQ(script.draw_text("screen.drawTextBox(0, 0, 20, 11, 'a', 0.9, 0)"), (pens{{7.5f, 2.5f}}));
    EXPECT_EQ(script.draw_text("screen.drawTextBox(0, 0, 20, 11, 'a', 7, 1)"), (pens{{15.5f, 5.5f}}));
    EXPECT_EQ(script.draw_text("screen.drawTextBox(0, 0, 10, 11, 'a\\nb')"), (pens{{-0.5f, -0.5f}, {-0.5f, 5.5f}}));
    EXPECT_TRUE(script.draw_text("screen.drawTextBox(0, 0, 10, 10, '?')").empty());
}

// Scripts run on the computers of all players near a monitor. Long texts took gigabytes there.
TEST(microprocessor_screen, what_exceeds_the_limits_is_not_drawn)
{
    c_drawing_script script;
    for (const char* source : {"for i = 1, 4 do screen.drawText(0, 0, ('a'):rep(1e6)) end",
                               "for i = 1, 4 do screen.drawTextBox(0, 0, 99, 99, ('a'):rep(1e6)) end",
                               "for i = 1, 2e5 do screen.drawRectF(0, 0, 1, 1) end",
                               "for i = 1, 4e3 do screen.drawLine(0, 0, 1, 1) screen.drawRectF(0, 0, 1, 1) end"})
    {
        const auto& commands = script.draw(source).commands;
        size_t vertices = 0;
        for (const c_screen_draw_command& command : commands)
            vertices += command.vertices.size() + command.text_vertices.size();
        EXPECT_LE(vertices, c_screen_draw_list::max_vertices) << source;
        EXPECT_LE(commands.size(), c_screen_draw_list::max_commands) << source;
        EXPECT_TRUE(vertices > c_screen_draw_list::max_vertices - 6 ||
                    commands.size() == c_screen_draw_list::max_commands)
            << source;
    }
}

TEST(microprocessor_screen, counts_the_pixels_that_filled_shapes_cover)
{
    c_drawing_script script;
    EXPECT_EQ(script.draw("screen.drawRectF(-1e30, -9, 2e30, 99) screen.drawRectF(16, 17, 99, 99)").covered_pixels,
              32 * 32 + 16 * 16);
    EXPECT_EQ(script.draw("screen.drawRectF(0/0, 0, 9, 9) screen.drawLine(0, 0, 32, 32)").covered_pixels, 0);
}

// A zoom of 0 or 1e30 would make drawing the map's grid take arbitrarily long.
TEST(microprocessor_screen, the_map_is_drawn_once_a_pass_within_bounds)
{
    c_drawing_script script;
    std::vector<float> zooms;
    script.screen.map_hook = [&](const c_screen_map& map) { zooms.push_back(map.zoom); };
    for (const char* zoom : {"0", "1e30", "-5", "0/0", "2"})
    {
        script.screen.map_drawn = false;
        const std::string source = std::string("screen.drawMap(0, 0, ") + zoom + ") screen.drawMap(0, 0, 7)";
        EXPECT_EQ(script.draw(source.c_str()).commands.size(), 1u);
    }
    EXPECT_EQ(zooms, (std::vector{0.1f, 50.0f, 0.1f, 0.1f, 2.0f}));
}

TEST(bitmap_font, wraps_at_spaces_and_parses_style_tags)
{
    mm_bitmap_font font;
    for (const uint32_t code : {uint32_t(' '), uint32_t('<'), uint32_t('a'), uint32_t('b')})
        font.glyphs.push_back({.code = code, .width = 8, .height = 8, .x_advance = 8});
    const auto lines = [&](const char* text, float width)
    {
        const mm_text_layout layout(font, text, width, 0.125f);
        std::string result;
        for (const mm_text_line& line : layout.lines)
        {
            for (uint32_t i = line.first; i < line.first + line.count; ++i)
                result += static_cast<char>(layout.glyphs[i].code) + std::to_string(layout.glyphs[i].style);
            result += "/";
        }
        return result;
    };
    EXPECT_EQ(lines("aaaa bbbb", 5), "a0a0a0a0 0/b0b0b0b0/");
    EXPECT_EQ(lines("aaaa", 2), "a0a0a0/a0/");
    EXPECT_EQ(lines("\na", 5), "/a0/");
    EXPECT_EQ(lines("<1>a<0>b<<<7>a", 9), "a1b0<0a0/");
    EXPECT_EQ(lines("xyz", 9), "");
}
