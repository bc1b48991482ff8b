// The in-game state's input. The interfaces get each event first, and the camera and the logic get the rest.
#include "game_states/hud/ui_button_keypad_input.h"
#include "game_states/hud/ui_element_hud_interface.h"
#include "game_states/hud/ui_element_inventory_bar.h"
#include "game_states/hud/ui_network_hud.h"
#include "game_states/simulation/simulation_actions.h"
#include "game_states/simulation/simulation_interface.h"
#include "game_states/simulation/simulation_state.h"
#include "network/network_api.h"
#include "network/requests/player_requests.h"
#include "platform/application_data.h"
#include "platform/input/input_control.h"
#include "platform/input/key_codes.h"
#include "platform/input/pointer_event.h"
#include "platform/platform.h"
#include "platform/role.h"
#include "scene/events/game_to_logic_events.h"
#include "serialisation/game_settings.h"
#include "ui/widgets/containers/ui_element_scroll_container.h"
#include "ui/widgets/panels/ui_driving_controls.h"
#include "ui/widgets/panels/ui_emote_wheel.h"
#include "vehicle/body/mesh/vehicle_body_drawing.h"

static constexpr int32_t audio_profiler_key = 48, debug_view_key = 49; // F1 and F2
static constexpr int32_t right_mouse_button = 1, middle_mouse_button = 2;

static mm_vec2 remove_dead_zone(mm_vec2 stick)
{
    constexpr float dead_zone = 0.3f;
    const float length = std::hypot(stick.x, stick.y);
    return length <= dead_zone ? mm_vec2() : stick * (std::min((length - dead_zone) / (1 - dead_zone), 1.0f) / length);
}

bool c_game_state_simulation::is_gameplay_input_enabled() const
{
    return interface && (photo_mode_active ? secondary_mouse_held : !in_bed) && is_world_ready() &&
           !interface->developer_panel.is_shown() && !interface->keypad_input->is_open() && !death_screen_active &&
           !creative_menu_visible;
}

bool c_game_state_simulation::on_char_input(const c_game_state_context& context, uint32_t character)
{
    return interface->developer_panel.root.handle_char(character) || interface->interface_root.handle_char(character);
}

// While a keypad is open, no key acts in the world, also if the player has clicked beside its boxes.
bool c_game_state_simulation::handle_keypad_key(const c_game_state_context& context, int32_t key, int32_t action)
{
    if (!is_keypad_open() || photo_mode_active)
        return false;
    if (action == press_action && key == key_escape)
        close_keypad(context);
    else if (!interface->interface_root.handle_key(key, action) && action == press_action && is_enter_key(key))
        interface->ui.post_action(sim_action_keypad_submit);
    return true;
}

bool c_game_state_simulation::on_key(const c_game_state_context& context, int32_t key, int32_t action)
{
    if (handle_keypad_key(context, key, action))
        return true;
    if (interface->developer_panel.root.handle_key(key, action) || interface->interface_root.handle_key(key, action))
        return true;
    if (context.application_data.is_benchmark)
        return false;
    handle_binding(context, {.key = key}, action == press_action);
    if (key == audio_profiler_key && action == press_action)
        interface->toggle_audio_profilers(game_logic.scene);
    if (key == debug_view_key && action == press_action)
    {
        vehicle_debug_render_mode = vehicle_debug_render_mode == 0;
        post_event(context.game_to_logic,
                   c_event_game_to_logic_debug_set_vehicle_render_mode{vehicle_debug_render_mode});
        debug_draw_flags &= ~(vehicle_debug_hull_volume | vehicle_debug_hull_faces);
        debug_draw_flags |= vehicle_debug_bodies;
        interface->show_debug_label(vehicle_debug_render_mode ? "<1>(F2) <0>Debug Vehicle Physics" : "");
    }
    return false;
}

void c_game_state_simulation::on_key_repeat(const c_game_state_context& context, int32_t key)
{
    interface->interface_root.handle_key_repeat(key);
}

