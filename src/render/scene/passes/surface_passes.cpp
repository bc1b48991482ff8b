// The G-buffer pass, and the blended surfaces that are drawn over the lit image.

#include <numbers>
#include <type_traits>

#include "foundation/math/values.h"
#include "render/scene/passes/render_frame.h"

// Returns an angle that completes a turn in `period` frames.
static float get_frame_phase(uint32_t frame, uint32_t period)
{
    return static_cast<float>(frame % period) / static_cast<float>(period) * 2 * pi;
}

// With `is_offset` the pass has its own polygon offset, and the item's flag is ignored.
template <class record> void c_render_frame::draw_item(c_material_pass& pass, const record& item, bool is_offset) const
{
    if (!item.visible)
        return;
    set_transforms(pass, item.previous_transform, item.transform);
    pass.set("light_factor", item.light_factor);
    pass.set("additive_factor", item.opacity);
    pass.set("override_color_1", item.color_1);
    pass.set("override_color_2", item.color_2);
    pass.set("override_color_3", item.color_3);
    pass.set("is_preview", item.is_preview);
    pass.set("is_force_color", item.is_force_color);
    pass.set("is_disable_color_replace", item.is_disable_color_replace);
    if constexpr (std::is_same_v<record, c_draw_dither_item>)
        pass.set("dither_opacity", item.dither_opacity);
    if constexpr (std::is_same_v<record, c_draw_clip_item>)
        pass.set("clip_plane", item.clip_plane);
    if constexpr (std::is_same_v<record, c_draw_skinned_item>)
        set_bones(pass, item);

    const bool needs_offset = item.polygon_offset && !is_offset;
    if (item.cull_front)
        cull_front(true);
    if (needs_offset)
    {
        set_polygon_offset_fill(true);
        set_polygon_offset(-1, -1);
    }
    pass.draw(item);
    if (item.wireframe)
    {
        pass.set("override_color_1", mm_color8{0, 0, 0, 255});
        pass.set("is_force_color", true);
        glPolygonMode(GL_FRONT_AND_BACK, GL_LINE);
        pass.draw(item);
        glPolygonMode(GL_FRONT_AND_BACK, GL_FILL);
    }
    if (needs_offset)
        set_polygon_offset_fill(false);
    if (item.cull_front)
        cull_front(false);
}

template <class list> void c_render_frame::draw_items(c_material_pass& pass, const list& items, bool is_offset) const
{
    set_motion(pass);
    for (const auto& item : items)
        draw_item(pass, item, is_offset);
}

void c_render_frame::draw_batches(c_material_pass& pass, const mm_ring_queue<c_draw_particle_batch>& batches) const
{
    set_motion(pass);
    for (const c_draw_particle_batch& batch : batches)
    {
        pass.set("mat_world", batch.transform);
        pass.set("override_color_1", batch.color);
        pass.draw(batch);
    }
}

void c_render_frame::draw_foliage(e_material id, const mm_ring_queue<c_draw_foliage_batch>& batches) const
{
    c_material_pass pass = begin(id, view);
    set_motion(pass);
    pass.set("time_phase", get_frame_phase(set.frame_counter, 600));
    pass.set("wind_intensity", set.wind_intensity);
    pass.set("wind_normal_a", set.foliage_wind.normal_a);
    pass.set("wind_normal_b", set.foliage_wind.normal_b);
    pass.set("wind_blend_factor", set.foliage_wind.blend_factor);
    for (const c_draw_foliage_batch& batch : batches)
    {
        if (!batch.visible)
            continue;
        pass.set("light_factor", batch.light_factor);
        pass.set("override_color_1", batch.color_1);
        pass.set("is_preview", batch.is_preview);
        pass.set("is_force_color", batch.is_force_color);
        pass.set("is_disable_color_replace", batch.is_disable_color_replace);
        cull_front(batch.cull_front);
        pass.draw_mesh_instanced({get_foliage_mesh(batch.foliage_kind, static_cast<int32_t>(batch.level_of_detail))},
                                 batch, mat4_get_translation(batch.transform));
    }
    cull_front(false);
}

