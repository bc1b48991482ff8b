// Bitmap fonts, and the layout of a string into glyphs and lines.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/string.h"

class mm_file_system;
enum class mm_file_root : uint8_t;

struct mm_font_glyph
{
    uint32_t code = 0; // Unicode code point.
    int16_t width = 0; // Sizes, offsets and the advance are in pixels.
    int16_t height = 0;
    int16_t x_offset = 0; // Offsets lead from the pen and the line's top to the glyph's top left corner.
    int16_t y_offset = 0;
    int16_t x_advance = 0;
    float u_left = 0; // Texture coordinates, with v upwards.
    float u_right = 0;
    float v_bottom = 0;
    float v_top = 0;
};

class mm_bitmap_font
{
public:
    static constexpr int16_t default_line_height = 128; // Assumed where there is no font.

    // Loads the XML format of the common bitmap font generators. False if the file can't be read; the font stays empty.
    [[nodiscard]] bool load(mm_file_system& files, const mm_string& path);
    [[nodiscard]] bool load(mm_file_system& files, const mm_string& path, mm_file_root root);

    const mm_font_glyph* find_glyph(uint32_t code) const; // Null if the font lacks the character.
    int32_t find_kerning(uint32_t first, uint32_t second) const;

    int16_t line_height = 0;
    int16_t base = 0;
    mm_ring_queue<mm_font_glyph> glyphs; // Sorted by code.

private:
    struct c_kerning
    {
        uint32_t key; // first character << 16 | second
        int32_t amount;
    };
    mm_ring_queue<c_kerning> kernings; // Sorted by key.
};

// A character that the font has, or a line feed, which has no glyph.
struct mm_text_glyph
{
    const mm_font_glyph* glyph;
    uint32_t code;
    int32_t kerning; // Relative to the previous character.
    uint32_t style;  // 0 to 3, selected by tags such as "<2>"; "<<" is a literal "<".
};

struct mm_text_line
{
    uint32_t first = 0; // Index of the line's first glyph.
    uint32_t count = 0;
    float width = 0;
};

struct mm_text_layout
{
    // Breaks lines at line feeds, and where they exceed `width`, preferably after a space.
    mm_text_layout(const mm_bitmap_font& font, const mm_string& text, float width, float scale);

    mm_ring_queue<mm_text_glyph> glyphs;
    mm_ring_queue<mm_text_line> lines;
    uint32_t visible_count = 0; // characters with a glyph
};

// Doubles each "<", so that a layout shows the text as it is instead of reading style tags from it.
mm_string escape_style_tags(const mm_string& text);

// Doubles only each "<" that begins no style tag, as in "I <3 you". A layout would hide what follows it.
mm_string escape_unknown_tags(const mm_string& text);
