// Helpers for interface tests: a screen, a fixed-width test font and element searches.
#pragma once

#include "platform/input/key_codes.h"
#include "platform/platform.h"
#include "render/base/ui/bitmap_font.h"
#include "render/base/ui/ui.h"

// At the scale of plain texts a letter is 0.02 units wide, and a line 0.05 high.
inline std::shared_ptr<mm_bitmap_font> make_even_font()
{
    auto font = std::make_shared<mm_bitmap_font>();
    font->line_height = 100;
    for (uint32_t code = ' '; code <= '~'; ++code)
        font->glyphs.push_back({.code = code, .width = 40, .height = 100, .x_advance = 40});
    return font;
}

inline void open_wide_screen(mm_platform_api& platform)
{
    platform.framebuffer_width = 1920;
    platform.framebuffer_height = 1080;
    platform.aspect_ratio = 1920.0f / 1080;
}

// Returns the pointer position for an offset from the element's center.
inline mm_vec2 get_pointer_over(const mm_ui& ui, const mm_ui_element& element, mm_vec2 offset = {})
{
    const mm_vec2 point = element.get_absolute_position() + element.size * 0.5f + offset;
    return {2 * point.x / ui.size.x - 1, 1 - 2 * point.y / ui.size.y};
}

// Collects the visible elements of a class, in drawing order.
template <class element> void collect_visible(mm_ui_element& root, std::vector<element*>& found)
{
    if (!root.is_visible)
        return;
    if (auto* const wanted = dynamic_cast<element*>(&root))
        found.push_back(wanted);
    if (auto* const composite = dynamic_cast<mm_ui_element_composite*>(&root))
    {
        for (const std::unique_ptr<mm_ui_element>& child : composite->get_children())
            collect_visible(*child, found);
    }
}

template <class element> std::vector<element*> find_visible(mm_ui_element& root)
{
    std::vector<element*> found;
    collect_visible(root, found);
    return found;
}

// Returns whether a visible element of a class of texts contains the words.
template <class text_element> bool shows(mm_ui_element& root, std::string_view words)
{
    return std::ranges::any_of(find_visible<text_element>(root), [&](const text_element* element)
                               { return element->text.view().find(words) != std::string_view::npos; });
}
