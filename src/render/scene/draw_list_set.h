// The whole description of one frame: a list for each kind of drawable, and the frame's settings.
//
// One thread fills a set and then hands it to the thread that draws it.
#pragma once

#include <span>

#include "logic/links/logic_data.h"
#include "render/scene/camera_parameters.h"
#include "render/scene/draw_records.h"
#include "render/scene/tonemap_settings.h"

enum e_render_flag : uint32_t
{
    render_flag_draw_local_character = 1 << 0,
    render_flag_draw_vehicles = 1 << 1,
    render_flag_world_view = 1 << 2,
    render_flag_local_character_only = 1 << 3,
    render_flag_merged_vehicle_meshes = 1 << 4,
    render_flag_frozen_history = 1 << 5, // A secondary view: no jitter, and the stored view-projection stays.
    render_flag_night_vision = 1 << 6
};

// Where a drawable is in this tick and was in the previous one, in world space.
struct c_draw_placement
{
    mm_mat4d transform, previous_transform;
    mm_aabb bounds;
};

// The appearance of a mesh record. The fields are those of c_draw_list_item.
struct c_draw_style
{
    float light_factor = 1;
    mm_color8 color_1 = {255, 255, 255, 255}, color_2 = {255, 255, 255, 255}, color_3 = {255, 255, 255, 255};
    float opacity = 1;
    bool is_preview = false;
    bool is_force_color = false;
    bool is_disable_color_replace = false;
    bool cull_front = false;
    bool polygon_offset = false;
};

// The skinning palettes of a pose, which are copied into the record.
struct c_draw_pose
{
    std::span<const mm_mat4> bones, previous_bones;
    int32_t bone_clip_index = -1;
    float bone_clip_weight = 0;
};

class c_draw_list_set
{
public:
    bool has_flag(e_render_flag flag) const { return (flags & flag) != 0; }
    bool has_editor_lighting() const { return editor_view && !editor_world_visible; }

    // Sets the render offset to the negated nearest whole kilometer. Call it before adding any record.
    void set_world_origin(const mm_vec3d& camera);
    void copy_view_record(const c_camera_parameters& from) { camera_parameters = from; }
    // Sorts the glass and additive items, nearest first. Call it after adding the last record.
    void sort_by_distance();

    // ---- Adding records (draw_lists/submit_operations.cpp). All arguments are in world space ----

    void add_mesh_instance(const c_draw_range& range, const c_draw_placement& at, const c_draw_style& style = {});
    void add_late_opaque_item(const c_draw_range& range, const c_draw_placement& at, const c_draw_style& style = {});
    void add_dither_item(const c_draw_range& range, const c_draw_placement& at, const c_draw_style& style,
                         float dither_opacity);
    void add_clip_item(const c_draw_range& range, const c_draw_placement& at, const c_draw_style& style,
                       const mm_plane& plane);
    void add_damaged_item(const c_draw_range& range, const c_draw_placement& at, bool cull_front = false);
    void add_vertex_animated_item(const c_draw_range& range, const c_draw_placement& at, const c_draw_style& style);
    void add_sky_item(const c_draw_range& range, const c_draw_placement& at, const c_draw_style& style);
    void add_glass_item(const mm_vec3d& camera, const c_draw_range& range, const c_draw_placement& at,
                        const c_draw_style& style);
    void add_sorted_mesh_instance(const mm_vec3d& camera, const c_draw_range& range, const c_draw_placement& at,
                                  const c_draw_style& style); // additive
    void add_lava_item(const mm_vec3d& camera, const c_draw_range& range, const c_draw_placement& at,
                       const c_draw_style& style);
    void add_glass_clip_item(const mm_vec3d& camera, const c_draw_range& range, const c_draw_placement& at,
                             const c_draw_style& style, const mm_plane& plane);
    void add_additive_clip_item(const mm_vec3d& camera, const c_draw_range& range, const c_draw_placement& at,
                                const c_draw_style& style, const mm_plane& plane);
    void add_skinned_item(const c_draw_range& range, const c_draw_placement& at, const c_draw_style& style,
                          const c_draw_pose& pose);
    void add_skinned_glass_item(const mm_vec3d& camera, const c_draw_range& range, const c_draw_placement& at,
                                const c_draw_style& style, const c_draw_pose& pose);
    void add_additive_skinned_item(const c_draw_range& range, const c_draw_placement& at, const c_draw_style& style,
                                   const c_draw_pose& pose);
    void add_fish(const c_draw_range& range, const c_draw_placement& at, float light_factor, float animation_scale,
                  float animation_rate, float time_phase_offset);
    void add_glowing_fish(const c_draw_range& range, const c_draw_placement& at, float light_factor,
                          float animation_scale, float animation_rate, float time_phase_offset);
    void add_foliage_batch(uint32_t kind, uint32_t level_of_detail, bool is_still, const c_draw_instances& instances,
                           const c_draw_placement& at, const c_draw_style& style = {});

