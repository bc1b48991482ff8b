#include "ui/widgets/controls/ui_element_buttons.h"

#include "ui/widgets/display/ui_element_capsule_tooltip.h"
#include "ui/widgets/display/ui_element_highlight_arrow.h"
#include "ui/widgets/display/ui_element_pictures.h"
#include "ui/widgets/ui_style.h"

void c_ui_element_button::set_state(mm_ui_draw_context& ui, e_button_state new_state)
{
    state = new_state;
    apply_colors(ui);
}

void c_ui_element_button::set_enabled(mm_ui_draw_context& ui, bool is_now_enabled)
{
    if (std::exchange(enabled, is_now_enabled) != is_now_enabled)
        set_state(ui, button_normal);
}

void c_ui_element_button::set_obstacle(mm_ui_draw_context& ui, const char* reason)
{
    set_enabled(ui, !reason);
    if (std::exchange(obstacle, reason) == reason || (tooltip && !tooltip_label))
        return;
    if (!tooltip)
        set_tooltip(ui, "", get_edge_point(e_ui_side::above), e_ui_side::above, ui_size::tooltip_text);
    if (!reason && tooltip_text.empty())
        return remove_tooltip(ui);
    tooltip_label->set_text(ui, tooltip_text + (reason && !tooltip_text.empty() ? "\n" : "") + (reason ? reason : ""));
    tooltip->update_layout(ui);
}

void c_ui_element_button::set_visible(mm_ui_draw_context& ui, uint8_t new_opacity)
{
    opacity = new_opacity;
    is_visible = opacity != 0;
    is_hovered &= is_visible;
    apply_colors(ui);
    if (tooltip)
        tooltip->set_visible(ui, opacity);
}

c_ui_element_text& c_ui_element_button::set_tooltip(mm_ui_draw_context& ui, const mm_string& text, mm_vec2 point,
                                                    e_ui_side side, float text_width)
{
    tooltip_label = &add_tooltip(ui, ui_color::dark_orange, point, side)
                         .set_content(ui, std::make_unique<c_ui_element_text>(mm_vec2(), mm_vec2{text_width, 0},
                                                                              e_ui_anchor::top_left, text,
                                                                              ui_look::wrapped(e_ui_anchor::centre)));
    tooltip_text = text;
    return *tooltip_label;
}

c_ui_element_capsule_tooltip& c_ui_element_button::add_tooltip(mm_ui_draw_context& ui, mm_color8 color, mm_vec2 point,
                                                               e_ui_side side)
{
    remove_tooltip(ui);
    return *(tooltip = &add_child(ui, std::make_unique<c_ui_element_capsule_tooltip>(point, mm_vec2(), color, side)));
}

void c_ui_element_button::remove_tooltip(mm_ui_draw_context& ui)
{
    if (tooltip)
        remove_child(ui, *std::exchange(tooltip, nullptr));
    tooltip_label = nullptr;
    tooltip_text = "";
}

void c_ui_element_button::update(mm_ui_draw_context& ui)
{
    c_ui_element_composite_ext::update(ui);
    if (double_click_updates_left != 0)
        --double_click_updates_left;
    is_tooltip_dismissed &= is_hovered;
    if (tooltip && is_hovered && !is_tooltip_dismissed)
        tooltip->show();
    else if (tooltip)
        tooltip->hide(false);
}

void c_ui_element_button::on_hover_begin(mm_ui_draw_context& ui)
{
    if (!enabled || is_pressed)
        return;
    c_ui_element_composite_ext::on_hover_begin(ui);
    set_state(ui, button_hover);
}

void c_ui_element_button::on_hover_end(mm_ui_draw_context& ui)
{
    if (enabled && !is_pressed)
        set_state(ui, button_normal);
}

void c_ui_element_button::on_select_begin(mm_ui_draw_context& ui)
{
    if (enabled)
        set_state(ui, button_hover);
}

void c_ui_element_button::on_press(mm_ui_draw_context& ui, mm_vec2 point)
{
    if (!enabled)
        return;
    set_state(ui, button_pressed);
    if (press_action == 0 || !is_hovered)
        return;
    if (listener)
        listener->on_child_clicked(ui, *this, 0);
    ui.post_action(press_action);
}

void c_ui_element_button::on_release(mm_ui_draw_context& ui, mm_vec2 point)
{
    if (!enabled)
        return;
    set_state(ui, is_hovered ? button_hover : button_normal);
    if (!is_hovered)
        return;
    c_ui_element_composite_ext::on_release(ui, point);
    on_click(ui);
}

void c_ui_element_button::on_click(mm_ui_draw_context& ui)
{
    const bool is_second = double_click_updates_left != 0;
    double_click_updates_left = is_second ? 0 : double_click_updates;
    is_tooltip_dismissed = hides_tooltip_on_click;
    if (is_second)
        ui.post_action(double_action);
    ui.post_action(click_action);
    if (callback)
        callback(ui);
}

mm_vec2 c_ui_element_button::get_edge_point(e_ui_side side) const
{
    const mm_vec2 direction = get_direction(side);
    return {size.x * (direction.x + 1) / 2, size.y * (direction.y - 1) / 2};
}

