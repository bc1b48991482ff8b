#include "ui/widgets/containers/ui_element_dialog.h"

#include "platform/input/key_codes.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "render/base/ui/ui.h"
#include "ui/widgets/controls/ui_element_buttons.h"
#include "ui/widgets/display/ui_element_shapes.h"

static constexpr float dialog_width = 0.8f;
static constexpr float message_margin = 0.1f; // To the lines above and below the message.
static constexpr float above_buttons = 0.025f;

c_ui_element_text& add_title(c_ui_element_composite_ext& page, mm_ui_draw_context& ui, float y, const mm_string& text)
{
    return page.add<c_ui_element_text>(ui, {0, y}, {page.size.x, ui_size::button}, e_ui_anchor::top_left, text,
                                       ui_look::title);
}

c_ui_element_rectangle& add_line(c_ui_element_composite_ext& page, mm_ui_draw_context& ui, float y)
{
    return page.add<c_ui_element_rectangle>(ui, {0, y}, {page.size.x, ui_size::line}, e_ui_anchor::top_left,
                                            ui_color::dark);
}

static c_ui_element_point_button& add_answer(c_ui_element_composite_ext& page, mm_ui_draw_context& ui, mm_vec2 position,
                                             uint32_t action, const char* icon_name, e_text text_id)
{
    auto& button =
        page.add<c_ui_element_point_button>(ui, position, ui_size::button, e_ui_anchor::top, action, icon_name);
    button.set_tooltip(ui, get_localized_text(text_id), e_ui_side::below);
    return button;
}

c_ui_element_point_button& add_confirm_button(c_ui_element_composite_ext& page, mm_ui_draw_context& ui,
                                              mm_vec2 position, uint32_t action)
{
    return add_answer(page, ui, position, action, "action_tick", e_text::confirm);
}

c_ui_element_point_button& add_cancel_button(c_ui_element_composite_ext& page, mm_ui_draw_context& ui, mm_vec2 position,
                                             uint32_t action)
{
    return add_answer(page, ui, position, action, "action_cross", e_text::cancel);
}

c_ui_element_confirm_cancel_dialog_basic::c_ui_element_confirm_cancel_dialog_basic(const mm_string& title,
                                                                                   const mm_string& message,
                                                                                   uint32_t confirm_action,
                                                                                   uint32_t cancel_action)
    : c_ui_element_view_container({}, {dialog_width, 0}, e_ui_anchor::centre),
      first_title(title),
      first_message(message),
      confirm_action(confirm_action),
      cancel_action(cancel_action)
{
}

void c_ui_element_confirm_cancel_dialog_basic::init(mm_ui_draw_context& ui)
{
    constexpr float cancel_x = -0.21f, confirm_x = 0.14f; // Used when both buttons are shown.
    c_ui_element_view_container::init(ui);
    closed_offset = {0, -ui_size::button};
    escape_action = show_cancel ? cancel_action : confirm_action;
    set_open(false, true);

    title_text = &add_title(*this, ui, 0, first_title);
    top_line = &add_line(*this, ui, -ui_size::below_title);
    message_text = &add<c_ui_element_text>(ui, {0, -ui_size::below_title - message_margin}, {size.x, ui_size::row},
                                           e_ui_anchor::top_left, first_message, ui_look::wrapped(e_ui_anchor::left));
    bottom_line = &add_line(*this, ui, 0);
    if (show_cancel)
        cancel_button = &add_cancel_button(*this, ui, {show_confirm ? cancel_x : 0, 0}, cancel_action);
    if (show_confirm)
        confirm_button = &add_confirm_button(*this, ui, {show_cancel ? confirm_x : 0, 0}, confirm_action);
    fit_to_message();
}

void c_ui_element_confirm_cancel_dialog_basic::fit_to_message()
{
    bottom_line->position.y = message_text->position.y - message_text->size.y - message_margin;
    const float y = bottom_line->position.y - above_buttons;
    for (c_ui_element_point_button* const button : {cancel_button, confirm_button})
    {
        if (button)
            button->position.y = y;
    }
    size.y = -y + (cancel_button || confirm_button ? ui_size::button : 0);
}

void c_ui_element_confirm_cancel_dialog_basic::set_title(mm_ui_draw_context& ui, const mm_string& text, mm_color8 color)
{
    title_text->set_text(ui, text);
    title_text->set_color(ui, color);
}

void c_ui_element_confirm_cancel_dialog_basic::set_message(mm_ui_draw_context& ui, const mm_string& text,
                                                           mm_color8 color)
{
    message_text->set_text(ui, text);
    message_text->set_color(ui, color);
    fit_to_message();
}

void c_ui_element_confirm_cancel_dialog_basic::set_subject(mm_ui_draw_context& ui, const mm_string& text)
{
    set_message(ui, first_message + (text.empty() ? "" : "\n\n") + text, message_text->look.color);
}

static void rename_answer(c_ui_element_point_button* button, mm_ui_draw_context& ui, const mm_string& text,
                          const mm_string& icon_name)
{
    if (!button)
        return;
    button->set_tooltip(ui, text, e_ui_side::below);
    button->set_icon(ui, icon_name);
}

void c_ui_element_confirm_cancel_dialog_basic::set_confirm_tooltip(mm_ui_draw_context& ui, const mm_string& text,
                                                                   const mm_string& icon_name)
{
    rename_answer(confirm_button, ui, text, icon_name);
}

void c_ui_element_confirm_cancel_dialog_basic::set_cancel_tooltip(mm_ui_draw_context& ui, const mm_string& text,
                                                                  const mm_string& icon_name)
{
    rename_answer(cancel_button, ui, text, icon_name);
}

void c_ui_element_confirm_cancel_dialog_basic::update(mm_ui_draw_context& ui)
{
    c_ui_element_view_container::update(ui);
    if (is_open())
        ui.navigation_scope = this;
    else if (ui.navigation_scope == this)
        ui.navigation_scope = nullptr;
}

bool c_ui_element_confirm_cancel_dialog_basic::handle_gamepad_button(mm_ui_draw_context& ui, int32_t pad,
                                                                     int32_t button, int32_t action)
{
    if (is_open() && ui.navigation_scope == this && action == press_action && ui.gamepad_flags & ui_gamepad_back)
    {
        set_open(false, false);
        ui.navigation_scope = nullptr;
    }
    return false;
}

void c_ui_element_confirm_cancel_dialog_basic::set_content_opacity(mm_ui_draw_context& ui, uint8_t content_opacity)
{
    set_all_visible(ui, content_opacity,
                    {title_text, message_text, top_line, bottom_line, confirm_button, cancel_button});
}
