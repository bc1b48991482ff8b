#include "ui/widgets/containers/ui_element_picture_dialog.h"

#include "ui/widgets/containers/ui_element_dialog.h"
#include "ui/widgets/controls/ui_element_buttons.h"
#include "ui/widgets/ui_style.h"

static constexpr float picture_dialog_margin = 0.1f; // To the lines above and below the content.

c_ui_element_confirm_cancel_dialog::c_ui_element_confirm_cancel_dialog(const mm_string& title, const mm_string& message,
                                                                       uint32_t confirm_action, uint32_t cancel_action)
    : c_ui_element_view_container({}, {0.8f, 0}, e_ui_anchor::centre),
      title(title),
      message(message),
      confirm_action(confirm_action),
      cancel_action(cancel_action)
{
}

void c_ui_element_confirm_cancel_dialog::init(mm_ui_draw_context& ui)
{
    c_ui_element_view_container::init(ui);
    closed_offset = {0, -ui_size::button};
    escape_action = cancel_action;
    set_open(false, true);
    title_text = &add_title(*this, ui, 0, title);
    top_line = &add_line(*this, ui, -ui_size::below_title);
    message_text =
        &add<c_ui_element_text>(ui, {0, -ui_size::below_title - picture_dialog_margin}, {size.x, ui_size::row},
                                e_ui_anchor::top_left, message, ui_look::plain(e_ui_anchor::left));
    caption_text =
        &add<c_ui_element_text>(ui, {}, {size.x, 0}, e_ui_anchor::top_left, "", ui_look::wrapped(e_ui_anchor::centre));
    bottom_line = &add_line(*this, ui, 0);
    cancel_button = &add_cancel_button(*this, ui, {-0.21f, 0}, cancel_action);
    confirm_button = &add_confirm_button(*this, ui, {0.14f, 0}, confirm_action);
    stack_parts();
}

void c_ui_element_confirm_cancel_dialog::set_picture(mm_ui_draw_context& ui, const c_ui_image_file& file,
                                                     const mm_string& caption)
{
    if (picture)
        remove_child(ui, *picture);
    picture = &add<c_ui_element_image>(ui, {}, {0.4f, 0.4f}, e_ui_anchor::top, ui_color::pure_white, file);
    caption_text->set_text(ui, caption);
    stack_parts();
}

void c_ui_element_confirm_cancel_dialog::stack_parts()
{
    float y = message_text->position.y - message_text->size.y;
    if (picture)
    {
        picture->position.y = y - 2 * ui_size::gap;
        y = picture->position.y - picture->size.y;
        if (!caption_text->text.empty())
        {
            caption_text->position.y = y - ui_size::gap;
            y = caption_text->position.y - caption_text->size.y;
        }
    }
    bottom_line->position.y = y - picture_dialog_margin;
    cancel_button->position.y = confirm_button->position.y = bottom_line->position.y - ui_size::gap;
    size.y = ui_size::button - cancel_button->position.y;
}

void c_ui_element_confirm_cancel_dialog::set_content_opacity(mm_ui_draw_context& ui, uint8_t content_opacity)
{
    set_all_visible(
        ui, content_opacity,
        {title_text, message_text, top_line, bottom_line, confirm_button, cancel_button, picture, caption_text});
}
