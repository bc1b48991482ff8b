#include "ui/widgets/display/ui_element_text_icon.h"

#include "ui/widgets/controls/ui_element_buttons.h"
#include "ui/widgets/ui_style.h"

c_ui_element_text_icon::c_ui_element_text_icon(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor,
                                               const mm_string& icon_name, const mm_string& text, e_circle_style style,
                                               const c_ui_text_look& look)
    : c_ui_element_composite_ext(position, size, anchor),
      icon_name(icon_name),
      first_text(text),
      style(style),
      look(look)
{
}

void c_ui_element_text_icon::init(mm_ui_draw_context& ui)
{
    capsule = &add<c_ui_element_capsule>(ui, {}, size, e_ui_anchor::top_left, ui_color::none);
    icon = &add<c_ui_element_icon>(ui, {}, size.y, e_ui_anchor::left, icon_name, ui_color::none, ui_color::none, style);
    label = &add<c_ui_element_text>(ui, {}, get_label_size(), e_ui_anchor::top_left, first_text, look);
    set_colors(ui_color::dark, ui_color::light);
    set_size(ui, size);
}

void c_ui_element_text_icon::set_colors(mm_color8 background, mm_color8 foreground)
{
    capsule->color = background;
    icon->set_colors(style == e_circle_style::filled ? background : foreground, foreground);
}

void c_ui_element_text_icon::set_icon_scale(mm_ui_draw_context& ui, float scale)
{
    icon_scale = scale;
    set_size(ui, size);
}

void c_ui_element_text_icon::set_size(mm_ui_draw_context& ui, mm_vec2 new_size)
{
    constexpr float icon_part = 0.8f; // of the height
    size = new_size;
    capsule->set_size(ui, size);
    const float side = icon_scale * icon_part * size.y;
    icon->set_size(ui, {side, side});
    icon->position.x = (size.y - side) / 2; // Centered in the capsule's round end.
    label->position.x = size.y;
    label->set_size(ui, get_label_size());
}

void c_ui_element_text_icon::set_visible(mm_ui_draw_context& ui, uint8_t opacity)
{
    set_all_visible(ui, opacity, {capsule, icon, label});
    is_visible = opacity != 0;
}

// ---- As a button ----

c_ui_element_text_icon_button::c_ui_element_text_icon_button(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor,
                                                             const mm_string& text, const mm_string& icon_name,
                                                             uint32_t action_id)
    : c_ui_element_composite_ext(position, size, anchor), text(text), icon_name(icon_name), action_id(action_id)
{
}

void c_ui_element_text_icon_button::init(mm_ui_draw_context& ui)
{
    constexpr float icon_scale = 1.5f; // Larger, since there is no disc around it.
    constexpr e_ui_anchor corner = e_ui_anchor::top_left;
    text_icon = &add<c_ui_element_text_icon>(ui, {}, size, corner, icon_name, text, e_circle_style::none,
                                             ui_look::plain(e_ui_anchor::left));
    text_icon->set_icon_scale(ui, icon_scale);
    outline = &add<c_ui_element_capsule>(ui, {}, size, corner, ui_color::none, outline_sprite);
    hit_button = &add<c_ui_element_rectangle_button>(ui, {}, size, corner, action_id, c_button_colors(), false);
    show_state(ui);
}

void c_ui_element_text_icon_button::show_state(mm_ui_draw_context& ui)
{
    const auto show = [&](mm_color8 background, mm_color8 foreground, mm_color8 frame)
    {
        text_icon->set_colors(background, foreground);
        text_icon->label->set_color(ui, foreground);
        outline->color = frame;
    };
    using namespace ui_color;
    if (!hit_button->is_enabled())
        show(with_opacity(blue, disabled_opacity), muted, none);
    else if (hit_button->is_pressed)
        show(dark_orange, light, none);
    else if (hit_button->is_hovered)
        show(blue, light, orange);
    else
        show(blue, light, none);
}

void c_ui_element_text_icon_button::set_enabled(mm_ui_draw_context& ui, bool is_enabled)
{
    hit_button->set_enabled(ui, is_enabled);
}

void c_ui_element_text_icon_button::set_obstacle(mm_ui_draw_context& ui, const char* reason)
{
    hit_button->set_obstacle(ui, reason);
}

void c_ui_element_text_icon_button::update(mm_ui_draw_context& ui)
{
    c_ui_element_composite_ext::update(ui);
    show_state(ui);
}

void c_ui_element_text_icon_button::set_visible(mm_ui_draw_context& ui, uint8_t opacity)
{
    set_all_visible(ui, opacity, {text_icon, hit_button, outline});
}