void c_game_state_simulation::on_mouse_move(const c_game_state_context& context, const mm_pointer_event& pointer,
                                            float dx, float dy, int32_t wheel_steps)
{
    if (c_ui_network_player_list& list = *interface->player_list; list.is_visible)
        return list.rows->on_child_drag(interface->ui, list, wheel_steps);
    if (interface->developer_panel.root.handle_mouse_move(pointer.position, {dx, dy}) ||
        interface->interface_root.handle_mouse_move(pointer.position, {dx, dy}, wheel_steps) ||
        context.application_data.is_benchmark)
        return;
    if (interface->emote_wheel->is_visible)
        return interface->emote_wheel->add_pointer_movement({dx, dy});
    if (is_gameplay_input_enabled())
    {
        const c_user_settings& settings = context.application_data.settings;
        const mm_vec2 moved = {(settings.input_flags & input_flag_invert_mouse_x ? -dx : dx) * settings.mouse_aspect,
                               settings.input_flags & input_flag_invert_mouse_y ? -dy : dy};
        player_camera.turn(moved * (8 * settings.mouse_sensitivity + 0.2f));
    }
    if (wheel_steps == 0 || creative_menu_visible || is_keypad_open())
        return;
    const auto steps = static_cast<float>(wheel_steps);
    if (player_camera.is_free())
        player_camera.free_speed = std::clamp(player_camera.free_speed + 0.025f * steps, 0.005f, 0.6f);
    else if (player_camera.parameters.is_third_person && player_camera.parameters.is_in_seat)
        player_camera.distance_in_seat = std::clamp(player_camera.distance_in_seat - 2 * steps, 6.0f, 80.0f);
    else
        post_event(context.game_to_logic,
                   c_event_game_to_logic_key_action{static_cast<int32_t>(wheel_steps < 0 ? action_equipment_cycle_next
                                                                                         : action_equipment_cycle_prev),
                                                    press_action});
}

void c_game_state_simulation::on_mouse_button(const c_game_state_context& context, const mm_pointer_event& pointer,
                                              int32_t button, int32_t action)
{
    if (button == right_mouse_button && action != press_action) // Also over a control, or the view would keep turning.
        secondary_mouse_held = false;
    if (interface->developer_panel.root.handle_mouse_button(button, action) ||
        interface->interface_root.handle_mouse_button(pointer.position, button, action) ||
        context.application_data.is_benchmark)
        return;
    if (is_world_ready() && !is_keypad_open())
        handle_binding(context, {.mouse_button = button}, action == press_action);
    if (button == right_mouse_button)
        secondary_mouse_held = action == press_action;
    else if (button == middle_mouse_button)
        player_camera.free_speed = c_camera_controller::default_free_speed;
}

void c_game_state_simulation::on_gamepad_axes(const c_game_state_context& context, const mm_joystick_state& gamepad)
{
    const mm_vec2 movement = read_stick(gamepad, action_axis_move_x, action_axis_move_y).value_or(mm_vec2());
    const mm_vec2 view = read_stick(gamepad, action_axis_view_x, action_axis_view_y).value_or(mm_vec2());
    if (interface->interface_root.handle_gamepad_axes(movement))
        return;
    player_camera.pad_move = {};
    if (interface->emote_wheel->is_open())
        return interface->emote_wheel->add_pointer_movement(remove_dead_zone(view));
    if (!(photo_mode_active ? is_world_ready() && !creative_menu_visible : is_gameplay_input_enabled()) ||
        (player_camera.parameters.is_in_seat && !look_latch))
        return;
    if (!photo_mode_active || photo_mode_free_camera)
        player_camera.turn(remove_dead_zone(view) * (0.03f * 60 * player_camera.frame_time));
    if ((photo_mode_active && photo_mode_free_camera) || free_flight_active)
        player_camera.pad_move = remove_dead_zone(movement);
}

void c_game_state_simulation::on_gamepad_buttons(const c_game_state_context& context, const mm_joystick_state& gamepad,
                                                 int32_t button, int32_t action)
{
    const c_input_control control = {.pad = gamepad.id, .pad_button = button};
    const uint32_t flags = control.get_ui_gamepad_flags();
    if (interface->interface_root.handle_gamepad_buttons(flags, gamepad.id, button, action))
        return;
    mm_ui_draw_context& ui = interface->ui;
    const bool goes_back =
        flags & ui_gamepad_back && action == press_action && !ui.navigation_scope && !ui.is_text_entry_active;
    if (goes_back && photo_mode_active)
        ui.post_action(sim_action_photo_exit);
    else if (goes_back && creative_menu_visible)
        creative_menu_visible = false;
    else if (goes_back && is_keypad_open())
        close_keypad(context);
    else if (!is_keypad_open())
        handle_binding(context, control, action == press_action);
}

bool c_game_state_simulation::is_player_list_open() const
{
    return interface && interface->player_list->is_visible;
}

