// The player's camera. It combines the logic's anchor with the player's look angles, zoom, free movement and shake.
//
// Each drawn frame calls set_parameters, update, update_cameras and post_status, on the main thread. Angles are in
// radians; a positive pitch looks down, and a positive yaw turns right.
#pragma once

#include "foundation/math/blend_value.h"
#include "platform/settings/user_settings.h"
#include "render/base/camera.h"
#include "render/scene/camera_parameters.h"
#include "scene/events/logic_event_queues.h"

struct c_input_control;

// Interpolates the rotation along the shortest arc, and the position linearly.
mm_mat4d interpolate_transform(const mm_mat4d& previous, const mm_mat4d& current, float t);

class c_camera_controller
{
public:
    static constexpr float default_field_of_view = 1.2217f;
    static constexpr float default_free_speed = 0.25f;

    c_camera_controller();

    void set_parameters(const c_camera_parameters& next);
    void update(float tick_seconds, bool is_shake_held);
    void update_cameras(float aspect_ratio, float interpolation);
    void post_status(c_game_to_logic_queue& queue);
    void reset_free_camera();
    void add_camera_shake(float magnitude, bool is_additive);

    void turn(mm_vec2 angles); // Yaw and pitch; slower while a narrow field of view is fixed.
    void update_hold_flags(const c_input_control& control, bool is_pressed);
    void release_controls();
    bool is_free() const { return parameters.is_free_camera || parameters.is_free_camera_leashed; }

    c_camera_parameters parameters;
    // In a seat, the third-person view keeps the vehicle's heading, its full rotation or nothing of it.
    e_third_person_camera_mode vehicle_camera_mode = e_third_person_camera_mode::fixed_yaw;
    float yaw = 0, pitch = 0; // Relative to the anchor.
    bool is_zooming = false;
    float fov_first_person = default_field_of_view, fov_seat = default_field_of_view;
    float fov_third_person = default_field_of_view;
    float free_speed = default_free_speed; // Meters per frame.
    float distance_in_seat = 10;           // Meters.
    float shake_scale = 1;
    float roll = 0;            // Radians, about the view axis.
    float shake_amplitude = 0; // 0 to 1
    mm_vec2 pad_move;          // The free camera's stick: x is right, y is back.
    float frame_time = 0;      // Seconds between the last two updates.

    mm_camera_perspective view_camera;     // Interpolated between two ticks; the world is drawn with it.
    mm_camera_perspective tick_camera;     // On the current tick's anchor; also used for culling.
    mm_camera_perspective previous_camera; // On the previous tick's anchor, with the previous frame's orientation.

private:
    void look_along(const mm_vec3& direction);
    float get_target_distance() const;
    void move_freely();
    void update_field_of_view();
    void update_shake(float tick_seconds);
    void finish_camera(mm_camera_perspective& camera, const mm_mat4d& transform, float aspect_ratio) const;

    mm_mat4d previous_orientation;
    c_math_blend_value<float> field_of_view{40, default_field_of_view, 2, 1};
    float zoom_progress = 0;
    mm_vec3d free_offset;
    float distance = 0;
    float saved_yaw = 0, saved_pitch = 0;                 // From before the free camera.
    float anchor_yaw_offset = 0, anchor_pitch_offset = 0; // The part of the anchor's rotation that the view dropped.
    float orbit_angle = 0;
    float shake_intensity = 0, shake_phase = 0;
    uint32_t shake_seed = 0;
    mm_mat3 shake_rotation;
    uint64_t last_update_time;
    struct
    {
        bool left = false, right = false, down = false, up = false;
    } look;
    struct movement
    {
        bool left = false, right = false, back = false, forward = false, up = false, down = false;
        bool slow = false, fast = false, very_fast = false;
    } move;
};
