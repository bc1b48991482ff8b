#include "ui/widgets/containers/ui_element_tool_shelf.h"

#include "ui/widgets/display/ui_element_shapes.h"
#include "ui/widgets/ui_style.h"

void c_ui_element_tool_shelf::line_up(mm_ui_element& tool, float gap_before, float gap_after)
{
    tool.position = {size.x + gap_before, 0};
    size = {tool.position.x + tool.size.x + gap_after, std::max(size.y, tool.size.y)};
}

void c_ui_element_tool_shelf::add_separator(mm_ui_draw_context& ui, float gap)
{
    constexpr float height_part = 0.7f;
    separators.push_back(&add<c_ui_element_rectangle>(ui, {size.x + gap / 2, 0}, {ui_size::line, height_part * size.y},
                                                      e_ui_anchor::left, ui_color::dark));
    size.x += gap;
}

void c_ui_element_tool_shelf::set_visible(mm_ui_draw_context& ui, uint8_t opacity)
{
    for (c_ui_element_composite_ext* const separator : separators)
        separator->set_visible(ui, opacity);
}

void c_ui_element_tool_shelf::on_child_clicked(mm_ui_draw_context& ui, c_ui_element_composite_ext& child, uint32_t flag)
{
    if (listener)
        listener->on_child_clicked(ui, child, flag);
}
