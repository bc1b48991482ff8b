#include "ui/widgets/controls/ui_element_checkbox.h"

#include "ui/widgets/controls/ui_element_buttons.h"
#include "ui/widgets/display/ui_element_pictures.h"
#include "ui/widgets/ui_style.h"

static constexpr float checkbox_sprite_scale = 1.5f; // The sprites have a wide transparent margin.

void c_ui_element_checkbox::init(mm_ui_draw_context& ui)
{
    const float side = checkbox_sprite_scale * size.x;
    hit_button = &add<c_ui_element_rectangle_button>(ui, {}, size, e_ui_anchor::centre, 0u, c_button_colors(), true);
    hit_button->callback = [this](mm_ui_draw_context&) { ticked = !ticked; };
    box = &add<c_ui_element_icon_rectangle>(ui, {}, side, e_ui_anchor::centre, "checkbox_empty", ui_color::dark);
    tick = &add<c_ui_element_icon_rectangle>(ui, {}, ticked ? side : 0, e_ui_anchor::centre, "checkbox_tick",
                                             ui_color::orange);
}

void c_ui_element_checkbox::update(mm_ui_draw_context& ui)
{
    c_ui_element_composite_ext::update(ui);
    ease_towards(tick->size.x, ticked ? checkbox_sprite_scale * size.x : 0);
    tick->size.y = tick->size.x;
    box->color = ui_color::grey;
    if (hit_button->is_enabled() && (hit_button->is_pressed || hit_button->is_hovered))
        box->color = hit_button->is_pressed ? ui_color::orange : ui_color::blue;
}

void c_ui_element_checkbox::set_obstacle(mm_ui_draw_context& ui, const char* reason)
{
    hit_button->set_obstacle(ui, reason);
    tick->color = reason ? ui_color::grey : ui_color::orange;
}
