// The color picker of the character creator, and the round button that shows one color.
#pragma once

#include "ui/widgets/controls/ui_element_toggle.h"

class c_ui_element_circle;
class c_ui_element_named_slider;
class c_ui_element_rounded_rectangle;

class c_ui_color_picker final : public c_ui_element_composite_ext
{
public:
    static constexpr uint32_t swatch_action = 68; // Posted by every swatch; owners ignore it.
    static constexpr size_t max_recent_colors = 8;

    enum e_section : uint32_t
    {
        section_palette_1 = 1 << 0,
        section_palette_2 = 1 << 1,
        section_palette_3 = 1 << 2,
        section_recent = 1 << 3,
        section_sliders = 1 << 4
    };

    class paint_button final : public c_ui_element_composite_ext
    {
    public:
        paint_button(float size, mm_color8 color, c_ui_element_toggle_group& group);

        void init(mm_ui_draw_context& ui) override;

        const mm_color8 color;
        c_ui_element_point_button_toggle* toggle = nullptr;

    private:
        c_ui_element_toggle_group& group;
    };

    // A grid of swatches. It reports a click to its listener with the swatch as the child and a flag of 1.
    class paint_box final : public c_ui_element_composite_ext
    {
    public:
        paint_box(mm_vec2 position, float swatch_size, float spacing, float width);

        void add_color(mm_ui_draw_context& ui, mm_color8 color);
        void clear(mm_ui_draw_context& ui);
        void select_color(mm_color8 color); // Turns on the first swatch of that color, and all others off.
        paint_button* find_swatch(mm_color8 color) const;

        void init(mm_ui_draw_context& ui) override;
        void on_child_clicked(mm_ui_draw_context& ui, c_ui_element_composite_ext& child, uint32_t flag) override;

    private:
        void layout();

        const float swatch_size, spacing;
        c_ui_element_toggle_group toggle_group = {.is_always_one = true};
        std::vector<paint_button*> swatches;
        c_ui_element_group* grid = nullptr;
    };

    c_ui_color_picker(mm_vec2 position, uint32_t cancel_action);

    void set_color(mm_ui_draw_context& ui, mm_color8 new_color, bool set_previous);
    void commit_recent_color(mm_ui_draw_context& ui); // Records the current color, unless a palette has it.
    void layout_sections(mm_ui_draw_context& ui);     // Call after changing visible_sections.

    void init(mm_ui_draw_context& ui) override;
    void update(mm_ui_draw_context& ui) override;
    void on_child_clicked(mm_ui_draw_context& ui, c_ui_element_composite_ext& child, uint32_t flag) override;

    mm_color8 color = {255, 255, 255, 255}; // Each update reads it from the sliders.
    mm_color8 previous_color = {255, 255, 255, 255};
    uint32_t visible_sections = UINT32_MAX; // Bits of e_section.
    std::vector<mm_color8> recent_colors;   // Most recent first.
    paint_box* palette_boxes[3] = {};
    paint_box* recent_box = nullptr;
    c_ui_element_named_slider* sliders[3] = {};        // Red, green and blue.
    c_ui_element_point_button* apply_button = nullptr; // The owner sets its click action for each color that it opens.
    c_ui_element_point_button* cancel_button = nullptr;
    c_ui_element_rounded_rectangle* background = nullptr;

private:
    const uint32_t cancel_action;
    c_ui_element_circle *preview_ring = nullptr, *preview_new = nullptr, *preview_previous = nullptr;
};

class c_ui_color_button final : public c_ui_element_composite_ext
{
public:
    c_ui_color_button(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor, const mm_string& label, uint32_t action);

    mm_color8 get_color() const;
    void set_color(mm_color8 color);
    void set_selected(mm_ui_draw_context& ui, bool selected);

    void init(mm_ui_draw_context& ui) override;

    c_ui_element_point_button* button = nullptr;

private:
    const mm_string label;
    const uint32_t action;
    c_ui_element_circle* disc = nullptr;
};
