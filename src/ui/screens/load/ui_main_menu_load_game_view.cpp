#include "ui/screens/load/ui_main_menu_load_game_view.h"

#include "foundation/io/file_system.h"
#include "platform/text/text_ids.h"
#include "ui/widgets/containers/ui_element_scroll_container.h"
#include "ui/widgets/containers/ui_element_tool_shelf.h"
#include "ui/widgets/panels/ui_element_file_grid.h"

void c_ui_main_menu_load_game_view::init(mm_ui_draw_context& ui)
{
    constexpr uint32_t columns = 5;
    c_ui_screen_view::init(ui);
    add_title(*page, ui, 0, get_localized_text(e_text::load_game));
    add_line(*page, ui, -0.355f);
    scroll = &page->add<c_ui_element_scroll_container>(ui, {0, -0.405f}, {size.x, 1.25f}, e_ui_anchor::top, 0.1f);
    auto& shelf = page->add<c_ui_element_tool_shelf>(ui, {0, -ui_size::below_title}, ui_size::button, e_ui_anchor::top);
    const c_file_grid_settings settings = {
        &files, &shelf, scroll, columns, {(size.x - 0.02f) / columns, 0.65f}, open_action, delete_action};
    grid =
        &scroll->add_content(ui, std::make_unique<c_ui_element_file_grid>(mm_vec2{}, e_ui_anchor::top_left, settings));
    add_icon_button(*page, ui, "arrow_left", e_text::back, back_action, e_ui_anchor::bottom_left, {}).is_navigable =
        false;
}

void c_ui_main_menu_load_game_view::refresh(mm_ui_draw_context& ui)
{
    grid->last_clicked = nullptr;
    for (c_ui_element_file_thumbnail* const thumbnail : grid->get_thumbnails())
        thumbnail->deleted = true;
    grid->refresh(ui);
    mm_ring_queue<c_file_directory_entry> saves;
    list_user_directory(files, saves, "", false, true, mm_string("saves").to_wstring());
    for (const c_file_directory_entry& save : saves)
    {
        const std::string_view path = save.file_path;
        const mm_string name = path.substr(path.rfind('/') + 1);
        // Saves have no picture; showing it only replaces the loading icon with the placeholder.
        if (!name.empty())
            grid->add_file(ui, name, save.last_write_time, "saves/" + name, "", mm_file_root::user)
                .set_picture_shown(ui, true);
    }
    grid->refresh(ui);
    scroll->layout_children(ui);
}

mm_string c_ui_main_menu_load_game_view::get_chosen_name() const
{
    return grid->last_clicked ? grid->last_clicked->name : mm_string();
}

mm_string c_ui_main_menu_load_game_view::get_chosen_caption() const
{
    return grid->last_clicked ? grid->last_clicked->get_caption() : mm_string();
}

void c_ui_main_menu_load_game_view::delete_chosen(mm_ui_draw_context& ui)
{
    if (grid->last_clicked)
        grid->last_clicked->delete_files(files);
    refresh(ui);
}
