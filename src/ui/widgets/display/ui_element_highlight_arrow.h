// Draws the player's eye to a place: an arrow that points at it, and three more that keep gliding up to that one.
#pragma once

#include "ui/widgets/ui_element_composite_ext.h"

class c_ui_element_rotation_image;

class c_ui_element_highlight_arrow final : public c_ui_element_composite_ext
{
public:
    static constexpr uint32_t period = 120; // updates that an arrow glides

    explicit c_ui_element_highlight_arrow(mm_vec2 position);

    // Shows it, on that side of a point that is counted from the parent's upper left corner.
    void point_at(mm_vec2 point, e_ui_side side);

    void init(mm_ui_draw_context& ui) override;
    void update(mm_ui_draw_context& ui) override;
    void render(mm_ui_draw_context& ui, mm_vec2 origin) override;

private:
    static constexpr uint32_t gliding_count = 3;

    c_ui_element_rotation_image* arrows[gliding_count + 1] = {}; // the last one rests
    mm_vec2 away;                                                // from the point to the arrows, of length 1
    uint32_t phase = 0;
};
