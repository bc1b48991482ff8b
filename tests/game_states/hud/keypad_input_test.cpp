#include "game_states/hud/ui_button_keypad_input.h"

#include <gmock/gmock.h>

#include "ui/widgets/controls/ui_element_buttons.h"
#include "ui/widgets/controls/ui_element_editbox.h"
#include "ui/widgets/drawn_widgets.h"

using keypad_input_slow = drawn_widgets;

TEST_F(keypad_input_slow, shows_one_or_two_values_and_forgets_its_keypad_when_hidden)
{
    constexpr uint32_t submit = 5, cancel = 4, waypoint = 6;
    auto& keypad = page->add_child(ui, std::make_unique<c_ui_button_keypad_input>(submit, cancel, waypoint));
    keypad.show(ui, {"Autopilot", "East", "North"}, {12.5f, 0}, 6, 7, 1, {1, 2, 3});
    wait(60);
    capture({30, 50, 70, 255}).save("keypad_input");
    EXPECT_EQ(keypad.get_number(0), 12.5f);
    EXPECT_EQ(keypad.get_number(1), 0);
    for (const c_ui_element_point_button* button : find_visible<c_ui_element_point_button>(keypad))
        click(*button);
    EXPECT_THAT(take_actions(), testing::ElementsAre(waypoint, cancel, submit));

    keypad.update_values(ui, {"Depth", ""}, {-3, 0}, 5);
    wait(60);
    EXPECT_THAT(find_visible<c_ui_element_editbox>(keypad), testing::ElementsAre(keypad.boxes[0]));
    keypad.boxes[0]->set_text(ui, "1e99");
    EXPECT_EQ(keypad.get_number(0), 0);

    keypad.hide(ui);
    EXPECT_FALSE(keypad.is_open());
    EXPECT_EQ(keypad.vehicle_id, 0u);
}
