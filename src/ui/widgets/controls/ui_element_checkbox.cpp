#include "ui/widgets/controls/ui_element_checkbox.h"

#include "ui/widgets/controls/ui_element_buttons.h"
#include "ui/widgets/display/ui_element_pictures.h"
#include "ui/widgets/ui_style.h"

static constexpr float checkbox_sprite_scale = 1.5f; // The sprites have a wide transparent margin.

void c_ui_element_checkbox::init(mm_ui_draw_context& ui)
{
    const float side = checkbox_sprite_scale * size.x;
    hit_button = &add<c_ui_element_rectangle_button>(ui, {}, size, e_ui_anchor::centre, 0u, c_button_colours(), true);
    hit_button->callback = [this](mm_ui_draw_context&) { ticked = !ticked; };
    box = &add<c_ui_element_icon_rectangle>(ui, {}, side, e_ui_anchor::centre, "checkbox_empty", ui_colour::dark);
    tick = &add<c_ui_element_icon_rectangle>(ui, {}, ticked ? side : 0, e_ui_anchor::centre, "checkbox_tick",
                                             ui_colour::orange);
}

void c_ui_element_checkbox::update(mm_ui_draw_context& ui)
{
    c_ui_element_composite_ext::update(ui);
    ease_towards(tick->size.x, ticked ? checkbox_sprite_scale * size.x : 0);
    tick->size.y = tick->size.x;
    box->colour = ui_colour::grey;
    if (hit_button->is_enabled() && (hit_button->is_pressed || hit_button->is_hovered))
        box->colour = hit_button->is_pressed ? ui_colour::orange : ui_colour::blue;
}

void c_ui_element_checkbox::set_enabled(mm_ui_draw_context& ui, bool is_enabled)
{
    hit_button->set_enabled(ui, is_enabled);
    tick->colour = is_enabled ? ui_colour::orange : ui_colour::grey;
}
