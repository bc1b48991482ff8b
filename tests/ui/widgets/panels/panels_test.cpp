#include "platform/input/input_action.h"
#include "platform/text/localization.h"
#include "render/base/ui/ui_element_graphic.h"
#include "ui/widgets/containers/ui_element_dialog.h"
#include "ui/widgets/containers/ui_element_picture_dialog.h"
#include "ui/widgets/containers/ui_element_tool_shelf.h"
#include "ui/widgets/controls/ui_element_buttons.h"
#include "ui/widgets/panels/ui_character_creator.h"
#include "ui/widgets/panels/ui_color_picker.h"
#include "ui/widgets/panels/ui_element_file_grid.h"
#include "ui/widgets/panels/ui_emote_wheel.h"
#include "ui/widgets/panels/ui_photo_mode.h"
#include "ui/widgets/text/ui_element_editbox_adv.h"
#include "ui/widgets/widgets_on_screen.h"

namespace
{
// Builds, updates and removes the large panels as on a dedicated server: no OpenGL context, font or atlas.
void expect_no_resources_left_behind(uint32_t rounds, uint32_t updates)
{
    constexpr e_ui_anchor centre = e_ui_anchor::centre;
    mm_platform platform;
    mm_resource_manager resources;
    mm_ui root = {platform, resources, mm_ui_font()};
    mm_ui_draw_context& ui = root.context;
    const auto count_before = resources.get_resource_count();

    for (uint32_t round = 0; round < rounds; ++round)
    {
        auto& page = root.add_child(ui, std::make_unique<c_ui_element_composite_ext>(mm_vec2(), mm_vec2(3, 2), centre));
        page.add_child(ui, std::make_unique<c_ui_character_creator>());
        page.add_child(ui, std::make_unique<c_ui_photo_mode>()).set_active(true, false);
        auto& shelf = page.add_child(ui, std::make_unique<c_ui_element_tool_shelf>(mm_vec2(), 0.1f, centre));
        const c_file_grid_settings settings = {&platform.file_system, &shelf, nullptr, 5, {0.5f, 0.5f}, 1, 2, 3};
        auto& grid = page.add_child(ui, std::make_unique<c_ui_element_file_grid>(mm_vec2(), centre, settings));
        grid.add_file(ui, "boat", 1, "boat.xml", "", mm_file_root::rom);
        grid.refresh(ui);
        page.add_child(ui, std::make_unique<c_ui_element_confirm_cancel_dialog>("Title", "Message", 1, 2))
            .set_open(true, false);
        page.add_child(ui, std::make_unique<c_ui_element_confirm_cancel_dialog_basic>("Title", "Message", 1, 2))
            .set_open(true, false);
        page.add<c_ui_element_editbox_adv>(ui, {}, {1, 1}, centre, true, false).editor->set_text(ui, "x = 1\ny = 2\n");

        for (uint32_t update = 0; update < updates; ++update)
            root.update(ui);
        root.render();
        root.remove_child(ui, page);
    }
    EXPECT_EQ(resources.get_resource_count(), count_before);
}
} // namespace

TEST(panels_without_graphics, leave_no_resources_behind)
{
    expect_no_resources_left_behind(2, 20);
}

TEST(panels_without_graphics_slow, leave_no_resources_behind_after_long_use)
{
    expect_no_resources_left_behind(100, 1000);
}

using large_panels = widgets_on_screen;

TEST_F(large_panels, photo_mode_labels_every_minute_of_the_day)
{
    auto& photo = root.add_child(ui, std::make_unique<c_ui_photo_mode>());
    photo.set_active(true, false);
    c_ui_element_slider& time = *photo.time_of_day_slider->slider;
    for (int32_t minute = 0; minute <= 1440; ++minute)
    {
        time.set_value(ui, static_cast<float>(minute) / 1440);
        wait(1);
        const int32_t shown = std::min(minute, 1439);
        ASSERT_EQ(time.handle.get_label(),
                  mm_string::from_int(shown / 60, "%02d") + ":" + mm_string::from_int(shown % 60, "%02d"));
    }
}

TEST_F(large_panels, photo_mode_names_a_gamepads_sticks_after_the_button_that_frees_them)
{
    fill_localization_table(platform.file_system);
    auto& photo = root.add_child(ui, std::make_unique<c_ui_photo_mode>());
    g_is_gamepad_used = true;
    photo.rebuild_hint(ui);
    g_is_gamepad_used = false;
    const std::string hint = photo.hint_text->get_text().c_str();
    const auto find = [&](e_input_action action)
    { return hint.find(get_input_action_table().actions[action].get_pad_binding_text().c_str()); };
    ASSERT_NE(find(action_axis_view_x), std::string::npos);
    EXPECT_LT(find(action_photo_hide), find(action_axis_view_x));
    EXPECT_LT(find(action_photo_hide), find(action_axis_move_x));
}

TEST_F(large_panels, emote_wheel_opens_selects_and_fades_out)
{
    auto& wheel = root.add_child(ui, std::make_unique<c_ui_emote_wheel>());
    wheel.open({0, 0, 0, 200});
    wait(60);
    EXPECT_TRUE(wheel.is_visible);

    wheel.add_pointer_movement({0.5f, 0}); // The first movement only arms the wheel.
    EXPECT_EQ(wheel.selected_sector, 0u);
    wheel.add_pointer_movement({0.5f, 0});
    wait(1);
    EXPECT_EQ(wheel.selected_sector, 2u);

    wheel.close();
    wait(200);
    EXPECT_FALSE(wheel.is_visible);
}

TEST_F(large_panels, color_picker_keeps_its_color_and_records_it_once)
{
    auto& picker = page->add_child(ui, std::make_unique<c_ui_color_picker>(mm_vec2(), 5));
    picker.set_color(ui, {1, 128, 254, 255}, true);
    wait(10);
    EXPECT_EQ(picker.color, (mm_color8{1, 128, 254, 255}));

    picker.commit_recent_color(ui);
    picker.commit_recent_color(ui);
    EXPECT_EQ(picker.recent_colors.size(), 1u);
}
