// Light accumulation: the heat map, the sun and sky, the lamps, their flares and their light in the air.

#include <algorithm>

#include "render/scene/passes/render_frame.h"

void c_render_frame::draw_heat_map() const
{
    targets.heat_target->bind_and_clear({0, 0, 0, 0}, true);
    set_depth(false, false);
    set_blend_enabled(true);
    set_blend_func(e_blend_factor::one, e_blend_factor::one);
    if (!set.lava_items.empty())
    {
        {
            c_material_pass pass = begin(e_material::light_lava_heatmap, heat);
            for (const c_draw_list_item& lava : set.lava_items)
            {
                if (!lava.visible)
                    continue;
                pass.set("mat_world", interpolate(lava.previous_transform, lava.transform));
                pass.set("additive_factor", lava.opacity);
                pass.draw(lava);
            }
        }
        set_blend_enabled(false);
        for (int round = 0; round < 2; ++round)
            blur_target(*targets.heat_target, *targets.heat_blur_target, 10, /*is_depth_aware*/ false);
        set_blend_enabled(true);
    }
    c_material_pass pass = begin(e_material::light_omni_heatmap, heat);
    for (const c_draw_heat_source& source : set.heat_sources)
    {
        if (!source.visible)
            continue;
        pass.set("mat_world", place_sphere(source.position, source.radius));
        pass.set("light_pos_range", mm_vec4{source.position, source.radius});
        pass.draw(meshes.sky_sphere);
    }
}

void c_render_frame::draw_directional_light() const
{
    targets.gbuffer->blit_to(targets.light_target, false, true, true);
    targets.light_target->bind_and_clear({0, 0, 0, 255}, false);
    set_depth(false, false);
    set_blend_enabled(false);
    {
        c_material_pass pass = begin(e_material::light, screen);
        set_gbuffer(pass);
        if (set.has_editor_lighting())
        {
            pass.set("sky_color_horizon", set.editor_sky_horizon);
            pass.set("sky_color_zenith", set.editor_sky_zenith);
            pass.set("light_color", mm_vec3{0.8f, 0.8f, 1});
            pass.set("light_intensity_global", 0.75f);
            pass.set("fog_density", 0.001f);
            pass.set("is_underwater", false);
            pass.set("underwater_color", mm_vec3{});
            pass.set("ash_density", 0.0f);
            pass.set("ash_color", mm_vec3{});
        }
        mm_mat4 to_shadow[4];
        for (uint32_t i = 0; i < 4; ++i)
            to_shadow[i] = cascades[i].camera.view_projection;
        pass.set_array("mat_world_to_shadow", to_shadow);
        pass.set("far_distances",
                 mm_vec4{{cascades[0].far_distance, cascades[1].far_distance, cascades[2].far_distance},
                         cascades[3].far_distance});
        pass.set_texture("texture_shadow_main_light0", targets.shadow_atlas->depth.gl_texture);
        pass.set_texture("texture_ssao", targets.ssao_target->color.gl_texture);
        pass.set("is_ssao_enabled", targets.ssao_enabled);
        pass.set("ambient_color_low", set.ambient_color_low);
        pass.set("ambient_color_high", set.ambient_color_high);
        pass.draw(renderer.screen_quad);
    }
    set_blend_enabled(true);
    set_blend_func(e_blend_factor::source_alpha, e_blend_factor::one);
    if (!set.heat_box_valid)
        return;
    c_material_pass pass = begin(e_material::light_heatmap_apply, screen);
    set_gbuffer(pass);
    pass.set("mat_world_to_heatmap", heat.view_projection);
    pass.set_texture("texture_heatmap", targets.heat_target->color.gl_texture);
    pass.set("light_color", mm_vec3{20, 4, 0});
    pass.set("fog_density", 0.0005f);
    pass.draw(renderer.screen_quad);
}

