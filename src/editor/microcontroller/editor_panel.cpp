#include "editor/microcontroller/editor_panel.h"

#include "editor/microcontroller/design_view.h"
#include "editor/microcontroller/microprocessor_files.h"
#include "editor/microcontroller/script_panel.h"
#include "editor/panels/component_chooser.h"
#include "editor/panels/component_hotbar.h"
#include "editor/panels/component_pictures.h"
#include "editor/panels/editor_tooltips.h"
#include "foundation/containers/array.h"
#include "logic/microprocessor/microprocessor_catalogue.h"
#include "ui/screens/screen_parts.h"
#include "ui/widgets/containers/ui_element_picture_dialog.h"
#include "ui/widgets/containers/ui_element_scroll_container.h"
#include "ui/widgets/containers/ui_element_tab_button_group.h"
#include "ui/widgets/containers/ui_element_tool_shelf.h"
#include "ui/widgets/controls/ui_element_editbox.h"
#include "ui/widgets/panels/ui_element_file_grid.h"
#include "ui/widgets/properties/ui_properties_panel.h"

static constexpr struct
{
    e_microprocessor_action action;
    const char* text;
} microprocessor_toolbar[] = {{mc_action_request_new, "NEW"},    {mc_action_show_load, "LOAD"},
                              {mc_action_show_save, "SAVE"},     {mc_action_request_update, "UPDATE"},
                              {mc_action_show_design, "DESIGN"}, {mc_action_show_logic, "LOGIC"},
                              {mc_action_undo, "UNDO"},          {mc_action_redo, "REDO"},
                              {mc_action_copy, "COPY"},          {mc_action_cut, "CUT"},
                              {mc_action_paste, "PASTE"},        {mc_action_leave, "EXIT"}};

c_ui_microprocessor_editor_panel::c_ui_microprocessor_editor_panel(mm_file_system& files,
                                                                   c_microprocessor_definition& definition,
                                                                   mm_array<mm_string>& hotbar_keys)
    : c_ui_element_composite_ext({}, {2, 2}, e_ui_anchor::centre),
      files(files),
      definition(definition),
      hotbar_keys(hotbar_keys)
{
}

c_ui_microprocessor_editor_panel::~c_ui_microprocessor_editor_panel() = default;

c_ui_element_composite_ext&
c_ui_microprocessor_editor_panel::add_page(mm_ui_draw_context& ui, e_microprocessor_screen screen, mm_vec2 page_size)
{
    return *(pages[screen] = &add<c_ui_element_composite_ext>(ui, {}, page_size, e_ui_anchor::centre));
}

void c_ui_microprocessor_editor_panel::init(mm_ui_draw_context& ui)
{
    const auto add_backdrop = [&]
    {
        auto& button = add<c_ui_element_rectangle_button>(
            ui, {}, ui_size::beyond_screen, e_ui_anchor::centre, 0u,
            c_button_colors{ui_color::backdrop, ui_color::backdrop, ui_color::backdrop}, false);
        button.is_navigable = false;
        return &button;
    };
    pages[e_microprocessor_screen::design] = design_view =
        &add_child(ui, std::make_unique<c_ui_vehicle_editor_microprocessor_design_view>(definition));
    add_logic_page(ui);

    constexpr float pitch = 0.22f;
    toolbar = &add<c_ui_element_composite_ext>(ui, {0, -0.03f}, {pitch * std::size(microprocessor_toolbar), 0.09f},
                                               e_ui_anchor::top);
    float x = 0;
    for (const auto& [action, text] : microprocessor_toolbar)
        buttons[action] = &toolbar->add<c_ui_label_button>(ui, {std::exchange(x, x + pitch), 0}, {pitch - 0.01f, 0.09f},
                                                           e_ui_anchor::top_left, text, action, ui_color::dark);

    backdrop = add_backdrop();
    pages[e_microprocessor_screen::script] = script_panel =
        &add_child(ui, std::make_unique<c_ui_microprocessor_script_panel>(microprocessor_script_settings));
    add_file_pages(ui);
    const auto add_dialog = [&](e_microprocessor_screen screen, const char* title, const char* text, uint32_t action)
    {
        auto& dialog = add_page(ui, screen, size)
                           .add_child(ui, std::make_unique<c_ui_element_confirm_cancel_dialog>(title, text, action,
                                                                                               mc_action_cancel));
        dialog.set_open(true, true);
        return &dialog;
    };
    add_dialog(e_microprocessor_screen::confirm_new, "NEW MICROCONTROLLER", "Unsaved changes are kept: LOAD, Backups.",
               mc_action_confirm_new);
    add_dialog(e_microprocessor_screen::confirm_update, "UPDATE MICROCONTROLLER",
               "The placed microcontroller will be replaced by this design.", mc_action_confirm_update);
    c_ui_element_confirm_cancel_dialog& leave_dialog =
        *add_dialog(e_microprocessor_screen::confirm_leave, "UPDATE MICROCONTROLLER",
                    "The placed microcontroller doesn't have your changes yet. Do you want to update it?",
                    mc_action_confirm_update);
    leave_dialog.cancel_button->click_action = mc_action_leave; // Escape goes back.
    leave_dialog.cancel_button->set_tooltip(ui, "Exit without updating", e_ui_side::below);
    leave_dialog.confirm_button->set_tooltip(ui, "Update and exit", e_ui_side::below);
    delete_dialog = add_dialog(e_microprocessor_screen::confirm_delete, "DELETE MICROCONTROLLER",
                               "This file will be deleted permanently.", mc_action_confirm_delete_file);
    overwrite_dialog = add_dialog(e_microprocessor_screen::confirm_overwrite, "OVERWRITE MICROCONTROLLER",
                                  "This file will be replaced.", mc_action_confirm_overwrite);

    message_backdrop = add_backdrop();
    auto message = std::make_unique<c_ui_element_confirm_cancel_dialog_basic>("", "", mc_action_dismiss_message, 0u);
    message->show_cancel = false;
    message_dialog = &add_child(ui, std::move(message));
    show_screen(ui, e_microprocessor_screen::inactive);
}

