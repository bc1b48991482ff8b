// CPU-side mesh data for a surface or for the merged static mesh of a vehicle body.
#pragma once

#include <vector>

#include "foundation/math/geometry.h"
#include "foundation/math/matrix.h"
#include "render/base/resources/geometry_data.h"

struct c_mesh_build_data
{
    // Replaces the contents with the mesh of a surface shape (surface_shapes.h), plain white or with a thin dark
    // outline. Triangles are clockwise when seen from the front.
    void build_surface_mesh(uint32_t new_shape, uint32_t trans_type, const mm_mat4& new_transform, bool double_sided);
    void build_surface_mesh_outlined(uint32_t new_shape, uint32_t trans_type, const mm_mat4& new_transform,
                                     bool double_sided);

    // Finds the first front-facing triangle that the ray hits.
    bool raycast(const mm_ray_dir& ray, const mm_mat4d& world_transform, float& out_distance) const;

    std::vector<uint16_t> indices;
    std::vector<mm_vf_pos_clr_normal> vertices;
    mm_mat4 transform; // used by the last build
    uint32_t shape = 0;
};

// A piece of a body's merged mesh, small enough for 16-bit indices. It has one stream per mesh layer; surfaces go into
// stream 0.
struct c_vehicle_mesh_part
{
    static constexpr uint32_t stream_count = 3;
    static constexpr size_t max_vertices = 65534; // of all streams together

    size_t get_vertex_count() const
    {
        return streams[0].vertices.size() + streams[1].vertices.size() + streams[2].vertices.size();
    }

    c_mesh_build_data streams[stream_count];
};

// Finds the first front-facing triangle that the ray hits, and its first vertex. All indices must be in range.
bool raycast_triangles(const std::vector<uint16_t>& indices, const std::vector<mm_vf_pos_clr_normal>& vertices,
                       const mm_ray_dir& ray, const mm_mat4d& world_transform, bool reverse_winding,
                       float& out_distance, uint32_t& out_first_vertex);
