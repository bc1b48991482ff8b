#include "ui/selection/ui_element_selector.h"

#include "render/base/ui/ui_draw_context.h"
#include "ui/widgets/containers/ui_element_clip_container.h"
#include "ui/widgets/controls/ui_element_buttons.h"

void c_ui_element_selector_base::init(mm_ui_draw_context& ui)
{
    left_arrow = &add<c_ui_element_point_button>(ui, {}, size.y, e_ui_anchor::top_left, action_id, "arrow_left");
    right_arrow = &add<c_ui_element_point_button>(ui, {}, size.y, e_ui_anchor::top_right, action_id, "arrow_right");
    option_strip =
        &add<c_ui_element_clip_container>(ui, {size.y, 0}, {size.x - 2 * size.y, size.y}, e_ui_anchor::top_left);
}

void c_ui_element_selector_base::add_label(mm_ui_draw_context& ui, const mm_string& label)
{
    labels.push_back(&option_strip->add<c_ui_element_text>(ui, {}, option_strip->size, e_ui_anchor::top_left, label,
                                                           ui_look::plain(e_ui_anchor::centre)));
    place_labels();
}

void c_ui_element_selector_base::set_index(uint32_t index, bool snap)
{
    if (index >= labels.size())
        return;
    selected_index = index;
    if (snap)
        strip_offset = get_target_offset();
    place_labels();
}

void c_ui_element_selector_base::set_obstacle(mm_ui_draw_context& ui, const char* reason)
{
    enabled = !reason;
    for (c_ui_element_point_button* const arrow : {left_arrow, right_arrow})
        arrow->set_obstacle(ui, reason);
    update_arrows(ui);
}

void c_ui_element_selector_base::place_labels()
{
    const float width = option_strip->size.x;
    for (size_t i = 0; i < labels.size(); ++i)
    {
        labels[i]->position.x = static_cast<float>(i) * width + strip_offset;
        labels[i]->is_visible = std::abs(labels[i]->position.x) < 0.999f * width; // The others are clipped entirely.
    }
}

void c_ui_element_selector_base::update_arrows(mm_ui_draw_context& ui)
{
    left_arrow->set_enabled(ui, enabled && selected_index > 0);
    right_arrow->set_enabled(ui, enabled && selected_index + 1 < labels.size());
}

void c_ui_element_selector_base::update(mm_ui_draw_context& ui)
{
    ease_towards(strip_offset, get_target_offset());
    place_labels();
    update_arrows(ui);
    c_ui_element_composite_ext::update(ui);
}

void c_ui_element_selector_base::set_visible(mm_ui_draw_context& ui, uint8_t opacity)
{
    set_all_visible(ui, opacity, {left_arrow, right_arrow});
    for (c_ui_element_text* const label : labels)
    {
        label->set_color(ui, enabled ? ui_color::light : ui_color::muted);
        label->set_visible(ui, opacity);
    }
    is_visible = opacity != 0;
}

void c_ui_element_selector_base::on_child_clicked(mm_ui_draw_context& ui, c_ui_element_composite_ext& child,
                                                  uint32_t flag)
{
    set_index(&child == left_arrow ? selected_index - 1 : selected_index + 1, false);
    update_arrows(ui);
    // When the hovered arrow has become disabled, move the gamepad's hover to the other one.
    if (ui.is_navigating && (left_arrow->is_enabled() || right_arrow->is_enabled()))
    {
        ui.preferred_hover = nullptr;
        if (ui.hover_element == left_arrow && !left_arrow->is_enabled())
            ui.preferred_hover = right_arrow;
        else if (ui.hover_element == right_arrow && !right_arrow->is_enabled())
            ui.preferred_hover = left_arrow;
    }
    c_ui_element_composite_ext::on_child_clicked(ui, child, 0);
}
