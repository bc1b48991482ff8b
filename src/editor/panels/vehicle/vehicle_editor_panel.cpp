#include "editor/panels/vehicle/vehicle_editor_panel.h"

#include "editor/panels/component_chooser.h"
#include "editor/panels/component_hotbar.h"
#include "editor/panels/editor_tooltips.h"
#include "editor/panels/vehicle/vehicle_editor_overlay.h"
#include "logic/microprocessor/microprocessor_definition_store.h"
#include "logic/microprocessor/vehicle_microprocessor.h"
#include "platform/text/capitals.h"
#include "platform/text/text_ids.h"
#include "render/base/ui/bitmap_font.h"
#include "serialisation/game_settings.h"
#include "ui/widgets/controls/ui_element_checkbox.h"
#include "ui/widgets/controls/ui_element_editbox.h"
#include "ui/widgets/controls/ui_element_toggle.h"
#include "ui/widgets/display/ui_component_warning.h"
#include "ui/widgets/panels/ui_color_picker.h"
#include "ui/widgets/properties/ui_properties_panel.h"
#include "vehicle/framework/property_rows.h"

// A round button: its action and icon, and the id of its title, which the description follows. Some have only a title.
struct c_ui_vehicle_editor_panel::control
{
    uint32_t action;
    const char* icon;
    e_text text = {};
    const char* title = nullptr; // instead of `text`
    bool ends_group = false;
};

namespace
{
constexpr float tool_size = 0.125f, tool_pitch = 0.125f, group_gap = 0.03f, edge = 0.03f;

constexpr uint32_t id(e_editor_action action, uint32_t offset = 0)
{
    return static_cast<uint32_t>(action) + offset;
}

constexpr const char* plane_suffixes[] = {"_off", "_yz", "_xz", "_xy"}; // of the icons, by mode
constexpr const char* paint_mode_icons[] = {"paint_mode", "paint_replace", "paint_fill", "paint_add"}; // by mode

constexpr uint32_t tool_action(uint32_t index)
{
    return id(e_editor_action::first_tool, index);
}
constexpr uint32_t toggle_action(uint32_t index)
{
    return id(e_editor_action::first_toggle, index);
}

c_ui_element_composite_ext& add_panel_background(mm_ui_draw_context& ui, c_ui_element_composite_ext& parent)
{
    auto& background = parent.add<c_ui_element_rectangle_button>(
        ui, {}, parent.size, e_ui_anchor::top_left, 0u,
        c_button_colors{ui_color::backdrop, ui_color::backdrop, ui_color::backdrop}, true);
    background.is_navigable = false;
    return background;
}
} // namespace

c_ui_vehicle_editor_panel::c_ui_vehicle_editor_panel(c_vehicle_editor& editor, c_component_pictures& pictures)
    : c_ui_element_composite_ext({}, {-1, -1}, e_ui_anchor::top_left), editor(editor), pictures(pictures)
{
}

// ---- Construction ----

c_ui_element_point_button& c_ui_vehicle_editor_panel::add_control(mm_ui_draw_context& ui,
                                                                  c_ui_element_composite_ext& parent,
                                                                  const control& row, mm_vec2 position,
                                                                  e_ui_anchor anchor, e_ui_side side)
{
    constexpr float tooltip_width = 0.56f, disc_margin = 0.15f;
    auto& button = parent.add<c_ui_element_point_button>(ui, position, tool_size, anchor, row.action, row.icon);
    const mm_vec2 direction = get_direction(side) * (1 - 2 * disc_margin);
    const mm_vec2 point = {tool_size * (direction.x + 1) / 2, tool_size * (direction.y - 1) / 2};
    if (row.title)
        button.set_tooltip(ui, mm_string(row.title), point, side, ui_size::tooltip_text);
    else
        button.add_tooltip(ui, ui_color::dark, point, side)
            .set_content(ui, std::make_unique<c_ui_vehicle_editor_basic_tool_tooltip>(
                                 tooltip_width, get_localized_text(row.text), get_localized_text(row.text + 1)));
    buttons.emplace(row.action, &button);
    return button;
}

// Adds a column of buttons below the toolbar, at the left edge.
c_ui_element_composite_ext& c_ui_vehicle_editor_panel::add_column(mm_ui_draw_context& ui, std::span<const control> rows)
{
    const mm_vec2 column_size = {tool_size, tool_pitch * static_cast<float>(rows.size())};
    auto& column = add<c_ui_element_composite_ext>(ui, {edge, 0.05f}, column_size, e_ui_anchor::left);
    float y = 0;
    for (const control& row : rows)
        add_control(ui, column, row, {0, std::exchange(y, y - tool_pitch)}, e_ui_anchor::top_left, e_ui_side::right);
    return column;
}

