// A titled stack of property rows that opens and closes when its header is clicked. It starts closed.
#pragma once

#include "foundation/math/blend_value.h"
#include "ui/widgets/containers/ui_element_clip_container.h"
#include "ui/widgets/ui_style.h"

class c_ui_element_rectangle_button;
class c_ui_element_rotation_image;

class c_ui_properties_collapsible_section final : public c_ui_element_clip_container
{
public:
    c_ui_properties_collapsible_section(float width, const mm_string& title);

    template <class widget> widget& add_element(mm_ui_draw_context& ui, std::unique_ptr<widget> row)
    {
        row->size = {size.x, ui_size::row};
        widget& added = add_child(ui, std::move(row));
        rows.push_back(&added);
        stack_rows();
        return added;
    }

    void init(mm_ui_draw_context& ui) override;
    void update(mm_ui_draw_context& ui) override;
    void collect_navigable(mm_vec2 origin, const mm_ui_region& region,
                           std::vector<mm_ui_navigation_entry>& out) override;
    using c_ui_element_composite_ext::set_visible;
    void set_visible(mm_ui_draw_context& ui, uint8_t opacity) override;

    bool collapsed = true;
    c_ui_element_rectangle_button* header = nullptr;

private:
    void stack_rows();

    const mm_string title;
    c_math_blend_value<float> openness; // 0 closed, 1 open.
    c_ui_element_rotation_image* arrow = nullptr;
    c_ui_element_composite_ext* bottom_line = nullptr;
    std::vector<c_ui_element_composite_ext*> rows;
};
