// A grid of saved files with thumbnails, which the player can search, sort, open and delete.
#pragma once

#include "foundation/io/file_system.h"
#include "ui/widgets/display/ui_element_pictures.h"

class c_ui_element_capsule_tooltip;
class c_ui_element_editbox;
class c_ui_element_point_button;
class c_ui_element_rectangle_button;
class c_ui_element_scroll_container;
class c_ui_element_text_icon;
class c_ui_element_tool_shelf;
enum class e_text : uint32_t;

class c_ui_element_file_thumbnail final : public c_ui_element_composite_ext
{
public:
    // `path` is relative to the user data folder. A delete action of 0 hides the delete button.
    c_ui_element_file_thumbnail(mm_vec2 size, const mm_string& name, int64_t time, const mm_string& path,
                                const c_ui_image_file& picture_file, uint32_t open_action_id,
                                uint32_t delete_action_id);

    int64_t get_time() const { return time; } // Seconds since 1970.
    mm_string get_caption() const;            // Its name and date, for a question about the file.
    void set_time(mm_ui_draw_context& ui, int64_t new_time);
    void show_price(mm_ui_draw_context& ui, bool show); // Instead of the date.
    const c_ui_image_file& get_picture_file() const { return picture_file; }
    void set_picture_path(mm_ui_draw_context& ui, const mm_string& picture_path, mm_file_root root);
    bool is_picture_shown() const { return picture != nullptr; }
    void set_picture_shown(mm_ui_draw_context& ui, bool show);           // Showing decodes the PNG file.
    void set_description(mm_ui_draw_context& ui, const mm_string& text); // Shown over the picture while hovered.
    // Deletes the file or folder, and its picture if that is in the user data folder. The grid removes the cell at its
    // next refresh.
    void delete_files(mm_file_system& files);

    void init(mm_ui_draw_context& ui) override;
    void update(mm_ui_draw_context& ui) override;
    using c_ui_element_composite_ext::set_visible;
    void set_visible(mm_ui_draw_context& ui, uint8_t new_opacity) override;

    const mm_string name, path;
    mm_string price; // Set by the owner.
    bool deleted = false;
    bool is_first = false;         // Ahead of the others in any order.
    bool awaiting_picture = false; // Shows the loading icon.
    c_ui_element_rectangle_button* open_button = nullptr;
    c_ui_element_point_button* delete_button = nullptr;
    c_ui_element_composite_ext* extra = nullptr; // An optional child of the owner's, which fades with the rest.

private:
    void fit_name(mm_ui_draw_context& ui);

    int64_t time;
    bool is_price_shown = false;
    c_ui_image_file picture_file;
    const uint32_t open_action_id, delete_action_id;
    uint8_t opacity = 255;
    c_ui_element_composite_ext* picture_frame = nullptr;
    c_ui_element_image* picture = nullptr;
    c_ui_element_loading_icon* loading_icon = nullptr;
    c_ui_element_text_icon *name_row = nullptr, *date_row = nullptr;
    c_ui_element_capsule_tooltip* description = nullptr;
    bool is_name_cut = false;
};

enum class e_file_grouping : uint32_t
{
    none = 0, // Newest first; files that come with the game by name.
    search = 1,
    a_to_z = 2
};

struct c_file_grid_settings
{
    mm_file_system* files;
    c_ui_element_tool_shelf* tool_shelf; // Receives the grouping buttons and the search box; release it with the grid.
    // Laid out again whenever the grid's height changes. The grid loads the pictures near its view by itself.
    c_ui_element_scroll_container* scroll_container = nullptr;
    uint32_t columns = 5;
    mm_vec2 cell_size;
    uint32_t open_action_id = 0;
    uint32_t delete_action_id = 0;
    uint32_t new_action_id = 0; // If set, the first cell is a "new" button.
};

class c_ui_element_file_grid final : public c_ui_element_composite_ext
{
public:
    c_ui_element_file_grid(mm_vec2 position, e_ui_anchor anchor, const c_file_grid_settings& settings);

    c_ui_element_file_thumbnail& add_file(mm_ui_draw_context& ui, const mm_string& name, int64_t time,
                                          const mm_string& path, const mm_string& picture_path,
                                          mm_file_root picture_root);
    // Both ignore ASCII case.
    c_ui_element_file_thumbnail* find_thumbnail(const mm_string& path) const;
    bool has_name(const mm_string& name) const;
    const std::vector<c_ui_element_file_thumbnail*>& get_thumbnails() const { return thumbnails; } // In display order.

    void refresh(mm_ui_draw_context& ui); // Removes deleted cells, then filters, sorts and places the rest.

    void init(mm_ui_draw_context& ui) override;
    void update(mm_ui_draw_context& ui) override;
    using c_ui_element_composite_ext::set_visible;
    void set_visible(mm_ui_draw_context& ui, uint8_t opacity) override;
    void on_child_clicked(mm_ui_draw_context& ui, c_ui_element_composite_ext& child, uint32_t flag) override;

    const c_file_grid_settings settings;
    c_ui_element_file_thumbnail* last_clicked = nullptr; // Null after a click on another child.
    c_ui_element_editbox* search_box = nullptr;
    c_ui_element_point_button *group_none_button = nullptr, *group_a_to_z_button = nullptr;
    c_ui_element_rectangle_button* new_button = nullptr;

private:
    c_ui_element_point_button& add_grouping_button(mm_ui_draw_context& ui, const char* icon, e_text text_id,
                                                   e_file_grouping chosen);
    void place(c_ui_element_file_thumbnail& thumbnail, size_t index);
    void place_visible(mm_ui_draw_context& ui);
    void show_first(mm_ui_draw_context& ui); // Refreshes and returns to the top.
    void stream_pictures(mm_ui_draw_context& ui);

    std::vector<c_ui_element_file_thumbnail*> thumbnails;
    uint32_t picture_cooldown = 0; // Updates until the next picture may be loaded.
    c_ui_element_icon* new_icon = nullptr;
    e_file_grouping grouping = e_file_grouping::none;
    e_file_grouping previous_grouping = e_file_grouping::none; // What ending the search returns to.
    mm_string search_text;
};
