#include "server/input/input_router.h"

#include "game_states/game_state_set.h"
#include "game_states/pause_menu/pause_menu_actions.h"
#include "game_states/pause_menu/ui_pause_menu_interface.h"
#include "game_states/simulation/simulation_state.h"
#include "game_states/spawning_state.h"
#include "platform/application_data.h"
#include "platform/input/input_action.h"
#include "platform/input/key_codes.h"
#include "platform/input/pointer_event.h"
#include "platform/platform.h"
#include "platform/role.h"
#include "render/base/ui/ui.h"
#include "server/application/application_state_game.h"
#include "server/input/character_controls.h"
#include "server/input/menu_controller.h"
#include "ui/screens/map/mission_map.h"

#include <algorithm>
#include <functional>
#include <utility>

c_game_state* c_input_router::get_input_state() const
{
    return menus.pause_menu->is_open() ? nullptr : application.game_states->current;
}

// ---- Keys ----

void c_input_router::on_char_input(uint32_t character)
{
    if (has_key_opened_chat || menus.ui->handle_char(character))
        return;
    if (c_game_state* const state = get_input_state())
        state->on_char_input(application.get_state_context(), character);
}

void c_input_router::on_key(int32_t key, int32_t action)
{
    if (action == press_action)
        g_is_gamepad_used = false;
    has_key_opened_chat = false;
    const mm_ticket_lock world = application.lock_world();
    if (g_is_server && !application.spawning->is_done())
        return;
    const bool is_press = action == press_action;
    if (menus.ui->handle_key(key, action))
    {
        if (is_press && menus.pause_menu->get_state() == e_pause_menu_state::chat_entry)
            handle_chat_key(key);
        return;
    }
    if (c_game_state* const state = get_input_state();
        state && state->on_key(application.get_state_context(), key, action))
        return;
    if (is_press && key == key_escape)
        menus.toggle_pause_menu();
    if (session.application_data.join_requested)
        reset_character_input();
    else
        handle_global_key(key, action);
}

void c_input_router::handle_chat_key(int32_t key)
{
    if (is_enter_key(key))
        menus.handle_ui_actions(); // send the line now, so the next key isn't added to it
    else if (key == key_escape)
        menus.end_chat_entry();
}

void c_input_router::on_key_repeat(int32_t key)
{
    if (menus.ui->handle_key_repeat(key))
        return;
    if (c_game_state* const state = get_input_state())
        state->on_key_repeat(application.get_state_context(), key);
    menus.ui->handle_key_repeat(key); // The state may have opened a menu's edit box.
}

// ---- The mouse ----

void c_input_router::on_mouse_move(const mm_pointer_event& pointer, mm_vec2 moved, int32_t wheel_steps)
{
    if (vec2_length_squared(moved) > 0 || wheel_steps != 0)
        g_is_gamepad_used = false;
    if (menus.ui->handle_mouse_move(pointer.position, moved, wheel_steps) ||
        menus.mission_map->handle_mouse_move(pointer.position, moved, wheel_steps))
        return;
    if (c_game_state* const state = get_input_state())
        state->on_mouse_move(application.get_state_context(), pointer, moved.x, moved.y, wheel_steps);
}

void c_input_router::on_mouse_button(const mm_pointer_event& pointer, int32_t button, int32_t action)
{
    if (action == press_action)
        g_is_gamepad_used = false;
    const mm_ticket_lock world = application.lock_world();
    const bool is_handled = menus.ui->handle_mouse_button(pointer.position, button, action) ||
                            menus.mission_map->handle_mouse_button(pointer.position, button, action);
    if (c_game_state* const state = get_input_state(); state && !is_handled)
        state->on_mouse_button(application.get_state_context(), pointer, button, action);
    // A button may have been pressed before the map opened.
    if (application.simulation->is_world_ready() || action != press_action)
        handle_global_mouse_button(button, action);
}

// ---- Controllers ----

void c_input_router::on_gamepad_axes(const mm_joystick_state& gamepad)
{
    const mm_platform_input& devices = session.platform.input;
    const auto& actions = get_input_action_table().actions;
    const mm_vec2 stick = {get_action_axis(devices, actions[action_axis_ui_navigate_x]),
                           get_action_axis(devices, actions[action_axis_ui_navigate_y])};
    const auto get_stick = [&](e_input_action x, e_input_action y) {
        return mm_vec2{get_action_axis(devices, actions[x]), get_action_axis(devices, actions[y])};
    };
    const mm_vec2 view_stick = get_stick(action_axis_view_x, action_axis_view_y);
    const auto is_deflected = [](mm_vec2 position)
    {
        constexpr float min_deflection = 0.5f;
        return vec2_length_squared(position) > min_deflection * min_deflection;
    };
    if (is_deflected(stick) || is_deflected(view_stick))
    {
        g_is_gamepad_used = true;
        notice_ignored_gamepad(/*is_navigating*/ !is_deflected(view_stick));
    }
    menus.ui->set_scroll_stick(view_stick.y);
    const bool is_handled =
        menus.ui->handle_gamepad_axes(stick) ||
        menus.mission_map->handle_gamepad_axes(get_stick(action_axis_move_x, action_axis_move_y), view_stick);
    if (c_game_state* const state = get_input_state(); state && !is_handled)
        state->on_gamepad_axes(application.get_state_context(), gamepad);
    update_character_input(
        [&](c_character_input& input)
        {
            if (input.active)
                map_character_axes(input, devices, application.simulation->is_free_view_held(),
                                   /*only_releases*/ !application.simulation->is_world_ready());
        });
}

