// The gizmo that resizes a box with a handle on each side.
#pragma once

#include "editor/vehicle/gizmos/editor_gizmo.h"

class c_editor_box_widget final : public c_editor_gizmo
{
public:
    static constexpr uint32_t handle_count = 6; // on the sides +x, +y, +z, -x, -y, -z

    // Returns true during a drag, which may turn the box inside out, and while the pointer is over a handle.
    bool update_pointer(const c_gizmo_pointer& pointer, const mm_mat4d& parent, mm_aabb& box, double step);
    // Returns true if this started or ended a drag.
    bool handle_mouse_button(const c_gizmo_pointer& pointer, int32_t button, bool is_press, const mm_mat4d& parent,
                             mm_aabb& box, double step);
    bool cancel_drag(mm_aabb& box); // Restores the box. Returns false without a drag.
    void render(c_overlay_list& overlays, const mm_mat4d& parent, const mm_aabb& box) const;

    float stem_length = 0.5f, stem_width = 0.03125f, cap_size = 0.125f; // meters

private:
    static mm_vec3 get_box_face_normal(uint32_t handle);
    static double& get_box_face_coordinate(uint32_t handle, mm_aabb& box);
    static mm_mat4d get_handle_transform(uint32_t handle, const mm_mat4d& parent, const mm_aabb& box);
    void resize(const mm_mat4d& parent, mm_aabb& box, double step) const;

    mm_aabb drag_start_box;
};
