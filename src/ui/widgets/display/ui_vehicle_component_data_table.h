// A table of headings and entries. An entry is a colored badge followed by a value.
#pragma once

#include "ui/widgets/ui_style.h"

class c_ui_vehicle_component_data_table final : public c_ui_element_composite_ext
{
public:
    c_ui_vehicle_component_data_table(mm_vec2 position, float width)
        : c_ui_element_composite_ext(position, {width, 0}, e_ui_anchor::top_left)
    {
    }

    void add_entry(mm_ui_draw_context& ui, const mm_string& badge, const mm_string& value, mm_color8 badge_color,
                   mm_color8 badge_text_color);
    void add_heading(mm_ui_draw_context& ui, const mm_string& text);
    void clear(mm_ui_draw_context& ui);

    using c_ui_element_composite_ext::set_visible;
    void set_visible(mm_ui_draw_context& ui, uint8_t opacity) override { set_children_visible(ui, opacity); }

    // These apply to the rows that are added afterwards.
    uint32_t columns = 2;
    float badge_width = ui_size::button;
    bool has_heading_gap = true;
    c_ui_text_look heading_look = ui_look::small(e_ui_anchor::left, ui_color::orange);
    c_ui_text_look value_look = ui_look::small(e_ui_anchor::left);

private:
    void end_row();

    float cursor = 0; // From the top to the current row.
    uint32_t column = 0;
};
