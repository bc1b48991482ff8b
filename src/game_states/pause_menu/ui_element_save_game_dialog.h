// The dialog in which the player names a save.
#pragma once

#include "ui/widgets/containers/ui_element_view_container.h"

class c_ui_element_editbox;

class c_ui_element_save_game_dialog final : public c_ui_element_view_container
{
public:
    c_ui_element_save_game_dialog(uint32_t confirm_action, uint32_t cancel_action);

    void init(mm_ui_draw_context& ui) override;

    c_ui_element_editbox* name_box = nullptr;

private:
    void set_content_opacity(mm_ui_draw_context& ui, uint8_t content_opacity) override;

    const uint32_t confirm_action, cancel_action;
    std::vector<c_ui_element_composite_ext*> parts;
};