c_ui_element_composite_ext& c_ui_vehicle_editor_panel::add_popup(mm_ui_draw_context& ui, uint32_t action,
                                                                 mm_vec2 popup_size)
{
    // Beside the column that holds its button.
    const bool is_left = action == panel_action_paint_mode_popup || action == panel_action_color_popup;
    const float x = edge + tool_size + group_gap;
    auto& popup = add<c_ui_element_composite_ext>(ui, {is_left ? x : -x, 0.05f}, popup_size,
                                                  is_left ? e_ui_anchor::left : e_ui_anchor::right);
    add_panel_background(ui, popup);
    popup.is_visible = false;
    popups[action] = &popup;
    return popup;
}

void c_ui_vehicle_editor_panel::add_checkbox(mm_ui_draw_context& ui, c_ui_element_composite_ext& popup, float y,
                                             uint32_t action, const mm_string& label)
{
    checkboxes[action] = &popup.add<c_ui_element_checkbox>(ui, {edge, y}, ui_size::row, e_ui_anchor::top_left, false);
    checkboxes[action]->hit_button->click_action = action;
    popup.add<c_ui_element_text>(ui, {0.13f, y}, {popup.size.x - 0.15f, ui_size::row}, e_ui_anchor::top_left, label,
                                 ui_look::small(e_ui_anchor::left));
}

void c_ui_vehicle_editor_panel::add_plane_popup(mm_ui_draw_context& ui, uint32_t action, e_editor_action first,
                                                e_editor_action toggle_widget, const char* icon)
{
    auto& popup = add_popup(ui, action, {4 * tool_pitch + 2 * edge, tool_pitch + ui_size::row + 3 * edge});
    for (uint32_t i = 0; i < std::size(plane_suffixes); ++i)
    {
        const mm_string sprite = mm_string(icon) + plane_suffixes[i],
                        text = get_localized_text(e_text::plane_disabled + i);
        add_control(ui, popup, {.action = id(first, i), .icon = sprite.c_str(), .title = text.c_str()},
                    {edge + static_cast<float>(i) * tool_pitch, -edge}, e_ui_anchor::top_left, e_ui_side::above);
    }
    add_checkbox(ui, popup, -tool_pitch - 2 * edge, id(toggle_widget), "Move the plane");
    plane_captions[action] =
        &popup.add<c_ui_element_text>(ui, {-edge, edge}, {2 * tool_pitch, ui_size::row}, e_ui_anchor::bottom_right, "",
                                      ui_look::small(e_ui_anchor::right));
}

void c_ui_vehicle_editor_panel::add_camera_popup(mm_ui_draw_context& ui)
{
    constexpr control cameras[] = {{id(e_editor_action::orbit_camera), "orbit", {}, "Orbit Camera"},
                                   {id(e_editor_action::free_camera), "move_axis", {}, "Free Camera"},
                                   {id(e_editor_action::frame_vehicle), "visible", e_text::reset_camera},
                                   {id(e_editor_action::store_camera), "save", {}, "Store View"},
                                   {id(e_editor_action::restore_camera), "load", {}, "Restore View"}};
    const std::pair<uint32_t, mm_string> options[] = {{toggle_action(0), get_localized_text(e_text::center_of_mass)},
                                                      {toggle_action(1), get_localized_text(e_text::rotation_labels)},
                                                      {toggle_action(2), get_localized_text(e_text::measurements)},
                                                      {toggle_action(3), get_localized_text(e_text::editor_warnings)},
                                                      {toggle_action(4), get_localized_text(e_text::direction_arrows)},
                                                      {toggle_action(5), get_localized_text(e_text::grid_lines)},
                                                      {panel_action_world_view, "WORLD"}};
    constexpr float row = ui_size::row + 0.01f;
    auto& popup =
        add_popup(ui, panel_action_camera_popup,
                  {std::size(cameras) * tool_pitch + 2 * edge, tool_pitch + std::size(options) * row + 3 * edge});
    for (size_t i = 0; i < std::size(cameras); ++i)
        add_control(ui, popup, cameras[i], {edge + static_cast<float>(i) * tool_pitch, -edge}, e_ui_anchor::top_left,
                    e_ui_side::above);
    float y = -tool_pitch - 2 * edge;
    for (const auto& [action, label] : options)
        add_checkbox(ui, popup, std::exchange(y, y - row), action, label);
}

