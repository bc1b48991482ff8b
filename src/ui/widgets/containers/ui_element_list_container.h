// Containers that line their items up vertically or horizontally, and grow to fit them.
#pragma once

#include "ui/widgets/ui_element_composite_ext.h"

class c_ui_element_list_container : public c_ui_element_composite_ext
{
public:
    c_ui_element_list_container(mm_vec2 position, float width, e_ui_anchor anchor, float spacing)
        : c_ui_element_composite_ext(position, {width, 0}, anchor), spacing(spacing)
    {
    }

    // Add and remove items only through these functions.
    template <class widget> widget& add_item(mm_ui_draw_context& ui, std::unique_ptr<widget> item)
    {
        widget& added = add_child(ui, std::move(item));
        items.push_back(&added);
        layout();
        return added;
    }
    void remove_item(mm_ui_draw_context& ui, c_ui_element_composite_ext& item);
    void clear_items(mm_ui_draw_context& ui);
    const std::vector<c_ui_element_composite_ext*>& get_items() const { return items; }

    virtual void layout(); // Stacks the visible items downwards. Call after an item's size or visibility changes.

    using c_ui_element_composite_ext::set_visible;
    void set_visible(mm_ui_draw_context& ui, uint8_t opacity) override; // Affects only the items.
    void on_child_hover(mm_ui_draw_context& ui, c_ui_element_composite_ext& child, c_ui_element_composite_ext& hovered,
                        uint32_t flag) override;
    void on_child_clicked(mm_ui_draw_context& ui, c_ui_element_composite_ext& child, uint32_t flag) override;

    float spacing;
    // The items that last reported a hover and a click.
    c_ui_element_composite_ext* hovered_item = nullptr;
    c_ui_element_composite_ext* clicked_item = nullptr;

private:
    std::vector<c_ui_element_composite_ext*> items;
};

class c_ui_element_list_container_horizontal final : public c_ui_element_list_container
{
public:
    using c_ui_element_list_container::c_ui_element_list_container;

    void layout() override; // Hidden items take up space, too.
};
