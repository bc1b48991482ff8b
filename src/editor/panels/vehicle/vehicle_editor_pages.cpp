#include "editor/panels/vehicle/vehicle_editor_pages.h"

#include "platform/text/capitals.h"
#include "platform/text/text_ids.h"
#include "render/base/ui/bitmap_font.h"
#include "serialisation/game_settings.h"
#include "ui/widgets/containers/ui_element_picture_dialog.h"
#include "ui/widgets/containers/ui_element_tab_button_group.h"
#include "ui/widgets/controls/ui_element_editbox.h"
#include "ui/widgets/display/ui_vehicle_component_data_table.h"
#include "ui/widgets/panels/ui_element_file_grid.h"
#include "vehicle/assembly/vehicle_price.h"

namespace
{
using enum e_editor_page;

constexpr uint32_t to_id(e_editor_action action)
{
    return static_cast<uint32_t>(action);
}

// The dialogs that only report something. Their titles and messages are text ids.
constexpr struct
{
    e_editor_page page;
    e_text title, message;
    mm_color8 color = ui_color::error;
} message_pages[] = {
    {upload_failed, e_text::workshop_upload_failed, e_text::vehicle_upload_failed},
    {upload_update_failed, e_text::workshop_upload_failed, e_text::vehicle_update_failed},
    {load_error, e_text::error_loading_vehicle, e_text::vehicle_too_large},
    {file_not_found, e_text::error_loading_vehicle, e_text::vehicle_file_not_found},
    {microcontroller_too_large, e_text::updating_microcontroller_failed, e_text::microcontroller_too_large},
    {no_microcontroller, e_text::updating_microcontroller_failed, e_text::microcontroller_not_updated},
    {microcontroller_refused, e_text::updating_microcontroller_failed, e_text::microcontroller_not_added},
    {missing_components, e_text::out_of_stock, e_text::missing_components_removed, ui_color::orange},
    {overlapping_components, e_text::components_overlapping, e_text::overlapping_components_removed, ui_color::orange},
    {upload_needs_name, e_text::workshop_upload_failed, e_text::vehicle_needs_name},
    {upload_has_too_many_tags, e_text::workshop_upload_failed, e_text::too_many_tags},
    {upload_is_too_small, e_text::workshop_upload_failed, e_text::vehicle_too_small_to_upload},
    {upload_needs_tag, e_text::workshop_upload_failed, e_text::select_a_tag},
    {upload_has_bad_picture, e_text::workshop_upload_failed, e_text::thumbnail_has_wrong_size},
    {upload_complete, e_text::vehicle_upload_complete, e_text::vehicle_uploaded, affordable_color},
    {upload_update_complete, e_text::vehicle_update_complete, e_text::vehicle_updated, affordable_color},
    {export_complete, e_text::export_complete, e_text::action_completed, affordable_color}};
} // namespace

c_ui_screen_part& c_ui_vehicle_editor_pages::add_page(mm_ui_draw_context& ui, e_editor_page page, mm_vec2 page_size,
                                                      const mm_string& title)
{
    class page_view final : public c_ui_screen_view
    {
    public:
        using c_ui_screen_view::c_ui_screen_view;
        c_ui_screen_part& get_page() { return *page; }
    };
    auto& view = add<page_view>(ui, {}, page_size, e_ui_anchor::centre);
    pages[page] = &view;
    view.escape_action = to_id(e_editor_action::close_page);
    add_title(view.get_page(), ui, 0, title);
    add_line(view.get_page(), ui, -ui_size::below_title);
    return view.get_page();
}

c_ui_element_editbox& c_ui_vehicle_editor_pages::add_name_page(mm_ui_draw_context& ui, e_editor_page page, e_text text,
                                                               uint32_t action)
{
    c_ui_screen_part& part = add_page(ui, page, {1, 0.6f}, get_localized_text(text));
    part.add<c_ui_element_text>(ui, {0, -0.2f}, {1, ui_size::row}, e_ui_anchor::top_left,
                                get_localized_text(e_text::enter_vehicle_name), ui_look::plain(e_ui_anchor::left));
    auto& box = part.add<c_ui_element_editbox>(ui, {0, -0.3f}, {1, ui_size::row}, e_ui_anchor::top_left, "", action);
    box.content->selects_all_on_click = true;
    add_cancel_button(part, ui, {-0.15f, -0.42f}, to_id(e_editor_action::close_page));
    add_confirm_button(part, ui, {0.15f, -0.42f}, action);
    return box;
}

