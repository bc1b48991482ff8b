// The rectangles to which elements confine what they draw. Each lies within the one that was pushed before it.
#pragma once

#include "foundation/math/vector.h"

#include <optional>
#include <vector>

class mm_platform_api;

// From the lower left corner of the framebuffer, as the scissor test takes it.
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
        std::vector<mm_pixel_rectangle> rectangles; // the last one is in force
        bool is_clipping = true;
    };

    // In interface units, from the middle of the screen. It holds even while clipping is off.
    void push_scissor(const mm_platform_api& platform, mm_vec2 origin, mm_vec2 size);
    void pop_scissor();
    void set_scissor_clipping(bool is_enabled); // leaves the rectangles alone

    // For an element that draws outside all rectangles, with some of its own: save, clear, draw, restore.
    state save_scissor_state() const { return current; }
    void clear_scissor_stack();
    void restore_scissor_state(const state& saved);

    const std::optional<mm_pixel_rectangle>& get_box() const { return box; } // none: the whole screen

private:
    void apply_top();

    state current;
    std::optional<mm_pixel_rectangle> box;
};
