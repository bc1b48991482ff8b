// The root of the interface: it knows what the player points at, and gives each input to the element that it's for.
//
// Pointer positions are -1 to 1 across the window, and y grows downwards, as with sticks.
#pragma once

#include "render/base/ui/ui_draw_context.h"
#include "render/base/ui/ui_element.h"

// What a controller's button stands for in the interface.
enum e_ui_gamepad_flag : uint32_t
{
    ui_gamepad_select = 1 << 0,
    ui_gamepad_back = 1 << 1,
    ui_gamepad_context = 1 << 2,
    ui_gamepad_tab_left = 1 << 3,
    ui_gamepad_tab_right = 1 << 4
};

class mm_ui final : public mm_ui_element_composite
{
public:
    static constexpr uint32_t step_ms = 16; // the time between two updates of the tree

    mm_ui(mm_platform_api& platform, mm_resource_manager& resources, std::shared_ptr<const mm_bitmap_font> font);
    ~mm_ui() override; // releases all elements

    using mm_ui_element_composite::render;
    using mm_ui_element_composite::update;
    void update(uint32_t now_ms); // once a frame
    void render();                // fills the context's list of drawings

    // True when the interface keeps the input. An action is 1 for a press, otherwise a release.
    bool handle_mouse_move(mm_vec2 pointer, mm_vec2 moved, int32_t wheel_steps);
    bool handle_mouse_button(mm_vec2 pointer, int32_t button, int32_t action);
    bool handle_gamepad_axes(mm_vec2 stick);
    bool handle_gamepad_buttons(uint32_t flags, int32_t pad, int32_t button, int32_t action);

    void clear_interaction(); // nothing is chosen or pointed at any more

    mm_ui_draw_context context;

private:
    mm_vec2 to_units(mm_vec2 pointer) const; // a distance, not a place
    mm_vec2 to_point(mm_vec2 pointer) const { return to_units(pointer) + size * 0.5f; }
    mm_ui_region get_navigation_region() const;
    std::vector<mm_ui_navigation_entry> collect_entries();
    mm_ui_element* find_element_below(mm_vec2 point);
    mm_ui_element* get_tab_target();
    void take_size();
    void hover_navigated();
    bool press(const mm_ui_element* pointed, const mm_vec2* point); // no point: with a controller
    bool release_press(const mm_ui_element* pointed, const mm_vec2* point);

    bool is_select_held = false;
    bool is_stick_rearmed = true; // it has been near its centre since the last step
    uint32_t last_update_ms = 0;
};
