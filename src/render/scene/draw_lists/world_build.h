// The state of one build of the world's draw lists, shared by the files of this folder.
#pragma once

#include "foundation/math/transforms.h"
#include "foundation/math/values.h"
#include "render/scene/draw_lists/mesh_submission.h"
#include "render/scene/draw_lists/render_resource_set.h"
#include "render/scene/draw_lists/world_draw_cache.h"
#include "render/scene/draw_lists/world_draw_lists.h"
#include "scene/scene.h"

class c_environment_resources;
class c_pseudo_object;

struct c_world_build
{
    // Returns the object's transform in the previous frame, and remembers the current one.
    const mm_mat4d& get_previous(const void* object, const mm_mat4d& transform) const
    {
        return cache.advance(cache.transforms, object, transform);
    }
    mm_vec3d get_previous(const void* object, const mm_vec3d& position) const;

    // Adds a point light with a halo and the set's fog densities, and returns it for adjustments.
    c_draw_omni_light& add_light(const mm_vec3d& position, const mm_vec3d& previous_position, const mm_vec3& color,
                                 float radius) const;
    // Adds a light whose fog fades out near the camera, as that of a hand-held one must.
    c_draw_omni_light& add_near_light(const mm_vec3d& position, const mm_vec3d& previous_position, const mm_vec3& color,
                                      float radius) const;
    // Adds the flash of an active strobe light at `offset` in the item's frame. Ignores all other items.
    void add_strobe_light(const c_item_data& item, const c_pseudo_object& owner, const c_draw_placement& at,
                          const mm_vec3d& offset) const;
    // Adds a light that shines along the z axis. The record's camera gives the cone's angle and range.
    void add_spot_light(const mm_mat4d& transform, const mm_mat4d& previous_transform, c_draw_spot_light light) const;
    // Adds the first piece of a mesh as an additive item.
    void add_glow(const c_resource_mesh& mesh, const mm_mat4d& transform, const mm_mat4d& previous_transform,
                  const c_draw_style& style) const;
    uint32_t get_blink_counter(const c_pseudo_object& object) const; // 0 to 60, in ticks

    c_resource_manager_deferred& deferred;
    c_scene& scene;
    c_environment_resources& environment;
    const c_world_view& view;
    c_draw_list_set& set;
    const c_render_resource_set& resources;
    c_world_draw_cache& cache;

    const mm_vec3d camera = view.position;
    const c_particle_view particle_view = {view.rotation.columns[1], view.rotation.columns[0], camera};
    const bool is_world_view = set.has_flag(render_flag_world_view);
    const bool is_frozen = set.has_flag(render_flag_frozen_history);
    const bool has_night_vision = set.has_flag(render_flag_night_vision);
    const float light_gain = has_night_vision ? 10.0f : 1.0f;
    float flash = 0;              // of lightning, 0 to 1
    float sky_gain = 1;           // The light gain, dimmed by the flash.
    mm_color8 particle_tint = {}; // of water in the air
    mm_mat4d surface_offset = {}; // Moves foam and the sea slightly away from the camera.
};

inline mm_mat4d make_euler_transform(const mm_vec3d& position, const mm_vec3& angles)
{
    mm_mat4d transform = make_translation(position);
    mat4d_set_rotation_euler(transform, angles.x, angles.y, angles.z);
    return transform;
}

inline mm_aabb make_cube_around(const mm_vec3d& center, double half_side)
{
    const mm_vec3d extent = {half_side, half_side, half_side};
    return {center - extent, center + extent};
}

// Calls `add` with the range of the buffer's quads, unless it has none: an index count of 0 would draw the whole
// buffer.
template <class vertex_type, class function> void with_quads(const c_quad_buffer<vertex_type>& buffer, function add)
{
    if (buffer.count() > 0)
        add(c_draw_range{buffer.geometry.get(), 0, buffer.count() * 6});
}

// ---- The sections of the build ----

void draw_character(const c_world_build& build, c_pseudo_object& record, uint32_t ordinal);
// `right_hand` is the bone's world transform in this frame and the previous one.
void draw_character_items(const c_world_build& build, const c_pseudo_object& record, const c_draw_placement& body,
                          const mm_mat4& root, const c_draw_placement& right_hand);
// Draws the right hand and what it holds at a fixed place of a first-person player's view.
void draw_hand_in_view(const c_world_build& build, c_scene_object_character& character);
void draw_loose_object(const c_world_build& build, c_pseudo_object& record);
void draw_birds_and_fish(const c_world_build& build);
void draw_placement_preview(const c_world_build& build);
void draw_projectiles(const c_world_build& build);
void draw_meteors(const c_world_build& build);
void draw_particle_systems(const c_world_build& build);
void draw_sun_moon_and_stars(const c_world_build& build);
void draw_clouds(const c_world_build& build);
void draw_precipitation(const c_world_build& build);
void draw_tiles(const c_world_build& build);
void draw_trees(const c_world_build& build);
void draw_minerals(const c_world_build& build);
void draw_disasters(const c_world_build& build);
void draw_fires_and_flares(const c_world_build& build);
void draw_ropes(const c_world_build& build);
void draw_vehicles(const c_world_build& build);
void draw_lightning(const c_world_build& build);
void draw_sky_dome(const c_world_build& build);
void draw_ocean_patches(const c_world_build& build);
