// The text widget. Its string may contain style tags such as "<1>". Any other "<" is shown.
#pragma once

#include "render/base/ui/text_geometry.h"
#include "ui/widgets/ui_element_composite_ext.h"

struct c_ui_text_look
{
    mm_color8 color = {255, 255, 255, 255};
    float scale = 1; // Interface units per font pixel.
    float line_spacing = 1;
    e_ui_anchor alignment = e_ui_anchor::left;
    bool fits_height = false; // the element becomes as high as its text
    bool has_plate = false;   // a dark plate behind texts that nothing else separates from the world
};

class c_ui_element_text final : public c_ui_element_composite_ext
{
public:
    c_ui_element_text(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor, const mm_string& text,
                      const c_ui_text_look& look);

    // The setters do nothing if the value is unchanged.
    void set_text(mm_ui_draw_context& ui, const mm_string& new_text);
    void set_color(mm_ui_draw_context& ui, mm_color8 color);

    float get_text_width() const { return geometry.widest_line; }

    void update_layout(mm_ui_draw_context& ui);        // Call after changing `text` or `look`.
    void update_vertex_colors(mm_ui_draw_context& ui); // Call after changing only the color; overrides style tags.

    void init(mm_ui_draw_context& ui) override;
    void release(mm_ui_draw_context& ui) override;
    void render(mm_ui_draw_context& ui, mm_vec2 origin) override;
    using c_ui_element_composite_ext::set_visible;
    void set_visible(mm_ui_draw_context& ui, uint8_t new_opacity) override { opacity = new_opacity; }
    void set_size(mm_ui_draw_context& ui, mm_vec2 new_size) override;

    mm_string text;
    c_ui_text_look look;
    mm_text_geometry geometry; // Its styles 1 to 3 color the tagged parts of the text.

private:
    void draw_plate(mm_ui_draw_context& ui, mm_vec2 origin) const;

    uint8_t opacity = 255;
};
