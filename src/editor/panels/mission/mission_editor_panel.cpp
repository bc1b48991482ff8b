#include "editor/panels/mission/mission_editor_panel.h"

#include "editor/microcontroller/script_panel.h"
#include "editor/mission/addon_document.h"
#include "platform/text/capitals.h"
#include "platform/text/text_ids.h"
#include "render/base/ui/bitmap_font.h"
#include "scripting/addons/addon_component_editing.h"
#include "ui/widgets/containers/ui_element_list_container.h"
#include "ui/widgets/containers/ui_element_scroll_container.h"
#include "ui/widgets/containers/ui_element_tab_button_group.h"
#include "ui/widgets/controls/ui_element_editbox.h"
#include "ui/widgets/panels/ui_element_file_grid.h"
#include "ui/widgets/properties/ui_properties_panel.h"
#include "vehicle/framework/property_rows.h"

#include <cmath>

namespace
{
using mode = e_mission_editor_mode;

constexpr char addon_script_help[] =
    "-- onTick(game_ticks) runs once per logic tick.\n"
    "-- onCreate(is_world_create) runs when the world is created or loaded.\n"
    "-- onPlayerJoin(steam_id, name, peer_id, admin, auth) and onPlayerLeave(...) follow the players.\n"
    "-- onCustomCommand(full_message, peer_id, admin, auth, command, ...) runs for chat lines that start with "
    "\"?\".\n\n"
    "server.announce(name, message, peer_id)\nserver.notify(peer_id, title, message, type)\n"
    "server.getAddonIndex(name)\nserver.getLocationIndex(addon_index, name)\n"
    "server.spawnAddonLocation(matrix, addon_index, location_index)\n"
    "server.getPlayers()\nserver.getPlayerPos(peer_id)\nserver.setCurrency(money, research)";

constexpr c_script_panel_settings addon_script_settings = {nullptr, addon_script_help, UINT32_MAX, mission_action_back};

// The kinds of components to place, in the order of the toolbar.
constexpr struct
{
    e_addon_component_type type;
    const char* icon;
    e_text text; // a title, followed by its description, except for the cargo zone
} component_types[] = {{e_addon_component_type::zone, "dashedcircle", e_text::add_zone},
                       {e_addon_component_type::object, "crateicon", e_text::add_object},
                       {e_addon_component_type::character, "survivoricon", e_text::add_character},
                       {e_addon_component_type::vehicle, "small_boat", e_text::add_vehicle},
                       {e_addon_component_type::flare, "item_flare", e_text::add_flare},
                       {e_addon_component_type::fire, "fire", e_text::add_fire},
                       {e_addon_component_type::loot, "item_large", e_text::add_loot},
                       {e_addon_component_type::animal, "shark", e_text::add_animal},
                       {e_addon_component_type::creature, "bugs", e_text::add_creature},
                       {e_addon_component_type::graph_node, "network", e_text::add_graph_node},
                       {e_addon_component_type::button, "activate", e_text::add_button},
                       {e_addon_component_type::cargo_zone, "cargo_dropoff", e_text::cargo_zone}};
} // namespace

c_ui_screen_part& c_ui_mission_editor_panel::add_page(mm_ui_draw_context& ui, e_mission_editor_mode page_mode,
                                                      mm_vec2 page_size, const mm_string& title)
{
    class page_view final : public c_ui_screen_view
    {
    public:
        using c_ui_screen_view::c_ui_screen_view;
        c_ui_screen_part& get_page() { return *page; }
    };
    auto& view = add<page_view>(ui, {}, page_size, e_ui_anchor::centre);
    pages[page_mode] = &view;
    if (page_mode == mode::load || page_mode == mode::save || page_mode == mode::save_name ||
        page_mode == mode::choose_vehicle)
        view.escape_action = mission_action_back;
    add_title(view.get_page(), ui, 0, title);
    add_line(view.get_page(), ui, -ui_size::below_title);
    add_icon_button(view.get_page(), ui, "arrow_left", e_text::back, mission_action_back, e_ui_anchor::bottom_left, {});
    return view.get_page();
}

void c_ui_mission_editor_panel::add_dialog(mm_ui_draw_context& ui, e_mission_editor_mode dialog_mode,
                                           const mm_string& title, const mm_string& text, uint32_t action)
{
    pages[dialog_mode] = questions[dialog_mode] = &add_child(
        ui, std::make_unique<c_ui_element_confirm_cancel_dialog_basic>(title, text, action, mission_action_back));
}

