#include "game_states/hud/ui_element_time_date_panel.h"

#include "foundation/math/values.h"
#include "ui/widgets/display/ui_element_indicators.h"
#include "ui/widgets/ui_helpers.h"

void c_ui_element_map_sun_moon::init(mm_ui_draw_context& ui)
{
    ui.look_up_picture("main_ui_circle", circle);
    ui.look_up_picture("main_ui_semicircle", semicircle);
    ui.look_up_picture("main_ui_sundial", sundial);
}

void c_ui_element_map_sun_moon::render(mm_ui_draw_context& ui, mm_vec2 origin)
{
    const auto draw = [&](const mm_ui_picture& picture, mm_vec2 offset, float scale, mm_color8 color, float angle)
    {
        if (picture.texture)
            ui.draw({.position = origin + offset + size * ((1 - scale) / 2),
                     .size = size * scale,
                     .color = with_opacity(color, opacity),
                     .picture = picture,
                     .angle = angle});
    };
    const float turn = pi - 2 * pi * time_of_day;
    const mm_vec2 to_sun = mm_vec2{-std::sin(turn), std::cos(turn)} * (size.y / 4);
    draw(semicircle, {}, 1, {142, 179, 205, 255}, turn);
    draw(semicircle, {}, 1, {30, 69, 96, 255}, turn + pi);
    draw(circle, to_sun, 0.25f, {255, 200, 0, 255}, 0);
    draw(circle, to_sun * -1.0f, 0.25f, {210, 210, 210, 255}, 0);
    draw(sundial, {}, 1, ui_color::dark, 0);
}

void c_ui_element_map_sun_moon::set_visible(mm_ui_draw_context& ui, uint8_t new_opacity)
{
    opacity = new_opacity;
    is_visible = opacity != 0;
}

void c_ui_element_time_date_panel::init(mm_ui_draw_context& ui)
{
    dial = &add<c_ui_element_map_sun_moon>(ui, {}, {size.y, size.y}, e_ui_anchor::top_left);
    date = &add_child(ui, create_text_icon("calendar", "dd/mm/yyyy", e_circle_style::none, e_ui_anchor::top_left,
                                           {size.y, 0}, size.x - size.y));
}

void c_ui_element_time_date_panel::set_time(mm_ui_draw_context& ui, float day_fraction, const mm_string& text)
{
    dial->time_of_day = day_fraction;
    date->set_text(ui, text);
}

void c_ui_element_time_date_panel::set_visible(mm_ui_draw_context& ui, uint8_t opacity)
{
    set_children_visible(ui, opacity);
    is_visible = opacity != 0;
}

void c_ui_element_minimap_notification_panel::init(mm_ui_draw_context& ui)
{
    badge = &add<c_ui_element_notification_icon>(ui, {}, {size.x, size.x}, e_ui_anchor::top_left);
    badge->is_visible = false;
}
