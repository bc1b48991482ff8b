#include "game_states/simulation/camera_controller.h"

#include "foundation/clock.h"
#include "foundation/math/grid_noise.h"
#include "foundation/math/random.h"
#include "foundation/math/values.h"
#include "game/characters/local_player.h"
#include "platform/input/input_control.h"
#include "scene/events/game_to_logic_events.h"

static float get_heading(const mm_vec3& direction)
{
    return direction.x == 0 && direction.z == 0 ? pi / 2 : std::atan2(direction.x, direction.z);
}

// Rounding can make a vertical unit vector slightly longer than 1.
static float get_elevation(const mm_vec3& direction)
{
    return std::asin(std::clamp(direction.y, -1.0f, 1.0f));
}

static float get_held_axis(bool negative, bool positive)
{
    return static_cast<float>(positive - negative);
}

mm_mat4d interpolate_transform(const mm_mat4d& previous, const mm_mat4d& current, float t)
{
    mm_mat4d turn;
    quat_to_mat4d_rotation(quat_slerp({}, quat_from_mat4d(mat4d_inverse(previous) * current), t), turn);
    mm_mat4d result = previous * turn;
    result.columns[3].xyz = previous.columns[3].xyz + (current.columns[3].xyz - previous.columns[3].xyz) * t;
    return result;
}

c_camera_controller::c_camera_controller() : last_update_time(get_time_nanoseconds())
{
    update_cameras(1, 1);
}

void c_camera_controller::look_along(const mm_vec3& direction)
{
    yaw = get_heading(direction);
    pitch = -get_elevation(direction);
}

void c_camera_controller::set_parameters(const c_camera_parameters& next)
{
    const bool is_free_of_vehicle = next.is_third_person && vehicle_camera_mode == e_third_person_camera_mode::free;
    if (next.is_look_limited && !parameters.is_look_limited) // Look straight ahead.
        look_along(is_free_of_vehicle ? vec3_init_from_vec3d(next.anchor.columns[2].xyz) : mm_vec3{0, 0, 1});
    else if (!next.is_look_limited && parameters.is_look_limited)
        look_along(view_camera.forward);
    if (next.is_third_person != parameters.is_third_person && vehicle_camera_mode == e_third_person_camera_mode::free)
        look_along(next.is_third_person ? view_camera.forward
                                        : mat3_inverse_mul_vec3(mat4d_get_rotation(next.anchor), view_camera.forward));
    if (next.is_free_camera != parameters.is_free_camera ||
        next.is_free_camera_leashed != parameters.is_free_camera_leashed)
    {
        const bool leaves_photo_mode =
            parameters.is_free_camera && parameters.is_fixed_field_of_view && !next.is_free_camera;
        if (leaves_photo_mode) // The player still looks where they looked before.
        {
            yaw = saved_yaw;
            pitch = saved_pitch;
        }
        saved_yaw = yaw;
        saved_pitch = pitch;
        free_offset = {};
    }
    parameters = next;
}

void c_camera_controller::reset_free_camera()
{
    if (!is_free())
        return; // a player who has just arrived keeps their view
    free_offset = {};
    yaw = saved_yaw;
    pitch = saved_pitch;
}

void c_camera_controller::turn(mm_vec2 angles)
{
    const float factor =
        parameters.is_fixed_field_of_view ? std::clamp(parameters.field_of_view / 0.4f, 0.1f, 1.0f) : 1;
    yaw += angles.x * factor;
    pitch += angles.y * factor;
}

void c_camera_controller::update_hold_flags(const c_input_control& control, bool is_pressed)
{
    const auto update_flags = [&](std::initializer_list<std::pair<e_input_action, bool*>> flags)
    {
        for (const auto& [action, flag] : flags)
            *flag = control.is_bound_to(action) ? is_pressed : *flag;
    };
    update_flags({{action_pad_look_left, &look.left},
                  {action_pad_look_right, &look.right},
                  {action_pad_look_down, &look.down},
                  {action_pad_look_up, &look.up}});
    if (is_free())
        update_flags({{action_up, &move.forward},
                      {action_down, &move.back},
                      {action_left, &move.left},
                      {action_right, &move.right},
                      {action_photo_crane_up, &move.up},
                      {action_photo_crane_down, &move.down},
                      {action_photo_slow, &move.slow},
                      {action_photo_fast, &move.fast},
                      {action_photo_very_fast, &move.very_fast}});
}

