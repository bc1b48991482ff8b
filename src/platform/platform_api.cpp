#include "platform/platform_api.h"

#include <GLFW/glfw3.h>

mm_platform_input::mm_platform_input()
{
    for (size_t id = 0; id < joysticks.size(); ++id)
        joysticks[id].id = static_cast<int32_t>(id);
}

void mm_platform_api::update_joysticks()
{
    for (mm_joystick_state& joystick : input.joysticks)
        if (const bool present = glfwJoystickPresent(joystick.id); present != joystick.present)
        {
            joystick.present = present;
            joystick.in_use = false;
        }
}

void mm_platform_api::update_framebuffer_size()
{
    int width = 0, height = 0, buffer_width = 0, buffer_height = 0;
    if (window)
    {
        glfwGetWindowSize(window, &width, &height);
        glfwGetFramebufferSize(window, &buffer_width, &buffer_height);
    }
    window_width = std::max(width, 1);
    window_height = std::max(height, 1);
    framebuffer_width = std::max(buffer_width, 1);
    framebuffer_height = std::max(buffer_height, 1);
    aspect_ratio = static_cast<float>(window_width) / static_cast<float>(window_height);
}

template <class target, class source> static void copy_or_zero(target& to, const source* from, int count)
{
    const size_t copied = from ? std::min<size_t>(std::max(count, 0), to.size()) : 0;
    std::fill(std::copy_n(from, copied, to.begin()), to.end(), typename target::value_type());
}

void mm_platform_api::poll_events()
{
    glfwPollEvents();
    if (window)
        input.modifier_held =
            std::ranges::any_of(std::initializer_list<int>{GLFW_KEY_LEFT_CONTROL, GLFW_KEY_RIGHT_CONTROL,
                                                           GLFW_KEY_LEFT_SUPER, GLFW_KEY_RIGHT_SUPER},
                                [this](int key) { return glfwGetKey(window, key) == GLFW_PRESS; });

    for (mm_joystick_state& joystick : input.joysticks)
    {
        if (!joystick.present)
            continue;
        int count = 0;
        const float* axes = glfwGetJoystickAxes(joystick.id, &count);
        copy_or_zero(joystick.axes, axes, count);

        const auto before = joystick.buttons;
        const unsigned char* buttons = glfwGetJoystickButtons(joystick.id, &count);
        copy_or_zero(joystick.buttons, buttons, count);
        for (size_t i = 0; i < before.size(); ++i)
            if (joystick.buttons[i] != before[i])
                input.joystick_button_events.push_back(
                    {joystick.id, static_cast<int32_t>(i), static_cast<int32_t>(joystick.buttons[i])});
    }
}

static std::optional<mm_string> own_clipboard;

// Whether the last call reached a window system.
static bool has_window_system()
{
    return glfwGetError(nullptr) != GLFW_NOT_INITIALIZED;
}

bool get_clipboard_text(mm_string& out)
{
    const char* text = glfwGetClipboardString(nullptr);
    if (!text && !has_window_system() && own_clipboard)
        text = own_clipboard->c_str();
    if (!text)
        return false;
    out = text;
    return true;
}

bool set_clipboard_text(const mm_string& text)
{
    glfwGetError(nullptr); // clears any earlier error
    glfwSetClipboardString(nullptr, text.c_str());
    if (!has_window_system())
        own_clipboard = text;
    return true;
}