void c_ui_mission_editor_panel::update(mm_ui_draw_context& ui)
{
    c_ui_element_composite_ext::update(ui);
    for (size_t i = 0; i < std::size(load_browsers); ++i)
    {
        load_browsers[i]->is_visible = load_tabs->get_selected_index() == i;
        vehicle_browsers[i]->is_visible = vehicle_tabs->get_selected_index() == i;
    }
}

void c_ui_mission_editor_panel::add_file_pages(mm_ui_draw_context& ui)
{
    constexpr mm_vec2 page_size = {2.5f, 1.85f};
    const auto add_browser = [&](c_ui_screen_part& page, float top, float bottom, const c_file_browser_settings& row)
    {
        return &page.add_child(ui,
                               std::make_unique<c_ui_file_browser>(mm_vec2{0, -top}, mm_vec2{page.size.x, bottom - top},
                                                                   e_ui_anchor::top_left, row));
    };
    constexpr float tabs_top = 0.18f, below_tabs = 0.3f;
    const float bottom = page_size.y - ui_size::button;
    const auto add_tabs = [&](c_ui_screen_part& page, e_text own_text, e_text shipped_text)
    {
        auto& tabs =
            page.add<c_ui_element_tab_button_group>(ui, {0, -tabs_top}, {page.size.x, 0.1f}, e_ui_anchor::top_left);
        tabs.add_tab(ui, get_localized_text(own_text));
        tabs.add_tab(ui, get_localized_text(shipped_text));
        return &tabs;
    };
    c_ui_screen_part& load = add_page(ui, mode::load, page_size, get_localized_text(e_text::load_addon));
    load_tabs = add_tabs(load, e_text::my_addons, e_text::default_addons);
    load_browsers[0] = add_browser(load, below_tabs, bottom,
                                   {files, "data/missions/", mm_file_root::user, mission_action_load,
                                    mission_action_request_delete_addon, 0, true});
    load_browsers[1] = add_browser(load, below_tabs, bottom,
                                   {files, "data/missions/", mm_file_root::rom, mission_action_load, 0, 0, true});

    c_ui_screen_part& save = add_page(ui, mode::save, page_size, get_localized_text(e_text::save_addon));
    save_browser = add_browser(save, tabs_top, bottom,
                               {files, "data/missions/", mm_file_root::user, mission_action_pick_file,
                                mission_action_request_delete_addon, mission_action_open_save_name, true});

    c_ui_screen_part& vehicles = add_page(ui, mode::choose_vehicle, page_size, get_localized_text(e_text::add_vehicle));
    vehicle_tabs = add_tabs(vehicles, e_text::my_vehicles, e_text::example_vehicles);
    for (const mm_file_root root : {mm_file_root::user, mm_file_root::rom})
        vehicle_browsers[root == mm_file_root::rom] = add_browser(
            vehicles, below_tabs, bottom, {files, "data/vehicles/", root, mission_action_choose_vehicle_file});

    c_ui_screen_part& save_as = add_page(ui, mode::save_name, {1, 0.6f}, get_localized_text(e_text::save_addon));
    save_as.add<c_ui_element_text>(ui, {0, -0.2f}, {1, ui_size::row}, e_ui_anchor::top_left,
                                   get_localized_text(e_text::enter_addon_name), ui_look::plain(e_ui_anchor::left));
    name_box = &save_as.add<c_ui_element_editbox>(ui, {0, -0.3f}, {1, ui_size::row}, e_ui_anchor::top_left, "",
                                                  mission_action_save_as);
    name_box->content->selects_all_on_click = true;
    add_confirm_button(save_as, ui, {0, -0.42f}, mission_action_save_as);
}

