// The element tree of the interface. Each element is placed at an offset from an anchor in its parent's rectangle.
//
// The shorter side of the screen is 2 units long, and y grows upwards. Only the main thread uses the tree.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/math/vector.h"

#include <memory>
#include <vector>

class mm_ui_element;
class mm_ui_element_composite;
struct mm_ui_draw_context;
class mm_platform_api;

// A 3 x 3 grid of anchor points, also used for text alignment.
enum class e_ui_anchor : uint32_t
{
    top_left,
    top,
    top_right,
    left,
    centre,
    right,
    bottom_left,
    bottom,
    bottom_right
};

struct mm_ui_region
{
    bool overlaps(const mm_ui_region& other) const // edges included
    {
        return other.min.x <= max.x && other.max.x >= min.x && other.min.y <= max.y && other.max.y >= min.y;
    }

    mm_vec2 min;
    mm_vec2 max;
};

// An area that gamepad navigation can select.
struct mm_ui_navigation_entry
{
    mm_ui_element* element = nullptr; // Null until a descendant target claims the entry.
    mm_vec2 centre;
    mm_vec2 half_size;
};

class mm_ui_element
{
public:
    mm_ui_element(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor) : position(position), size(size), anchor(anchor)
    {
    }
    mm_ui_element(const mm_ui_element&) = delete;
    mm_ui_element& operator=(const mm_ui_element&) = delete;
    virtual ~mm_ui_element() = default;

    virtual void init(mm_ui_draw_context& ui) {} // Called before `parent` is set.
    virtual void release(mm_ui_draw_context& ui) {}
    virtual void update(mm_ui_draw_context& ui) {} // about every 16 ms

    // Appends drawing records; `origin` is the element's bottom left corner. The overlay is drawn above all other
    // content.
    virtual void render(mm_ui_draw_context& ui, mm_vec2 origin) {}
    virtual void render_overlay(mm_ui_draw_context& ui, mm_vec2 origin) {}

    // Returns the element that is hit at a point relative to this one, or null.
    virtual mm_ui_element* find_element_at(mm_vec2 point) { return nullptr; }
    virtual mm_ui_element* find_overlay_element_at(mm_vec2 point) { return nullptr; }

    // ---- Gamepad navigation ----

    virtual void collect_navigable(mm_vec2 origin, const mm_ui_region& region, std::vector<mm_ui_navigation_entry>& out)
    {
    }
    virtual bool opens_navigation_entry() const { return false; }
    virtual bool is_navigation_target() const { return false; }
    virtual mm_ui_element* find_tab_target(mm_vec2 origin, const mm_ui_region& region) { return nullptr; }
    virtual bool is_tab_target() const { return false; }

    // ---- Input. Points are relative to the element; returning true consumes the event ----

    virtual void on_hover_begin(mm_ui_draw_context& ui) {}
    virtual void on_hover_end(mm_ui_draw_context& ui) {}
    virtual void on_select_begin(mm_ui_draw_context& ui) {}
    virtual void on_select_end(mm_ui_draw_context& ui) {}
    virtual void on_press(mm_ui_draw_context& ui, mm_vec2 point) {}
    virtual void on_release(mm_ui_draw_context& ui, mm_vec2 point) {}
    // For Escape while the element is pressed: takes back what the press has changed so far. The root then releases the
    // element without on_release. Returns false if the press changes nothing before its release.
    virtual bool cancel_drag(mm_ui_draw_context& ui) { return false; }
    virtual bool handle_char(mm_ui_draw_context& ui, uint32_t character) { return false; }
    virtual bool handle_key(mm_ui_draw_context& ui, int32_t key, int32_t action) { return false; }
    virtual bool handle_gamepad_button(mm_ui_draw_context& ui, int32_t pad, int32_t button, int32_t action)
    {
        return false;
    }
    virtual void handle_mouse_button(mm_ui_draw_context& ui, int32_t button, int32_t action) {}
    virtual bool handle_key_repeat(mm_ui_draw_context& ui, int32_t key) { return false; }
    virtual void on_pointer_move(mm_ui_draw_context& ui, mm_vec2 point, mm_vec2 moved, int32_t wheel_steps) {}
    virtual bool on_tab_left(mm_ui_draw_context& ui) { return false; }
    virtual bool on_tab_right(mm_ui_draw_context& ui) { return false; }

    virtual void set_alpha(float value) { alpha = value; }

    bool contains(mm_vec2 point) const { return point.x > 0 && point.y > 0 && point.x < size.x && point.y < size.y; }
    mm_vec2 get_absolute_position() const; // Bottom left corner, relative to that of the root.
    // These take a pointer position from -1 to 1, with y downwards.
    mm_vec2 screen_to_local(const mm_platform_api& platform, mm_vec2 pointer) const;
    bool contains_screen_point(const mm_platform_api& platform, mm_vec2 pointer) const
    {
        return contains(screen_to_local(platform, pointer));
    }

    mm_vec2 position; // Offset from the anchor.
    mm_vec2 size;
    e_ui_anchor anchor;
    bool is_visible = true;
    bool is_hovered = false; // The root maintains is_hovered and is_pressed.
    bool is_pressed = false;
    mm_ui_element_composite* parent = nullptr;
    float alpha = 1;
};

class mm_ui_element_composite : public mm_ui_element
{
public:
    // A negative width or height follows the parent's from the first update on.
    mm_ui_element_composite(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor, mm_color8 fill = {});

    // Adds a child above all others, or below them with `is_below`.
    template <class element>
    element& add_child(mm_ui_draw_context& ui, std::unique_ptr<element> child, bool is_below = false)
    {
        element& added = *child;
        adopt(ui, std::move(child), is_below);
        return added;
    }
    void remove_child(mm_ui_draw_context& ui, const mm_ui_element& child); // The topmost child moves into the gap.

    mm_vec2 get_child_offset(const mm_ui_element& child) const;
    virtual mm_vec2 get_content_offset() const { return {}; } // shifts all children
    virtual bool clips_children() const { return false; }     // to the element's rectangle

    void release(mm_ui_draw_context& ui) override; // deletes all children
    void update(mm_ui_draw_context& ui) override;
    void render(mm_ui_draw_context& ui, mm_vec2 origin) override;
    void render_overlay(mm_ui_draw_context& ui, mm_vec2 origin) override;
    mm_ui_element* find_element_at(mm_vec2 point) override;
    mm_ui_element* find_overlay_element_at(mm_vec2 point) override;
    void collect_navigable(mm_vec2 origin, const mm_ui_region& region,
                           std::vector<mm_ui_navigation_entry>& out) override;
    mm_ui_element* find_tab_target(mm_vec2 origin, const mm_ui_region& region) override;
    void set_alpha(float value) override;

    const mm_ring_queue<std::unique_ptr<mm_ui_element>>& get_children() const { return children; }

    mm_color8 fill; // Background color; not drawn if its alpha is 0.

private:
    void adopt(mm_ui_draw_context& ui, std::unique_ptr<mm_ui_element> child, bool is_below);

    mm_ring_queue<std::unique_ptr<mm_ui_element>> children; // In drawing order.
    bool fills_parent_width;
    bool fills_parent_height;
};
