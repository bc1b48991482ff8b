// The operations that add records to a draw-list set.
#include <algorithm>

#include "foundation/math/values.h"
#include "render/scene/draw_list_set.h"

namespace
{
mm_mat4 to_render_space(const c_draw_list_set& set, mm_mat4d transform)
{
    mat4d_get_translation(transform) += set.render_offset;
    return mat4_init_from_mat4d(transform);
}

mm_vec3 to_render_space(const c_draw_list_set& set, const mm_vec3d& position)
{
    return vec3_init_from_vec3d(position + set.render_offset);
}

mm_aabb to_render_space(const c_draw_list_set& set, const mm_aabb& box)
{
    return {box.min + set.render_offset, box.max + set.render_offset};
}

mm_plane to_render_space(const c_draw_list_set& set, const mm_plane& plane)
{
    return {plane.distance + vec3d_dot(vec3d_init_from_vec3(plane.normal), set.render_offset), plane.normal};
}

template <class record> record& append_range(mm_ring_queue<record>& list, const c_draw_range& range)
{
    record& added = list.push_back(record());
    static_cast<c_draw_range&>(added) = range;
    return added;
}

// Appends a record that has a single transform.
template <class record>
record& append_batch(const c_draw_list_set& set, mm_ring_queue<record>& list, const c_draw_range& range,
                     const mm_mat4d& transform)
{
    record& added = append_range(list, range);
    added.transform = to_render_space(set, transform);
    return added;
}

template <class record>
record& append_placed(const c_draw_list_set& set, mm_ring_queue<record>& list, const c_draw_range& range,
                      const c_draw_placement& at)
{
    record& added = append_batch(set, list, range, at.transform);
    added.previous_transform = to_render_space(set, at.previous_transform);
    added.bounds = to_render_space(set, at.bounds);
    return added;
}

template <class record>
record& append_styled(const c_draw_list_set& set, mm_ring_queue<record>& list, const c_draw_range& range,
                      const c_draw_placement& at, const c_draw_style& style)
{
    record& added = append_placed(set, list, range, at);
    added.light_factor = style.light_factor;
    added.color_1 = style.color_1;
    added.color_2 = style.color_2;
    added.color_3 = style.color_3;
    added.opacity = style.opacity;
    added.is_preview = style.is_preview;
    added.is_force_color = style.is_force_color;
    added.is_disable_color_replace = style.is_disable_color_replace;
    added.cull_front = style.cull_front;
    added.polygon_offset = style.polygon_offset;
    return added;
}

template <class record>
record& append_sorted(const c_draw_list_set& set, mm_ring_queue<record>& list, const mm_vec3d& camera,
                      const c_draw_range& range, const c_draw_placement& at, const c_draw_style& style)
{
    record& added = append_styled(set, list, range, at, style);
    // The clamp also removes NaN, which has no place in the sort order.
    added.sort_key =
        static_cast<float>(clamped(vec3d_distance_squared(camera, mat4d_get_translation(at.transform)), 0.0, 1e38));
    return added;
}

void store_pose(c_draw_skinned_item& item, const c_draw_pose& pose)
{
    item.bones.assign(pose.bones.begin(), pose.bones.end());
    item.previous_bones.assign(pose.previous_bones.begin(), pose.previous_bones.end());
    item.bone_clip_index = pose.bone_clip_index;
    item.bone_clip_weight = pose.bone_clip_weight;
}

void store_fish(c_draw_fish& fish, float light_factor, float scale, float rate, float phase)
{
    fish.light_factor = light_factor;
    fish.animation_scale = scale;
    fish.animation_rate = rate;
    fish.time_phase_offset = phase;
}

void store_texture(c_draw_textured_item& item, const c_texture_handle& texture, const mm_vec3& color)
{
    item.previous_transform = item.transform;
    item.texture = texture;
    item.color = color;
}

constexpr uint32_t coarsest_foliage_level = 2;
} // namespace

void c_draw_list_set::set_world_origin(const mm_vec3d& camera)
{
    for (uint32_t axis = 0; axis < 3; ++axis)
        render_offset[axis] = 1000.0 * truncate_to_i32(std::floor(0.5 - camera[axis] / 1000));
}

void c_draw_list_set::sort_by_distance()
{
    for (mm_ring_queue<c_draw_list_item>* list : {&glass_items, &additive_items})
        std::sort(list->begin(), list->end(),
                  [](const c_draw_list_item& a, const c_draw_list_item& b) { return a.sort_key < b.sort_key; });
}

// ---- Meshes ----

