// The gizmos that move, rotate and scale an object, each with one part for every axis (x, y, z).
#pragma once

#include "editor/vehicle/gizmos/editor_gizmo.h"

// Moves the target along the world's axes. The target's transform is relative to its parent.
class c_editor_widget_move final : public c_editor_gizmo
{
public:
    // Returns true during a drag and while the pointer is over an arrow. The step is that of the target's position.
    bool update_pointer(const c_gizmo_pointer& pointer, const mm_mat4d& parent, mm_mat4d& target, double step);
    // Returns true if this started or ended a drag.
    bool handle_mouse_button(const c_gizmo_pointer& pointer, int32_t button, bool is_press, const mm_mat4d& parent,
                             const mm_mat4d& target);
    bool cancel_drag(mm_mat4d& target); // Restores the target. Returns false without a drag.
    void render(c_overlay_list& overlays, const mm_camera& camera, const mm_mat4d& parent,
                const mm_mat4d& target) const;

    float gizmo_size = 1;
    bool axis_shown[3] = {true, true, true};
    bool face_to_camera = false; // mirrors the arrows that point away from the camera

private:
    bool is_mirrored(const mm_camera& camera, uint32_t axis) const;

    mm_mat4d drag_start_transform;
};

// Rotates the target about its own axes.
class c_editor_widget_rotate final : public c_editor_gizmo
{
public:
    void update_pointer(const c_gizmo_pointer& pointer, mm_mat4d& target);
    bool handle_mouse_button(const c_gizmo_pointer& pointer, int32_t button, bool is_press, const mm_mat4d& target);
    void render(c_overlay_list& overlays, const mm_mat4d& target) const;

    float gizmo_size = 1; // the radius of the rings, in meters
    bool axis_shown[3] = {true, true, true};
};

// Scales a box about its center, which is the origin of its transform.
class c_editor_widget_scale final : public c_editor_gizmo
{
public:
    void update_pointer(const c_gizmo_pointer& pointer, const mm_mat4d& transform, mm_aabb& box);
    bool handle_mouse_button(const c_gizmo_pointer& pointer, int32_t button, bool is_press, const mm_mat4d& transform);
    void render(c_overlay_list& overlays, const mm_mat4d& transform, const mm_aabb& box) const;

    float gizmo_size = 1;
    float handle_size = 0.25f; // of a handle's edge, relative to gizmo_size
    bool axis_shown[3] = {true, true, true};
};
