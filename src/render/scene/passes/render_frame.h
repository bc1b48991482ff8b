// One frame of the renderer while it is drawn: its cameras and its passes. Only the passes include this header.
#pragma once

#include "render/base/opengl.h"
#include "render/base/render_state.h"
#include "render/base/resources/resource_target.h"
#include "render/scene/draw_list_set.h"
#include "render/scene/passes/view_cameras.h"
#include "render/scene/renderer.h"

class c_render_frame : mm_render_state
{
public:
    c_render_frame(c_renderer& renderer, const mm_platform& platform, const c_draw_list_set& set,
                   const c_frame_meshes& meshes, c_render_target_set& targets, const mm_camera_perspective& camera,
                   const mm_camera_perspective& previous_camera, const mm_camera_perspective& next_camera);

    void draw();

private:
    // ---- render_frame.cpp ----

    c_material_pass begin(e_material id, const mm_camera& camera) const
    {
        return {renderer.get_material(id), camera.view_projection};
    }
    // Sets the uniforms of common.glsl that describe the view, the sky and the air.
    void set_view(c_material_pass& pass) const;
    void set_gbuffer(c_material_pass& pass) const; // With set_view and the water depth.
    void set_motion(c_material_pass& pass) const;
    void set_transforms(c_material_pass& pass, const mm_mat4& previous, const mm_mat4& current) const;
    void set_bones(c_material_pass& pass, const c_draw_skinned_item& item) const;
    mm_mat4 interpolate(const mm_mat4& previous, const mm_mat4& current) const;
    const c_geometry_handle& get_foliage_mesh(uint32_t kind, int32_t level) const;
    static mm_mat4 place_sphere(const mm_vec3& center, float radius);
    static void cull_front(bool front) { set_cull_face(front ? e_face::front : e_face::back); }

    // ---- shadow_passes.cpp ----

    void draw_shadow_casters(const mm_camera& camera, const c_view_planes& planes, mm_vec2 static_offset,
                             mm_vec2 skinned_offset, int32_t level, bool is_rain_pass) const;
    void draw_rain_and_water_height_maps() const;
    void draw_shadow_maps() const;
    mm_camera_perspective make_spot_camera(const c_draw_spot_light& light) const;

    // ---- water_passes.cpp ----

    void set_waves(c_material_pass& pass) const;
    void set_water_height(c_material_pass& pass) const;
    void draw_ocean_patches(c_material_pass& pass, bool only_visible) const;
    void draw_foam() const;
    [[nodiscard]] bool draw_water_depth() const; // False if a debug stage ends the frame.
    [[nodiscard]] bool draw_water_volumes() const;
    void draw_water_surfaces() const;
    void draw_hull_water(c_material_pass& pass) const;

    // ---- surface_passes.cpp ----

    template <class record> void draw_item(c_material_pass& pass, const record& item, bool is_offset = false) const;
    template <class list> void draw_items(c_material_pass& pass, const list& items, bool is_offset = false) const;
    void draw_gbuffer() const;
    void draw_solid_surfaces() const;
    void draw_foliage(e_material id, const mm_ring_queue<c_draw_foliage_batch>& batches) const;
    void draw_fish(e_material id, const mm_ring_queue<c_draw_fish>& school) const;
    void draw_hazards() const;
    void draw_particles() const;
    void draw_batches(c_material_pass& pass, const mm_ring_queue<c_draw_particle_batch>& batches) const;
    void draw_textured(const mm_ring_queue<c_draw_textured_item>& items) const;
    void draw_additive_surfaces() const;
    void draw_monitors_and_glass() const;

    // ---- light_passes.cpp ----

    void draw_heat_map() const;
    void draw_directional_light() const;
    void draw_omni_lights(e_material id, e_omni_light_kind kind) const;
    void draw_spot_lights(e_material id) const;
    void draw_local_lights() const;
    void draw_light_flares() const;
    void draw_lens_flares() const;
    void draw_light_volumes() const;

    // ---- post_passes.cpp ----

    void bind_output() const;
    void draw_depth_pyramid(uint32_t depth_texture) const;
    void draw_ssao() const;
    void draw_filter(e_material id, const mm_resource_target& source) const; // Into the bound target.
    void blur_target(const mm_resource_target& target, const mm_resource_target& temporary, float radius,
                     bool is_depth_aware) const;
    void draw_post_processing() const;
    void draw_tonemap(const mm_resource_target& image) const;
    void draw_gbuffer_view() const;
    void draw_stencil_view() const;

    c_renderer& renderer;
    const mm_platform& platform;
    const c_draw_list_set& set;
    const c_frame_meshes& meshes;
    c_render_target_set& targets;
    const mm_camera& screen;
    const float aspect;
    const float time; // seconds
    mm_camera_perspective view;
    const mm_vec3d eye;
    const mm_mat4 previous_view_projection, next_view_projection;
    const mm_camera_orthographic sun, rain, water_height, heat;
    mm_mat4 clip_to_eye_offset; // From clip space to a position relative to the camera.
    c_shadow_cascade cascades[4];
};
