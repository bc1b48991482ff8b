#include "platform/input/input_action.h"

#include "platform/text/localization.h"
#include "platform/text/text_ids.h"

static constexpr std::string_view key_names[] = {
    "space",     "'",       ",",     "-",         ".",         "/",           ";",        "=",        "[",     "\\",
    "]",         "`",       "0",     "1",         "2",         "3",           "4",        "5",        "6",     "7",
    "8",         "9",       "a",     "b",         "c",         "d",           "e",        "f",        "g",     "h",
    "i",         "j",       "k",     "l",         "m",         "n",           "o",        "p",        "q",     "r",
    "s",         "t",       "u",     "v",         "w",         "x",           "y",        "z",        "f1",    "f2",
    "f3",        "f4",      "f5",    "f6",        "f7",        "f8",          "f9",       "f10",      "f11",   "f12",
    "escape",    "enter",   "tab",   "backspace", "insert",    "delete",      "left",     "right",    "down",  "up",
    "page down", "page up", "home",  "end",       "capslock",  "scroll lock", "num lock", "printscr", "pause", "num 0",
    "num 1",     "num 2",   "num 3", "num 4",     "num 5",     "num 6",       "num 7",    "num 8",    "num 9", "num .",
    "num /",     "num *",   "num -", "num +",     "num enter", "num =",       "lshift",   "lctrl",    "lalt",  "lsuper",
    "rshift",    "rctrl",   "ralt",  "rsuper",    "menu"};
static_assert(std::size(key_names) == 105);

static constexpr std::string_view mouse_button_names[] = {"lmb", "rmb", "mmb", "mb4", "mb5", "mb6", "mb7", "mb8"};

struct action_row
{
    const char* name;
    e_input_group group;
    e_text text_id;
    std::string_view key = {};
    int32_t mouse_button = no_mouse_button;
    int32_t pad_button = no_pad_button;
    int32_t pad_axis = -1;
    int32_t pad = pad_button != no_pad_button || pad_axis != -1 ? 0 : -1;
    int32_t key_code = code_of(key);

    static constexpr int32_t code_of(std::string_view key)
    {
        if (key.empty())
            return no_key;
        int32_t code = 0;
        while (key_names[code] != key) // a name that isn't in the table doesn't compile
            ++code;
        return code;
    }
};

