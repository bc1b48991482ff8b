// A square box with a tick that grows in and out.
#pragma once

#include "ui/widgets/ui_element_composite_ext.h"

class c_ui_element_icon_rectangle;
class c_ui_element_rectangle_button;

class c_ui_element_checkbox final : public c_ui_element_composite_ext
{
public:
    c_ui_element_checkbox(mm_vec2 position, float size, e_ui_anchor anchor, bool ticked)
        : c_ui_element_composite_ext(position, {size, size}, anchor), ticked(ticked)
    {
    }

    void set_obstacle(mm_ui_draw_context& ui, const char* reason); // Disables it and shows the reason. Null enables it.

    void init(mm_ui_draw_context& ui) override;
    void update(mm_ui_draw_context& ui) override;
    using c_ui_element_composite_ext::set_visible;
    void set_visible(mm_ui_draw_context& ui, uint8_t opacity) override { set_children_visible(ui, opacity); }

    bool ticked; // A click flips it after the listener has been notified.
    c_ui_element_rectangle_button* hit_button = nullptr;

private:
    c_ui_element_icon_rectangle* box = nullptr;
    c_ui_element_icon_rectangle* tick = nullptr;
};
