#include "game_states/pause_menu/ui_pause_menu_multiplayer_waiting.h"

#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "ui/widgets/controls/ui_element_buttons.h"
#include "ui/widgets/display/ui_element_pictures.h"

static constexpr mm_vec2 notice_size = {2.4f, 1.8f};
static constexpr float notice_text_width = 0.8f;
static constexpr float spinner_gap = 0.05f;

c_ui_pause_menu_multiplayer_waiting::c_ui_pause_menu_multiplayer_waiting(uint32_t quit_action)
    : c_ui_element_view_container({}, notice_size, e_ui_anchor::centre), quit_action(quit_action)
{
    backdrop_size = ui_size::beyond_screen;
    is_backdrop_shown = true;
}

void c_ui_pause_menu_multiplayer_waiting::init(mm_ui_draw_context& ui)
{
    c_ui_element_view_container::init(ui);
    c_ui_text_look look = ui_look::title;
    look.alignment = e_ui_anchor::left;
    message_row = &add<c_ui_element_composite_ext>(ui, {}, {size.x, ui_size::row}, e_ui_anchor::centre);
    message = &message_row->add<c_ui_element_text>(ui, {}, {notice_text_width, ui_size::row}, e_ui_anchor::top_left, "",
                                                   look);
    spinner = &message_row->add<c_ui_element_loading_icon>(ui, {}, ui_size::row, e_ui_anchor::top_right);
    quit_button =
        &add<c_ui_element_point_button>(ui, {}, ui_size::button, e_ui_anchor::bottom_left, quit_action, "mainmenu");
    quit_button->set_tooltip(ui, get_localized_text(e_text::quit_to_menu), e_ui_side::above);
    set_open(false, true);
}

void c_ui_pause_menu_multiplayer_waiting::show_notice(mm_ui_draw_context& ui, const mm_string& text, mm_color8 color,
                                                      bool with_spinner, bool can_quit)
{
    message->set_text(ui, text);
    message->set_color(ui, color);
    is_spinning = with_spinner;
    message_row->size.x = message->get_text_width() + (with_spinner ? spinner->size.x + spinner_gap : 0);
    quit_button->set_enabled(ui, can_quit);
    set_open(true, false);
}

void c_ui_pause_menu_multiplayer_waiting::set_content_opacity(mm_ui_draw_context& ui, uint8_t content_opacity)
{
    message->set_visible(ui, content_opacity);
    spinner->set_visible(ui, is_spinning ? content_opacity : 0);
    quit_button->set_visible(ui, quit_button->is_enabled() ? content_opacity : 0);
}
