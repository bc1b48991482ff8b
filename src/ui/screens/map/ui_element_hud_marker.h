// Marks a world position over the 3D view. It names its target and the distance near the screen's center, and stays at
// the screen's edge, with an arrow, while the target is out of view.
#pragma once

#include "ui/screens/screen_parts.h"

class c_ui_element_icon_rectangle;
class c_ui_element_rotation_image;
class mm_camera;

class c_ui_element_hud_marker final : public c_ui_element_composite_ext
{
public:
    static constexpr int32_t waypoint_kind = 3;

    // The kind selects the icon, the colors and the distances of the fade. 0 to 19 are the marker types of scripts.
    c_ui_element_hud_marker(int32_t kind, const mm_string& label)
        : c_ui_element_composite_ext({}, {}, e_ui_anchor::centre), label(label), kind(kind)
    {
    }

    void configure(mm_ui_draw_context& ui, int32_t new_kind, const mm_string& new_label);
    // Also advances the fades by the time since the last frame.
    void place(mm_ui_draw_context& ui, const mm_vec3d& target, const mm_camera& camera, float seconds);
    void init(mm_ui_draw_context& ui) override;

    c_ui_element_rotation_image* arrow = nullptr;
    c_ui_element_text* label_text = nullptr;

private:
    mm_string label;
    int32_t kind;
    float icon_alpha = 1, label_alpha = 0;
    c_ui_element_icon_rectangle *background = nullptr, *icon = nullptr;
};