void c_ui_element_button::show_highlight(mm_ui_draw_context& ui, e_ui_side side)
{
    if (!highlight)
        highlight = &add_child(ui, std::make_unique<c_ui_element_highlight_arrow>(mm_vec2()));
    highlight->point_at(get_edge_point(side), side);
}

void c_ui_element_button::hide_highlight()
{
    if (highlight)
        highlight->is_visible = false;
}

// ---- Point buttons ----

c_ui_element_point_button::c_ui_element_point_button(mm_vec2 position, float size, e_ui_anchor anchor,
                                                     uint32_t click_action, const mm_string& icon_name)
    : c_ui_element_button(position, {size, size}, anchor, click_action),
      icon_colors{ui_color::light, ui_color::orange, ui_color::blue},
      background_colors{ui_color::blue, ui_color::blue, ui_color::dark_orange},
      outline_colors{ui_color::none, ui_color::orange, ui_color::none},
      first_icon_name(icon_name)
{
}

void c_ui_element_point_button::init(mm_ui_draw_context& ui)
{
    constexpr e_ui_anchor corner = e_ui_anchor::top_left;
    background = &add<c_ui_element_circle>(ui, {}, size.x, corner, ui_color::none);
    icon = &add<c_ui_element_icon>(ui, {}, size.x, corner, first_icon_name, ui_color::none, ui_color::none,
                                   e_circle_style::none);
    outline = &add<c_ui_element_circle>(ui, {}, size.x, corner, ui_color::none, e_circle_style::outline);
    apply_colors(ui);
}

void c_ui_element_point_button::set_icon(mm_ui_draw_context& ui, const mm_string& icon_name)
{
    icon->set_icon(ui, icon_name);
}

void c_ui_element_point_button::set_tooltip(mm_ui_draw_context& ui, const mm_string& text, e_ui_side side,
                                            float text_width)
{
    set_tooltip(ui, text, get_edge_point(side), side, text_width);
}

void c_ui_element_point_button::apply_colors(mm_ui_draw_context& ui)
{
    background->color = background_colors[state];
    icon->color = icon_colors[state];
    outline->color = outline_colors[state];
    set_all_visible(ui, combine_opacities(is_enabled() ? 255 : disabled_opacity, opacity), {background, icon, outline});
}

mm_ui_element* c_ui_element_point_button::find_element_at(mm_vec2 point)
{
    const float radius = hit_radius_factor * size.x / 2;
    return vec2_length_squared(point - size * 0.5f) < radius * radius ? this : nullptr;
}

mm_vec2 c_ui_element_point_button::get_edge_point(e_ui_side side) const
{
    constexpr float margin = 0.15f; // Fraction of the size; the sprite's disc doesn't reach the edges.
    return c_ui_element_button::get_edge_point(side) - get_direction(side) * (margin * size.x);
}

void c_ui_element_drag_button::move(mm_ui_draw_context& ui, float distance)
{
    position.x += distance;
    if (listener)
        listener->on_child_drag(ui, *this, 0);
}

void c_ui_element_drag_button::on_press(mm_ui_draw_context& ui, mm_vec2 point)
{
    drag_start = position.x;
    is_cancelled = false;
    if (is_enabled() && (point.x < 0 || point.x > size.x))
        move(ui, point.x - size.x / 2);
    c_ui_element_point_button::on_press(ui, point);
}

void c_ui_element_drag_button::on_pointer_move(mm_ui_draw_context& ui, mm_vec2 point, mm_vec2 moved,
                                               int32_t wheel_steps)
{
    if (!is_pressed)
        c_ui_element_point_button::on_pointer_move(ui, point, moved, wheel_steps); // The wheel scrolls the page.
    else if (is_enabled())
        move(ui, moved.x);
}

bool c_ui_element_drag_button::cancel_drag(mm_ui_draw_context& ui)
{
    is_cancelled = true;
    move(ui, drag_start - position.x);
    on_select_begin(ui); // It no longer looks pressed.
    return true;
}

// ---- Rectangle buttons ----

c_ui_element_rectangle_button::c_ui_element_rectangle_button(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor,
                                                             uint32_t click_action, const c_button_colors& colors,
                                                             bool is_rounded)
    : c_ui_element_button(position, size, anchor, click_action), colors(colors), is_rounded(is_rounded)
{
}

void c_ui_element_rectangle_button::init(mm_ui_draw_context& ui)
{
    if (is_rounded)
        background = &add<c_ui_element_rounded_rectangle>(ui, {}, size, e_ui_anchor::top_left, colors[state]);
    else
        background = &add<c_ui_element_rectangle>(ui, {}, size, e_ui_anchor::top_left, colors[state]);
}

void c_ui_element_rectangle_button::set_size(mm_ui_draw_context& ui, mm_vec2 new_size)
{
    size = new_size;
    background->set_size(ui, size);
}

void c_ui_element_rectangle_button::apply_colors(mm_ui_draw_context& ui)
{
    background->color = with_opacity(colors[state], opacity);
}