// Draws the light on surfaces (light_omni) or in the air (light_omni_volume).
void c_render_frame::draw_omni_lights(e_material id, e_omni_light_kind kind) const
{
    const bool is_positional = kind == e_omni_light_kind::positional;
    c_material_pass pass = begin(id, is_positional ? static_cast<const mm_camera&>(view) : screen);
    set_gbuffer(pass);
    pass.set("mip_level", static_cast<int32_t>(targets.light_volume_mip_level));
    pass.set("halo_factor", is_positional ? 1.0f : 100000.0f);
    for (const c_draw_omni_light& light : set.omni_lights)
    {
        if (!light.visible || light.kind != kind)
            continue;
        const mm_vec3 position = vec3_lerp(light.previous_position, light.position, set.interpolation);
        const bool is_inside =
            light.radius * light.radius * 1.1f > vec3_length_squared(position - vec3_init_from_vec3d(eye));
        const bool is_surface = id == e_material::light_omni;
        set_depth(is_surface && (!is_positional || !is_inside), false);
        cull_front(is_surface && is_positional && !is_inside);
        pass.set("mat_world", is_positional ? place_sphere(position, light.radius) : mm_mat4{});
        pass.set("light_pos_range", mm_vec4{position, light.radius});
        pass.set("light_color", light.color * (is_surface ? 1 : light.air_share));
        pass.set("fog_density", light.fog_density);
        pass.set("fog_density_water", light.water_fog_density);
        pass.set("is_render_halo", light.render_halo);
        pass.draw(is_positional ? meshes.sky_sphere : meshes.light_quad);
    }
    cull_front(false);
}

// Draws the light on surfaces (light_spot) or in the air (light_spot_volume).
void c_render_frame::draw_spot_lights(e_material id) const
{
    const bool is_beam = id == e_material::light_spot_volume;
    c_material_pass pass = begin(id, view);
    set_gbuffer(pass);
    set_water_height(pass);
    pass.set("num_sample_steps", static_cast<int32_t>(targets.light_volume_steps));
    pass.set("rand_offset", mm_vec2{renderer.light_noise_time, renderer.light_noise_time});
    for (const c_draw_spot_light& light : set.spot_lights)
    {
        if (!light.visible || (is_beam && !light.has_volume))
            continue;
        const mm_camera_perspective camera = make_spot_camera(light);
        const mm_vec3d& position = mat4d_get_translation(camera.transform);
        const bool is_inside = point_in_spot_cone(eye, position, light.cone_angle, camera.forward, light.range);
        set_depth(!is_beam && !is_inside, false);
        cull_front(is_inside);
        pass.set_texture("texture_shadow", renderer.spot_shadow_maps[light.shadow_map]->depth.gl_texture);
        pass.set_texture("texture_ies", get_handle_resource(light.ies_texture));
        pass.set("mat_world", mat4_init_from_mat4d(camera.transform) * light.cone_transform);
        pass.set("mat_world_to_shadow", camera.view_projection);
        pass.set("light_pos_range", mm_vec4{vec3_init_from_vec3d(position), light.range});
        pass.set("light_color", light.color * (is_beam ? light.air_share : 1));
        pass.set("is_camera_inside_volume", is_inside);
        pass.draw(meshes.spot_cone);
    }
    cull_front(false);
}

void c_render_frame::draw_local_lights() const
{
    draw_omni_lights(e_material::light_omni, e_omni_light_kind::positional);
    draw_omni_lights(e_material::light_omni, e_omni_light_kind::full_screen);
    {
        c_material_pass pass = begin(e_material::light_tube, view);
        set_gbuffer(pass);
        const mm_vec3 near_center = vec3_init_from_vec3d(eye) + view.forward * view.near_distance;
        for (const c_draw_tube_light& light : set.tube_lights)
        {
            if (!light.visible)
                continue;
            const mm_vec3 local = mat4_inverse(light.transform) * near_center;
            const bool is_inside = std::abs(local.z) <= light.length + light.radius &&
                                   std::abs(local.y) <= light.radius && std::abs(local.x) <= light.radius;
            set_depth(!is_inside, false);
            cull_front(!is_inside);
            mm_mat4 scale;
            mat4_set_scale(scale, light.radius, light.radius, light.radius + light.length);
            pass.set("mat_world", light.transform * scale);
            pass.set("light_color", light.color);
            pass.set("light_point0", light.end_a);
            pass.set("light_point1", light.end_b);
            pass.set("light_range", light.radius);
            pass.draw(meshes.sky_sphere);
        }
    }
    draw_spot_lights(e_material::light_spot);
    set_depth(true, false);
}

