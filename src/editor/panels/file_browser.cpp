#include "editor/panels/file_browser.h"

#include "foundation/io/xml_document.h"
#include "ui/widgets/containers/ui_element_scroll_container.h"
#include "ui/widgets/containers/ui_element_tool_shelf.h"
#include "ui/widgets/panels/ui_element_file_grid.h"

void c_ui_file_browser::init(mm_ui_draw_context& ui)
{
    constexpr e_ui_anchor corner = e_ui_anchor::top_left;
    constexpr uint32_t columns = 5;
    constexpr float shelf_height = 0.16f;
    auto& shelf = add<c_ui_element_tool_shelf>(ui, {}, ui_size::button, corner);
    auto& scroll =
        add<c_ui_element_scroll_container>(ui, {0, -shelf_height}, {size.x, size.y - shelf_height}, corner, 0.0f);
    const float cell = (size.x - 0.04f) / columns;
    const c_file_grid_settings grid_settings = {&settings.files,
                                                &shelf,
                                                &scroll,
                                                columns,
                                                {cell, cell + 0.14f},
                                                settings.open_action,
                                                settings.delete_action,
                                                settings.new_action};
    grid = &scroll.add_content(ui, std::make_unique<c_ui_element_file_grid>(mm_vec2(), corner, grid_settings));
}

// Reads what the root element of a design that ships with the game says about it. Players' designs go by their files'
// names.
static std::pair<mm_string, mm_string> read_title_and_description(mm_file_system& files, mm_file_root root,
                                                                  const mm_string& path)
{
    std::pair<mm_string, mm_string> result;
    mm_xml_document document(/*writing*/ false);
    if (root == mm_file_root::user || !document.load_file(files, root, path))
        return result;
    mm_xml_node* const design = mm_xml_document::first_child(document.root());
    document.serialize_string(design, "title", result.first);
    document.serialize_string(design, "description", result.second);
    return result;
}

void c_ui_file_browser::list_folder(mm_ui_draw_context& ui, const mm_string& folder)
{
    mm_ring_queue<c_file_directory_entry> entries;
    const mm_string extension = settings.lists_folders ? "" : "xml";
    if (settings.root == mm_file_root::user)
        list_user_directory(settings.files, entries, extension, false, settings.lists_folders, folder.to_wstring());
    else
        settings.files.list_directory(entries, extension, false, settings.lists_folders, "rom/" + folder);
    for (const c_file_directory_entry& entry : entries)
    {
        if (settings.lists_folders && !entry.is_directory)
            continue;
        const std::string_view file_path = entry.file_path.view();
        const mm_string file_name = file_path.substr(file_path.rfind('/') + 1);
        const mm_string name =
            settings.lists_folders ? file_name : mm_string(file_name.view().substr(0, file_name.view().rfind('.')));
        const mm_string picture = folder + name + (settings.lists_folders ? "/thumbnail.png" : ".png");
        if (c_ui_element_file_thumbnail* const known = grid->find_thumbnail(folder + file_name))
        {
            known->deleted = false;
            if (known->get_time() == entry.last_write_time)
                continue;
            known->set_picture_path(ui, picture, settings.root);
            known->set_time(ui, entry.last_write_time);
        }
        else
        {
            const auto [title, description] =
                read_title_and_description(settings.files, settings.root, folder + file_name);
            c_ui_element_file_thumbnail& thumbnail = grid->add_file(
                ui, title.empty() ? name : title, entry.last_write_time, folder + file_name, picture, settings.root);
            thumbnail.is_first = folder == settings.first_folder;
            if (!description.empty())
                thumbnail.set_description(ui, description);
        }
    }
}

void c_ui_file_browser::refresh(mm_ui_draw_context& ui)
{
    for (c_ui_element_file_thumbnail* const thumbnail : grid->get_thumbnails())
        thumbnail->deleted = true;
    list_folder(ui, settings.folder);
    if (!settings.first_folder.empty())
        list_folder(ui, settings.first_folder);
    grid->refresh(ui);
}

c_ui_element_file_thumbnail* c_ui_file_browser::get_clicked() const
{
    return grid->last_clicked;
}

c_ui_element_file_thumbnail* c_ui_file_browser::find(const mm_string& name) const
{
    return grid->find_thumbnail(settings.folder + name + (settings.lists_folders ? "" : ".xml"));
}
