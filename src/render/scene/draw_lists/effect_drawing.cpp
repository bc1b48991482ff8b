// Draws projectiles, particles, precipitation, disasters, fires and their lights.
#include "environment/drawing/environment_resources.h"
#include "environment/hazards/fire_source.h"
#include "environment/hazards/flares_and_lights.h"
#include "environment/hazards/meteors.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "environment/particles/particle_groups.h"
#include "environment/particles/particle_manager.h"
#include "environment/particles/particle_records.h"
#include "environment/sky/scene_lightning.h"
#include "environment/sky/scene_weather_particles.h"
#include "environment/weather/scene_weather.h"
#include "foundation/math/grid_noise.h"
#include "render/scene/draw_lists/world_build.h"
#include "scene/world_clock.h"
#include "tiles/tile_grid.h"
#include "tiles/volcano_manager.h"
#include "world_objects/weapons/explosions.h"
#include "world_objects/weapons/projectiles.h"

namespace
{
// Returns the flight of one tick, with z along the velocity (m/s).
c_draw_placement get_flight_placement(const mm_vec3d& position, const mm_vec3d& velocity, double half_size)
{
    mm_mat4d previous = make_translation(position);
    mat4d_set_rotation_z_to_direction(previous, vec3_normalized(vec3_init_from_vec3d(velocity)));
    mm_mat4d transform = previous;
    mat4d_get_translation(transform) += velocity / ticks_per_second;
    return {transform, previous, make_cube_around(position, half_size)};
}

void scale_placement(c_draw_placement& at, const mm_mat4d& scaling)
{
    at.transform = at.transform * scaling;
    at.previous_transform = at.previous_transform * scaling;
}

void draw_exhaust_glow(const c_world_build& build, const c_particle_exhaust_glow& glow)
{
    const mm_vec3& forward = build.view.rotation.columns[2];
    const float brightness = 1 - std::fabs(vec3_dot(glow.axis, forward)); // It fades when seen end-on.
    if (!(brightness > 0.002f))
        return;
    const mm_vec3 side = vec3_normalized(vec3_cross(forward, glow.axis));
    mm_mat4d transform = make_translation(glow.position);
    mat4d_set_rotation_scaled(transform, glow.size, {{side, glow.axis, vec3_cross(side, glow.axis)}});
    build.set.add_textured_additive_item(build.resources.jet_texture.get(), build.resources.billboard_quad.get(),
                                         transform, {brightness, brightness, brightness});
}

struct precipitation_vertex
{
    mm_vec3 position, normal;
};

// Uploads a pool. Each particle is a ring of four vertices, spanned by two unit vectors, and a vertex for each tip.
void send_precipitation(const c_world_build& build, uint32_t index, float radius, const mm_vec3& a, const mm_vec3& b,
                        std::span<const mm_vec3> tips)
{
    constexpr float min_radius = 0.0006f; // Per meter of distance: half a pixel, or the particle would vanish.
    constexpr float full_size_from = 3;   // Meters: closer to the eye it would be a large square.
    const c_scene_weather_particles::pool& pool = build.scene.weather_particles->pools[index];
    mm_geometry_data<precipitation_vertex> data(pool.active_count * static_cast<uint32_t>(4 + tips.size()), 0);
    precipitation_vertex* next = data.get_vertices();
    for (uint32_t i = 0; i < pool.active_count; ++i)
    {
        const mm_vec3 position = vec3_init_from_vec3d(pool.particles[i].position - build.camera);
        const float distance = vec3_length(position);
        const float size = max(radius * min(distance / full_size_from, 1.0f), distance * min_radius);
        for (const mm_vec3& offset : {a * size, b * size, a * -size, b * -size})
            *next++ = {position + offset, {0, 1, 0}};
        for (const mm_vec3& tip : tips)
            *next++ = {position + tip, {0, 1, 0}};
    }
    build.deferred.update_object_geometry_vertices(build.environment.weather_pools[index].get(), data);
}

void draw_explosions(const c_world_build& build)
{
    const float daylight = 1 - (std::cos(2 * pi * build.scene.clock->get_day_fraction()) + 1) / 3;
    for (const c_explosion_record& explosion : build.scene.explosions->records)
    {
        const float ticks = explosion.age * ticks_per_second;
        build.set.add_heat_source(ticks * explosion.magnitude * 0.1f,
                                  explosion.position + mm_vec3d{0, (1 - ticks / c_explosion_record::lifetime) * 35, 0});
        if (explosion.intensity > 0)
            build.set.add_shockwave(explosion.radius, explosion.position, explosion.position,
                                    explosion.intensity * daylight);
    }
}

void draw_volcano(const c_world_build& build, const c_volcano_manager::volcano& volcano)
{
    if (volcano.is_erupting)
    {
        const mm_vec3d center = mat4d_get_translation(get_tile_transform(volcano.tile));
        const mm_vec3d half = {volcano.heightmap_size.x / 2, 0, volcano.heightmap_size.z / 2}, reach = {0, 256, 0};
        c_draw_ash_cloud cloud;
        cloud.geometry = build.resources.ash_dome.get_first_piece().geometry;
        cloud.height_map = volcano.heightmap_texture.get();
        cloud.previous_animation = volcano.eruption_anim_prev;
        cloud.animation = volcano.eruption_anim_next;
        cloud.volcano_height = volcano.heightmap_size.y;
        cloud.eruption_radius = volcano.eruption_radius;
        const double spread = max(volcano.eruption_radius * volcano.eruption_anim_next, 1.0f);
        const mm_mat4d dome = make_scaling(spread, min(spread, reach.y), spread); // The mesh has a radius of 1.
        build.set.add_ash_cloud(make_translation(volcano.position) * dome,
                                {center - half - reach, center + half + reach},
                                {center - half, center + half + mm_vec3d{0, volcano.heightmap_size.y, 0}}, cloud);
    }
    build.add_light(volcano.position, volcano.position, {1000, 200, 0}, 2 * volcano.radius).render_halo = false;
}

void draw_tornadoes(const c_world_build& build)
{
    const c_scene_weather& weather = *build.scene.weather;
    if (!build.is_frozen)
        build.environment.send(weather, build.particle_view);
    for (uint32_t i = 0; i < weather.tornadoes.size(); ++i)
    {
        const c_weather_tornado& tornado = weather.tornadoes[i];
        const mm_aabb base = make_cube_around(tornado.base_pos, tornado.base_radius_outer);
        const mm_aabb top = make_cube_around(tornado.top_pos, tornado.base_radius_outer);
        c_draw_tornado funnel;
        funnel.geometry = build.resources.tornado_funnel.get();
        funnel.base_radius = tornado.base_radius_outer;
        funnel.color = {180, 180, 180, 255};
        funnel.active_factor = tornado.active_factor;
        build.set.add_tornado(tornado.base_pos, tornado.top_pos,
                              {vec3d_min(base.min, top.min), vec3d_max(base.max, top.max)}, funnel);
        if (i < build.environment.tornadoes.size())
            with_quads(build.environment.tornadoes[i],
                       [&](const c_draw_range& range) { build.set.add_spray_particles(range, {}); });
    }
}

void draw_flare_light(const c_world_build& build, const c_scene_flare& flare)
{
    const c_particle_effect_flare* const effect = flare.effect.get_effect();
    if (!effect || (flare.state != c_scene_flare::e_state::igniting && flare.state != c_scene_flare::e_state::burning))
        return;
    const bool is_faint = flare.is_infrared && !build.has_night_vision;
    const float strength = effect->intensity * (is_faint ? 0.1f : 1);
    c_draw_omni_light& light = build.add_light(flare.position, build.get_previous(&flare, flare.position),
                                               effect->light_color_smoothed * (strength * build.light_gain),
                                               effect->light_radius_smoothed * strength);
    light.has_flare = !is_faint && !flare.is_smoke;
    light.crowd = flare.is_smoke ? e_light_crowd::smoking_flares : e_light_crowd::flares;
}
} // namespace

