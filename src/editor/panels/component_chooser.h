// The inventory of the editors: a searchable grid of everything that can be placed, next to a description.
//
// Buttons post the chooser actions. Their owner then uses `active_item`, the one that was pressed last.
#pragma once

#include "editor/panels/component_item.h"
#include "ui/screens/screen_parts.h"

#include <map>

class c_component_pictures;
class c_ui_component_info_panel;
class c_ui_element_editbox;
class c_ui_element_scroll_container;

// Posted by the chooser's and the hotbar's buttons.
enum e_chooser_action : uint32_t
{
    chooser_action_press = 90,
    chooser_action_choose = 91,
    chooser_action_put_on_hotbar = 92, // on a double click, before `choose`
    hotbar_action_press = 93,
    hotbar_action_choose = 94
};

enum class e_chooser_grouping : uint32_t
{
    none,
    category,
    a_to_z
};

class c_ui_component_chooser final : public c_ui_screen_view
{
public:
    class component_button;

    c_ui_component_chooser(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor, uint32_t close_action,
                           c_component_pictures& pictures)
        : c_ui_screen_view(position, size, anchor), close_action(close_action), pictures(pictures)
    {
    }

    // Returns the existing item if there is one for the same object. Call `refresh` after adding items.
    component_chooser_item& add_item(mm_ui_draw_context& ui, const component_chooser_item& item);
    component_chooser_item* find_item(std::string_view hotbar_key) const;
    void refresh(mm_ui_draw_context& ui);                                    // Filters, sorts and places the buttons.
    void select(mm_ui_draw_context& ui, const component_chooser_item* item); // Marks and describes it. May be null.
    void open(mm_ui_draw_context& ui, bool opens); // Moves the focus to the search box, or away.

    void init(mm_ui_draw_context& ui) override;
    void update(mm_ui_draw_context& ui) override;

    std::vector<std::unique_ptr<component_chooser_item>> items; // never shrinks
    component_chooser_item* active_item = nullptr;
    const component_chooser_item* selected_item = nullptr;
    e_chooser_grouping grouping = e_chooser_grouping::category;
    mm_string filter;                       // in lower case; follows the search box
    std::vector<component_button*> buttons; // in display order
    std::vector<c_ui_element_text*> headings;
    c_ui_component_info_panel* info = nullptr;
    c_ui_element_editbox* search_box = nullptr;

private:
    size_t count_available_items() const;

    const uint32_t close_action;
    size_t available_count = 0; // at the last refresh
    c_component_pictures& pictures;
    c_ui_element_scroll_container* scroll = nullptr;
    c_ui_screen_part* grid = nullptr;
};

class c_ui_component_chooser::component_button final : public c_ui_screen_part
{
public:
    component_button(c_ui_component_chooser& chooser, component_chooser_item& item);

    void init(mm_ui_draw_context& ui) override;
    void update(mm_ui_draw_context& ui) override;
    void on_child_clicked(mm_ui_draw_context& ui, c_ui_element_composite_ext& child, uint32_t flag) override;

    component_chooser_item& item;
    e_search_match match = e_search_match::keywords; // with the chooser's filter
    c_ui_element_rectangle_button* button = nullptr;

private:
    c_ui_component_chooser& chooser;
    c_ui_element_icon_rectangle* outline = nullptr;
    c_ui_fade highlight;
};
