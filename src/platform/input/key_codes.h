// Codes of the keys with a fixed meaning, regardless of bindings. See get_key_name for all codes.
#pragma once

#include <cstdint>

enum e_key_code : int32_t
{
    key_a = 22,
    key_c = 24,
    key_v = 43,
    key_x = 45,
    key_escape = 60,
    key_enter = 61,
    key_tab = 62,
    key_backspace = 63,
    key_delete = 65,
    key_left = 66,
    key_right = 67,
    key_down = 68,
    key_up = 69,
    key_home = 72,
    key_end = 73,
    key_keypad_enter = 94,
    key_left_shift = 96,
    key_right_shift = 100
};

// The action value of a key or button press. Any other value is a release.
constexpr int32_t press_action = 1;

constexpr bool is_enter_key(int32_t key)
{
    return key == key_enter || key == key_keypad_enter;
}
