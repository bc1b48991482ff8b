// The character's condition: a row of debuff icons above bars that only show while they have something to say.
#pragma once

#include "foundation/string.h"
#include "ui/widgets/containers/ui_element_view_container.h"

class c_ui_element_capsule;
class c_ui_element_icon;
class c_ui_element_percent_bar;

class c_ui_element_hud_stats final : public c_ui_element_composite_ext
{
public:
    class stat_bar final : public c_ui_element_view_container
    {
    public:
        stat_bar(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor, const mm_string& icon_name, mm_color8 fill_color,
                 mm_color8 back_color);

        void set_value(float new_value); // 0 to 1. A change keeps the bar open for a second.
        void set_color(mm_color8 color);

        void init(mm_ui_draw_context& ui) override;
        void update(mm_ui_draw_context& ui) override;

        float value = 1;
        uint32_t display_timer = 0;

    private:
        void set_content_opacity(mm_ui_draw_context& ui, uint8_t content_opacity) override;

        const mm_string icon_name;
        const mm_color8 fill_color, back_color;
        c_ui_element_capsule* back = nullptr;
        c_ui_element_percent_bar* bar = nullptr;
        c_ui_element_icon* icon = nullptr;
    };

    using c_ui_element_composite_ext::c_ui_element_composite_ext;

    void set_debuffs(uint32_t status_flags);

    void init(mm_ui_draw_context& ui) override;
    void update(mm_ui_draw_context& ui) override; // Reads the game settings.

    stat_bar *health = nullptr, *oxygen = nullptr, *outfit_air = nullptr, *warmth = nullptr;
    bool has_outfit_air = false;
    std::vector<c_ui_element_view_container*> active_debuffs; // From right to left.

private:
    class debuff_icon;

    std::vector<c_ui_element_view_container*> debuff_icons;
};
