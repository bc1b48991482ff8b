// The base of the game's widgets. Each reports hovers, clicks and drags to its listener, normally its parent.
#pragma once

#include "render/base/ui/ui_element.h"

// A side of an element or point.
enum class e_ui_side : uint32_t
{
    above,
    below,
    left,
    right
};

constexpr mm_vec2 get_direction(e_ui_side side)
{
    constexpr mm_vec2 directions[] = {{0, 1}, {0, -1}, {-1, 0}, {1, 0}};
    return directions[static_cast<uint32_t>(side)];
}

class c_ui_element_composite_ext : public mm_ui_element_composite
{
public:
    using mm_ui_element_composite::mm_ui_element_composite;

    // Adds a child and, if it is a widget, becomes its listener.
    template <class element>
    element& add_child(mm_ui_draw_context& ui, std::unique_ptr<element> child, bool is_below = false)
    {
        element& added = mm_ui_element_composite::add_child(ui, std::move(child), is_below);
        if constexpr (std::is_base_of_v<c_ui_element_composite_ext, element>)
            added.set_listener(this);
        return added;
    }

    // Constructs and adds a child. `more` are the constructor's arguments after the anchor; square widgets take one
    // size.
    template <class element, class... argument>
    element& add(mm_ui_draw_context& ui, mm_vec2 offset, mm_vec2 extent, e_ui_anchor from, const argument&... more)
    {
        return add_child(ui, std::make_unique<element>(offset, extent, from, more...));
    }
    template <class element, class... argument>
    element& add(mm_ui_draw_context& ui, mm_vec2 offset, float side, e_ui_anchor from, const argument&... more)
    {
        return add_child(ui, std::make_unique<element>(offset, side, from, more...));
    }

    virtual void set_listener(c_ui_element_composite_ext* new_listener) { listener = new_listener; }
    virtual void set_visible(mm_ui_draw_context& ui, uint8_t opacity) {}
    // `true` would be an opacity of 1. An override keeps this rejected with a using-declaration.
    void set_visible(mm_ui_draw_context& ui, std::same_as<bool> auto) = delete;
    virtual void set_size(mm_ui_draw_context& ui, mm_vec2 new_size) {}
    virtual void show_highlight(mm_ui_draw_context& ui, e_ui_side side) {}
    virtual void hide_highlight() {}

    // Notifications from children. By default they are forwarded to the listener, with this widget as the child.
    virtual void on_child_drag(mm_ui_draw_context& ui, c_ui_element_composite_ext& child, int32_t amount);
    virtual void on_child_hover(mm_ui_draw_context& ui, c_ui_element_composite_ext& child,
                                c_ui_element_composite_ext& hovered, uint32_t flag);
    virtual void on_child_clicked(mm_ui_draw_context& ui, c_ui_element_composite_ext& child, uint32_t flag);

    void release(mm_ui_draw_context& ui) override;
    void on_hover_begin(mm_ui_draw_context& ui) override;
    void on_release(mm_ui_draw_context& ui, mm_vec2 point) override;
    void on_pointer_move(mm_ui_draw_context& ui, mm_vec2 point, mm_vec2 moved, int32_t wheel_steps) override;

    // Keyboard input is forwarded to the listener; false if there is none.
    bool handle_char(mm_ui_draw_context& ui, uint32_t character) override;
    bool handle_key(mm_ui_draw_context& ui, int32_t key, int32_t action) override;
    bool handle_key_repeat(mm_ui_draw_context& ui, int32_t key) override;

protected:
    void set_children_visible(mm_ui_draw_context& ui,
                              uint8_t opacity); // Calls set_visible on each child that is a widget.

    c_ui_element_composite_ext* listener = nullptr;
};

// Calls set_visible on each part that isn't null.
void set_all_visible(mm_ui_draw_context& ui, uint8_t opacity, std::initializer_list<c_ui_element_composite_ext*> parts);

// A transparent container: forwards notifications with the original child.
class c_ui_element_group final : public c_ui_element_composite_ext
{
public:
    using c_ui_element_composite_ext::c_ui_element_composite_ext;

    void on_child_drag(mm_ui_draw_context& ui, c_ui_element_composite_ext& child, int32_t amount) override;
    void on_child_hover(mm_ui_draw_context& ui, c_ui_element_composite_ext& child, c_ui_element_composite_ext& hovered,
                        uint32_t flag) override;
    void on_child_clicked(mm_ui_draw_context& ui, c_ui_element_composite_ext& child, uint32_t flag) override;
};
