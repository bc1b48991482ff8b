#include "logic/microprocessor/microprocessor_screen.h"

#include "foundation/math/values.h"
#include "logic/lua/lua_script.h"
#include "render/base/ui/bitmap_font.h"

#include <lauxlib.h>
#include <lua.h>

using e_kind = c_screen_draw_command::e_kind;

// ---- Draw list ----

c_screen_draw_command& c_screen_draw_list::add_command(e_kind kind)
{
    return commands.push_back({.kind = kind});
}

c_screen_draw_command& c_screen_draw_list::get_command_with_space(e_kind kind, size_t added_vertices)
{
    const auto has_space = [&](const c_screen_draw_command& last) {
        return last.kind == kind &&
               last.vertices.size() + last.text_vertices.size() + added_vertices <= last.max_vertices;
    };
    const bool has_command = !commands.empty() && has_space(commands.back());
    if (vertex_count + added_vertices > max_vertices || (!has_command && commands.size() >= max_commands))
    {
        discarded.vertices.clear();
        discarded.text_vertices.clear();
        return discarded;
    }
    vertex_count += added_vertices;
    return has_command ? commands.back() : add_command(kind);
}

void c_screen_draw_list::add_line(mm_vec2 a, mm_vec2 b, mm_color8 color)
{
    auto& vertices = get_command_with_space(e_kind::lines, 2).vertices;
    for (const mm_vec2& point : {a, b})
        vertices.push_back({point.x, point.y, 0, color});
}

void c_screen_draw_list::add_triangle(mm_vec2 a, mm_vec2 b, mm_vec2 c, mm_color8 color)
{
    const auto get_extent = [](float p, float q, float r, float limit)
    { return clamped(max(p, max(q, r)), 0.0f, limit) - clamped(min(p, min(q, r)), 0.0f, limit); };
    const float area = get_extent(a.x, b.x, c.x, size.x) * get_extent(a.y, b.y, c.y, size.y) / 2;
    covered_pixels += area > 0 ? area : 0; // the coordinates may be NaN
    auto& vertices = get_command_with_space(e_kind::triangles, 3).vertices;
    for (const mm_vec2& point : {a, b, c})
        vertices.push_back({point.x, point.y, 0, color});
}

void c_screen_draw_list::add_rectangle(mm_vec2 corner, mm_vec2 size, mm_color8 color)
{
    const float x1 = corner.x, y1 = corner.y, x2 = x1 + size.x, y2 = y1 + size.y;
    add_line({x1, y1}, {x2, y1}, color);
    add_line({x2, y1}, {x2, y2}, color);
    add_line({x2, y2}, {x1, y2}, color);
    add_line({x1, y2}, {x1, y1}, color);
}

void c_screen_draw_list::add_rectangle_filled(mm_vec2 corner, mm_vec2 size, mm_color8 color)
{
    const float x1 = corner.x, y1 = corner.y, x2 = x1 + size.x, y2 = y1 + size.y;
    add_triangle({x1, y1}, {x2, y1}, {x2, y2}, color);
    add_triangle({x1, y1}, {x2, y2}, {x1, y2}, color);
}

// Returns the points of a circle, with the first repeated at the end.
static std::vector<mm_vec2> circle_points(mm_vec2 centre, float radius)
{
    radius = std::fabs(radius);
    const uint32_t count = truncate_to_u32(clamped(radius * 0.5f, 8.0f, 16.0f));
    std::vector<mm_vec2> points;
    for (uint32_t i = 0; i < count; ++i)
    {
        const float angle = (2 * pi) / static_cast<float>(count) * static_cast<float>(i);
        points.push_back({centre.x + std::cos(angle) * radius, centre.y + std::sin(angle) * radius});
    }
    points.push_back(points.front());
    return points;
}

void c_screen_draw_list::add_circle(mm_vec2 centre, float radius, mm_color8 color)
{
    const std::vector<mm_vec2> points = circle_points(centre, radius);
    for (size_t i = 1; i < points.size(); ++i)
        add_line(points[i - 1], points[i], color);
}

void c_screen_draw_list::add_circle_filled(mm_vec2 centre, float radius, mm_color8 color)
{
    const std::vector<mm_vec2> points = circle_points(centre, radius);
    for (size_t i = 1; i < points.size(); ++i)
        add_triangle(centre, points[i], points[i - 1], color);
}

void c_screen_draw_list::add_glyph(mm_vec2 pen, const mm_font_glyph& glyph, mm_color8 color)
{
    const float left = pen.x + static_cast<float>(glyph.x_offset), right = left + static_cast<float>(glyph.width);
    const float top = pen.y + static_cast<float>(glyph.y_offset), bottom = top + static_cast<float>(glyph.height);
    const c_screen_text_vertex corners[] = {{left, top, 0, color, glyph.u_left, glyph.v_top},
                                            {left, bottom, 0, color, glyph.u_left, glyph.v_bottom},
                                            {right, bottom, 0, color, glyph.u_right, glyph.v_bottom},
                                            {right, top, 0, color, glyph.u_right, glyph.v_top}};
    auto& vertices = get_command_with_space(e_kind::text, 6).text_vertices;
    for (const int corner : {0, 1, 2, 2, 3, 0})
        vertices.push_back(corners[corner]);
}