void c_game_state_simulation::release_controls(const c_game_state_context& context)
{
    for (const e_input_action action : std::exchange(held_actions, {}))
        post_event(context.game_to_logic, c_event_game_to_logic_key_action{static_cast<int32_t>(action), false});
    labels_detailed_held = secondary_mouse_held = look_latch = false;
    player_camera.release_controls();
    if (!interface)
        return;
    interface->interface_root.clear_interaction();
    interface->player_list->is_visible = false;
    interface->emote_wheel->close();
}

// The wheel is open while its control is held. Releasing the control plays the selected emote.
static void hold_emote_wheel(c_ui_emote_wheel& wheel, c_request_queue& requests, bool is_press)
{
    constexpr mm_color8 backdrop = {0, 0, 0, 160};
    if (is_press)
        return wheel.open(backdrop);
    if (!wheel.is_open()) // A menu has closed it.
        return;
    wheel.close();
    send_record<c_client_to_server_request_play_emote_index>(requests, static_cast<int32_t>(wheel.selected_sector));
}

static bool is_hotkey(const c_input_control& control)
{
    uint32_t action = action_hotkey_1;
    while (action <= action_hotkey_48 && !control.is_bound_to(static_cast<e_input_action>(action)))
        ++action;
    return action <= action_hotkey_48;
}

void c_game_state_simulation::handle_binding(const c_game_state_context& context, const c_input_control& control,
                                             bool is_press)
{
    c_game_to_logic_queue& queue = context.game_to_logic;
    const auto is_pressed = [&](e_input_action action) { return is_press && control.is_bound_to(action); };
    const auto post_press = [&](e_input_action action)
    {
        if (is_pressed(action))
            post_event(queue, c_event_game_to_logic_key_action{static_cast<int32_t>(action), true});
    };
    // Returns true if the control is bound to the action.
    const auto post_change = [&](e_input_action action)
    {
        if (!control.is_bound_to(action))
            return false;
        const bool was_held = std::erase(held_actions, action) != 0;
        if (is_press)
            held_actions.push_back(action);
        else if (!was_held) // It was pressed or released while a menu had the input.
            return true;
        post_event(queue, c_event_game_to_logic_key_action{static_cast<int32_t>(action), is_press});
        return true;
    };

    const bool is_alone = g_is_server && context.application_data.network->players.size() <= 1;
    if (control.is_bound_to(action_player_list))
        interface->player_list->is_visible = is_press && !is_alone;
    if (death_screen_active && is_press)
        return;
    if (control.is_bound_to(action_labels_detailed))
        labels_detailed_held = is_press;
    if (is_pressed(action_noclip) && (free_flight_active || get_game_mode_settings().no_clip))
    {
        free_flight_active = !free_flight_active;
        post_event(queue, c_event_game_to_logic_debug_toggle_flying{free_flight_active});
    }
    if (is_pressed(action_hide_seat_ui) && !photo_mode_active && pilot_seat_labels_visible)
        interface->driving_controls->set_collapsed(interface->ui, !interface->driving_controls->is_collapsed());
    if (control.is_bound_to(action_free_view))
        look_latch = is_press && player_camera.parameters.is_in_seat;
    if (control.is_bound_to(action_emote_wheel) && (!is_press || (is_gameplay_input_enabled() && !photo_mode_active)))
        hold_emote_wheel(*interface->emote_wheel, context.application_data.network->requests, is_press);
    post_press(action_return_to_workbench);
    post_change(action_use_seat);
    if (!post_change(action_interact_left))
        post_change(action_interact_right);
    if (!photo_mode_active && !creative_menu_visible)
    {
        post_change(action_equipment_use);
        post_change(action_equipment_secondary);
        for (const e_input_action action :
             {action_equipment_drop, action_equipment_cycle_next, action_equipment_cycle_prev})
            post_press(action);
        // On foot, hotkeys select no items. Players who try it are shown which control does.
        if (is_press && !player_camera.parameters.is_in_seat && is_hotkey(control))
            interface->hud->inventory_bar->restart_fade(interface->hud_root.context);
        if (control.is_bound_to(action_zoom))
            player_camera.is_zooming = is_press;
    }
    post_press(action_camera_mode);
    post_press(action_map);
    if (photo_mode_active && is_pressed(action_photo_hide))
    {
        photo_mode_free_camera = !photo_mode_free_camera;
        interface->interface_root.clear_interaction();
        player_camera.pad_move = {};
    }
    if (photo_mode_active && is_pressed(action_photo_pause) && is_alone)
        post_event(queue, c_event_game_to_logic_toggle_photo_mode_paused{});
    if (photo_mode_active && is_pressed(action_photo_reset))
        post_event(queue, c_event_game_to_logic_reset_photo_mode{});
    player_camera.update_hold_flags(control, is_press);
}