void c_draw_list_set::add_mesh_instance(const c_draw_range& range, const c_draw_placement& at,
                                        const c_draw_style& style)
{
    append_styled(*this, opaque_items, range, at, style);
}

void c_draw_list_set::add_late_opaque_item(const c_draw_range& range, const c_draw_placement& at,
                                           const c_draw_style& style)
{
    c_draw_list_item& item = append_styled(*this, opaque_items_late, range, at, style);
    item.is_preview = item.is_force_color = item.polygon_offset = false;
}

void c_draw_list_set::add_dither_item(const c_draw_range& range, const c_draw_placement& at, const c_draw_style& style,
                                      float dither_opacity)
{
    append_styled(*this, dither_items, range, at, {.light_factor = style.light_factor, .color_1 = style.color_1})
        .dither_opacity = dither_opacity;
}

void c_draw_list_set::add_clip_item(const c_draw_range& range, const c_draw_placement& at, const c_draw_style& style,
                                    const mm_plane& plane)
{
    append_styled(*this, clip_items, range, at, style).clip_plane = to_render_space(*this, plane);
}

void c_draw_list_set::add_damaged_item(const c_draw_range& range, const c_draw_placement& at, bool cull_front)
{
    append_styled(*this, damaged_items, range, at, {.cull_front = cull_front, .polygon_offset = true});
}

void c_draw_list_set::add_vertex_animated_item(const c_draw_range& range, const c_draw_placement& at,
                                               const c_draw_style& style)
{
    append_styled(*this, vertex_animated_items, range, at, style).bounds = {};
}

void c_draw_list_set::add_sky_item(const c_draw_range& range, const c_draw_placement& at, const c_draw_style& style)
{
    append_styled(*this, sky_items, range, at, style).bounds = {};
}

void c_draw_list_set::add_glass_item(const mm_vec3d& camera, const c_draw_range& range, const c_draw_placement& at,
                                     const c_draw_style& style)
{
    append_sorted(*this, glass_items, camera, range, at, style);
}

void c_draw_list_set::add_sorted_mesh_instance(const mm_vec3d& camera, const c_draw_range& range,
                                               const c_draw_placement& at, const c_draw_style& style)
{
    append_sorted(*this, additive_items, camera, range, at, style);
}

void c_draw_list_set::add_lava_item(const mm_vec3d& camera, const c_draw_range& range, const c_draw_placement& at,
                                    const c_draw_style& style)
{
    c_draw_list_item& item = append_sorted(*this, lava_items, camera, range, at, style);
    item.cull_front = item.is_force_color = false;
}

void c_draw_list_set::add_glass_clip_item(const mm_vec3d& camera, const c_draw_range& range, const c_draw_placement& at,
                                          const c_draw_style& style, const mm_plane& plane)
{
    append_sorted(*this, glass_clip_items, camera, range, at, style).clip_plane = to_render_space(*this, plane);
}

void c_draw_list_set::add_additive_clip_item(const mm_vec3d& camera, const c_draw_range& range,
                                             const c_draw_placement& at, const c_draw_style& style,
                                             const mm_plane& plane)
{
    append_sorted(*this, additive_clip_items, camera, range, at, style).clip_plane = to_render_space(*this, plane);
}

void c_draw_list_set::add_skinned_item(const c_draw_range& range, const c_draw_placement& at, const c_draw_style& style,
                                       const c_draw_pose& pose)
{
    store_pose(append_styled(*this, skinned_items, range, at, style), pose);
}

void c_draw_list_set::add_skinned_glass_item(const mm_vec3d& camera, const c_draw_range& range,
                                             const c_draw_placement& at, const c_draw_style& style,
                                             const c_draw_pose& pose)
{
    store_pose(append_sorted(*this, glass_skinned_items, camera, range, at, style), pose);
}

void c_draw_list_set::add_additive_skinned_item(const c_draw_range& range, const c_draw_placement& at,
                                                const c_draw_style& style, const c_draw_pose& pose)
{
    c_draw_skinned_item& item = append_styled(*this, additive_skinned_items, range, at, style);
    item.bounds = {};
    store_pose(item, pose);
}

void c_draw_list_set::add_fish(const c_draw_range& range, const c_draw_placement& at, float light_factor,
                               float animation_scale, float animation_rate, float time_phase_offset)
{
    store_fish(append_placed(*this, fish_items, range, at), light_factor, animation_scale, animation_rate,
               time_phase_offset);
}