void c_ui_mission_editor_panel::add_overview(mm_ui_draw_context& ui)
{
    constexpr struct
    {
        uint32_t action;
        const char* text;
    } buttons[] = {{mission_action_new_addon, "NEW"},
                   {mission_action_open_load, "LOAD"},
                   {mission_action_open_save, "SAVE"},
                   {mission_action_open_script, "SCRIPT"},
                   {mission_action_add_location, "ADD LOCATION"},
                   {mission_action_leave, "EXIT"}};
    constexpr float width = 1.9f, button_width = 0.31f;
    c_ui_screen_part& page = add_page(ui, mode::overview, {width, 1.6f}, "");
    overview_title = &add_title(page, ui, 0, "");
    float x = 0;
    for (const auto& [action, text] : buttons)
        page.add<c_ui_label_button>(ui, {std::exchange(x, x + width / std::size(buttons)), -0.2f},
                                    {button_width, ui_size::row}, e_ui_anchor::top_left, text, action, ui_color::blue);
    location_scroll =
        &page.add<c_ui_element_scroll_container>(ui, {0, -0.32f}, {width, 1.1f}, e_ui_anchor::top_left, 0.0f);
    location_list = &location_scroll->add_content(
        ui, std::make_unique<c_ui_element_list_container>(mm_vec2(), width - 0.05f, e_ui_anchor::top_left, 0.01f));

    c_ui_screen_part& settings =
        add_page(ui, mode::location_settings, {1.2f, 1.5f}, get_localized_text(e_text::location));
    location_rows = &settings.add<c_ui_properties_panel>(ui, {0, -0.2f}, {1.2f, 1.1f}, e_ui_anchor::top_left);
    add_confirm_button(settings, ui, {0, -1.35f}, mission_action_confirm_location);
}

void c_ui_mission_editor_panel::add_component_tools(mm_ui_draw_context& ui)
{
    constexpr float pitch = 0.13f;
    type_bar = &add<c_ui_element_composite_ext>(ui, {0, -0.02f}, {(std::size(component_types) + 2) * pitch, pitch},
                                                e_ui_anchor::top);
    float x = 0;
    const auto add_tool = [&](c_ui_element_composite_ext& bar, const char* icon, const mm_string& text, uint32_t action)
    {
        const e_ui_side side = &bar == type_bar ? e_ui_side::below : e_ui_side::above;
        return &bar.add_child(
            ui, create_point_button_with_tooltip(
                    {.icon_name = icon, .tooltip_text = text, .side = side, .action_id = action, .size = pitch}, ui,
                    e_ui_anchor::top_left, {std::exchange(x, x + pitch), 0}));
    };
    add_tool(*type_bar, "arrow_left", get_localized_text(e_text::back), mission_action_back);
    for (const auto& [type, icon, text] : component_types)
    {
        const bool is_cargo = type == e_addon_component_type::cargo_zone;
        add_tool(*type_bar, icon,
                 is_cargo ? mm_string("Add Cargo Zone\nAn area that the map can show.")
                          : get_localized_text(text) + "\n" + get_localized_text(text + 1),
                 mission_action_first_type + static_cast<uint32_t>(type));
    }
    add_tool(*type_bar, "resume", get_localized_text(e_text::test_mission), mission_action_request_test);

    x = 0;
    component_bar = &add<c_ui_element_composite_ext>(ui, {0, 0.03f}, {8 * pitch, pitch}, e_ui_anchor::bottom);
    const std::tuple<const char*, mm_string, uint32_t> tools[] = {
        {"move_axis", get_localized_text(e_text::move), mission_action_move_gizmo},
        {"rotate", get_localized_text(e_text::rotate), mission_action_rotate_gizmo},
        {"resize", get_localized_text(e_text::zone_size), mission_action_scale_gizmo},
        {"property", get_localized_text(e_text::properties), mission_action_toggle_properties},
        {"network", get_localized_text(e_text::linked_component), mission_action_link_nodes},
        {"small_boat", get_localized_text(e_text::vehicle), mission_action_pick_parent},
        {"load", get_localized_text(e_text::replace_vehicle), mission_action_change_vehicle},
        {"trash", get_localized_text(e_text::delete_item), mission_action_delete_component}};
    for (const auto& [icon, text, action] : tools)
        component_buttons[action] = add_tool(*component_bar, icon, text, action);
    c_ui_text_look hint_look = ui_look::plain(e_ui_anchor::centre);
    hint_look.has_plate = true;
    hint = &add<c_ui_element_text>(ui, {0, 0.2f}, {2, ui_size::row}, e_ui_anchor::bottom, "", hint_look);
    properties = &add<c_ui_properties_panel>(ui, {0.03f, -0.18f}, {0.85f, 1.5f}, e_ui_anchor::top_left);
}

