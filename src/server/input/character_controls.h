// Maps keys, buttons and sticks to character input, using the input action bindings.
//
// The character input is shared with the logic thread: hold its lock.
#pragma once

#include "platform/input/input_control.h"

struct c_character_input;
struct mm_platform_input;

bool is_anything_held(const c_character_input& input); // a button is down or a stick is off center

void map_character_keys(c_character_input& input, int32_t key, bool is_pressed);
void map_character_mouse_buttons(c_character_input& input, int32_t button, bool is_pressed);
void map_character_pad_buttons(c_character_input& input, int32_t pad, int32_t button, bool is_pressed);
// While `is_looking`, the axes that share a stick with the view keep their values. With `only_releases`, every axis
// keeps its value until it is centered.
void map_character_axes(c_character_input& input, const mm_platform_input& devices, bool is_looking = false,
                        bool only_releases = false);

// Returns -1 to 1, or 0 if the action has no axis or its gamepad is disconnected.
float get_action_axis(const mm_platform_input& devices, const mm_input_action& action);
