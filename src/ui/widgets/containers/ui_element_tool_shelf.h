// A horizontal strip that places widgets from left to right and grows to fit them.
#pragma once

#include "ui/widgets/ui_element_composite_ext.h"

class c_ui_element_tool_shelf final : public c_ui_element_composite_ext
{
public:
    c_ui_element_tool_shelf(mm_vec2 position, float height, e_ui_anchor anchor)
        : c_ui_element_composite_ext(position, {0, height}, anchor)
    {
    }

    template <class widget>
    widget& add_tool(mm_ui_draw_context& ui, std::unique_ptr<widget> tool, float gap_before = 0, float gap_after = 0)
    {
        widget& added = add_child(ui, std::move(tool));
        line_up(added, gap_before, gap_after);
        return added;
    }
    void add_separator(mm_ui_draw_context& ui, float gap); // a thin line in the middle of the gap

    using c_ui_element_composite_ext::set_visible;
    void set_visible(mm_ui_draw_context& ui, uint8_t opacity) override; // Affects only the separators, not the tools.
    void on_child_clicked(mm_ui_draw_context& ui, c_ui_element_composite_ext& child, uint32_t flag) override;

private:
    void line_up(mm_ui_element& tool, float gap_before, float gap_after);

    std::vector<c_ui_element_composite_ext*> separators;
};