void c_screen_draw_list::add_text(mm_vec2 pen, std::string_view text, const mm_bitmap_font& font, mm_color8 color)
{
    const float start = pen.x;
    for (const char c : text)
    {
        const mm_font_glyph* const glyph = font.find_glyph(static_cast<unsigned char>(c));
        if (glyph)
            add_glyph(pen, *glyph, color);
        if (glyph || c == ' ')
            pen.x += 5;
        else if (c == '\n')
            pen = {start, pen.y + 6};
    }
}

void c_screen_draw_list::add_text_box(mm_vec2 corner, mm_vec2 size, const mm_string& text, int32_t horizontal,
                                      int32_t vertical, const mm_bitmap_font& font, mm_color8 color)
{
    const mm_text_layout layout(font, escape_unknown_tags(text), size.x, 1);
    if (layout.visible_count == 0)
        return;
    const mm_vec2 centre = {corner.x + size.x / 2, corner.y + size.y / 2};
    const uint32_t line_count = layout.lines.size();
    const float text_height = line_count ? static_cast<float>(line_count - 1) * 6 + 5 : 0;
    for (uint32_t i = 0; i < line_count; ++i)
    {
        const mm_text_line& line = layout.lines[i];
        const float line_width = line.count ? static_cast<float>(line.count - 1) * 5 + 4 : 0;
        float x = horizontal < 0 ? -size.x / 2 : horizontal == 0 ? -line_width / 2 : size.x / 2 - line_width;
        const float y = static_cast<float>(i) * 6 + (vertical < 0    ? -size.y / 2
                                                     : vertical == 0 ? -text_height / 2
                                                                     : size.y / 2 - text_height);
        for (uint32_t j = line.first; j < line.first + line.count; ++j)
        {
            const mm_font_glyph* const glyph = layout.glyphs[j].glyph;
            if (!glyph)
                continue;
            add_glyph({std::floor(centre.x + x) - 0.5f, std::floor(centre.y + y) - 0.5f}, *glyph, color);
            x += static_cast<float>(glyph->x_advance);
        }
    }
}

// ---- Script API ----

