#include <span>

#include "platform/input/key_codes.h"
#include "ui/widgets/containers/ui_element_scroll_container.h"
#include "ui/widgets/controls/ui_element_sliders.h"
#include "ui/widgets/controls/ui_element_toggle.h"
#include "ui/widgets/display/ui_element_capsule_tooltip.h"
#include "ui/widgets/display/ui_element_pictures.h"
#include "ui/widgets/display/ui_element_text_icon.h"
#include "ui/widgets/ui_style.h"
#include "ui/widgets/widgets_on_screen.h"

using controls = widgets_on_screen;
using action_list = std::vector<uint32_t>;

TEST_F(controls, buttons_act_on_a_release_over_them)
{
    const c_button_colors colors = {ui_color::blue, ui_color::blue, ui_color::orange};
    c_ui_element_button* const buttons[] = {
        &page->add<c_ui_element_point_button>(ui, {}, 0.2f, centre, 1u, "tick"),
        &page->add<c_ui_element_rectangle_button>(ui, {}, {0.2f, 0.2f}, centre, 1u, colors, false),
        &page->add<c_ui_element_rectangle_button>(ui, {}, {0.2f, 0.2f}, centre, 1u, colors, true)};
    for (c_ui_element_button* const button : buttons)
        button->set_visible(ui, 0);
    for (c_ui_element_button* const button : buttons)
    {
        uint32_t calls = 0;
        button->set_visible(ui, 255);
        button->press_action = 2;
        button->double_action = 3;
        button->callback = [&](mm_ui_draw_context&) { ++calls; };

        point_at(*button);
        press();
        EXPECT_EQ(draw().at(0).color, button == buttons[0] ? ui_color::dark_orange : ui_color::orange);
        move_pointer({0.5f, 0});
        release_press();
        EXPECT_EQ(draw().at(0).color, ui_color::blue);
        EXPECT_EQ(take_actions(), action_list{2});
        move_pointer({});

        button->press_action = 0;
        for (const uint32_t pause : {0, 10, 10, 30})
        {
            wait(pause);
            click(*button);
        }
        EXPECT_EQ(take_actions(), (action_list{1, 3, 1, 1, 1})) << "the second click only is a double one";
        EXPECT_EQ(calls, 4u);

        click(*button, {0.09f, 0.09f});
        EXPECT_EQ(take_actions().empty(), button == buttons[0]) << "a round one has no corners";

        button->set_enabled(ui, false);
        click(*button);
        EXPECT_TRUE(take_actions().empty());
        button->set_visible(ui, 200);
        EXPECT_EQ(draw().at(0).color.a, button == buttons[0] ? 62 : 200);
        page->remove_child(ui, *button);
    }
}

TEST_F(controls, button_shows_tooltip_on_hover)
{
    auto& button = page->add<c_ui_element_point_button>(ui, {}, 0.14f, centre, 1u, "tick");
    button.set_tooltip(ui, "Confirm", e_ui_side::below);
    const auto is_explained = [&] { return draw().back().text && ui.drawings.back().color.a == 255; };
    wait(20);
    EXPECT_FALSE(is_explained());
    point_at(button);
    wait(20);
    EXPECT_TRUE(is_explained());
    button.set_visible(ui, 0);
    button.set_visible(ui, 255);
    EXPECT_FALSE(is_explained()) << "it doesn't come back with its page";
}

TEST_F(controls, disabled_button_shows_the_reason_on_hover)
{
    for (const char* const name : {"Save", ""})
    {
        auto& button = page->add<c_ui_element_point_button>(ui, {}, 0.2f, centre, 1u, "tick");
        if (*name)
            button.set_tooltip(ui, name, e_ui_side::below);
        const auto read_tooltip = [&]
        {
            move_pointer({0.9f, 0.9f});
            point_at(button);
            wait(2 * c_ui_element_capsule_tooltip::fade_steps);
            std::string text;
            for (const c_ui_element_text* const label : find_visible<c_ui_element_text>(button))
                text += label->text.c_str();
            return text;
        };
        EXPECT_EQ(read_tooltip(), name);
        button.set_obstacle(ui, "The disk is full.");
        EXPECT_EQ(read_tooltip(), std::string(name) + (*name ? "\n" : "") + "The disk is full.");
        click(button);
        EXPECT_TRUE(take_actions().empty());
        button.set_obstacle(ui, nullptr);
        EXPECT_EQ(read_tooltip(), name);
        click(button);
        EXPECT_EQ(take_actions(), action_list{1});
        page->remove_child(ui, button);
    }
}