void draw_placement_preview(const c_world_build& build)
{
    const c_bomb_preview& preview = build.scene.projectiles->bomb_preview;
    if (build.set.editor_view || !preview.is_shown)
        return;
    build.set.add_sorted_mesh_instance(
        build.camera, {build.resources.item_meshes[c_item_data::inventory_equipment_c4].get_first_piece().geometry},
        {preview.transform, preview.previous_transform,
         make_cube_around(mat4d_get_translation(preview.transform), 0.25)},
        {.light_factor = 0.25f, .color_1 = {32, 255, 32, 255}, .is_force_color = true});
}

void draw_projectiles(const c_world_build& build)
{
    const c_render_resource_set& resources = build.resources;
    for (const c_projectile& projectile : build.scene.projectiles->projectiles)
    {
        const bool is_rocket = is_rocket_type(projectile.type),
                   is_solid = is_rocket || projectile.type == projectile_spear;
        const double length = vec3d_length(projectile.velocity) / ticks_per_second;
        c_draw_placement at =
            get_flight_placement(projectile.position, projectile.velocity, is_solid ? length + 0.5 : length);
        if (projectile.age == 0)
            at.previous_transform = at.transform;
        if (is_solid)
        {
            build.set.add_mesh_instance(
                {(is_rocket ? resources.rocket : resources.speargun_projectile).get_first_piece().geometry}, at);
            if (is_rocket)
                build.add_light(mat4d_get_translation(at.transform), mat4d_get_translation(at.previous_transform),
                                {24, 22, 16}, 1);
            continue;
        }
        // Distant tracers are enlarged so that they stay visible.
        const double growth = 1 + std::log(1 + 0.002 * vec3d_distance(build.camera, projectile.position));
        const double width = projectile_types[projectile.type].size * growth;
        scale_placement(at, make_scaling(width, width, length * growth));
        build.set.add_sorted_mesh_instance(build.camera, {resources.tracer.get_first_piece().geometry}, at,
                                           {.color_1 = {255, 200, 0, 255}});
    }
}