void c_camera_controller::release_controls()
{
    is_zooming = false;
    look = {};
    move = {};
    pad_move = {};
}

void c_camera_controller::update(float tick_seconds, bool is_shake_held)
{
    constexpr float look_rate = 1.8f; // Radians per second, as fast as with the stick.
    constexpr float max_pitch = 1.4137167f;
    const uint64_t now = get_time_nanoseconds();
    frame_time = static_cast<float>(now - std::exchange(last_update_time, now)) / 1e9f;
    turn(mm_vec2{get_held_axis(look.left, look.right), get_held_axis(look.up, look.down)} * (look_rate * frame_time));

    if (parameters.is_orbit)
        orbit_angle = std::remainder(orbit_angle + 0.0018f, 2 * pi);
    else
        move_freely();

    if (parameters.is_look_limited && !is_free() && !parameters.is_third_person)
    {
        yaw = std::min(std::max(yaw, parameters.yaw_min), parameters.yaw_max);
        pitch = std::min(std::max(pitch, parameters.pitch_min), parameters.pitch_max);
    }
    else
    {
        yaw = std::remainder(yaw, 2 * pi);
        pitch = std::clamp(pitch, -max_pitch, max_pitch);
    }

    const float target = get_target_distance();
    distance += target > parameters.max_distance ? (0.5f * parameters.max_distance - distance) * 0.9f
                                                 : (target - distance) * 0.25f;
    if (distance < 0.001f)
        distance = 0;

    update_field_of_view();
    if (!is_shake_held)
        update_shake(tick_seconds);
}

void c_camera_controller::move_freely()
{
    constexpr float leashed_speed = 0.035f;
    constexpr double leash_length = 80;
    if (!is_free())
    {
        move = {};
        pad_move = {};
        return;
    }
    const float speed = (parameters.is_free_camera ? free_speed : leashed_speed) * (move.fast ? 10.0f : 1) *
                        (move.very_fast ? 100.0f : 1) * (move.slow ? 0.1f : 1);
    const mm_vec4d* const axes = view_camera.transform.columns;
    free_offset = free_offset + (mm_vec3d{0, get_held_axis(move.down, move.up), 0} +
                                 axes[0].xyz * (get_held_axis(move.left, move.right) + pad_move.x) +
                                 axes[2].xyz * (get_held_axis(move.back, move.forward) - pad_move.y)) *
                                    speed;
    if (parameters.is_free_camera_leashed && vec3d_length(free_offset) > leash_length)
        free_offset = vec3d_normalized(free_offset) * leash_length;
}

void c_camera_controller::update_field_of_view()
{
    constexpr float zoomed = 0.4f;
    const float target = parameters.is_fixed_field_of_view   ? parameters.field_of_view
                         : parameters.is_free_camera_leashed ? default_field_of_view
                         : is_zooming                        ? zoomed
                         : parameters.is_third_person        ? fov_third_person
                         : parameters.is_in_seat             ? fov_seat
                                                             : fov_first_person;
    if (target != field_of_view.target)
        field_of_view.set_target(target);
    field_of_view.update();
}

void c_camera_controller::add_camera_shake(float magnitude, bool is_additive)
{
    if (shake_intensity <= 0.01f)
    {
        shake_seed = static_cast<uint32_t>(mm_rand());
        shake_phase = 0;
    }
    magnitude = finite_or_zero(magnitude);
    shake_amplitude = std::min(1.0f, is_additive ? shake_amplitude + std::max(0.0f, magnitude - 0.2f * shake_amplitude)
                                                 : std::max(shake_amplitude, magnitude));
}