void c_ui_mission_editor_panel::init(mm_ui_draw_context& ui)
{
    add_component_tools(ui);
    auto& button = add<c_ui_element_rectangle_button>(
        ui, {}, ui_size::beyond_screen, e_ui_anchor::centre, 0u,
        c_button_colors{ui_color::backdrop, ui_color::backdrop, ui_color::backdrop}, false);
    button.is_navigable = false;
    backdrop = &button;
    add_overview(ui);
    add_file_pages(ui);
    add_dialog(ui, mode::confirm_overwrite, get_localized_text(e_text::replace_addon),
               get_localized_text(e_text::replace_addon_question), mission_action_overwrite);
    add_dialog(ui, mode::confirm_delete_addon, get_localized_text(e_text::delete_addon),
               get_localized_text(e_text::delete_addon_question), mission_action_delete_addon);
    add_dialog(ui, mode::confirm_discard, get_localized_text(e_text::unsaved_changes),
               get_localized_text(e_text::discard_addon_changes_question), mission_action_confirm_leave);
    add_dialog(ui, mode::confirm_delete_location, get_localized_text(e_text::delete_location),
               get_localized_text(e_text::delete_location_question), mission_action_delete_location);
    add_dialog(ui, mode::confirm_test, get_localized_text(e_text::spawn_mission),
               get_localized_text(e_text::spawn_mission_question), mission_action_test);
    auto dialog = std::make_unique<c_ui_element_confirm_cancel_dialog_basic>("", "", mission_action_back, 0u);
    dialog->show_cancel = false;
    message_dialog = &add_child(ui, std::move(dialog));

    c_script_panel_settings script = addon_script_settings;
    script.default_script = default_addon_script;
    script_panel = &add_child(ui, std::make_unique<c_ui_microprocessor_script_panel>(script));
    show_locations(ui);
    show_mode(ui, mode::overview);
}

// ---- Modes ----

bool c_ui_mission_editor_panel::is_blocking() const
{
    return backdrop->is_visible;
}

bool c_ui_mission_editor_panel::is_blocking(const mm_platform_api& platform, mm_vec2 pointer) const
{
    return is_blocking() || (properties->is_visible && properties->contains_screen_point(platform, pointer));
}

void c_ui_mission_editor_panel::show_mode(mm_ui_draw_context& ui, e_mission_editor_mode new_mode)
{
    shown_mode = new_mode;
    ui.set_focus(nullptr);
    ui.set_hover(nullptr);
    const bool is_component = new_mode == mode::component;
    const bool is_picking = new_mode == mode::place || new_mode == mode::link_nodes || new_mode == mode::pick_parent;
    for (const auto& [page_mode, page] : pages)
        page->set_open(page_mode == new_mode, false);
    message_dialog->set_open(false, false);
    backdrop->is_visible = new_mode != mode::browse && !is_component && !is_picking;
    type_bar->is_visible = new_mode == mode::browse || is_component;
    component_bar->is_visible = is_component;
    script_panel->is_visible = new_mode == mode::script;
    hint->set_text(ui, new_mode == mode::place ? "Click to place. Hold shift to place several. Escape puts it back."
                       : new_mode == mode::link_nodes  ? "Click the node to link or unlink."
                       : new_mode == mode::pick_parent ? "Click the vehicle that carries this component."
                                                       : "");
    if (new_mode == mode::load || new_mode == mode::save || new_mode == mode::choose_vehicle)
    {
        for (c_ui_file_browser* const browser :
             {save_browser, load_browsers[0], load_browsers[1], vehicle_browsers[0], vehicle_browsers[1]})
        {
            browser->refresh(ui);
            browser->grid->last_clicked = nullptr; // Only the next click counts, in whichever list.
        }
        load_tabs->select(load_browsers[0]->grid->get_thumbnails().empty());
        vehicle_tabs->select(vehicle_browsers[0]->grid->get_thumbnails().empty());
    }
    if (new_mode == mode::save_name)
        ui.set_focus(name_box->content);
    if (new_mode == mode::overview)
        show_locations(ui);
}

void c_ui_mission_editor_panel::show_message(mm_ui_draw_context& ui, const mm_string& title, const mm_string& text,
                                             mm_color8 title_color)
{
    message_dialog->set_title(ui, to_capitals(title), title_color);
    message_dialog->set_message(ui, text, ui_color::light);
    message_dialog->set_open(true, false);
}

