// The trim indicator: two pads that each show a two-axis trim value. A value that just changed is highlighted.
#pragma once

#include <array>

#include "ui/widgets/ui_element_composite_ext.h"

class c_ui_element_circle;
class c_ui_element_text;

class c_ui_trim final : public c_ui_element_composite_ext
{
public:
    c_ui_trim(mm_vec2 position, e_ui_anchor anchor) : c_ui_element_composite_ext(position, {0.5f, 0}, anchor) {}

    void set_values(const std::array<float, 4>& new_values); // x1, y1, x2 and y2, nominally -1 to 1.

    void init(mm_ui_draw_context& ui) override;
    void update(mm_ui_draw_context& ui) override;

    c_ui_element_circle* dots[2] = {};
    c_ui_element_text* read_outs[4] = {};

private:
    mm_string format_value(uint32_t index) const;

    std::array<float, 4> values = {};
    uint32_t highlight_counters[4] = {}; // Updates left.
};
