// The depth maps that are drawn from other cameras than the view's.

#include <algorithm>

#include "render/scene/passes/render_frame.h"

void c_render_frame::draw_shadow_casters(const mm_camera& camera, const c_view_planes& planes, mm_vec2 static_offset,
                                         mm_vec2 skinned_offset, int32_t level, bool is_rain_pass) const
{
    const auto prepare = [&](const c_draw_caster& caster)
    {
        if ((caster.rain_only && !is_rain_pass) || !box_intersects_view_planes(planes, caster.bounds))
            return false;
        cull_front(caster.cull_front);
        return true;
    };
    set_polygon_offset(static_offset.x, static_offset.y);
    {
        c_material_pass pass = begin(e_material::depth_cheap, camera);
        for (const c_draw_caster& caster : set.shadow_casters)
        {
            if (!prepare(caster))
                continue;
            pass.set("mat_world", interpolate(caster.previous_transform, caster.transform));
            pass.draw(caster);
        }
    }
    {
        c_material_pass pass = begin(e_material::depth_instanced_cheap, camera);
        for (const c_draw_instanced_caster& caster : set.instanced_shadow_casters)
        {
            if (prepare(caster))
                pass.draw_mesh_instanced(caster, caster, mat4_get_translation(caster.transform));
        }
        for (const c_draw_foliage_caster& caster : set.foliage_shadow_casters)
        {
            if (prepare(caster))
                pass.draw_mesh_instanced({get_foliage_mesh(caster.foliage_kind, level + caster.level_of_detail_bias)},
                                         caster, mat4_get_translation(caster.transform));
        }
    }
    set_polygon_offset(skinned_offset.x, skinned_offset.y);
    c_material_pass pass = begin(e_material::depth_anim_cheap, camera);
    for (const c_draw_skinned_caster& caster : set.skinned_shadow_casters)
    {
        if (!prepare(caster))
            continue;
        pass.set("mat_world", interpolate(caster.previous_transform, caster.transform));
        pass.set_array("bone_matrices", caster.bones);
        pass.draw(caster);
    }
    cull_front(false);
}

void c_render_frame::draw_rain_and_water_height_maps() const
{
    const auto draw_sea = [&](const mm_camera& camera)
    {
        c_material_pass pass = begin(e_material::depth_ocean_cheap, camera);
        set_waves(pass);
        draw_ocean_patches(pass, /*only_visible*/ false);
    };
    set_polygon_offset_fill(false);
    targets.rain_depth_target->clear(false, true, false);
    const c_view_planes planes = build_box_view_planes(rain);
    draw_shadow_casters(rain, planes, {}, {}, 1, /*is_rain_pass*/ true);
    draw_sea(rain);
    {
        c_material_pass pass = begin(e_material::depth_cheap, rain);
        for (const c_draw_list_item& glass : set.glass_items)
        {
            if (!box_intersects_view_planes(planes, glass.bounds))
                continue;
            cull_front(glass.cull_front);
            pass.set("mat_world", interpolate(glass.previous_transform, glass.transform));
            pass.draw(glass);
        }
        cull_front(false);
    }

    targets.water_height_target->clear(true, true, false);
    set_cull_enabled(false);
    draw_sea(water_height);
    set_cull_enabled(true);
}

mm_camera_perspective c_render_frame::make_spot_camera(const c_draw_spot_light& light) const
{
    mm_camera_perspective camera = light.camera;
    camera.transform = mat4d_init_from_mat4(interpolate(light.previous_transform, light.transform));
    camera.update(1);
    return camera;
}

void c_render_frame::draw_shadow_maps() const
{
    set_cull_enabled(true);
    set_polygon_offset_fill(true);
    const bool is_editor = set.has_editor_lighting();
    targets.shadow_atlas->bind_and_clear({255, 255, 255, 255}, true);
    const auto side = static_cast<int32_t>(targets.shadow_atlas->width / 2);
    for (int32_t i = 0; i < 4 && targets.shadow_quality != 0; ++i)
    {
        glViewport((i & 1) * side, i / 2 * side, side, side);
        draw_shadow_casters(cascades[i].camera, build_box_view_planes(cascades[i].camera), {is_editor ? 2.5f : 4.5f, 1},
                            {is_editor ? 3.0f : 1.0f, 1}, std::max(i - 1, 0), /*is_rain_pass*/ false);
    }

    for (const c_draw_spot_light& light : set.spot_lights)
    {
        if (!light.visible)
            continue;
        const mm_camera_perspective camera = make_spot_camera(light);
        renderer.spot_shadow_maps[light.shadow_map]->clear(false, true, false);
        draw_shadow_casters(camera, build_view_frustum(camera, 1), {2.5f, 1}, {}, 1, /*is_rain_pass*/ false);
    }
    set_polygon_offset_fill(false);
}
