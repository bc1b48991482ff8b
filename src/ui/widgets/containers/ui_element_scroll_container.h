// A vertical list of widgets that scrolls with the wheel, with its scroll bar, and to follow the gamepad selection.
#pragma once

#include "ui/widgets/containers/ui_element_clip_container.h"

class c_ui_element_capsule_vertical;
class c_ui_element_scrollbar;

class c_ui_element_scroll_container final : public c_ui_element_clip_container
{
public:
    c_ui_element_scroll_container(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor, float spacing);

    // Add and remove items only through these functions.
    template <class widget> widget& add_content(mm_ui_draw_context& ui, std::unique_ptr<widget> item)
    {
        widget& added = add_child(ui, std::move(item));
        added.position.x = 0;
        content.push_back(&added);
        layout_children(ui);
        return added;
    }
    void remove_content(mm_ui_draw_context& ui, c_ui_element_composite_ext& item);
    void clear_content(mm_ui_draw_context& ui);
    const mm_ring_queue<c_ui_element_composite_ext*>& get_content() const { return content; }

    void layout_children(mm_ui_draw_context& ui); // Call after an item's height or visibility changes.
    void scroll_to(float offset);                 // Jumps to an offset from the top.
    // Eases to an offset from the top.
    void set_target(float offset) { target_scroll = std::min(std::max(offset, 0.0f), get_overflow()); }
    float get_scroll() const { return scroll; }

    void init(mm_ui_draw_context& ui) override;
    void update(mm_ui_draw_context& ui) override;
    mm_ui_element* find_element_at(mm_vec2 point) override;
    void render_overlay(mm_ui_draw_context& ui, mm_vec2 origin) override;
    mm_vec2 get_content_offset() const override { return {0, scroll}; }
    using c_ui_element_composite_ext::set_visible;
    void set_visible(mm_ui_draw_context& ui, uint8_t new_opacity) override;
    void set_size(mm_ui_draw_context& ui, mm_vec2 new_size) override;
    void on_child_drag(mm_ui_draw_context& ui, c_ui_element_composite_ext& child, int32_t amount) override;
    void on_child_hover(mm_ui_draw_context& ui, c_ui_element_composite_ext& child, c_ui_element_composite_ext& hovered,
                        uint32_t flag) override;
    void on_child_clicked(mm_ui_draw_context& ui, c_ui_element_composite_ext& child, uint32_t flag) override;

    c_ui_element_composite_ext* hovered_item = nullptr; // The items that last reported a hover and a click.
    c_ui_element_composite_ext* clicked_item = nullptr;
    bool include_hidden = true;      // Hidden items still take up space.
    bool hides_unused_track = false; // The track is only shown together with the thumb.

private:
    class c_ui_element_empty_scroll_receiver;

    float get_overflow() const { return std::max(content_length - size.y, 0.0f); }
    bool is_item(const c_ui_element_composite_ext& child) const;
    void show_scroll_bar(mm_ui_draw_context& ui);
    void place_fixed_parts(mm_ui_draw_context& ui);

    const float spacing;
    mm_ring_queue<c_ui_element_composite_ext*> content;
    float content_length = 0;
    float scroll = 0;
    float target_scroll = 0;
    uint8_t opacity = 255;
    c_ui_element_composite_ext* receiver = nullptr;
    c_ui_element_capsule_vertical* track = nullptr;
    c_ui_element_scrollbar* thumb = nullptr;
};
