// An addon's popup: a small box of text, fixed on the screen or hanging at a point in the world.
#pragma once

#include "foundation/math/matrix.h"
#include "foundation/string.h"
#include "ui/widgets/ui_element_composite_ext.h"

#include <optional>

class c_ui_element_text;
class mm_camera;

// Projects a world point to an offset from the screen's center. Points out of view end up near the screen's border.
mm_vec2 project_onto_screen(const mm_camera& camera, const mm_vec3d& point, float aspect_ratio);

class c_ui_tutorial_popup_interface final : public c_ui_element_composite_ext
{
public:
    explicit c_ui_tutorial_popup_interface(int32_t id) : c_ui_element_composite_ext({}, {}, e_ui_anchor::centre), id(id)
    {
    }

    // `attachment` is the transform of the vehicle or object that the popup hangs on, the identity if it hangs on none,
    // or nothing if that isn't here. The popup is then hidden.
    void place(mm_ui_draw_context& ui, const mm_camera& camera, const std::optional<mm_mat4d>& attachment);
    // Returns where a frame draws the attachment: between its places in the logic step before and in this one.
    std::optional<mm_mat4d> follow(const std::optional<mm_mat4d>& attachment, uint64_t step, float interpolation);

    void init(mm_ui_draw_context& ui) override;

    const int32_t id;
    mm_string name, text;
    mm_vec3d point;            // A screen popup uses x and z, from -1 to 1.
    float render_distance = 0; // Meters; 0 is unlimited.
    uint32_t vehicle_id = 0, object_id = 0;
    bool is_in_world = true;
    bool is_shown = false;

private:
    c_ui_element_composite_ext* box = nullptr;
    c_ui_element_text* label = nullptr;
    std::optional<mm_mat4d> followed, previously_followed;
    uint64_t followed_step = 0;
};