void c_ui_microprocessor_editor_panel::add_logic_page(mm_ui_draw_context& ui)
{
    c_ui_element_composite_ext& page = add_page(ui, e_microprocessor_screen::logic, size);
    hint = &page.add<c_ui_element_text>(ui, {0, 0.28f}, {2, ui_size::row}, e_ui_anchor::bottom, "",
                                        ui_look::plain(e_ui_anchor::centre, ui_color::dark));
    properties = &page.add<c_ui_properties_panel>(ui, {0.03f, -0.25f}, {0.9f, 1.5f}, e_ui_anchor::top_left);
    inspector_buttons =
        &page.add<c_ui_element_composite_ext>(ui, {0.03f, -0.16f}, {0.9f, ui_size::row}, e_ui_anchor::top_left);
    buttons[mc_action_delete_inspected] = &inspector_buttons->add<c_ui_label_button>(
        ui, {}, {0.44f, ui_size::row}, e_ui_anchor::left, "DELETE", mc_action_delete_inspected, ui_color::dark);
    buttons[mc_action_toggle_properties] = &inspector_buttons->add<c_ui_label_button>(
        ui, {}, {0.44f, ui_size::row}, e_ui_anchor::right, "PROPERTIES", mc_action_toggle_properties, ui_color::dark);
    inspector_buttons->is_visible = false;

    pictures = std::make_unique<c_component_pictures>(ui.resource_manager);
    hotbar = &page.add_child(
        ui, std::make_unique<c_ui_component_hotbar>(mm_vec2{0, 0.03f}, e_ui_anchor::bottom, hotbar_keys, *pictures));
    page.add<c_ui_label_button>(ui, {0, 0.19f}, {0.5f, 0.06f}, e_ui_anchor::bottom, "COMPONENTS [tab]",
                                mc_action_open_chooser, ui_color::dark);
    chooser = &page.add_child(ui, std::make_unique<c_ui_component_chooser>(mm_vec2{0, 0.03f}, mm_vec2{2.5f, 1.5f},
                                                                           e_ui_anchor::centre, mc_action_close_chooser,
                                                                           *pictures));
    for (const c_microprocessor_component_descriptor& type : get_microprocessor_catalogue())
        chooser->add_item(ui, {.descriptor = &type});
    chooser->refresh(ui);
    hotbar->restore_items(ui, *chooser);
    drag_icon = &page.add_child(ui, std::make_unique<c_ui_component_drag_icon>(*hotbar, *pictures));
    node_tooltip = &page.add_child(ui, std::make_unique<c_ui_vehicle_editor_logic_tooltip_content>(0.6f));
    node_tooltip->anchor = e_ui_anchor::centre;
    node_tooltip->fill = ui_color::backdrop;
    node_tooltip->is_visible = false;
}

c_ui_element_file_grid& c_ui_microprocessor_editor_panel::add_file_grid(mm_ui_draw_context& ui,
                                                                        c_ui_element_composite_ext& page,
                                                                        uint32_t open_action, uint32_t new_action)
{
    auto& frame = page.add<c_ui_element_composite_ext>(ui, {0, -0.3f}, {page.size.x, 1.4f}, e_ui_anchor::top_left);
    auto& shelf = frame.add<c_ui_element_tool_shelf>(ui, {}, ui_size::button, e_ui_anchor::top_left);
    auto& scroll =
        frame.add<c_ui_element_scroll_container>(ui, {0, -0.16f}, {page.size.x, 1.24f}, e_ui_anchor::top_left, 0.0f);
    const c_file_grid_settings settings = {
        &files, &shelf, &scroll, 5, {0.5f, 0.64f}, open_action, mc_action_request_delete_file, new_action};
    return scroll.add_content(ui, std::make_unique<c_ui_element_file_grid>(mm_vec2(), e_ui_anchor::top_left, settings));
}