void c_render_frame::draw_fish(e_material id, const mm_ring_queue<c_draw_fish>& school) const
{
    c_material_pass pass = begin(id, view);
    set_motion(pass);
    pass.set("light_phase", get_frame_phase(set.frame_counter, 120));
    for (const c_draw_fish& fish : school)
    {
        if (!fish.visible)
            continue;
        const float rate = fish.animation_rate;
        set_transforms(pass, fish.previous_transform, fish.transform);
        pass.set("light_factor", fish.light_factor);
        pass.set("animation_scale", fish.animation_scale);
        pass.set("time_phase",
                 rate > 0 ? std::fmod(static_cast<float>(set.frame_counter), 30 * rate) / 30 * rate * 2 * pi : 0.0f);
        pass.set("time_phase_offset", fish.time_phase_offset);
        pass.draw(fish);
    }
}

void c_render_frame::draw_solid_surfaces() const
{
    const auto draw_list = [&](e_material id, const auto& items, bool is_offset = false)
    {
        c_material_pass pass = begin(id, view);
        pass.set_texture("texture_noise0", renderer.fractal_noise[0]);
        draw_items(pass, items, is_offset);
    };
    draw_list(e_material::opaque, set.opaque_items);
    draw_foliage(e_material::foliage, set.foliage_batches);
    draw_foliage(e_material::foliage_still, set.foliage_batches_still);
    draw_list(e_material::opaque_dither, set.dither_items);
    draw_list(e_material::opaque_clip, set.clip_items);
    if (targets.ocean_foam_enabled)
    {
        // Foam gathers only around what has been drawn so far.
        targets.gbuffer->blit_to(targets.foam_depth_target, false, true, true);
        draw_depth_pyramid(targets.foam_depth_target->depth.gl_texture);
        set_depth(true, true);
        targets.gbuffer->bind();
    }
    draw_list(e_material::opaque, set.opaque_items_late);
    set_polygon_offset_fill(true);
    set_polygon_offset(-1, -1);
    draw_list(e_material::opaque_damaged, set.damaged_items, /*is_offset*/ true);
    set_polygon_offset_fill(false);
    draw_list(e_material::opaque_anim, set.skinned_items);
    draw_list(e_material::opaque_animated_vertices, set.vertex_animated_items);
}

