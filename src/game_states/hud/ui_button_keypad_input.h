// The panel in which the player types a keypad's one or two numbers.
#pragma once

#include "foundation/math/vector.h"
#include "ui/widgets/containers/ui_element_view_container.h"

class c_ui_element_editbox;
class c_ui_element_text;

class c_ui_button_keypad_input final : public c_ui_element_view_container
{
public:
    c_ui_button_keypad_input(uint32_t submit_action, uint32_t cancel_action, uint32_t waypoint_action);

    void init(mm_ui_draw_context& ui) override;

    // `texts` holds the keypad's name and its two labels; `kind` is its e_button_type.
    void show(mm_ui_draw_context& ui, const mm_string (&texts)[3], const float (&values)[2], int32_t kind,
              uint32_t keypad_vehicle_id, uint32_t keypad_body_index, const mm_vec3i& keypad_voxel);
    void update_values(mm_ui_draw_context& ui, const mm_string (&texts)[2], const float (&values)[2], int32_t kind);
    void hide(mm_ui_draw_context& ui);

    // Returns the number in the first or second box; 0 if the box is empty or holds no finite number.
    float get_number(uint32_t index) const;

    c_ui_element_editbox* boxes[2] = {};
    // The keypad that is being edited. The vehicle id is 0 while the panel is hidden.
    uint32_t vehicle_id = 0;
    uint32_t body_index = 0;
    mm_vec3i voxel;

private:
    void set_content_opacity(mm_ui_draw_context& ui, uint8_t content_opacity) override;

    const uint32_t submit_action, cancel_action, waypoint_action;
    c_ui_element_text* title = nullptr;
    c_ui_element_text* labels[2] = {};
    std::vector<c_ui_element_composite_ext*> common_parts, second_value_parts;
    bool has_two_values = false;
    uint8_t shown_opacity = 0;
};