void c_ui_vehicle_editor_panel::add_paint_popups(mm_ui_draw_context& ui)
{
    constexpr control columns[] = {{panel_action_color_popup, filled_sprite, {}, "Paint Color"},
                                   {panel_action_paint_mode_popup, "paint_mode", {}, "Paint Mode"}};
    paint_column = &add_column(ui, columns);

    constexpr control modes[] = {{id(e_editor_action::first_paint_mode, 0), paint_mode_icons[0], e_text::brush},
                                 {id(e_editor_action::first_paint_mode, 1), paint_mode_icons[1], e_text::replace_color},
                                 {id(e_editor_action::first_paint_mode, 2), paint_mode_icons[2], e_text::fill_plane},
                                 {id(e_editor_action::first_paint_mode, 3), paint_mode_icons[3], e_text::additive}};
    auto& mode_popup =
        add_popup(ui, panel_action_paint_mode_popup, {std::size(modes) * tool_pitch + 2 * edge, tool_pitch + 2 * edge});
    for (size_t i = 0; i < std::size(modes); ++i)
        add_control(ui, mode_popup, modes[i], {edge + static_cast<float>(i) * tool_pitch, -edge}, e_ui_anchor::top_left,
                    e_ui_side::above);

    constexpr uint32_t custom_count = 8;
    constexpr float swatch = 0.08f, custom_height = 0.16f;
    constexpr mm_color8 palette[] = {
        {255, 255, 255, 255}, {150, 150, 150, 255}, {70, 70, 70, 255},   {20, 20, 20, 255},
        {180, 30, 25, 255},   {220, 120, 30, 255},  {235, 200, 50, 255}, {60, 130, 60, 255},
        {40, 90, 160, 255},   {30, 50, 90, 255},    {110, 70, 45, 255},  {200, 180, 150, 255},
        {120, 60, 130, 255},  {230, 130, 160, 255}, {80, 170, 180, 255}, {170, 190, 90, 255}};
    auto& popup = add_popup(ui, panel_action_color_popup, {0.7f, 0});
    popup.remove_child(ui, *popup.get_children()[0]); // The picker has a background.
    picker = &popup.add_child(ui, std::make_unique<c_ui_color_picker>(mm_vec2(), panel_action_cancel_color));
    for (const mm_color8 color : palette)
        picker->palette_boxes[2]->add_color(ui, color);
    picker->visible_sections = c_ui_color_picker::section_palette_3 | c_ui_color_picker::section_sliders;
    picker->layout_sections(ui);
    picker->apply_button->click_action = panel_action_apply_color;
    popup.size.y = picker->background->size.y + custom_height;

    auto& custom = popup.add<c_ui_element_composite_ext>(ui, {0, 0}, {0.7f, custom_height}, e_ui_anchor::bottom);
    add_panel_background(ui, custom);
    mm_ring_queue<mm_color8>& stored = editor.document.options.custom_colors;
    while (stored.size() < custom_count)
        stored.push_back(ui_color::pure_white);
    for (uint32_t i = 0; i < custom_count; ++i)
    {
        auto& button = custom.add<c_ui_color_button>(
            ui, {0.02f + static_cast<float>(i % 8) * 0.065f, -0.04f}, {swatch, swatch}, e_ui_anchor::top_left,
            get_localized_text(e_text::custom_colors), panel_action_custom_color);
        button.set_color(stored[i]);
        button.button->callback = [this, i](mm_ui_draw_context&) { clicked_custom_color = i; };
        buttons.emplace(panel_action_custom_color, button.button);
        custom_colors.push_back(&button);
    }
    add_control(ui, custom, {panel_action_edit_custom_colors, "save", e_text::custom_colors}, {-0.01f, -0.02f},
                e_ui_anchor::top_right, e_ui_side::below);
}

