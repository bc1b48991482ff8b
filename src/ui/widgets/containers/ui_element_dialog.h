// Confirm/cancel dialogs, and the titles, lines and buttons that they share with menu pages.
#pragma once

#include "ui/widgets/containers/ui_element_view_container.h"

class c_ui_element_point_button;

// Add a title or a line as wide as the page; y is measured from its top.
c_ui_element_text& add_title(c_ui_element_composite_ext& page, mm_ui_draw_context& ui, float y, const mm_string& text);
c_ui_element_rectangle& add_line(c_ui_element_composite_ext& page, mm_ui_draw_context& ui, float y);

// Add a button at an offset from the page's top center.
c_ui_element_point_button& add_confirm_button(c_ui_element_composite_ext& page, mm_ui_draw_context& ui,
                                              mm_vec2 position, uint32_t action);
c_ui_element_point_button& add_cancel_button(c_ui_element_composite_ext& page, mm_ui_draw_context& ui, mm_vec2 position,
                                             uint32_t action);

class c_ui_element_confirm_cancel_dialog_basic final : public c_ui_element_view_container
{
public:
    c_ui_element_confirm_cancel_dialog_basic(const mm_string& title, const mm_string& message, uint32_t confirm_action,
                                             uint32_t cancel_action);

    void set_title(mm_ui_draw_context& ui, const mm_string& text, mm_color8 color);
    void set_message(mm_ui_draw_context& ui, const mm_string& text, mm_color8 color);
    void set_subject(mm_ui_draw_context& ui, const mm_string& text); // Shown below the message of the constructor.
    void set_confirm_tooltip(mm_ui_draw_context& ui, const mm_string& text, const mm_string& icon_name);
    void set_cancel_tooltip(mm_ui_draw_context& ui, const mm_string& text, const mm_string& icon_name);

    void init(mm_ui_draw_context& ui) override;
    void update(mm_ui_draw_context& ui) override;
    // Closes the dialog on the back button, without consuming the event.
    bool handle_gamepad_button(mm_ui_draw_context& ui, int32_t pad, int32_t button, int32_t action) override;

    bool show_cancel = true; // Set show_cancel and show_confirm before init.
    bool show_confirm = true;

private:
    void set_content_opacity(mm_ui_draw_context& ui, uint8_t content_opacity) override;
    void fit_to_message();

    const mm_string first_title, first_message;
    const uint32_t confirm_action, cancel_action;
    c_ui_element_text* title_text = nullptr;
    c_ui_element_text* message_text = nullptr;
    c_ui_element_rectangle* top_line = nullptr;
    c_ui_element_rectangle* bottom_line = nullptr;
    c_ui_element_point_button* confirm_button = nullptr; // Each button is null if it isn't shown.
    c_ui_element_point_button* cancel_button = nullptr;
};
