// The vehicle editor's camera, which orbits a focus or flies freely, and what lies under the pointer.
#pragma once

#include "editor/vehicle/editor_document.h"
#include "render/base/camera.h"

class c_editor_camera
{
public:
    struct pose
    {
        float yaw = 0, pitch = 0;
        mm_vec3d focus;
        float distance = 0; // negative: the camera is behind the focus
    };

    explicit c_editor_camera(c_vehicle_editor_options& options) : options(options) {}

    bool is_free() const { return options.view_mode == 1; }
    mm_vec3d get_position() const { return mat4d_get_translation(camera.transform); }
    void set_free(bool is_now_free); // keeps the camera in place
    void frame_vehicle(c_scene_vehicle& vehicle);
    // `delta` is in screen units, with the player's inversions applied.
    void look(mm_vec2 delta, float free_look_speed, float horizontal_factor);
    void pan(mm_vec2 delta);
    void zoom(int32_t steps);
    void update(const c_edit_grid& edit_grid, float aspect, bool is_slow);

    mm_camera_perspective camera;
    pose current, target, saved;
    bool move_keys[6] = {}; // forward, back, left, right, up, down

private:
    mm_mat3 get_rotation() const { return mat3_from_euler(current.pitch, current.yaw, 0); }
    float get_reference_distance() const;

    c_vehicle_editor_options& options;
};

// The result of casting the pointer's ray. Its hits are valid until the vehicle changes.
struct c_editor_pick
{
    static constexpr double max_distance = 1000;

    c_editor_pick(const c_editor_document& document, const mm_camera& camera, const mm_ray_dir& ray, bool is_clipped);

    const mm_camera& camera;
    mm_ray_dir ray;
    std::vector<c_vehicle_voxel_hit> hits; // nearest first
};

// Returns the section plane in the world. Its normal points to the side that stays visible.
mm_plane get_section_plane(const c_editor_document& document, const mm_camera& camera);
