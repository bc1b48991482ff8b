#include "ui/widgets/containers/ui_element_list_container.h"

void c_ui_element_list_container::remove_item(mm_ui_draw_context& ui, c_ui_element_composite_ext& item)
{
    if (std::erase(items, &item) == 0)
        return;
    if (hovered_item == &item)
        hovered_item = nullptr;
    if (clicked_item == &item)
        clicked_item = nullptr;
    remove_child(ui, item);
    layout();
}

void c_ui_element_list_container::clear_items(mm_ui_draw_context& ui)
{
    for (c_ui_element_composite_ext* const item : std::exchange(items, {}))
        remove_child(ui, *item);
    hovered_item = clicked_item = nullptr;
    layout();
}

void c_ui_element_list_container::layout()
{
    float next = 0;
    for (c_ui_element_composite_ext* const item : items)
    {
        if (!item->is_visible)
            continue;
        item->position.y = -next;
        next += item->size.y + spacing;
    }
    size.y = std::max(next - spacing, 0.0f);
}

void c_ui_element_list_container::set_visible(mm_ui_draw_context& ui, uint8_t opacity)
{
    for (c_ui_element_composite_ext* const item : items)
        item->set_visible(ui, opacity);
}

void c_ui_element_list_container::on_child_hover(mm_ui_draw_context& ui, c_ui_element_composite_ext& child,
                                                 c_ui_element_composite_ext& hovered, uint32_t flag)
{
    if (std::ranges::find(items, &child) == items.end())
        return;
    hovered_item = &child;
    c_ui_element_composite_ext::on_child_hover(ui, child, hovered, flag);
}

void c_ui_element_list_container::on_child_clicked(mm_ui_draw_context& ui, c_ui_element_composite_ext& child,
                                                   uint32_t flag)
{
    if (std::ranges::find(items, &child) == items.end())
        return;
    clicked_item = &child;
    c_ui_element_composite_ext::on_child_clicked(ui, child, flag);
}

void c_ui_element_list_container_horizontal::layout()
{
    float next = 0;
    size.y = 0;
    for (c_ui_element_composite_ext* const item : get_items())
    {
        item->position.x = next;
        next += item->size.x + spacing;
        size.y = std::max(size.y, item->size.y);
    }
    size.x = std::max(next - spacing, 0.0f);
}
