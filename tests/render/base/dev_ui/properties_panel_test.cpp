#include "render/base/dev_ui/properties_panel.h"

#include "render/base/dev_ui/dev_ui.h"
#include "render/base/resources/deferred_resources.h"
#include "render/base/resources/resource_manager.h"
#include "support/off_screen.h"

struct developer_panel_slow : testing::Test
{
    template <class item> static item* find_item(mm_dev_ui_element& element, const mm_string& text)
    {
        if (auto* const found = dynamic_cast<item*>(&element); found && found->get_text() == text)
            return found;
        if (auto* const composite = dynamic_cast<mm_dev_ui_composite*>(&element))
        {
            for (const auto& child : composite->get_children())
            {
                if (item* const found = find_item<item>(*child, text))
                    return found;
            }
        }
        return nullptr;
    }

    void press(const mm_string& label)
    {
        auto* const button = find_item<mm_dev_ui_item_button_press>(root, label);
        ASSERT_TRUE(button);
        button->on_press();
        panel.apply({platform.file_system, deferred, clipboard});
    }

    mm_platform platform;
    mm_resource_manager resources;
    off_screen screen = {platform, resources, 400, 400};
    mm_dev_ui root = {platform, resources};
    c_resource_manager_deferred deferred;
    c_properties_clipboard clipboard;
    c_properties_panel panel = c_properties_panel(
        root.add<mm_dev_ui_layout_column>(e_ui_anchor::top_left, mm_vec2i(), 300, 2, 4, mm_color8{30, 30, 30, 255}));
};

TEST_F(developer_panel_slow, file_row_cuts_the_path_after_the_last_rom_folder)
{
    mm_string path = "old.mesh";
    panel.choose_file = [](const mm_string&, mm_string& chosen)
    {
        chosen = "/home/jerome/rom/a.mesh";
        return true;
    };
    panel.add_file_element("mesh", &path, [&](const mm_string& chosen) { path = chosen; });
    root.refresh();
    press("...");
    EXPECT_EQ(path, "a.mesh");
}

TEST_F(developer_panel_slow, rows_are_drawn_and_a_mode_row_steps)
{
    const float range = 2.5f;
    const mm_vec3 position = {1, 2, 3};
    int32_t mode = 4;
    panel.add_f32_element("range", &range, [](float) { ADD_FAILURE(); });
    panel.add_xyz_element("position", &position, [](const mm_vec3&) { ADD_FAILURE(); });
    panel
        .add_mode_element(
            "mode", [&] { return mode; }, [&](int32_t chosen) { mode = chosen; })
        .add_mode(4, "first")
        .add_mode(7, "second");
    panel.refresh();
    root.refresh();

    const test_image image = screen.capture([this] { root.render(); }, {0, 0, 0, 255});
    image.save("developer_panel");
    EXPECT_GT(image.count(mm_dev_ui_resources::normal), 0);

    press("next");
    EXPECT_EQ(mode, 7);
}
