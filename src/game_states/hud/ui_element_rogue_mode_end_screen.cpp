#include "game_states/hud/ui_element_rogue_mode_end_screen.h"

#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "ui/widgets/controls/ui_element_buttons.h"
#include "ui/widgets/display/ui_element_shapes.h"
#include "ui/widgets/ui_style.h"

static constexpr mm_vec2 content_size = {0.84f, ui_size::row + 0.1f + ui_size::button};
static constexpr mm_color8 red = {220, 0, 0, 255};

c_ui_element_rogue_mode_end_screen::c_ui_element_rogue_mode_end_screen(uint32_t quit_action)
    : c_ui_element_composite_ext({}, content_size, e_ui_anchor::centre), quit_action(quit_action)
{
}

void c_ui_element_rogue_mode_end_screen::init(mm_ui_draw_context& ui)
{
    c_ui_text_look look = ui_look::title;
    look.color = red;
    look.alignment = e_ui_anchor::centre;
    backdrop = &add<c_ui_element_rectangle>(ui, {}, ui_size::beyond_screen, e_ui_anchor::centre, ui_color::black);
    title = &add<c_ui_element_text>(ui, {}, {size.x, ui_size::row}, e_ui_anchor::top_left,
                                    get_localized_text(e_text::deceased_title), look);
    auto& quit = add<c_ui_element_point_button>(ui, {}, ui_size::button, e_ui_anchor::bottom, quit_action, "mainmenu");
    quit.set_tooltip(ui, get_localized_text(e_text::quit_to_menu), e_ui_side::above);
    button = &quit;
    set_visible(ui, 0);
}

void c_ui_element_rogue_mode_end_screen::update(mm_ui_draw_context& ui)
{
    c_ui_element_composite_ext::update(ui);
    if (fade == (shown ? fade_updates : 0))
        return;
    fade = shown ? fade + 1 : fade - 1;
    set_visible(ui, static_cast<uint8_t>(fade * UINT8_MAX / fade_updates));
}

void c_ui_element_rogue_mode_end_screen::set_visible(mm_ui_draw_context& ui, uint8_t opacity)
{
    set_all_visible(ui, opacity, {backdrop, title, button});
    title->is_visible = opacity != 0;
}
