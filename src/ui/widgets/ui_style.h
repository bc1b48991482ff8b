// The colors, sizes and easing shared by all widgets.
#pragma once

#include "ui/widgets/display/ui_element_text.h"

namespace ui_color
{

inline constexpr mm_color8 none = {0, 0, 0, 0};
inline constexpr mm_color8 black = {0, 0, 0, 255};
// Orange, light blue, light and muted are for texts. The others are dark enough behind light text.
inline constexpr mm_color8 orange = {200, 128, 94, 255};
inline constexpr mm_color8 dark_orange = {150, 84, 56, 255};
inline constexpr mm_color8 light_blue = {104, 176, 208, 255};
inline constexpr mm_color8 blue = {40, 104, 134, 255};
inline constexpr mm_color8 light = {230, 230, 230, 255};
inline constexpr mm_color8 muted = {160, 159, 156, 255}; // Disabled and secondary texts.
inline constexpr mm_color8 grey = {82, 81, 79, 255};
inline constexpr mm_color8 dark = {42, 41, 39, 255};
inline constexpr mm_color8 pure_white = {255, 255, 255, 255};
inline constexpr mm_color8 faint = {255, 255, 255, 50}; // Separator lines.
inline constexpr mm_color8 good = {60, 244, 130, 255};
inline constexpr mm_color8 error = {255, 104, 88, 255};
inline constexpr mm_color8 backdrop = {22, 22, 20, 235};

} // namespace ui_color

// In interface units.
namespace ui_size
{

inline constexpr float button = 0.14f;       // Round buttons and titles.
inline constexpr float row = 0.075f;         // Text lines, sliders and edit boxes.
inline constexpr float line = 0.0025f;       // Thickness of separators.
inline constexpr float track = 0.01f;        // Thickness of slider and scroll bar tracks.
inline constexpr float below_title = 0.165f; // from a title's top to its line
inline constexpr float gap = 0.025f;         // Between rows.
inline constexpr float tooltip_text = 0.42f;
inline constexpr mm_vec2 beyond_screen = {1000, 1000}; // Covers a screen of any aspect ratio.

} // namespace ui_size

namespace ui_look
{

inline constexpr c_ui_text_look title = {ui_color::orange, 0.0006f, 0.9f, e_ui_anchor::bottom_left};

constexpr c_ui_text_look plain(e_ui_anchor alignment, mm_color8 color = ui_color::light)
{
    return {color, 0.0005f, 0.8f, alignment};
}

constexpr c_ui_text_look small(e_ui_anchor alignment, mm_color8 color = ui_color::light)
{
    return {color, 0.00035f, 0.7f, alignment};
}

// A text whose element grows to the height of its lines.
constexpr c_ui_text_look wrapped(e_ui_anchor alignment, mm_color8 color = ui_color::light)
{
    c_ui_text_look look = plain(alignment, color);
    look.fits_height = true;
    return look;
}

} // namespace ui_look

inline constexpr uint8_t disabled_opacity = 80;

// Moves a value a fifth of the remaining distance to its target, and snaps when it is close.
inline void ease_towards(float& value, float target)
{
    constexpr float part = 0.2f, near_enough = 0.0001f;
    value = std::abs(target - value) < near_enough ? target : value + (target - value) * part;
}

// An eased fade between hidden and shown.
struct c_ui_fade
{
    uint8_t advance() // Advances one update.
    {
        ease_towards(value, is_shown ? 1 : 0);
        return get_opacity();
    }
    uint8_t get_opacity() const { return static_cast<uint8_t>(value * 255); }

    bool is_shown = false;
    float value = 0; // 0 to 1
};
