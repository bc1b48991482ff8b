// The panels shown while the character lies in a bed, and while it is incapacitated.
#pragma once

#include "ui/widgets/ui_element_composite_ext.h"

class c_ui_element_capsule;
class c_ui_element_point_button;
class c_ui_element_text;
class c_ui_element_text_icon_button;
class c_ui_element_time_date_panel;

class c_ui_element_sleep_menu final : public c_ui_element_composite_ext
{
public:
    c_ui_element_sleep_menu(uint32_t wake_action, uint32_t sleep_action);

    void set_sleeping(mm_ui_draw_context& ui, bool sleeping); // Enables the button for the other state.
    void set_needs_others(mm_ui_draw_context& ui, bool others_are_awake);
    void update_key_prompt(mm_ui_draw_context& ui);

    void init(mm_ui_draw_context& ui) override;
    void update(mm_ui_draw_context& ui) override;

    c_ui_element_time_date_panel* time_and_date = nullptr;
    c_ui_element_text* sleep_hint = nullptr; // Says how to sleep, and that every player must.
    c_ui_element_point_button *wake_button = nullptr, *sleep_button = nullptr;

private:
    void update_sleep_hint(mm_ui_draw_context& ui);

    const uint32_t wake_action, sleep_action;
    c_ui_element_text* key_prompt = nullptr;
    c_ui_element_capsule* sleep_hint_back = nullptr;
    bool is_sleeping = false, needs_others = false;
};

class c_ui_element_incapacitated_menu final : public c_ui_element_composite_ext
{
public:
    explicit c_ui_element_incapacitated_menu(uint32_t respawn_action);

    void set_timer(mm_ui_draw_context& ui, int32_t seconds); // At 0 the character is dead.

    void init(mm_ui_draw_context& ui) override;
    void update(mm_ui_draw_context& ui) override; // Reads the game settings.

    c_ui_element_text* status = nullptr;

private:
    const uint32_t respawn_action;
    c_ui_element_composite_ext* background = nullptr;
    c_ui_element_text_icon_button *respawn_button = nullptr, *respawn_disabled = nullptr;
    bool is_counting = true;
};
