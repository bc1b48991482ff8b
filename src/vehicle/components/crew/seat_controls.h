// The axes, hotkeys and trigger of a seat or a remote control.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <span>

struct c_character_input;
struct c_vehicle_logic_data_composite;

struct c_seat_controls
{
    static constexpr uint32_t axis_count = 8;
    static constexpr uint32_t trimmed_axis_count = 4; // these also have a sensitivity setting
    static constexpr uint32_t hotkey_count = 48;
    static constexpr float default_sensitivity = 0.1f;

    enum class e_control_mode : uint32_t
    {
        direct = 0,     // the value follows the input
        incremental = 1 // the input moves the value
    };
    enum class e_hotkey_mode : uint32_t
    {
        push = 0,
        toggle = 1
    };

    // Replaces the inputs with a player's. While the trim key is held, the first four axes move the trims instead.
    void read_player_input(const c_character_input& input);
    // Replaces the inputs with a script's. The first two axes are swapped: `a` is axis 2 and `b` is axis 1.
    void set_remote_inputs(float a, float b, float c, float d, std::span<const bool, 6> buttons, bool trigger);
    void clear_inputs();

    // Returns the on/off inputs as one word: bit n is hotkey n + 1, then come the trigger and direct_input.
    uint64_t get_switch_inputs() const;
    void set_switch_inputs(uint64_t inputs);

    // Advances the values by one tick.
    void update_controls();
    float get_trimmed_axis(uint32_t axis) const;
    // Returns the incremental axes in percent, which stay where they are without being held, and 0 for the others.
    std::array<int32_t, axis_count> get_latched_axes() const;
    // Writes the axes as numbers 1 to 8, hotkeys 1 to 31 as those on/off channels and the trigger as channel 32.
    void write_composite(c_vehicle_logic_data_composite& out) const;

    // Inputs. They hold until they are replaced.
    float axis_inputs[axis_count] = {};
    bool button_inputs[hotkey_count] = {};
    bool trigger_input = false;
    bool direct_input = false;   // axes in direct mode take their input without smoothing
    uint64_t tapped_buttons = 0; // of the player; a press and a release that come in one tick count as a press

    // Settings. An axis moves by at most the square of its sensitivity per tick.
    float axis_sensitivities[trimmed_axis_count] = {default_sensitivity, default_sensitivity, default_sensitivity,
                                                    default_sensitivity};
    e_control_mode control_modes[axis_count] = {};
    e_hotkey_mode hotkey_modes[hotkey_count] = {};
    e_hotkey_mode trigger_mode = e_hotkey_mode::push;

    // State.
    float axis_values[axis_count] = {}; // -1 to 1, without the trim
    float axis_trims[trimmed_axis_count] = {};
    uint32_t countered_ticks[trimmed_axis_count] = {}; // for how long the player has held the key against the trim
    uint64_t switch_states = 0;                        // bit n is hotkey n + 1; bit hotkey_count is the trigger

    bool is_hotkey_on(uint32_t hotkey) const { return switch_states >> hotkey & 1; }
    bool is_trigger_on() const { return is_hotkey_on(hotkey_count); }
    // Returns whether a trim holds an axis, such as a throttle, and doesn't only correct it.
    bool holds_axis() const { return std::ranges::any_of(axis_trims, is_holding); }
    bool is_trimmed() const { return std::ranges::any_of(axis_trims, is_noticeable); }
    // Returns the switches that stay on without being held, in the order of switch_states, and then holds_axis and
    // is_trimmed.
    uint64_t get_latched_switches() const
    {
        return (switch_states & get_toggles()) | uint64_t{holds_axis()} << (hotkey_count + 1) |
               uint64_t{is_trimmed()} << (hotkey_count + 2);
    }

    uint64_t previous_switch_inputs = 0; // without direct_input; a toggle flips when its input goes on

private:
    static bool is_holding(float trim) { return std::abs(trim) >= 0.5f; }
    static bool is_noticeable(float trim) { return std::abs(trim) >= 0.05f; }
    void release_countered_trim(uint32_t axis);
    uint64_t get_toggles() const; // the switches in toggle mode
};
