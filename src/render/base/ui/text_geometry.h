// A text as triangles, laid out around the centre of its box.
#pragma once

#include "foundation/math/vector.h"
#include "render/base/resources/geometry_data.h"
#include "render/base/ui/ui_element.h"

class mm_bitmap_font;
class mm_resource_geometry;
class mm_resource_manager;

struct mm_vf_pos_uv_clr
{
    mm_vec3 position;
    mm_color8 colour;
    mm_vec2 uv;
};
static_assert(sizeof(mm_vf_pos_uv_clr) == 24);

class mm_text_geometry
{
public:
    static constexpr uint32_t max_characters = 16384; // that are drawn: indices have 16 bits

    // Four vertices for each character: lower left, upper left, upper right, lower right.
    mm_geometry_data<mm_vf_pos_uv_clr> build_vertices(const mm_string& text);
    void set_text(mm_resource_manager& resources, const mm_string& text);
    void recolour(mm_resource_manager& resources, const mm_string& text, mm_color8 colour); // marks in it, too
    void release(mm_resource_manager& resources);

    struct style
    {
        mm_color8 colour = {255, 255, 255, 255};
        bool is_italic = false;
    };

    const mm_bitmap_font* font = nullptr; // null: nothing is shown
    e_ui_anchor alignment = e_ui_anchor::top_left;
    mm_vec2 box;            // lines wrap at its width
    float scale = 1;        // interface units a pixel of the font
    float line_spacing = 1; // in heights of a line
    style styles[4];

    // ---- Results of the last layout ----

    float widest_line = 0;
    float total_height = 0;
    mm_resource_geometry* geometry = nullptr; // null when the text shows nothing

private:
    void send(mm_resource_manager& resources, mm_geometry_data<mm_vf_pos_uv_clr>& data);
};
