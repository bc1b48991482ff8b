// The list of input bindings, and the overlay that captures a new binding. Both edit a copy of the action table.
#pragma once

#include "platform/input/input_action.h"
#include "ui/screens/screen_parts.h"

// Covers the screen and holds the keyboard focus while it waits for an input.
class c_ui_key_target final : public c_ui_screen_part
{
public:
    explicit c_ui_key_target(mm_input_action_table& table)
        : c_ui_screen_part({}, ui_size::beyond_screen, e_ui_anchor::centre), table(table)
    {
    }

    // Does nothing for an axis, or for the controller binding of an action that can't have one.
    void begin_capture(mm_ui_draw_context& ui, mm_input_action& action, bool is_for_pad);
    bool is_capturing() const { return captured != nullptr; }

    void init(mm_ui_draw_context& ui) override;
    void update(mm_ui_draw_context& ui) override;
    mm_ui_element* find_element_at(mm_vec2 point) override { return is_capturing() ? this : nullptr; }
    bool handle_key(mm_ui_draw_context& ui, int32_t key, int32_t action) override;
    void handle_mouse_button(mm_ui_draw_context& ui, int32_t button, int32_t action) override;
    bool handle_gamepad_button(mm_ui_draw_context& ui, int32_t pad, int32_t button, int32_t action) override;

    c_ui_element_text* status_text = nullptr;

private:
    // Returns true if the input may be bound: it is free, or the player has repeated it after the warning.
    bool confirm(mm_ui_draw_context& ui, const mm_input_action* holder, int32_t& pending, int32_t input);
    void bind_key_or_mouse(mm_input_action* holder, int32_t key, int32_t mouse_button);
    void update_pad_hint(mm_ui_draw_context& ui);

    mm_input_action_table& table;
    mm_input_action* captured = nullptr;
    bool is_pad = false;
    int32_t pending_key = no_key, pending_mouse_button = no_mouse_button, pending_pad_button = no_pad_button;
    uint32_t updates_left = 0; // Until the capture of a pad button ends by itself.
    c_ui_fade fade;
    c_ui_element_text *prompt_text = nullptr, *pad_hint_text = nullptr;
};

// One action with its bindings. The labels follow the action.
class c_ui_key_row final : public c_ui_screen_part
{
public:
    c_ui_key_row(float width, mm_input_action& action)
        : c_ui_screen_part({}, {width, ui_size::row}, e_ui_anchor::top_left), action(action)
    {
    }

    bool is_listening() const { return !resting_axes.empty(); } // For an axis, until the pad button loses the focus.

    void init(mm_ui_draw_context& ui) override;
    void update(mm_ui_draw_context& ui) override;
    bool handle_gamepad_button(mm_ui_draw_context& ui, int32_t pad, int32_t button, int32_t action) override;

    mm_input_action& action;
    // For an axis, the key button toggles inversion, and the pad button waits for a stick to move.
    c_ui_label_button *key_button = nullptr, *pad_button = nullptr;
    c_ui_element_point_button *clear_key_button = nullptr, *clear_pad_button = nullptr; // Null if not applicable.

private:
    void listen_for_axis(const mm_platform_api& platform);

    std::vector<float> resting_axes; // Of all controllers; empty unless the row listens.
};
