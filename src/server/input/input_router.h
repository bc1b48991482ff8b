// Routes the local player's input: first to the interface, then to the current game state, then to the global actions
// and last to the character.
//
// Runs on the main thread. Keys and buttons lock the world, since they can open menus; other input never waits for it.
#pragma once

#include "foundation/math/vector.h"
#include "game/session.h"

class c_application_state_game;
class c_game_state;
class c_menu_controller;
struct c_input_control;
struct mm_joystick_state;
struct mm_pointer_event;

class c_input_router
{
public:
    c_input_router(c_application_state_game& owner, const c_session& played, c_menu_controller& menu_controller)
        : application(owner), session(played), menus(menu_controller)
    {
    }

    // `action` is 1 for a press and 0 for a release.
    void on_char_input(uint32_t character);
    void on_key(int32_t key, int32_t action);
    void on_key_repeat(int32_t key);
    void on_mouse_move(const mm_pointer_event& pointer, mm_vec2 moved, int32_t wheel_steps);
    void on_mouse_button(const mm_pointer_event& pointer, int32_t button, int32_t action);
    void on_gamepad_axes(const mm_joystick_state& gamepad);
    void on_gamepad_buttons(const mm_joystick_state& gamepad, int32_t button, int32_t action);

    void release_removed_gamepads(); // A removed gamepad keeps its last state and would hold its buttons and sticks.
    void reset_character_input();

private:
    c_game_state* get_input_state() const; // null while the pause menu is open
    void handle_chat_key(int32_t key);
    void go_back_in_menu();
    void notice_ignored_gamepad(bool is_navigating);
    void handle_global_key(int32_t key, int32_t action);
    void handle_global_mouse_button(int32_t button, int32_t action);
    void handle_global_pad_button(int32_t pad, int32_t button, int32_t action);
    void handle_global_press(const c_input_control& control);
    template <class mapper> void update_character_input(mapper map); // skipped while a menu has the controls

    c_application_state_game& application;
    const c_session& session;
    c_menu_controller& menus;
    bool had_gamepad = false;
    bool has_key_opened_chat = false; // The key's own character, which follows, must not be typed.
};