#define ACTION_ROW(id, action_group, text, ...)                                                                        \
    {.name = #id, .group = e_input_group::action_group, .text_id = text __VA_OPT__(, ) __VA_ARGS__},

static const std::array<action_row, input_action_count> action_rows = []
{
    constexpr action_row before_hotkeys[] = {INPUT_ACTIONS_BEFORE_HOTKEYS(ACTION_ROW)};
    constexpr action_row after_hotkeys[] = {INPUT_ACTIONS_AFTER_HOTKEYS(ACTION_ROW)};
    constexpr action_row hotkey = {
        .name = "action_hotkey_", .group = e_input_group::hotkeys, .text_id = e_text::hotkey, .pad = 0};
    std::array<action_row, input_action_count> rows = {};
    rows.fill(hotkey);
    std::copy(std::begin(before_hotkeys), std::end(before_hotkeys), rows.begin());
    std::copy(std::begin(after_hotkeys), std::end(after_hotkeys), rows.begin() + action_hotkey_48 + 1);
    constexpr std::string_view first_keys = "123456";
    for (uint32_t i = 0; i < first_keys.size(); ++i)
    {
        rows[action_hotkey_1 + i].group = e_input_group::vehicle;
        rows[action_hotkey_1 + i].key_code = action_row::code_of(first_keys.substr(i, 1));
    }
    return rows;
}();

// The number that belongs to the name and the label of a hotkey; empty for other actions.
static mm_string hotkey_number(uint32_t id)
{
    const bool is_hotkey = id >= action_hotkey_1 && id <= action_hotkey_48;
    return is_hotkey ? mm_string::from_int(id - action_hotkey_1 + 1, "%d") : mm_string();
}

mm_input_action_table::mm_input_action_table()
{
    for (uint32_t id = 0; id < input_action_count; ++id)
    {
        const action_row& row = action_rows[id];
        mm_input_action& action = actions[id];
        action.name = row.name + hotkey_number(id);
        action.id = id;
        action.group = row.group;
        action.key = action.key_default = row.key_code;
        action.mouse_button = action.mouse_button_default = row.mouse_button;
        action.pad_button = action.pad_button_default = row.pad_button;
        action.pad = action.pad_default = row.pad;
        action.pad_axis = action.pad_axis_default = row.pad_axis;
        action.is_axis = row.pad_axis != -1;
        action.pad_bindable = row.group != e_input_group::vehicle_editor;
    }
    read_display_texts();
}

void mm_input_action_table::read_display_texts()
{
    for (mm_input_action& action : actions)
    {
        action.display_text = get_localized_text(action_rows[action.id].text_id);
        if (const mm_string number = hotkey_number(action.id); !number.empty())
            action.display_text += " " + number;
    }
}

template <class predicate>
static mm_input_action* find_action(mm_input_action_table& table, e_input_group group, predicate has_binding)
{
    for (mm_input_action& action : table.actions)
        if ((group == e_input_group::any || action.group == group) && has_binding(action))
            return &action;
    return nullptr;
}

mm_input_action* mm_input_action_table::find_by_key(int32_t key, e_input_group group)
{
    return find_action(*this, group, [&](const mm_input_action& action) { return action.key == key; });
}

mm_input_action* mm_input_action_table::find_by_mouse_button(int32_t button, e_input_group group)
{
    return find_action(*this, group, [&](const mm_input_action& action) { return action.mouse_button == button; });
}

mm_input_action* mm_input_action_table::find_by_pad_button(int32_t pad, int32_t button, e_input_group group)
{
    return find_action(*this, group,
                       [&](const mm_input_action& action)
                       { return pad != -1 && action.pad == pad && action.pad_button == button; });
}

mm_input_action_table& get_input_action_table()
{
    static mm_input_action_table table;
    // Read the labels again if the table was first used before the localization table was filled.
    static std::once_flag are_texts_read;
    if (get_localization_table().entries[0].built_in_text)
        std::call_once(are_texts_read, [] { table.read_display_texts(); });
    return table;
}

mm_string get_key_name(int32_t code)
{
    return static_cast<uint32_t>(code) < std::size(key_names) ? key_names[code] : "invalid_key";
}

mm_string get_mouse_button_name(int32_t button)
{
    return static_cast<uint32_t>(button) < std::size(mouse_button_names) ? mouse_button_names[button] : "invalid_key";
}

// "pad 1 button 3": players count from 1.
static mm_string get_pad_binding_name(int32_t pad, e_text kind_text_id, int32_t index)
{
    return get_localized_text(e_text::pad) + " " + mm_string::from_int(pad + 1, "%u") + " " +
           get_localized_text(kind_text_id) + " " + mm_string::from_int(index + 1, "%d");
}

mm_string get_pad_button_name(int32_t pad, int32_t button)
{
    return get_pad_binding_name(pad, e_text::button, button);
}

mm_string get_pad_axis_name(int32_t pad, int32_t axis)
{
    return pad == -1 || axis == -1 ? get_localized_text(e_text::none) : get_pad_binding_name(pad, e_text::axis, axis);
}

mm_string expand_action_placeholders(const mm_string& text)
{
    mm_string result;
    std::string_view rest = text;
    for (size_t start; (start = rest.find("$[")) != std::string_view::npos;)
    {
        const size_t end = rest.find(']', start);
        if (end == std::string_view::npos)
            break;
        mm_string name = rest.substr(start + 2, end - start - 2);
        const size_t capitals = name.view().find('^');
        if (capitals != std::string_view::npos)
            name.erase_char(static_cast<uint32_t>(capitals));

        result += rest.substr(0, start);
        for (const mm_input_action& action : get_input_action_table().actions)
            if (action.name == name)
            {
                const mm_string binding = action.get_prompt_text();
                result += capitals != std::string_view::npos ? binding.to_upper() : binding;
                break;
            }
        rest.remove_prefix(end + 1);
    }
    return result + rest;
}

mm_string mm_input_action::get_prompt_text() const
{
    return g_is_gamepad_used && has_pad_binding() ? get_pad_binding_text() : get_binding_text();
}

mm_string mm_input_action::get_binding_text() const
{
    return key != no_key || mouse_button != no_mouse_button ? get_key_or_mouse_binding_text() : get_pad_binding_text();
}

mm_string mm_input_action::get_key_or_mouse_binding_text() const
{
    if (key != no_key)
        return get_key_name(key);
    return mouse_button != no_mouse_button ? get_mouse_button_name(mouse_button) : "unassigned";
}

mm_string mm_input_action::get_pad_binding_text() const
{
    if (pad_button != no_pad_button)
        return get_pad_button_name(pad, pad_button);
    return pad_axis != -1 ? get_pad_axis_name(pad, pad_axis) : "unassigned";
}