void c_camera_controller::update_shake(float tick_seconds)
{
    if (shake_amplitude <= 0)
        return;
    shake_intensity = std::pow(shake_amplitude, 1.25f) * shake_scale;
    shake_amplitude -= 1.5f * tick_seconds;
    if (shake_amplitude <= 0)
    {
        shake_amplitude = shake_intensity = shake_phase = 0;
        return;
    }
    // The noise is sampled along a circle, so the shake is continuous.
    shake_phase += tick_seconds;
    const float angle = std::fmod(shake_phase * 36, 2 * pi);
    const auto sample = [&](uint32_t seed_offset)
    {
        const float x = (std::sin(angle) + 1) * 256, y = (std::cos(angle) + 1) * 256;
        return std::clamp(gradient_noise_2d_seeded({512, 512}, x, y, shake_seed + seed_offset), -1.0f, 1.0f) * 0.5f *
               shake_intensity;
    };
    shake_rotation = mat3_from_euler(sample(1) * 0.03f, sample(0) * 0.03f, sample(2) * 0.01f);
}

void c_camera_controller::update_cameras(float aspect_ratio, float interpolation)
{
    const bool is_orbit = parameters.is_orbit;
    mm_mat4d orientation;
    mm_mat3 roll_rotation;
    mat3_set_rotation_z(roll_rotation, roll);
    mat4d_set_rotation(orientation, mat3_from_euler(is_orbit ? 0.3f : pitch, is_orbit ? orbit_angle : yaw, 0) *
                                        roll_rotation * shake_rotation);

    mm_mat4d current = parameters.anchor, previous = parameters.previous_anchor;
    mm_mat4d between = interpolate_transform(previous, current, interpolation);
    const auto set_anchor_rotations = [&](const mm_mat3& rotation)
    {
        for (mm_mat4d* anchor : {&current, &previous, &between})
            mat4d_set_rotation(*anchor, rotation);
    };
    anchor_yaw_offset = anchor_pitch_offset = 0;
    if (is_orbit)
        set_anchor_rotations({});
    else if (parameters.is_third_person && parameters.is_in_seat &&
             vehicle_camera_mode != e_third_person_camera_mode::fixed)
    {
        const mm_vec3 forward = vec3_init_from_vec3d(between.columns[2].xyz);
        anchor_pitch_offset = get_elevation(forward);
        if (vehicle_camera_mode == e_third_person_camera_mode::free)
        {
            anchor_yaw_offset = -get_heading(forward);
            set_anchor_rotations({});
        }
        else if (std::hypot(forward.x, forward.z) >= 0.001f)
            set_anchor_rotations(mat3_from_euler(0, get_heading(forward), 0));
    }
    finish_camera(view_camera, between * orientation, aspect_ratio);
    finish_camera(previous_camera, previous * previous_orientation, aspect_ratio);
    finish_camera(tick_camera, current * orientation, aspect_ratio);
    previous_orientation = orientation;
}

void c_camera_controller::finish_camera(mm_camera_perspective& camera, const mm_mat4d& transform,
                                        float aspect_ratio) const
{
    constexpr float orbit_distance = 40;
    const mm_vec3d back = -transform.columns[2].xyz;
    camera.transform = transform;
    camera.transform.columns[3].xyz =
        transform.columns[3].xyz + (parameters.is_orbit ? back * orbit_distance
                                    : is_free()         ? free_offset
                                                        : get_camera_offset(back, distance, parameters.max_drop));
    camera.field_of_view = field_of_view.get();
    camera.update(aspect_ratio);
}

void c_camera_controller::post_status(c_game_to_logic_queue& queue)
{
    const float remaining =
        field_of_view.is_blending()
            ? std::min(std::abs((field_of_view.current - field_of_view.target) / field_of_view.delta), 1.0f)
            : 0;
    if (is_zooming || zoom_progress > 0)
        zoom_progress = is_zooming ? 1 - remaining : remaining;
    post_event(queue, c_event_game_to_logic_set_camera_controller_status{
                          view_camera.transform.columns[3].xyz, mat4d_get_rotation(view_camera.transform),
                          yaw + anchor_yaw_offset, pitch + anchor_pitch_offset, distance, get_target_distance(),
                          zoom_progress});
}

float c_camera_controller::get_target_distance() const
{
    constexpr float distance_on_foot = 3;
    return !parameters.is_third_person ? 0 : parameters.is_in_seat ? distance_in_seat : distance_on_foot;
}
