// One key, mouse button, gamepad button or stick, and the actions that it is bound to.
#pragma once

#include "foundation/math/vector.h"
#include "platform/input/input_action.h"
#include "platform/platform_api.h"

#include <optional>

struct c_input_control
{
    bool is_bound_to(e_input_action action) const
    {
        const mm_input_action& bound = get_input_action_table().actions[action];
        return (key != no_key && bound.key == key) ||
               (mouse_button != no_mouse_button && bound.mouse_button == mouse_button) ||
               (pad_button != no_pad_button && bound.pad == pad && bound.pad_button == pad_button);
    }

    // Returns the e_ui_gamepad_flag bits of the interface actions that it is bound to.
    uint32_t get_ui_gamepad_flags() const
    {
        uint32_t flags = 0;
        for (uint32_t i = action_ui_select; i <= action_ui_tab_right; ++i)
        {
            if (is_bound_to(static_cast<e_input_action>(i)))
                flags |= 1 << (i - action_ui_select);
        }
        return flags;
    }

    int32_t key = no_key;
    int32_t mouse_button = no_mouse_button;
    int32_t pad = -1;
    int32_t pad_button = no_pad_button;
};

// Reads the axes that the two actions are bound to. Returns nothing if the gamepad has neither.
inline std::optional<mm_vec2> read_stick(const mm_joystick_state& gamepad, e_input_action x_action,
                                         e_input_action y_action)
{
    bool is_bound = false;
    const auto read_axis = [&](e_input_action action)
    {
        const mm_input_action& binding = get_input_action_table().actions[action];
        const auto axis = static_cast<uint32_t>(binding.pad_axis);
        if (binding.pad != gamepad.id || axis >= gamepad.axes.size())
            return 0.0f;
        is_bound = true;
        return binding.invert_axis ? -gamepad.axes[axis] : gamepad.axes[axis];
    };
    const mm_vec2 stick = {read_axis(x_action), read_axis(y_action)};
    return is_bound ? std::optional(stick) : std::nullopt;
}
