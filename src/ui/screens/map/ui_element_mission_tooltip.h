// Describes the mission under the map's pointer: its name, its text and how far away it is. A click adds details.
#pragma once

#include "ui/screens/screen_parts.h"

class c_ui_element_text_icon;

class c_ui_element_mission_tooltip final : public c_ui_screen_part
{
public:
    c_ui_element_mission_tooltip() : c_ui_screen_part({}, {0.7f, 0}, e_ui_anchor::centre) {}

    // Is placed by place_map_tooltip. The distance is in meters.
    void show(mm_ui_draw_context& ui, const mm_string& name, const mm_string& description, float distance,
              mm_vec2 point, const mm_string& footer);
    void init(mm_ui_draw_context& ui) override;

    c_ui_element_text *name_text = nullptr, *description_text = nullptr, *footer_text = nullptr;
    c_ui_element_text_icon* distance_label = nullptr;

private:
    c_ui_element_rounded_rectangle* background = nullptr;
};

// Returns the center of a box that stands above a point of the screen, or below it if there is no space.
mm_vec2 place_map_tooltip(const mm_ui_draw_context& ui, mm_vec2 point, mm_vec2 size);

mm_string format_distance(float meters); // "250m" or "1.2km"
