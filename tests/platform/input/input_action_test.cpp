#include "platform/input/input_action.h"

#include "platform/text/built_in_texts.h"
#include "platform/text/localization.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

static void fill_texts()
{
    for (uint32_t id = 0; id < built_in_texts.size(); ++id)
        get_localization_table().set_text(id, built_in_texts[id]);
}

static uint32_t id_of(const mm_input_action* action)
{
    return action ? action->id : UINT32_MAX;
}

TEST(input_actions, get_their_labels_even_when_first_used_before_the_texts_are_there)
{
    get_input_action_table();
    fill_texts();
    const mm_input_action_table& table = get_input_action_table();
    EXPECT_EQ(table.actions[action_use_seat].display_text, "Use Seat/Ladder");
    EXPECT_EQ(table.actions[action_hotkey_48].display_text, "Hotkey 48");
}

// Other code and other programs know the actions by these numbers.
TEST(input_actions, keep_their_ids_names_and_bindings)
{
    fill_texts();
    const mm_input_action_table table;
    struct
    {
        uint32_t id;
        const char* name;
        e_input_group group;
        const char* label;
        const char* binding;
    } const cases[] = {
        {0, "action_axis_ui_navigate_x", e_input_group::interface, "Navigate X", "pad 1 axis 1"},
        {11, "action_up", e_input_group::on_foot, "Forward", "w"},
        {18, "action_walk", e_input_group::on_foot, "Walk", "unassigned"},
        {21, "action_equipment_use", e_input_group::on_foot, "Use Equipment", "lmb"},
        {46, "action_free_view", e_input_group::vehicle, "Free View", "pad 1 button 5"},
        {48, "action_hotkey_1", e_input_group::vehicle, "Hotkey 1", "1"},
        {53, "action_hotkey_6", e_input_group::vehicle, "Hotkey 6", "6"},
        {54, "action_hotkey_7", e_input_group::hotkeys, "Hotkey 7", "unassigned"},
        {96, "action_camera_mode", e_input_group::camera, "Camera Mode", "tab"},
        {106, "action_player_list", e_input_group::social, "Player List", "`"},
        {114, "action_labels_detailed", e_input_group::menus, "Show detailed data labels", "page up"},
        {134, "action_editor_spawn_vehicle", e_input_group::vehicle_editor, "Spawn Vehicle", "enter"},
    };
    for (const auto& wanted : cases)
    {
        const mm_input_action& action = table.actions[wanted.id];
        EXPECT_EQ(action.id, wanted.id);
        EXPECT_EQ(action.name, wanted.name);
        EXPECT_EQ(action.group, wanted.group) << wanted.name;
        EXPECT_EQ(action.display_text, wanted.label);
        EXPECT_EQ(action.get_binding_text(), wanted.binding) << wanted.name;
    }
    EXPECT_EQ(table.actions.size(), 135u);
}

TEST(input_actions, are_found_by_binding_in_table_order)
{
    mm_input_action_table table;
    EXPECT_EQ(id_of(table.find_by_key(44, e_input_group::any)), action_up);
    EXPECT_EQ(id_of(table.find_by_key(44, e_input_group::vehicle_editor)), action_editor_camera_forward);
    EXPECT_EQ(table.find_by_key(44, e_input_group::camera), nullptr);
    EXPECT_EQ(id_of(table.find_by_key(23, e_input_group::any)), action_equipment_secondary);
    EXPECT_EQ(id_of(table.find_by_mouse_button(1, e_input_group::camera)), action_zoom);
    EXPECT_EQ(id_of(table.find_by_pad_button(0, 0, e_input_group::any)), action_ui_select);
    EXPECT_EQ(id_of(table.find_by_pad_button(0, 0, e_input_group::on_foot)), action_jump);
    EXPECT_EQ(table.find_by_pad_button(1, 0, e_input_group::any), nullptr);
    EXPECT_EQ(table.find_by_pad_button(-1, no_pad_button, e_input_group::any), nullptr);
}

TEST(input_actions, show_the_binding_of_the_wanted_kind)
{
    fill_texts();
    mm_input_action jump = mm_input_action_table().actions[action_jump];
    EXPECT_EQ(jump.get_binding_text(), "space");
    EXPECT_EQ(jump.get_key_or_mouse_binding_text(), "space");
    EXPECT_EQ(jump.get_pad_binding_text(), "pad 1 button 1");
    jump.key = no_key;
    EXPECT_EQ(jump.get_binding_text(), "pad 1 button 1");
    EXPECT_EQ(jump.get_key_or_mouse_binding_text(), "unassigned");
    jump.pad_button = no_pad_button;
    EXPECT_EQ(jump.get_pad_binding_text(), "unassigned");
}

TEST(input_actions, prompts_name_the_control_of_the_device_in_use)
{
    fill_texts();
    const mm_input_action_table table;
    const struct
    {
        e_input_action action;
        const char *with_keys, *with_gamepad;
    } cases[] = {{action_use_seat, "f", "pad 1 button 4"},
                 {action_axis_1, "pad 1 axis 1", "pad 1 axis 1"},
                 {action_interact_left, "q", "q"}};
    for (const auto& [action, with_keys, with_gamepad] : cases)
    {
        EXPECT_EQ(table.actions[action].get_prompt_text(), with_keys);
        g_is_gamepad_used = true;
        EXPECT_EQ(table.actions[action].get_prompt_text(), with_gamepad);
        g_is_gamepad_used = false;
    }
}

TEST(input_actions, codes_without_a_name_are_invalid)
{
    fill_texts();
    EXPECT_EQ(get_key_name(0), "space");
    EXPECT_EQ(get_key_name(104), "menu");
    EXPECT_EQ(get_mouse_button_name(7), "mb8");
    for (const int32_t code : {-1, 105, 106, INT32_MAX})
        EXPECT_EQ(get_key_name(code), "invalid_key");
    for (const int32_t button : {-1, 8, 9})
        EXPECT_EQ(get_mouse_button_name(button), "invalid_key");
    EXPECT_EQ(get_pad_axis_name(0, -1), "None");
    EXPECT_EQ(get_pad_axis_name(-1, 0), "None");
}

// A text that names an unknown action would show the token itself.
TEST(input_actions, every_action_that_a_text_mentions_exists)
{
    const mm_input_action_table table;
    uint32_t mentions = 0;
    for (const std::string_view text : built_in_texts)
        for (size_t at = text.find("[$["); at != text.npos; at = text.find("[$[", at + 1))
        {
            const std::string_view name = text.substr(at + 3, text.find("]]", at) - at - 3);
            ++mentions;
            EXPECT_TRUE(
                std::ranges::any_of(table.actions, [&](const mm_input_action& action) { return action.name == name; }))
                << name;
        }
    EXPECT_GT(mentions, 0u);
}

TEST(input_actions, put_bindings_in_the_places_of_action_names)
{
    const mm_string binding = get_input_action_table().actions[action_use_seat].get_binding_text();
    const std::pair<const char*, mm_string> cases[] = {
        {"[$[action_use_seat]] Sit", "[" + binding + "] Sit"},
        {"$[^action_use_seat]$[action_use_seat]", binding.to_upper() + binding},
        {"a $[no_such_action]b", "a b"},
        {"Open $[action_use_seat", "Open $[action_use_seat"},
        {"", ""},
    };
    for (const auto& [text, expanded] : cases)
        EXPECT_EQ(expand_action_placeholders(text), expanded) << text;
}
