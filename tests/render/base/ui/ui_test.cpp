#include "render/base/ui/ui.h"

#include "platform/platform.h"
#include "render/base/resources/resource_manager.h"

#include <cmath>

struct button_element final : mm_ui_element
{
    using mm_ui_element::mm_ui_element;
    mm_ui_element* find_element_at(mm_vec2 point) override
    {
        return point.x >= 0 && point.y >= 0 && point.x < size.x && point.y < size.y ? this : nullptr;
    }
    bool opens_navigation_entry() const override { return true; }
    bool is_navigation_target() const override { return true; }
    void on_press(mm_ui_draw_context& ui, mm_vec2 point) override
    {
        pressed_at = point;
        calls += "press ";
        if (closes_on_press)
            parent->remove_child(ui, *this);
    }
    void on_release(mm_ui_draw_context& ui, mm_vec2 point) override { calls += "release "; }
    void on_select_end(mm_ui_draw_context& ui) override { calls += "end "; }

    mm_vec2 pressed_at;
    std::string calls;
    bool closes_on_press = false;
};

struct interface_root
{
    explicit interface_root(float aspect)
    {
        platform.aspect_ratio = aspect;
        ui.render();
    }

    // A square of 0.2 units; the middle of the screen is at 0, 0.
    button_element& add_button(mm_vec2 centre)
    {
        return ui.add_child(ui.context,
                            std::make_unique<button_element>(centre, mm_vec2{0.2f, 0.2f}, e_ui_anchor::centre));
    }

    mm_platform platform;
    mm_resource_manager resources;
    mm_ui ui = {platform, resources, mm_ui_font()};
};

TEST(ui, gives_press_and_release_to_the_element_that_was_pressed)
{
    for (const float aspect : {16.0f / 9, 9.0f / 16})
    {
        interface_root root(aspect);
        EXPECT_FLOAT_EQ(std::min(root.ui.size.x, root.ui.size.y), 2);
        EXPECT_FLOAT_EQ(root.ui.size.x / root.ui.size.y, aspect);
        button_element &a = root.add_button({0, 0}), &b = root.add_button({0, 0.5f});
        const mm_vec2 above = {0, -0.5f * 2 / root.ui.size.y}; // the pointer's y grows downwards
        EXPECT_FALSE(root.ui.handle_mouse_move({0, 0}, {}, 0));
        EXPECT_TRUE(a.is_hovered);
        EXPECT_TRUE(root.ui.handle_mouse_button({0, 0}, 0, 1));
        EXPECT_NEAR(a.pressed_at.x, 0.1f, 1e-6f);
        EXPECT_NEAR(a.pressed_at.y, 0.1f, 1e-6f);
        EXPECT_TRUE(root.ui.handle_mouse_move(above, {}, 0)); // a drag
        EXPECT_FALSE(b.is_hovered);
        EXPECT_TRUE(root.ui.handle_mouse_button(above, 0, 0));
        EXPECT_EQ(a.calls, "press release ");
        EXPECT_FALSE(a.is_hovered);
        root.ui.handle_mouse_move({0, 0}, {}, 0);
        EXPECT_TRUE(a.is_hovered) << "straight back";
        root.ui.handle_mouse_move(above, {}, 0);
        EXPECT_TRUE(root.ui.handle_mouse_button(above, 0, 1));
        EXPECT_EQ(a.calls, "press release end ");
        EXPECT_EQ(b.calls, "press ");
        EXPECT_FALSE(root.ui.handle_mouse_button(above, 1, 1)); // Another mouse button clears the focus.
        EXPECT_EQ(root.ui.context.focus_element, nullptr);
    }
}

TEST(ui, forgets_a_button_that_closes_itself)
{
    interface_root root(1);
    root.add_button({0, 0}).closes_on_press = true;
    root.ui.handle_mouse_move({0, 0}, {}, 0);
    root.ui.handle_mouse_button({0, 0}, 0, 1);
    EXPECT_EQ(root.ui.context.focus_element, nullptr);
    EXPECT_EQ(root.ui.context.hover_element, nullptr);
    EXPECT_FALSE(root.ui.handle_mouse_button({0, 0}, 0, 0));
}

TEST(ui, follows_the_pointer_again_after_a_menu_took_the_release)
{
    interface_root root(1);
    root.add_button({0, 0});
    const button_element& other = root.add_button({0, 0.5f});
    root.ui.handle_mouse_move({0, 0}, {}, 0);
    root.ui.handle_mouse_button({0, 0}, 0, 1);
    root.ui.clear_interaction();
    root.ui.handle_mouse_move({0, -0.5f}, {}, 0);
    EXPECT_TRUE(other.is_hovered);
    EXPECT_TRUE(root.ui.handle_mouse_button({0, -0.5f}, 0, 1));
    EXPECT_EQ(other.calls, "press ");
}

