#include "render/scene/passes/render_frame.h"

#include <algorithm>
#include <cmath>

#include "foundation/math/values.h"
#include "platform/platform.h"

// The shaders' clock starts again after a day, since a float soon skips ticks beyond that.
static constexpr uint32_t frames_per_day = 24 * 3600 * 60;

void c_renderer::render_frame(const mm_platform& platform, c_draw_list_set& set, const c_frame_meshes& meshes,
                              c_render_target_set& targets, const mm_camera_perspective& camera,
                              const mm_camera_perspective& previous_camera, const mm_camera_perspective& next_camera)
{
    if (std::exchange(timing_table_dirty, false))
    {
        pass_timings.clear();
        for (const char* name : {"shadow map: rain",
                                 "shadow map: water height",
                                 "shadow map: water surface",
                                 "stencil",
                                 "shadow map cascade",
                                 "shadow map: spotlights",
                                 "gbuffer",
                                 "directional light",
                                 "omni lights",
                                 "tube lights",
                                 "spot lights",
                                 "ocean",
                                 "blended materials",
                                 "omni volumes",
                                 "spot volumes",
                                 "ssao",
                                 "motion blur",
                                 "aa",
                                 "bloom",
                                 "tonemap"})
            pass_timings.push_back({name});
    }
    if (debug_lift_view)
        set.camera_underwater = false;
    previous_view_projection = previous_camera.view_projection;
    c_render_frame(*this, platform, set, meshes, targets, camera, previous_camera, next_camera).draw();
    light_noise_time = std::fmod(light_noise_time + 1.0f / ticks_per_second, 1000.0f); // a larger float would stop
}

c_render_frame::c_render_frame(c_renderer& renderer, const mm_platform& platform, const c_draw_list_set& set,
                               const c_frame_meshes& meshes, c_render_target_set& targets,
                               const mm_camera_perspective& camera, const mm_camera_perspective& previous_camera,
                               const mm_camera_perspective& next_camera)
    : renderer(renderer),
      platform(platform),
      set(set),
      meshes(meshes),
      targets(targets),
      screen(renderer.screen_camera),
      aspect(get_view_aspect(platform, set)),
      time(static_cast<float>(set.frame_counter % frames_per_day) / ticks_per_second),
      view(make_view_camera(set, camera, aspect, renderer.debug_lift_view)),
      eye(mat4d_get_translation(view.transform)),
      previous_view_projection(make_view_camera(set, previous_camera, aspect, false).view_projection),
      next_view_projection(make_view_camera(set, next_camera, aspect, false).view_projection),
      sun(make_sun_camera(set, eye)),
      rain(make_rain_camera(set, eye)),
      water_height(make_water_height_camera(set, eye)),
      heat(make_heat_camera(set, eye))
{
    setup_cascades(cascades, view, sun, targets.shadow_cascade_sizes, aspect);
    if (!set.has_flag(render_flag_frozen_history))
    {
        renderer.current_view_projection = view.view_projection;
        if (targets.antialiasing_mode == e_antialiasing_mode::taa)
        {
            view.projection(0, 2) += (2 * renderer.jitter.x - 1) / static_cast<float>(platform.window_width);
            view.projection(1, 2) += (2 * renderer.jitter.y - 1) / static_cast<float>(platform.window_height);
            view.view_projection = view.projection * view.view;
        }
    }
    // With the camera's position in it, the inverse would lose too much in single precision.
    mm_mat4d rotation = view.view_d;
    mat4d_get_translation(rotation) = {};
    clip_to_eye_offset = mat4_init_from_mat4d(mat4d_inverse(mat4d_init_from_mat4(view.projection) * rotation));
}