void c_ui_mission_editor_panel::set_subject(mm_ui_draw_context& ui, e_mission_editor_mode question,
                                            const mm_string& text)
{
    questions.at(question)->set_subject(ui, text);
}

void c_ui_mission_editor_panel::show_locations(mm_ui_draw_context& ui)
{
    overview_title->set_text(ui, escape_style_tags(to_capitals(document.addon.name)));
    location_list->clear_items(ui);
    for (const c_addon_location& location : document.addon.locations)
    {
        const float width = location_list->size.x;
        auto& row = location_list->add_item(
            ui, std::make_unique<c_ui_screen_part>(mm_vec2(), mm_vec2{width, 0.09f}, e_ui_anchor::top_left));
        const auto add_button = [&](float x, float button_width, const mm_string& text, uint32_t action)
        {
            row.add<c_ui_label_button>(ui, {x, 0}, {button_width - 0.01f, 0.085f}, e_ui_anchor::top_left, text, action,
                                       ui_color::dark)
                .button->callback = [this, id = location.id](mm_ui_draw_context&) { clicked_location = id; };
        };
        add_button(0, width - 0.6f, escape_style_tags(location.name), mission_action_edit_location);
        add_button(width - 0.6f, 0.35f, "SETTINGS", mission_action_location_settings);
        add_button(width - 0.25f, 0.25f, "DELETE", mission_action_request_delete_location);
    }
    location_scroll->layout_children(ui);
}

void c_ui_mission_editor_panel::scroll_to_last_location()
{
    location_scroll->set_target(INFINITY);
}

void c_ui_mission_editor_panel::show_location_settings(mm_ui_draw_context& ui, const c_addon_location& location)
{
    edited_location = location;
    location_rows->clear(ui);
    c_property_rows rows;
    rows.add_text_string(get_localized_text(e_text::name), &edited_location.name);
    std::vector<c_property_option> tiles = {{0, get_localized_text(e_text::any_ocean_tile)}, {1, "Arctic Ocean"}};
    tile_names = {"", "arctic_ocean"};
    mm_ring_queue<c_file_directory_entry> entries;
    files.list_directory(entries, "xml", false, false, mm_string("rom/data/tiles"));
    for (const c_file_directory_entry& entry : entries)
    {
        const std::string_view path = entry.file_path.view();
        const std::string_view name = path.substr(path.rfind('/') + 1);
        if (name.ends_with("_instances.xml")) // the trees of a tile
            continue;
        tiles.emplace_back(tile_names.size(), mm_string(name.substr(0, name.rfind('.'))));
        tile_names.push_back(mm_string("data/tiles/") + name);
    }
    const auto current = std::ranges::find(tile_names, edited_location.tile);
    if (current == tile_names.end())
    {
        tiles.emplace_back(tile_names.size(), escape_style_tags(edited_location.tile)); // of another version
        tile_names.push_back(edited_location.tile);
    }
    chosen_tile = static_cast<uint32_t>(std::ranges::find(tile_names, edited_location.tile) - tile_names.begin());
    rows.add_dropdown(get_localized_text(e_text::tile), &chosen_tile, std::move(tiles));
    rows.add_checkbox(get_localized_text(e_text::environment_mod), &edited_location.is_env_mod);
    std::vector<c_property_option> counts = {{0u, "All"}};
    for (uint32_t count = 1; count <= 10; ++count)
        counts.emplace_back(count, mm_string::from_int(static_cast<int32_t>(count), "%u"));
    rows.add_selector(get_localized_text(e_text::spawn_count), &edited_location.env_mod_spawn_num, std::move(counts));
    location_rows->add_rows(ui, rows);
    location_rows->show();
}

void c_ui_mission_editor_panel::apply_location_settings(mm_ui_draw_context& ui)
{
    location_rows->apply_values(ui);
    edited_location.tile = tile_names[chosen_tile];
}

void c_ui_mission_editor_panel::show_component(mm_ui_draw_context& ui, c_addon_component* component)
{
    properties->apply_values(ui);
    properties->clear(ui);
    if (!component)
        return;
    c_property_rows rows;
    build_addon_component_rows(*component, rows);
    properties->add_rows(ui, rows);
    properties->show();
}

void c_ui_mission_editor_panel::set_enabled(mm_ui_draw_context& ui, uint32_t action, bool is_enabled)
{
    component_buttons.at(action)->set_enabled(ui, is_enabled);
}
