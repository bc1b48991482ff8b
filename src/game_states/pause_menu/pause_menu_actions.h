// Action ids that the pause menu posts. They are only meaningful in the application state's interface root.
#pragma once

#include <cstdint>

enum e_pause_menu_action : uint32_t
{
    pause_action_resume = 1,
    pause_action_save = 2,
    pause_action_confirm_save = 3,
    pause_action_delete_save = 4,
    pause_action_confirm_delete_save = 5,
    pause_action_load = 6,
    pause_action_open_save = 7,
    pause_action_photo_mode = 8,
    pause_action_custom_menu = 9,
    pause_action_back = 10,
    pause_action_confirm_quit = 11,
    pause_action_quit = 12,
    pause_action_save_and_quit = 13,
    pause_action_settings = 15,
    pause_action_apply_settings = 17,
    pause_action_send_chat = 21,
    pause_action_report_bug = 22,
    pause_action_community = 23,
    pause_action_workshop = 24,
    pause_action_addon_editor = 25,
    pause_action_confirm_addon_editor = 26,
    pause_action_tutorials = 27,
    pause_action_store = 28,
    pause_action_confirm_open_save = 29
};
