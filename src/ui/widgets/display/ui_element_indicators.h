// Small read-only widgets: the percent bar, the notification badge and the heading.
#pragma once

#include "ui/widgets/display/ui_element_shapes.h"
#include "ui/widgets/display/ui_element_text.h"

// A capsule that is filled from the left.
class c_ui_element_percent_bar final : public c_ui_element_composite_ext
{
public:
    c_ui_element_percent_bar(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor, mm_color8 background_color,
                             mm_color8 fill_color);

    void init(mm_ui_draw_context& ui) override;
    void render(mm_ui_draw_context& ui, mm_vec2 origin) override;
    using c_ui_element_composite_ext::set_visible;
    void set_visible(mm_ui_draw_context& ui, uint8_t opacity) override;
    void set_size(mm_ui_draw_context& ui, mm_vec2 new_size) override;

    float fraction = 1;
    c_ui_element_capsule* background = nullptr;
    c_ui_element_capsule* fill_capsule = nullptr;
    c_ui_element_composite_ext* overlay = nullptr; // An optional child, drawn over the bar at the bar's origin.

private:
    const mm_color8 background_color, fill_color;
};

// A red disc with a count. The owner sets the text.
class c_ui_element_notification_icon final : public c_ui_element_composite_ext
{
public:
    using c_ui_element_composite_ext::c_ui_element_composite_ext;

    void init(mm_ui_draw_context& ui) override;
    using c_ui_element_composite_ext::set_visible;
    void set_visible(mm_ui_draw_context& ui, uint8_t opacity) override;

    c_ui_element_circle* disc = nullptr;
    c_ui_element_text* text = nullptr;
};

// An upper-case title with a line below it. It takes the height of both, plus half the bottom margin.
class c_ui_element_heading final : public c_ui_element_composite_ext
{
public:
    c_ui_element_heading(mm_vec2 position, float width, e_ui_anchor anchor, const mm_string& label, float text_scale,
                         float bottom_margin);

    void init(mm_ui_draw_context& ui) override;
    using c_ui_element_composite_ext::set_visible;
    void set_visible(mm_ui_draw_context& ui, uint8_t opacity) override { set_children_visible(ui, opacity); }

    c_ui_element_text* text = nullptr;

private:
    const mm_string label;
    const float text_scale, bottom_margin;
};
