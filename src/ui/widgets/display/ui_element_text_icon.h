// A capsule with an icon and a text, as a label and as a button.
#pragma once

#include "ui/widgets/display/ui_element_pictures.h"
#include "ui/widgets/display/ui_element_text.h"

class c_ui_element_rectangle_button;

class c_ui_element_text_icon final : public c_ui_element_composite_ext
{
public:
    c_ui_element_text_icon(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor, const mm_string& icon_name,
                           const mm_string& text, e_circle_style style, const c_ui_text_look& look);

    // With a filled disc, the icon is drawn in the background color.
    void set_colors(mm_color8 background, mm_color8 foreground);
    void set_icon_scale(mm_ui_draw_context& ui, float scale);
    void set_icon(mm_ui_draw_context& ui, const mm_string& name) { icon->set_icon(ui, name); }
    void set_text(mm_ui_draw_context& ui, const mm_string& text) { label->set_text(ui, text); }

    void init(mm_ui_draw_context& ui) override;
    using c_ui_element_composite_ext::set_visible;
    void set_visible(mm_ui_draw_context& ui, uint8_t opacity) override;
    void set_size(mm_ui_draw_context& ui, mm_vec2 new_size) override;

    c_ui_element_text* label = nullptr;

private:
    mm_vec2 get_label_size() const { return {size.x - 1.5f * size.y, size.y}; }

    const mm_string icon_name, first_text;
    const e_circle_style style;
    const c_ui_text_look look;
    float icon_scale = 1;
    c_ui_element_capsule* capsule = nullptr;
    c_ui_element_icon* icon = nullptr;
};

class c_ui_element_text_icon_button final : public c_ui_element_composite_ext
{
public:
    c_ui_element_text_icon_button(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor, const mm_string& text,
                                  const mm_string& icon_name, uint32_t action_id);

    void set_enabled(mm_ui_draw_context& ui, bool is_enabled);
    void set_obstacle(mm_ui_draw_context& ui, const char* reason); // Disables it and shows the reason. Null enables it.

    void init(mm_ui_draw_context& ui) override;
    void update(mm_ui_draw_context& ui) override;
    using c_ui_element_composite_ext::set_visible;
    void set_visible(mm_ui_draw_context& ui, uint8_t opacity) override;

private:
    void show_state(mm_ui_draw_context& ui);

    const mm_string text, icon_name;
    const uint32_t action_id;
    c_ui_element_text_icon* text_icon = nullptr;
    c_ui_element_capsule* outline = nullptr;
    c_ui_element_rectangle_button* hit_button = nullptr; // Transparent, above the other children.
};