void c_ui_vehicle_editor_pages::add_load_page(mm_ui_draw_context& ui)
{
    using id = e_editor_action;
    constexpr float tabs_y = -0.18f, browser_y = -0.3f;
    c_ui_screen_part& part = add_page(ui, e_editor_page::load, {2.5f, 1.85f}, get_localized_text(e_text::load_vehicle));
    load_tabs = &part.add<c_ui_element_tab_button_group>(ui, {0, tabs_y}, {part.size.x, 0.1f}, e_ui_anchor::top_left);
    const struct
    {
        e_text text;
        c_file_browser_settings settings;
    } tabs[] = {
        {e_text::my_vehicles, {files, "data/vehicles/", mm_file_root::user, to_id(id::load), to_id(id::open_delete)}},
        {e_text::autosaves,
         {.files = files,
          .folder = "data/backups/vehicles/",
          .open_action = to_id(id::load),
          .first_folder = "data/vehicles/tmp/"}}, // the newest autosave
        {e_text::example_vehicles, {files, "data/vehicles/", mm_file_root::rom, to_id(id::load)}}};
    for (size_t i = 0; i < std::size(tabs); ++i)
    {
        load_tabs->add_tab(ui, get_localized_text(tabs[i].text));
        load_browsers[i] = &part.add_child(
            ui, std::make_unique<c_ui_file_browser>(mm_vec2{0, browser_y},
                                                    mm_vec2{part.size.x, part.size.y + browser_y - ui_size::button},
                                                    e_ui_anchor::top_left, tabs[i].settings));
    }
}

void c_ui_vehicle_editor_pages::init(mm_ui_draw_context& ui)
{
    using id = e_editor_action;
    const auto add_backdrop = [&]
    {
        auto& button = add<c_ui_element_rectangle_button>(
            ui, {}, ui_size::beyond_screen, e_ui_anchor::centre, 0u,
            c_button_colors{ui_color::backdrop, ui_color::backdrop, ui_color::backdrop}, false);
        button.is_visible = button.is_navigable = false;
        return &button;
    };
    backdrop = add_backdrop();

    add_load_page(ui);
    c_ui_screen_part& save = add_page(ui, e_editor_page::save, {2.5f, 1.85f}, "");
    save_title = &add_title(save, ui, 0, get_localized_text(e_text::save_vehicle));
    save_browser = &save.add_child(
        ui, std::make_unique<c_ui_file_browser>(
                mm_vec2{0, -0.18f}, mm_vec2{save.size.x, save.size.y - 0.18f - ui_size::button}, e_ui_anchor::top_left,
                c_file_browser_settings{files, "data/vehicles/", mm_file_root::user, to_id(id::pick_save_file),
                                        to_id(id::open_delete), to_id(id::open_save_name)}));
    save_name_box = &add_name_page(ui, save_name, e_text::save_vehicle, to_id(id::save_as));
    export_name_box = &add_name_page(ui, export_name, e_text::export_vehicle, to_id(id::export_mesh));
    export_name_box->content->accepted_characters += "/-.";
    c_ui_screen_part& workshop = add_page(ui, workshop_upload, {1.6f, 0.8f}, get_localized_text(e_text::workshop));
    mm_string folder;
    folder.assign_wstring(get_user_data_folder());
    workshop.add<c_ui_element_text>(ui, {0, -0.2f}, {1.6f, ui_size::row}, e_ui_anchor::top_left,
                                    "This game has no connection to a workshop. To give a saved vehicle to another "
                                    "player, send them its file from this folder. In the same folder on their "
                                    "computer, it appears under LOAD.\n\n" +
                                        escape_style_tags(folder + "data/vehicles/"),
                                    ui_look::wrapped(e_ui_anchor::top_left));
    for (const e_editor_page page : {e_editor_page::load, e_editor_page::save, workshop_upload})
        add_icon_button(static_cast<c_ui_element_composite_ext&>(*pages[page]), ui, "arrow_left", e_text::back,
                        to_id(id::close_page), e_ui_anchor::bottom_left, {});

    c_ui_screen_part& statistics_part =
        add_page(ui, statistics, {1, 0.8f}, to_capitals(get_localized_text(e_text::vehicle)));
    statistics_table =
        &statistics_part.add_child(ui, std::make_unique<c_ui_vehicle_component_data_table>(mm_vec2{0, -0.22f}, 1.0f));
    statistics_table->columns = 1;
    statistics_table->badge_width = 0.4f;
    add_cancel_button(statistics_part, ui, {0, -0.62f}, to_id(id::close_page));

    const auto add_dialog = [&](e_editor_page page, e_text title, const mm_string& message, id confirm, id cancel)
    {
        auto& dialog = add_child(ui, std::make_unique<c_ui_element_confirm_cancel_dialog>(
                                         get_localized_text(title), message, to_id(confirm), to_id(cancel)));
        pages[page] = &dialog;
        return &dialog;
    };
    delete_dialog = add_dialog(confirm_delete, e_text::delete_vehicle,
                               get_localized_text(e_text::delete_vehicle_question), id::delete_file, id::close_page);
    overwrite_dialog = add_dialog(confirm_overwrite, e_text::replace_vehicle,
                                  get_localized_text(e_text::replace_vehicle_question), id::overwrite, id::close_page);
    add_dialog(confirm_microcontroller, e_text::edit_microcontroller,
               get_localized_text(e_text::edit_microcontroller_question), id::confirm_microcontroller,
               id::cancel_microcontroller);
    add_dialog(spawn_blocked, e_text::cannot_spawn_vehicle,
               get_localized_text(e_text::spawn_area_blocked) + "\nSpawn your vehicle anyway?", id::spawn,
               id::close_page)
        ->confirm_button->set_tooltip(ui, "Spawn Anyway", e_ui_side::below);

    const auto add_message = [&](uint32_t action)
    {
        auto dialog = std::make_unique<c_ui_element_confirm_cancel_dialog_basic>("", "", action, 0u);
        dialog->show_cancel = false;
        return &add_child(ui, std::move(dialog));
    };
    error_dialog = add_message(to_id(id::dismiss));
    info_dialog = add_message(to_id(id::dismiss));
    message_backdrop = add_backdrop();
    failure_dialog = add_message(dismiss_message_action);
}

