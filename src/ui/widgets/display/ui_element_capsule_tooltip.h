// A speech bubble around any widget. It points at a place, and slides towards it as it fades in.
#pragma once

#include "foundation/string.h"
#include "ui/widgets/ui_element_composite_ext.h"

class c_ui_element_rounded_rectangle;
class mm_ui_element_image;

class c_ui_element_capsule_tooltip : public c_ui_element_composite_ext
{
public:
    static constexpr uint32_t fade_steps = 15;

    // The point is counted from the parent's upper left corner. The colour's alpha is the opacity that it fades in to.
    c_ui_element_capsule_tooltip(mm_vec2 point, mm_vec2 size, mm_color8 colour, e_ui_side side);

    template <class widget> widget& set_content(mm_ui_draw_context& ui, std::unique_ptr<widget> new_content)
    {
        widget& added = add_child(ui, std::move(new_content));
        content = &added;
        update_layout(ui);
        return added;
    }
    void update_layout(mm_ui_draw_context& ui); // after a change of the content's size
    void set_side(mm_ui_draw_context& ui, e_ui_side new_side);
    virtual void set_colour(mm_ui_draw_context& ui, mm_color8 new_colour);

    void show();
    void hide(bool immediately);

    void init(mm_ui_draw_context& ui) override; // only the first call counts
    void update(mm_ui_draw_context& ui) override;
    void render(mm_ui_draw_context& ui, mm_vec2 origin) override;
    void render_overlay(mm_ui_draw_context& ui, mm_vec2 origin) override;
    void set_visible(mm_ui_draw_context& ui, uint8_t new_opacity) override;

    bool is_overlay = true; // above all the rest; it's never clipped, either way

private:
    struct blend
    {
        float start = 0;
        float end = 0;
    };

    void add_arrow(mm_ui_draw_context& ui);
    void place();
    void apply_opacities(mm_ui_draw_context& ui);
    float get_distant_slide() const;

    const mm_vec2 point;
    mm_color8 colour;
    e_ui_side side;
    const uint8_t shown_opacity;
    uint8_t opacity = 255;       // as its owner wants it
    uint8_t current_opacity = 0; // as far as it has faded in
    float slide = 0;
    blend opacity_blend, slide_blend;
    uint32_t step = fade_steps; // of the fade, which has then ended
    bool is_shown = false;
    c_ui_element_rounded_rectangle* background = nullptr;
    mm_ui_element_image* arrow = nullptr;
    c_ui_element_composite_ext* content = nullptr;
};
