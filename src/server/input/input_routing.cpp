// Where a player's input goes: to the interface, then to the state shown, then to the actions that work everywhere, and
// last to his character.
#include "server/application/application_state_game.h"

#include "game_states/game_state_set.h"
#include "game_states/pause_menu/pause_menu_actions.h"
#include "game_states/pause_menu/ui_pause_menu_interface.h"
#include "game_states/simulation_state.h"
#include "game_states/spawning_state.h"
#include "platform/application_data.h"
#include "platform/input/input_action.h"
#include "platform/input/key_codes.h"
#include "platform/input/pointer_event.h"
#include "platform/platform.h"
#include "platform/role.h"
#include "render/base/ui/ui.h"
#include "server/input/character_controls.h"

static c_game_state_context make_context(const c_session& session)
{
    c_application_state_game& application = session.application;
    return {session.platform, session.application_data, *application.game_states, application.game_to_logic_queue};
}

c_game_state* c_application_state_game::get_listening_state() const
{
    return pause_menu->is_open() ? nullptr : game_states->current;
}

// ---- Keys ----

void c_application_state_game::on_char_input(const c_session& session, uint32_t character)
{
    if (mm_ui_element* const focus = ui->context.focus_element)
        focus->handle_char(ui->context, character);
    else if (c_game_state* const state = get_listening_state())
        state->on_char_input(make_context(session), character);
}

void c_application_state_game::on_key(const c_session& session, int32_t key, int32_t action)
{
    const mm_ticket_lock world = hold_world();
    if (g_is_server && !spawning->is_done())
        return;
    const bool is_press = action == press_action;
    mm_ui_element* const focus = ui->context.focus_element;
    if (focus && focus->handle_key(ui->context, key, action))
    {
        if (is_press && pause_menu->get_state() == e_pause_menu_state::chat_entry)
            handle_chat_key(session, key);
        return;
    }
    if (c_game_state* const state = get_listening_state(); state && state->on_key(make_context(session), key, action))
        return;
    if (is_press && key == key_escape)
        toggle_pause_menu(session);
    if (session.application_data.join_requested)
        reset_character_input();
    else
        handle_global_key(session, key, action);
}

void c_application_state_game::handle_chat_key(const c_session& session, int32_t key)
{
    if (is_enter_key(key))
        handle_ui_actions(session); // the line has asked to be sent, and the next key is no longer part of it
    else if (key == key_escape)
        end_chat_entry();
}

void c_application_state_game::on_key_repeat(const c_session& session, int32_t key)
{
    mm_ui_element* const focus = ui->context.focus_element;
    if (focus && focus->handle_key_repeat(ui->context, key))
        return;
    if (c_game_state* const state = get_listening_state())
        state->on_key_repeat(make_context(session), key);
    if (mm_ui_element* const now_focused = ui->context.focus_element)
        now_focused->handle_key_repeat(ui->context, key);
}

// ---- The mouse ----

void c_application_state_game::on_mouse_move(const c_session& session, const mm_pointer_event& pointer, mm_vec2 moved,
                                             int32_t wheel_steps)
{
    if (ui->handle_mouse_move(pointer.position, moved, wheel_steps))
        return;
    if (c_game_state* const state = get_listening_state())
        state->on_mouse_move(make_context(session), pointer, moved.x, moved.y, wheel_steps);
}

void c_application_state_game::on_mouse_button(const c_session& session, const mm_pointer_event& pointer,
                                               int32_t button, int32_t action)
{
    const mm_ticket_lock world = hold_world();
    const bool is_handled = ui->handle_mouse_button(pointer.position, button, action);
    if (c_game_state* const state = get_listening_state(); state && !is_handled)
        state->on_mouse_button(make_context(session), pointer, button, action);
    if (simulation->is_world_ready())
        handle_global_mouse_button(session, button, action);
}

// ---- Controllers ----

