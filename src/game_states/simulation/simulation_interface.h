// The element trees of the in-game state. Only a process with a player builds them.
#pragma once

#include "game_states/hud/ui_element_hud_stats.h"
#include "game_states/simulation/developer_panel.h"
#include "network/requests/request.h"
#include "render/base/ui/ui.h"

class c_scene;
class c_ui_button_keypad_input;
class c_ui_creative_menu;
class c_ui_driving_controls;
class c_ui_element_capsule_tooltip;
class c_ui_element_hud_interface;
class c_ui_element_incapacitated_menu;
class c_ui_element_list_container;
class c_ui_element_sleep_menu;
class c_ui_element_text;
class c_ui_emote_wheel;
class c_ui_network_hud;
class c_ui_network_player_list;
class c_ui_photo_mode;
class c_ui_trim;
class c_ui_tutorial_popup_interface;
class c_ui_vehicle_component_data_table;
class mm_ui_element_graphic;
class mm_ui_element_text;
struct interactable_tooltip_data;

class c_simulation_interface
{
public:
    // A key hint in a ring, over something that the hand can grab.
    struct hand_prompt
    {
        mm_ui_element* element = nullptr;
        mm_ui_element_text* text = nullptr;
    };

    c_simulation_interface(mm_platform& platform, mm_resource_manager& resources, const c_application_data& fonts,
                           c_request_queue& requests, float day_fraction);

    void set_interactable_label(const mm_string& text);        // See tooltip_rows.h for the encoding.
    void show_target(const interactable_tooltip_data& target); // Describes what the crosshair is on.
    void hide_target(bool immediately);                        // Hides the tooltip and the crosshair's highlight.
    void show_debug_label(const mm_string& text);              // An empty text hides it.
    void toggle_audio_profilers(const c_scene& scene);         // Shows or hides the two developer panels.

    mm_ui hud_root; // Drawn first, and takes no input.
    c_ui_element_hud_interface* hud = nullptr;

    mm_ui interface_root;
    mm_ui_draw_context& ui = interface_root.context;
    mm_ui_element *crosshair = nullptr, *crosshair_dot = nullptr, *crosshair_highlight = nullptr,
                  *crosshair_ring = nullptr;
    c_ui_element_capsule_tooltip* hover_tooltip = nullptr;
    c_ui_vehicle_component_data_table* hover_data_table = nullptr;
    hand_prompt prompts[2]; // Left and right.
    c_ui_driving_controls* driving_controls = nullptr;
    c_ui_trim* trim_display = nullptr;
    c_ui_photo_mode* photo_mode = nullptr;
    c_ui_emote_wheel* emote_wheel = nullptr;
    c_ui_button_keypad_input* keypad_input = nullptr;
    c_ui_creative_menu* creative_menu = nullptr;
    c_ui_network_hud* network_hud = nullptr;
    c_ui_network_player_list* player_list = nullptr;
    mm_ui_element* info_banner_background = nullptr;
    mm_ui_element_text *info_banner_title = nullptr, *info_banner_text = nullptr;
    c_ui_element_sleep_menu* sleep_menu = nullptr;
    mm_ui_element_graphic* fade_overlay = nullptr;
    c_ui_element_incapacitated_menu* incapacitated_menu = nullptr;
    std::vector<c_ui_tutorial_popup_interface*> popups; // Children of network_hud, so menus cover them.

    c_developer_panel developer_panel;

private:
    void add_crosshair();
    hand_prompt add_prompt(const char* text);

    c_ui_element_list_container* tooltip_content = nullptr;
    c_ui_element_hud_stats::stat_bar *target_warmth = nullptr, *target_health = nullptr;
    mm_string interactable_label;                      // What hover_data_table shows.
    std::vector<const mm_ui_element*> audio_profilers; // Empty while they are hidden.
    mm_ui_element* debug_label_background = nullptr;
    c_ui_element_text* debug_label = nullptr;
};
