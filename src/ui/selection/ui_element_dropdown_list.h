// Dropdown lists. While one is open it takes all keys: Up and Down step, typing searches the labels, Enter and
// Escape close.
#pragma once

#include <functional>

#include "ui/selection/ui_element_captioned.h"

class c_ui_element_rectangle_button;
class c_ui_element_shape;

// Does everything but hold the values.
class c_ui_element_dropdown_list_base : public c_ui_element_composite_ext
{
public:
    // `action_id` is posted after each selection by the player; 0 for none.
    c_ui_element_dropdown_list_base(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor, uint32_t action_id,
                                    float max_list_height = 0.42f);

    uint32_t get_entry_count() const { return static_cast<uint32_t>(rows.size()); }
    uint32_t get_selected_index() const { return selected_index; }
    void set_index(mm_ui_draw_context& ui, uint32_t index); // Ignores an invalid index, and reports nothing.
    const mm_string& get_shown_label() const { return closed_text->text; }
    bool is_open() const;

    void init(mm_ui_draw_context& ui) override;
    void update(mm_ui_draw_context& ui) override;
    mm_ui_element* find_overlay_element_at(mm_vec2 point) override
    {
        return is_open() ? find_element_at(point) : nullptr;
    }
    bool handle_char(mm_ui_draw_context& ui, uint32_t character) override;
    bool handle_key(mm_ui_draw_context& ui, int32_t key, int32_t action) override;
    bool handle_key_repeat(mm_ui_draw_context& ui, int32_t key) override;
    bool handle_gamepad_button(mm_ui_draw_context& ui, int32_t pad, int32_t button, int32_t action) override;
    using c_ui_element_composite_ext::set_visible;
    void set_visible(mm_ui_draw_context& ui, uint8_t opacity) override;
    void on_child_drag(mm_ui_draw_context& ui, c_ui_element_composite_ext& child, int32_t amount) override;
    void on_child_clicked(mm_ui_draw_context& ui, c_ui_element_composite_ext& child, uint32_t flag) override;

    // Runs inside the input handler after each selection by the player, so it must not delete the dropdown.
    std::function<void(mm_ui_draw_context&)> change_callback;
    c_ui_element_rectangle_button* open_button = nullptr;

protected:
    void add_label(mm_ui_draw_context& ui, const mm_string& label);

private:
    class list_box;
    class list_item;

    void toggle_list(mm_ui_draw_context& ui);
    void close_list(mm_ui_draw_context& ui);
    void reset_search();
    void search(mm_ui_draw_context& ui, const mm_string& typed);
    void select_by_key(mm_ui_draw_context& ui, uint32_t index);
    void scroll_to_selected();
    void show_button_state(mm_ui_draw_context& ui);

    const uint32_t action_id;
    const float max_list_height;
    std::vector<list_item*> rows;
    uint32_t selected_index = 0;
    mm_string search_text; // Lower case.
    uint32_t idle_updates = 0;
    c_ui_element_composite_ext* backdrop = nullptr;
    c_ui_element_shape *closed_box = nullptr, *accent_strip = nullptr, *arrow = nullptr, *outline = nullptr;
    c_ui_element_text* closed_text = nullptr;
    list_box* list = nullptr;
};

// Add the entries after adding the dropdown to its parent. The first one starts selected.
template <class value_type> class c_ui_element_dropdown_list final : public c_ui_element_dropdown_list_base
{
public:
    using c_ui_element_dropdown_list_base::c_ui_element_dropdown_list_base;

    void add_entry(mm_ui_draw_context& ui, const value_type& value, const mm_string& label)
    {
        values.push_back(value);
        add_label(ui, label);
    }
    // Selects the first entry with that value, if there is one.
    void set_value(mm_ui_draw_context& ui, const value_type& value)
    {
        set_index(ui, static_cast<uint32_t>(std::find(values.begin(), values.end(), value) - values.begin()));
    }
    value_type get_value() const { return values.empty() ? value_type{} : value_type(values[get_selected_index()]); }
    const std::vector<value_type>& get_values() const { return values; }

private:
    std::vector<value_type> values;
};

template <class value_type> class c_ui_element_named_dropdown_list final : public c_ui_element_captioned
{
public:
    using c_ui_element_captioned::c_ui_element_captioned;

    void init(mm_ui_draw_context& ui) override { dropdown = &add_control<c_ui_element_dropdown_list<value_type>>(ui); }

    c_ui_element_dropdown_list<value_type>* dropdown = nullptr;
};