void draw_meteors(const c_world_build& build)
{
    constexpr mm_vec3 color = {1, 0.8f, 0.4f};
    for (const c_scene_meteor& meteor : build.scene.env_data->meteors)
    {
        const float flicker =
            gradient_noise_2d_at({8, 8}, static_cast<int32_t>(build.set.frame_counter % 4096), 1) * 0.125f;
        const auto fade = static_cast<float>(inverse_lerp_clamped(meteor.pos.y, 1000.0, 10000.0));
        c_draw_placement at = get_flight_placement(meteor.pos, meteor.vel, meteor.scale);
        scale_placement(at, make_scaling(meteor.scale));
        build.set.add_sorted_mesh_instance(
            build.camera, {build.resources.meteor_additive.get_first_piece().geometry}, at,
            {.color_1 = color8_from_vec3(color), .opacity = (1 + flicker) * 10 * (1 - fade), .is_force_color = true});
        build.add_light(mat4d_get_translation(at.transform), meteor.pos, color * 20, meteor.scale * 100);
    }
}

void draw_particle_systems(const c_world_build& build)
{
    c_draw_list_set& set = build.set;
    const c_scene& scene = build.scene;
    c_environment_resources& buffers = build.environment;
    if (!build.is_frozen)
        buffers.send(*scene.particle_groups, build.particle_view, build.particle_tint);
    for (size_t i = 0; i < min<size_t>(scene.particle_groups->groups.size(), buffers.groups.size()); ++i)
    {
        if (!scene.particles->particles_suppressed)
            with_quads(buffers.groups[i].splash_geometry,
                       [&](const c_draw_range& range) { set.add_spray_particles(range, {}); });
        with_quads(buffers.groups[i].droplet_geometry,
                   [&](const c_draw_range& range) {
                       set.add_bubble_particles(range, {}, {255, 255, 255, 255});
                   });
    }
    if (set.camera_underwater)
    {
        if (!build.is_frozen)
            buffers.send(*scene.ambient_field, build.camera, build.particle_view);
        with_quads(buffers.ambient,
                   [&](const c_draw_range& range) {
                       set.add_bubble_particles(range, make_translation(buffers.ambient_origin), {30, 52, 58, 255});
                   });
    }
    for (const mm_shared_ptr<c_particle_light_flash>& flash : scene.particles->light_flashes)
    {
        if (flash->minor && !build.has_night_vision)
            continue;
        const float strength =
            static_cast<float>(flash->ticks_left) / static_cast<float>(max(flash->ticks_total, 1u)) * build.light_gain;
        build.add_light(flash->position, build.get_previous(flash.get(), flash->position), flash->color * strength,
                        flash->radius * strength);
    }
    for (const mm_shared_ptr<c_particle_exhaust_glow>& glow : scene.particles->exhaust_glows)
        draw_exhaust_glow(build, *glow);
}