namespace
{

float number(lua_State* lua, int index)
{
    return static_cast<float>(lua_tonumber(lua, index));
}

mm_vec2 point(lua_State* lua, int index)
{
    return {number(lua, index), number(lua, index + 1)};
}

mm_color8 color_argument(lua_State* lua)
{
    const auto component = [&](int index) { return static_cast<uint8_t>(truncate_to_i32(number(lua, index))); };
    return {component(1), component(2), component(3), lua_gettop(lua) == 4 ? component(4) : uint8_t(255)};
}

// Wraps a screen function. A call with the wrong number of arguments does nothing.
template <int least, int most, int (*function)(lua_State*, c_microprocessor_screen_context&)>
int screen_function(lua_State* lua)
{
    const int count = lua_gettop(lua);
    if (count < least || count > most)
        return 0;
    auto& screen = *static_cast<c_microprocessor_screen_context*>(lua_touserdata(lua, lua_upvalueindex(1)));
    if (!screen.drawing || !screen.commands)
        raise_script_error(lua, "attempting to use screen function outside onDraw");
    return function(lua, screen);
}
constexpr int any_count = 1'000'000;

int set_color(lua_State* lua, c_microprocessor_screen_context& screen)
{
    screen.color = color_argument(lua);
    return 0;
}

template <e_screen_map_color which> int set_map_color(lua_State* lua, c_microprocessor_screen_context& screen)
{
    screen.map_colors[static_cast<uint32_t>(which)] = color_argument(lua);
    return 0;
}

int get_width(lua_State* lua, c_microprocessor_screen_context& screen)
{
    lua_pushnumber(lua, screen.width);
    return 1;
}

int get_height(lua_State* lua, c_microprocessor_screen_context& screen)
{
    lua_pushnumber(lua, screen.height);
    return 1;
}

// Reuses the last command if it is of this kind, for commands that cover the whole screen.
c_screen_draw_command& last_or_new(c_screen_draw_list& list, e_kind kind)
{
    return !list.commands.empty() && list.commands.back().kind == kind ? list.commands.back() : list.add_command(kind);
}

int draw_clear(lua_State*, c_microprocessor_screen_context& screen)
{
    last_or_new(*screen.commands, e_kind::clear).color = screen.color;
    return 0;
}

int draw_line(lua_State* lua, c_microprocessor_screen_context& screen)
{
    screen.commands->add_line(point(lua, 1), point(lua, 3), screen.color);
    return 0;
}

// Filled shapes are drawn one pixel higher than their outlines.
mm_vec2 raised(mm_vec2 place)
{
    return {place.x, place.y - 1};
}

int draw_rect(lua_State* lua, c_microprocessor_screen_context& screen)
{
    screen.commands->add_rectangle(point(lua, 1), point(lua, 3), screen.color);
    return 0;
}

int draw_rect_filled(lua_State* lua, c_microprocessor_screen_context& screen)
{
    screen.commands->add_rectangle_filled(raised(point(lua, 1)), point(lua, 3), screen.color);
    return 0;
}

int draw_circle(lua_State* lua, c_microprocessor_screen_context& screen)
{
    screen.commands->add_circle(point(lua, 1), number(lua, 3), screen.color);
    return 0;
}

int draw_circle_filled(lua_State* lua, c_microprocessor_screen_context& screen)
{
    screen.commands->add_circle_filled(point(lua, 1), number(lua, 3), screen.color);
    return 0;
}

int draw_triangle(lua_State* lua, c_microprocessor_screen_context& screen)
{
    const mm_vec2 a = point(lua, 1), b = point(lua, 3), c = point(lua, 5);
    screen.commands->add_line(a, b, screen.color);
    screen.commands->add_line(b, c, screen.color);
    screen.commands->add_line(c, a, screen.color);
    return 0;
}

int draw_triangle_filled(lua_State* lua, c_microprocessor_screen_context& screen)
{
    screen.commands->add_triangle(raised(point(lua, 1)), raised(point(lua, 3)), raised(point(lua, 5)), screen.color);
    return 0;
}

std::string_view shown_text(lua_State* lua, int index)
{
    const char* const text = lua_tostring(lua, index);
    return text ? std::string_view(text).substr(0, c_screen_draw_list::max_characters) : std::string_view();
}

int draw_text(lua_State* lua, c_microprocessor_screen_context& screen)
{
    const std::string_view text = shown_text(lua, 3);
    if (screen.font)
        screen.commands->add_text({std::floor(number(lua, 1)) - 0.5f, std::floor(number(lua, 2)) - 0.5f}, text,
                                  *screen.font, screen.color);
    return 0;
}

int draw_text_box(lua_State* lua, c_microprocessor_screen_context& screen)
{
    const auto alignment = [&](int index)
    { return lua_gettop(lua) < index ? -1 : clamped(truncate_to_i32(lua_tonumber(lua, index)), -1, 1); };
    const mm_string text = shown_text(lua, 5);
    if (screen.font)
        screen.commands->add_text_box(point(lua, 1), point(lua, 3), text, alignment(6), alignment(7), *screen.font,
                                      screen.color);
    return 0;
}

int draw_map(lua_State* lua, c_microprocessor_screen_context& screen)
{
    if (std::exchange(screen.map_drawn, true) || !screen.map_hook)
        return 0;
    // An unbounded zoom would make drawing the grid take arbitrarily long.
    const float zoom = clamped(number(lua, 3), 0.1f, 50.0f);
    const float aspect = static_cast<float>(screen.width) / static_cast<float>(max(screen.height, 1u));
    screen.map_hook({number(lua, 1), number(lua, 2), zoom, aspect, screen.map_colors});
    last_or_new(*screen.commands, e_kind::map).color = screen.map_colors[0];
    return 0;
}

} // namespace

const luaL_Reg screen_functions[] = {
    {"setColor", screen_function<3, 4, set_color>},
    {"setMapColorOcean", screen_function<3, 4, set_map_color<e_screen_map_color::ocean>>},
    {"setMapColorShallows", screen_function<3, 4, set_map_color<e_screen_map_color::shallows>>},
    {"setMapColorLand", screen_function<3, 4, set_map_color<e_screen_map_color::land>>},
    {"setMapColorGrass", screen_function<3, 4, set_map_color<e_screen_map_color::grass>>},
    {"setMapColorSand", screen_function<3, 4, set_map_color<e_screen_map_color::sand>>},
    {"setMapColorSnow", screen_function<3, 4, set_map_color<e_screen_map_color::snow>>},
    {"setMapColorRock", screen_function<3, 4, set_map_color<e_screen_map_color::rock>>},
    {"setMapColorGravel", screen_function<3, 4, set_map_color<e_screen_map_color::gravel>>},
    {"drawCircle", screen_function<3, 3, draw_circle>},
    {"drawCircleF", screen_function<3, 3, draw_circle_filled>},
    {"drawRect", screen_function<4, 4, draw_rect>},
    {"drawRectF", screen_function<4, 4, draw_rect_filled>},
    {"drawTriangle", screen_function<6, 6, draw_triangle>},
    {"drawTriangleF", screen_function<6, 6, draw_triangle_filled>},
    {"drawLine", screen_function<4, 4, draw_line>},
    {"drawClear", screen_function<0, any_count, draw_clear>},
    {"getWidth", screen_function<0, any_count, get_width>},
    {"getHeight", screen_function<0, any_count, get_height>},
    {"drawText", screen_function<3, 3, draw_text>},
    {"drawTextBox", screen_function<5, 7, draw_text_box>},
    {"drawMap", screen_function<3, 3, draw_map>},
    {nullptr, nullptr}};
