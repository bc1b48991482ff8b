#include "game_states/hud/ui_button_keypad_input.h"

#include <cstdlib>

#include "foundation/math/values.h"
#include "ui/widgets/containers/ui_element_dialog.h"
#include "ui/widgets/controls/ui_element_buttons.h"
#include "ui/widgets/controls/ui_element_editbox.h"
#include "ui/widgets/display/ui_element_shapes.h"
#include "ui/widgets/display/ui_element_text.h"
#include "vehicle/components/crew/button.h"

c_ui_button_keypad_input::c_ui_button_keypad_input(uint32_t submit_action, uint32_t cancel_action,
                                                   uint32_t waypoint_action)
    : c_ui_element_view_container({}, {0.98f, 0.14f}, e_ui_anchor::centre),
      submit_action(submit_action),
      cancel_action(cancel_action),
      waypoint_action(waypoint_action)
{
}

void c_ui_button_keypad_input::init(mm_ui_draw_context& ui)
{
    constexpr float gap = 0.02f;
    constexpr c_ui_text_look look = {ui_color::light, ui_look::title.scale, ui_look::title.line_spacing,
                                     e_ui_anchor::left, true};
    c_ui_element_view_container::init(ui);

    // The title is above the panel. Inside it are two labeled boxes, with three buttons to their right.
    constexpr mm_vec2 margin = {0.04f, 0.04f};
    auto& background = add<c_ui_element_rounded_rectangle>(ui, {-margin.x, ui_size::row + margin.y},
                                                           size + mm_vec2{0, ui_size::row} + margin * 2.0f,
                                                           e_ui_anchor::top_left, ui_color::backdrop);
    const float column = (size.x - 3 * ui_size::button - 4 * gap) / 2;
    const mm_vec2 cell = {column, ui_size::row};
    title = &add<c_ui_element_text>(ui, {0, ui_size::row}, {size.x, ui_size::row}, e_ui_anchor::top_left, "", look);
    for (uint32_t i = 0; i < 2; ++i)
    {
        const float x = static_cast<float>(i) * (column + gap);
        labels[i] = &add<c_ui_element_text>(ui, {x, 0}, cell, e_ui_anchor::top_left, "", look);
        boxes[i] = &add<c_ui_element_editbox>(ui, {x, 0}, cell, e_ui_anchor::bottom_left, "", submit_action);
        boxes[i]->content->accepted_characters = "0123456789.-+e";
        boxes[i]->content->selects_all_on_click = true;
    }
    const auto add_button = [&](float place, uint32_t action, const char* icon, const char* tooltip)
    {
        auto& button = add<c_ui_element_point_button>(ui, {-place * (ui_size::button + gap), 0}, ui_size::button,
                                                      e_ui_anchor::bottom_right, action, icon);
        button.set_tooltip(ui, tooltip, e_ui_side::below);
        return &button;
    };
    second_value_parts = {labels[1], boxes[1], add_button(2, waypoint_action, "map", "Input Waypoint")};
    common_parts = {&background,
                    title,
                    labels[0],
                    boxes[0],
                    add_button(1, cancel_action, "action_cross", "Cancel"),
                    add_button(0, submit_action, "action_tick", "Submit")};
    set_open(false, true);
}

void c_ui_button_keypad_input::show(mm_ui_draw_context& ui, const mm_string (&texts)[3], const float (&values)[2],
                                    int32_t kind, uint32_t keypad_vehicle_id, uint32_t keypad_body_index,
                                    const mm_vec3i& keypad_voxel)
{
    vehicle_id = keypad_vehicle_id;
    body_index = keypad_body_index;
    voxel = keypad_voxel;
    title->set_text(ui, texts[0]);
    update_values(ui, {texts[1], texts[2]}, values, kind);
    set_open(true, false);
    ui.set_focus(boxes[0]->content);
}

void c_ui_button_keypad_input::update_values(mm_ui_draw_context& ui, const mm_string (&texts)[2],
                                             const float (&values)[2], int32_t kind)
{
    has_two_values = static_cast<e_button_type>(kind) == e_button_type::keypad_double;
    for (uint32_t i = 0; i < 2; ++i)
    {
        labels[i]->set_text(ui, texts[i]);
        boxes[i]->set_text(ui, values[i] == 0 ? mm_string() : mm_string::from_float(values[i], "%.7g"));
    }
    set_content_opacity(ui, shown_opacity);
}

void c_ui_button_keypad_input::hide(mm_ui_draw_context& ui)
{
    for (c_ui_element_editbox* box : boxes)
        box->unfocus(ui);
    set_open(false, true);
    vehicle_id = body_index = 0;
    voxel = {};
}

float c_ui_button_keypad_input::get_number(uint32_t index) const
{
    mm_assert(index < std::size(boxes));
    return finite_or_zero(std::strtof(boxes[index]->get_text().c_str(), nullptr));
}

void c_ui_button_keypad_input::set_content_opacity(mm_ui_draw_context& ui, uint8_t content_opacity)
{
    shown_opacity = content_opacity;
    for (c_ui_element_composite_ext* part : common_parts)
        part->set_visible(ui, content_opacity);
    for (c_ui_element_composite_ext* part : second_value_parts)
        part->set_visible(ui, has_two_values ? content_opacity : 0);
}
