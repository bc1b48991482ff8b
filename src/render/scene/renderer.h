// The deferred scene renderer: its materials, its render targets and the frame. See docs/renderer.md.
//
// `initialise` only registers resources, so it also runs without an OpenGL context. Drawing needs the context's thread.
#pragma once

#include <array>

#include "render/scene/programs/scene_material.h"

class c_application_data;
class c_draw_list_set;
class c_render_resource_set;
class mm_platform;
class mm_resource_target_mipmapped;
class mm_resource_target_multiple;

struct c_render_target_settings
{
    uint32_t width = 1, height = 1;
    uint32_t shadow_resolution = 0; // A class from 0 to 4.
    uint32_t shadow_quality = 0;    // 0 turns the sun's shadows off.
    uint32_t light_volume_divisor = 2;
    bool ocean_foam_enabled = false, bloom_enabled = false, motion_blur_enabled = false;
    e_antialiasing_mode antialiasing_mode = e_antialiasing_mode::none;
    uint32_t ssao_quality = 0;
    bool ssao_enabled = false, light_volumes_enabled = false;
    uint32_t light_volume_mip_level = 1;
    bool foam_particles_enabled = false;
    uint32_t light_volume_steps = 16;
};

// The targets of one view. They belong to the resource manager.
struct c_render_target_set : c_render_target_settings
{
    void create(mm_resource_manager& resources, const c_render_target_settings& settings);
    void release(mm_resource_manager& resources);

    mm_resource_target_multiple* gbuffer = nullptr; // Normal and light factor, color, velocity.
    mm_resource_target_mipmapped* depth_pyramid = nullptr;
    mm_resource_target *light_target = nullptr, *history_target = nullptr, *post_target = nullptr;
    mm_resource_target *ssao_target = nullptr, *ssao_blur_target = nullptr;
    mm_resource_target *light_volume_target = nullptr, *light_volume_blur_target = nullptr;
    mm_resource_target* foam_depth_target = nullptr; // Null without ocean foam.
    mm_resource_target *rain_depth_target = nullptr, *water_depth_target = nullptr, *water_height_target = nullptr;
    mm_resource_target *shadow_atlas = nullptr, *heat_target = nullptr, *heat_blur_target = nullptr;
    mm_ring_queue<mm_resource_target*> bloom_levels, bloom_blur_levels;
    uint32_t shadow_cascade_sizes[4] = {};
    bool history_invalid = true; // history_target hasn't been written yet.
};

// The shared meshes that a frame draws with.
struct c_frame_meshes
{
    c_geometry_handle sky_sphere; // Radius 1, facing inwards.
    c_geometry_handle spot_cone, light_quad;
    c_geometry_handle foliage[3][3]; // By kind and level of detail.
};

c_frame_meshes get_frame_meshes(const c_render_resource_set& resources);

// Binds and clears a frame's target; null is the window.
void bind_frame_target(const mm_platform& platform, const mm_resource_target* target);
// Gives the bound target the depth of the scene that was last drawn, which hides what is drawn behind it from then on.
void copy_scene_depth(const mm_platform& platform, const c_render_target_set& targets,
                      const mm_resource_target* target);

struct c_pass_timing
{
    mm_string name;
    uint32_t counters[2] = {};
};

class c_renderer
{
public:
    // A frame draws only the most prominent lights, because players can build thousands.
    static constexpr uint32_t max_spot_lights = 32, max_omni_lights = 128;

    void initialise(const mm_platform& platform, const c_application_data& application_data,
                    mm_resource_manager& resources, const c_persistent_data_graphics::data& graphics);
    void release(mm_resource_manager& resources); // Returns everything that initialise created.

    // Marks the records that the camera sees, counts them and gathers the heat box. Gives the spot lights shadow maps.
    void cull_draw_list_set(const mm_platform& platform, c_draw_list_set& set,
                            const mm_camera_perspective& camera) const;
    // Draws into the set's output. The cameras are in world space: now, at the previous tick and at the next one.
    void render_frame(const mm_platform& platform, c_draw_list_set& set, const c_frame_meshes& meshes,
                      c_render_target_set& targets, const mm_camera_perspective& camera,
                      const mm_camera_perspective& previous_camera, const mm_camera_perspective& next_camera);
    // Draws a monitor's static over the bound target, with the current blend state.
    void draw_white_noise(float time_offset, float time, float noise_amount) const;

    const c_scene_material& get_material(e_material id) const { return materials[static_cast<uint32_t>(id)]; }

    std::array<c_scene_material, static_cast<uint32_t>(e_material::count)> materials;
    c_render_target_set main_targets, secondary_targets;
    mm_drawable_geometry_quad<mm_vf_pos_uv> screen_quad;
    mm_drawable_geometry_quad<mm_vf_pos_uv_clr> screen_quad_colored;
    mm_drawable_geometry_quad<mm_vf_pos_clr_normal> screen_quad_lit;
    mm_camera_orthographic screen_camera;
    bool is_amd_gpu = false; // Turns the light volumes off.

    // ---- Debug views ----

    bool debug_lift_view = false;       // Raises the camera by 2 km and hides the ocean.
    int32_t debug_gbuffer_channel = -1; // Depth, normal, color, occlusion, velocity, water depth.
    int32_t debug_stop_stage = 0;       // 1 to 6 show the stencil at a stage of the water pre-pass.
    int32_t debug_volume_index = 0;     // The water volume of stages 4 and 5.

    mm_ring_queue<c_pass_timing> pass_timings;
    bool timing_table_dirty = false;
    mm_vec2 jitter;                   // pixels, 0 to 1
    mm_mat4 current_view_projection;  // Render space, before the jitter.
    mm_mat4 previous_view_projection; // World space.

private:
    friend class c_render_frame;

    void create_ssao_samples(mm_resource_manager& resources);

    mm_resource_texture *fractal_noise[2] = {}, *blue_noise = nullptr, *white_noise = nullptr;
    mm_resource_texture *foam_falloff = nullptr, *ssao_noise = nullptr;
    std::array<mm_resource_target*, max_spot_lights> spot_shadow_maps = {};
    std::vector<mm_vec3> ssao_kernels[3];
    uint32_t ocean_foam_counter = 0, foam_particle_counter = 0;
    float light_noise_time = 0;
    uint32_t motion_blur_counter = 0;
};
