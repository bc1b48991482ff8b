#include "render/base/ui/ui_scissor.h"

#include "foundation/assert.h"
#include "platform/platform_api.h"

#include <algorithm>

// Converts to pixels, including partly covered ones.
static mm_pixel_rectangle to_pixels(const mm_platform_api& platform, mm_vec2 origin, mm_vec2 size)
{
    const mm_vec2 screen = {static_cast<float>(platform.framebuffer_width),
                            static_cast<float>(platform.framebuffer_height)};
    const float aspect = screen.x / screen.y;
    const mm_vec2 place = aspect > 1 ? mm_vec2{origin.x / aspect, origin.y} : mm_vec2{origin.x, origin.y * aspect};
    const float pixels_per_unit = 0.5f * std::min(screen.x, screen.y);
    int32_t first[2], count[2];
    for (uint32_t axis = 0; axis < 2; ++axis)
    {
        const float start = (place[axis] + 1) * 0.5f * screen[axis];
        const float low = std::clamp(std::floor(start), 0.0f, screen[axis]);
        const float high = std::clamp(std::ceil(start + size[axis] * pixels_per_unit), low, screen[axis]);
        first[axis] = static_cast<int32_t>(low);
        count[axis] = static_cast<int32_t>(high - low);
    }
    return {first[0], first[1], count[0], count[1]};
}

static mm_pixel_rectangle intersect(const mm_pixel_rectangle& a, const mm_pixel_rectangle& b)
{
    const int32_t left = std::max(a.x, b.x), bottom = std::max(a.y, b.y);
    return {left, bottom, std::max(0, std::min(a.x + a.width, b.x + b.width) - left),
            std::max(0, std::min(a.y + a.height, b.y + b.height) - bottom)};
}

void mm_ui_scissor::apply_top()
{
    box = current.rectangles.empty() ? std::nullopt : std::optional(current.rectangles.back());
}

void mm_ui_scissor::push_scissor(const mm_platform_api& platform, mm_vec2 origin, mm_vec2 size)
{
    const mm_pixel_rectangle wanted = to_pixels(platform, origin, size);
    current.rectangles.push_back(current.rectangles.empty() ? wanted : intersect(current.rectangles.back(), wanted));
    apply_top();
}

void mm_ui_scissor::pop_scissor()
{
    mm_assert(!current.rectangles.empty());
    current.rectangles.pop_back();
    apply_top();
}

void mm_ui_scissor::set_scissor_clipping(bool is_enabled)
{
    current.is_clipping = is_enabled;
    if (is_enabled)
        apply_top();
    else
        box.reset();
}

void mm_ui_scissor::clear_scissor_stack()
{
    current.rectangles.clear();
    set_scissor_clipping(false);
}

void mm_ui_scissor::restore_scissor_state(const state& saved)
{
    current = saved;
    set_scissor_clipping(saved.is_clipping);
}
