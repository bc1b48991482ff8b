// A speech-bubble tooltip around any widget. It points at an anchor point and slides towards it as it fades in. At the
// edge of the screen it moves aside, or to the other side of its point.
#pragma once

#include "foundation/string.h"
#include "ui/widgets/ui_element_composite_ext.h"

class c_ui_element_rounded_rectangle;
class mm_ui_element_image;

class c_ui_element_capsule_tooltip : public c_ui_element_composite_ext
{
public:
    static constexpr uint32_t fade_steps = 15;

    // `point` is relative to the parent's top left corner. The color's alpha is the opacity when fully shown.
    c_ui_element_capsule_tooltip(mm_vec2 point, mm_vec2 size, mm_color8 color, e_ui_side side);

    template <class widget> widget& set_content(mm_ui_draw_context& ui, std::unique_ptr<widget> new_content)
    {
        widget& added = add_child(ui, std::move(new_content));
        content = &added;
        update_layout(ui);
        return added;
    }
    void update_layout(mm_ui_draw_context& ui); // Call after the content's size changes.
    void set_side(mm_ui_draw_context& ui, e_ui_side new_side);
    virtual void set_color(mm_ui_draw_context& ui, mm_color8 new_color);

    void show();
    void hide(bool immediately);

    void init(mm_ui_draw_context& ui) override; // Later calls do nothing.
    void update(mm_ui_draw_context& ui) override;
    void render(mm_ui_draw_context& ui, mm_vec2 origin) override;
    void render_overlay(mm_ui_draw_context& ui, mm_vec2 origin) override;
    using c_ui_element_composite_ext::set_visible;
    void set_visible(mm_ui_draw_context& ui, uint8_t new_opacity) override;

    bool is_overlay = true; // Draw in the overlay pass. The tooltip is never clipped.

private:
    struct blend
    {
        float start = 0;
        float end = 0;
    };

    void add_arrow(mm_ui_draw_context& ui);
    mm_vec2 get_way_to_screen() const;
    void fit_to_screen(mm_ui_draw_context& ui);
    void arrange(mm_ui_draw_context& ui, e_ui_side new_side);
    void place();
    void apply_opacities(mm_ui_draw_context& ui);
    float get_distant_slide() const;

    const mm_vec2 point;
    mm_color8 color;
    e_ui_side side; // Where it is shown if there is room.
    e_ui_side shown_side;
    const uint8_t shown_opacity;
    uint8_t opacity = 255;       // Set by set_visible.
    uint8_t current_opacity = 0; // Progress of the fade.
    mm_vec2 resting_position;    // Without slide and shift.
    mm_vec2 shift;               // Along the screen's edge.
    float slide = 0;
    blend opacity_blend, slide_blend;
    uint32_t step = fade_steps; // The fade ends at fade_steps.
    bool is_shown = false;
    c_ui_element_rounded_rectangle* background = nullptr;
    mm_ui_element_image* arrow = nullptr;
    c_ui_element_composite_ext* content = nullptr;
};
