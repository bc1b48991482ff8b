#include "render/base/ui/bitmap_font.h"

#include "foundation/containers/ring_queue_order.h"
#include "foundation/io/file_system.h"
#include "foundation/io/xml_document.h"

#include <algorithm>
#include <vector>

bool mm_bitmap_font::load(mm_file_system& files, const mm_string& path)
{
    return load(files, path, mm_file_root::rom);
}

bool mm_bitmap_font::load(mm_file_system& files, const mm_string& path, mm_file_root root)
{
    mm_xml_document document(false);
    if (!document.load_file(files, root, path))
        return false;
    const auto read = [&](mm_xml_node* node, const char* name)
    {
        int32_t value = 0;
        document.serialize_i32(node, name, value, 0);
        return value;
    };
    mm_xml_node* const font = document.first_child(document.root(), "font");
    mm_xml_node* const common = document.first_child(font, "common");
    line_height = static_cast<int16_t>(read(common, "lineHeight"));
    base = static_cast<int16_t>(read(common, "base"));
    const float texture_width = static_cast<float>(std::max(read(common, "scaleW"), 1));
    const float texture_height = static_cast<float>(std::max(read(common, "scaleH"), 1));

    std::vector<mm_font_glyph> read_glyphs;
    for (mm_xml_node* node = document.first_child(document.first_child(font, "chars")); node;
         node = document.next_sibling(node))
    {
        const int32_t x = read(node, "x"), y = read(node, "y");
        mm_font_glyph glyph;
        glyph.code = static_cast<uint32_t>(read(node, "id"));
        glyph.width = static_cast<int16_t>(read(node, "width"));
        glyph.height = static_cast<int16_t>(read(node, "height"));
        glyph.x_offset = static_cast<int16_t>(read(node, "xoffset"));
        glyph.y_offset = static_cast<int16_t>(read(node, "yoffset"));
        glyph.x_advance = static_cast<int16_t>(read(node, "xadvance"));
        glyph.u_left = static_cast<float>(x) / texture_width;
        glyph.u_right = static_cast<float>(x + glyph.width) / texture_width;
        glyph.v_bottom = 1 - static_cast<float>(y + glyph.height) / texture_height;
        glyph.v_top = 1 - static_cast<float>(y) / texture_height;
        read_glyphs.push_back(glyph);
    }
    // If a character is listed twice, the first entry wins.
    std::stable_sort(read_glyphs.begin(), read_glyphs.end(),
                     [](const mm_font_glyph& a, const mm_font_glyph& b) { return a.code < b.code; });
    glyphs.clear();
    for (const mm_font_glyph& glyph : read_glyphs)
    {
        if (glyphs.empty() || glyphs.back().code != glyph.code)
            glyphs.push_back(glyph);
    }

    std::vector<c_kerning> read_kernings;
    for (mm_xml_node* node = document.first_child(document.first_child(font, "kernings")); node;
         node = document.next_sibling(node))
        read_kernings.push_back(
            {static_cast<uint32_t>(read(node, "first")) << 16 | (read(node, "second") & 0xFFFF), read(node, "amount")});
    std::stable_sort(read_kernings.begin(), read_kernings.end(),
                     [](const c_kerning& a, const c_kerning& b) { return a.key < b.key; });
    kernings.clear();
    for (const c_kerning& kerning : read_kernings)
        kernings.push_back(kerning);
    return true;
}

// Binary search in a sorted list. Returns null if the key is absent.
template <class element, class key_function>
static const element* find_by_key(const mm_ring_queue<element>& list, uint32_t key, key_function key_of)
{
    const auto found = std::ranges::lower_bound(list, key, {}, key_of);
    return found != list.end() && key_of(*found) == key ? &*found : nullptr;
}

const mm_font_glyph* mm_bitmap_font::find_glyph(uint32_t code) const
{
    return find_by_key(glyphs, code, [](const mm_font_glyph& glyph) { return glyph.code; });
}

