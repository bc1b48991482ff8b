// A row of tabs, of which one is selected. The gamepad's tab buttons cycle through them.
#pragma once

#include "ui/widgets/containers/ui_element_clip_container.h"

class c_ui_element_rectangle;
class c_ui_element_rectangle_button;
class c_ui_element_text;
class c_ui_element_tool_shelf;

class c_ui_element_tab_button_group final : public c_ui_element_composite_ext
{
public:
    // A tab that isn't selected is shorter, which clips off the bar at its foot.
    class button final : public c_ui_element_clip_container
    {
    public:
        button(float height, const mm_string& label, uint32_t action_id);

        void init(mm_ui_draw_context& ui) override;
        void update(mm_ui_draw_context& ui) override;
        using c_ui_element_composite_ext::set_visible;
        void set_visible(mm_ui_draw_context& ui, uint8_t new_opacity) override;

        c_ui_element_rectangle_button* hit_button = nullptr;
        bool selected = false;

    private:
        const mm_string label;
        const uint32_t action_id;
        uint8_t opacity = 255;
        c_ui_element_text* label_text = nullptr;
        c_ui_element_composite_ext* outline = nullptr;
    };

    using c_ui_element_composite_ext::c_ui_element_composite_ext;

    button& add_tab(mm_ui_draw_context& ui, const mm_string& label, uint32_t action_id = 0); // The first is selected.
    void select(size_t index);                                                               // Posts no action.
    size_t get_selected_index() const; // The number of tabs if none is selected.

    void init(mm_ui_draw_context& ui) override;
    void update(mm_ui_draw_context& ui) override;
    bool is_tab_target() const override { return is_visible; }
    bool on_tab_left(mm_ui_draw_context& ui) override { return step(ui, tabs.size() - 1); }
    bool on_tab_right(mm_ui_draw_context& ui) override { return step(ui, 1); }
    using c_ui_element_composite_ext::set_visible;
    void set_visible(mm_ui_draw_context& ui, uint8_t opacity) override;
    void on_child_clicked(mm_ui_draw_context& ui, c_ui_element_composite_ext& child, uint32_t flag) override;

    std::vector<button*> tabs;
    c_ui_element_tool_shelf* tab_shelf = nullptr;

private:
    bool step(mm_ui_draw_context& ui, size_t count);

    c_ui_element_rectangle* underline = nullptr;
};