void c_ui_vehicle_editor_panel::add_logic_column(mm_ui_draw_context& ui)
{
    using enum e_logic_node_type;
    constexpr struct
    {
        uint32_t view_mask;
        e_logic_node_type type;
    } rows[] = {{0x3, on_off}, {0x20, composite}, {0x10, electric}, {0x40, video}, {0x80, audio}, {0x100, rope}};
    logic_column = &add<c_ui_element_composite_ext>(ui, {edge, 0.05f}, {tool_size, std::size(rows) * tool_pitch},
                                                    e_ui_anchor::left);
    float y = 0;
    for (const auto& [view_mask, type] : rows)
    {
        auto& button =
            logic_column->add<c_ui_element_point_button_toggle>(ui, {0, std::exchange(y, y - tool_pitch)}, tool_size,
                                                                e_ui_anchor::top_left, 0u, "network", e_ui_side::left);
        button.set_tooltip(ui, get_logic_node_type_name(type), e_ui_side::right);
        button.callback = [this, view_mask = view_mask](mm_ui_draw_context&) { editor.logic.view_mask ^= view_mask; };
        link_type_buttons.push_back({view_mask, type, &button});
        button.background_colors = {get_logic_node_type_color(type), ui_color::blue, ui_color::dark_orange};
        button.apply_colors(ui);
    }
}

void c_ui_vehicle_editor_panel::init(mm_ui_draw_context& ui)
{
    using enum e_editor_action;
    constexpr control tools[] = {{tool_action(0), "select", e_text::select},
                                 {tool_action(1), "erase", e_text::erase},
                                 {tool_action(2), "move_axis", e_text::move_vehicle},
                                 {tool_action(3), "network", e_text::logic_nodes},
                                 {tool_action(4), "merge", e_text::merge},
                                 {tool_action(5), "paint_mode", e_text::paint},
                                 {tool_action(6), "selection_grid", e_text::selection_grid},
                                 {tool_action(7), "microcontroller", e_text::microcontrollers, nullptr, true},
                                 {id(undo), "undo", e_text::undo},
                                 {id(redo), "redo", e_text::redo, nullptr, true},
                                 {id(new_vehicle), "new", e_text::new_vehicle},
                                 {id(clear_vehicle), "clear", {}, "Clear down to one component"},
                                 {id(open_load), "load", e_text::load_title},
                                 {id(open_save), "save", e_text::save_title},
                                 {id(open_export), "export", e_text::export_vehicle},
                                 {panel_action_open_workshop, "steam", e_text::workshop}};
    constexpr control views[] = {{panel_action_symmetry_popup, "symmetry_yz", e_text::symmetry},
                                 {panel_action_section_popup, "section_plane_yz", e_text::section_view},
                                 {panel_action_camera_popup, "camera", e_text::display_options}};
    constexpr control empty_grid[] = {{id(grid_move), "move_axis", {}, "Move the grid"},
                                      {id(grid_resize), "resize", {}, "Resize the grid"},
                                      {id(grid_reset), "rotate", e_text::reset_grid},
                                      {id(grid_copy), "copy", e_text::copy},
                                      {id(grid_cut), "cut", e_text::cut},
                                      {id(grid_load), "load", e_text::load_selection}};
    constexpr control filled_grid[] = {{id(grid_reset), "rotate", e_text::reset_grid},
                                       {id(grid_paste), "paste", e_text::paste},
                                       {id(grid_clear), "trash", {}, "Discard the selection"},
                                       {id(grid_save), "save", {}, "Save the selection"},
                                       {id(grid_drop_links), "unlink", {}, "Drop links to the rest of the vehicle"}};

    toolbar = &add<c_ui_element_composite_ext>(ui, {0, -edge / 2}, {0, tool_size}, e_ui_anchor::top);
    for (const control& row : tools)
    {
        add_control(ui, *toolbar, row, {toolbar->size.x, 0}, e_ui_anchor::top_left, e_ui_side::below);
        toolbar->size.x += tool_pitch + (row.ends_group ? group_gap : 0);
    }
    view_column = &add<c_ui_element_composite_ext>(ui, {-edge, 0.05f}, {tool_size, std::size(views) * tool_pitch},
                                                   e_ui_anchor::right);
    for (size_t i = 0; i < std::size(views); ++i)
        add_control(ui, *view_column, views[i], {0, -static_cast<float>(i) * tool_pitch}, e_ui_anchor::top_left,
                    e_ui_side::left);
    empty_grid_column = &add_column(ui, empty_grid);
    filled_grid_column = &add_column(ui, filled_grid);
    add_logic_column(ui);
    add_plane_popup(ui, panel_action_symmetry_popup, first_symmetry, toggle_symmetry_widget, "symmetry");
    add_plane_popup(ui, panel_action_section_popup, first_section, toggle_section_widget, "section_plane");
    add_camera_popup(ui);
    add_paint_popups(ui);

    constexpr control spawn_row = {id(spawn_if_clear), "resume", e_text::spawn},
                      exit_row = {id(exit), "mainmenu", e_text::exit_title},
                      inventory_row = {panel_action_toggle_inventory_and_place, "component", e_text::inventory};
    add_control(ui, *this, spawn_row, {-edge, edge}, e_ui_anchor::bottom_right, e_ui_side::above);
    add_control(ui, *this, exit_row, {-edge - tool_pitch, edge}, e_ui_anchor::bottom_right, e_ui_side::above);
    money = &add<c_ui_element_text_icon>(ui, {-edge, 2 * edge + tool_size}, {0.42f, ui_size::row},
                                         e_ui_anchor::bottom_right, "money", "", e_circle_style::none,
                                         ui_look::plain(e_ui_anchor::right));
    constexpr mm_vec2 warnings_place = {-edge, 3 * edge + tool_size + ui_size::row},
                      warnings_size = {0.35f, ui_size::row};
    warnings = &add<c_ui_element_text_icon>(ui, warnings_place, warnings_size, e_ui_anchor::bottom_right, "warning", "",
                                            e_circle_style::none, ui_look::plain(e_ui_anchor::right, warning_yellow));
    warnings->set_colors(warning_black, warning_yellow);
    warnings->set_icon_scale(ui, 1.5f);
    warnings_button = &add<c_ui_element_rectangle_button>(ui, warnings_place, warnings_size, e_ui_anchor::bottom_right,
                                                          panel_action_next_warning, c_button_colors(), false);
    warnings_button->hides_tooltip_on_click = false;

    properties = &add<c_ui_properties_panel>(ui, {edge, -0.27f}, {0.85f, 1.35f}, e_ui_anchor::top_left);
    edit_microcontroller =
        &add<c_ui_label_button>(ui, {edge, -0.18f}, {0.85f, ui_size::row}, e_ui_anchor::top_left,
                                get_localized_text(e_text::edit_microcontroller), 98u, ui_color::blue);

    constexpr mm_vec2 chooser_size = {2.5f, 1.5f};
    chooser =
        &add_child(ui, std::make_unique<c_ui_component_chooser>(mm_vec2{0, 0.03f}, chooser_size, e_ui_anchor::centre,
                                                                panel_action_toggle_inventory, pictures));
    hotbar = &add_child(ui, std::make_unique<c_ui_component_hotbar>(mm_vec2{0, edge}, e_ui_anchor::bottom,
                                                                    editor.document.options.slot_names, pictures));
    add_control(ui, *this, inventory_row, {-hotbar->size.x / 2 - tool_size / 2 - edge / 2, edge}, e_ui_anchor::bottom,
                e_ui_side::above);
    drag_icon = &add_child(ui, std::make_unique<c_ui_component_drag_icon>(*hotbar, pictures));
}

