#include "platform/platform_api.h"

#include <gmock/gmock.h>

#include <GLFW/glfw3.h>

// A fake window system: these replace GLFW's functions in the test program.
namespace
{

struct
{
    bool present = false;
    std::vector<float> axes;
    std::vector<unsigned char> buttons;
    int width = 0;
    int height = 0;
    int pressed_key = 0;
} device;

mm_platform_api& with_window()
{
    static struct : mm_platform_api
    {
    } platform;
    static char place;
    platform.window = reinterpret_cast<GLFWwindow*>(&place);
    return platform;
}

} // namespace

int glfwJoystickPresent(int id)
{
    return device.present && id == 2;
}
const float* glfwGetJoystickAxes(int, int* count)
{
    *count = static_cast<int>(device.axes.size());
    return device.axes.data();
}
const unsigned char* glfwGetJoystickButtons(int, int* count)
{
    *count = static_cast<int>(device.buttons.size());
    return device.buttons.data();
}
void glfwGetWindowSize(GLFWwindow*, int* width, int* height)
{
    *width = device.width;
    *height = device.height;
}
void glfwGetFramebufferSize(GLFWwindow*, int* width, int* height)
{
    *width = 2 * device.width;
    *height = 2 * device.height;
}
int glfwGetKey(GLFWwindow*, int key)
{
    return key == device.pressed_key;
}

TEST(platform_api, follows_the_size_of_its_window)
{
    mm_platform_api& platform = with_window();
    platform.update_framebuffer_size(); // a minimized window has none
    EXPECT_EQ(platform.window_width, 1);
    EXPECT_EQ(platform.framebuffer_height, 1);
    EXPECT_EQ(platform.aspect_ratio, 1);

    device.width = 1280;
    device.height = 640;
    platform.update_framebuffer_size();
    EXPECT_EQ(platform.window_width, 1280);
    EXPECT_EQ(platform.window_height, 640);
    EXPECT_EQ(platform.framebuffer_width, 2560);
    EXPECT_EQ(platform.aspect_ratio, 2);
}

TEST(platform_api, reports_each_change_of_a_controllers_buttons_once)
{
    mm_platform_api& platform = with_window();
    const auto& events = platform.input.joystick_button_events;
    const mm_joystick_state& joystick = platform.input.joysticks[2];
    device = {.present = true, .axes = {0.5f, -1, 0.25f}, .buttons = std::vector<unsigned char>(60, 1)};
    platform.poll_events();
    EXPECT_TRUE(events.empty()) << "not yet known to be there";

    platform.update_joysticks();
    platform.poll_events();
    platform.poll_events();
    EXPECT_THAT(joystick.axes, testing::ElementsAre(0.5f, -1, 0.25f, 0, 0, 0, 0, 0));
    EXPECT_EQ(events.size(), 48u);

    device.buttons = {1, 0};
    platform.input.joystick_button_events.clear();
    platform.poll_events();
    ASSERT_EQ(events.size(), 47u); // the missing ones count as released
    EXPECT_EQ(events[0].joystick_id, 2);
    EXPECT_EQ(events[0].button, 1);
    EXPECT_EQ(events[0].pressed, 0);

    platform.input.joysticks[2].in_use = true;
    device.present = false;
    platform.update_joysticks();
    EXPECT_FALSE(joystick.present);
    EXPECT_FALSE(joystick.in_use);
    EXPECT_EQ(joystick.axes[0], 0.5f);
}

TEST(platform_api, knows_whether_a_modifier_is_held)
{
    mm_platform_api& platform = with_window();
    for (const auto& [key, is_modifier] : {std::pair(GLFW_KEY_RIGHT_SUPER, true), {GLFW_KEY_C, false}})
    {
        device.pressed_key = key;
        platform.poll_events();
        EXPECT_EQ(platform.input.modifier_held, is_modifier);
    }
}

TEST(platform_api, copies_and_pastes_without_a_window)
{
    mm_string text = "before";
    EXPECT_FALSE(get_clipboard_text(text));
    EXPECT_EQ(text, "before");
    EXPECT_TRUE(set_clipboard_text("x = 1"));
    EXPECT_TRUE(get_clipboard_text(text));
    EXPECT_EQ(text, "x = 1");
}
