#include "server/input/character_controls.h"
#include "server/input/menu_controller.h"
#include "server/player_at_machine.h"

struct input_field final : mm_ui_element
{
    using mm_ui_element::mm_ui_element;
    bool handle_char(mm_ui_draw_context& ui, uint32_t character) override { return ++heard, false; }
    bool handle_key(mm_ui_draw_context& ui, int32_t key, int32_t action) override { return ++heard, keeps_keys; }

    uint32_t heard = 0;
    bool keeps_keys = true;
};

TEST(input_routing, goes_to_the_interface_then_the_state_then_the_character)
{
    player_at_machine player;
    mm_ui_draw_context& ui = player.application.menus->ui->context;
    input_field& field = player.application.menus->ui->add_child(
        ui, std::make_unique<input_field>(mm_vec2(), mm_vec2(), e_ui_anchor::centre));
    const int32_t forward = get_input_action_table().actions[action_up].key;
    const uint64_t& buttons = player.simulation.player_input.buttons;
    const auto press = [&] { player.application.on_key(forward, 1); };
    g_is_server = true;
    press();
    EXPECT_EQ(player.state.heard, 0u) << "before the player is in the world";
    player.spawn();

    ui.set_focus(&field);
    player.application.on_char_input('w');
    press();
    EXPECT_EQ(field.heard, 2u);
    EXPECT_EQ(player.state.heard, 0u);
    EXPECT_EQ(buttons, 0u);

    field.keeps_keys = false;
    player.state.keeps_keys = true;
    press();
    EXPECT_EQ(player.state.heard, 1u);
    EXPECT_EQ(buttons, 0u);

    player.state.keeps_keys = false;
    press();
    EXPECT_EQ(buttons, 1u << character_button_up);
    player.application.on_key(forward, 0);
    EXPECT_EQ(buttons, 0u);

    ui.set_focus(nullptr);
    player.application.on_char_input('w');
    player.application.on_mouse_button({}, 0, 1);
    EXPECT_EQ(player.state.heard, 5u);
}

TEST(character_controls, hold_the_buttons_that_are_bound)
{
    const auto& actions = get_input_action_table().actions;
    const struct
    {
        e_input_action action;
        uint32_t bit;
    } cases[] = {{action_left, 0},          {action_right, 1},        {action_up, 2},        {action_down, 3},
                 {action_jump, 4},          {action_crouch, 5},       {action_trim, 6},      {action_sprint, 7},
                 {action_pedal_left, 11},   {action_pedal_right, 12}, {action_hotkey_1, 15}, {action_throttle_up, 13},
                 {action_throttle_down, 14}};
    c_character_input input;
    for (const auto& [action, bit] : cases)
    {
        input.buttons_changed = false;
        map_character_keys(input, actions[action].key, true);
        EXPECT_TRUE(input.buttons >> bit & 1) << bit;
        EXPECT_TRUE(input.buttons_changed);
        input.buttons_changed = false;
        map_character_keys(input, actions[action].key, true); // nothing new to send
        EXPECT_FALSE(input.buttons_changed);
        map_character_keys(input, actions[action].key, false);
        EXPECT_EQ(input.buttons, 0u);
    }
    map_character_pad_buttons(input, 0, actions[action_jump].pad_button, true);
    map_character_pad_buttons(input, 1, actions[action_crouch].pad_button, true); // another gamepad
    EXPECT_EQ(input.buttons, 1u << character_button_jump);
    for (const bool is_pressed : {true, false}) // an unknown key must not match unbound actions
    {
        map_character_keys(input, no_key, is_pressed);
        map_character_mouse_buttons(input, no_mouse_button, is_pressed);
        map_character_pad_buttons(input, -1, no_pad_button, is_pressed);
        EXPECT_EQ(input.buttons, 1u << character_button_jump);
    }
}

TEST(character_controls, move_with_the_stick_beyond_its_dead_zone)
{
    mm_platform_input devices;
    auto& axes = devices.joysticks[0].axes;
    const struct
    {
        mm_vec2 stick, move, vehicle;
    } cases[] = {{{0, 0}, {0, 0}, {0, 0}},         {{-0.08f, 0.1f}, {0, 0}, {0, 0}}, // let go of
                 {{0, 0.28f}, {0, 0}, {0, -0.2f}}, {{0, -0.65f}, {0, 0.5f}, {0, 0.611111f}},
                 {{-1, 0}, {-1, 0}, {-1, 0}},      {{3, 4}, {0.6f, -0.8f}, {1, -1}}};
    for (const auto& [stick, move, vehicle] : cases)
    {
        c_character_input input;
        axes[0] = stick.x;
        axes[1] = stick.y;
        map_character_axes(input, devices);
        EXPECT_NEAR(input.move.x, move.x, 1e-5f);
        EXPECT_NEAR(input.move.y, move.y, 1e-5f);
        EXPECT_EQ(input.move_changed, move != mm_vec2());
        EXPECT_NEAR(input.axes[0], vehicle.x, 1e-5f);
        EXPECT_NEAR(input.axes[1], vehicle.y, 1e-5f);
        EXPECT_EQ(input.axes_changed, (vehicle.x != 0) | (vehicle.y != 0) << 1);
    }
}

TEST(character_controls, looking_around_leaves_the_axes_of_the_view_stick_alone)
{
    mm_platform_input devices;
    c_character_input input;
    const auto move_sticks = [&](float value, bool is_looking)
    {
        devices.joysticks[0].axes[1] = devices.joysticks[0].axes[2] = devices.joysticks[0].axes[3] = value;
        map_character_axes(input, devices, is_looking);
        return std::vector<float>(input.axes + 1, input.axes + 4);
    };
    const std::vector<float> axes = move_sticks(0.55f, false);
    EXPECT_NEAR(axes[1], 0.5f, 1e-5f);
    EXPECT_EQ(axes, (std::vector<float>{-axes[1], axes[1], -axes[1]}));
    EXPECT_EQ(move_sticks(1, true), (std::vector<float>{-1, axes[1], axes[2]}));
    EXPECT_EQ(move_sticks(1, false), (std::vector<float>{-1, 1, -1}));
}