void draw_precipitation(const c_world_build& build)
{
    // The vertices are relative to the camera, since a drop is thinner than a float's step far from the origin. A
    // second view would overwrite them, so it gets no precipitation.
    if (build.is_frozen || build.set.camera_underwater)
        return;
    constexpr float drop_radius = 0.006f, drop_half_length = 0.2f, flake_radius = 0.025f;
    const c_scene_weather_particles& weather = *build.scene.weather_particles;
    const mm_mat3& rain = build.set.rain_orientation;
    const mm_vec3 drop_tips[] = {rain.columns[2] * -drop_half_length, rain.columns[2] * drop_half_length};
    const mm_mat4d at_camera = make_translation(build.camera);
    for (uint32_t i = 0; i < std::size(weather.pools); ++i)
    {
        const c_draw_range range = {build.environment.weather_pools[i].get(), 0,
                                    weather.pools[i].active_count * (i == 0 ? 24 : 6)};
        if (range.index_count == 0)
            continue;
        if (i == 0)
            send_precipitation(build, i, drop_radius, rain.columns[0], rain.columns[1], drop_tips);
        else
            send_precipitation(build, i, flake_radius, build.particle_view.a, build.particle_view.b, {});
        if (i == 2)
            build.set.add_dark_weather_particles(range, at_camera);
        else
            build.set.add_weather_particles(range, at_camera, static_cast<float>(i));
    }
    build.environment.send(weather, build.particle_view);
    with_quads(build.environment.bursts, [&](const c_draw_range& range) { build.set.add_rain_splashes(range, {}); });
}

void draw_disasters(const c_world_build& build)
{
    draw_explosions(build);
    for (const std::unique_ptr<c_volcano_manager::volcano>& volcano : build.scene.volcano_manager->volcanoes)
        draw_volcano(build, *volcano);
    draw_tornadoes(build);
}

void draw_fires_and_flares(const c_world_build& build)
{
    c_draw_list_set& set = build.set;
    const c_scene& scene = build.scene;
    c_environment_resources& environment = build.environment;
    if (!build.is_frozen)
    {
        environment.send(*scene.particles, build.particle_view);
        environment.send(*scene.water_trails, build.particle_view, build.particle_tint, /*width factor*/ 1);
    }
    const c_particle_draw_buffers& buffers = environment.particles;
    for (const auto* fire : {&buffers.fire, &buffers.forest_fire})
        with_quads(*fire, [&](const c_draw_range& range) { set.add_fire_particles(range, {}); });
    for (const auto* sprites : {&buffers.flare, &buffers.sprites})
        with_quads(*sprites, [&](const c_draw_range& range) { set.add_flare_particles(range, {}); });
    with_quads(
        buffers.sparks,
        [&](const c_draw_range& range) {
            set.add_sorted_mesh_instance(build.camera, range, {{}, {}, make_cube_around(build.camera, 10000)}, {});
        });
    with_quads(environment.water_trails, [&](const c_draw_range& range) { set.add_smoke_particles(range, {}); });

    for (const mm_shared_ptr<c_scene_fire_source>& fire : scene.env_data->fire_sources)
        if (fire->magnitude > 0)
            build.add_light(fire->position, fire->position, mm_vec3{20, 4, 0} * build.light_gain,
                            fire->size * fire->magnitude * 10);
    for (const mm_shared_ptr<c_scene_flare>& flare : scene.flares_and_lights->flares)
        draw_flare_light(build, *flare);
    for (const mm_shared_ptr<c_scene_light>& light : scene.flares_and_lights->lights)
        build
            .add_light(light->position, build.get_previous(light.get(), light->position),
                       light->color * (5 * light->intensity), 15 * light->intensity)
            .crowd = e_light_crowd::glow_sticks;

    if (set.wind_intensity > 0)
        set.add_wind_particles(environment.wind_streak_texture.get(),
                               {environment.wind_particles.geometry.get(), 0, environment.wind_particles.capacity * 6});
}

void draw_lightning(const c_world_build& build)
{
    const c_scene_lightning& lightning = *build.scene.lightning;
    const auto& light = lightning.light;
    if (!light.is_on)
        return;
    build.add_light(light.position, light.position, light.color * build.flash, light.range * build.flash).fog_density =
        0.0009f;
    if (!lightning.is_visible() || lightning.bolt_mesh_index >= build.environment.lightning_bolts.size())
        return;
    mm_mat4d transform = make_translation(light.position);
    mat4d_set_rotation_scaled(transform, 12, lightning.bolt_rotation);
    build.add_glow(build.environment.lightning_bolts[lightning.bolt_mesh_index].get(), transform, transform,
                   {.is_force_color = true});
}