TEST_F(controls, a_click_hides_the_tooltip_until_the_pointer_returns)
{
    auto& button = page->add<c_ui_element_point_button>(ui, {}, 0.14f, centre, 5u, "tick");
    button.set_tooltip(ui, "Opens a menu", e_ui_side::below);
    const auto is_shown = [&]
    {
        wait(2 * button.get_tooltip()->fade_steps);
        return button.get_tooltip()->is_visible;
    };
    point_at(button);
    EXPECT_TRUE(is_shown());
    click(button);
    EXPECT_FALSE(is_shown());
    point_at(button, {0.5f, 0});
    wait(1);
    point_at(button);
    EXPECT_TRUE(is_shown());
}

TEST_F(controls, a_highlight_points_at_its_button_from_outside)
{
    auto& button = page->add<c_ui_element_rectangle_button>(ui, {}, {0.4f, 0.4f}, centre, 1u, c_button_colors(), false);
    for (const e_ui_side side : {e_ui_side::above, e_ui_side::below, e_ui_side::left, e_ui_side::right})
    {
        button.show_highlight(ui, side);
        wait(c_ui_element_capsule_tooltip::fade_steps);
        ASSERT_EQ(draw().size(), 5u);
        const mm_vec2 away = get_direction(side);
        for (const mm_ui_drawing& arrow : std::span(ui.drawings).subspan(1))
        {
            const float way_left = 1 - static_cast<float>(arrow.color.a) / 255; // Arrows fade in as they approach.
            const mm_vec2 middle = arrow.position + arrow.size * 0.5f;
            EXPECT_NEAR(middle.x * away.x + middle.y * away.y, 0.325f + 0.21f * way_left, 1e-3f);
            EXPECT_TRUE(is_at({-std::sin(arrow.angle), std::cos(arrow.angle)}, -away));
        }
    }
    button.hide_highlight();
    EXPECT_EQ(draw().size(), 1u);
}

TEST_F(controls, at_most_one_toggle_of_a_group_is_on)
{
    c_ui_element_toggle_group group;
    auto& a = page->add<c_ui_element_point_button_toggle>(ui, {}, 0.2f, centre, 1u, "tick", e_ui_side::below, &group);
    auto& b =
        page->add<c_ui_element_point_button_toggle>(ui, {1, 0}, 0.2f, centre, 2u, "tick", e_ui_side::left, &group);
    const auto after_click = [&](const mm_ui_element& toggle)
    {
        click(toggle);
        return std::pair(a.is_toggled(), b.is_toggled());
    };
    EXPECT_EQ(after_click(a), std::pair(true, false));
    EXPECT_EQ(after_click(b), std::pair(false, true));
    EXPECT_EQ(after_click(b), std::pair(false, false));
    group.is_always_one = true;
    after_click(a);
    EXPECT_EQ(after_click(a), std::pair(true, false));
    EXPECT_EQ(take_actions(), (action_list{1, 2, 2, 1, 1}));

    wait(60);
    EXPECT_EQ(find_visible<c_ui_element_capsule>(a).at(0)->position, mm_vec2());
    EXPECT_TRUE(is_at(find_visible<c_ui_element_capsule_vertical>(b).at(0)->position, {-0.02f, 0}));
    page->release(ui);
    EXPECT_TRUE(group.members.empty());
}

TEST_F(controls, a_link_is_clicked_anywhere_on_it)
{
    auto& link = page->add<c_ui_element_text_icon_button>(ui, {}, {0.8f, 0.14f}, centre, "Help", "tick", 7u);
    click(link, {0.35f, 0});
    wait(1);
    EXPECT_EQ(find_visible<c_ui_element_text>(link).at(0)->look.color, ui_color::light);
    link.set_enabled(ui, false);
    click(link);
    EXPECT_EQ(take_actions(), action_list{7});
}