// ---- Following the editor ----

void c_ui_vehicle_editor_panel::mark(mm_ui_draw_context& ui, uint32_t action, bool is_on)
{
    const mm_color8 color = is_on ? ui_color::dark_orange : ui_color::blue;
    for (auto [button, end] = buttons.equal_range(action); button != end; ++button)
        if (std::exchange(button->second->background_colors[button_normal], color) != color)
            button->second->apply_colors(ui);
}

void c_ui_vehicle_editor_panel::set_enabled(mm_ui_draw_context& ui, uint32_t action, bool is_enabled,
                                            const char* reason)
{
    for (auto [button, end] = buttons.equal_range(action); button != end; ++button)
        reason ? button->second->set_obstacle(ui, is_enabled ? nullptr : reason)
               : button->second->set_enabled(ui, is_enabled);
}

void c_ui_vehicle_editor_panel::show_plane(mm_ui_draw_context& ui, uint32_t action, const char* icon, uint32_t mode)
{
    mark(ui, action, mode != 0);
    buttons.find(action)->second->set_icon(ui, mm_string(icon) + plane_suffixes[mode]);
    set_caption(ui, action, mode);
}

// Names the plane in the color of the axis that it is perpendicular to.
void c_ui_vehicle_editor_panel::set_caption(mm_ui_draw_context& ui, uint32_t action, uint32_t mode)
{
    constexpr mm_color8 colors[] = {{130, 129, 127, 255}, {220, 75, 75, 255}, {33, 178, 33, 255}, {70, 140, 220, 255}};
    c_ui_element_text& caption = *plane_captions.at(action);
    caption.set_text(ui, get_localized_text(e_text::plane_disabled + mode));
    caption.set_color(ui, colors[mode]);
}

