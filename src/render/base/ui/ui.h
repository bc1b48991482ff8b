// The root of an interface tree. It tracks hover and focus, routes input to elements, and draws the tree.
//
// Pointer positions run from -1 to 1 across the window. For pointers and sticks, y grows downwards.
#pragma once

#include "render/base/camera.h"
#include "render/base/ui/ui_draw_context.h"
#include "render/base/ui/ui_element.h"

// The interface actions that a gamepad button is bound to.
enum e_ui_gamepad_flag : uint32_t
{
    ui_gamepad_select = 1 << 0,
    ui_gamepad_back = 1 << 1,
    ui_gamepad_context = 1 << 2,
    ui_gamepad_tab_left = 1 << 3,
    ui_gamepad_tab_right = 1 << 4
};

class c_application_data;
class mm_ui_drawer;

struct mm_ui_font
{
    mm_ui_font(std::shared_ptr<mm_bitmap_font> font = {}, mm_resource_texture* texture = nullptr)
        : font(std::move(font)), texture(texture)
    {
    }

    std::shared_ptr<mm_bitmap_font> font;
    mm_resource_texture* texture;
};

// Loads rom/graphics/fonts/NAME.xml and requests its texture. Logs and returns an empty font on failure.
mm_ui_font load_ui_font(mm_file_system& files, mm_resource_manager& resources, const mm_string& name);

class mm_ui final : public mm_ui_element_composite
{
public:
    static constexpr uint32_t step_ms = 16; // Interval between updates of the tree.

    mm_ui(mm_platform_api& platform, mm_resource_manager& resources, const mm_ui_font& primary_font,
          const mm_ui_font& secondary_font = {});
    mm_ui(mm_platform_api& platform, mm_resource_manager& resources, const c_application_data& fonts);
    ~mm_ui() override; // Releases all elements.

    using mm_ui_element_composite::handle_char;
    using mm_ui_element_composite::handle_key;
    using mm_ui_element_composite::handle_key_repeat;
    using mm_ui_element_composite::render;
    using mm_ui_element_composite::update;
    void update(uint32_t now_ms); // Call once per frame.
    // Rebuilds context.drawings, and draws them into the bound target once the manager has created OpenGL objects.
    // Texts changed since the manager's last passes are missing, so run those between `update` and `render`.
    void render();

    // Input handlers return true if the interface consumed the event. `action` is 1 for a press, otherwise a release.
    bool handle_mouse_move(mm_vec2 pointer, mm_vec2 moved, int32_t wheel_steps);
    bool handle_mouse_button(mm_vec2 pointer, int32_t button, int32_t action);
    bool handle_gamepad_axes(mm_vec2 stick);
    // While this second stick is held up (-1) or down (1), the hover runs through the list that it is in.
    void set_scroll_stick(float position) { scroll_stick = position; }
    bool handle_gamepad_buttons(uint32_t flags, int32_t pad, int32_t button, int32_t action);

    // These pass the event to the focused element, which consumes every character.
    bool handle_char(uint32_t character);
    bool handle_key(int32_t key, int32_t action);
    bool handle_key_repeat(int32_t key);

    void clear_interaction(); // Clears focus and hover.

    mm_ui_draw_context context;
    mm_camera_orthographic camera; // Spans the screen, with the origin at its center.
    const std::unique_ptr<mm_ui_drawer> drawer;

private:
    mm_vec2 to_units(mm_vec2 pointer) const; // Converts an offset, not a position.
    mm_vec2 to_point(mm_vec2 pointer) const { return to_units(pointer) + size * 0.5f; }
    mm_ui_region get_navigation_region() const;
    std::vector<mm_ui_navigation_entry> collect_entries();
    mm_ui_element* find_element_below(mm_vec2 point);
    mm_ui_element* get_tab_target();
    void fit_to_screen();
    void hover_navigated();
    void hover_pointed();
    bool step_hover(mm_vec2 direction, const mm_ui_element& container);
    void step_with_scroll_stick();
    bool press(const mm_ui_element* pointed, const mm_vec2* point); // `point` is null for a gamepad press.
    bool release_press(const mm_ui_element* pointed, const mm_vec2* point);
    bool cancel_drag(); // Returns false if no element is dragged.

    mm_vec2 last_point; // below the mouse pointer
    bool is_select_held = false;
    bool is_drag_cancelled = false; // The release of the button that is held has no effect.
    bool is_stick_rearmed = true;   // The stick has returned to its center since the last step.
    float scroll_stick = 0;
    uint32_t updates_to_step = 0; // with the scroll stick
    uint32_t last_update_ms = 0;
};
