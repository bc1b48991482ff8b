// Adds whole meshes to a draw-list set: each piece goes to the list of its material, followed by its shadow caster.
#pragma once

#include "render/scene/draw_list_set.h"

class c_skeletal_animation;
struct c_skinned_mesh;

// The tag of a mesh piece.
enum e_mesh_material : uint32_t
{
    mesh_material_opaque = 0,
    mesh_material_glass = 1,
    mesh_material_additive = 2,
    mesh_material_lava = 3
};

inline constexpr mm_color8 glass_color = {0, 0, 0, 127};

struct c_mesh_appearance
{
    float light_factor = 1;
    float opacity = 0; // Of the additive and lava pieces, which are left out at 0.
    mm_color8 color = {255, 255, 255, 255};
    bool is_force_color = false;
    bool is_late = false; // Opaque pieces are drawn after the first depth copy.
};

void submit_mesh(c_draw_list_set& set, const c_resource_mesh& mesh, const mm_vec3d& camera, const mm_mat4d& transform,
                 const mm_mat4d& previous_transform, const c_mesh_appearance& appearance);
// Fades the opaque pieces and leaves out lava.
void submit_mesh_dithered(c_draw_list_set& set, const c_resource_mesh& mesh, const mm_vec3d& camera,
                          const mm_mat4d& transform, const mm_mat4d& previous_transform,
                          const c_mesh_appearance& appearance, float dither_opacity);
void submit_skinned_piece(c_draw_list_set& set, const c_skinned_mesh& piece, const mm_vec3d& camera,
                          const c_draw_placement& at, const c_mesh_appearance& appearance, const c_draw_pose& pose);
void submit_skinned_mesh(c_draw_list_set& set, const c_skeletal_animation& mesh, const mm_vec3d& camera,
                         const c_draw_placement& at, const c_mesh_appearance& appearance, const c_draw_pose& pose);
// Makes the first piece glow, whatever its material.
void submit_emissive_skinned_mesh(c_draw_list_set& set, const c_skeletal_animation& mesh, const c_draw_placement& at,
                                  const c_mesh_appearance& appearance, const c_draw_pose& pose);
void submit_sky_mesh(c_draw_list_set& set, const c_resource_mesh& mesh, const mm_mat4d& transform,
                     const mm_mat4d& previous_transform, float light_factor);
void submit_smoke_mesh(c_draw_list_set& set, const c_resource_mesh& mesh, const mm_mat4d& transform,
                       const mm_mat4d& previous_transform);

// Returns the spherical blend of two rotations, without a translation.
mm_mat4 mat4_slerp_rotation(const mm_mat4& from, const mm_mat4& to, float t);
// `cone_angle` is the full opening angle, in radians.
mm_aabb light_cone_bounds(const mm_vec3d& origin, const mm_vec3& direction, float cone_angle, float length);
