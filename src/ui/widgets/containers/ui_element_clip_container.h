// A widget that shows only what lies within its rectangle, and takes the pointer only there. The overlay of its
// children reaches beyond it.
#pragma once

#include "ui/widgets/ui_element_composite_ext.h"

class c_ui_element_clip_container : public c_ui_element_composite_ext
{
public:
    using c_ui_element_composite_ext::c_ui_element_composite_ext;

    void render(mm_ui_draw_context& ui, mm_vec2 origin) override;
    mm_ui_element* find_element_at(mm_vec2 point) override;
};

// Both draw the children of a widget: within its rectangle, or whatever the rectangles around it.
void render_clipped(mm_ui_element_composite& widget, mm_ui_draw_context& ui, mm_vec2 origin);
void render_unclipped(mm_ui_element_composite& widget, mm_ui_draw_context& ui, mm_vec2 origin);