void c_ui_vehicle_editor_panel::show_tool(mm_ui_draw_context& ui)
{
    using enum e_editor_tool;
    constexpr e_editor_tool tools[] = {select, erase, e_editor_tool::move, logic,
                                       merge,  paint, selection_grid,      microcontroller};
    const e_editor_tool tool = editor.tool;
    for (uint32_t i = 0; i < std::size(tools); ++i)
        mark(ui, tool_action(i), tool == tools[i]);
    logic_column->is_visible = tool == logic;
    empty_grid_column->is_visible = tool == selection_grid && !editor.grid.has_content;
    filled_grid_column->is_visible = tool == selection_grid && editor.grid.has_content;
    paint_column->is_visible = tool == place || tool == paint;
    if (!paint_column->is_visible)
        popups[panel_action_color_popup]->is_visible = false;
    if (tool != paint)
        popups[panel_action_paint_mode_popup]->is_visible = false;
    for (const auto& [view_mask, type, button] : link_type_buttons)
    {
        button->set_toggled(editor.logic.view_mask & view_mask);
        const mm_color8 color = get_logic_node_type_color(type); // of the palette that the player has chosen
        if (std::exchange(button->background_colors[button_normal], color) != color)
            button->apply_colors(ui);
    }

    const edit_history& history = editor.document.history;
    set_enabled(ui, id(e_editor_action::undo), history.can_undo());
    set_enabled(ui, id(e_editor_action::redo), history.can_redo());
    set_enabled(ui, tool_action(2), !editor.document.edit_grid.is_static);
    set_enabled(ui, id(e_editor_action::grid_drop_links), !editor.grid.external_links.empty(),
                "The selection has no such links.");
    set_enabled(ui, panel_action_paint_mode_popup, tool == paint, "Choose the paint tool first.");
    mark(ui, id(e_editor_action::grid_move), !editor.grid.is_resizing);
    mark(ui, id(e_editor_action::grid_resize), editor.grid.is_resizing);
}

void c_ui_vehicle_editor_panel::show_paint(mm_ui_draw_context& ui)
{
    const uint32_t mode = editor.document.options.paint_mode;
    for (uint32_t i = 0; i < std::size(paint_mode_icons); ++i)
        mark(ui, id(e_editor_action::first_paint_mode, i), mode == i);
    if (mode < std::size(paint_mode_icons))
        buttons.find(panel_action_paint_mode_popup)->second->set_icon(ui, paint_mode_icons[mode]);
    // The sliders and the eyedropper both change the color.
    if (popups[panel_action_color_popup]->is_visible && picker->color != shown_color)
        editor.paint.color = picker->color;
    else if (editor.paint.color != shown_color)
        picker->set_color(ui, editor.paint.color, /*set_previous*/ true);
    shown_color = editor.paint.color;
    c_ui_element_point_button& button = *buttons.find(panel_action_color_popup)->second;
    if (std::exchange(button.icon_colors[button_normal], shown_color) != shown_color)
        button.apply_colors(ui);
    mark(ui, panel_action_edit_custom_colors, is_storing_custom_color);
}

void c_ui_vehicle_editor_panel::close_properties(mm_ui_draw_context& ui)
{
    if (std::exchange(inspected, nullptr))
        properties->clear(ui);
}

void c_ui_vehicle_editor_panel::show_properties(mm_ui_draw_context& ui)
{
    c_editor_component* const selected =
        editor.selected_component ? editor.document.find(*editor.selected_component) : nullptr;
    if (selected != inspected)
    {
        close_properties(ui);
        inspected = selected;
        if (selected)
        {
            recorded_state.emplace(*selected);
            c_property_rows rows;
            selected->build_property_panel(rows);
            if (rows.empty() || rows.begin()->kind != e_property_row::title) // Most components have their own.
                properties->add_title(ui, to_capitals(selected->definition->get_display_name()));
            properties->add_rows(ui, rows);
            properties->show();
        }
    }
    else if (selected)
    {
        const c_ui_properties_element* const previous = properties->last_changed;
        if (properties->apply_values(ui))
        {
            editor.document.mark_changed(*selected);
            const c_component_snapshot before = *std::exchange(recorded_state, c_component_snapshot(*selected));
            if (before.info.state != recorded_state->info.state)
                editor.document.record_property(before, /*extends_last*/ properties->last_changed == previous);
            else // the preview of a sound, or a slider that hasn't reached its next value yet
            {
                properties->last_changed = previous;
                editor.document.commit();
            }
        }
    }
    edit_microcontroller->is_visible = selected && selected->as_microprocessor();
}

