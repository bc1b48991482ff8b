// The depth of all water surfaces, the stencil mark that keeps the ocean out of hulls, and the ocean itself.

#include "foundation/math/values.h"
#include "render/scene/passes/render_frame.h"

void c_render_frame::set_waves(c_material_pass& pass) const
{
    const mm_resource_texture* const heights = get_handle_resource(set.wave_height_texture);
    pass.set("is_scale_height", heights != nullptr);
    pass.set_texture("texture_wave_height_scale", heights);
    pass.set("world_to_texture_scale", 1.0f / 256000);
    pass.set("graphics_offset", set.render_offset);
    pass.set("wave_timer", static_cast<float>(set.tick_counter) / ticks_per_second);
    pass.set("wave_origin", set.wave_origin);
    pass.set("wave_magnitude", set.wave_magnitude);
    pass.set("whirlpool_factor", static_cast<float>(set.whirlpool_factor));
}

void c_render_frame::set_water_height(c_material_pass& pass) const
{
    pass.set("mat_world_to_water_camera", water_height.view_projection);
    pass.set("mat_world_to_water_camera_inverse", mat4_inverse(water_height.view_projection));
    pass.set_texture("texture_water_height", targets.water_height_target->depth.gl_texture);
}

void c_render_frame::draw_ocean_patches(c_material_pass& pass, bool only_visible) const
{
    for (const c_draw_ocean_patch& patch : set.ocean_patches)
    {
        if (only_visible && !patch.visible)
            continue;
        pass.set("mat_world", patch.transform);
        pass.draw(patch.geometry);
    }
}

void c_render_frame::draw_foam() const
{
    const auto advance = [&](uint32_t& counter) { return static_cast<float>(counter += !set.foam_paused) / 100; };
    const auto prepare = [&](c_material_pass& pass)
    {
        set_view(pass);
        set_motion(pass);
        pass.set_texture("texture_noise0", renderer.fractal_noise[0]);
        pass.set_texture("texture_noise1", renderer.fractal_noise[1]);
    };
    if (targets.ocean_foam_enabled)
    {
        c_material_pass pass = begin(e_material::ocean_foam, view);
        prepare(pass);
        set_waves(pass);
        pass.set_texture("depth_pyramid", targets.depth_pyramid->color.gl_texture);
        pass.set_texture("texture_oil_spill_a", get_handle_resource(set.oil_spill_texture_a));
        pass.set_texture("texture_oil_spill_b", get_handle_resource(set.oil_spill_texture_b));
        pass.set("oil_spill_blend", set.oil_spill_blend);
        pass.set("noise_scroll_timer", advance(renderer.ocean_foam_counter));
        draw_ocean_patches(pass, /*only_visible*/ true);
    }
    if (targets.foam_particles_enabled)
    {
        c_material_pass pass = begin(e_material::foam_particle, view);
        prepare(pass);
        set_water_height(pass);
        pass.set_texture("texture_falloff", renderer.foam_falloff);
        pass.set("is_undersurface", set.undersurface);
        pass.set("timer", advance(renderer.foam_particle_counter));
        draw_batches(pass, set.foam_particles);
    }
}

bool c_render_frame::draw_water_depth() const
{
    using enum e_stencil_operation;
    const auto draw_volumes = [&](c_material_pass& pass, const mm_ring_queue<c_draw_caster>& volumes)
    {
        for (const c_draw_caster& volume : volumes)
        {
            if (!volume.visible)
                continue;
            pass.set("mat_world", interpolate(volume.previous_transform, volume.transform));
            pass.draw(volume);
        }
    };
    const mm_resource_target& target = *targets.water_depth_target;
    target.clear(true, true, true);
    glStencilMask(0);
    if (renderer.debug_stop_stage == 1)
        return false;

    set_cull_enabled(false);
    set_depth_clamp(true);
    if (!renderer.debug_lift_view)
    {
        c_material_pass pass = begin(e_material::depth_ocean, view);
        set_waves(pass);
        draw_ocean_patches(pass, /*only_visible*/ true);
    }
    draw_foam();
    set_depth_clamp(false);
    {
        c_material_pass pass = begin(e_material::depth_particle, view);
        pass.set_texture("texture_noise0", renderer.fractal_noise[0]);
        draw_batches(pass, set.spray_particles);
    }

    // Depth-fail counting leaves a nonzero stencil where the surface is inside an exclusion volume.
    set_stencil_enabled(true);
    set_depth(true, false);
    set_stencil_func(e_compare_function::always, 0);
    glStencilMask(0xFF);
    set_stencil_op(e_face::back, increase, keep);
    set_stencil_op(e_face::front, decrease, keep);
    {
        c_material_pass pass = begin(e_material::depth, view);
        draw_volumes(pass, set.water_exclusion_volumes);
        draw_volumes(pass, set.water_exclusion_volumes_stencil);
        if (renderer.debug_stop_stage == 2)
            return false;

        // Push the marked pixels back to a plane near the far distance.
        set_depth(true, true);
        set_depth_func(e_compare_function::always);
        set_stencil_func(e_compare_function::not_equal, 0);
        glStencilMask(0);
        mm_mat4 plane = mat4_init_from_mat4d(view.transform);
        pass.set("mat_world", plane * place_sphere({0, 0, 0.9f * view.far_distance}, 3 * view.far_distance));
        pass.draw(renderer.screen_quad_lit);
    }
    if (renderer.debug_stop_stage == 3)
        return false;

    set_cull_enabled(true);
    set_depth_func(e_compare_function::less_or_equal);
    cull_front(true);
    if (set.undersurface)
        set_stencil_func(e_compare_function::equal, 0);
    {
        c_material_pass pass = begin(e_material::depth_below_water, view);
        set_water_height(pass);
        draw_volumes(pass, set.water_exclusion_volumes);
    }
    targets.gbuffer->copy_stencil_from(target);
    targets.light_target->copy_stencil_from(target);
    target.bind();
    return draw_water_volumes();
}

