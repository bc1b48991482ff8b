// Layout of long, multi-line text with sixteen styles, and the caret queries of a text editor.
//
// Set the parameters, then call map_characters, break_lines and build_quads. After an edit, replace_text does the first
// two for the paragraphs that it touched. Positions are relative to the center of the box, and source indices count
// code points.
#pragma once

#include <span>
#include <vector>

#include "render/base/ui/bitmap_font.h"
#include "render/base/ui/text_geometry.h"

// Returns the length in bytes of the UTF-8 sequence that starts with this byte.
constexpr uint32_t get_utf8_length(char lead)
{
    const auto byte = static_cast<uint8_t>(lead);
    return byte < 0x80 ? 1 : byte < 0xE0 ? 2 : byte < 0xF0 ? 3 : 4;
}

class mm_rich_text_layout
{
public:
    static constexpr uint32_t style_count = 16;
    static constexpr uint32_t max_chunk_glyphs = 16384; // The limit of 16-bit indices.

    struct character
    {
        const mm_font_glyph* glyph;
        uint32_t code;
        int32_t kerning; // Relative to the previous character.
        uint32_t style;
        uint32_t source_index;
    };

    struct line
    {
        uint32_t first = 0;
        uint32_t count = 0; // Includes the line feed.
        float width = 0;
        bool is_wrapped = false;        // The line continues the previous one.
        bool begins_in_comment = false; // Set by color_lua.
    };

    mm_rich_text_layout() = default;
    mm_rich_text_layout(const mm_rich_text_layout&) = delete; // The characters point to its substitute glyphs.
    mm_rich_text_layout& operator=(const mm_rich_text_layout&) = delete;

    void map_characters(const mm_string& text); // Characters that the font lacks get no record.
    void break_lines();
    // Updates the layout of a text without markup after `removed` characters were replaced by `inserted` bytes at a
    // byte position, whose source index is `first`. With `is_lua` it also updates the styles.
    void replace_text(std::string_view text, uint32_t byte, uint32_t inserted, uint32_t first, uint32_t removed,
                      bool is_lua);
    // Sets the characters' styles by Lua token: 0 plain, 1 operators, 2 brackets and commas, 3 numbers, 4 strings,
    // 5 keywords, 6 the script interface's tables, 7 called functions, 8 comments.
    void color_lua() { color_lua(0, UINT32_MAX); }
    std::vector<mm_geometry_data<mm_vf_pos_uv_clr>> build_quads(uint32_t first_row = 0,
                                                                uint32_t end_row = UINT32_MAX) const;

    float get_line_pitch() const { return line_spacing * get_line_height(); }
    uint32_t line_at_y(float y) const; // May be beyond the last line.
    float line_centre_y(uint32_t line_index) const;
    uint32_t index_at_point(mm_vec2 point) const;
    mm_vec2 caret_position(uint32_t source_index) const;
    float x_in_line(uint32_t source_index, const line& within) const;

    const mm_bitmap_font* font = nullptr;
    mm_font_glyph tab_glyph, newline_glyph; // Used if the font has none.
    float line_spacing = 1;
    e_ui_anchor alignment = e_ui_anchor::top_left;
    mm_vec2 box; // Lines wrap at box.x.
    float scale = 1;
    mm_text_geometry::style styles[style_count];
    bool markup = false; // Read tags such as "<2>", which select a style.

    // ---- Results ----
    std::vector<character> characters;
    std::vector<line> lines;
    float max_line_width = 0;
    float total_height = 0;

private:
    // Stops at the first paragraph from `changed_end` on that begins as it did before.
    void color_lua(uint32_t first_row, uint32_t changed_end);
    const mm_font_glyph* find_glyph(uint32_t code) const;
    std::vector<line> break_into_lines(std::span<const character> range, uint32_t first) const;
    uint32_t find_row(uint32_t source_index) const;
    void update_size();
    float get_line_height() const;
    float get_start_x(float line_width) const;
    float get_top_y() const;
    float to_units(int32_t font_pixels) const { return static_cast<float>(font_pixels) * scale; }
};