void c_draw_list_set::add_glowing_fish(const c_draw_range& range, const c_draw_placement& at, float light_factor,
                                       float animation_scale, float animation_rate, float time_phase_offset)
{
    store_fish(append_placed(*this, fish_items_glow, range, at), light_factor, animation_scale, animation_rate,
               time_phase_offset);
}

void c_draw_list_set::add_foliage_batch(uint32_t kind, uint32_t level_of_detail, bool is_still,
                                        const c_draw_instances& instances, const c_draw_placement& at,
                                        const c_draw_style& style)
{
    c_draw_foliage_batch& batch =
        append_styled(*this, is_still ? foliage_batches_still : foliage_batches, {}, at, style);
    static_cast<c_draw_instances&>(batch) = instances;
    batch.foliage_kind = kind;
    batch.level_of_detail = min(level_of_detail, coarsest_foliage_level);
}

// ---- Shadow casters and water ----

void c_draw_list_set::add_shadow_caster(const c_draw_range& range, const c_draw_placement& at, bool cull_front,
                                        bool rain_only)
{
    c_draw_caster& caster = append_placed(*this, shadow_casters, range, at);
    caster.cull_front = cull_front;
    caster.rain_only = rain_only;
}

void c_draw_list_set::add_extra_shadow_caster(const c_draw_range& range, const c_draw_placement& at, bool cull_front)
{
    append_placed(*this, extra_shadow_casters, range, at).cull_front = cull_front;
}

void c_draw_list_set::add_foliage_shadow_caster(uint32_t kind, uint32_t level_of_detail_bias,
                                                const c_draw_instances& instances, const c_draw_placement& at)
{
    c_draw_foliage_caster& caster = append_placed(*this, foliage_shadow_casters, {}, at);
    static_cast<c_draw_instances&>(caster) = instances;
    caster.foliage_kind = kind;
    caster.level_of_detail_bias = static_cast<int32_t>(min(level_of_detail_bias, coarsest_foliage_level));
}

void c_draw_list_set::add_skinned_shadow_caster(const c_draw_range& range, const c_draw_placement& at,
                                                std::span<const mm_mat4> bones, bool rain_only)
{
    c_draw_skinned_caster& caster = append_placed(*this, skinned_shadow_casters, range, at);
    caster.bones.assign(bones.begin(), bones.end());
    caster.rain_only = rain_only;
}

void c_draw_list_set::add_water_exclusion_volume(const c_draw_range& range, const c_draw_placement& at)
{
    append_placed(*this, water_exclusion_volumes, range, at);
}

void c_draw_list_set::add_water_exclusion_volume_stencil(const c_draw_range& range, const c_draw_placement& at)
{
    append_placed(*this, water_exclusion_volumes_stencil, range, at);
}

void c_draw_list_set::add_water_volume(const c_draw_range& range, const c_draw_placement& at, float water_level)
{
    append_placed(*this, water_volumes, range, at).bounds.max.y = water_level + render_offset.y;
}

void c_draw_list_set::add_ocean_patch(const c_geometry_handle& geometry, const mm_mat4d& transform,
                                      const mm_aabb& bounds, uint32_t level)
{
    c_draw_ocean_patch& patch = append_batch(*this, ocean_patches, {geometry}, transform);
    patch.bounds = to_render_space(*this, bounds);
    patch.level = level;
}

// ---- Effects ----

void c_draw_list_set::add_additive_textured_item(const c_texture_handle& texture, const c_geometry_handle& geometry,
                                                 const mm_mat4d& transform, const mm_vec3& color)
{
    store_texture(append_batch(*this, additive_textured_items, {geometry}, transform), texture, color);
}

void c_draw_list_set::add_textured_additive_item(const c_texture_handle& texture, const c_geometry_handle& geometry,
                                                 const mm_mat4d& transform, const mm_vec3& color)
{
    store_texture(append_batch(*this, textured_additive_items, {geometry}, transform), texture, color);
}

void c_draw_list_set::add_smoke_item(const c_geometry_handle& geometry, const mm_mat4d& previous_transform,
                                     const mm_mat4d& transform, mm_color8 color)
{
    c_draw_smoke_item& item = append_batch(*this, smoke_items, {geometry}, transform);
    item.previous_transform = to_render_space(*this, previous_transform);
    item.color = color;
}

void c_draw_list_set::add_weather_particles(const c_draw_range& range, const mm_mat4d& transform, float color_mix)
{
    append_batch(*this, weather_particles, range, transform).color_mix = color_mix;
}

