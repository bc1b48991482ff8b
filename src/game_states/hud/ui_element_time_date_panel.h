// The time of day as a dial with the sun and the moon, next to the date; and the minimap's notification badge.
#pragma once

#include "render/base/ui/ui_draw_context.h"
#include "ui/widgets/ui_element_composite_ext.h"

class c_ui_element_notification_icon;
class c_ui_element_text_icon;

class c_ui_element_map_sun_moon final : public c_ui_element_composite_ext
{
public:
    using c_ui_element_composite_ext::c_ui_element_composite_ext;

    void init(mm_ui_draw_context& ui) override;
    void render(mm_ui_draw_context& ui, mm_vec2 origin) override;
    using c_ui_element_composite_ext::set_visible;
    void set_visible(mm_ui_draw_context& ui, uint8_t new_opacity) override;

    float time_of_day = 0; // 0 to 1; the sun is at the top at 0.5.

private:
    mm_ui_picture circle, semicircle, sundial;
    uint8_t opacity = 255;
};

class c_ui_element_time_date_panel final : public c_ui_element_composite_ext
{
public:
    c_ui_element_time_date_panel(mm_vec2 position, e_ui_anchor anchor)
        : c_ui_element_composite_ext(position, {0.588f, 0.14f}, anchor)
    {
    }

    void set_time(mm_ui_draw_context& ui, float day_fraction, const mm_string& text);

    void init(mm_ui_draw_context& ui) override;
    using c_ui_element_composite_ext::set_visible;
    void set_visible(mm_ui_draw_context& ui, uint8_t opacity) override;

private:
    c_ui_element_map_sun_moon* dial = nullptr;
    c_ui_element_text_icon* date = nullptr;
};

// Holds the badge, which is hidden at first.
class c_ui_element_minimap_notification_panel final : public c_ui_element_composite_ext
{
public:
    using c_ui_element_composite_ext::c_ui_element_composite_ext;

    void init(mm_ui_draw_context& ui) override;

    c_ui_element_notification_icon* badge = nullptr;
};
