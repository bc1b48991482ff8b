#include "ui/widgets/display/ui_element_indicators.h"

#include "platform/text/capitals.h"
#include "ui/widgets/ui_style.h"

c_ui_element_percent_bar::c_ui_element_percent_bar(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor,
                                                   mm_color8 background_color, mm_color8 fill_color)
    : c_ui_element_composite_ext(position, size, anchor), background_color(background_color), fill_color(fill_color)
{
}

void c_ui_element_percent_bar::init(mm_ui_draw_context& ui)
{
    background = &add<c_ui_element_capsule>(ui, {}, size, e_ui_anchor::top_left, background_color);
    fill_capsule = &add<c_ui_element_capsule>(ui, {}, size, e_ui_anchor::top_left, fill_color);
}

void c_ui_element_percent_bar::render(mm_ui_draw_context& ui, mm_vec2 origin)
{
    background->render(ui, origin);
    if (fraction > 0)
    {
        ui.scissor.push_scissor(ui.platform, origin, {fraction * size.x, size.y});
        fill_capsule->render(ui, origin);
        ui.scissor.pop_scissor();
    }
    if (overlay)
        overlay->render(ui, origin);
}

void c_ui_element_percent_bar::set_visible(mm_ui_draw_context& ui, uint8_t opacity)
{
    is_visible = opacity != 0;
    if (is_visible)
        set_all_visible(ui, opacity, {background, fill_capsule, overlay});
}

void c_ui_element_percent_bar::set_size(mm_ui_draw_context& ui, mm_vec2 new_size)
{
    size = new_size;
    background->set_size(ui, size);
    fill_capsule->set_size(ui, size);
    if (overlay)
        overlay->set_size(ui, size);
}

void c_ui_element_notification_icon::init(mm_ui_draw_context& ui)
{
    disc = &add<c_ui_element_circle>(ui, {}, size.x, e_ui_anchor::top_left, ui_color::error);
    text = &add<c_ui_element_text>(ui, {}, size, e_ui_anchor::top_left, " ", ui_look::small(e_ui_anchor::centre));
}

void c_ui_element_notification_icon::set_visible(mm_ui_draw_context& ui, uint8_t opacity)
{
    set_children_visible(ui, opacity);
    is_visible = opacity != 0;
}

c_ui_element_heading::c_ui_element_heading(mm_vec2 position, float width, e_ui_anchor anchor, const mm_string& label,
                                           float text_scale, float bottom_margin)
    : c_ui_element_composite_ext(position, {width, 0}, anchor),
      label(label),
      text_scale(text_scale),
      bottom_margin(bottom_margin)
{
}

void c_ui_element_heading::init(mm_ui_draw_context& ui)
{
    c_ui_text_look look = ui_look::wrapped(e_ui_anchor::left, ui_color::orange);
    look.scale = text_scale;
    text = &add<c_ui_element_text>(ui, {}, {size.x, ui_size::row}, e_ui_anchor::top_left, to_capitals(label), look);
    const float line_y = text->size.y + ui_size::gap;
    add<c_ui_element_rectangle>(ui, {0, -line_y}, {size.x, ui_size::line}, e_ui_anchor::top_left, ui_color::faint);
    size.y = line_y + bottom_margin / 2;
}
