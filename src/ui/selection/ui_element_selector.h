// Selectors: two arrow buttons that step through a list of options, without wrapping around.
#pragma once

#include "ui/selection/ui_element_captioned.h"

class c_ui_element_point_button;

// Does everything but hold the values. Each step notifies the listener and posts the action id, unless that is 0.
class c_ui_element_selector_base : public c_ui_element_composite_ext
{
public:
    c_ui_element_selector_base(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor, uint32_t action_id)
        : c_ui_element_composite_ext(position, size, anchor), action_id(action_id)
    {
    }

    uint32_t get_selected_index() const { return selected_index; }
    // Ignores an invalid index, and reports nothing. Without `snap` the labels slide to the option.
    void set_index(uint32_t index, bool snap = true);
    void set_obstacle(mm_ui_draw_context& ui, const char* reason); // Disables it and shows the reason. Null enables it.

    void init(mm_ui_draw_context& ui) override;
    void update(mm_ui_draw_context& ui) override;
    bool opens_navigation_entry() const override { return enabled; }
    using c_ui_element_composite_ext::set_visible;
    void set_visible(mm_ui_draw_context& ui, uint8_t opacity) override;
    void on_child_clicked(mm_ui_draw_context& ui, c_ui_element_composite_ext& child, uint32_t flag) override;

    bool enabled = true; // The labels are dimmed from the next set_visible on.
    c_ui_element_point_button* left_arrow = nullptr;
    c_ui_element_point_button* right_arrow = nullptr;

protected:
    void add_label(mm_ui_draw_context& ui, const mm_string& label);

private:
    float get_target_offset() const { return -static_cast<float>(selected_index) * option_strip->size.x; }
    void place_labels();
    void update_arrows(mm_ui_draw_context& ui);

    const uint32_t action_id;
    c_ui_element_composite_ext* option_strip = nullptr;
    std::vector<c_ui_element_text*> labels;
    uint32_t selected_index = 0;
    float strip_offset = 0;
};

// Add the options after adding the selector to its parent. The first one starts selected.
template <class value_type> class c_ui_element_selector final : public c_ui_element_selector_base
{
public:
    using c_ui_element_selector_base::c_ui_element_selector_base;

    void add_option(mm_ui_draw_context& ui, const value_type& value, const mm_string& label)
    {
        values.push_back(value);
        add_label(ui, label);
    }
    // Selects the first option with that value, if there is one.
    void set_value(const value_type& value, bool snap = true)
    {
        set_index(static_cast<uint32_t>(std::find(values.begin(), values.end(), value) - values.begin()), snap);
    }
    value_type get_value() const { return values.empty() ? value_type{} : value_type(values[get_selected_index()]); }
    const std::vector<value_type>& get_values() const { return values; }

private:
    std::vector<value_type> values;
};

template <class value_type> class c_ui_element_named_selector final : public c_ui_element_captioned
{
public:
    using c_ui_element_captioned::c_ui_element_captioned;

    void init(mm_ui_draw_context& ui) override { selector = &add_control<c_ui_element_selector<value_type>>(ui); }

    c_ui_element_selector<value_type>* selector = nullptr;
};
