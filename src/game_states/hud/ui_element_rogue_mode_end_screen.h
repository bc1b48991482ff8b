// The screen that fades in when the player dies in rogue mode, with a button to quit.
#pragma once

#include "ui/widgets/ui_element_composite_ext.h"

class c_ui_element_rogue_mode_end_screen final : public c_ui_element_composite_ext
{
public:
    static constexpr uint32_t fade_updates = 180;

    explicit c_ui_element_rogue_mode_end_screen(uint32_t quit_action);

    void init(mm_ui_draw_context& ui) override;
    void update(mm_ui_draw_context& ui) override;
    void set_visible(mm_ui_draw_context& ui, uint8_t opacity) override;

    bool shown = false;

private:
    const uint32_t quit_action;
    uint32_t fade = 0; // 0 to fade_updates.
    c_ui_element_composite_ext* backdrop = nullptr;
    c_ui_element_composite_ext* title = nullptr;
    c_ui_element_composite_ext* button = nullptr;
};