void c_draw_list_set::add_dark_weather_particles(const c_draw_range& range, const mm_mat4d& transform)
{
    append_batch(*this, weather_particles, range, transform).dark = true;
}

void c_draw_list_set::add_rain_splashes(const c_draw_range& range, const mm_mat4d& transform)
{
    append_batch(*this, rain_splashes, range, transform);
}

void c_draw_list_set::add_foam_particles(const c_draw_range& range, const mm_mat4d& transform)
{
    append_batch(*this, foam_particles, range, transform);
}

void c_draw_list_set::add_spray_particles(const c_draw_range& range, const mm_mat4d& transform)
{
    append_batch(*this, spray_particles, range, transform);
}

void c_draw_list_set::add_smoke_particles(const c_draw_range& range, const mm_mat4d& transform)
{
    append_batch(*this, smoke_particles, range, transform);
}

void c_draw_list_set::add_fire_particles(const c_draw_range& range, const mm_mat4d& transform)
{
    append_batch(*this, fire_particles, range, transform);
}

void c_draw_list_set::add_flare_particles(const c_draw_range& range, const mm_mat4d& transform)
{
    append_batch(*this, flare_particles, range, transform);
}

void c_draw_list_set::add_bubble_particles(const c_draw_range& range, const mm_mat4d& transform, mm_color8 color)
{
    append_batch(*this, bubble_particles, range, transform).color = color;
}

void c_draw_list_set::add_wind_particles(const c_texture_handle& texture, const c_draw_range& range)
{
    append_range(wind_particles, range).texture = texture;
}

void c_draw_list_set::add_stars(const c_geometry_handle& geometry, const mm_mat4d& transform, float opacity)
{
    append_batch(*this, star_items, {geometry}, transform).opacity = opacity;
}

void c_draw_list_set::add_monitor(const mm_mat4d& transform, const mm_mat4d& previous_transform, c_draw_monitor monitor)
{
    monitor.transform = to_render_space(*this, transform);
    monitor.previous_transform = to_render_space(*this, previous_transform);
    monitor_items.push_back(std::move(monitor));
}

void c_draw_list_set::add_tornado(const mm_vec3d& base, const mm_vec3d& top, const mm_aabb& bounds,
                                  c_draw_tornado tornado)
{
    tornado.base_position = to_render_space(*this, base);
    tornado.top_position = to_render_space(*this, top);
    tornado.bounds = to_render_space(*this, bounds);
    tornadoes.push_back(std::move(tornado));
}

void c_draw_list_set::add_ash_cloud(const mm_mat4d& transform, const mm_aabb& bounds, const mm_aabb& height_map_bounds,
                                    c_draw_ash_cloud cloud)
{
    cloud.transform = to_render_space(*this, transform);
    cloud.bounds = to_render_space(*this, bounds);
    cloud.height_map_min = to_render_space(*this, height_map_bounds.min);
    cloud.height_map_max = to_render_space(*this, height_map_bounds.max);
    ash_clouds.push_back(std::move(cloud));
}

void c_draw_list_set::add_shockwave(float radius, const mm_vec3d& center, const mm_vec3d& previous_center,
                                    float intensity)
{
    shockwaves.push_back({to_render_space(*this, center), to_render_space(*this, previous_center), radius, intensity});
}

// ---- Lights ----

void c_draw_list_set::add_omni_light(const mm_vec3d& position, const mm_vec3d& previous_position,
                                     c_draw_omni_light light)
{
    light.position = to_render_space(*this, position);
    light.previous_position = to_render_space(*this, previous_position);
    omni_lights.push_back(light);
}

void c_draw_list_set::add_spot_light(const c_draw_placement& at, c_draw_spot_light light)
{
    light.transform = to_render_space(*this, at.transform);
    light.previous_transform = to_render_space(*this, at.previous_transform);
    light.bounds = to_render_space(*this, at.bounds);
    light.position = mat4_get_translation(light.transform);
    spot_lights.push_back(std::move(light));
}

void c_draw_list_set::add_tube_light(const mm_mat4d& transform, const mm_vec3& color, float length, float radius)
{
    const mm_mat4 placed = to_render_space(*this, transform);
    tube_lights.push_back({.end_a = placed * mm_vec3{0, 0, -length / 2},
                           .end_b = placed * mm_vec3{0, 0, length / 2},
                           .transform = placed,
                           .length = length,
                           .radius = radius,
                           .color = color});
}

void c_draw_list_set::add_heat_source(float radius, const mm_vec3d& position)
{
    heat_sources.push_back({.position = to_render_space(*this, position), .radius = radius});
}
