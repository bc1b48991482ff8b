#include "render/base/ui/text_geometry.h"

#include "render/base/resources/resource_geometry.h"
#include "render/base/resources/resource_manager.h"
#include "render/base/ui/bitmap_font.h"

#include <algorithm>

// Horizontal shear of italic glyphs per unit of height.
static constexpr float italic_slant = 0.3f;

mm_geometry_data<mm_vf_pos_uv_clr> mm_text_geometry::build_vertices(const mm_string& text)
{
    widest_line = total_height = 0;
    if (!font)
        return {0, 0};
    const mm_text_layout layout(*font, text, box.x, scale);
    uint32_t count = 0;
    for (const mm_text_line& line : layout.lines)
        count += line.count;
    count = std::min(count, max_characters);
    mm_geometry_data<mm_vf_pos_uv_clr> result(count * 4, count * 6);
    if (layout.lines.empty())
        return result;

    const float line_height = static_cast<float>(font->line_height) * scale;
    for (const mm_text_line& line : layout.lines)
        widest_line = std::max(widest_line, line.width);
    total_height = (static_cast<float>(layout.lines.size() - 1) * line_spacing + 1) * line_height;

    const uint32_t column = static_cast<uint32_t>(alignment) % 3, row = static_cast<uint32_t>(alignment) / 3;
    float line_top = row == 0 ? box.y / 2 : row == 1 ? total_height / 2 : total_height - box.y / 2;
    mm_vf_pos_uv_clr* vertex = result.get_vertices();
    const mm_vf_pos_uv_clr* const end = vertex + count * 4;
    for (const mm_text_line& line : layout.lines)
    {
        float pen = column == 0 ? -box.x / 2 : column == 1 ? -line.width / 2 : box.x / 2 - line.width;
        for (uint32_t i = line.first; i < line.first + line.count && vertex != end; ++i)
        {
            const mm_text_glyph& character = layout.glyphs[i];
            const mm_font_glyph& glyph = *character.glyph; // Only line feeds lack a glyph, and lines exclude them.
            const style& look = styles[character.style];
            pen += static_cast<float>(character.kerning) * scale;
            const float left = pen + static_cast<float>(glyph.x_offset) * scale;
            const float right = left + static_cast<float>(glyph.width) * scale;
            const float top = line_top - static_cast<float>(glyph.y_offset) * scale;
            const float bottom = top - static_cast<float>(glyph.height) * scale;
            const float slant = look.is_italic ? italic_slant : 0;
            const float top_shift = slant * (top - line_top), bottom_shift = slant * (bottom - line_top);
            *vertex++ = {{left + bottom_shift, bottom, 0}, look.color, {glyph.u_left, glyph.v_bottom}};
            *vertex++ = {{left + top_shift, top, 0}, look.color, {glyph.u_left, glyph.v_top}};
            *vertex++ = {{right + top_shift, top, 0}, look.color, {glyph.u_right, glyph.v_top}};
            *vertex++ = {{right + bottom_shift, bottom, 0}, look.color, {glyph.u_right, glyph.v_bottom}};
            pen += static_cast<float>(glyph.x_advance) * scale;
        }
        line_top -= line_height * line_spacing;
    }
    result.fill_quad_indices(count);
    return result;
}

void mm_text_geometry::set_text(mm_resource_manager& resources, const mm_string& text)
{
    mm_geometry_data<mm_vf_pos_uv_clr> data = build_vertices(text);
    release(resources);
    if (data.vertex_count == 0)
        return;
    geometry = resources.create_geometry();
    send(resources, data);
}

void mm_text_geometry::recolor(mm_resource_manager& resources, const mm_string& text, mm_color8 color)
{
    if (!geometry)
        return;
    mm_geometry_data<mm_vf_pos_uv_clr> data = build_vertices(text);
    for (uint32_t i = 0; i < data.vertex_count; ++i)
        data.get_vertices()[i].color = color;
    send(resources, data);
}

void mm_text_geometry::send(mm_resource_manager& resources, mm_geometry_data<mm_vf_pos_uv_clr>& data)
{
    geometry->take_data(data);
    resources.geometries.mark_changed(geometry);
}

void mm_text_geometry::release(mm_resource_manager& resources)
{
    if (geometry)
        resources.release_geometry(geometry);
    geometry = nullptr;
}