    void add_shadow_caster(const c_draw_range& range, const c_draw_placement& at, bool cull_front = false,
                           bool rain_only = false);
    void add_extra_shadow_caster(const c_draw_range& range, const c_draw_placement& at, bool cull_front = false);
    void add_foliage_shadow_caster(uint32_t kind, uint32_t level_of_detail_bias, const c_draw_instances& instances,
                                   const c_draw_placement& at);
    void add_skinned_shadow_caster(const c_draw_range& range, const c_draw_placement& at,
                                   std::span<const mm_mat4> bones, bool rain_only);
    void add_water_exclusion_volume(const c_draw_range& range, const c_draw_placement& at);
    void add_water_exclusion_volume_stencil(const c_draw_range& range, const c_draw_placement& at);
    void add_water_volume(const c_draw_range& range, const c_draw_placement& at, float water_level);
    void add_ocean_patch(const c_geometry_handle& geometry, const mm_mat4d& transform, const mm_aabb& bounds,
                         uint32_t level);

    void add_additive_textured_item(const c_texture_handle& texture, const c_geometry_handle& geometry,
                                    const mm_mat4d& transform, const mm_vec3& color);
    void add_textured_additive_item(const c_texture_handle& texture, const c_geometry_handle& geometry,
                                    const mm_mat4d& transform, const mm_vec3& color);
    void add_smoke_item(const c_geometry_handle& geometry, const mm_mat4d& previous_transform,
                        const mm_mat4d& transform, mm_color8 color);
    void add_weather_particles(const c_draw_range& range, const mm_mat4d& transform, float color_mix);
    void add_dark_weather_particles(const c_draw_range& range, const mm_mat4d& transform);
    void add_rain_splashes(const c_draw_range& range, const mm_mat4d& transform);
    void add_foam_particles(const c_draw_range& range, const mm_mat4d& transform);
    void add_spray_particles(const c_draw_range& range, const mm_mat4d& transform);
    void add_smoke_particles(const c_draw_range& range, const mm_mat4d& transform);
    void add_fire_particles(const c_draw_range& range, const mm_mat4d& transform);
    void add_flare_particles(const c_draw_range& range, const mm_mat4d& transform);
    void add_bubble_particles(const c_draw_range& range, const mm_mat4d& transform, mm_color8 color);
    void add_wind_particles(const c_texture_handle& texture, const c_draw_range& range);
    void add_stars(const c_geometry_handle& geometry, const mm_mat4d& transform, float opacity);
    // These take a record whose positions and transforms they fill in, shifted into render space.
    void add_monitor(const mm_mat4d& transform, const mm_mat4d& previous_transform, c_draw_monitor monitor);
    void add_omni_light(const mm_vec3d& position, const mm_vec3d& previous_position, c_draw_omni_light light);
    void add_spot_light(const c_draw_placement& at, c_draw_spot_light light);
    void add_tornado(const mm_vec3d& base, const mm_vec3d& top, const mm_aabb& bounds, c_draw_tornado tornado);
    void add_ash_cloud(const mm_mat4d& transform, const mm_aabb& bounds, const mm_aabb& height_map_bounds,
                       c_draw_ash_cloud cloud);

    void add_monitor_source(const c_vehicle_logic_data_video& source) { monitor_sources.push_back(source); }
    void add_tube_light(const mm_mat4d& transform, const mm_vec3& color, float length, float radius);
    void add_heat_source(float radius, const mm_vec3d& position);
    void add_shockwave(float radius, const mm_vec3d& center, const mm_vec3d& previous_center, float intensity);

    mm_vec3d render_offset; // Render space is world space plus this.

    // ---- Lists ----

