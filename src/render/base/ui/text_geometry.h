// The triangle mesh of a string, laid out around the center of its box.
#pragma once

#include "foundation/math/vector.h"
#include "render/base/resources/geometry_data.h"
#include "render/base/ui/ui_element.h"

class mm_bitmap_font;
class mm_resource_geometry;
class mm_resource_manager;

class mm_text_geometry
{
public:
    static constexpr uint32_t max_characters = 16384; // The limit of 16-bit indices; further characters aren't drawn.

    // Four vertices for each character: lower left, upper left, upper right, lower right.
    mm_geometry_data<mm_vf_pos_uv_clr> build_vertices(const mm_string& text);
    void set_text(mm_resource_manager& resources, const mm_string& text);
    // Also overrides the colors of style tags.
    void recolor(mm_resource_manager& resources, const mm_string& text, mm_color8 color);
    void release(mm_resource_manager& resources);

    struct style
    {
        mm_color8 color = {255, 255, 255, 255};
        bool is_italic = false;
    };

    const mm_bitmap_font* font = nullptr; // Without a font nothing is drawn.
    e_ui_anchor alignment = e_ui_anchor::top_left;
    mm_vec2 box;            // Lines wrap at box.x.
    float scale = 1;        // Interface units per font pixel.
    float line_spacing = 1; // In line heights.
    style styles[4];

    // ---- Results of the last layout ----

    float widest_line = 0;
    float total_height = 0;
    mm_resource_geometry* geometry = nullptr; // Null if the text has no glyphs.

private:
    void send(mm_resource_manager& resources, mm_geometry_data<mm_vf_pos_uv_clr>& data);
};
