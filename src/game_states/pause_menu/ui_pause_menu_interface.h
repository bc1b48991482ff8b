// The pause menu and the chat, drawn over the current game state. It shows one page at a time, and the application
// state handles the actions that its buttons post.
#pragma once

#include "ui/widgets/containers/ui_element_clip_container.h"

class c_ui_element_background;
class c_ui_element_chat_box;
class c_ui_element_confirm_cancel_dialog_basic;
class c_ui_element_save_game_dialog;
class c_ui_main_menu_load_game_view;
class c_ui_main_menu_settings_view;
class c_ui_pause_menu_main_panel;
class mm_file_system;

enum class e_pause_menu_state : int32_t
{
    closed = 0,
    main_page = 1,
    save_name = 2,
    load_game = 3,
    settings = 4,
    confirm_delete_save = 5,
    confirm_quit = 6,
    confirm_unsaved_progress = 7,
    confirm_addon_editor = 8,
    chat_entry = 9, // Does not dim the world.
    confirm_open_save = 10
};

class c_ui_pause_menu_interface final : public c_ui_element_clip_container
{
public:
    static constexpr uint32_t chat_shown_updates = 300;
    static constexpr uint32_t chat_fade_updates = 60; // The fade takes the last part of chat_shown_updates.

    explicit c_ui_pause_menu_interface(mm_file_system& files); // Fills its parent.

    e_pause_menu_state get_state() const { return state; }
    bool is_open() const { return state != e_pause_menu_state::closed; }
    bool is_confirming() const; // True while a confirmation dialog is open.
    void set_state(mm_ui_draw_context& ui, e_pause_menu_state new_state);

    void init(mm_ui_draw_context& ui) override;
    void update(mm_ui_draw_context& ui) override;
    mm_ui_element* find_element_at(mm_vec2 point) override;

    uint32_t chat_fade_timer = 0; // Updates until the chat is hidden.
    float controls_top = 0;       // Of the list of a seat's controls, which is in the chat's corner.
    c_ui_pause_menu_main_panel* main_panel = nullptr;
    c_ui_element_save_game_dialog* save_dialog = nullptr;
    c_ui_element_chat_box* chat_box = nullptr;
    c_ui_main_menu_load_game_view* load_view = nullptr;
    c_ui_main_menu_settings_view* settings_view = nullptr;

private:
    void add_confirmations(mm_ui_draw_context& ui);
    void fade_chat(mm_ui_draw_context& ui);

    mm_file_system& files;
    e_pause_menu_state state = e_pause_menu_state::closed;
    c_ui_element_background* background = nullptr;
    c_ui_element_confirm_cancel_dialog_basic* quit_confirmation = nullptr;
    c_ui_element_confirm_cancel_dialog_basic* unsaved_confirmation = nullptr;
    c_ui_element_confirm_cancel_dialog_basic* addon_editor_confirmation = nullptr;
    c_ui_element_confirm_cancel_dialog_basic* delete_confirmation = nullptr;
    c_ui_element_confirm_cancel_dialog_basic* open_confirmation = nullptr;
};
