// Loads any text as a font, and lays out the text behind the first zero byte with it.
#include "render/base/ui/bitmap_font.h"
#include "require.h"
#include "world_folder.h"

#include <algorithm>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    static const world_folder folder("bitmap_font");
    static mm_file_system files;
    const std::string_view input(reinterpret_cast<const char*>(data), size);
    const size_t end = std::min(input.find('\0'), size);
    require(files.write_user_text_file("font.xml", mm_string(input.substr(0, end))));
    mm_bitmap_font font;
    if (!font.load(files, "font.xml", mm_file_root::user))
        return 0;
    for (const mm_font_glyph& glyph : font.glyphs)
        require(font.find_glyph(glyph.code) == &glyph);

    const mm_string text(input.substr(end));
    for (const float width : {0.0f, 0.5f, 100.0f})
    {
        const mm_text_layout layout(font, text, width, 0.001f);
        uint32_t count = 0;
        for (const mm_text_line& line : layout.lines)
        {
            require(line.first + line.count <= layout.glyphs.size());
            count += line.count;
        }
        require(count <= layout.glyphs.size() && layout.visible_count <= layout.glyphs.size());
    }
    return 0;
}
