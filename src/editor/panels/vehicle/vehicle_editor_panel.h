// The vehicle editor's controls: toolbar, view options, the panels of the tools, inventory, hotbar and properties.
//
// Controls only post actions. The panel follows the editor's state, which actions and keys change.
#pragma once

#include "editor/vehicle/vehicle_editor.h"
#include "ui/screens/screen_parts.h"

#include <map>

class c_component_pictures;
class c_ui_color_button;
class c_ui_color_picker;
class c_ui_component_chooser;
class c_ui_component_drag_icon;
class c_ui_component_hotbar;
class c_ui_element_checkbox;
class c_ui_element_point_button_toggle;
class c_ui_element_rectangle_button;
class c_ui_element_text_icon;
class c_ui_properties_panel;
class c_ui_vehicle_editor_overlay;
struct component_chooser_item;

// Actions that only concern the panel. The others are e_editor_action and e_chooser_action.
enum e_vehicle_panel_action : uint32_t
{
    panel_action_open_workshop = 22,
    panel_action_symmetry_popup = 37,
    panel_action_section_popup = 43,
    panel_action_paint_mode_popup = 49,
    panel_action_color_popup = 50,
    panel_action_world_view = 63,
    panel_action_picker_color = 68,
    panel_action_custom_color = 69,
    panel_action_edit_custom_colors = 70,
    panel_action_camera_popup = 75,
    panel_action_toggle_inventory = 95,
    panel_action_toggle_inventory_and_place = 96,
    panel_action_apply_color = 140,
    panel_action_cancel_color = 141,
    panel_action_next_warning = 142
};

class c_ui_vehicle_editor_panel final : public c_ui_element_composite_ext
{
public:
    c_ui_vehicle_editor_panel(c_vehicle_editor& editor, c_component_pictures& pictures);

    void show_state(mm_ui_draw_context& ui, const c_ui_vehicle_editor_overlay& overlay); // Call before each update.
    bool is_summary_hovered() const; // the spawn button, or the warnings above it
    bool handle_action(mm_ui_draw_context& ui, uint32_t action);
    void set_inventory_open(mm_ui_draw_context& ui, bool open);
    void choose_item(mm_ui_draw_context& ui, const component_chooser_item* item); // Null is ignored.
    void close_properties(mm_ui_draw_context& ui); // Call before the inspected component is deleted.

    void init(mm_ui_draw_context& ui) override;
    void update(mm_ui_draw_context& ui) override;

    c_ui_component_chooser* chooser = nullptr;
    c_ui_component_hotbar* hotbar = nullptr;
    c_ui_component_drag_icon* drag_icon = nullptr;
    c_ui_properties_panel* properties = nullptr;
    c_ui_color_picker* picker = nullptr;
    const c_editor_component* inspected = nullptr; // only compared, except by its property rows
    bool shows_world = false;                      // around the workbench

private:
    struct control;
    struct link_type_button
    {
        uint32_t view_mask;
        e_logic_node_type type;
        c_ui_element_point_button_toggle* button;
    };

    c_ui_element_point_button& add_control(mm_ui_draw_context& ui, c_ui_element_composite_ext& parent,
                                           const control& row, mm_vec2 position, e_ui_anchor anchor, e_ui_side side);
    c_ui_element_composite_ext& add_column(mm_ui_draw_context& ui, std::span<const control> rows);
    c_ui_element_composite_ext& add_popup(mm_ui_draw_context& ui, uint32_t action, mm_vec2 popup_size);
    void add_plane_popup(mm_ui_draw_context& ui, uint32_t action, e_editor_action first, e_editor_action toggle_widget,
                         const char* icon);
    void add_checkbox(mm_ui_draw_context& ui, c_ui_element_composite_ext& popup, float y, uint32_t action,
                      const mm_string& label);
    void add_camera_popup(mm_ui_draw_context& ui);
    void add_paint_popups(mm_ui_draw_context& ui);
    void add_logic_column(mm_ui_draw_context& ui);
    void mark(mm_ui_draw_context& ui, uint32_t action, bool is_on); // Shows a button as switched on.
    // The reason is shown while the control is disabled. It needs a tooltip with only a title.
    void set_enabled(mm_ui_draw_context& ui, uint32_t action, bool is_enabled, const char* reason = nullptr);
    void show_plane(mm_ui_draw_context& ui, uint32_t action, const char* icon, uint32_t mode);
    void set_caption(mm_ui_draw_context& ui, uint32_t action, uint32_t mode);
    void show_tool(mm_ui_draw_context& ui);
    void show_paint(mm_ui_draw_context& ui);
    void show_properties(mm_ui_draw_context& ui);

    c_vehicle_editor& editor;
    c_component_pictures& pictures;
    std::multimap<uint32_t, c_ui_element_point_button*> buttons; // by action
    std::map<uint32_t, c_ui_element_checkbox*> checkboxes;
    std::map<uint32_t, c_ui_element_composite_ext*> popups; // by the action that toggles them
    std::map<uint32_t, c_ui_element_text*> plane_captions;  // of the plane popups, by the same action
    c_ui_element_composite_ext *toolbar = nullptr, *view_column = nullptr, *paint_column = nullptr,
                               *logic_column = nullptr, *empty_grid_column = nullptr, *filled_grid_column = nullptr,
                               *edit_microcontroller = nullptr;
    std::optional<c_component_snapshot> recorded_state; // of the inspected component, as the history knows it
    std::vector<link_type_button> link_type_buttons;
    std::vector<c_ui_color_button*> custom_colors;
    uint32_t clicked_custom_color = 0;
    bool is_storing_custom_color = false;
    mm_color8 shown_color;
    c_ui_element_text_icon *money = nullptr, *warnings = nullptr;
    c_ui_element_rectangle_button* warnings_button = nullptr; // transparent, over `warnings`
    mm_string shown_spawn_text, shown_warnings_text;
};
