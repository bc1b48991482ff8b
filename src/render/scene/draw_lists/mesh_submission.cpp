#include "render/scene/draw_lists/mesh_submission.h"

#include <optional>

#include "characters/skeletal_animation.h"

namespace
{
c_draw_style get_piece_style(const c_mesh_appearance& appearance)
{
    return {.light_factor = appearance.light_factor,
            .color_1 = appearance.color,
            .opacity = appearance.opacity,
            .is_force_color = appearance.is_force_color};
}

void submit_pieces(c_draw_list_set& set, const c_resource_mesh& mesh, const mm_vec3d& camera, const mm_mat4d& transform,
                   const mm_mat4d& previous_transform, const c_mesh_appearance& appearance,
                   std::optional<float> dither_opacity)
{
    const mm_color8 color = appearance.color;
    c_draw_style opaque = {appearance.light_factor, color, color, color};
    for (const c_resource_submesh& piece : mesh.submeshes)
    {
        // A flat piece covers what is close below it, such as the ground of a runway. From the air, the depth buffer
        // can't tell them apart.
        opaque.polygon_offset = piece.bounds.min.y == piece.bounds.max.y;
        const c_draw_range range = {piece.geometry};
        const c_draw_placement at = {transform, previous_transform, aabb_transform(transform, piece.bounds)};
        switch (piece.tag)
        {
        case mesh_material_opaque:
            if (dither_opacity)
                set.add_dither_item(range, at, opaque, *dither_opacity);
            else if (appearance.is_late)
                set.add_late_opaque_item(range, at, opaque);
            else
                set.add_mesh_instance(range, at, opaque);
            set.add_shadow_caster(range, at);
            break;
        case mesh_material_glass:
            set.add_glass_item(camera, range, at, {appearance.light_factor, glass_color});
            set.add_shadow_caster(range, at, /*cull front*/ false, /*rain only*/ true);
            break;
        case mesh_material_additive:
            if (appearance.opacity > 0)
                set.add_sorted_mesh_instance(camera, range, at, get_piece_style(appearance));
            break;
        case mesh_material_lava:
            if (dither_opacity)
                break;
            if (appearance.opacity > 0)
                set.add_lava_item(camera, range, at, get_piece_style(appearance));
            set.add_shadow_caster(range, at, /*cull front*/ false, /*rain only*/ true);
            break;
        }
    }
}
} // namespace

void submit_mesh(c_draw_list_set& set, const c_resource_mesh& mesh, const mm_vec3d& camera, const mm_mat4d& transform,
                 const mm_mat4d& previous_transform, const c_mesh_appearance& appearance)
{
    submit_pieces(set, mesh, camera, transform, previous_transform, appearance, std::nullopt);
}

void submit_mesh_dithered(c_draw_list_set& set, const c_resource_mesh& mesh, const mm_vec3d& camera,
                          const mm_mat4d& transform, const mm_mat4d& previous_transform,
                          const c_mesh_appearance& appearance, float dither_opacity)
{
    submit_pieces(set, mesh, camera, transform, previous_transform, appearance, dither_opacity);
}

void submit_skinned_piece(c_draw_list_set& set, const c_skinned_mesh& piece, const mm_vec3d& camera,
                          const c_draw_placement& at, const c_mesh_appearance& appearance, const c_draw_pose& pose)
{
    const c_draw_range range = {piece.geometry.get()};
    if (piece.tag == mesh_material_glass)
        set.add_skinned_glass_item(camera, range, at, {appearance.light_factor, glass_color}, pose);
    else if (piece.tag != mesh_material_additive)
        set.add_skinned_item(range, at, get_piece_style(appearance), pose);
    else if (appearance.opacity > 0)
        set.add_additive_skinned_item(range, at, get_piece_style(appearance), pose);
    if (piece.tag == mesh_material_opaque || piece.tag == mesh_material_glass)
        set.add_skinned_shadow_caster(range, at, pose.bones, /*rain only*/ piece.tag == mesh_material_glass);
}

void submit_skinned_mesh(c_draw_list_set& set, const c_skeletal_animation& mesh, const mm_vec3d& camera,
                         const c_draw_placement& at, const c_mesh_appearance& appearance, const c_draw_pose& pose)
{
    for (const c_skinned_mesh& piece : mesh.meshes)
        submit_skinned_piece(set, piece, camera, at, appearance, pose);
}

void submit_emissive_skinned_mesh(c_draw_list_set& set, const c_skeletal_animation& mesh, const c_draw_placement& at,
                                  const c_mesh_appearance& appearance, const c_draw_pose& pose)
{
    if (!mesh.meshes.empty())
        set.add_additive_skinned_item({mesh.meshes[0].geometry.get()}, at, get_piece_style(appearance), pose);
}

void submit_sky_mesh(c_draw_list_set& set, const c_resource_mesh& mesh, const mm_mat4d& transform,
                     const mm_mat4d& previous_transform, float light_factor)
{
    for (const c_resource_submesh& piece : mesh.submeshes)
        set.add_sky_item({piece.geometry}, {transform, previous_transform}, {light_factor});
}

void submit_smoke_mesh(c_draw_list_set& set, const c_resource_mesh& mesh, const mm_mat4d& transform,
                       const mm_mat4d& previous_transform)
{
    for (const c_resource_submesh& piece : mesh.submeshes)
        if (piece.tag == mesh_material_opaque)
            set.add_smoke_item(piece.geometry, previous_transform, transform, {255, 255, 255, 255});
}

mm_mat4 mat4_slerp_rotation(const mm_mat4& from, const mm_mat4& to, float t)
{
    mm_mat4 blended = mat4_slerp(from, to, t);
    mat4_get_translation(blended) = {};
    return blended;
}

mm_aabb light_cone_bounds(const mm_vec3d& origin, const mm_vec3& direction, float cone_angle, float length)
{
    const mm_vec3d end = origin + vec3d_init_from_vec3(direction * length);
    const double radius = 2 * std::tan(cone_angle / 2) * length;
    const mm_vec3d extent = {radius, radius, radius};
    return {vec3d_min(end - extent, origin), vec3d_max(end + extent, origin)};
}
