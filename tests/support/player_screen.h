// The screen, keyboard, mouse and gamepad of a player without a window: draws an application's frames off-screen,
// through its own render operation, and calls its input operations.
#pragma once

#include <fstream>
#include <memory>
#include <string>
#include <string_view>
#include <utility>

#include "foundation/io/texture_file.h"
#include "game_states/simulation/simulation_state.h"
#include "platform/input/input_action.h"
#include "platform/input/key_codes.h"
#include "platform/input/pointer_event.h"
#include "platform/platform.h"
#include "render/base/resources/resource_manager.h"
#include "render/base/resources/resource_target.h"
#include "server/application/application_state_game.h"
#include "support/gl_context.h"

// Returns no_key for an unknown name.
inline int32_t get_key_code(std::string_view name)
{
    for (int32_t key = 0; get_key_name(key) != "invalid_key"; ++key)
    {
        if (get_key_name(key) == name)
            return key;
    }
    return no_key;
}

class player_screen
{
public:
    static constexpr mm_vec2i full_size = {1600, 900};

    // Construct it before the application's enter.
    player_screen(mm_platform& platform, c_application_state_game& application, mm_vec2i size = full_size)
        : width(size.x), height(size.y), platform(platform), application(application)
    {
        platform.window_width = platform.framebuffer_width = width;
        platform.window_height = platform.framebuffer_height = height;
        platform.aspect_ratio = static_cast<float>(width) / static_cast<float>(height);
        application.has_graphics = true;
    }
    ~player_screen() { g_is_gamepad_used = false; }

    // ---- The screen ----

    // Does a frame's work except for the drawing: animates the interface and moves the camera. Call it after each tick.
    void update()
    {
        if (get_pad().present)
            application.on_gamepad_axes(get_pad());
        c_game_state_simulation& simulation = *application.simulation;
        const bool is_playing = application.get_game_state() == e_game_state::simulation;
        const bool is_shown = is_playing && simulation.is_world_ready();
        const uint64_t now = application.get_time_ns();
        if (is_playing) // The HUD is also drawn over the map.
            simulation.update_interface(application.get_state_context(), static_cast<uint32_t>(now / 1000000));
        const mm_ticket_lock world = application.lock_world();
        if (is_shown)
        {
            simulation.update_view(application.get_state_context(), 1);
            simulation.place_labels(application.get_state_context().application_data, 1);
        }
        application.flush_deferred_resources(); // They would pile up between the drawn frames.
    }

    // Draws a frame into `image`. Returns false if OpenGL is not available.
    [[nodiscard]] bool draw()
    {
        if (!context)
            context = std::make_unique<gl_context>();
        if (!context->is_usable() || !context->make_current())
            return false;
        if (!target)
        {
            target = application.resource_manager->create_target(static_cast<uint32_t>(width),
                                                                 static_cast<uint32_t>(height), e_target_format::rgba8,
                                                                 e_target_format::depth_stencil, "screen");
            application.resource_manager->create_pending(platform.file_system);
        }
        application.render(target);
        target->bind();
        read_image();
        return true;
    }

    // Reads into `image` what the current framebuffer shows.
    void read_image()
    {
        image.allocate(e_image_format::rgba, static_cast<uint16_t>(width), static_cast<uint16_t>(height));
        glReadPixels(0, 0, width, height, GL_RGBA, GL_UNSIGNED_BYTE, image.data.data);
    }

    // Draws a frame and writes it as a PNG file. Returns false if OpenGL is not available or the file can't be written.
    [[nodiscard]] bool save(const std::string& path) { return draw() && write_image(path); }

    [[nodiscard]] bool write_image(const std::string& path) const
    {
        mm_buffer png;
        mm_image::encode_png(image, png);
        std::ofstream file(path, std::ios::binary);
        file.write(reinterpret_cast<const char*>(png.data), png.size);
        return !png.empty() && file.flush();
    }
    mm_image image; // The last frame, as RGBA. Rows count from the bottom.

    // ---- The keyboard. Keys have the names of get_key_name ----

    // Returns false for an unknown name.
    [[nodiscard]] bool set_key(std::string_view name, bool is_down)
    {
        const int32_t key = get_key_code(name);
        if (name == "lctrl" || name == "rctrl" || name == "lsuper" || name == "rsuper")
            platform.input.modifier_held = is_down;
        if (key != no_key)
            application.on_key(key, is_down ? press_action : 0);
        return key != no_key;
    }
    [[nodiscard]] bool press_key(std::string_view name) { return set_key(name, true) && set_key(name, false); }
    void enter_text(std::string_view text)
    {
        for (const char character : text)
            application.on_char_input(static_cast<uint8_t>(character));
    }

    // ---- The mouse. Positions are pixels from the top left corner ----

    void move_pointer(mm_vec2 position)
    {
        const mm_vec2 next = to_pointer(position) - mm_vec2{1, 1};
        const mm_vec2 moved = next - pointer.position;
        pointer.position = next;
        application.on_mouse_move(pointer, moved, 0);
    }
    // Turns the view: moves the mouse by pixels, but not the pointer.
    void look(mm_vec2 moved) { application.on_mouse_move(pointer, to_pointer(moved), 0); }
    void turn_wheel(int32_t steps) { application.on_mouse_move(pointer, {}, steps); }
    // 0 left, 1 right, 2 middle.
    void set_button(int32_t button, bool is_down)
    {
        application.on_mouse_button(pointer, button, is_down ? press_action : 0);
    }
    void click(mm_vec2 position, int32_t button = 0)
    {
        move_pointer(position);
        set_button(button, true);
        set_button(button, false);
    }

    // ---- The gamepad, which is connected once it is used. update() passes on its axes ----

    // Returns false for an unknown axis. -1 is a stick that is pushed ahead or to the left, and a released trigger.
    [[nodiscard]] bool move_pad_axis(uint32_t axis, float value)
    {
        connect_pad();
        if (axis >= get_pad().axes.size())
            return false;
        get_pad().axes[axis] = value;
        return true;
    }
    [[nodiscard]] bool set_pad_button(uint32_t button, bool is_down)
    {
        connect_pad();
        if (button >= get_pad().buttons.size())
            return false;
        get_pad().buttons[button] = is_down;
        application.on_gamepad_buttons(get_pad(), static_cast<int32_t>(button), is_down ? press_action : 0);
        return true;
    }
    void unplug_pad() { get_pad().present = false; } // The device doesn't report a release.

    const int32_t width, height; // pixels

private:
    mm_joystick_state& get_pad() { return platform.input.joysticks[0]; }
    void connect_pad()
    {
        if (!std::exchange(get_pad().present, true))
            get_pad().axes[4] = get_pad().axes[5] = -1; // the triggers
    }

    mm_vec2 to_pointer(mm_vec2 pixels) const
    {
        return {2 * pixels.x / static_cast<float>(width), 2 * pixels.y / static_cast<float>(height)};
    }

    mm_platform& platform;
    c_application_state_game& application;
    std::unique_ptr<gl_context> context; // Made for the first frame.
    mm_resource_target* target = nullptr;
    mm_pointer_event pointer;
};
