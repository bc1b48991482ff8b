// Sliders. The handle's position selects a number, which a tooltip shows on hover.
#pragma once

#include "ui/widgets/controls/ui_element_buttons.h"

class c_ui_element_capsule;

struct c_slider_range
{
    float minimum = 0;
    float maximum = 1;
    float step = 0;            // Values snap to multiples of this; 0 disables snapping.
    mm_string format = "%.2f"; // printf format for one float.
};

// A slider's handle: a drag button as high as the slider, with a value tooltip.
class c_slider_handle
{
public:
    void create(mm_ui_draw_context& ui, c_ui_element_composite_ext& slider, float first_position);

    float get_position() const; // 0 to 1 along the track
    void set_position(float position);
    float get_value(const c_slider_range& range) const;
    void set_value(const c_slider_range& range, float value);
    void update_label(mm_ui_draw_context& ui, const c_slider_range& range);
    void set_label(mm_ui_draw_context& ui, const mm_string& text); // Until the next update_label.
    const mm_string& get_label() const { return label->text; }

    c_ui_element_drag_button* button = nullptr;

private:
    float get_travel() const { return button->parent->size.x - button->size.x; }

    c_ui_element_text* label = nullptr;
};

class c_ui_element_slider final : public c_ui_element_composite_ext
{
public:
    c_ui_element_slider(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor, const c_slider_range& range);

    float get_value() const { return handle.get_value(range); }
    void set_value(mm_ui_draw_context& ui, float value, bool snap = false);       // `snap` rounds to the step first.
    void update_label(mm_ui_draw_context& ui) { handle.update_label(ui, range); } // Call after moving the handle.
    void show_time_of_day(mm_ui_draw_context& ui); // Labels a value from 0 to 1 as a time, until the next update_label.

    void init(mm_ui_draw_context& ui) override;
    mm_ui_element* find_element_at(mm_vec2 point) override; // The handle, also for a point on the track.
    bool opens_navigation_entry() const override { return handle.button->is_navigation_target(); }
    using c_ui_element_composite_ext::set_visible;
    void set_visible(mm_ui_draw_context& ui, uint8_t opacity) override;
    void on_child_drag(mm_ui_draw_context& ui, c_ui_element_composite_ext& child, int32_t amount) override;

    c_slider_range range;
    c_slider_handle handle;

private:
    c_ui_element_capsule* track = nullptr;
};

// A range slider with two handles, which may cross.
class c_ui_element_slider_min_max final : public c_ui_element_composite_ext
{
public:
    c_ui_element_slider_min_max(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor, const c_slider_range& range);

    void update_labels(mm_ui_draw_context& ui); // Also updates the range bar; call after moving a handle.

    void init(mm_ui_draw_context& ui) override;
    void update(mm_ui_draw_context& ui) override;
    mm_ui_element* find_element_at(mm_vec2 point) override; // The nearest handle for a point on the track.
    bool opens_navigation_entry() const override { return lower.button->is_navigation_target(); }
    using c_ui_element_composite_ext::set_visible;
    void set_visible(mm_ui_draw_context& ui, uint8_t opacity) override;
    void on_child_drag(mm_ui_draw_context& ui, c_ui_element_composite_ext& child, int32_t amount) override;

    c_slider_range range;
    c_slider_handle lower, upper;
    bool are_labels_off = false; // Freezes the labels.

private:
    c_ui_element_capsule* track = nullptr;
    c_ui_element_capsule* range_bar = nullptr;
};

// A caption above a slider.
class c_ui_element_named_slider final : public c_ui_element_composite_ext
{
public:
    c_ui_element_named_slider(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor, const mm_string& caption,
                              const c_slider_range& range);

    void init(mm_ui_draw_context& ui) override;
    using c_ui_element_composite_ext::set_visible;
    void set_visible(mm_ui_draw_context& ui, uint8_t opacity) override;

    c_ui_element_slider* slider = nullptr;

private:
    const mm_string caption;
    const c_slider_range range;
    c_ui_element_text* caption_label = nullptr;
};
