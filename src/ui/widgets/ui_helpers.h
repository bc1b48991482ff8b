// Builders for widgets that many screens share. Each returns a widget for the caller to add to a parent.
#pragma once

#include "ui/widgets/controls/ui_element_buttons.h"
#include "ui/widgets/display/ui_element_capsule_tooltip.h"
#include "ui/widgets/display/ui_element_text_icon.h"
#include "ui/widgets/ui_style.h"

class mm_camera;

struct c_ui_tooltip_button_style
{
    mm_string icon_name;
    mm_string tooltip_text;
    e_ui_side side = e_ui_side::above;
    uint32_t action_id = 0;
    float tooltip_width = ui_size::tooltip_text;
    float size = ui_size::button;
};

std::unique_ptr<c_ui_element_point_button> create_point_button_with_tooltip(const c_ui_tooltip_button_style& style,
                                                                            mm_ui_draw_context& ui, e_ui_anchor anchor,
                                                                            mm_vec2 position);
std::unique_ptr<c_ui_element_text_icon> create_text_icon(const mm_string& icon_name, const mm_string& text,
                                                         e_circle_style style, e_ui_anchor anchor, mm_vec2 position,
                                                         float width);
// Returns a name for use in a dialog's text: cut if it is long, and with its style tags escaped.
mm_string get_short_name(const mm_string& name, uint32_t max_length = 100); // in bytes

std::unique_ptr<c_ui_element_text> create_version_label(); // For the bottom left corner of the screen.

// Returns where an element that is anchored to the screen's center covers a point of the world, or nothing if the point
// is beside or behind the camera.
std::optional<mm_vec2> find_place_on_screen(const mm_ui_draw_context& ui, const mm_camera& camera,
                                            const mm_vec3d& point);

// Moves an element that is anchored to the screen's center over a point of the world. Returns false, and leaves it
// alone, if the point is beside or behind the camera.
bool place_at_world_point(const mm_ui_draw_context& ui, mm_ui_element& element, const mm_camera& camera,
                          const mm_vec3d& point);
