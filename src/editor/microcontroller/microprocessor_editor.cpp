#include "editor/microcontroller/microprocessor_editor.h"

#include "editor/microcontroller/design_view.h"
#include "editor/microcontroller/editor_panel.h"
#include "editor/microcontroller/microprocessor_files.h"
#include "editor/microcontroller/script_panel.h"
#include "editor/panels/component_chooser.h"
#include "editor/panels/component_hotbar.h"
#include "foundation/io/file_name.h"
#include "foundation/log.h"
#include "logic/microprocessor/components/microprocessor_component_lua_script.h"
#include "platform/text/capitals.h"
#include "render/base/ui/ui.h"
#include "ui/widgets/containers/ui_element_picture_dialog.h"
#include "ui/widgets/containers/ui_element_scroll_container.h"
#include "ui/widgets/controls/ui_element_editbox.h"
#include "ui/widgets/panels/ui_element_file_grid.h"
#include "ui/widgets/properties/ui_properties_panel.h"
#include "vehicle/framework/property_rows.h"

#include <cmath>

c_microprocessor_editor::c_microprocessor_editor(mm_file_system& files, uint32_t& backup_slot,
                                                 mm_array<mm_string>& hotbar_keys)
    : files(files), backup_slot(backup_slot), hotbar_keys(hotbar_keys), saved_design(write_microprocessor(definition))
{
    graph.before_removal = [this](uint32_t id) { forget_component(id); };
}

void c_microprocessor_editor::enter(mm_ui& root)
{
    mm_assert(!ui || ui == &root);
    ui = &root;
    if (!panel)
        panel = &ui->add_child(ui->context,
                               std::make_unique<c_ui_microprocessor_editor_panel>(files, definition, hotbar_keys));
    set_screen(main_screen);
}

void c_microprocessor_editor::leave()
{
    if (!panel)
        return;
    set_screen(e_microprocessor_screen::inactive);
    close_inspector();
    graph.selection.clear();
    release_input();
    write_recovery_copy();
}

void c_microprocessor_editor::release_resources()
{
    if (!panel)
        return;
    leave();
    release_labels();
    ui->remove_child(ui->context, *std::exchange(panel, nullptr));
    ui = nullptr;
}

void c_microprocessor_editor::update(uint32_t now_ms)
{
    constexpr uint32_t backup_interval_ms = 300'000, recovery_interval_ms = 60'000;
    mm_ui_draw_context& context = ui->context;
    time_ms = now_ms;
    ui->update(now_ms);
    panel->design_view->commit();
    if (!is_left_held) // A drag is one step.
        record_design();
    apply_properties();
    update_view();
    update_hover();
    update_labels();
    update_node_tooltip();
    if (now_ms - backup_time_ms > backup_interval_ms && !is_left_held)
    {
        backup_time_ms = now_ms;
        if (!back_up_changes())
            show_save_failure("backup");
    }
    else if (now_ms - recovery_time_ms > recovery_interval_ms && !is_left_held)
    {
        recovery_time_ms = now_ms;
        write_recovery_copy();
    }

    panel->set_enabled(context, mc_action_undo, graph.can_undo() && !dragged);
    panel->set_enabled(context, mc_action_redo, graph.can_redo() && !dragged);
    panel->set_enabled(context, mc_action_request_update, is_editing_placed,
                       "Select a microcontroller of the vehicle first, and edit that.");
    panel->set_enabled(context, mc_action_copy, !graph.selection.empty());
    panel->set_enabled(context, mc_action_cut, !graph.selection.empty());
    panel->set_enabled(context, mc_action_paste, graph.can_paste());
    const mm_string link_text = describe_link();
    panel->hint->set_text(context, picked && !is_shift_held          ? "Hold shift to place several"
                                   : !link_text.empty()              ? link_text
                                   : link_source && !is_control_held ? "Hold control to make several links"
                                                                     : "");
}

// ---- Screens ----

static c_microprocessor_component_lua_script* find_script_component(c_microprocessor_definition& definition,
                                                                    uint32_t id)
{
    return dynamic_cast<c_microprocessor_component_lua_script*>(definition.find_component(id));
}