c_ui_file_browser& c_ui_vehicle_editor_pages::get_load_browser() const
{
    return *load_browsers[std::min(load_tabs->get_selected_index(), std::size(load_browsers) - 1)];
}

// ---- Messages ----

// Returns the lines for the most frequent components, and empties the list.
mm_string c_ui_vehicle_editor_pages::take_list(c_component_count_list& list) const
{
    constexpr uint32_t max_lines = 10;
    std::vector<component_with_count> entries(list.entries.begin(), list.entries.end());
    list.entries.clear();
    std::ranges::stable_sort(entries, std::greater(), &component_with_count::count);
    const size_t shown = entries.size() <= max_lines + 1 ? entries.size() : max_lines;
    mm_string text;
    for (const component_with_count& entry : std::span(entries).first(shown))
        text += mm_string::from_int(entry.count, "\n\t- %u x ") + entry.name;
    if (shown < entries.size())
        text += mm_string::from_int(static_cast<int32_t>(entries.size() - shown), "\n\t and %u others");
    return text;
}

const c_ui_element_view_container* c_ui_vehicle_editor_pages::get_open_message() const
{
    for (const c_ui_element_view_container* const dialog : {failure_dialog, error_dialog, info_dialog})
        if (dialog->is_open())
            return dialog;
    return nullptr;
}

void c_ui_vehicle_editor_pages::show_message(mm_ui_draw_context& ui, e_editor_page page)
{
    error_dialog->set_open(false, false);
    info_dialog->set_open(false, false);
    const auto found = std::ranges::find(message_pages, page, [](const auto& row) { return row.page; });
    if (found == std::end(message_pages))
        return;
    mm_string message = get_localized_text(found->message);
    if (page == missing_components)
        message += take_list(editor.missing_components);
    else if (page == overlapping_components)
        message += take_list(editor.overlapping_components);
    else if ((page == export_complete || page == load_error) && !editor.message.empty())
        message = std::exchange(editor.message, "");
    auto& dialog = found->color == affordable_color ? *info_dialog : *error_dialog;
    dialog.set_title(ui, get_localized_text(found->title), found->color);
    dialog.set_message(ui, message, ui_color::light);
    dialog.set_open(true, false);
}

// ---- Pages ----

void c_ui_vehicle_editor_pages::show_page(mm_ui_draw_context& ui)
{
    if (std::exchange(shown_page, editor.page) == main && ui.is_navigating)
        ui.preferred_hover = ui.hover_element; // A gamepad returns to the button that opened the page.
    ui.set_focus(nullptr);
    ui.set_hover(nullptr);
    for (const auto& [page, view] : pages)
        view->set_open(page == shown_page, false);
    backdrop->is_visible = shown_page != none && shown_page != main;
    show_message(ui, shown_page);

    if (shown_page == e_editor_page::save || shown_page == e_editor_page::load)
        for (c_ui_file_browser* const browser : {save_browser, load_browsers[0], load_browsers[1], load_browsers[2]})
            browser->refresh(ui);
    if (shown_page == e_editor_page::load)
        show_example_prices(ui);
    // A new player finds the vehicles that ship with the game, not an empty page.
    if (shown_page == e_editor_page::load && load_browsers[0]->grid->get_thumbnails().empty() &&
        load_tabs->get_selected_index() == 0)
        load_tabs->select(std::size(load_browsers) - 1);
    if (shown_page == e_editor_page::save)
    {
        save_title->set_text(ui,
                             get_localized_text(editor.pages_use_grid ? e_text::save_selection : e_text::save_vehicle));
    }
    focus_name_box(ui);
    if (shown_page == statistics)
    {
        statistics_table->clear(ui);
        const auto add_row = [&](e_text text, const mm_string& value)
        { statistics_table->add_entry(ui, get_localized_text(text), value, ui_color::grey, ui_color::light); };
        const size_t count = editing::list_components(*editor.document.vehicle).size();
        add_row(e_text::mass_title, mm_string::from_float(editor.document.mass, "%.1f"));
        add_row(e_text::cost_title, "$" + std::to_string(editor.document.price));
        add_row(e_text::components_title, std::to_string(count));
    }
    if (shown_page == confirm_overwrite)
        if (const auto* const file = save_browser->find(editor.file_name.trim_right()))
            overwrite_dialog->set_picture(ui, file->get_picture_file(), file->get_caption());
}

