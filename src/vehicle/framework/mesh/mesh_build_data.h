// A mesh in the making: the faces of surfaces, or the merged static mesh of a vehicle body.
#pragma once

#include <vector>

#include "foundation/math/geometry.h"
#include "foundation/math/matrix.h"
#include "render/base/resources/geometry_data.h"

struct c_mesh_build_data
{
    // The face of a shape (surface_shapes.h) in place of what was there: all white, or with a thin dark rim. Triangles
    // run clockwise seen from the side that their normal points to.
    void build_surface_mesh(uint32_t new_shape, uint32_t trans_type, const mm_mat4& new_transform, bool double_sided);
    void build_surface_mesh_outlined(uint32_t new_shape, uint32_t trans_type, const mm_mat4& new_transform,
                                     bool double_sided);

    /// The first triangle that the ray meets from its front.
    bool raycast(const mm_ray_dir& ray, const mm_mat4d& world_transform, float& out_distance) const;

    std::vector<uint16_t> indices;
    std::vector<mm_vf_pos_clr_normal> vertices;
    mm_mat4 transform; // of the last build
    uint32_t shape = 0;
};

/// The first triangle that the ray meets from its front, as the winding has it, and the vertex that its first index
/// names. All indices must name vertices that are there.
bool raycast_triangles(const std::vector<uint16_t>& indices, const std::vector<mm_vf_pos_clr_normal>& vertices,
                       const mm_ray_dir& ray, const mm_mat4d& world_transform, bool reverse_winding,
                       float& out_distance, uint32_t& out_first_vertex);
