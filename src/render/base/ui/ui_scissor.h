// The stack of clip rectangles of an interface. Each is intersected with the one below it.
#pragma once

#include "foundation/math/vector.h"

#include <optional>
#include <vector>

class mm_platform_api;

// A rectangle in pixels from the bottom left of the framebuffer, as glScissor takes it.
struct mm_pixel_rectangle
{
    bool operator==(const mm_pixel_rectangle&) const = default;

    int32_t x = 0, y = 0, width = 0, height = 0;
};

class mm_ui_scissor
{
public:
    struct state
    {
        std::vector<mm_pixel_rectangle> rectangles; // The last one is active.
        bool is_clipping = true;
    };

    // Pushes a rectangle in interface units from the screen center. It applies even while clipping is switched off.
    void push_scissor(const mm_platform_api& platform, mm_vec2 origin, mm_vec2 size);
    void pop_scissor();
    void set_scissor_clipping(bool is_enabled); // Doesn't change the stack.

    // To draw outside all clip rectangles: save, clear, draw, restore.
    state save_scissor_state() const { return current; }
    void clear_scissor_stack();
    void restore_scissor_state(const state& saved);

    const std::optional<mm_pixel_rectangle>& get_box() const { return box; } // Empty when nothing is clipped.

private:
    void apply_top();

    state current;
    std::optional<mm_pixel_rectangle> box;
};