TEST_F(controls, a_slider_snaps_and_stops_at_its_ends)
{
    const struct
    {
        float step, dragged, value;
        const char* label;
    } cases[] = {{0.25f, 0.6f, 0.5f, "0.50"}, {0.25f, 0.65f, 0.75f, "0.75"}, {0, 0.65f, 0.65f, "0.65"},
                 {0.6f, 1, 1, "1.00"},        {0, 1.4f, 1, "1.00"},          {0, -0.4f, 0, "0.00"}};
    for (const auto& [step, dragged, value, label] : cases)
    {
        auto& named =
            page->add<c_ui_element_named_slider>(ui, {}, {1.1f, 0.2f}, centre, "Fog", c_slider_range{0, 1, step});
        c_ui_element_slider& slider = *named.slider;
        point_at(*slider.handle.button);
        move_pointer({0.01f, 0}); // Without a press, this moves nothing.
        press();
        move_pointer({dragged, 0.3f});
        wait(20);
        EXPECT_NEAR(slider.get_value(), value, 1e-5f);
        EXPECT_EQ(find_visible<c_ui_element_text>(slider).at(0)->text, label);
        EXPECT_NEAR(slider.handle.button->position.x, std::clamp(dragged, 0.0f, 1.0f), 1e-5f);
        release_press();
        slider.set_value(ui, 7);
        EXPECT_EQ(slider.handle.get_position(), 1);
        page->remove_child(ui, named);
    }
}

TEST_F(controls, a_press_on_a_track_moves_the_handle_there)
{
    auto& slider = page->add<c_ui_element_slider>(ui, {}, {1.1f, 0.1f}, centre, c_slider_range{});
    click(slider, {0.25f, 0});
    EXPECT_NEAR(slider.get_value(), 0.75f, 1e-5f);
    click(*slider.handle.button, {0.03f, 0});
    EXPECT_NEAR(slider.get_value(), 0.75f, 1e-5f) << "a press on the handle itself moves nothing";
    drag(slider, {-0.2f, 0}, {-0.1f, 0}); // The handle then follows the pointer.
    EXPECT_NEAR(slider.get_value(), 0.2f, 1e-5f);

    auto& range = page->add<c_ui_element_slider_min_max>(ui, {0, 0.3f}, {1.1f, 0.1f}, centre, c_slider_range{});
    click(range, {-0.2f, 0});
    click(range, {0.2f, 0});
    EXPECT_NEAR(range.lower.get_value(range.range), 0.3f, 1e-5f);
    EXPECT_NEAR(range.upper.get_value(range.range), 0.7f, 1e-5f);
}

TEST_F(controls, escape_takes_back_the_drag_before_it_closes_the_page)
{
    auto& slider = page->add<c_ui_element_slider>(ui, {}, {1.1f, 0.1f}, centre, c_slider_range{});
    click(slider, {0.25f, 0});
    point_at(slider, {-0.25f, 0});
    press();
    move_pointer({-0.1f, 0});
    EXPECT_NEAR(slider.get_value(), 0.15f, 1e-5f);
    constexpr uint32_t close_action = 5;
    ui.escape_action = close_action;
    EXPECT_TRUE(root.handle_key(key_escape, press_action));
    EXPECT_NEAR(slider.get_value(), 0.75f, 1e-5f);
    move_pointer({0.1f, 0});
    EXPECT_NEAR(slider.get_value(), 0.75f, 1e-5f);
    EXPECT_TRUE(root.handle_mouse_button(pointer, 0, 0)) << "the world below would get the release";
    EXPECT_EQ(take_actions(), action_list());
    EXPECT_TRUE(root.handle_key(key_escape, press_action));
    EXPECT_EQ(take_actions(), action_list{close_action});
    drag(slider, {-0.2f, 0}, {-0.1f, 0});
    EXPECT_NEAR(slider.get_value(), 0.2f, 1e-5f) << "the next drag works";
}