void c_microprocessor_editor::set_screen(e_microprocessor_screen next)
{
    if (next == screen)
        return;
    record_design();
    if (screen == e_microprocessor_screen::logic)
    {
        set_chooser_open(false);
        clear_pointer_state();
        if (next != e_microprocessor_screen::script)
            close_inspector();
    }
    if (auto* const script = find_script_component(definition, inspected);
        script && screen == e_microprocessor_screen::script)
    {
        script->script_text = panel->script_panel->get_script();
        inspect_component(inspected);
    }
    previous_screen = std::exchange(screen, next);
    if (screen == e_microprocessor_screen::design || screen == e_microprocessor_screen::logic)
        main_screen = screen;
    labels_revision.reset(); // Bridges show their nodes' names.
    ui->clear_interaction();
    panel->show_screen(ui->context, screen);
}

void c_microprocessor_editor::go_back()
{
    using enum e_microprocessor_screen;
    if (screen == load || screen == save || screen == script)
        set_screen(main_screen);
    else // The name entry is only opened from the save page, but a declined overwrite also returns to it.
        set_screen(screen == save_as ? save : previous_screen);
}

void c_microprocessor_editor::reset_editing()
{
    c_microprocessor_definition empty;
    edit_copy_of(empty);
}

bool c_microprocessor_editor::edit_copy_of(c_microprocessor_definition& source)
{
    panel->design_view->commit();
    if (!back_up_changes())
    {
        show_save_failure("backup");
        return false;
    }
    panel->design_view->clear(ui->context);
    close_inspector();
    clear_pointer_state();
    graph.selection.clear();
    definition.copy_from(source);
    graph.relink();
    graph.clear_history();
    panel->design_view->rebuild(ui->context);
    panel->name_box->set_text(ui->context, offered_name = ""); // It has the file name of the previous one.
    show_whole_graph();
    saved_design = write_microprocessor(definition);
    return true;
}

void c_microprocessor_editor::edit_placed(c_microprocessor_definition* placed)
{
    is_editing_placed = placed && edit_copy_of(*placed);
    if (is_editing_placed)
        placed_design = write_microprocessor(definition);
}

bool c_microprocessor_editor::has_changed_placed()
{
    panel->design_view->commit();
    return is_editing_placed && write_current_design() != placed_design;
}

// ---- The inspector ----

void c_microprocessor_editor::inspect_component(uint32_t id)
{
    close_inspector();
    c_microprocessor_component_base* const component = definition.find_component(id);
    if (!component)
        return;
    mm_ui_draw_context& context = ui->context;
    set_chooser_open(false);
    inspected = id;
    graph.watch(id);
    c_property_rows rows;
    component->build_property_panel(rows);
    panel->inspector_buttons->is_visible = true;
    panel->set_enabled(context, mc_action_delete_inspected, !component->is_bridge());
    panel->set_enabled(context, mc_action_toggle_properties, !rows.empty());
    if (!component->is_bridge())
        panel->properties->add_title(context, to_capitals(get_microprocessor_catalogue()[component->get_type()].name));
    panel->properties->add_rows(context, rows);
    if (show_property_panel_on_select && !rows.empty())
        panel->properties->show();
}

void c_microprocessor_editor::apply_properties()
{
    const c_ui_properties_element* const previous = panel->properties->last_changed;
    if (panel->properties->apply_values(ui->context) &&
        !graph.record_change(/*extends_last*/ panel->properties->last_changed == previous))
        panel->properties->last_changed = previous; // a slider may not have reached its next value yet
}

void c_microprocessor_editor::close_inspector()
{
    if (!std::exchange(inspected, 0))
        return;
    apply_properties();
    graph.record_change(/*extends_last*/ false); // of a script
    panel->properties->clear(ui->context);
    panel->inspector_buttons->is_visible = false;
    labels_revision.reset();
}

void c_microprocessor_editor::forget_component(uint32_t id)
{
    if (inspected == id)
        close_inspector();
    for (uint32_t* const reference : {&hovered, &pressed, &dragged})
    {
        if (*reference == id)
            *reference = 0;
    }
    for (std::optional<c_graph_node>* const node : {&hovered_node, &link_source})
    {
        if (*node && (*node)->component_id == id)
            node->reset();
    }
}