bool c_render_frame::draw_water_volumes() const
{
    using enum e_stencil_operation;
    for (uint32_t i = 0; i < set.water_volumes.size(); ++i)
    {
        const c_draw_caster& volume = set.water_volumes[i];
        if (!volume.visible)
            continue;
        const auto draw_with = [&](e_material id)
        {
            c_material_pass pass = begin(id, view);
            pass.set("camera_position", eye);
            pass.set("mat_world", interpolate(volume.previous_transform, volume.transform));
            pass.set("clip_height", static_cast<float>(volume.bounds.max.y));
            pass.draw(volume);
        };
        const int32_t stop_stage =
            static_cast<int32_t>(i) == renderer.debug_volume_index ? renderer.debug_stop_stage : 0;
        if (eye.y > volume.bounds.max.y)
        {
            // Counting the faces below the level marks the pixels where the level cuts the volume.
            set_stencil_enabled(true);
            set_depth(false, false);
            set_cull_enabled(false);
            set_stencil_func(e_compare_function::always, 0);
            set_stencil_op(e_face::back, keep, increase);
            set_stencil_op(e_face::front, keep, decrease);
            targets.water_depth_target->clear(false, false, true);
            draw_with(e_material::depth_height);
            if (stop_stage == 4)
                return false;

            glStencilMask(0);
            set_depth(true, true);
            set_cull_enabled(true);
            // The far faces still cover the surface when the camera is inside the volume.
            cull_front(true);
            set_stencil_func(e_compare_function::not_equal, 0);
            draw_with(e_material::depth_height_plane);
            if (stop_stage == 5)
                return false;
        }
        set_stencil_enabled(false);
        cull_front(true);
        draw_with(e_material::depth_height);
    }
    cull_front(false);
    set_depth(true, true);
    set_stencil_enabled(false);
    glStencilMask(0);
    return renderer.debug_stop_stage != 6;
}

void c_render_frame::draw_water_surfaces() const
{
    set_blend_enabled(false);
    set_depth(true, true);
    set_depth_clamp(true);
    targets.light_target->blit_to(targets.post_target, true, false, false);
    targets.light_target->bind();
    if (!set.has_editor_lighting() && !renderer.debug_lift_view)
    {
        const auto prepare = [&](c_material_pass& pass)
        {
            set_view(pass);
            pass.set("rand_offset", make_random_pair());
            pass.set("glint_direction", set.glint_direction);
            pass.set("glint_color", set.glint_color);
            pass.set_texture("texture_color", targets.post_target->color.gl_texture);
            pass.set_texture("depth_pyramid", targets.depth_pyramid->color.gl_texture);
        };
        set_cull_enabled(false);
        set_stencil_enabled(true);
        set_stencil_func(e_compare_function::equal, 0);
        {
            c_material_pass pass = begin(e_material::water, view);
            prepare(pass);
            pass.set("is_underwater", set.undersurface);
            set_waves(pass);
            draw_ocean_patches(pass, /*only_visible*/ true);
        }
        set_stencil_enabled(false);
        {
            c_material_pass pass = begin(e_material::hull_water, view);
            prepare(pass);
            pass.set("is_underwater", false); // also in a hold below the sea's level
            pass.set_texture("water_depth", targets.water_depth_target->depth.gl_texture);
            draw_hull_water(pass);
        }
        set_cull_enabled(true);
    }
    set_depth_clamp(false);
    set_blend_enabled(true);
}

// Covers each water volume with a quad at its level. The program keeps the pixels where the pre-pass has found the
// level.
void c_render_frame::draw_hull_water(c_material_pass& pass) const
{
    constexpr float margin = 0.5f; // a moving volume is drawn where it is between two ticks
    for (const c_draw_caster& volume : set.water_volumes)
    {
        const mm_aabb& bounds = volume.bounds;
        if (!volume.visible || !(eye.y > bounds.max.y))
            continue;
        mm_mat4 level;
        level.columns[0].xyz = {static_cast<float>(bounds.max.x - bounds.min.x) / 2 + margin, 0, 0};
        level.columns[1].xyz = {0, 0, static_cast<float>(bounds.max.z - bounds.min.z) / 2 + margin};
        level.columns[2].xyz = {0, 1, 0};
        level.columns[3].xyz = {static_cast<float>(bounds.min.x + bounds.max.x) / 2, static_cast<float>(bounds.max.y),
                                static_cast<float>(bounds.min.z + bounds.max.z) / 2};
        pass.set("mat_world", level);
        pass.draw(renderer.screen_quad_lit);
    }
}
