// How a player's keys, buttons and sticks steer his character, by the bindings of the input actions.
//
// The character's input is shared with the logic: hold its lock.
#pragma once

#include <cstdint>

struct c_character_input;
struct mm_input_action;
struct mm_platform_input;

void map_character_keys(c_character_input& input, int32_t key, bool is_pressed);
void map_character_mouse_buttons(c_character_input& input, int32_t button, bool is_pressed);
void map_character_pad_buttons(c_character_input& input, int32_t pad, int32_t button, bool is_pressed);
void map_character_axes(c_character_input& input, const mm_platform_input& devices);

// -1 to 1; 0 when the action has no axis, or its controller is gone.
float get_action_axis(const mm_platform_input& devices, const mm_input_action& action);
