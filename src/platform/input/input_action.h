// The controls that a player can bind, with their current and default bindings, and the names that bindings show.
//
// There is one table for the process; the settings screen edits a copy. Only the main thread changes either.
#pragma once

#include "foundation/string.h"
#include "platform/input/input_action_list.h"

#include <array>
#include <atomic>

#define INPUT_ACTION_ID(id, ...) id,
enum e_input_action : uint32_t
{
    INPUT_ACTIONS_BEFORE_HOTKEYS(INPUT_ACTION_ID) action_hotkey_1,
    action_hotkey_48 = action_hotkey_1 + 47,
    INPUT_ACTIONS_AFTER_HOTKEYS(INPUT_ACTION_ID) input_action_count
};
#undef INPUT_ACTION_ID

// Two actions of one group must not share a binding.
enum class e_input_group : uint32_t
{
    on_foot,
    vehicle,
    camera,
    photo_mode,
    social,
    menus,
    interface,
    hotkeys,
    vehicle_editor,
    any = 9 // matches every group in a search
};

// The "unbound" value of each kind of binding. Controllers and axes use -1.
constexpr int32_t no_key = 106;
constexpr int32_t no_mouse_button = 9;
constexpr int32_t no_pad_button = 49;

inline std::atomic<bool> g_is_gamepad_used = false; // The player's last input came from a gamepad.

struct mm_input_action
{
    mm_string name; // as texts refer to it: "action_use_seat"
    uint32_t id = 0;
    e_input_group group = e_input_group::menus;
    mm_string display_text;
    int32_t key = no_key; // the engine's own codes, see get_key_name
    int32_t key_default = no_key;
    int32_t mouse_button = no_mouse_button;
    int32_t mouse_button_default = no_mouse_button;
    int32_t pad_button = no_pad_button;
    int32_t pad_button_default = no_pad_button;
    int32_t pad = -1; // the controller that the button or axis belongs to
    int32_t pad_default = -1;
    int32_t pad_axis = -1;
    int32_t pad_axis_default = -1;
    bool invert_axis = false;
    bool is_axis = false;
    bool pad_bindable = true;

    bool has_pad_binding() const { return pad_button != no_pad_button || pad_axis != -1; }
    // For prompts: prefers the gamepad's binding while the player uses one, and otherwise returns get_binding_text().
    mm_string get_prompt_text() const;
    mm_string get_binding_text() const; // these three return "unassigned" if there is no binding
    mm_string get_key_or_mouse_binding_text() const;
    mm_string get_pad_binding_text() const;
};

class mm_input_action_table
{
public:
    mm_input_action_table(); // with the default bindings

    // The first action with that binding, or null.
    mm_input_action* find_by_key(int32_t key, e_input_group group);
    mm_input_action* find_by_mouse_button(int32_t button, e_input_group group);
    mm_input_action* find_by_pad_button(int32_t pad, int32_t button, e_input_group group);

    void read_display_texts();

    std::array<mm_input_action, input_action_count> actions; // by e_input_action
};

mm_input_action_table& get_input_action_table();

// Replaces each "$[action_use_seat]" with the action's prompt text; "$[^action_use_seat]" gives it in capitals.
mm_string expand_action_placeholders(const mm_string& text);

mm_string get_key_name(int32_t code); // keys and mouse buttons without a name give "invalid_key"
mm_string get_mouse_button_name(int32_t button);
mm_string get_pad_button_name(int32_t pad, int32_t button);
mm_string get_pad_axis_name(int32_t pad, int32_t axis);
