#include "server/input/character_controls.h"

#include "platform/platform_api.h"
#include "serialisation/characters/character_input.h"

#include <algorithm>
#include <cmath>

// Fractions of a stick's travel that count as centered. Vehicles need fine control, but a stick that is let go of rests
// a little off its center.
static constexpr float stick_dead_zone = 0.3f, vehicle_dead_zone = 0.1f;

static constexpr struct
{
    e_input_action action;
    e_character_button button;
} character_actions[] = {{action_left, character_button_left},
                         {action_right, character_button_right},
                         {action_up, character_button_up},
                         {action_down, character_button_down},
                         {action_jump, character_button_jump},
                         {action_crouch, character_button_crouch},
                         {action_trim, character_button_trim},
                         {action_sprint, character_button_sprint},
                         {action_walk, character_button_walk},
                         {action_trigger, character_button_trigger},
                         {action_pedal_left, character_button_pedal_left},
                         {action_pedal_right, character_button_pedal_right},
                         {action_throttle_up, character_button_throttle_up},
                         {action_throttle_down, character_button_throttle_down}};

bool is_anything_held(const c_character_input& input)
{
    return input.buttons != 0 || input.move != mm_vec2() ||
           std::ranges::any_of(input.axes, [](float axis) { return axis != 0; });
}

static void map_buttons(c_character_input& input, const c_input_control& control, bool is_pressed)
{
    uint64_t bits = 0;
    for (const auto& [action, button] : character_actions)
        bits |= static_cast<uint64_t>(control.is_bound_to(action)) << button;
    for (uint32_t i = 0; i <= action_hotkey_48 - action_hotkey_1; ++i)
        bits |= static_cast<uint64_t>(control.is_bound_to(static_cast<e_input_action>(action_hotkey_1 + i)))
                << (character_button_hotkey_1 + i);
    const uint64_t buttons = is_pressed ? input.buttons | bits : input.buttons & ~bits;
    input.tapped_buttons |= buttons & ~input.buttons;
    input.buttons_changed |= buttons != input.buttons;
    input.buttons = buttons;
}

void map_character_keys(c_character_input& input, int32_t key, bool is_pressed)
{
    map_buttons(input, {.key = key}, is_pressed);
}

void map_character_mouse_buttons(c_character_input& input, int32_t button, bool is_pressed)
{
    map_buttons(input, {.mouse_button = button}, is_pressed);
}

void map_character_pad_buttons(c_character_input& input, int32_t pad, int32_t button, bool is_pressed)
{
    map_buttons(input, {.pad = pad, .pad_button = button}, is_pressed);
}

float get_action_axis(const mm_platform_input& devices, const mm_input_action& action)
{
    const uint32_t pad = static_cast<uint32_t>(action.pad), axis = static_cast<uint32_t>(action.pad_axis);
    if (pad >= devices.joysticks.size() || axis >= devices.joysticks[pad].axes.size())
        return 0;
    const float value = devices.joysticks[pad].axes[axis];
    return action.invert_axis ? -value : value;
}

static float remove_dead_zone(float deflection, float dead_zone)
{
    return std::clamp((deflection - dead_zone) / (1 - dead_zone), 0.0f, 1.0f);
}

void map_character_axes(c_character_input& input, const mm_platform_input& devices, bool is_looking, bool only_releases)
{
    const auto& actions = get_input_action_table().actions;
    const auto turns_view = [&](const mm_input_action& axis)
    {
        const auto is_same = [&](e_input_action view)
        { return actions[view].pad == axis.pad && actions[view].pad_axis == axis.pad_axis; };
        return is_same(action_axis_view_x) || is_same(action_axis_view_y);
    };
    const mm_vec2 stick = {get_action_axis(devices, actions[action_axis_move_x]),
                           get_action_axis(devices, actions[action_axis_move_y])};
    const float deflection = std::sqrt(vec2_length_squared(stick));
    const float speed = remove_dead_zone(deflection, stick_dead_zone);
    // Devices report a stick that is pushed ahead as negative, while the keys for ahead are positive.
    const mm_vec2 move = speed > 0 ? mm_vec2{stick.x, -stick.y} * (speed / deflection) : mm_vec2();
    if (!only_releases || move == mm_vec2())
    {
        input.move_changed |= move != input.move;
        input.move = move;
    }
    for (uint32_t i = 0; i < std::size(input.axes); ++i)
    {
        if (is_looking && turns_view(actions[action_axis_1 + i]))
            continue;
        const e_input_action action = static_cast<e_input_action>(action_axis_1 + i);
        const bool is_ahead_and_back = action == action_axis_2 || action == action_axis_4;
        const float position = get_action_axis(devices, actions[action]) * (is_ahead_and_back ? -1.0f : 1.0f);
        const float value = std::copysign(remove_dead_zone(std::abs(position), vehicle_dead_zone), position);
        if (only_releases && value != 0)
            continue;
        if (value != input.axes[i])
            input.axes_changed |= 1 << i;
        input.axes[i] = value;
    }
}
