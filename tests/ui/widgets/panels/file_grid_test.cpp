#include "ui/widgets/panels/ui_element_file_grid.h"

#include <filesystem>
#include <fstream>

#include "support/process_state.h"
#include "ui/widgets/containers/ui_element_scroll_container.h"
#include "ui/widgets/containers/ui_element_tool_shelf.h"
#include "ui/widgets/controls/ui_element_buttons.h"
#include "ui/widgets/controls/ui_element_editbox.h"
#include "ui/widgets/widgets_on_screen.h"

struct file_grid : widgets_on_screen
{
    static constexpr uint32_t open_action = 7, delete_action = 8;

    void write_file(const std::string& path)
    {
        const std::filesystem::path whole = folder.path + "/" + path;
        std::filesystem::create_directories(whole.parent_path());
        std::ofstream(whole) << "contents";
    }
    bool exists(const std::string& path) const { return std::filesystem::exists(folder.path + "/" + path); }

    // Does what the grid's owner does on the delete action.
    void delete_by_click(c_ui_element_file_thumbnail& tile)
    {
        click(*tile.delete_button);
        ASSERT_EQ(take_actions(), std::vector{delete_action});
        ASSERT_EQ(grid.last_clicked, &tile);
        grid.last_clicked->delete_files(platform.file_system);
        grid.refresh(ui);
        wait(2);
    }

    std::string get_shown_names() const
    {
        std::string names;
        for (const c_ui_element_file_thumbnail* tile : grid.get_thumbnails())
            names += tile->is_visible ? std::string(tile->name.view()) + " " : "";
        return names;
    }

    test_folder folder;
    scoped_process_state state = scoped_process_state(e_test_role::hosting_player, &folder);
    c_ui_element_tool_shelf& shelf =
        page->add_child(ui, std::make_unique<c_ui_element_tool_shelf>(mm_vec2(0, 0.8f), 0.1f, centre));
    c_ui_element_file_grid& grid = page->add_child(
        ui,
        std::make_unique<c_ui_element_file_grid>(
            mm_vec2(), centre,
            c_file_grid_settings{&platform.file_system, &shelf, nullptr, 5, {0.5f, 0.5f}, open_action, delete_action}));
};

TEST_F(file_grid, deleting_a_tile_deletes_only_its_own_files)
{
    for (const char* path :
         {"saves/a/scene.xml", "saves/b/scene.xml", "data/vehicles/v.xml", "data/vehicles/v.png", "notes.txt"})
        write_file(path);
    auto& save = grid.add_file(ui, "a", 3, "saves/a", "", mm_file_root::user);
    grid.add_file(ui, "b", 2, "saves/b", "", mm_file_root::user);
    auto& vehicle = grid.add_file(ui, "v", 1, "data/vehicles/v.xml", "data/vehicles/v.png", mm_file_root::user);
    grid.refresh(ui);
    vehicle.set_picture_path(ui, "data/vehicles/v.png", mm_file_root::user); // As after saving over it.

    delete_by_click(save);
    delete_by_click(vehicle);
    click(*page, {1.5f, -0.9f});

    EXPECT_EQ(get_shown_names(), "b ");
    EXPECT_TRUE(exists("saves/b/scene.xml") && exists("notes.txt"));
    EXPECT_FALSE(exists("saves/a") || exists("data/vehicles/v.xml") || exists("data/vehicles/v.png"));
}

TEST_F(file_grid, sorts_by_time_or_name_and_filters_by_search)
{
    int64_t time = 0;
    for (const char* name : {"ab", "Boat", "a", "ac"})
        grid.add_file(ui, name, ++time, name, "", mm_file_root::user);
    grid.refresh(ui);
    EXPECT_EQ(get_shown_names(), "ac a Boat ab ");

    click(*grid.group_a_to_z_button);
    wait(1);
    EXPECT_EQ(get_shown_names(), "a ab ac Boat ");

    grid.search_box->set_text(ui, "BO");
    wait(1);
    EXPECT_EQ(get_shown_names(), "Boat ");

    grid.search_box->set_text(ui, "");
    wait(1);
    EXPECT_EQ(get_shown_names(), "a ab ac Boat ");
}

TEST_F(file_grid, loads_only_the_pictures_near_the_view_and_one_at_a_time)
{
    constexpr uint32_t columns = 5, rows = 10;
    constexpr e_ui_anchor corner = e_ui_anchor::top_left;
    auto& scroll = page->add<c_ui_element_scroll_container>(ui, {}, {2.6f, 1}, centre, 0.0f);
    auto& tools = page->add_child(ui, std::make_unique<c_ui_element_tool_shelf>(mm_vec2(), 0.1f, centre));
    auto& files = scroll.add_content(
        ui, std::make_unique<c_ui_element_file_grid>(
                mm_vec2(), corner,
                c_file_grid_settings{&platform.file_system, &tools, &scroll, columns, {0.5f, 0.5f}, open_action}));
    for (uint32_t i = 0; i < columns * rows; ++i)
        files.add_file(ui, "boat", 0, std::to_string(i), "", mm_file_root::user);
    files.refresh(ui);
    const auto find_shown = [&]
    {
        std::vector<uint32_t> shown;
        for (uint32_t i = 0; i < columns * rows; ++i)
        {
            if (files.get_thumbnails()[i]->is_picture_shown())
                shown.push_back(i);
        }
        return shown;
    };
    wait(1);
    EXPECT_EQ(find_shown().size(), 1u);
    EXPECT_TRUE(files.get_thumbnails()[columns + 1]->awaiting_picture);
    wait(60);
    EXPECT_EQ(find_shown().size(), 3 * columns); // Two rows in view and one below.
    EXPECT_EQ(find_shown().back(), 3 * columns - 1);

    scroll.scroll_to(100);
    wait(60);
    EXPECT_EQ(find_shown().size(), 3 * columns);
    EXPECT_EQ(find_shown().front(), (rows - 3) * columns);

    files.search_box->set_text(ui, "boat"); // Matches all. The results begin at the top.
    wait(1);
    EXPECT_EQ(scroll.get_scroll(), 0);
}
