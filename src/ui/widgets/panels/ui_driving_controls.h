// The panel that lists a seat's controls. It collapses to its hint line, and then fades out after ten seconds.
#pragma once

#include "foundation/math/blend_value.h"
#include "ui/widgets/ui_element_composite_ext.h"

class c_ui_element_text;

class c_ui_driving_controls final : public c_ui_element_composite_ext
{
public:
    c_ui_driving_controls(mm_vec2 position, e_ui_anchor anchor);

    void set_content(mm_ui_draw_context& ui, const mm_string& title, const mm_string& body);
    void replace_lines(mm_ui_draw_context& ui, const mm_string& body); // Leaves a collapsed panel as it is.
    bool is_collapsed() const { return collapsed; }
    void set_collapsed(mm_ui_draw_context& ui, bool is_now_collapsed); // Ignored while the height is still changing.

    float get_top() const { return is_visible && opacity_blend.current > 0 ? position.y + size.y : 0; }

    void init(mm_ui_draw_context& ui) override;
    void update(mm_ui_draw_context& ui) override;
    using c_ui_element_composite_ext::set_visible;
    void set_visible(mm_ui_draw_context& ui, uint8_t opacity) override; // Leaves is_visible to the owner.
    void set_size(mm_ui_draw_context& ui, mm_vec2 new_size) override;

private:
    mm_string get_hint() const;
    void restore_opacity(mm_ui_draw_context& ui);
    void stack_texts(mm_ui_draw_context& ui); // Call after changing them.

    c_ui_element_text *title_text = nullptr, *body_text = nullptr, *hint_text = nullptr, *view_hint_text = nullptr;
    c_ui_element_composite_ext *separator = nullptr, *background = nullptr, *clip_container = nullptr;
    c_math_blend_value<float> height_blend, opacity_blend;
    uint32_t collapsed_updates = 0;
    float expanded_height = 0;
    bool collapsed = false;
};
