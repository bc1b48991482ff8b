// A question to the player, with a tick and a cross. While it's open, controllers stay inside it.
#pragma once

#include "ui/widgets/containers/ui_element_view_container.h"

class c_ui_element_point_button;

// The parts that pages and dialogs have alike. They're as wide as the page, and y is counted from its top.
c_ui_element_text& add_title(c_ui_element_composite_ext& page, mm_ui_draw_context& ui, float y, const mm_string& text);
c_ui_element_rectangle& add_line(c_ui_element_composite_ext& page, mm_ui_draw_context& ui, float y);

// These are placed from the middle of the page's top.
c_ui_element_point_button& add_confirm_button(c_ui_element_composite_ext& page, mm_ui_draw_context& ui,
                                              mm_vec2 position, uint32_t action);
c_ui_element_point_button& add_cancel_button(c_ui_element_composite_ext& page, mm_ui_draw_context& ui, mm_vec2 position,
                                             uint32_t action);

class c_ui_element_confirm_cancel_dialog_basic final : public c_ui_element_view_container
{
public:
    c_ui_element_confirm_cancel_dialog_basic(const mm_string& title, const mm_string& message, uint32_t confirm_action,
                                             uint32_t cancel_action);

    void set_title(mm_ui_draw_context& ui, const mm_string& text, mm_color8 colour);
    void set_message(mm_ui_draw_context& ui, const mm_string& text, mm_color8 colour);
    void set_confirm_tooltip(mm_ui_draw_context& ui, const mm_string& text, const mm_string& icon_name);
    void set_cancel_tooltip(mm_ui_draw_context& ui, const mm_string& text, const mm_string& icon_name);

    void init(mm_ui_draw_context& ui) override;
    void update(mm_ui_draw_context& ui) override;
    // The back button closes it, and still goes on to the owner.
    bool handle_gamepad_button(mm_ui_draw_context& ui, int32_t pad, int32_t button, int32_t action) override;

    bool show_cancel = true; // to be cleared before init, as the next one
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
    c_ui_element_point_button* confirm_button = nullptr; // null when it isn't shown, as the next one
    c_ui_element_point_button* cancel_button = nullptr;
};