TEST_F(controls, the_wheel_over_a_slider_scrolls_the_list)
{
    auto& list = page->add<c_ui_element_scroll_container>(ui, {}, {1.2f, 0.5f}, centre, 0.0f);
    auto& slider = list.add_content(ui, std::make_unique<c_ui_element_slider>(mm_vec2(), mm_vec2{1.1f, 0.4f},
                                                                              e_ui_anchor::top_left, c_slider_range{}));
    list.add_content(ui, std::make_unique<c_ui_element_composite_ext>(mm_vec2(), mm_vec2{1, 1}, e_ui_anchor::top_left));
    for (const mm_ui_element* const part :
         {static_cast<mm_ui_element*>(&slider), static_cast<mm_ui_element*>(slider.handle.button)})
    {
        list.scroll_to(0);
        wait(1);
        point_at(*part, {}, -1);
        wait(60);
        EXPECT_FLOAT_EQ(list.get_scroll(), 0.1f);
        EXPECT_EQ(slider.get_value(), 0);
    }
}

TEST_F(controls, the_handles_of_a_range_may_pass_each_other)
{
    auto& slider = page->add<c_ui_element_slider_min_max>(ui, {}, {1.1f, 0.1f}, centre, c_slider_range{0, 24, 1});
    drag(*slider.lower.button, {0.75f, 0});
    drag(*slider.upper.button, {-0.74f, 0});
    EXPECT_EQ(slider.lower.get_value(slider.range), 18);
    EXPECT_EQ(slider.upper.get_value(slider.range), 6);
    const c_ui_element_capsule& bar = *find_visible<c_ui_element_capsule>(slider).at(1);
    EXPECT_TRUE(is_at({bar.position.x, bar.size.x}, {0.31f, 0.49f}));
}

TEST_F(controls, a_list_scrolls_by_wheel_bar_and_controller)
{
    auto& list = page->add<c_ui_element_scroll_container>(ui, {}, {1, 1}, centre, 0.0f);
    std::vector<c_ui_element_rectangle_button*> rows;
    for (uint32_t i = 1; i <= 8; ++i)
        rows.push_back(&list.add_content(
            ui, std::make_unique<c_ui_element_rectangle_button>(mm_vec2(), mm_vec2{0.9f, 0.25f}, e_ui_anchor::top_left,
                                                                i, c_button_colors(), false)));
    const auto get_scroll = [&]
    {
        wait(60);
        return list.get_content_offset().y;
    };
    click(*rows[5]);
    EXPECT_TRUE(take_actions().empty()) << "it lies below the list";

    point_at(list, {0, 0.1f}, -3);
    EXPECT_FLOAT_EQ(get_scroll(), 0.3f);
    point_at(list, {0.43f, 0}, 50); // beside the rows
    EXPECT_FLOAT_EQ(get_scroll(), 0);
    click(list, {0.49f, -0.25f}); // on the track below the thumb
    EXPECT_NEAR(get_scroll(), 1, 1e-5f);
    click(list, {0.49f, 0.25f});
    EXPECT_NEAR(get_scroll(), 0, 1e-5f);
    drag(list, {0, -0.25f}, {0.49f, 0.25f});
    EXPECT_NEAR(get_scroll(), 0.5f, 1e-5f);
    click(*rows[5]);
    EXPECT_EQ(list.clicked_item, rows[5]);

    root.handle_gamepad_axes({0, 1});
    EXPECT_EQ(list.hovered_item, rows[6]);
    EXPECT_NEAR(get_scroll(), 0.75f, 1e-5f);

    // The stick doesn't move to rows that are scrolled out of sight beside other widgets.
    auto& below =
        page->add<c_ui_element_rectangle_button>(ui, {0.3f, -0.7f}, {0.1f, 0.1f}, centre, 0u, c_button_colors(), false);
    const auto& beside = page->add<c_ui_element_rectangle_button>(ui, {-0.4f, -0.7f}, {0.1f, 0.1f}, centre, 0u,
                                                                  c_button_colors(), false);
    ui.set_hover(&below);
    root.handle_gamepad_axes({});
    root.handle_gamepad_axes({-1, 0});
    EXPECT_TRUE(beside.is_hovered);
    root.handle_gamepad_axes({});
    root.handle_gamepad_axes({0, -1});
    EXPECT_EQ(list.hovered_item, rows[6]);

    list.remove_content(ui, *rows[6]);
    list.remove_content(ui, *rows[5]);
    EXPECT_FALSE(list.hovered_item || list.clicked_item);
    EXPECT_FLOAT_EQ(get_scroll(), 0.5f) << "as far as there is something to show";
}
