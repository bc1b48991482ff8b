#include "render/scene/draw_lists/world_draw_lists.h"

#include "environment/hazards/scene_emitter_registry.h"
#include "environment/ocean/scene_ocean.h"
#include "environment/oil/scene_oil_spill.h"
#include "environment/sky/scene_lightning.h"
#include "environment/sky/scene_sky.h"
#include "environment/sky/scene_weather_particles.h"
#include "environment/weather/scene_weather.h"
#include "render/scene/draw_lists/world_build.h"
#include "scene/sky_state.h"
#include "tiles/tile_streaming_manager.h"
#include "tiles/tree_manager.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

mm_vec3d c_world_build::get_previous(const void* object, const mm_vec3d& position) const
{
    return mat4d_get_translation(get_previous(object, make_translation(position)));
}

c_draw_omni_light& c_world_build::add_light(const mm_vec3d& position, const mm_vec3d& previous_position,
                                            const mm_vec3& color, float radius) const
{
    set.add_omni_light(position, previous_position,
                       {.color = color,
                        .radius = radius,
                        .fog_density = set.fog_density,
                        .water_fog_density = set.water_fog_density,
                        .render_halo = true});
    return set.omni_lights[set.omni_lights.size() - 1];
}

c_draw_omni_light& c_world_build::add_near_light(const mm_vec3d& position, const mm_vec3d& previous_position,
                                                 const mm_vec3& color, float radius) const
{
    const auto fog = static_cast<float>(inverse_lerp_clamped(vec3d_distance(camera, position), 1.0, 50.0));
    c_draw_omni_light& light = add_light(position, previous_position, color, radius);
    light.fog_density *= fog;
    light.water_fog_density *= fog;
    return light;
}

uint32_t c_world_build::get_blink_counter(const c_pseudo_object& object) const
{
    return (set.frame_counter + object.id) % 61;
}

void c_world_build::add_strobe_light(const c_item_data& item, const c_pseudo_object& owner, const c_draw_placement& at,
                                     const mm_vec3d& offset) const
{
    constexpr uint32_t flash_ticks = 10;
    const bool is_seen = item.item == c_item_data::inventory_equipment_strobe_light ||
                         (item.item == c_item_data::inventory_equipment_strobe_light_infrared && has_night_vision);
    const uint32_t tick = get_blink_counter(owner);
    if (!is_seen || !item.is_active || tick >= flash_ticks)
        return;
    const float strength = std::sin(pi * static_cast<float>(tick) / flash_ticks);
    add_near_light(at.transform * offset, at.previous_transform * offset, mm_vec3{24, 22, 16} * strength, 30 * strength)
        .crowd = e_light_crowd::strobe_lights;
}

void c_world_build::add_spot_light(const mm_mat4d& transform, const mm_mat4d& previous_transform,
                                   c_draw_spot_light light) const
{
    light.camera.transform = transform;
    mat4d_get_translation(light.camera.transform) += set.render_offset;
    light.camera.update(1);
    light.range = light.camera.far_distance;
    light.cone_angle = light.camera.field_of_view;
    light.direction = vec3_normalized(vec3_init_from_vec3d(transform.columns[2].xyz));
    if (!light.ies_texture.object)
        light.ies_texture = resources.ies_default.get();
    const mm_aabb bounds =
        light_cone_bounds(mat4d_get_translation(transform), light.direction, light.cone_angle, light.range);
    set.add_spot_light({transform, previous_transform, bounds}, std::move(light));
}

void c_world_build::add_glow(const c_resource_mesh& mesh, const mm_mat4d& transform, const mm_mat4d& previous_transform,
                             const c_draw_style& style) const
{
    const c_resource_submesh& piece = c_mesh_slot::get_first_piece(mesh);
    set.add_sorted_mesh_instance(camera, {piece.geometry},
                                 {transform, previous_transform, aabb_transform(transform, piece.bounds)}, style);
}

