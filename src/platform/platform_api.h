// The window system interface: sizes, controllers, modifier keys and the clipboard. Main thread only.
//
// A dedicated server opens no window and never polls, so everything keeps its initial value.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/string.h"

#include <array>

struct GLFWwindow;

struct mm_joystick_state
{
    bool present = false;
    bool in_use = false; // set by the code that claims the controller
    int32_t id = 0;
    std::array<float, 8> axes = {}; // -1 to 1; 0 where the device has fewer
    std::array<bool, 48> buttons = {};
};

struct mm_joystick_button_event
{
    int32_t joystick_id = 0;
    int32_t button = 0;
    int32_t pressed = 0;
};

struct mm_platform_input
{
    mm_platform_input();

    std::array<mm_joystick_state, 8> joysticks; // by id
    mm_ring_queue<mm_joystick_button_event> joystick_button_events;
    bool modifier_held = false; // a Control or Super key, which makes c and v copy and paste
};

class mm_platform_api
{
public:
    void update_joysticks(); // detects which controllers are present
    void update_framebuffer_size();
    void poll_events();

    GLFWwindow* window = nullptr;
    int32_t window_width = 1; // all four sizes are in pixels, and at least 1
    int32_t window_height = 1;
    int32_t framebuffer_width = 1;
    int32_t framebuffer_height = 1;
    float aspect_ratio = 1; // of the window: width / height
    mm_platform_input input;

protected:
    ~mm_platform_api() = default;
};

// Returns false, leaving `out` unchanged, if there is no text. A process without a window uses a private clipboard.
[[nodiscard]] bool get_clipboard_text(mm_string& out);
bool set_clipboard_text(const mm_string& text);
