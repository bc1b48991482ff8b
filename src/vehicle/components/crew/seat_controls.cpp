#include "vehicle/components/crew/seat_controls.h"

#include <cmath>
#include <utility>

#include "foundation/math/values.h"
#include "logic/links/logic_data.h"
#include "serialisation/characters/character_input.h"

void c_seat_controls::read_player_input(const c_character_input& input)
{
    constexpr float trim_per_tick = 0.01f;
    constexpr e_character_button axis_keys[trimmed_axis_count][2] = {
        {character_button_right, character_button_left},
        {character_button_up, character_button_down},
        {character_button_pedal_right, character_button_pedal_left},
        {character_button_throttle_up, character_button_throttle_down}};
    const uint64_t buttons = input.buttons | std::exchange(tapped_buttons, 0);
    const auto is_held = [buttons](uint32_t bit) { return (buttons >> bit & 1) != 0; };

    for (uint32_t i = 0; i < axis_count; ++i)
    {
        const bool has_keys = i < trimmed_axis_count;
        const int keys = has_keys ? is_held(axis_keys[i][0]) - is_held(axis_keys[i][1]) : 0;
        axis_inputs[i] = clamped(finite_or_zero(input.axes[i]) + static_cast<float>(keys), -1.0f, 1.0f);
        if (has_keys && is_held(character_button_trim))
            axis_trims[i] = clamped(axis_trims[i] + std::exchange(axis_inputs[i], 0) * trim_per_tick, -1.0f, 1.0f);
        if (has_keys)
            release_countered_trim(i);
    }
    for (uint32_t i = 0; i < hotkey_count; ++i)
        button_inputs[i] = is_held(character_button_hotkey_1 + i);
    trigger_input = is_held(character_button_trigger);
    direct_input = false;
}

// Ends a held axis once the player has pushed the other way for a second: they want to stop, and not to go on full
// ahead afterwards. The server and the client count on their own, and the network shifts a press by some ticks, so both
// limits are lower than what the player reads.
void c_seat_controls::release_countered_trim(uint32_t axis)
{
    constexpr float min_trim = 0.4f; // less than is_holding needs
    constexpr uint32_t min_ticks = 45;
    float& trim = axis_trims[axis];
    const bool is_countered = std::abs(trim) >= min_trim && axis_inputs[axis] * trim <= -0.5f * std::abs(trim);
    countered_ticks[axis] = is_countered ? countered_ticks[axis] + 1 : 0;
    if (countered_ticks[axis] >= min_ticks)
        trim = 0;
}

void c_seat_controls::set_remote_inputs(float a, float b, float c, float d, std::span<const bool, 6> buttons,
                                        bool trigger)
{
    clear_inputs();
    std::ranges::transform(std::initializer_list<float>{b, a, c, d}, axis_inputs,
                           [](float value) { return clamped(finite_or_zero(value), -1.0f, 1.0f); });
    std::ranges::copy(buttons, button_inputs);
    trigger_input = trigger;
}

void c_seat_controls::clear_inputs()
{
    std::ranges::fill(axis_inputs, 0);
    std::ranges::fill(button_inputs, false);
    trigger_input = direct_input = false;
    tapped_buttons = 0;
}

uint64_t c_seat_controls::get_switch_inputs() const
{
    uint64_t inputs = uint64_t{trigger_input} << hotkey_count | uint64_t{direct_input} << (hotkey_count + 1);
    for (uint32_t i = 0; i < hotkey_count; ++i)
        inputs |= uint64_t{button_inputs[i]} << i;
    return inputs;
}

void c_seat_controls::set_switch_inputs(uint64_t inputs)
{
    const auto is_set = [inputs](uint32_t bit) { return (inputs >> bit & 1) != 0; };
    for (uint32_t i = 0; i < hotkey_count; ++i)
        button_inputs[i] = is_set(i);
    trigger_input = is_set(hotkey_count);
    direct_input = is_set(hotkey_count + 1);
}

uint64_t c_seat_controls::get_toggles() const
{
    uint64_t toggles = uint64_t{trigger_mode == e_hotkey_mode::toggle} << hotkey_count;
    for (uint32_t i = 0; i < hotkey_count; ++i)
        toggles |= uint64_t{hotkey_modes[i] == e_hotkey_mode::toggle} << i;
    return toggles;
}

void c_seat_controls::update_controls()
{
    for (uint32_t i = 0; i < axis_count; ++i)
    {
        const float sensitivity = i < trimmed_axis_count ? axis_sensitivities[i] : default_sensitivity;
        const float step = min(sensitivity * sensitivity, 2.0f);
        const float input = finite_or_zero(axis_inputs[i]);
        float& value = axis_values[i];
        if (control_modes[i] == e_control_mode::incremental)
            value += input * step;
        else
            value = direct_input ? input : clamped(input, value - step, value + step);
        clamp(value, -1.0f, 1.0f);
    }

    constexpr uint64_t all_switches = (uint64_t{1} << (hotkey_count + 1)) - 1;
    const uint64_t inputs = get_switch_inputs() & all_switches;
    const uint64_t toggles = get_toggles();
    const uint64_t rising = inputs & ~std::exchange(previous_switch_inputs, inputs);
    switch_states = (inputs & ~toggles) | ((switch_states ^ rising) & toggles);
}

float c_seat_controls::get_trimmed_axis(uint32_t axis) const
{
    return clamped(axis_values[axis] + (axis < trimmed_axis_count ? axis_trims[axis] : 0), -1.0f, 1.0f);
}

std::array<int32_t, c_seat_controls::axis_count> c_seat_controls::get_latched_axes() const
{
    std::array<int32_t, axis_count> percents = {};
    for (uint32_t i = 0; i < axis_count; ++i)
        if (control_modes[i] == e_control_mode::incremental)
            percents[i] = static_cast<int32_t>(std::lround(get_trimmed_axis(i) * 100));
    return percents;
}

void c_seat_controls::write_composite(c_vehicle_logic_data_composite& out) const
{
    for (uint32_t i = 0; i < axis_count; ++i)
        out.channels[i] = get_trimmed_axis(i);
    out.mask = static_cast<uint32_t>(switch_states);
    out.set_bool(out.channel_count - 1, is_trigger_on());
}
