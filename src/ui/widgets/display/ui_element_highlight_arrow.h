// The tutorial pointer: one resting arrow and three that keep gliding towards it.
#pragma once

#include "ui/widgets/ui_element_composite_ext.h"

class c_ui_element_rotation_image;

class c_ui_element_highlight_arrow final : public c_ui_element_composite_ext
{
public:
    static constexpr uint32_t period = 120; // Updates per glide.

    explicit c_ui_element_highlight_arrow(mm_vec2 position);

    // Shows the arrows on one side of a point, which is relative to the parent's top left corner.
    void point_at(mm_vec2 point, e_ui_side side);

    void init(mm_ui_draw_context& ui) override;
    void update(mm_ui_draw_context& ui) override;
    void render(mm_ui_draw_context& ui, mm_vec2 origin) override;

private:
    static constexpr uint32_t gliding_count = 3;

    c_ui_element_rotation_image* arrows[gliding_count + 1] = {}; // the last one rests
    mm_vec2 away;                                                // Unit vector from the point to the arrows.
    uint32_t phase = 0;
};
