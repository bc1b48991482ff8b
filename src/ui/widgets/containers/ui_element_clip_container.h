// A widget that clips drawing and hit tests to its rectangle. The overlay of its children is not clipped.
#pragma once

#include "ui/widgets/ui_element_composite_ext.h"

class c_ui_element_clip_container : public c_ui_element_composite_ext
{
public:
    using c_ui_element_composite_ext::c_ui_element_composite_ext;

    void render(mm_ui_draw_context& ui, mm_vec2 origin) override;
    mm_ui_element* find_element_at(mm_vec2 point) override;
    bool clips_children() const override { return true; }
};

// Draw a widget's children clipped to its rectangle, or ignoring all clip rectangles.
void render_clipped(mm_ui_element_composite& widget, mm_ui_draw_context& ui, mm_vec2 origin);
void render_unclipped(mm_ui_element_composite& widget, mm_ui_draw_context& ui, mm_vec2 origin);