void c_ui_vehicle_editor_panel::update(mm_ui_draw_context& ui)
{
    for (const auto& [action, popup] : popups)
    {
        close_with_escape(ui, *popup, action);
        if (popup->is_visible)
            buttons.find(action)->second->dismiss_tooltip();
    }
    if (chooser->is_open())
        buttons.find(panel_action_toggle_inventory_and_place)->second->dismiss_tooltip();
    c_ui_element_composite_ext::update(ui);
}

bool c_ui_vehicle_editor_panel::is_summary_hovered() const
{
    return buttons.find(id(e_editor_action::spawn_if_clear))->second->is_hovered || warnings_button->is_hovered;
}

void c_ui_vehicle_editor_panel::show_state(mm_ui_draw_context& ui, const c_ui_vehicle_editor_overlay& overlay)
{
    const uint32_t warning_count = overlay.warning_count;
    const bool has_vehicle_warning = warning_count > 0 && !overlay.vehicle_warning.empty();
    const c_vehicle_editor_options& options = editor.document.options;
    is_visible = editor.page == e_editor_page::main || editor.page == e_editor_page::spawn_blocked;
    show_tool(ui);
    show_paint(ui);
    show_properties(ui);
    if (!is_visible || editor.tool != e_editor_tool::place)
        set_inventory_open(ui, false);

    for (uint32_t i = 0; i < 4; ++i)
    {
        mark(ui, id(e_editor_action::first_symmetry, i), editor.symmetry_choice == i);
        mark(ui, id(e_editor_action::first_section, i), editor.document.section.mode == i);
    }
    show_plane(ui, panel_action_symmetry_popup, "symmetry", editor.symmetry_choice);
    show_plane(ui, panel_action_section_popup, "section_plane", editor.document.section.mode);
    mark(ui, id(e_editor_action::free_camera), options.view_mode == 1);
    mark(ui, id(e_editor_action::orbit_camera), options.view_mode == 0);
    constexpr e_editor_toggle toggles[] = {show_centre_of_mass,  show_rotation_labels,  show_measurements,
                                           show_editor_warnings, show_direction_arrows, show_grid_lines};
    for (uint32_t i = 0; i < std::size(toggles); ++i)
        checkboxes[toggle_action(i)]->ticked = options.toggles[toggles[i]];
    checkboxes[panel_action_world_view]->ticked = shows_world;
    checkboxes[id(e_editor_action::toggle_symmetry_widget)]->ticked = editor.document.symmetry.is_widget_visible;
    checkboxes[id(e_editor_action::toggle_section_widget)]->ticked = editor.document.section.is_widget_visible;
    chooser->select(ui, editor.placement.definition && editor.placement.definition->is_microprocessor()
                            ? chooser->selected_item
                            : chooser->find_item(editor.placement.definition ? editor.placement.definition->name : ""));

    money->set_visible(ui, get_game_mode_settings().infinite_money ? 0 : 255);
    const int64_t money_left = editor.surroundings.money - editor.document.price;
    money->set_text(ui, "$" + std::to_string(money_left));
    const mm_color8 text_color = money_left >= 0 ? ui_color::dark : ui_color::light;
    money->set_colors(money_left >= 0 ? affordable_color : ui_color::error, text_color);
    money->label->set_color(ui, text_color);

    warnings->set_visible(ui, warning_count > 0 ? 255 : 0);
    warnings->set_text(ui, has_vehicle_warning // matters most
                               ? overlay.vehicle_verdict
                               : std::to_string(warning_count) + (warning_count == 1 ? " warning" : " warnings"));

    const mm_string& list = overlay.warning_list;
    const mm_string warnings_text =
        overlay.vehicle_warning + (has_vehicle_warning && !list.empty() ? "\n\n" : "") +
        (list.empty() ? list : "Check these parts:\n" + list + "\n\nClick to show the next one.");
    warnings_button->set_visible(ui, warning_count > 0 ? 255 : 0);
    if (std::exchange(shown_warnings_text, warnings_text) != warnings_text)
        warnings_button->set_tooltip(ui, warnings_text, {warnings_button->size.x / 2, 0}, e_ui_side::above, 0.7f);

    const mm_string description = escape_style_tags(editor.document.vehicle->description);
    const mm_string text = get_localized_text(e_text::spawn_vehicle_in_world) + (description.empty() ? "" : "\n\n") +
                           description + "\n\nMass: " + mm_string::from_float(editor.document.mass, "%.1f") +
                           "\nCost: $" + std::to_string(editor.document.price) +
                           (warning_count > 0 ? "\n<1>Warnings: " + std::to_string(warning_count) : "") +
                           (has_vehicle_warning ? "\n" + overlay.vehicle_warning : mm_string());
    if (text == shown_spawn_text)
        return;
    shown_spawn_text = text;
    buttons.find(id(e_editor_action::spawn_if_clear))
        ->second
        ->add_tooltip(ui, ui_color::dark, {tool_size / 2, edge + ui_size::row}, e_ui_side::above) // above the money
        .set_content(ui, std::make_unique<c_ui_vehicle_editor_basic_tool_tooltip>(
                             0.56f, get_localized_text(e_text::spawn), text));
}