void c_render_frame::draw_light_flares() const
{
    set_polygon_offset_fill(true);
    set_polygon_offset(-1, -100);
    set_blend_func(e_blend_factor::source_alpha, e_blend_factor::one);
    set_cull_enabled(false);
    set_depth(false, false);
    c_material_pass pass = begin(e_material::light_flare, view);
    set_gbuffer(pass);
    for (const c_draw_omni_light& light : set.omni_lights)
    {
        if (!light.visible || !light.has_distant_glow || vec3_length_squared(light.color) == 0)
            continue;
        const mm_vec3 position = vec3_lerp(light.previous_position, light.position, set.interpolation);
        const float strength = std::log(1 + light.radius * std::max({light.color.x, light.color.y, light.color.z}));
        const float reach = (1 - 0.5f * set.fog_density) * set.draw_distance * 0.25f * strength;
        const float distance = vec3_distance(vec3_init_from_vec3d(eye), position);
        if (!(distance < reach))
            continue;
        mm_mat4 transform = mat4_init_from_mat4d(view.transform) *
                            place_sphere({}, (distance - distance * distance / reach) * 0.0125f * strength);
        mat4_get_translation(transform) = position;
        pass.set("mat_world", transform);
        pass.set("color", vec3_normalized(light.color) * std::min(strength, 1.0f));
        pass.draw(renderer.screen_quad);
    }
}

void c_render_frame::draw_lens_flares() const
{
    c_material_pass pass = begin(e_material::light_spot_flare, view);
    set_gbuffer(pass);
    const mm_vec3 viewer = vec3_init_from_vec3d(eye);
    const auto draw_flare = [&](const mm_vec3& position, const mm_vec3& color, float size, float factor)
    {
        const float brightness = vec3_length(color) + 0.0001f, scale = brightness * size * factor;
        const mm_vec3 z = vec3_normalized(position - viewer), x = vec3_normalized(vec3_cross(z, {0, 1, 0}));
        pass.set("mat_world", mm_mat4{{{x * scale, 0}, {vec3_cross(x, z) * scale, 0}, {z * scale, 0}, {position, 1}}});
        pass.set("color", color / brightness * std::min(brightness, 2.0f));
        pass.set("camera_distance_factor", factor);
        pass.draw(renderer.screen_quad);
    };
    const auto fade = [](float share) { return 1 - std::clamp(share, 0.0f, 1.0f); };
    for (const c_draw_spot_light& light : set.spot_lights)
    {
        const mm_vec3 position = vec3_lerp(mat4_get_translation(light.previous_transform),
                                           mat4_get_translation(light.transform), set.interpolation);
        const float ahead = vec3_dot(viewer - position, light.direction);
        if (!light.visible || !(ahead > 0.1f))
            continue;
        const float off_axis = vec3_distance(viewer, position + light.direction * ahead);
        draw_flare(position, light.color * light.air_share, 10,
                   fade(off_axis / (2 * ahead * std::tan(light.cone_angle / 2))) * fade(ahead / (3 * light.range)));
    }
    for (const c_draw_omni_light& light : set.omni_lights)
    {
        const mm_vec3 position = vec3_lerp(light.previous_position, light.position, set.interpolation);
        if (light.visible && light.has_flare)
            draw_flare(position, light.color * light.air_share, 0.01f,
                       fade(vec3_distance(viewer, position) / (3 * light.radius)));
    }
}

void c_render_frame::draw_light_volumes() const
{
    if (!targets.light_volumes_enabled || renderer.is_amd_gpu)
        return;
    set_blend_func(e_blend_factor::source_alpha, e_blend_factor::one);
    set_depth(false, false);
    targets.light_volume_target->bind_and_clear({0, 0, 0, 255}, false);
    draw_lens_flares();
    set_cull_enabled(true);
    draw_omni_lights(e_material::light_omni_volume, e_omni_light_kind::positional);
    draw_omni_lights(e_material::light_omni_volume, e_omni_light_kind::full_screen);
    draw_spot_lights(e_material::light_spot_volume);
    if (targets.light_volume_divisor >= 2)
    {
        set_blend_enabled(false);
        blur_target(*targets.light_volume_target, *targets.light_volume_blur_target, 5, /*is_depth_aware*/ true);
        set_blend_enabled(true);
    }
    targets.light_target->bind();
    draw_filter(e_material::light_spot_volume_composite, *targets.light_volume_target);
}
