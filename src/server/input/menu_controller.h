// The application's own interface: opens and closes the pause menu, the chat, photo mode and the creative menu, and
// carries out the menu's actions.
//
// Runs on the main thread.
#pragma once

#include <memory>

#include "foundation/string.h"
#include "game/session.h"

class c_application_state_game;
class c_component_pictures;
class c_mission_map;
class c_ui_element_text;
class c_ui_pause_menu_interface;
class mm_ui;
class mm_ui_element;

class c_menu_controller
{
public:
    c_menu_controller(c_application_state_game& owner, const c_session& shown);
    ~c_menu_controller();

    void create_interface();
    void release_interface();
    void update_interface(uint32_t now_ms); // also carries out the queued actions

    bool can_enter_photo_mode() const;
    bool can_open_creative_menu() const;
    bool can_open_creative_menu_as_host(const mm_network_api& network) const;

    void toggle_pause_menu();    // closes the map, photo mode or the creative menu instead if one is open
    void enter_photo_mode();     // does nothing if it isn't available
    void toggle_creative_menu(); // does nothing if it isn't available
    void begin_chat_entry();
    mm_string end_chat_entry();   // returns the typed line
    void show_new_chat_message(); // waits until no other screen hides the chat
    void hide_chat();             // in an editor; messages that are still shown return afterwards
    void show_gamepad_notice();   // when an editor ignores what the gamepad does
    void handle_ui_actions();

    std::unique_ptr<mm_ui> ui;                       // null on a dedicated server
    c_ui_pause_menu_interface* pause_menu = nullptr; // owned by `ui`
    std::unique_ptr<c_mission_map> mission_map;      // null on a dedicated server
    std::unique_ptr<c_component_pictures> pictures;  // of the research page

private:
    bool can_open_overlay() const; // the condition shared by photo mode and the creative menu
    void hold_hidden_messages();   // new chat lines and notifications wait until the player can see them
    void refresh_pause_menu_entries(const mm_network_api& network);
    void open_pause_menu(const mm_network_api& network);
    void close_pause_menu();
    void close_map();
    void handle_ui_action(uint32_t action);
    void apply_settings();
    void update_map(uint32_t now_ms);
    void take_save_name(); // copies the dialog's name for the next save
    void save_and_quit();

    c_application_state_game& application;
    const c_session& session;
    mm_ui_element* version_label = nullptr;      // owned by `ui`
    c_ui_element_text* gamepad_notice = nullptr; // likewise
    uint32_t gamepad_notice_frames = 0;          // until it disappears
    bool has_unseen_chat = false;
};