// ---- Actions ----

void c_ui_vehicle_editor_panel::set_inventory_open(mm_ui_draw_context& ui, bool open)
{
    chooser->open(ui, open);
    hotbar->selected_slot.reset();
}

void c_ui_vehicle_editor_panel::choose_item(mm_ui_draw_context& ui, const component_chooser_item* item)
{
    if (!item)
        return;
    editor.set_tool(e_editor_tool::place);
    if (item->definition)
        editor.placement.choose_definition(*item->definition);
    else if (item->microcontroller)
        editor.placement.choose_microcontroller(item->microcontroller->definition);
    chooser->select(ui, item);
}

bool c_ui_vehicle_editor_panel::handle_action(mm_ui_draw_context& ui, uint32_t action)
{
    if (const auto popup = popups.find(action); popup != popups.end())
    {
        const bool opens = !popup->second->is_visible;
        for (const auto& [other, element] : popups)
            element->is_visible = other == action && opens;
        if (opens && action == panel_action_color_popup)
            picker->set_color(ui, editor.paint.color, /*set_previous*/ true);
        return true;
    }
    switch (action)
    {
    case panel_action_open_workshop:
        editor.set_page(e_editor_page::workshop_upload);
        return true;
    case panel_action_world_view:
        shows_world = !shows_world;
        return true;
    case panel_action_picker_color:
        editor.paint.color = picker->color;
        return true;
    case panel_action_cancel_color:
        editor.paint.color = picker->previous_color;
        [[fallthrough]];
    case panel_action_apply_color: // already in use
        popups[panel_action_color_popup]->is_visible = false;
        return true;
    case panel_action_edit_custom_colors:
        is_storing_custom_color = !is_storing_custom_color;
        return true;
    case panel_action_custom_color:
        if (std::exchange(is_storing_custom_color, false))
        {
            editor.document.options.custom_colors[clicked_custom_color] = editor.paint.color;
            custom_colors[clicked_custom_color]->set_color(editor.paint.color);
        }
        else
        {
            editor.paint.color = custom_colors[clicked_custom_color]->get_color();
            picker->set_color(ui, editor.paint.color, /*set_previous*/ false);
        }
        return true;
    case panel_action_toggle_inventory:
    case panel_action_toggle_inventory_and_place:
        set_inventory_open(ui, !chooser->is_open());
        if (chooser->is_open() && action == panel_action_toggle_inventory_and_place)
            editor.set_tool(e_editor_tool::place);
        return true;
    case chooser_action_press:
        drag_icon->arm(chooser->active_item);
        return true;
    case chooser_action_choose:
        choose_item(ui, chooser->active_item);
        return true;
    case chooser_action_put_on_hotbar:
        if (chooser->active_item)
            hotbar->put_item(ui, *chooser->active_item);
        set_inventory_open(ui, false);
        return true;
    case hotbar_action_press:
        drag_icon->arm(hotbar->get_item(hotbar->pressed_slot), hotbar->pressed_slot);
        return true;
    case hotbar_action_choose:
        choose_item(ui, hotbar->get_item(hotbar->pressed_slot));
        if (chooser->is_open())
            hotbar->toggle_selection(hotbar->pressed_slot);
        return true;
    default:
        return false;
    }
}