void c_render_frame::draw_hazards() const
{
    set_cull_enabled(false);
    glColorMaski(2, GL_FALSE, GL_FALSE, GL_FALSE, GL_FALSE); // These programs write no velocity.
    for (const c_draw_ash_cloud& cloud : set.ash_clouds)
    {
        if (!cloud.visible)
            continue;
        c_material_pass pass = begin(e_material::volcanic_ash, view);
        pass.set_texture("texture_heightmap", get_handle_resource(cloud.height_map));
        pass.set_texture("texture_noise0", renderer.fractal_noise[0]);
        pass.set("mat_world", cloud.transform);
        pass.set("anim", std::lerp(cloud.previous_animation, cloud.animation, set.interpolation));
        pass.set("heightmap_min", cloud.height_map_min);
        pass.set("heightmap_max", cloud.height_map_max);
        pass.set("volcano_height", cloud.volcano_height);
        pass.set("eruption_radius", cloud.eruption_radius);
        pass.draw(cloud);
    }
    for (const c_draw_tornado& tornado : set.tornadoes)
    {
        if (!tornado.visible)
            continue;
        c_material_pass pass = begin(e_material::tornado, view);
        pass.set_texture("texture_noise0", renderer.fractal_noise[1]);
        pass.set("time", time);
        pass.set("tornado_base_pos", tornado.base_position);
        pass.set("tornado_top_pos", tornado.top_position);
        pass.set("tornado_base_radius", tornado.base_radius);
        pass.set("tornado_active_factor", tornado.active_factor);
        pass.set("color", tornado.color);
        pass.draw(tornado);
    }
    glColorMaski(2, GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
    set_cull_enabled(true);
}

void c_render_frame::draw_particles() const
{
    const auto draw_weather = [&](e_material id, const mm_ring_queue<c_draw_weather_particles>& records)
    {
        if (set.undersurface)
            return;
        c_material_pass pass = begin(id, view);
        set_motion(pass);
        pass.set("camera_position", eye);
        pass.set("mat_world_to_weather_camera", rain.view_projection);
        pass.set("mat_world_to_weather_camera_inverse", mat4_inverse(rain.view_projection));
        pass.set_texture("texture_depth", targets.rain_depth_target->depth.gl_texture);
        const mm_vec3 lit = set.light_color + mm_vec3{1, 1, 1} * set.particle_light_boost;
        for (const c_draw_weather_particles& record : records)
        {
            // The color of rain and splashes is light already; snow is lit like a surface.
            pass.set("light_factor", record.dark ? 1.0f : std::lerp(0.5f, 1.0f, record.color_mix));
            pass.set("color_particle",
                     record.dark ? mm_vec3{0.15f, 0.15f, 0.15f} : vec3_lerp(lit, {0.8f, 0.8f, 0.8f}, record.color_mix));
            pass.set("mat_world", record.transform);
            pass.draw(record);
        }
    };
    const auto draw_list = [&](e_material id, const mm_ring_queue<c_draw_particle_batch>& batches)
    {
        c_material_pass pass = begin(id, view);
        pass.set_texture("texture_noise0", renderer.fractal_noise[0]);
        pass.set("main_light_color", set.light_color * set.light_intensity);
        pass.set("timer", time);
        pass.set("camera_position", eye);
        draw_batches(pass, batches);
    };

    set_cull_enabled(false);
    draw_weather(e_material::weather_particle, set.weather_particles);
    set_cull_enabled(true);
    {
        c_material_pass pass = begin(e_material::smoke, view);
        set_motion(pass);
        for (const c_draw_smoke_item& item : set.smoke_items)
        {
            set_transforms(pass, item.previous_transform, item.transform);
            pass.set("override_color_1", item.color);
            pass.draw(item);
        }
    }
    set_stencil_enabled(true);
    set_stencil_func(e_compare_function::equal, 0);
    draw_list(e_material::smoke_disolve, set.spray_particles);
    set_stencil_enabled(false);
    draw_list(e_material::smoke_disolve, set.smoke_particles);
    draw_list(e_material::bubbles, set.bubble_particles);
    set_cull_enabled(false);
    draw_list(e_material::fire, set.fire_particles);
    draw_list(e_material::flare, set.flare_particles);
    set_depth(true, false);
    draw_weather(e_material::rain_splash, set.rain_splashes);
    set_depth(true, true);
}

void c_render_frame::draw_gbuffer() const
{
    glClearColor(0, 0, 0, 0);
    targets.gbuffer->clear(true, true, false); // The stencil holds the exclusion mark.
    draw_solid_surfaces();
    draw_hazards();
    draw_fish(e_material::fish, set.fish_items);
    draw_particles();
    if (targets.motion_blur_enabled || targets.antialiasing_mode == e_antialiasing_mode::taa)
    {
        c_material_pass pass = begin(e_material::sky, view);
        draw_items(pass, set.sky_items);
    }

    set_polygon_offset_fill(true);
    set_polygon_offset(-1, -1);
    set_stencil_enabled(true);
    set_stencil_func(e_compare_function::equal, 0);
    draw_foam();
    set_stencil_enabled(false);
    set_cull_enabled(true);
    set_polygon_offset_fill(false);
}

void c_render_frame::draw_textured(const mm_ring_queue<c_draw_textured_item>& items) const
{
    c_material_pass pass = begin(e_material::basic_texture, view);
    pass.set("alpha", 1.0f);
    pass.set("multiply_color", mm_color8{255, 255, 255, 255});
    for (const c_draw_textured_item& item : items)
    {
        pass.set("mat_world", item.transform);
        pass.set_texture("texture_diffuse", get_handle_resource(item.texture));
        pass.draw(item);
    }
}

void c_render_frame::draw_additive_surfaces() const
{
    const auto draw_list = [&](e_material id, const auto& items)
    {
        c_material_pass pass = begin(id, view);
        set_view(pass);
        draw_items(pass, items, /*is_offset*/ true);
    };
    {
        c_material_pass pass = begin(e_material::stars, view);
        pass.set("animation_tick", static_cast<int32_t>(set.frame_counter));
        pass.set("sky_color_horizon", set.sky_color_horizon);
        for (const c_draw_stars& stars : set.star_items)
        {
            pass.set("mat_world", stars.transform);
            pass.set("additive_factor", stars.opacity);
            pass.draw(stars);
        }
    }
    set_polygon_offset_fill(true);
    set_polygon_offset(-1, -100);
    set_cull_enabled(false);
    draw_list(e_material::additive_anim, set.additive_skinned_items);
    draw_fish(e_material::fish_glow, set.fish_items_glow);
    set_cull_enabled(true);
    for (const c_draw_shockwave& wave : set.shockwaves)
    {
        if (!wave.visible)
            continue;
        const mm_vec3 center = vec3_lerp(wave.previous_center, wave.center, set.interpolation);
        cull_front(wave.radius * wave.radius * 1.1f <= vec3_length_squared(center - vec3_init_from_vec3d(eye)));
        c_material_pass pass = begin(e_material::shockwave, view);
        pass.set("camera_position", eye);
        pass.set("mat_world", place_sphere(center, wave.radius));
        pass.set("intensity", wave.intensity);
        pass.draw(meshes.sky_sphere);
    }
    cull_front(false);
    draw_list(e_material::additive, set.additive_items);
    draw_list(e_material::additive_lava, set.lava_items);
    set_cull_enabled(false);
    draw_list(e_material::additive_clip, set.additive_clip_items);
    {
        c_material_pass pass = begin(e_material::additive_textured, view);
        set_gbuffer(pass);
        for (const c_draw_textured_item& item : set.additive_textured_items)
        {
            pass.set("mat_world", interpolate(item.previous_transform, item.transform));
            pass.set("color", item.color);
            pass.set("additive_factor", item.opacity);
            pass.set_texture("texture_diffuse", get_handle_resource(item.texture));
            pass.draw(item);
        }
    }
    draw_textured(set.textured_additive_items);
    set_polygon_offset_fill(false);
    set_cull_enabled(true);
}

void c_render_frame::draw_monitors_and_glass() const
{
    set_depth(true, false);
    set_cull_enabled(true);
    for (const c_draw_monitor& monitor : set.monitor_items)
    {
        const mm_resource_target *const video = get_handle_resource(monitor.video), *const overlay =
                                                                                        get_handle_resource(
                                                                                            monitor.overlay);
        if (!video || !overlay)
            continue;
        c_material_pass pass = begin(e_material::additive_monitor, view);
        pass.set("mat_world", interpolate(monitor.previous_transform, monitor.transform) * monitor.screen_transform);
        pass.set("alpha_video", monitor.video_on ? 1.0f : 0.0f);
        pass.set("alpha", monitor.alpha);
        pass.set_texture("texture_video", video->color.gl_texture);
        pass.set_texture("texture_overlay", overlay->color.gl_texture);
        cull_front(monitor.cull_front);
        pass.draw(renderer.screen_quad_colored);
    }
    cull_front(false);

    set_blend_func(e_blend_factor::one, e_blend_factor::one_minus_source_alpha);
    const mm_vec3& horizon = set.has_editor_lighting() ? set.editor_sky_horizon : set.sky_color_horizon;
    const auto draw_glass = [&](e_material id, const auto& items)
    {
        c_material_pass pass = begin(id, view);
        set_gbuffer(pass);
        pass.set("sky_color_horizon", horizon);
        if (set.has_editor_lighting())
            pass.set("sky_color_zenith", set.editor_sky_zenith);
        for (uint32_t i = items.size(); i-- > 0;) // The sorted list has the nearest pane first.
            draw_item(pass, items[i], /*is_offset*/ true);
    };
    draw_glass(e_material::glass, set.glass_items);
    draw_glass(e_material::glass_anim, set.glass_skinned_items);
    draw_glass(e_material::glass_clip, set.glass_clip_items);

    set_blend_func(e_blend_factor::source_alpha, e_blend_factor::one_minus_source_alpha);
    draw_textured(set.textured_blended_items);
    set_cull_enabled(false);
    if (!set.undersurface)
    {
        c_material_pass pass = begin(e_material::wind_particle, view);
        pass.set("wind_factor", set.wind_intensity);
        pass.set("sky_color", horizon);
        pass.set("max_tick", static_cast<int32_t>(set.wind_particle_count));
        pass.set("wind_normal_a", set.foliage_wind.normal_a);
        set_view(pass);
        for (const c_draw_wind_particles& streaks : set.wind_particles)
        {
            pass.set_texture("texture_diffuse", get_handle_resource(streaks.texture));
            pass.draw(streaks);
        }
    }
    set_polygon_offset_fill(false);
}