// ---- Actions ----

bool c_microprocessor_editor::handle_ui_action(uint32_t action)
{
    switch (action)
    {
    case mc_action_cancel:
    case mc_action_close:
    case mc_action_back:
        go_back();
        return true;
    case mc_action_show_design:
        set_screen(e_microprocessor_screen::design);
        return true;
    case mc_action_show_logic:
        set_screen(e_microprocessor_screen::logic);
        return true;
    case mc_action_request_update:
        if (is_editing_placed)
            set_screen(e_microprocessor_screen::confirm_update);
        return true;
    case mc_action_leave:
        if (screen == e_microprocessor_screen::confirm_leave || !has_changed_placed())
            return false;
        set_screen(e_microprocessor_screen::confirm_leave);
        return true;
    case mc_action_dismiss_message:
        ui->clear_interaction();
        panel->hide_message();
        return true;
    default:
        return handle_graph_action(action) || handle_design_action(action) || handle_file_action(action);
    }
}

void c_microprocessor_editor::pick_item(const component_chooser_item* item)
{
    picked = item;
    is_placing_several = false;
    panel->chooser->select(ui->context, item);
    if (item)
        graph.selection.clear();
}

void c_microprocessor_editor::select_hotbar_slot(uint32_t slot)
{
    const component_chooser_item* const item = panel->hotbar->get_item(slot);
    pick_item(item == picked ? nullptr : item);
    graph.selection.clear();
}

void c_microprocessor_editor::set_chooser_open(bool open)
{
    panel->chooser->open(ui->context, open);
    panel->hotbar->selected_slot.reset();
}

void c_microprocessor_editor::toggle_chooser()
{
    if (screen != e_microprocessor_screen::logic)
        return;
    const bool open = !panel->chooser->is_open();
    if (open)
    {
        close_inspector();
        is_box_selecting = false;
        graph.selection.clear();
    }
    set_chooser_open(open);
}

void c_microprocessor_editor::step_history(bool is_redo)
{
    if (dragged)
        return;
    const uint32_t shown = inspected;
    close_inspector(); // Its rows may show old values, and it records changes.
    record_design();
    last_text_box = nullptr;
    c_ui_vehicle_editor_microprocessor_design_view& view = *panel->design_view;
    const bool replaces_nodes = graph.is_design_step(is_redo);
    if (replaces_nodes)
        view.clear(ui->context);
    is_redo ? graph.redo() : graph.undo();
    if (replaces_nodes)
    {
        view.rebuild(ui->context);
        view.node_list->scroll_to(view.node_list->get_scroll());
    }
    inspect_component(shown);
}

// Typing in one box is one step.
void c_microprocessor_editor::record_design()
{
    panel->design_view->commit();
    if (screen != e_microprocessor_screen::design)
        return;
    const auto* const text_box = dynamic_cast<const mm_ui_element_editbox*>(ui->context.focus_element);
    if (graph.record_design(/*extends_last*/ text_box && text_box == last_text_box))
        last_text_box = text_box;
}

void c_microprocessor_editor::paste(mm_vec2 position)
{
    if (!graph.can_paste() || dragged)
        return;
    close_inspector();
    clear_pointer_state();
    graph.paste(position);
}