void c_application_state_game::on_gamepad_axes(const c_session& session, const mm_joystick_state& gamepad)
{
    const mm_platform_input& devices = session.platform.input;
    const auto& actions = get_input_action_table().actions;
    const mm_vec2 stick = {get_action_axis(devices, actions[action_axis_ui_navigate_x]),
                           get_action_axis(devices, actions[action_axis_ui_navigate_y])};
    const bool is_handled = ui->handle_gamepad_axes(stick);
    if (c_game_state* const state = get_listening_state(); state && !is_handled)
        state->on_gamepad_axes(make_context(session), gamepad);
    steer_character(
        [&](c_character_input& input)
        {
            if (input.active)
                map_character_axes(input, devices);
        });
}

static uint32_t get_ui_gamepad_flags(const c_input_control& control)
{
    uint32_t flags = 0;
    for (uint32_t i = action_ui_select; i <= action_ui_tab_right; ++i)
    {
        if (control.is_bound_to(static_cast<e_input_action>(i)))
            flags |= 1 << (i - action_ui_select); // e_ui_gamepad_flag
    }
    return flags;
}

void c_application_state_game::on_gamepad_buttons(const c_session& session, const mm_joystick_state& gamepad,
                                                  int32_t button, int32_t action)
{
    const mm_ticket_lock world = hold_world();
    const uint32_t flags = get_ui_gamepad_flags({.pad = gamepad.id, .pad_button = button});
    const bool is_handled = ui->handle_gamepad_buttons(flags, gamepad.id, button, action);
    if (c_game_state* const state = get_listening_state(); state && !is_handled)
        state->on_gamepad_buttons(make_context(session), gamepad, button, action);

    const e_pause_menu_state page = pause_menu->get_state();
    handle_global_pad_button(session, gamepad.id, button, action);
    const bool was_menu_left_alone = pause_menu->is_open() && pause_menu->get_state() == page;
    if (was_menu_left_alone && !is_handled && action == press_action && flags & ui_gamepad_back)
        go_back_in_menu(session);
}

void c_application_state_game::go_back_in_menu(const c_session& session)
{
    mm_ui_draw_context& context = ui->context;
    if (context.navigation_scope || context.is_text_entry_active)
        return;
    if (pause_menu->get_state() == e_pause_menu_state::main_page)
        toggle_pause_menu(session);
    else
        context.actions.push_back(pause_action_back);
}

// ---- The actions that work everywhere ----

void c_application_state_game::handle_global_press(const c_session& session, const c_input_control& control)
{
    if (control.is_bound_to(action_pause))
        toggle_pause_menu(session);
    if (pause_menu->is_confirming())
        return;
    if (control.is_bound_to(action_photo_mode))
        enter_photo_mode();
    if (control.is_bound_to(action_creative_menu))
        toggle_creative_menu();
    if (control.is_bound_to(action_quick_chat))
        begin_chat_entry();
}

void c_application_state_game::handle_global_key(const c_session& session, int32_t key, int32_t action)
{
    const bool is_press = action == press_action;
    if (is_press)
        handle_global_press(session, {.key = key});
    steer_character([=](c_character_input& input) { map_character_keys(input, key, is_press); });
}

void c_application_state_game::handle_global_mouse_button(const c_session& session, int32_t button, int32_t action)
{
    const bool is_press = action == press_action;
    if (is_press)
        handle_global_press(session, {.mouse_button = button});
    steer_character([=](c_character_input& input) { map_character_mouse_buttons(input, button, is_press); });
}

void c_application_state_game::handle_global_pad_button(const c_session& session, int32_t pad, int32_t button,
                                                        int32_t action)
{
    const bool is_press = action == press_action;
    if (is_press)
        handle_global_press(session, {.pad = pad, .pad_button = button});
    steer_character([=](c_character_input& input) { map_character_pad_buttons(input, pad, button, is_press); });
}

// ---- The character ----

template <class mapper> void c_application_state_game::steer_character(mapper map)
{
    const bool is_blocked = pause_menu->is_open() || simulation->is_character_blocked();
    const std::lock_guard guard(simulation->input_lock);
    c_character_input& input = simulation->player_input;
    if (!is_blocked)
        map(input);
    else if (is_anything_held(input)) // sticks report in every frame, and all of the input is sent after a reset
        input.reset();
}

void c_application_state_game::reset_character_input()
{
    const std::lock_guard guard(simulation->input_lock);
    simulation->player_input.reset();
}
