// The addon editor's interface: one page for each mode, and the settings of the selected component.
#pragma once

#include "editor/mission/mission_editor_mode.h"
#include "editor/panels/file_browser.h"
#include "scripting/addons/addon.h"

#include <map>

class c_addon_document;
class c_ui_element_confirm_cancel_dialog_basic;
class c_ui_element_editbox;
class c_ui_element_list_container;
class c_ui_element_scroll_container;
class c_ui_element_tab_button_group;
class c_ui_microprocessor_script_panel;
class c_ui_properties_panel;

class c_ui_mission_editor_panel final : public c_ui_element_composite_ext
{
public:
    c_ui_mission_editor_panel(c_addon_document& document, mm_file_system& files)
        : c_ui_element_composite_ext({}, {-1, -1}, e_ui_anchor::top_left), document(document), files(files)
    {
    }

    void show_mode(mm_ui_draw_context& ui, e_mission_editor_mode mode);
    void show_message(mm_ui_draw_context& ui, const mm_string& title, const mm_string& text, mm_color8 title_color);
    // Names what the question is about.
    void set_subject(mm_ui_draw_context& ui, e_mission_editor_mode question, const mm_string& text);
    void show_locations(mm_ui_draw_context& ui); // after the list has changed
    void scroll_to_last_location();
    void show_location_settings(mm_ui_draw_context& ui, const c_addon_location& location);
    void apply_location_settings(mm_ui_draw_context& ui);                       // to edited_location
    void show_component(mm_ui_draw_context& ui, c_addon_component* component);  // Null closes the panel.
    void set_enabled(mm_ui_draw_context& ui, uint32_t action, bool is_enabled); // of the buttons for a component
    // Whether a page covers the view, or the component's settings do at the pointer.
    bool is_blocking() const;
    bool is_blocking(const mm_platform_api& platform, mm_vec2 pointer) const;

    void init(mm_ui_draw_context& ui) override;
    void update(mm_ui_draw_context& ui) override;

    c_ui_file_browser *save_browser = nullptr, *load_browsers[2] = {}, *vehicle_browsers[2] = {}; // own and shipped
    c_ui_element_tab_button_group *load_tabs = nullptr, *vehicle_tabs = nullptr;
    c_ui_element_editbox* name_box = nullptr;
    c_ui_microprocessor_script_panel* script_panel = nullptr;
    c_ui_properties_panel* properties = nullptr;
    c_addon_location edited_location; // what the location page edits
    uint32_t clicked_location = 0;
    std::vector<mm_string> tile_names; // the choices on the location page
    uint32_t chosen_tile = 0;

private:
    c_ui_screen_part& add_page(mm_ui_draw_context& ui, e_mission_editor_mode mode, mm_vec2 page_size,
                               const mm_string& title);
    void add_dialog(mm_ui_draw_context& ui, e_mission_editor_mode mode, const mm_string& title, const mm_string& text,
                    uint32_t action);
    void add_file_pages(mm_ui_draw_context& ui);
    void add_overview(mm_ui_draw_context& ui);
    void add_component_tools(mm_ui_draw_context& ui);

    c_addon_document& document;
    mm_file_system& files;
    e_mission_editor_mode shown_mode = e_mission_editor_mode::overview;
    std::map<e_mission_editor_mode, c_ui_element_view_container*> pages;
    std::map<e_mission_editor_mode, c_ui_element_confirm_cancel_dialog_basic*> questions;
    std::map<uint32_t, c_ui_element_point_button*> component_buttons; // by action
    c_ui_element_composite_ext *backdrop = nullptr, *type_bar = nullptr, *component_bar = nullptr;
    c_ui_element_text *hint = nullptr, *overview_title = nullptr;
    c_ui_element_list_container* location_list = nullptr;
    c_ui_element_scroll_container* location_scroll = nullptr; // holds the list
    c_ui_properties_panel* location_rows = nullptr;
    c_ui_element_confirm_cancel_dialog_basic* message_dialog = nullptr;
};
