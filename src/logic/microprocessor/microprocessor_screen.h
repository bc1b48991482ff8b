// The `screen` table of microcontroller scripts. Its functions fill a list of lines, triangles and glyphs in pixel
// coordinates, which the renderer draws on monitors.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/math/vector.h"
#include "foundation/string.h"

#include <functional>
#include <vector>

class mm_bitmap_font;
struct luaL_Reg;
struct mm_font_glyph;

struct c_screen_vertex
{
    float x, y, z;
    mm_color8 color;
};

struct c_screen_text_vertex
{
    float x, y, z;
    mm_color8 color;
    float u, v;
};

struct c_screen_draw_command
{
    static constexpr size_t max_vertices = 4095;

    enum class e_kind : uint32_t
    {
        lines = 1,
        triangles = 2,
        text = 3,
        map = 4,
        clear = 5
    };

    e_kind kind;
    std::vector<c_screen_vertex> vertices;           // for lines and triangles
    std::vector<c_screen_text_vertex> text_vertices; // six for each character
    mm_color8 color = {255, 255, 255, 255};          // for `clear`, or the background of `map`
};

// Draw commands in drawing order. Consecutive primitives of one kind share a command until it is full. Scripts run on
// the computers of all players nearby, so what exceeds the limits isn't drawn.
class c_screen_draw_list
{
public:
    static constexpr size_t max_characters = 65536; // of one text
    static constexpr size_t max_vertices = 6 * max_characters;
    static constexpr uint32_t max_commands = 2048;

    c_screen_draw_command& add_command(c_screen_draw_command::e_kind kind);

    void add_line(mm_vec2 a, mm_vec2 b, mm_color8 color);
    void add_triangle(mm_vec2 a, mm_vec2 b, mm_vec2 c, mm_color8 color);
    void add_rectangle(mm_vec2 corner, mm_vec2 size, mm_color8 color);
    void add_rectangle_filled(mm_vec2 corner, mm_vec2 size, mm_color8 color);
    void add_circle(mm_vec2 centre, float radius, mm_color8 color);
    void add_circle_filled(mm_vec2 centre, float radius, mm_color8 color);
    void add_glyph(mm_vec2 pen, const mm_font_glyph& glyph, mm_color8 color);
    void add_text(mm_vec2 pen, std::string_view text, const mm_bitmap_font& font, mm_color8 color);
    // The alignments are -1 (left, top), 0 or 1.
    void add_text_box(mm_vec2 corner, mm_vec2 size, const mm_string& text, int32_t horizontal, int32_t vertical,
                      const mm_bitmap_font& font, mm_color8 color);

    mm_ring_queue<c_screen_draw_command> commands;
    mm_vec2 size;             // of the screen, in pixels
    float covered_pixels = 0; // by filled shapes, counting each of them

private:
    c_screen_draw_command& get_command_with_space(c_screen_draw_command::e_kind kind, size_t added_vertices);

    size_t vertex_count = 0;
    c_screen_draw_command discarded = {}; // the latest of what exceeds the limits
};

enum class e_screen_map_color : uint32_t
{
    ocean,
    shallows,
    land,
    grass,
    snow,
    sand,
    rock,
    gravel,
    count
};

// The map area that a script requests, centered on a world position in meters.
struct c_screen_map
{
    float x, y;
    float zoom; // 0.1 to 50
    float aspect;
    const mm_color8* colors; // indexed by e_screen_map_color
};

struct c_microprocessor_screen_context
{
    uint32_t width = 0; // pixels
    uint32_t height = 0;
    mm_color8 color = {255, 255, 255, 255};
    mm_color8 map_colors[static_cast<uint32_t>(e_screen_map_color::count)] = {
        {5, 25, 26, 255},     {10, 45, 50, 255},  {80, 80, 80, 255}, {40, 70, 26, 255},
        {200, 200, 200, 255}, {107, 88, 21, 255}, {88, 62, 45, 255}, {139, 110, 92, 255}};

    // Set by the renderer for a drawing pass. Outside a pass, every screen function raises an error.
    bool drawing = false;
    bool map_drawn = false; // the map is drawn at most once per pass
    c_screen_draw_list* commands = nullptr;
    const mm_bitmap_font* font = nullptr;
    std::function<void(const c_screen_map&)> map_hook;
};

// Each function takes the screen context as its upvalue.
extern const luaL_Reg screen_functions[];