// Computes each price once, since that takes milliseconds. The files can't change while the game runs.
void c_ui_vehicle_editor_pages::show_example_prices(mm_ui_draw_context& ui)
{
    const bool is_free = get_game_mode_settings().infinite_money;
    const c_ui_file_browser& examples = *load_browsers[2];
    for (c_ui_element_file_thumbnail* const example : examples.grid->get_thumbnails())
    {
        if (!is_free && example->price.empty())
        {
            c_component_count_list overlapping, unknown;
            if (const auto vehicle = editor.files.load(example->path, examples.settings.root, editor.document.library,
                                                       overlapping, unknown))
                example->price = "$" + std::to_string(c_vehicle_bill(*vehicle).get_price());
        }
        example->show_price(ui, !is_free && !example->price.empty());
    }
}

void c_ui_vehicle_editor_pages::focus_name_box(mm_ui_draw_context& ui)
{
    if (shown_page == save_name || shown_page == export_name)
        ui.set_focus((shown_page == save_name ? save_name_box : export_name_box)->content);
}

void c_ui_vehicle_editor_pages::offer_name(mm_ui_draw_context& ui, const mm_string& name)
{
    for (c_ui_element_editbox* const box : {save_name_box, export_name_box})
        box->set_text(ui, name);
}

void c_ui_vehicle_editor_pages::show_state(mm_ui_draw_context& ui)
{
    if (std::exchange(shown_name, editor.document.name) != editor.document.name)
        offer_name(ui, shown_name);
    if (editor.page != shown_page)
        show_page(ui);
    for (c_ui_file_browser* const browser : load_browsers)
        browser->is_visible = browser == &get_load_browser();
    if (editor.message_title.empty())
        return;
    failure_dialog->set_title(ui, std::exchange(editor.message_title, ""), ui_color::error);
    failure_dialog->set_message(ui, std::exchange(editor.message, ""), ui_color::light);
    failure_dialog->set_open(true, false);
    ui.set_focus(nullptr);
    message_backdrop->is_visible = true;
}

bool c_ui_vehicle_editor_pages::prepare_action(mm_ui_draw_context& ui, uint32_t action)
{
    const c_ui_file_browser& browser = editor.page == e_editor_page::load ? get_load_browser() : *save_browser;
    const c_ui_element_file_thumbnail* const file = browser.get_clicked();
    switch (static_cast<e_editor_action>(action))
    {
    case e_editor_action::save_as:
        if (shown_page != save_name)
            return false;
        editor.file_name = save_name_box->get_text().trim_right();
        // The lists ignore case, so two files whose names only differ in it would share one thumbnail.
        if (const auto* const existing = save_browser->find(editor.file_name))
            editor.file_name = existing->name;
        return false;
    case e_editor_action::export_mesh:
        if (shown_page == export_name)
            editor.file_name = export_name_box->get_text();
        return false;
    case e_editor_action::pick_save_file:
    case e_editor_action::load:
    case e_editor_action::open_delete:
        if (!file)
            return true;
        editor.file_name = file_to_delete = file->name;
        editor.load_path = file->path;
        editor.load_root = browser.settings.root;
        if (action == to_id(e_editor_action::open_delete))
            delete_dialog->set_picture(ui, file->get_picture_file(), file->get_caption());
        return false;
    case e_editor_action::delete_file:
        editor.file_name = file_to_delete;
        return false;
    case e_editor_action::new_vehicle:
        offer_name(ui, "");
        return false;
    default:
        if (action != dismiss_message_action)
            return false;
        failure_dialog->set_open(false, false);
        message_backdrop->is_visible = false;
        focus_name_box(ui);
        return true;
    }
}