void c_render_frame::draw()
{
    glDisable(GL_SCISSOR_TEST);
    set_depth(true, true);
    set_depth_func(e_compare_function::less_or_equal);
    set_blend_enabled(false);
    set_stencil_enabled(false);
    set_cull_enabled(true);
    cull_front(false);

    draw_rain_and_water_height_maps();
    if (!draw_water_depth())
        return draw_stencil_view();
    draw_shadow_maps();
    draw_gbuffer();
    draw_depth_pyramid(targets.gbuffer->depth.gl_texture);
    targets.depth_pyramid->generate_mipmaps();
    if (targets.ssao_enabled)
        draw_ssao();
    if (set.heat_box_valid)
        draw_heat_map();
    draw_directional_light();
    draw_local_lights();
    draw_additive_surfaces();
    draw_water_surfaces();
    draw_light_flares();
    draw_monitors_and_glass();
    draw_light_volumes();

    set_blend_func(e_blend_factor::source_alpha, e_blend_factor::one_minus_source_alpha);
    set_blend_enabled(false);
    set_cull_enabled(true);
    cull_front(false);
    set_depth(false, false);
    if (renderer.debug_gbuffer_channel >= 0)
        draw_gbuffer_view();
    else
        draw_post_processing();
    set_depth(true, true);
    set_blend_enabled(true);
}

void c_render_frame::set_view(c_material_pass& pass) const
{
    pass.set("mat_view", view.view);
    pass.set("mat_proj", view.projection);
    pass.set("mat_view_proj_inverse", clip_to_eye_offset);
    pass.set("camera_position", eye);
    pass.set("camera_direction", view.forward);
    pass.set("graphics_offset", set.render_offset);
    pass.set("sky_color_horizon", set.sky_color_horizon);
    pass.set("sky_color_zenith", set.sky_color_zenith);
    pass.set("underwater_color", set.underwater_color);
    pass.set("is_underwater", set.camera_underwater);
    pass.set("fog_density", set.fog_density);
    pass.set("ash_density", set.ash_density);
    pass.set("ash_color", set.ash_color);
    pass.set("light_direction", sun.forward);
    pass.set("light_color", set.light_color);
    pass.set("light_intensity_global", set.light_intensity);
    pass.set("time", time);
}

void c_render_frame::set_gbuffer(c_material_pass& pass) const
{
    set_view(pass);
    pass.set_texture("gnormal", targets.gbuffer->colors[0].gl_texture);
    pass.set_texture("gcolor", targets.gbuffer->colors[1].gl_texture);
    pass.set_texture("texture_velocity", targets.gbuffer->colors[2].gl_texture);
    pass.set_texture("gdepth", targets.gbuffer->depth.gl_texture);
    pass.set_texture("depth_pyramid", targets.depth_pyramid->color.gl_texture);
    pass.set_texture("water_depth", targets.water_depth_target->depth.gl_texture);
}

void c_render_frame::set_motion(c_material_pass& pass) const
{
    pass.set("mat_view_proj_prev", previous_view_projection);
    pass.set("mat_view_proj_next", next_view_projection);
}

void c_render_frame::set_transforms(c_material_pass& pass, const mm_mat4& previous, const mm_mat4& current) const
{
    pass.set("mat_world", interpolate(previous, current));
    pass.set("mat_world_prev", previous);
    pass.set("mat_world_next", current);
}

void c_render_frame::set_bones(c_material_pass& pass, const c_draw_skinned_item& item) const
{
    pass.set_array("bone_matrices", item.bones);
    pass.set_array("bone_matrices_prev", item.previous_bones.empty() ? item.bones : item.previous_bones);
    pass.set("blend_factor", set.interpolation);
    pass.set("bone_clip_index", item.bone_clip_index);
    pass.set("bone_clip_weight", item.bone_clip_weight);
}

mm_mat4 c_render_frame::interpolate(const mm_mat4& previous, const mm_mat4& current) const
{
    return set.interpolation == 1 || previous == current ? current : mat4_slerp(previous, current, set.interpolation);
}

const c_geometry_handle& c_render_frame::get_foliage_mesh(uint32_t kind, int32_t level) const
{
    static const c_geometry_handle none;
    return kind < std::size(meshes.foliage) ? meshes.foliage[kind][std::clamp(level, 0, 2)] : none;
}

mm_mat4 c_render_frame::place_sphere(const mm_vec3& center, float radius)
{
    mm_mat4 transform;
    mat4_set_scale_uniform(transform, radius);
    mat4_get_translation(transform) = center;
    return transform;
}