namespace
{
mm_color8 truncate_to_color(const mm_vec3& color)
{
    const auto channel = [](float value) { return static_cast<uint8_t>(clamped(value * 255, 0.0f, 255.0f)); };
    return {channel(color.x), channel(color.y), channel(color.z), 255};
}

// Returns the orientation of the directional light. At night it comes from the side opposite the sun. Clouds scatter
// it, so that most of it comes from above, and shadows are below what casts them.
mm_mat3 get_light_orientation(const mm_mat4d& sun, float cloud_cover)
{
    mm_mat3 orientation = mat4d_get_rotation(sun);
    if (orientation.columns[2].y > 0)
    {
        orientation.columns[1] = -orientation.columns[1];
        orientation.columns[2] = -orientation.columns[2];
    }
    const mm_vec3& axis = orientation.columns[0]; // around which the sun moves
    const mm_vec3 down = vec3_normalized(axis * axis.y - mm_vec3{0, 1, 0});
    orientation.columns[2] = vec3_normalized(vec3_lerp(orientation.columns[2], down, cloud_cover));
    orientation.columns[1] = vec3_cross(orientation.columns[2], axis);
    return orientation;
}

void copy_sky_settings(c_world_build& build)
{
    c_draw_list_set& set = build.set;
    const c_scene& scene = build.scene;
    const c_sky_state& sky = *scene.sky_state;
    const auto& lightning = scene.lightning->light;
    build.flash = build.is_world_view && lightning.is_on ? lightning.intensity_factor : 0;
    build.sky_gain = (1 - build.flash) * build.light_gain;
    constexpr uint8_t water_opacity = 120;  // Spray shows what is behind it, such as the fire.
    const mm_vec3& horizon = sky.colors[1]; // Water in the air takes on its hue, but not its brightness.
    const float brightest = max(max(horizon.x, horizon.y), max(horizon.z, 0.001f));
    const float coolness = horizon.z / brightest; // A low sun already colors it by its light.
    build.particle_tint = truncate_to_color(vec3_lerp({1, 1, 1}, horizon / brightest, 0.6f * coolness));
    build.particle_tint.a = water_opacity;

    set.particle_light_boost = build.flash;
    set.editor_sky_horizon = gamma_to_linear(118 / 255.0f, 188 / 255.0f, 184 / 255.0f);
    set.editor_sky_zenith = gamma_to_linear(0, 69 / 255.0f, 153 / 255.0f);
    set.sky_color_zenith = sky.colors[0] * build.sky_gain;
    set.sky_color_horizon = sky.colors[1] * build.sky_gain;
    set.light_color = sky.colors[2] * build.sky_gain;
    set.light_intensity = build.sky_gain;
    set.underwater_color = sky.view_color * build.sky_gain;
    set.ambient_color_low =
        truncate_to_color((build.is_world_view ? set.sky_color_horizon : set.editor_sky_horizon) / 5);
    set.ambient_color_high =
        truncate_to_color((build.is_world_view ? set.sky_color_zenith : set.editor_sky_zenith) / 5);
    set.sun_orientation = get_light_orientation(sky.sun_transform, set.cloud_cover);
    // The light of the night comes from no disc in the sky, so water mirrors the moon then.
    const auto sun_height = static_cast<float>(sky.sun_transform.columns[2].xyz.y);
    const mm_mat4d& mirrored_disc = sun_height > 0 ? sky.sun_transform : sky.moon_transform;
    set.glint_direction = vec3_init_from_vec3d(mirrored_disc.columns[2].xyz);
    set.glint_color = set.light_color * (set.light_intensity * min(20 * std::abs(sun_height), 1.0f) *
                                         (1 - max(set.haze, set.cloud_cover)));
    set.ash_density = scene.env_data->sample_max_intensity(build.camera);
    set.ash_color = {0.02f, 0.02f, 0.02f};
}

void copy_weather_settings(const c_world_build& build)
{
    c_draw_list_set& set = build.set;
    const c_scene& scene = build.scene;
    const c_weather_look look = sample_weather_look(*scene.weather, build.camera);
    set.fog_density = set.beam_fog_density = look.fog_density;
    set.haze = clamped((look.fog_density - 0.00024f) / 0.01476f, 0.0f, 1.0f);
    // The sky of a wet day or night is overcast.
    set.cloud_cover = clamped(2 * scene.weather->sample(build.camera, /*include_tornadoes*/ false).rain, 0.0f, 1.0f);
    set.wind_intensity = look.wind_strength;
    set.wind_extra = {look.wind.x, 0, look.wind.y};
    const mm_vec3 fall = vec3_normalized(scene.weather_particles->wind * 0.5f + mm_vec3{0, -6.7f, 0});
    mat3_rotation_z_to_direction(set.rain_orientation, fall.x, fall.y, fall.z);
    set.rain_area_size = static_cast<float>(c_scene_weather_particles::cube_side);
    set.foliage_wind = {scene.trees->wind_previous, scene.trees->wind_target, scene.trees->wind_blend};

    const c_ocean_tsunami& wave = scene.ocean->tsunami;
    set.wave_origin = {wave.origin.x, 0, wave.origin.y};
    set.wave_magnitude = wave.magnitude;
    set.whirlpool_factor = wave.type == e_tsunami_type::whirlpool;
    set.frame_counter = scene.logic_step_count;
    set.tick_counter = scene.ocean->ocean_time - wave.base_time;
    set.wave_height_texture = scene.tiles->island_map_texture.get();
    set.oil_spill_texture_a = scene.oil_spill->get_handle_before();
    set.oil_spill_texture_b = scene.oil_spill->get_handle_after();
    set.oil_spill_blend = scene.oil_spill->get_progress();
}

void add_editor_lamp(const c_world_build& build)
{
    const c_pseudo_object* const player = build.scene.local_player;
    const mm_vec3d position = player && build.set.has_flag(render_flag_draw_local_character)
                                  ? player->get_position() + mm_vec3d{-0.6, -0.3, -1.5}
                                  : build.camera;
    c_draw_omni_light& lamp = build.add_light(position, position, {1, 1, 1}, 20);
    lamp.render_halo = lamp.has_distant_glow = false; // The lamp itself is in the wardrobe's view.
}

// Dims lights of one crowd that are close together to the brightness of a few, because a heap of them would hide
// everything around in white.
void dim_crowded_lights(c_draw_list_set& set)
{
    constexpr float max_bright = 3;
    std::vector<c_draw_omni_light*> lights;
    for (c_draw_omni_light& light : set.omni_lights)
        if (light.crowd != e_light_crowd::none)
            lights.push_back(&light);
    std::vector<float> counts; // around each light, where one at half its radius no longer counts
    for (const c_draw_omni_light* const light : lights)
    {
        float& count = counts.emplace_back(0.0f);
        for (const c_draw_omni_light* const other : lights)
            if (other->crowd == light->crowd)
                count += max(1 - 2 * vec3_distance(light->position, other->position) / max(light->radius, 0.01f), 0.0f);
    }
    for (size_t i = 0; i < lights.size(); ++i)
        lights[i]->color *= min(max_bright / counts[i], 1.0f);
}

void draw_pseudo_objects(const c_world_build& build)
{
    uint32_t character_count = 0;
    for (const std::unique_ptr<c_pseudo_object>& object : build.scene.dynamics->objects)
    {
        if (object->type == e_dynamic_object_type::character)
            draw_character(build, *object, character_count++);
        else if (build.is_world_view && object->live)
            draw_loose_object(build, *object);
    }
}

void draw_world(const c_world_build& build)
{
    draw_birds_and_fish(build);
    draw_projectiles(build);
    draw_meteors(build);
    draw_particle_systems(build);
    draw_sun_moon_and_stars(build);
    draw_clouds(build);
    draw_precipitation(build);
    draw_tiles(build);
    draw_trees(build);
    draw_minerals(build);
    draw_disasters(build);
    draw_fires_and_flares(build);
    if (build.set.has_flag(render_flag_draw_vehicles))
    {
        draw_ropes(build);
        draw_vehicles(build);
    }
    draw_lightning(build);
    draw_ocean_patches(build);
}
} // namespace

