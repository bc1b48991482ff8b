#include "server/application_state_game.h"

#include "game_states/simulation_state.h"
#include "game_states/spawning_state.h"
#include "platform/input_action.h"
#include "platform/platform.h"
#include "platform/pointer_event.h"
#include "platform/role.h"
#include "render/base/ui.h"
#include "server/character_controls.h"
#include "server/game_state_set.h"

static constexpr int32_t press_action = 1;

static c_game_state_context make_context(const c_session& session)
{
    c_application_state_game& application = session.application;
    return {session.platform, session.application_data, *application.game_states, application.game_to_logic_queue};
}

void c_application_state_game::on_char_input(const c_session& session, uint32_t character)
{
    if (mm_ui_element* const focus = ui->context.focus_element)
        focus->handle_char(ui->context, character);
    else if (game_states->current)
        game_states->current->on_char_input(make_context(session), character);
}

void c_application_state_game::on_key(const c_session& session, int32_t key, int32_t action)
{
    if (g_is_server && !spawning->is_done())
        return;
    mm_ui_element* const focus = ui->context.focus_element;
    if (focus && focus->handle_key(ui->context, key, action))
        return;
    if (game_states->current && game_states->current->on_key(make_context(session), key, action))
        return;
    const std::lock_guard guard(simulation->input_lock);
    map_character_keys(simulation->player_input, key, action == press_action);
}

void c_application_state_game::on_key_repeat(const c_session& session, int32_t key)
{
    mm_ui_element* const focus = ui->context.focus_element;
    if (focus && focus->handle_key_repeat(ui->context, key))
        return;
    if (game_states->current)
        game_states->current->on_key_repeat(make_context(session), key);
    if (mm_ui_element* const now_focused = ui->context.focus_element)
        now_focused->handle_key_repeat(ui->context, key);
}

void c_application_state_game::on_mouse_move(const c_session& session, const mm_pointer_event& pointer, mm_vec2 moved,
                                             int32_t wheel_steps)
{
    if (!ui->handle_mouse_move(pointer.position, moved, wheel_steps) && game_states->current)
        game_states->current->on_mouse_move(make_context(session), pointer, moved.x, moved.y, wheel_steps);
}

void c_application_state_game::on_mouse_button(const c_session& session, const mm_pointer_event& pointer,
                                               int32_t button, int32_t action)
{
    if (!ui->handle_mouse_button(pointer.position, button, action) && game_states->current)
        game_states->current->on_mouse_button(make_context(session), pointer, button, action);
    if (!spawning->is_done())
        return;
    const std::lock_guard guard(simulation->input_lock);
    map_character_mouse_buttons(simulation->player_input, button, action == press_action);
}

void c_application_state_game::on_gamepad_axes(const c_session& session, const mm_joystick_state& gamepad)
{
    const mm_platform_input& devices = session.platform.input;
    const auto& actions = get_input_action_table().actions;
    const mm_vec2 stick = {get_action_axis(devices, actions[action_axis_ui_navigate_x]),
                           get_action_axis(devices, actions[action_axis_ui_navigate_y])};
    if (!ui->handle_gamepad_axes(stick) && game_states->current)
        game_states->current->on_gamepad_axes(make_context(session), gamepad);
    const std::lock_guard guard(simulation->input_lock);
    if (simulation->player_input.active)
        map_character_axes(simulation->player_input, devices);
}

void c_application_state_game::on_gamepad_buttons(const c_session& session, const mm_joystick_state& gamepad,
                                                  int32_t button, int32_t action)
{
    uint32_t flags = 0;
    for (uint32_t i = action_ui_select; i <= action_ui_tab_right; ++i)
    {
        const mm_input_action& bound = get_input_action_table().actions[i];
        if (bound.pad == gamepad.id && bound.pad_button == button)
            flags |= 1 << (i - action_ui_select); // e_ui_gamepad_flag
    }
    if (!ui->handle_gamepad_buttons(flags, gamepad.id, button, action) && game_states->current)
        game_states->current->on_gamepad_buttons(make_context(session), gamepad, button, action);
    const std::lock_guard guard(simulation->input_lock);
    map_character_pad_buttons(simulation->player_input, gamepad.id, button, action == press_action);
}
