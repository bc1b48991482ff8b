// Test fixture: an interface root with the game's sprites, and simulated pointer input.
#pragma once

#include "render/base/resources/resource_manager.h"
#include "support/interface_on_screen.h"
#include "ui/widgets/ui_element_composite_ext.h"
#include "ui/widgets/ui_images.h"

struct widgets_on_screen : testing::Test
{
    widgets_on_screen()
    {
        open_wide_screen(platform);
        register_main_ui_images(platform.file_system, ui);
        draw();
        page = &root.add_child(ui, std::make_unique<c_ui_element_composite_ext>(mm_vec2(), mm_vec2(), centre));
    }

    void wait(uint32_t updates)
    {
        for (uint32_t i = 0; i < updates; ++i)
            root.update(ui);
    }
    const std::vector<mm_ui_drawing>& draw()
    {
        root.render();
        return ui.drawings;
    }

    // Offsets are in interface units.
    void point_at(const mm_ui_element& element, mm_vec2 offset = {}, int32_t wheel_steps = 0)
    {
        pointer = get_pointer_over(root, element, offset);
        root.handle_mouse_move(pointer, {}, wheel_steps);
    }
    void move_pointer(mm_vec2 way)
    {
        const mm_vec2 moved = {2 * way.x / root.size.x, -2 * way.y / root.size.y};
        root.handle_mouse_move(pointer += moved, moved, 0);
    }
    void press() { root.handle_mouse_button(pointer, 0, press_action); }
    void release_press() { root.handle_mouse_button(pointer, 0, 0); }
    void click(const mm_ui_element& element, mm_vec2 offset = {})
    {
        point_at(element, offset);
        press();
        release_press();
    }
    void drag(const mm_ui_element& element, mm_vec2 way, mm_vec2 offset = {})
    {
        point_at(element, offset);
        press();
        move_pointer(way);
        release_press();
    }
    std::vector<uint32_t> take_actions()
    {
        const mm_ring_queue<uint32_t> taken = std::move(ui.actions);
        return {taken.begin(), taken.end()};
    }

    static constexpr e_ui_anchor centre = e_ui_anchor::centre;

    mm_platform platform;
    mm_resource_manager resources;
    mm_ui root = {platform, resources, {make_even_font()}};
    mm_ui_draw_context& ui = root.context;
    c_ui_element_composite_ext* page; // a point in the middle of the screen
    mm_vec2 pointer;
};

inline testing::AssertionResult is_at(mm_vec2 found, mm_vec2 expected)
{
    if (vec2_length_squared(found - expected) < 1e-8f)
        return testing::AssertionSuccess();
    return testing::AssertionFailure() << "it's " << found.x << ", " << found.y;
}
