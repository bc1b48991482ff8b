// The editors' property panel: a scrolling column of rows that slides in from the left.
//
// For each newly selected object: `clear`, let the object fill a c_property_rows, `add_rows`, then `show`. Call
// `apply_values` once per frame, and `clear` before the object is deleted.
#pragma once

#include <functional>

#include "ui/widgets/containers/ui_element_view_container.h"

class c_property_rows;
class c_ui_element_heading;
class c_ui_element_rectangle_button;
class c_ui_element_scroll_container;
class c_ui_properties_collapsible_section;
class c_ui_properties_element;
struct c_property_row;

class c_ui_properties_panel final : public c_ui_element_view_container
{
public:
    using c_ui_element_view_container::c_ui_element_view_container;

    void clear(mm_ui_draw_context& ui); // Deletes all rows and closes the panel.
    void add_rows(mm_ui_draw_context& ui, const c_property_rows& rows);
    void show(); // Slides in from the left, even if the panel was open.
    // Writes the player's edits to the bound values, then runs their change callbacks. True if anything changed.
    bool apply_values(mm_ui_draw_context& ui);

    // ---- For an editor's own rows. Headings and sections always go to the top level ----

    c_ui_properties_element& add_element(mm_ui_draw_context& ui, std::unique_ptr<c_ui_properties_element> element);
    c_ui_element_heading& add_heading(mm_ui_draw_context& ui, const mm_string& text);
    c_ui_element_heading& add_title(mm_ui_draw_context& ui, const mm_string& text);
    c_ui_properties_collapsible_section& begin_collapsible_section(mm_ui_draw_context& ui, const mm_string& title);
    void end_collapsible_section() { current_section = nullptr; }

    void init(mm_ui_draw_context& ui) override;
    void update(mm_ui_draw_context& ui) override;
    void set_size(mm_ui_draw_context& ui, mm_vec2 new_size) override; // Existing rows keep their width.

    c_ui_element_scroll_container* scroll = nullptr;
    const c_ui_properties_element* last_changed = nullptr; // only compared

private:
    struct conditional_row
    {
        c_ui_element_composite_ext* widget;
        std::function<bool()> is_shown;
    };

    void set_content_opacity(mm_ui_draw_context& ui, uint8_t content_opacity) override;
    c_ui_element_composite_ext* add_row(mm_ui_draw_context& ui, const c_property_row& row);
    void add_formula_help(mm_ui_draw_context& ui, const c_property_row& row);
    void update_conditional_rows();
    float get_row_width() const;

    c_ui_element_rectangle_button* background = nullptr;
    c_ui_properties_collapsible_section* current_section = nullptr;
    std::vector<c_ui_properties_element*> element_list;
    std::vector<conditional_row> conditional_rows;
};
