// Fonts whose characters are pictures in a texture, and the division of a text into lines.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/string.h"

class mm_file_system;

struct mm_font_glyph
{
    uint32_t code = 0; // the character
    int16_t width = 0; // pixels, as all that follow
    int16_t height = 0;
    int16_t x_offset = 0; // from the pen and from the top of the line to the glyph's upper left corner
    int16_t y_offset = 0;
    int16_t x_advance = 0;
    float u_left = 0; // in the texture, where v grows upwards
    float u_right = 0;
    float v_bottom = 0;
    float v_top = 0;
};

class mm_bitmap_font
{
public:
    // Of the XML form that the common font generators write. False when the file can't be read; the font stays empty.
    [[nodiscard]] bool load(mm_file_system& files, const mm_string& path);

    const mm_font_glyph* find_glyph(uint32_t code) const; // null when the font has none
    int32_t find_kerning(uint32_t first, uint32_t second) const;

    int16_t line_height = 0;
    int16_t base = 0;
    mm_ring_queue<mm_font_glyph> glyphs; // by code

private:
    struct c_kerning
    {
        uint32_t key; // first character << 16 | second
        int32_t amount;
    };
    mm_ring_queue<c_kerning> kernings; // by key
};

// A character that the font has, or a line feed, which has no glyph.
struct mm_text_glyph
{
    const mm_font_glyph* glyph;
    uint32_t code;
    int32_t kerning; // to the character before
    uint32_t style;  // 0 to 3, chosen by marks: "<2>" up to the next one; "<<" is a plain "<"
};

struct mm_text_line
{
    uint32_t first = 0; // of its characters in the layout
    uint32_t count = 0;
    float width = 0;
};

struct mm_text_layout
{
    // Lines end at line feeds, and where they would become wider than `width`, at a blank if possible.
    mm_text_layout(const mm_bitmap_font& font, const mm_string& text, float width, float scale);

    mm_ring_queue<mm_text_glyph> glyphs;
    mm_ring_queue<mm_text_line> lines;
    uint32_t visible_count = 0; // characters with a glyph
};