    mm_ring_queue<c_draw_list_item> sky_items;
    mm_ring_queue<c_draw_particle_batch> foam_particles, spray_particles, smoke_particles, bubble_particles,
        fire_particles, flare_particles;
    mm_ring_queue<c_draw_weather_particles> weather_particles, rain_splashes;
    mm_ring_queue<c_draw_foliage_batch> foliage_batches, foliage_batches_still;
    mm_ring_queue<c_draw_list_item> opaque_items, opaque_items_late, damaged_items, vertex_animated_items;
    mm_ring_queue<c_draw_dither_item> dither_items;
    mm_ring_queue<c_draw_clip_item> clip_items, glass_clip_items, additive_clip_items;
    mm_ring_queue<c_draw_skinned_item> skinned_items, additive_skinned_items, glass_skinned_items;
    mm_ring_queue<c_draw_list_item> glass_items, additive_items, lava_items;
    mm_ring_queue<c_draw_textured_item> textured_blended_items, additive_textured_items, textured_additive_items;
    mm_ring_queue<c_draw_caster> shadow_casters, extra_shadow_casters;
    mm_ring_queue<c_draw_instanced_caster> instanced_shadow_casters;
    mm_ring_queue<c_draw_foliage_caster> foliage_shadow_casters;
    mm_ring_queue<c_draw_skinned_caster> skinned_shadow_casters;
    mm_ring_queue<c_draw_caster> water_exclusion_volumes, water_exclusion_volumes_stencil;
    mm_ring_queue<c_draw_caster> water_volumes; // The water level is the top of the bounds.
    mm_ring_queue<c_draw_ocean_patch> ocean_patches;
    mm_ring_queue<c_draw_wind_particles> wind_particles;
    mm_ring_queue<c_draw_stars> star_items;
    mm_ring_queue<c_draw_monitor> monitor_items;
    mm_ring_queue<c_draw_shockwave> shockwaves;
    mm_ring_queue<c_draw_tornado> tornadoes;
    mm_ring_queue<c_draw_ash_cloud> ash_clouds;
    mm_ring_queue<c_draw_fish> fish_items, fish_items_glow;
    mm_ring_queue<c_draw_smoke_item> smoke_items;
    mm_ring_queue<c_draw_omni_light> omni_lights;
    mm_ring_queue<c_draw_spot_light> spot_lights;
    mm_ring_queue<c_draw_tube_light> tube_lights;
    mm_ring_queue<c_draw_heat_source> heat_sources;
    mm_ring_queue<c_vehicle_logic_data_video> monitor_sources; // One for each monitor item.

    c_camera_parameters camera_parameters;

    // ---- Settings. Colors of three floats are linear ----

    uint32_t flags = 0; // e_render_flag
    mm_vec3 sky_color_zenith, sky_color_horizon, light_color;
    float light_intensity = 1;
    float particle_light_boost = 0;
    mm_vec3 underwater_color;
    float fog_density = 0.0005f; // per meter
    float water_fog_density = 0.15f;
    float beam_fog_density = 0;
    float haze = 0, cloud_cover = 0; // 0 to 1; fog and clouds hide the sun, the moon and the stars
    float wind_intensity = 0;
    mm_vec3 wind_extra;
    uint32_t wind_particle_count = 240;
    float ash_density = 0;
    mm_vec3 ash_color;
    mm_vec3 wave_origin;
    float wave_magnitude = 0;
    uint32_t whirlpool_factor = 0;
    mm_color8 ambient_color_low = {255, 255, 255, 255}, ambient_color_high = {255, 255, 255, 255};
    mm_vec3 editor_sky_horizon, editor_sky_zenith;
    mm_mat3 sun_orientation, rain_orientation; // The z axis is the direction of the light or the rain.
    mm_vec3 glint_direction = {0, 1, 0};       // Towards the sun or the moon, which water mirrors.
    mm_vec3 glint_color;
    float rain_area_size = 75; // meters
    uint32_t frame_counter = 0, tick_counter = 0;
    const mm_resource_target* output = nullptr; // Null is the window.
    float water_height_previous = 0, water_height_current = 0;
    bool view_switch_3 = false;
    bool camera_underwater = false;
    bool undersurface = false; // The view is below the ocean's surface.
    bool editor_view = false, editor_world_visible = false;
    bool foam_paused = false;
    c_texture_handle wave_height_texture, oil_spill_texture_a, oil_spill_texture_b;
    float oil_spill_blend = 0;
    c_tonemap_settings tonemap;
    float interpolation = 1; // From the previous transforms (0) to the current ones (1).
    bool aspect_override_on = false;
    float aspect_override = 1;
    mm_aabb view_bounds; // Of a secondary view.
    uint32_t cull_tested = 0, cull_visible = 0;
    float draw_distance = 8000; // meters
    mm_aabb heat_box;           // Around the visible lava and heat sources.
    bool heat_box_valid = false;
    struct
    {
        mm_vec2 normal_a, normal_b;
        float blend_factor = 0;
    } foliage_wind;
};