void c_input_router::on_gamepad_buttons(const mm_joystick_state& gamepad, int32_t button, int32_t action)
{
    if (action == press_action)
        g_is_gamepad_used = true;
    const mm_ticket_lock world = application.lock_world();
    const uint32_t flags = c_input_control{.pad = gamepad.id, .pad_button = button}.get_ui_gamepad_flags();
    const bool is_handled = menus.ui->handle_gamepad_buttons(flags, gamepad.id, button, action) ||
                            menus.mission_map->handle_gamepad_buttons(gamepad.id, button, action);
    if (c_game_state* const state = get_input_state(); state && !is_handled)
        state->on_gamepad_buttons(application.get_state_context(), gamepad, button, action);

    const e_pause_menu_state page = menus.pause_menu->get_state();
    handle_global_pad_button(gamepad.id, button, action);
    const bool was_menu_left_alone = menus.pause_menu->is_open() && menus.pause_menu->get_state() == page;
    if (was_menu_left_alone && !is_handled && action == press_action && flags & ui_gamepad_back)
        go_back_in_menu();
    if (action == press_action && !(flags & ui_gamepad_back))
        notice_ignored_gamepad(/*is_navigating*/ flags != 0);
}

// A gamepad works the vehicle editor's panels, but no tools. The addon editor has no gamepad controls but Back.
void c_input_router::notice_ignored_gamepad(bool is_navigating)
{
    const e_game_state state = application.game_states->current_index;
    if (((state == e_game_state::vehicle_editor && !is_navigating) || state == e_game_state::mission_editor) &&
        !menus.pause_menu->is_open())
        menus.show_gamepad_notice();
}

void c_input_router::release_removed_gamepads()
{
    const bool has_gamepad = std::ranges::any_of(session.platform.input.joysticks, &mm_joystick_state::present);
    if (std::exchange(had_gamepad, has_gamepad) && !has_gamepad)
        g_is_gamepad_used = false;
    for (mm_joystick_state& gamepad : session.platform.input.joysticks)
    {
        const auto is_off_center = [](float axis) { return axis != 0; };
        if (gamepad.present || (std::ranges::none_of(gamepad.axes, is_off_center) &&
                                std::ranges::none_of(gamepad.buttons, std::identity())))
            continue;
        for (size_t button = 0; button < gamepad.buttons.size(); ++button)
            if (std::exchange(gamepad.buttons[button], false))
                on_gamepad_buttons(gamepad, static_cast<int32_t>(button), 0);
        gamepad.axes = {};
        on_gamepad_axes(gamepad);
    }
}

void c_input_router::go_back_in_menu()
{
    mm_ui_draw_context& context = menus.ui->context;
    if (context.navigation_scope || context.is_text_entry_active)
        return;
    if (menus.pause_menu->get_state() == e_pause_menu_state::main_page)
        menus.toggle_pause_menu();
    else if (menus.pause_menu->get_state() == e_pause_menu_state::chat_entry)
        menus.end_chat_entry();
    else
        context.actions.push_back(pause_action_back);
}

// ---- Global actions ----

void c_input_router::handle_global_press(const c_input_control& control)
{
    if (control.is_bound_to(action_pause))
        menus.toggle_pause_menu();
    if (menus.pause_menu->is_confirming())
        return;
    if (control.is_bound_to(action_photo_mode))
        menus.enter_photo_mode();
    if (control.is_bound_to(action_creative_menu))
        menus.toggle_creative_menu();
    if (control.is_bound_to(action_quick_chat))
        menus.begin_chat_entry();
}

void c_input_router::handle_global_key(int32_t key, int32_t action)
{
    const bool is_press = action == press_action;
    if (is_press)
    {
        handle_global_press({.key = key});
        has_key_opened_chat = menus.pause_menu->get_state() == e_pause_menu_state::chat_entry;
    }
    if (!is_press || application.simulation->is_world_ready())
        update_character_input([=](c_character_input& input) { map_character_keys(input, key, is_press); });
}

void c_input_router::handle_global_mouse_button(int32_t button, int32_t action)
{
    const bool is_press = action == press_action;
    if (is_press)
        handle_global_press({.mouse_button = button});
    update_character_input([=](c_character_input& input) { map_character_mouse_buttons(input, button, is_press); });
}

void c_input_router::handle_global_pad_button(int32_t pad, int32_t button, int32_t action)
{
    const bool is_press = action == press_action;
    if (is_press)
        handle_global_press({.pad = pad, .pad_button = button});
    if (!is_press || application.simulation->is_world_ready())
        update_character_input([=](c_character_input& input)
                               { map_character_pad_buttons(input, pad, button, is_press); });
}

// ---- The character. While the map is open, it keeps what the player holds, but nothing new can be pressed ----

template <class mapper> void c_input_router::update_character_input(mapper map)
{
    const bool is_blocked = menus.pause_menu->is_open() || application.simulation->is_character_blocked() ||
                            is_editor(application.game_states->current_index);
    const std::lock_guard guard(application.simulation->input_lock);
    c_character_input& input = application.simulation->player_input;
    if (is_blocked)
    {
        if (is_anything_held(input)) // avoids a reset, which resends all input, in every frame
            input.reset();
        return;
    }
    map(input);
}

void c_input_router::reset_character_input()
{
    const std::lock_guard guard(application.simulation->input_lock);
    application.simulation->player_input.reset();
}
