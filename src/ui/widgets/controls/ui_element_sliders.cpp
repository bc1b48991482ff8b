#include "ui/widgets/controls/ui_element_sliders.h"

#include "ui/widgets/display/ui_element_capsule_tooltip.h"
#include "ui/widgets/display/ui_element_shapes.h"
#include "ui/widgets/ui_style.h"

#include <algorithm>
#include <cmath>

static float snap_to_step(const c_slider_range& range, float value)
{
    return range.step > 0 ? std::floor(value / range.step + 0.5f) * range.step : value;
}

// ---- Handles ----

void c_slider_handle::create(mm_ui_draw_context& ui, c_ui_element_composite_ext& slider, float first_position)
{
    constexpr float label_width = 0.245f;
    button = &slider.add_child(ui, std::make_unique<c_ui_element_drag_button>(mm_vec2(), slider.size.y, "activate"));
    button->hides_tooltip_on_click = false; // It shows the value.
    label = &button->set_tooltip(ui, " ", {slider.size.y / 2, 0}, e_ui_side::above, label_width);
    set_position(first_position);
}

float c_slider_handle::get_position() const
{
    return get_travel() > 0 ? button->position.x / get_travel() : 0;
}

void c_slider_handle::set_position(float position)
{
    button->position.x = position > 0 ? std::min(position, 1.0f) * get_travel() : 0; // NaN gives 0.
}

float c_slider_handle::get_value(const c_slider_range& range) const
{
    const float value = snap_to_step(range, range.minimum + (range.maximum - range.minimum) * get_position());
    const auto [low, high] = std::minmax(range.minimum, range.maximum); // Players can type reversed bounds.
    return std::min(std::max(value, low), high);
}

void c_slider_handle::set_value(const c_slider_range& range, float value)
{
    set_position(range.maximum != range.minimum ? (value - range.minimum) / (range.maximum - range.minimum) : 0);
}

void c_slider_handle::update_label(mm_ui_draw_context& ui, const c_slider_range& range)
{
    set_label(ui, mm_string::from_float(get_value(range), range.format.c_str()));
}

void c_slider_handle::set_label(mm_ui_draw_context& ui, const mm_string& text)
{
    label->set_text(ui, text);
    button->get_tooltip()->update_layout(ui);
}

// ---- One value ----

c_ui_element_slider::c_ui_element_slider(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor,
                                         const c_slider_range& range)
    : c_ui_element_composite_ext(position, size, anchor), range(range)
{
}

void c_ui_element_slider::init(mm_ui_draw_context& ui)
{
    track =
        &add<c_ui_element_capsule>(ui, {}, {size.x - size.y / 2, ui_size::track}, e_ui_anchor::centre, ui_color::grey);
    handle.create(ui, *this, 0);
}

void c_ui_element_slider::set_value(mm_ui_draw_context& ui, float value, bool snap)
{
    handle.set_value(range, snap ? snap_to_step(range, value) : value);
    update_label(ui);
}

void c_ui_element_slider::show_time_of_day(mm_ui_draw_context& ui)
{
    constexpr int32_t minutes_per_day = 24 * 60;
    const int32_t minute =
        std::min(static_cast<int32_t>(std::lround(minutes_per_day * get_value())), minutes_per_day - 1);
    handle.set_label(ui, mm_string::from_int(minute / 60, "%02u") + ":" + mm_string::from_int(minute % 60, "%02u"));
}

void c_ui_element_slider::set_visible(mm_ui_draw_context& ui, uint8_t opacity)
{
    set_all_visible(ui, opacity, {track, handle.button});
    is_visible = opacity != 0;
}

mm_ui_element* c_ui_element_slider::find_element_at(mm_vec2 point)
{
    return contains(point) ? handle.button : c_ui_element_composite_ext::find_element_at(point);
}

void c_ui_element_slider::on_child_drag(mm_ui_draw_context& ui, c_ui_element_composite_ext& child, int32_t amount)
{
    if (amount != 0) // the wheel
        return c_ui_element_composite_ext::on_child_drag(ui, child, amount);
    handle.set_position(handle.get_position()); // Clamps the handle to the track.
    update_label(ui);
}

