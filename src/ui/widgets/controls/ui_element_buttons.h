// Buttons. A click posts the button's action id (0 for none) and notifies its listener.
#pragma once

#include "foundation/string.h"
#include "ui/widgets/ui_element_composite_ext.h"
#include "ui/widgets/ui_style.h"

#include <array>
#include <functional>

class c_ui_element_capsule_tooltip;
class c_ui_element_circle;
class c_ui_element_highlight_arrow;
class c_ui_element_icon;
class c_ui_element_shape;
class c_ui_element_text;

enum e_button_state : uint32_t
{
    button_normal,
    button_hover, // Also while selected with a gamepad.
    button_pressed,
    button_state_count
};

using c_button_colors = std::array<mm_color8, button_state_count>;

// The behavior shared by all buttons.
class c_ui_element_button : public c_ui_element_composite_ext
{
public:
    static constexpr uint32_t double_click_updates = 30;

    c_ui_element_button(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor, uint32_t click_action)
        : c_ui_element_composite_ext(position, size, anchor), click_action(click_action)
    {
    }

    bool is_enabled() const { return enabled; }
    void set_enabled(mm_ui_draw_context& ui, bool is_now_enabled);
    // Disables the button and appends the reason to its text tooltip. Null enables it.
    void set_obstacle(mm_ui_draw_context& ui, const char* reason);
    // Applies the current state's colors; call after changing them.
    virtual void apply_colors(mm_ui_draw_context& ui) = 0;

    // Sets or replaces the tooltip shown on hover. Returns its text element.
    c_ui_element_text& set_tooltip(mm_ui_draw_context& ui, const mm_string& text, mm_vec2 point, e_ui_side side,
                                   float text_width);
    // Replaces the tooltip by an empty one, for any content.
    c_ui_element_capsule_tooltip& add_tooltip(mm_ui_draw_context& ui, mm_color8 color, mm_vec2 point, e_ui_side side);
    void remove_tooltip(mm_ui_draw_context& ui);
    // Hides the tooltip until the pointer leaves. Call before each update while it would cover what the button opened.
    void dismiss_tooltip() { is_tooltip_dismissed = true; }
    c_ui_element_capsule_tooltip* get_tooltip() const { return tooltip; }

    void update(mm_ui_draw_context& ui) override;
    bool opens_navigation_entry() const override { return is_navigation_target(); }
    bool is_navigation_target() const override { return enabled && is_visible && is_navigable; }
    void on_hover_begin(mm_ui_draw_context& ui) override;
    void on_hover_end(mm_ui_draw_context& ui) override;
    void on_select_begin(mm_ui_draw_context& ui) override;
    void on_select_end(mm_ui_draw_context& ui) override { set_state(ui, button_normal); }
    void on_press(mm_ui_draw_context& ui, mm_vec2 point) override;
    void on_release(mm_ui_draw_context& ui, mm_vec2 point) override;
    using c_ui_element_composite_ext::set_visible;
    void set_visible(mm_ui_draw_context& ui, uint8_t new_opacity) override;
    void show_highlight(mm_ui_draw_context& ui, e_ui_side side) override;
    void hide_highlight() override;

    uint32_t click_action;                             // Posted on a release over the button.
    uint32_t press_action = 0;                         // Posted on press.
    uint32_t double_action = 0;                        // Posted before click_action on a double click.
    std::function<void(mm_ui_draw_context&)> callback; // Called after a click.
    bool is_navigable = true;
    bool hides_tooltip_on_click = true; // Until the pointer leaves. It would cover what the click opened.

protected:
    virtual void on_click(mm_ui_draw_context& ui);
    virtual mm_vec2 get_edge_point(e_ui_side side) const; // Tooltip and highlight target, from the top left corner.

    e_button_state state = button_normal;
    uint8_t opacity = 255;

private:
    void set_state(mm_ui_draw_context& ui, e_button_state new_state);

    bool enabled = true;
    bool is_tooltip_dismissed = false;
    uint32_t double_click_updates_left = 0;
    c_ui_element_capsule_tooltip* tooltip = nullptr;
    c_ui_element_text* tooltip_label = nullptr; // null without a text tooltip
    mm_string tooltip_text;                     // without the obstacle
    const char* obstacle = nullptr;
    c_ui_element_highlight_arrow* highlight = nullptr;
};

// A round icon button with an outline ring. It is dimmed while disabled.
class c_ui_element_point_button : public c_ui_element_button
{
public:
    c_ui_element_point_button(mm_vec2 position, float size, e_ui_anchor anchor, uint32_t click_action,
                              const mm_string& icon_name);

    void set_icon(mm_ui_draw_context& ui, const mm_string& icon_name);
    using c_ui_element_button::set_tooltip;
    void set_tooltip(mm_ui_draw_context& ui, const mm_string& text, e_ui_side side,
                     float text_width = ui_size::tooltip_text);

    void init(mm_ui_draw_context& ui) override;
    mm_ui_element* find_element_at(mm_vec2 point) override;
    void apply_colors(mm_ui_draw_context& ui) override;

    c_button_colors icon_colors, background_colors, outline_colors;
    float hit_radius_factor = 1;
    c_ui_element_icon* icon = nullptr;

private:
    mm_vec2 get_edge_point(e_ui_side side) const override;

    const mm_string first_icon_name;
    c_ui_element_circle* background = nullptr;
    c_ui_element_circle* outline = nullptr;
};

// A button that follows the pointer horizontally while pressed. A press beside it moves it there first; its parent
// decides where it can be pressed. It reports a drag with amount 0 to its listener, which clamps the position.
class c_ui_element_drag_button final : public c_ui_element_point_button
{
public:
    c_ui_element_drag_button(mm_vec2 position, float size, const mm_string& icon_name)
        : c_ui_element_point_button(position, size, e_ui_anchor::left, 0, icon_name)
    {
    }

    void on_press(mm_ui_draw_context& ui, mm_vec2 point) override;
    void on_pointer_move(mm_ui_draw_context& ui, mm_vec2 point, mm_vec2 moved, int32_t wheel_steps) override;
    bool cancel_drag(mm_ui_draw_context& ui) override;
    bool is_drag_cancelled() const { return is_cancelled; } // the last one

private:
    void move(mm_ui_draw_context& ui, float distance);

    float drag_start = 0;
    bool is_cancelled = false;
};

class c_ui_element_rectangle_button final : public c_ui_element_button
{
public:
    c_ui_element_rectangle_button(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor, uint32_t click_action,
                                  const c_button_colors& colors, bool is_rounded);

    void init(mm_ui_draw_context& ui) override;
    mm_ui_element* find_element_at(mm_vec2 point) override { return contains(point) ? this : nullptr; }
    void set_size(mm_ui_draw_context& ui, mm_vec2 new_size) override;
    void apply_colors(mm_ui_draw_context& ui) override;

    c_button_colors colors;

private:
    const bool is_rounded;
    c_ui_element_shape* background = nullptr;
};
