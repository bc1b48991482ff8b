// The engine's sprite button, with one sprite each for the normal, hover and pressed state.
#pragma once

#include <array>

#include "render/base/ui/ui_draw_context.h"
#include "render/base/ui/ui_element.h"

class mm_ui_element_button_push final : public mm_ui_element_composite
{
public:
    enum e_state : uint32_t
    {
        normal,
        hover,
        pressed
    };

    // The height follows from the normal sprite. A state whose sprite name is empty draws nothing; action 0 is none.
    mm_ui_element_button_push(mm_vec2 position, float width, const std::array<mm_string, 3>& sprite_names,
                              uint32_t press_action, uint32_t release_action);

    e_state get_state() const { return state; }
    void set_enabled(bool enabled);

    void init(mm_ui_draw_context& ui) override;
    void render(mm_ui_draw_context& ui, mm_vec2 origin) override;
    mm_ui_element* find_element_at(mm_vec2 point) override;
    bool opens_navigation_entry() const override { return is_navigation_target(); }
    bool is_navigation_target() const override { return is_enabled && is_visible; }
    void on_hover_begin(mm_ui_draw_context& ui) override;
    void on_hover_end(mm_ui_draw_context& ui) override;
    void on_select_begin(mm_ui_draw_context& ui) override;
    void on_select_end(mm_ui_draw_context& ui) override { state = normal; }
    void on_press(mm_ui_draw_context& ui, mm_vec2 point) override;
    void on_release(mm_ui_draw_context& ui, mm_vec2 point) override;

    mm_color8 normal_color = {255, 255, 255, 255};
    mm_color8 hover_color = {255, 255, 255, 255}; // Also used while pressed.
    float hit_scale = 1;
    bool is_circular = false;

private:
    const std::array<mm_string, 3> sprite_names;
    const uint32_t press_action, release_action;
    mm_ui_picture pictures[3];
    mm_vec2 sprite_sizes[3];
    e_state state = normal;
    bool is_enabled = true;
};