// ---- Two values ----

c_ui_element_slider_min_max::c_ui_element_slider_min_max(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor,
                                                         const c_slider_range& range)
    : c_ui_element_composite_ext(position, size, anchor), range(range)
{
}

void c_ui_element_slider_min_max::init(mm_ui_draw_context& ui)
{
    const mm_vec2 bar = {size.x - size.y, ui_size::track};
    track = &add<c_ui_element_capsule>(ui, {}, bar, e_ui_anchor::centre, ui_color::grey);
    range_bar = &add<c_ui_element_capsule>(ui, {size.y / 2, 0}, bar, e_ui_anchor::left, ui_color::blue);
    lower.create(ui, *this, 0);
    upper.create(ui, *this, 1);
    for (c_ui_element_drag_button* const ring : {lower.button, upper.button})
    {
        ring->icon_colors = {ui_color::none, ui_color::none, ui_color::orange};
        ring->background_colors = {};
        ring->outline_colors = {ui_color::blue, ui_color::orange, ui_color::orange};
        ring->apply_colors(ui);
    }
}

void c_ui_element_slider_min_max::update_labels(mm_ui_draw_context& ui)
{
    const auto [left, right] = std::minmax(lower.button->position.x, upper.button->position.x);
    range_bar->set_width(right - left);
    range_bar->position.x = left + lower.button->size.x / 2;
    if (are_labels_off)
        return;
    lower.update_label(ui, range);
    upper.update_label(ui, range);
}

void c_ui_element_slider_min_max::update(mm_ui_draw_context& ui)
{
    constexpr mm_color8 resting = {255, 255, 255, 100};
    c_ui_element_composite_ext::update(ui);
    if (lower.button->is_pressed || upper.button->is_pressed)
        range_bar->color = ui_color::orange;
    else
        range_bar->color = lower.button->is_hovered || upper.button->is_hovered ? ui_color::blue : resting;
}

void c_ui_element_slider_min_max::set_visible(mm_ui_draw_context& ui, uint8_t opacity)
{
    constexpr uint8_t half = 128;
    set_all_visible(ui, opacity, {track, lower.button, upper.button});
    range_bar->set_visible(ui, upper.button->is_enabled() ? opacity : combine_opacities(opacity, half));
    is_visible = opacity != 0;
}

mm_ui_element* c_ui_element_slider_min_max::find_element_at(mm_vec2 point)
{
    mm_ui_element* const found = c_ui_element_composite_ext::find_element_at(point);
    if (found || !contains(point))
        return found;
    const float middle = (lower.button->position.x + upper.button->position.x + lower.button->size.x) / 2;
    const bool is_lower_left = lower.button->position.x <= upper.button->position.x;
    return (point.x < middle) == is_lower_left ? lower.button : upper.button;
}

void c_ui_element_slider_min_max::on_child_drag(mm_ui_draw_context& ui, c_ui_element_composite_ext& child,
                                                int32_t amount)
{
    if (amount != 0) // the wheel
        return c_ui_element_composite_ext::on_child_drag(ui, child, amount);
    c_slider_handle& moved = &child == lower.button ? lower : upper;
    moved.set_position(moved.get_position());
    update_labels(ui);
}

// ---- With a caption ----

c_ui_element_named_slider::c_ui_element_named_slider(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor,
                                                     const mm_string& caption, const c_slider_range& range)
    : c_ui_element_composite_ext(position, size, anchor), caption(caption), range(range)
{
}

void c_ui_element_named_slider::init(mm_ui_draw_context& ui)
{
    const mm_vec2 half = {size.x, size.y / 2};
    caption_label =
        &add<c_ui_element_text>(ui, {}, half, e_ui_anchor::top_left, caption, ui_look::plain(e_ui_anchor::left));
    slider = &add<c_ui_element_slider>(ui, {}, half, e_ui_anchor::bottom_left, range);
}

void c_ui_element_named_slider::set_visible(mm_ui_draw_context& ui, uint8_t opacity)
{
    set_all_visible(ui, opacity, {caption_label, slider});
    is_visible = opacity != 0;
}
