// The map's research page: the tree as a grid of buttons, and the selected node's cost, unlocks and path.
//
// It reads the library's nodes, so its owner holds the world lock while it runs.
#pragma once

#include <functional>

#include "ui/screens/screen_parts.h"

class c_ui_element_image;
class c_ui_element_list_container;
class c_ui_element_percent_bar;
class c_ui_element_scroll_container;
class c_ui_element_text_icon;
class c_vehicle_component_definition_library;
class mm_resource_texture;
struct c_research_node;
struct c_vehicle_component_definition;

class c_ui_map_research_view final : public c_ui_screen_view
{
public:
    class research_button;

    c_ui_map_research_view(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor, uint32_t begin_action)
        : c_ui_screen_view(position, size, anchor), begin_action(begin_action)
    {
    }

    void populate(mm_ui_draw_context& ui, const c_vehicle_component_definition_library& library); // Call once.
    void refresh(mm_ui_draw_context& ui); // Call after the nodes' states have changed.
    void set_active_research(mm_ui_draw_context& ui, const c_research_node* node,
                             uint32_t ticks_done); // Null for none.
    const c_research_node* get_selected() const { return selected; }
    const c_ui_element_composite_ext* find_button(const c_research_node& node) const; // Null for a hidden node.

    void init(mm_ui_draw_context& ui) override;
    void update(mm_ui_draw_context& ui) override;

    // Returns a component's picture, or null until it is ready. Called for the buttons in view. Without it, components
    // show the icon of their technology.
    std::function<const mm_resource_texture*(const c_vehicle_component_definition& definition)> find_picture;

    uint32_t available_research_points = 0;
    c_ui_element_percent_bar* progress_bar = nullptr;
    c_ui_element_text* timer_text = nullptr;
    c_ui_element_point_button* begin_button = nullptr;
    c_ui_element_text_icon* cost = nullptr; // Both are null unless a technology is selected.
    c_ui_element_text_icon* duration = nullptr;

private:
    void set_up_button(mm_ui_draw_context& ui, research_button& added, const c_research_node* node,
                       bool looks_available);
    research_button& add_button(mm_ui_draw_context& ui, c_ui_element_composite_ext& parent,
                                const c_research_node* node);
    c_ui_element_list_container& add_rows(mm_ui_draw_context& ui, float width); // to the information column
    void add_to_row(mm_ui_draw_context& ui, c_ui_element_list_container& row, const c_research_node& node,
                    bool looks_available);
    void layout_tree(mm_ui_draw_context& ui);
    void rebuild_information(mm_ui_draw_context& ui);
    void add_unlocks(mm_ui_draw_context& ui, float width);
    void add_path(mm_ui_draw_context& ui, float width);
    void show_pictures();
    const char* find_obstacle() const;

    const uint32_t begin_action;
    const c_research_node* selected = nullptr;
    const c_research_node* described = nullptr; // Follows `selected` in update, since a rebuild deletes buttons.
    const c_research_node* active = nullptr;
    uint32_t active_ticks = 0;
    std::vector<research_button*> buttons; // In display order.
    std::vector<research_button*> information_buttons;
    c_ui_element_image* description_picture = nullptr; // Null unless a component is selected.
    std::vector<c_ui_element_composite_ext*> headings;
    research_button* active_button = nullptr;
    c_ui_screen_part* grid = nullptr;
    c_ui_element_scroll_container *tree_list = nullptr, *information = nullptr;
    c_ui_element_text* selected_name_text = nullptr;
};
