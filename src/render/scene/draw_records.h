// The records of a frame's draw lists. Positions, transforms and bounds are in render space unless noted.
//
// Records share their resource handles, so a frame stays valid when the world frees a resource. Passes skip a record
// whose handle holds no resource.
#pragma once

#include <vector>

#include "render/base/camera.h"
#include "render/base/resources/deferred_resources.h"

using c_geometry_handle = c_resource_handle<c_resource_object_geometry>;
using c_texture_handle = c_resource_handle<c_resource_object_texture>;
using c_target_handle = c_resource_handle<c_resource_object_target>;
using c_instance_buffer_handle = c_resource_handle<c_resource_object_instance_buffer>;

// Returns the handle's resource, or null.
template <class object_type> auto* get_handle_resource(const c_resource_handle<object_type>& handle)
{
    return handle.object ? handle.object->resource : nullptr;
}

struct c_draw_range
{
    c_geometry_handle geometry;
    uint32_t first_index = 0;
    uint32_t index_count = 0; // 0 draws all indices.
};

struct c_draw_record : c_draw_range
{
    mm_mat4 transform, previous_transform;
    mm_aabb bounds;
    bool visible = true; // Written by culling.
};

struct c_draw_list_item : c_draw_record
{
    void reset() { *this = {}; }

    float light_factor = 1; // 0 shows the color unlit.
    mm_color8 color_1 = {255, 255, 255, 255}, color_2 = {255, 255, 255, 255}, color_3 = {255, 255, 255, 255};
    bool is_preview = false;
    bool is_force_color = false;
    bool is_disable_color_replace = false;
    float sort_key = 0; // The squared distance from the camera.
    bool cull_front = false;
    bool polygon_offset = false;
    float opacity = 1;
    bool wireframe = false;
};

struct c_draw_dither_item : c_draw_list_item
{
    float dither_opacity = 1;
};

struct c_draw_clip_item : c_draw_list_item
{
    mm_plane clip_plane; // Points with dot(normal, p) >= distance are drawn.
};

struct c_draw_skinned_item : c_draw_list_item
{
    std::vector<mm_mat4> bones, previous_bones; // At most 64 each.
    int32_t bone_clip_index = -1;               // Hides what follows this bone by more than the weight.
    float bone_clip_weight = 0;
};

// Each instance is an mm_mat4, relative to the translation of the record's transform.
struct c_draw_instances
{
    c_instance_buffer_handle instance_buffer;
    uint32_t instance_offset = 0; // bytes
    uint32_t instance_count = 0;
};

struct c_draw_foliage_batch : c_draw_list_item, c_draw_instances
{
    uint32_t foliage_kind = 0;
    uint32_t level_of_detail = 0; // 0 to 2
};

struct c_draw_caster : c_draw_record
{
    bool cull_front = false;
    bool rain_only = false; // Casts only into the rain map.
};

struct c_draw_instanced_caster : c_draw_caster, c_draw_instances
{
};

struct c_draw_foliage_caster : c_draw_instanced_caster
{
    uint32_t foliage_kind = 0;
    int32_t level_of_detail_bias = 0; // At most 2.
};

struct c_draw_skinned_caster : c_draw_caster
{
    std::vector<mm_mat4> bones;
};

struct c_draw_fish : c_draw_record
{
    float light_factor = 1;
    float animation_scale = 1;
    float animation_rate = 0; // 0 is still.
    float time_phase_offset = 0;
};

struct c_draw_particle_batch : c_draw_range
{
    mm_mat4 transform;
    mm_aabb bounds;
    bool enabled = true;
    mm_color8 color = {255, 255, 255, 255};
};

struct c_draw_weather_particles : c_draw_range
{
    mm_mat4 transform;
    float color_mix = 0; // From the light's color to snow white.
    bool dark = false;
};

struct c_draw_ocean_patch : c_draw_range
{
    mm_mat4 transform;
    mm_aabb bounds;
    bool visible = true;
    uint32_t level = 0;
};

struct c_draw_textured_item : c_draw_range
{
    c_texture_handle texture;
    mm_mat4 transform, previous_transform;
    float opacity = 1;
    mm_vec3 color = {1, 1, 1};
};

struct c_draw_wind_particles : c_draw_range
{
    c_texture_handle texture;
};

struct c_draw_stars : c_draw_range
{
    mm_mat4 transform;
    float opacity = 1;
};

struct c_draw_smoke_item : c_draw_range
{
    mm_mat4 transform, previous_transform;
    mm_color8 color = {255, 255, 255, 255};
};

struct c_draw_monitor
{
    c_target_handle video, overlay;
    mm_mat4 transform, previous_transform;
    mm_mat4 screen_transform; // Places the quad from (-1, -1) to (1, 1) in the item.
    bool video_on = false;
    bool cull_front = false;
    float alpha = 1;
};

struct c_draw_shockwave
{
    mm_vec3 center, previous_center;
    float radius = 0;
    float intensity = 0;
    bool visible = true;
};

struct c_draw_tornado : c_draw_range
{
    mm_vec3 base_position, top_position;
    float base_radius = 0;
    mm_color8 color = {255, 255, 255, 255};
    float active_factor = 0;
    mm_aabb bounds;
    bool visible = true;
};

struct c_draw_ash_cloud : c_draw_range
{
    c_texture_handle height_map;
    mm_mat4 transform;
    mm_aabb bounds;
    bool visible = true;
    float previous_animation = 0, animation = 0;
    mm_vec3 height_map_min, height_map_max;
    float volcano_height = 0;
    float eruption_radius = 0;
};

enum class e_omni_light_kind : uint32_t
{
    positional,
    full_screen
};

// Lights that players can leave around in any number.
enum class e_light_crowd
{
    none,
    flares,
    smoking_flares,
    glow_sticks,
    strobe_lights
};

struct c_draw_omni_light
{
    e_omni_light_kind kind = e_omni_light_kind::positional;
    mm_vec3 position, previous_position;
    bool visible = true;
    mm_vec3 color;
    float radius = 0;
    float fog_density = 0, water_fog_density = 0;
    bool render_halo = false;
    bool has_flare = false;
    bool has_distant_glow = true; // A glow that keeps the lamp itself visible from afar.
    e_light_crowd crowd = e_light_crowd::none;
    float air_share = 1; // Dims the light in the air. Written by culling.
};

struct c_draw_tube_light
{
    mm_vec3 end_a, end_b;
    mm_mat4 transform; // The tube runs along z.
    bool visible = true;
    float length = 0, radius = 0;
    mm_vec3 color;
};

struct c_draw_spot_light
{
    mm_camera_perspective camera; // Gives the shadow map's field of view and depth range.
    mm_mat4 transform, previous_transform;
    mm_mat4 cone_transform; // Scales the cone mesh to the light's reach.
    mm_aabb bounds;
    bool visible = true;
    mm_vec3 position;
    float range = 0;
    float cone_angle = 0; // radians
    mm_vec3 direction, color;
    c_texture_handle ies_texture;
    uint32_t shadow_map = 0; // Index in the renderer. Written by culling.
    bool has_volume = false;
    float air_share = 1; // Dims the light in the air. Written by culling.
};

struct c_draw_heat_source
{
    mm_vec3 position;
    bool visible = true;
    float radius = 0;
};
