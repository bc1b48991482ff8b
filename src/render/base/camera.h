// Perspective and orthographic cameras.
//
// The owner sets the transform and the parameters, then calls `update` to recompute the matrices. Screen coordinates
// run from -1 to 1.
#pragma once

#include "foundation/math/geometry.h"

class mm_camera
{
public:
    // Recomputes the axes and matrices. `aspect` is width / height.
    virtual void update(float aspect) {}
    // Returns the picking ray through a screen point.
    virtual mm_ray_dir screen_to_ray(mm_vec2 point, float aspect) const { return {}; }

    // Projects a world point without clipping. The result is not finite for the camera's own position.
    mm_vec2 project_to_screen(const mm_vec3d& point) const;
    bool is_behind_near_plane(const mm_vec3d& point) const; // True on the plane, too.

    mm_mat4d transform; // Camera to world; the axes are right, up and forward.
    float near_distance = 0.1f;
    float far_distance = 1024;

    // ---- Computed by update ----

    mm_mat4 view, projection, view_projection;
    mm_mat4d view_d, view_projection_d;
    mm_vec3 forward, up, right;

protected:
    void update_view(); // Call after setting the projection.
};

class mm_camera_perspective : public mm_camera
{
public:
    void update(float aspect) override;
    mm_ray_dir screen_to_ray(mm_vec2 point, float aspect) const override; // y grows downwards

    float field_of_view = 1; // Vertical, in radians.
};

class mm_camera_orthographic : public mm_camera
{
public:
    void set_bounds(float new_left, float new_right, float new_bottom, float new_top);

    // Ignores the aspect: the bounds define the view.
    void update(float aspect = 1) override;
    mm_ray_dir screen_to_ray(mm_vec2 point, float aspect = 1) const override; // y grows upwards

    float left_bound = -1, right_bound = 1, bottom_bound = -1, top_bound = 1; // Meters from the center.
};
