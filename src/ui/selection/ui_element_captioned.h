// The base of the named dropdown and the named selector: a caption in the upper half and a control in the lower half.
#pragma once

#include "ui/widgets/display/ui_element_text.h"
#include "ui/widgets/ui_style.h"

class c_ui_element_captioned : public c_ui_element_composite_ext
{
public:
    c_ui_element_captioned(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor, const mm_string& label,
                           uint32_t action_id)
        : c_ui_element_composite_ext(position, size, anchor), label(label), action_id(action_id)
    {
    }

    using c_ui_element_composite_ext::set_visible;
    void set_visible(mm_ui_draw_context& ui, uint8_t opacity) override
    {
        set_children_visible(ui, opacity);
        is_visible = opacity != 0;
    }

    c_ui_element_text* label_text = nullptr;

protected:
    // Adds the caption, then the control.
    template <class control> control& add_control(mm_ui_draw_context& ui)
    {
        const mm_vec2 half = {size.x, size.y / 2};
        label_text =
            &add<c_ui_element_text>(ui, {}, half, e_ui_anchor::top_left, label, ui_look::plain(e_ui_anchor::left));
        return add<control>(ui, {0, -half.y}, half, e_ui_anchor::top_left, action_id);
    }

private:
    const mm_string label;
    const uint32_t action_id;
};