void c_ui_microprocessor_editor_panel::add_file_pages(mm_ui_draw_context& ui)
{
    const auto add_file_page = [&](e_microprocessor_screen screen, const char* title) -> c_ui_element_composite_ext&
    {
        c_ui_element_composite_ext& page = add_page(ui, screen, {2.56f, 1.85f});
        add_title(page, ui, 0, title);
        page.add<c_ui_label_button>(ui, {}, {0.3f, ui_size::row}, e_ui_anchor::bottom_right, "BACK", mc_action_close,
                                    ui_color::grey);
        return page;
    };
    save_grid = &add_file_grid(ui, add_file_page(e_microprocessor_screen::save, "SAVE MICROCONTROLLER"),
                               mc_action_request_overwrite, mc_action_show_save_as);

    c_ui_element_composite_ext& load = add_file_page(e_microprocessor_screen::load, "LOAD MICROCONTROLLER");
    load_tabs = &load.add<c_ui_element_tab_button_group>(ui, {0, -0.17f}, {load.size.x, 0.1f}, e_ui_anchor::top_left);
    load_tabs->add_tab(ui, "Saved");
    load_tabs->add_tab(ui, "Backups");
    for (c_ui_element_file_grid*& grid : load_grids)
        grid = &add_file_grid(ui, load, mc_action_load, 0);

    c_ui_element_composite_ext& save_as = add_page(ui, e_microprocessor_screen::save_as, {1, 0.5f});
    add_title(save_as, ui, 0, "SAVE AS");
    name_box = &save_as.add<c_ui_element_editbox>(ui, {0, -0.2f}, {1, ui_size::row}, e_ui_anchor::top_left, "",
                                                  mc_action_save_as);
    name_box->content->selects_all_on_click = true;
    add_cancel_button(save_as, ui, {-0.15f, -0.35f}, mc_action_cancel);
    add_confirm_button(save_as, ui, {0.15f, -0.35f}, mc_action_save_as);
}

void c_ui_microprocessor_editor_panel::show_screen(mm_ui_draw_context& ui, e_microprocessor_screen screen)
{
    is_visible = screen != e_microprocessor_screen::inactive;
    for (const auto& [page_screen, page] : pages)
        page->is_visible = page_screen == screen;
    toolbar->is_visible = screen == e_microprocessor_screen::design || screen == e_microprocessor_screen::logic;
    backdrop->is_visible = !toolbar->is_visible;
    for (const auto& [action, tab_screen] : {std::pair(mc_action_show_design, e_microprocessor_screen::design),
                                             std::pair(mc_action_show_logic, e_microprocessor_screen::logic)})
    {
        buttons[action]->button->colors[button_normal] = screen == tab_screen ? ui_color::dark_orange : ui_color::dark;
        buttons[action]->button->apply_colors(ui);
    }
    hide_message();
}

void c_ui_microprocessor_editor_panel::set_enabled(mm_ui_draw_context& ui, e_microprocessor_action action,
                                                   bool is_enabled, const char* reason)
{
    c_ui_label_button& button = *buttons.at(action);
    reason ? button.button->set_obstacle(ui, is_enabled ? nullptr : reason)
           : button.button->set_enabled(ui, is_enabled);
    button.label->set_color(ui, is_enabled ? ui_color::light : ui_color::muted);
}

void c_ui_microprocessor_editor_panel::show_message(mm_ui_draw_context& ui, const mm_string& title,
                                                    const mm_string& text)
{
    ui.set_focus(nullptr);
    ui.set_hover(nullptr);
    message_dialog->set_title(ui, title, ui_color::orange);
    message_dialog->set_message(ui, text, ui_color::light);
    message_dialog->set_open(true, true);
    message_backdrop->is_visible = true;
}

void c_ui_microprocessor_editor_panel::hide_message()
{
    message_dialog->set_open(false, true);
    message_backdrop->is_visible = false;
}

c_ui_element_file_grid& c_ui_microprocessor_editor_panel::get_load_grid() const
{
    return *load_grids[load_tabs->get_selected_index() == 1];
}

void c_ui_microprocessor_editor_panel::refresh_files(mm_ui_draw_context& ui)
{
    for (c_ui_element_file_grid* const grid : {save_grid, load_grids[0], load_grids[1]})
    {
        for (c_ui_element_file_thumbnail* const thumbnail : grid->get_thumbnails())
            thumbnail->deleted = true;
        const mm_string folder = grid == load_grids[1] ? microprocessor_backup_folder : saved_microprocessor_folder;
        mm_ring_queue<c_file_directory_entry> entries;
        list_user_directory(files, entries, "xml", false, false, folder.to_wstring());
        for (const c_file_directory_entry& entry : entries)
        {
            const std::string_view file_name = entry.file_path.view().substr(entry.file_path.view().rfind('/') + 1);
            const mm_string name = file_name.substr(0, file_name.rfind('.'));
            grid->add_file(ui, name, entry.last_write_time, folder + file_name, folder + name + ".png",
                           mm_file_root::user);
        }
        grid->refresh(ui);
    }
}

void c_ui_microprocessor_editor_panel::update(mm_ui_draw_context& ui)
{
    size = parent->size;
    pages[e_microprocessor_screen::logic]->size = size;
    for (c_ui_element_file_grid* const grid : load_grids)
        grid->settings.tool_shelf->parent->is_visible = grid == &get_load_grid();
    c_ui_element_composite_ext::update(ui);
}
