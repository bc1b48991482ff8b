// The panel of the world's rules, time, weather and hazards.
//
// The controls show the game settings, so hold the world lock while it is updated or receives clicks. Rules, overrides
// and sliders send their own requests; the buttons post e_simulation_action ids.
#pragma once

#include "foundation/string.h"
#include "network/requests/request.h"
#include "ui/selection/ui_element_selector.h"
#include "ui/widgets/controls/ui_element_sliders.h"

class c_ui_element_background;
class c_ui_element_checkbox;
class c_ui_element_confirm_cancel_dialog_basic;
class c_ui_element_text_icon_button;

class c_ui_creative_menu final : public c_ui_element_composite_ext
{
public:
    struct rule
    {
        bool* setting;
        c_ui_element_checkbox* checkbox;
    };

    c_ui_creative_menu(c_request_queue& requests, float day_fraction);

    // The strengths run from 0 to 1, and the direction from -pi to pi.
    void set_weather_values(mm_ui_draw_context& ui, float fog, float rain, float wind, float wind_direction);
    void set_time_values(mm_ui_draw_context& ui, float fraction);
    void set_hazards(bool has_tsunami, bool has_whirlpool, bool has_tornado); // Swaps spawn and cancel buttons.
    void show_clear_question(bool is_shown); // Asks whether to remove the vehicles of all players.
    void post_settings_sync();
    void send_released_sliders(); // Also call it when the menu closes, since that releases a held slider.

    void init(mm_ui_draw_context& ui) override;
    void update(mm_ui_draw_context& ui) override;
    mm_ui_element* find_element_at(mm_vec2 point) override;

    bool is_administrator = false; // The local player may change the rules despite the host lock.
    bool can_start_wave = true;    // Only one tsunami or whirlpool exists at a time, and it takes 30 s to fade.
    std::vector<rule> rules;       // The first is the host lock.
    c_ui_element_slider *fog_slider = nullptr, *rain_slider = nullptr, *wind_slider = nullptr;

private:
    struct override_switch
    {
        c_ui_element_selector<bool>* selector = nullptr;
        bool shown = false; // What the selector was last set to.
    };

    void add_environment_controls(mm_ui_draw_context& ui, mm_vec2 place);
    void add_rules(mm_ui_draw_context& ui, mm_vec2 place);
    void add_buttons(mm_ui_draw_context& ui, mm_vec2 place);
    void add_label(mm_ui_draw_context& ui, mm_vec2 place, const mm_string& text, const c_ui_text_look& look);
    void add_rule(mm_ui_draw_context& ui, mm_vec2 place, float side, bool& setting);
    void note_held_handles();
    template <class request>
    void update_override(mm_ui_draw_context& ui, override_switch& control, bool setting, const char* obstacle);

    c_request_queue& requests;
    const float day_fraction;
    override_switch time_override, weather_override, wind_override;
    c_ui_element_slider *current_time_slider = nullptr, *day_length_slider = nullptr, *wind_direction_slider = nullptr;
    c_ui_element_slider_min_max* daylight_slider = nullptr;
    std::vector<const c_slider_handle*> moved_handles; // Held since their value was last sent.
    std::vector<c_ui_element_text_icon_button*> buttons;
    std::vector<mm_ui_element*> weapon_parts; // Hidden without that content. A client learns of it when it joins.
    mm_ui_element* hazard_pairs[3][2] = {};   // Spawn and cancel, for the tsunami, the whirlpool and the tornado.
    c_ui_element_background* question_background = nullptr;
    c_ui_element_confirm_cancel_dialog_basic* clear_question = nullptr;
};
