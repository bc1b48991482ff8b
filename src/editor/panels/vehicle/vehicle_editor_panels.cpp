#include "editor/panels/vehicle/vehicle_editor_panels.h"

#include "editor/panels/component_chooser.h"
#include "editor/panels/component_hotbar.h"
#include "editor/panels/component_info_panel.h"
#include "editor/panels/component_pictures.h"
#include "editor/panels/vehicle/vehicle_developer_panel.h"
#include "editor/panels/vehicle/vehicle_editor_overlay.h"
#include "editor/panels/vehicle/vehicle_editor_pages.h"
#include "editor/panels/vehicle/vehicle_editor_panel.h"
#include "logic/microprocessor/microprocessor_definition_store.h"
#include "platform/input/key_codes.h"
#include "platform/platform.h"
#include "render/base/ui/ui.h"
#include "scene/scene.h"
#include "vehicle/framework/component_factory.h"
#include "vehicle/framework/definition/definition_library.h"

c_vehicle_editor_panels::c_vehicle_editor_panels(const c_vehicle_editor_services& services)
    : developer(std::make_unique<c_vehicle_developer_panel>(services.platform, services.resource_manager)),
      services(services),
      pictures(std::make_unique<c_component_pictures>(services.resource_manager))
{
    mm_ui& root = services.ui;
    c_vehicle_editor& editor = services.editor;
    overlay = &root.add_child(root.context, std::make_unique<c_ui_vehicle_editor_overlay>(editor));
    panel = &root.add_child(root.context, std::make_unique<c_ui_vehicle_editor_panel>(editor, *pictures));
    pages = &root.add_child(root.context,
                            std::make_unique<c_ui_vehicle_editor_pages>(editor, services.platform.file_system));
    editor.document.on_removing = [this](c_editor_component& component)
    {
        if (panel->inspected == &component)
            panel->close_properties(this->services.ui.context);
        overlay->forget_component(this->services.ui.context, component);
    };
}

c_vehicle_editor_panels::~c_vehicle_editor_panels()
{
    services.editor.document.on_removing = nullptr;
    for (const mm_ui_element* const element : std::initializer_list<const mm_ui_element*>{pages, panel, overlay})
        services.ui.remove_child(services.ui.context, *element);
}

void c_vehicle_editor_panels::enter()
{
    mm_ui_draw_context& ui = services.ui.context;
    const c_vehicle_component_definition_library& library = services.editor.document.library;
    for (const c_vehicle_component_definition* const definition : library.definitions)
    {
        if (definition->flags & (component_flag_is_second_half | component_flag_is_hidden) ||
            definition->is_microprocessor())
            continue;
        const c_research_node* const technology = library.find_technology_of(definition->name);
        panel->chooser->add_item(ui, {.definition = definition,
                                      .mass = get_mass_in_play(library, *definition),
                                      .technology = technology ? technology->get_name() : mm_string()});
    }
    refresh_microcontrollers();
    panel->hotbar->restore_items(ui, *panel->chooser);
    panel->set_inventory_open(ui, false);
    is_left_held = false;
}

void c_vehicle_editor_panels::refresh_microcontrollers()
{
    mm_ui_draw_context& ui = services.ui.context;
    c_microprocessor_definition_store& store = *services.scene.microprocessors;
    store.refresh(services.platform.file_system);
    for (const auto& entry : store.entries)
    {
        const component_chooser_item& item = panel->chooser->add_item(ui, {.microcontroller = entry.get()});
        if (!std::exchange(entry->definition.loaded, false))
            continue;
        pictures->forget(item);
        panel->hotbar->refresh_item(ui, item);
        if (panel->chooser->info->get_item() == &item)
            panel->chooser->info->show_item(ui, &item);
    }
    panel->chooser->refresh(ui);
}

void c_vehicle_editor_panels::update()
{
    mm_ui_draw_context& ui = services.ui.context;
    const bool is_editing = services.editor.tool == e_editor_tool::microcontroller;
    if (std::exchange(was_editing_microcontroller, is_editing) && !is_editing)
        refresh_microcontrollers(); // The player may have saved some.
    pictures->begin_update();
    overlay->is_summary_hovered = panel->is_summary_hovered();
    overlay->show_state(ui);
    if (panel->chooser->is_open()) // which would cover parts of them
    {
        overlay->front->is_visible = false;
        overlay->obstacle->is_visible &= services.editor.placement.definition != nullptr;
    }
    panel->show_state(ui, *overlay);
    pages->show_state(ui);
}

bool c_vehicle_editor_panels::handle_action(uint32_t action)
{
    mm_ui_draw_context& ui = services.ui.context;
    if (action == static_cast<uint32_t>(e_editor_action::developer_export))
        services.editor.file_name = developer->export_name->get_text();
    if (action == panel_action_next_warning)
    {
        overlay->focus_next_warning();
        return true;
    }
    return pages->prepare_action(ui, action) || panel->handle_action(ui, action);
}

bool c_vehicle_editor_panels::on_key(int32_t key, int32_t action)
{
    constexpr int32_t key_digit_0 = 12, key_f11 = 58;
    if (action != press_action)
        return false;
    if (const c_ui_element_view_container* const message = pages->get_open_message())
    {
        if (is_enter_key(key))
            services.ui.context.post_action(message->escape_action);
        return is_enter_key(key);
    }
    if (services.editor.page != e_editor_page::main)
    {
        if (is_enter_key(key) && services.editor.page == e_editor_page::confirm_overwrite)
            services.ui.context.post_action(static_cast<uint32_t>(e_editor_action::overwrite));
        return is_enter_key(key); // It would open the chat.
    }
    if (is_enter_key(key) && (panel->chooser->is_open() || panel->inspected))
        return true; // Players press it after a search or a property, not to spawn the vehicle.
    if (key == key_f11)
    {
        services.editor.set_page(e_editor_page::statistics);
        return true;
    }
    if (key < key_digit_0 || key >= key_digit_0 + 10)
        return false;
    services.editor.set_tool(e_editor_tool::place);
    panel->choose_item(services.ui.context, panel->hotbar->get_item(static_cast<uint32_t>(key - key_digit_0 + 9) % 10));
    return true;
}

void c_vehicle_editor_panels::on_mouse_move(mm_vec2 position, mm_vec2 moved)
{
    pointer = position;
    if (is_left_held)
        panel->drag_icon->on_pointer_move(services.ui.context, position, moved);
}

void c_vehicle_editor_panels::on_mouse_button(int32_t button, int32_t action)
{
    if (button != 0)
        return;
    is_left_held = action == press_action;
    panel->drag_icon->drop(services.ui.context, pointer);
}

bool c_vehicle_editor_panels::is_pointer_blocked() const
{
    return panel->chooser->is_open() || services.ui.context.hover_element != nullptr;
}

bool c_vehicle_editor_panels::shows_world() const
{
    return panel->shows_world;
}
