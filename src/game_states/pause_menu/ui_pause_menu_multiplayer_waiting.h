// The full-screen notice shown while a client waits for its server or has lost the connection.
#pragma once

#include "ui/widgets/containers/ui_element_view_container.h"

class c_ui_element_loading_icon;
class c_ui_element_point_button;

class c_ui_pause_menu_multiplayer_waiting final : public c_ui_element_view_container
{
public:
    explicit c_ui_pause_menu_multiplayer_waiting(uint32_t quit_action);

    void show_notice(mm_ui_draw_context& ui, const mm_string& text, mm_color8 color, bool with_spinner, bool can_quit);
    bool has_spinner() const { return is_spinning; }

    void init(mm_ui_draw_context& ui) override;

private:
    void set_content_opacity(mm_ui_draw_context& ui, uint8_t content_opacity) override;

    const uint32_t quit_action;
    bool is_spinning = false;
    c_ui_element_composite_ext* message_row = nullptr;
    c_ui_element_text* message = nullptr;
    c_ui_element_loading_icon* spinner = nullptr;
    c_ui_element_point_button* quit_button = nullptr;
};