bool c_microprocessor_editor::handle_graph_action(uint32_t action)
{
    c_ui_component_hotbar& hotbar = *panel->hotbar;
    component_chooser_item* const chosen = panel->chooser->active_item;
    switch (action)
    {
    case mc_action_drag_from_chooser:
        panel->drag_icon->arm(chosen);
        break;
    case mc_action_drag_from_hotbar:
        panel->drag_icon->arm(hotbar.get_item(hotbar.pressed_slot), hotbar.pressed_slot);
        break;
    case mc_action_pick_from_chooser:
        pick_item(chosen);
        break;
    case mc_action_put_on_hotbar:
        if (chosen)
            hotbar.put_item(ui->context, *chosen);
        pick_item(chosen);
        set_chooser_open(false);
        break;
    case mc_action_pick_from_hotbar:
        select_hotbar_slot(hotbar.pressed_slot);
        if (panel->chooser->is_open())
            hotbar.toggle_selection(hotbar.pressed_slot);
        break;
    case mc_action_open_chooser:
    case mc_action_close_chooser:
        toggle_chooser();
        break;
    case mc_action_toggle_properties:
        show_property_panel_on_select = !show_property_panel_on_select;
        inspect_component(inspected);
        break;
    case mc_action_delete_inspected:
        graph.remove({inspected});
        break;
    case mc_action_undo:
    case mc_action_redo:
        step_history(action == mc_action_redo);
        break;
    case mc_action_copy:
    case mc_action_cut:
        if (!graph.selection.empty())
            graph.copy_selection(action == mc_action_cut);
        break;
    case mc_action_paste:
        paste(view_position);
        break;
    case mc_action_edit_script:
        if (const auto* const script = find_script_component(definition, inspected);
            script && screen != e_microprocessor_screen::script)
        {
            panel->script_panel->open_script(ui->context, script->script_text);
            set_screen(e_microprocessor_screen::script);
        }
        break;
    default:
        return false;
    }
    return true;
}

bool c_microprocessor_editor::handle_design_action(uint32_t action)
{
    c_ui_vehicle_editor_microprocessor_design_view& view = *panel->design_view;
    record_design(); // a text that the player has just typed
    switch (action)
    {
    case mc_action_add_node:
        view.add_node(ui->context, definition.add_input_node());
        view.node_list->set_target(INFINITY); // The new node is the last one.
        break;
    case mc_action_delete_node:
        if (const c_microprocessor_definition_node* const node = view.node_to_delete)
        {
            view.remove_node(ui->context, *node);
            std::erase(graph.selection, node->component_id);
            if (node->bridge)
                definition.remove_component(node->component_id);
            std::erase_if(definition.nodes, [&](const auto& each) { return each.get() == node; });
        }
        break;
    case mc_action_node_type:
    case mc_action_node_mode:
        for (const auto& widgets : view.nodes)
        {
            c_logic_node_definition& node = widgets.node->node;
            if (action == mc_action_node_type && node.type != widgets.type->get_value())
                node.type = widgets.type->get_value();
            else if (action == mc_action_node_mode && node.mode != widgets.mode->get_value())
            {
                set_node_mode(node, widgets.mode->get_value());
                view.show_texts(ui->context, widgets);
            }
            else
                continue;
            std::erase(graph.selection, widgets.node->component_id);
            definition.create_node_bridge(*widgets.node);
            graph.clear_graph_history();
        }
        break;
    default:
        return false;
    }
    graph.relink();
    graph.record_design(/*extends_last*/ false);
    return true;
}

// ---- Files ----

mm_string c_microprocessor_editor::write_current_design()
{
    auto* const script = find_script_component(definition, inspected);
    if (script && screen == e_microprocessor_screen::script)
        script->script_text = panel->script_panel->get_script();
    return write_microprocessor(definition);
}

bool c_microprocessor_editor::back_up_changes()
{
    mm_string design = write_current_design();
    if (saved_design != design)
    {
        if (!back_up_microprocessor(files, definition, backup_slot))
            return false;
        saved_design = std::move(design);
    }
    delete_recovery_copy();
    return true;
}

// The next backup shows a message if the disk is still full.
void c_microprocessor_editor::write_recovery_copy()
{
    mm_string design = write_current_design();
    if (design == saved_design)
        return delete_recovery_copy();
    if (design == recovery_design)
        return;
    if (write_unsaved_microprocessor(files, design))
        recovery_design = std::move(design);
    else
        log_line("A copy of the unsaved microcontroller can't be written.");
}

void c_microprocessor_editor::delete_recovery_copy()
{
    if (!std::exchange(recovery_design, "").empty())
        delete_unsaved_microprocessor(files);
}

void c_microprocessor_editor::restore_recovery_copy()
{
    if (recovery_design.empty())
        restore_unsaved_microprocessor(files, backup_slot);
}

