// A folder of saved designs as a searchable grid of thumbnails.
#pragma once

#include "foundation/io/file_system.h"
#include "ui/screens/screen_parts.h"

class c_ui_element_file_grid;
class c_ui_element_file_thumbnail;
class c_ui_element_scroll_container;

struct c_file_browser_settings
{
    mm_file_system& files;
    mm_string folder; // ends in '/'
    mm_file_root root = mm_file_root::user;
    uint32_t open_action = 0;
    uint32_t delete_action = 0;  // 0 hides the delete buttons
    uint32_t new_action = 0;     // 0 leaves out the "new" cell
    bool lists_folders = false;  // each design is a folder instead of an XML file
    mm_string first_folder = ""; // its designs come before the others; empty for none
};

class c_ui_file_browser final : public c_ui_screen_part
{
public:
    c_ui_file_browser(mm_vec2 position, mm_vec2 size, e_ui_anchor anchor, const c_file_browser_settings& settings)
        : c_ui_screen_part(position, size, anchor), settings(settings)
    {
    }

    void refresh(mm_ui_draw_context& ui); // Reads the folder. Pictures are only reloaded if their design has changed.
    c_ui_element_file_thumbnail* get_clicked() const;
    c_ui_element_file_thumbnail* find(const mm_string& name) const; // ignoring case

    void init(mm_ui_draw_context& ui) override;

    const c_file_browser_settings settings;
    c_ui_element_file_grid* grid = nullptr;

private:
    void list_folder(mm_ui_draw_context& ui, const mm_string& folder);
};
