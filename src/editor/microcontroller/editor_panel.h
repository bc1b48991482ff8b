// The microcontroller editor's interface: a toolbar and one page for each screen. Its controls only post actions.
#pragma once

#include <map>

#include "editor/microcontroller/microprocessor_actions.h"
#include "foundation/string.h"
#include "ui/widgets/ui_element_composite_ext.h"

class c_component_pictures;
class c_microprocessor_definition;
class c_ui_component_chooser;
class c_ui_component_drag_icon;
class c_ui_component_hotbar;
class c_ui_element_confirm_cancel_dialog;
class c_ui_element_confirm_cancel_dialog_basic;
class c_ui_element_editbox;
class c_ui_element_file_grid;
class c_ui_element_tab_button_group;
class c_ui_element_text;
class c_ui_label_button;
class c_ui_microprocessor_script_panel;
class c_ui_properties_panel;
class c_ui_vehicle_editor_logic_tooltip_content;
class c_ui_vehicle_editor_microprocessor_design_view;
class mm_file_system;

class c_ui_microprocessor_editor_panel final : public c_ui_element_composite_ext
{
public:
    c_ui_microprocessor_editor_panel(mm_file_system& files, c_microprocessor_definition& definition,
                                     mm_array<mm_string>& hotbar_keys);
    ~c_ui_microprocessor_editor_panel() override;

    void show_screen(mm_ui_draw_context& ui, e_microprocessor_screen screen);
    // For toolbar buttons. The reason is shown while the button is disabled.
    void set_enabled(mm_ui_draw_context& ui, e_microprocessor_action action, bool is_enabled,
                     const char* reason = nullptr);
    void show_message(mm_ui_draw_context& ui, const mm_string& title, const mm_string& text);
    void hide_message();
    void refresh_files(mm_ui_draw_context& ui);
    c_ui_element_file_grid& get_load_grid() const; // The one on the selected tab.

    void init(mm_ui_draw_context& ui) override;
    void update(mm_ui_draw_context& ui) override;

    c_ui_vehicle_editor_microprocessor_design_view* design_view = nullptr;
    c_ui_component_chooser* chooser = nullptr;
    c_ui_component_hotbar* hotbar = nullptr;
    c_ui_component_drag_icon* drag_icon = nullptr;
    c_ui_properties_panel* properties = nullptr;
    c_ui_element_composite_ext* inspector_buttons = nullptr;
    c_ui_microprocessor_script_panel* script_panel = nullptr;
    c_ui_element_file_grid* save_grid = nullptr;
    c_ui_element_editbox* name_box = nullptr;
    c_ui_element_confirm_cancel_dialog *delete_dialog = nullptr, *overwrite_dialog = nullptr;
    c_ui_element_confirm_cancel_dialog_basic* message_dialog = nullptr;
    c_ui_element_text* hint = nullptr;
    c_ui_vehicle_editor_logic_tooltip_content* node_tooltip = nullptr;

private:
    c_ui_element_composite_ext& add_page(mm_ui_draw_context& ui, e_microprocessor_screen screen, mm_vec2 page_size);
    c_ui_element_file_grid& add_file_grid(mm_ui_draw_context& ui, c_ui_element_composite_ext& page,
                                          uint32_t open_action, uint32_t new_action);
    void add_logic_page(mm_ui_draw_context& ui);
    void add_file_pages(mm_ui_draw_context& ui);

    mm_file_system& files;
    c_microprocessor_definition& definition;
    mm_array<mm_string>& hotbar_keys;
    std::unique_ptr<c_component_pictures> pictures;
    std::map<e_microprocessor_screen, c_ui_element_composite_ext*> pages;
    std::map<uint32_t, c_ui_label_button*> buttons; // By action.
    c_ui_element_composite_ext *toolbar = nullptr, *backdrop = nullptr, *message_backdrop = nullptr;
    c_ui_element_tab_button_group* load_tabs = nullptr;
    c_ui_element_file_grid* load_grids[2] = {}; // Saved files and backups.
};
