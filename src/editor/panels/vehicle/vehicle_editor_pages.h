// The vehicle editor's pages and dialogs. It shows the page that the editor names, and fills in the chosen file names.
#pragma once

#include "editor/panels/file_browser.h"
#include "editor/vehicle/vehicle_editor.h"

#include <map>

class c_ui_element_confirm_cancel_dialog;
class c_ui_element_confirm_cancel_dialog_basic;
class c_ui_element_editbox;
class c_ui_element_tab_button_group;
class c_ui_vehicle_component_data_table;
enum class e_text : uint32_t;

class c_ui_vehicle_editor_pages final : public c_ui_element_composite_ext
{
public:
    static constexpr uint32_t dismiss_message_action = 1000; // hides the message and keeps the page

    c_ui_vehicle_editor_pages(c_vehicle_editor& editor, mm_file_system& files)
        : c_ui_element_composite_ext({}, {-1, -1}, e_ui_anchor::top_left), editor(editor), files(files)
    {
    }

    // Call before each update.
    void show_state(mm_ui_draw_context& ui);
    // Sets what the editor reads for this action. Returns true if the action needs no further handling.
    bool prepare_action(mm_ui_draw_context& ui, uint32_t action);

    // Returns the open dialog that has only one button, or null. Enter and Escape press the button.
    const c_ui_element_view_container* get_open_message() const;

    void init(mm_ui_draw_context& ui) override;

    c_ui_element_confirm_cancel_dialog_basic *error_dialog = nullptr, *info_dialog = nullptr;
    c_ui_element_editbox *save_name_box = nullptr, *export_name_box = nullptr;
    c_ui_file_browser *save_browser = nullptr, *load_browsers[3] = {}; // own vehicles, backups, examples

private:
    c_ui_screen_part& add_page(mm_ui_draw_context& ui, e_editor_page page, mm_vec2 page_size, const mm_string& title);
    c_ui_element_editbox& add_name_page(mm_ui_draw_context& ui, e_editor_page page, e_text text, uint32_t action);
    void add_load_page(mm_ui_draw_context& ui);
    void show_page(mm_ui_draw_context& ui);
    void focus_name_box(mm_ui_draw_context& ui);                    // of the shown page, if it has one
    void offer_name(mm_ui_draw_context& ui, const mm_string& name); // when the vehicle is saved or exported
    void show_message(mm_ui_draw_context& ui, e_editor_page page);
    mm_string take_list(c_component_count_list& list) const;
    c_ui_file_browser& get_load_browser() const;
    void show_example_prices(mm_ui_draw_context& ui);

    c_vehicle_editor& editor;
    mm_file_system& files;
    e_editor_page shown_page = e_editor_page::main;
    std::map<e_editor_page, c_ui_element_view_container*> pages;
    c_ui_element_composite_ext *backdrop = nullptr, *message_backdrop = nullptr;
    c_ui_element_confirm_cancel_dialog *delete_dialog = nullptr, *overwrite_dialog = nullptr;
    c_ui_element_confirm_cancel_dialog_basic* failure_dialog = nullptr;
    c_ui_element_text* save_title = nullptr;
    c_ui_element_tab_button_group* load_tabs = nullptr;
    mm_string file_to_delete;
    mm_string shown_name;
    c_ui_vehicle_component_data_table* statistics_table = nullptr;
};
