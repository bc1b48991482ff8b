// The colors that the HUD adds to those of the widgets.
#pragma once

#include "ui/widgets/ui_style.h"

namespace hud_color
{

inline constexpr mm_color8 green = ui_color::good;
inline constexpr mm_color8 yellow = {244, 226, 60, 255};
inline constexpr mm_color8 pink = {244, 60, 160, 255};
inline constexpr mm_color8 cyan = {60, 244, 244, 255};

} // namespace hud_color

inline constexpr c_ui_text_look hud_large_text = {ui_color::light, 0.0006f, 0.9f, e_ui_anchor::centre};