int32_t mm_bitmap_font::find_kerning(uint32_t first, uint32_t second) const
{
    const c_kerning* const found =
        find_by_key(kernings, first << 16 | (second & 0xFFFF), [](const c_kerning& kerning) { return kerning.key; });
    return found ? found->amount : 0;
}

mm_string escape_style_tags(const mm_string& text)
{
    return text.replace_all("<", "<<");
}

mm_string escape_unknown_tags(const mm_string& text)
{
    const std::string_view rest = text.view();
    if (rest.find('<') == rest.npos)
        return text;
    std::string escaped;
    for (size_t i = 0; i < rest.size(); ++i)
    {
        escaped += rest[i];
        if (rest[i] != '<')
            continue;
        const size_t end = rest.find_first_not_of("0123456789", i + 1);
        const bool is_escaped = end == i + 1 && rest[end] == '<';
        if (is_escaped || end == rest.npos || rest[end] != '>')
            escaped += '<';
        i += is_escaped;
    }
    return escaped;
}

static void find_glyphs(const mm_bitmap_font& font, const mm_string& text, mm_text_layout& layout)
{
    uint32_t style = 0, previous = 0;
    bool is_in_mark = false;
    mm_string mark;
    for (mm_utf8_iterator i = {&text, 0}; i.index < text.length();)
    {
        const uint8_t lead = static_cast<uint8_t>(text[i.index]);
        const uint32_t code = i.get_code_point();
        i.index += lead < 0x80 ? 1 : lead >= 0xF0 ? 4 : lead >= 0xE0 ? 3 : 2;
        if (is_in_mark && code == '>')
        {
            const int number = std::atoi(mark.c_str());
            style = number >= 0 && number < 4 ? static_cast<uint32_t>(number) : 0;
            is_in_mark = false;
            continue;
        }
        if (is_in_mark && code != '<')
        {
            mark.append_utf8(code);
            continue;
        }
        if (code == '<' && !is_in_mark)
        {
            is_in_mark = true;
            mark = "";
            continue;
        }
        is_in_mark = false;
        const mm_font_glyph* const glyph = font.find_glyph(code);
        if (!glyph && code != '\n')
            continue;
        layout.glyphs.push_back({glyph, code, font.find_kerning(previous, code), style});
        layout.visible_count += glyph != nullptr;
        previous = code;
    }
}

mm_text_layout::mm_text_layout(const mm_bitmap_font& font, const mm_string& text, float width, float scale)
{
    find_glyphs(font, text, *this);
    const auto width_of = [&](uint32_t i)
    { return glyphs[i].glyph ? static_cast<float>(glyphs[i].glyph->x_advance) * scale : 0.0f; };
    mm_text_line line;
    uint32_t word_length = 0; // Characters since the last space.
    const auto begin_line = [&](uint32_t first)
    {
        if (const uint32_t last = line.first + line.count - 1; line.count != 0 && glyphs[last].code == ' ')
            line.width -= width_of(last); // Otherwise a centered line would be off center.
        lines.push_back(line);
        line = {.first = first};
        word_length = 0;
    };
    for (uint32_t i = 0; i < glyphs.size(); ++i)
    {
        if (glyphs[i].code == '\n')
        {
            begin_line(i + 1);
            continue;
        }
        ++line.count;
        line.width += width_of(i);
        word_length = glyphs[i].code == ' ' ? 0 : word_length + 1;
        if (line.width <= width || line.count < 2)
            continue;
        if (word_length == 0 || word_length >= line.count)
        {
            begin_line(i + 1);
            continue;
        }
        // The last word goes to the next line.
        const uint32_t word = i + 1 - word_length;
        line.count -= word_length;
        for (uint32_t j = word; j <= i; ++j)
            line.width -= width_of(j);
        begin_line(word);
        i = word - 1;
    }
    if (line.count)
        lines.push_back(line);
}
