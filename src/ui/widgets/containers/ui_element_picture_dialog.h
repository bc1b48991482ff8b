// A confirm/cancel dialog that can show the thumbnail of the file it is about. Its owner opens and closes it.
#pragma once

#include "ui/widgets/containers/ui_element_view_container.h"
#include "ui/widgets/display/ui_element_pictures.h"

class c_ui_element_point_button;
class c_ui_element_text;

class c_ui_element_confirm_cancel_dialog final : public c_ui_element_view_container
{
public:
    c_ui_element_confirm_cancel_dialog(const mm_string& title, const mm_string& message, uint32_t confirm_action,
                                       uint32_t cancel_action);

    // Replaces the previous picture and the text below it, which names the file.
    void set_picture(mm_ui_draw_context& ui, const c_ui_image_file& file, const mm_string& caption);

    void init(mm_ui_draw_context& ui) override;

    c_ui_element_text* title_text = nullptr;
    c_ui_element_text* message_text = nullptr;
    c_ui_element_point_button* confirm_button = nullptr;
    c_ui_element_point_button* cancel_button = nullptr;

private:
    void set_content_opacity(mm_ui_draw_context& ui, uint8_t content_opacity) override;
    void stack_parts();

    const mm_string title, message;
    const uint32_t confirm_action, cancel_action;
    c_ui_element_rectangle* top_line = nullptr;
    c_ui_element_rectangle* bottom_line = nullptr;
    c_ui_element_image* picture = nullptr;
    c_ui_element_text* caption_text = nullptr;
};