void build_world_draw_lists(c_resource_manager_deferred& deferred, c_scene& scene, const c_world_view& view,
                            const c_camera_parameters& camera, c_draw_list_set& set,
                            const c_render_resource_set& resources)
{
    mm_assert(scene.environment_resources);
    set.editor_view = view.editor_view;
    set.editor_world_visible = view.editor_world_visible;
    set.foam_paused = view.foam_paused;
    set.camera_underwater = view.camera_underwater;
    set.undersurface = view.undersurface;
    set.view_switch_3 = view.view_switch_3;
    set.draw_distance = view.far_distance;
    set.copy_view_record(camera);
    set.set_world_origin(view.position);

    c_world_build build = {deferred, scene, *scene.environment_resources, view, set, resources, *resources.cache};
    if (!build.is_frozen)
        build.cache.begin_frame();
    build.surface_offset = make_translation({0, view.undersurface ? 0.05 : -0.05, 0});
    copy_weather_settings(build);
    copy_sky_settings(build);

    if (!build.is_world_view)
        add_editor_lamp(build);
    draw_pseudo_objects(build);
    draw_placement_preview(build);
    if (build.is_world_view)
        draw_world(build);
    else if (view.editor_world_visible)
        draw_ocean_patches(build);
    draw_sky_dome(build);
    dim_crowded_lights(set);
    set.sort_by_distance();
}
