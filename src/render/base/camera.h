// Where a picture is taken from, and what of the world it shows.
//
// The owner sets the plain values; all that follows from them is as of the last update. Positions on the screen run
// from -1 to 1.
#pragma once

#include "foundation/math/geometry.h"

class mm_camera
{
public:
    // The aspect is width / height.
    virtual void update(float aspect) {}
    // From the camera through a point of the screen.
    virtual mm_ray_dir screen_to_ray(mm_vec2 point, float aspect) const { return {}; }

    // Not finite for the camera's own position; what lies behind it gets a place, too.
    mm_vec2 project_to_screen(const mm_vec3d& point) const;
    bool is_behind_near_plane(const mm_vec3d& point) const; // or on it

    mm_mat4d transform; // to the world; the axes are right, up and forward
    float near_distance = 0.1f;
    float far_distance = 1024;

    // ---- Made by update ----

    mm_mat4 view, projection, view_projection;
    mm_mat4d view_d, view_projection_d;
    mm_vec3 forward, up, right;

protected:
    void update_view(); // once the projection is made
};

class mm_camera_perspective : public mm_camera
{
public:
    void update(float aspect) override;
    mm_ray_dir screen_to_ray(mm_vec2 point, float aspect) const override; // y grows downwards

    float field_of_view = 1; // from bottom to top, radians
};

class mm_camera_orthographic : public mm_camera
{
public:
    void set_bounds(float new_left, float new_right, float new_bottom, float new_top);

    // The bounds alone say what is shown: the aspect changes nothing.
    void update(float aspect = 1) override;
    mm_ray_dir screen_to_ray(mm_vec2 point, float aspect = 1) const override; // y grows upwards

    float left_bound = -1, right_bound = 1, bottom_bound = -1, top_bound = 1; // metres from the middle
};