bool c_microprocessor_editor::save(const mm_string& name)
{
    panel->design_view->commit();
    if (!save_microprocessor(files, definition, name, backup_slot))
        return false;
    saved_design = write_microprocessor(definition);
    delete_recovery_copy();
    return true;
}

bool c_microprocessor_editor::load(mm_file_root root, const mm_string& path)
{
    c_microprocessor_definition loaded;
    if (read_microprocessor(files, root, path, loaded))
        return edit_copy_of(loaded);
    panel->show_message(ui->context, "LOAD FAILED", "The file could not be read.");
    return false;
}

void c_microprocessor_editor::show_save_failure(const mm_string& name)
{
    panel->show_message(ui->context, "SAVE FAILED", describe_save_failure(name, is_plain_file_name(name)));
}

// Fills in the name that the player has given the design, unless it was saved under another one since.
void c_microprocessor_editor::offer_name()
{
    const bool is_named = definition.name != c_microprocessor_definition().name;
    if (!is_named || std::exchange(offered_name, definition.name) == definition.name)
        return;
    std::string name = definition.name.c_str();
    std::ranges::replace_if(
        name,
        [](char letter) {
            return !is_plain_file_name({&letter, 1}) && letter != '.';
        },
        ' ');
    panel->name_box->set_text(ui->context, is_plain_file_name(name) ? name : "");
}

void c_microprocessor_editor::save_and_return(const mm_string& name)
{
    if (!save(name))
        return show_save_failure(name);
    pending_name = "";
    set_screen(main_screen);
}

bool c_microprocessor_editor::handle_file_action(uint32_t action)
{
    mm_ui_draw_context& context = ui->context;
    const bool is_load_page =
        screen == e_microprocessor_screen::load ||
        (screen == e_microprocessor_screen::confirm_delete && previous_screen == e_microprocessor_screen::load);
    c_ui_element_file_grid& grid = is_load_page ? panel->get_load_grid() : *panel->save_grid;
    const auto confirm_overwrite = [&](const c_ui_element_file_thumbnail& file)
    {
        pending_name = file.name;
        panel->overwrite_dialog->set_picture(context, file.get_picture_file(), file.get_caption());
        set_screen(e_microprocessor_screen::confirm_overwrite);
    };
    switch (action)
    {
    case mc_action_show_save:
    case mc_action_show_load:
        panel->refresh_files(context);
        set_screen(action == mc_action_show_save ? e_microprocessor_screen::save : e_microprocessor_screen::load);
        break;
    case mc_action_show_save_as:
        offer_name();
        set_screen(e_microprocessor_screen::save_as);
        context.set_focus(panel->name_box->content);
        break;
    case mc_action_save_as:
    {
        const mm_string name = panel->name_box->get_text().trim_right();
        if (const auto* const existing = grid.find_thumbnail(saved_microprocessor_folder + name + ".xml"))
            confirm_overwrite(*existing);
        else
            save_and_return(name);
        break;
    }
    case mc_action_request_overwrite:
        if (grid.last_clicked)
            confirm_overwrite(*grid.last_clicked);
        break;
    case mc_action_confirm_overwrite:
        save_and_return(pending_name);
        break;
    case mc_action_request_delete_file:
        if (!grid.last_clicked)
            break;
        file_to_delete = grid.last_clicked->path;
        panel->delete_dialog->set_picture(context, grid.last_clicked->get_picture_file(),
                                          grid.last_clicked->get_caption());
        set_screen(e_microprocessor_screen::confirm_delete);
        break;
    case mc_action_confirm_delete_file:
        if (!grid.last_clicked || grid.last_clicked->path != file_to_delete.view())
            break;
        grid.last_clicked->delete_files(files);
        go_back();
        panel->refresh_files(context);
        break;
    case mc_action_load:
        if (!grid.last_clicked)
            break;
        if (load(mm_file_root::user, grid.last_clicked->path))
            set_screen(e_microprocessor_screen::design);
        break;
    case mc_action_request_new:
        set_screen(e_microprocessor_screen::confirm_new);
        break;
    case mc_action_confirm_new:
        set_screen(e_microprocessor_screen::design);
        reset_editing();
        break;
    default:
        return false;
    }
    return true;
}
