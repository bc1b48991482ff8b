#include "ui/selection/ui_element_dropdown_list.h"
#include "ui/widgets/containers/ui_element_tab_button_group.h"
#include "ui/widgets/controls/ui_element_buttons.h"
#include "ui/widgets/widgets_on_screen.h"

struct dropdown_list : widgets_on_screen
{
    void fill()
    {
        int32_t value = 10;
        for (const char* label : {"Anchor", "Buoy", "Cable", "Crane"})
            list.add_entry(ui, value++, label);
    }
    void open()
    {
        click(*list.open_button);
        wait(30);
        take_actions();
        ASSERT_TRUE(list.is_open());
    }

    c_ui_element_dropdown_list<int32_t>& list =
        page->add<c_ui_element_dropdown_list<int32_t>>(ui, {}, {0.8f, 0.1f}, centre, 4u);
};

TEST_F(dropdown_list, arrow_keys_wrap_and_typing_searches)
{
    fill();
    open();
    list.handle_key(ui, key_up, press_action);
    EXPECT_EQ(list.get_value(), 13);
    list.handle_key(ui, key_down, press_action);
    EXPECT_EQ(list.get_value(), 10);

    list.handle_char(ui, 'c');
    EXPECT_EQ(list.get_shown_label(), "Cable");
    list.handle_char(ui, 'R');
    EXPECT_EQ(list.get_shown_label(), "Crane");
}

TEST_F(dropdown_list, an_empty_list_captures_its_keys_and_does_nothing)
{
    list.change_callback = [](mm_ui_draw_context&) { ADD_FAILURE(); };
    open();
    EXPECT_TRUE(list.handle_key(ui, key_down, press_action));
    list.handle_char(ui, 'a');
    EXPECT_EQ(list.get_value(), 0);
    EXPECT_TRUE(take_actions().empty());
}

TEST_F(dropdown_list, removing_an_open_list_leaves_no_pointer_to_it)
{
    fill();
    open();
    page->remove_child(ui, list);
    EXPECT_FALSE(ui.navigation_scope || ui.preferred_hover || ui.focus_element);
    root.handle_gamepad_axes({0, 1});
    wait(1);
}

using tab_group = widgets_on_screen;

TEST_F(tab_group, clicks_and_shoulder_buttons_select_tabs)
{
    auto& group = page->add<c_ui_element_tab_button_group>(ui, {}, {2, 0.12f}, centre);
    for (const uint32_t action : {1, 2, 3})
        group.add_tab(ui, "Tab", action);
    wait(30);

    click(*group.tabs[2]);
    EXPECT_EQ(group.get_selected_index(), 2u);
    group.on_tab_right(ui);
    EXPECT_EQ(group.get_selected_index(), 0u);
    EXPECT_EQ(take_actions(), (std::vector<uint32_t>{3, 1}));
}