TEST(ui, hovers_and_presses_what_has_moved_below_a_resting_pointer)
{
    interface_root root(1);
    button_element &first = root.add_button({0, 0}), &second = root.add_button({0, 0.5f});
    root.ui.handle_mouse_move({0, 0}, {}, 0);
    std::swap(first.position, second.position);
    root.ui.update(100);
    EXPECT_TRUE(second.is_hovered && !first.is_hovered);
    std::swap(first.position, second.position);
    EXPECT_TRUE(root.ui.handle_mouse_button({0, 0}, 0, 1));
    EXPECT_EQ(first.calls, "press ");
    EXPECT_TRUE(root.ui.handle_mouse_button({0, 0}, 0, 0));

    root.ui.clear_interaction(); // as a page does when it opens
    EXPECT_TRUE(root.ui.handle_mouse_button({0, 0}, 0, 1));
    EXPECT_EQ(first.calls, "press release end press ");
}

TEST(ui, stick_steps_once_per_deflection)
{
    interface_root root(2);
    button_element &middle = root.add_button({0, 0}), &up = root.add_button({0, 0.5f});
    button_element &right = root.add_button({0.5f, 0}), &far_left = root.add_button({-1.6f, 0.6f});
    const auto push = [&](float degrees) // clockwise, from the top
    {
        const float angle = degrees * 3.14159265f / 180;
        return root.ui.handle_gamepad_axes({std::sin(angle), -std::cos(angle)});
    };
    const struct
    {
        float degrees;
        const button_element* chosen;
    } cases[] = {{0, &up}, {44, &up}, {46, &right}, {134, &right}, {-90, &far_left}, {180, &middle}};
    for (const auto& [degrees, chosen] : cases)
    {
        root.ui.context.hover_element = &middle;
        root.ui.handle_gamepad_axes({});
        push(degrees);
        EXPECT_EQ(root.ui.context.hover_element, chosen) << degrees;
        push(degrees);
        EXPECT_EQ(root.ui.context.hover_element, chosen) << "held";
    }

    // The next update gives gamepad navigation a hover element.
    root.ui.context.hover_element = nullptr;
    root.ui.update(100);
    EXPECT_EQ(root.ui.context.hover_element, &middle);
    EXPECT_TRUE(root.ui.handle_gamepad_buttons(ui_gamepad_select, 0, 0, 1));
    EXPECT_TRUE(root.ui.handle_gamepad_buttons(ui_gamepad_select, 0, 0, 0));
    EXPECT_EQ(middle.calls, "press release ");
    EXPECT_FALSE(root.ui.handle_gamepad_buttons(ui_gamepad_back, 0, 1, 1));
}

TEST(ui, scroll_stick_steps_until_it_is_released)
{
    interface_root root(1);
    std::vector<const button_element*> buttons;
    for (int row = 0; row < 5; ++row)
        buttons.push_back(&root.add_button({0, 0.8f - 0.3f * static_cast<float>(row)}));
    uint32_t now = 100;
    const auto hold = [&](float stick, uint32_t updates)
    {
        root.ui.set_scroll_stick(stick);
        while (updates-- != 0)
            root.ui.update(now += mm_ui::step_ms + 1);
    };
    root.ui.context.is_navigating = true;
    hold(0, 1);
    hold(1, 15);
    EXPECT_TRUE(buttons[3]->is_hovered);
    hold(0.2f, 20);
    EXPECT_TRUE(buttons[3]->is_hovered);
    hold(-1, 20);
    EXPECT_TRUE(buttons[0]->is_hovered);
}

TEST(ui, selects_a_button_again_when_its_menu_reopens)
{
    interface_root root(1);
    button_element &first = root.add_button({0, 0.5f}), &button = root.add_button({0, 0});
    const auto select = [&](int32_t action) { return root.ui.handle_gamepad_buttons(ui_gamepad_select, 0, 0, action); };
    root.ui.context.is_navigating = true;
    root.ui.context.set_hover(&button);
    EXPECT_TRUE(select(1));

    first.is_visible = button.is_visible = false; // The menu closes during the press.
    root.ui.update(200);
    EXPECT_FALSE(button.is_hovered);
    EXPECT_TRUE(select(0));
    EXPECT_EQ(button.calls, "press release ");
    EXPECT_FALSE(select(1)); // The game gets the next press.
    EXPECT_FALSE(select(0));

    first.is_visible = button.is_visible = true;
    root.ui.update(300);
    EXPECT_TRUE(button.is_hovered);
}

TEST(ui, selects_a_button_again_when_its_dialog_closes)
{
    interface_root root(1);
    root.add_button({0, 0.5f});
    button_element& opener = root.add_button({0, 0});
    mm_ui_draw_context& context = root.ui.context;
    auto& dialog = root.ui.add_child(
        context, std::make_unique<mm_ui_element_composite>(mm_vec2(), mm_vec2{1, 1}, e_ui_anchor::centre));
    button_element& answer = dialog.add_child(
        context, std::make_unique<button_element>(mm_vec2(), mm_vec2{0.2f, 0.2f}, e_ui_anchor::centre));
    context.is_navigating = true;
    context.set_hover(&opener);
    context.navigation_scope = &dialog;
    root.ui.update(200);
    EXPECT_TRUE(answer.is_hovered);
    dialog.is_visible = answer.is_visible = false;
    root.ui.update(300); // The dialog is still the scope.
    root.ui.update(400);
    EXPECT_TRUE(opener.is_hovered);
}
