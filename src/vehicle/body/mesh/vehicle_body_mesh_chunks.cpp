#include "vehicle/body/mesh/vehicle_body_mesh_chunks.h"

#include <cfloat>

namespace
{
constexpr mm_aabb inverted_bounds = {{DBL_MAX, DBL_MAX, DBL_MAX}, {-DBL_MAX, -DBL_MAX, -DBL_MAX}};

void widen_bounds(mm_aabb& bounds, const mm_aabb& other)
{
    for (uint32_t axis = 0; axis < 3; ++axis)
    {
        bounds.min[axis] = std::min(bounds.min[axis], other.min[axis]);
        bounds.max[axis] = std::max(bounds.max[axis], other.max[axis]);
    }
}
} // namespace

void upload_mesh(c_resource_manager_deferred& resources, const c_mesh_build_data& mesh, c_owned_geometry& geometry)
{
    if (mesh.vertices.empty() || mesh.indices.empty())
        return;
    mm_geometry_data<mm_vf_pos_clr_normal> data(static_cast<uint32_t>(mesh.vertices.size()),
                                                static_cast<uint32_t>(mesh.indices.size()));
    std::ranges::copy(mesh.vertices, data.get_vertices());
    std::ranges::copy(mesh.indices, data.get_indices());
    resources.create_geometry(geometry.bind(resources));
    resources.update_object_geometry(geometry.get(), data);
}

void c_vehicle_body_mesh_record::upload(c_resource_manager_deferred& resources, const c_vehicle_mesh_part& part)
{
    if (part.streams[0].indices.empty())
        return;
    for (uint32_t i = 0; i < c_vehicle_mesh_part::stream_count; ++i)
    {
        upload_mesh(resources, part.streams[i], geometry[i]);
        index_counts[i] = static_cast<uint32_t>(part.streams[i].indices.size());
    }
    bounds = inverted_bounds;
    for (const mm_vf_pos_clr_normal& vertex : part.streams[0].vertices)
        widen_bounds(bounds, {vec3d_init_from_vec3(vertex.position), vec3d_init_from_vec3(vertex.position)});
}

c_vehicle_body_mesh_chunk& c_vehicle_body_mesh_chunks::find_or_add_chunk(const mm_vec3i& origin)
{
    const auto found = std::ranges::find(chunks, origin, &c_vehicle_body_mesh_chunk::origin);
    return found != chunks.end() ? *found : chunks.emplace_back(c_vehicle_body_mesh_chunk{.origin = origin});
}

void c_vehicle_body_mesh_chunks::remove_chunk(const mm_vec3i& origin)
{
    std::erase_if(chunks, [&](const c_vehicle_body_mesh_chunk& chunk) { return chunk.origin == origin; });
}

void c_vehicle_body_mesh_chunks::replace_chunk(c_resource_manager_deferred& resources,
                                               const c_vehicle_body_chunk_mesh& mesh)
{
    if (mesh.empty())
        return remove_chunk(mesh.origin);
    c_vehicle_body_mesh_chunk& chunk = find_or_add_chunk(mesh.origin);
    chunk.release();
    for (const c_vehicle_mesh_part& part : mesh.parts)
        if (!part.streams[0].indices.empty())
            chunk.add_record().upload(resources, part);
}

void c_vehicle_body_mesh_chunks::update_bounds()
{
    bounds = inverted_bounds;
    for (c_vehicle_body_mesh_chunk& chunk : chunks)
    {
        chunk.bounds = inverted_bounds;
        for (const c_vehicle_body_mesh_record& record : chunk.records)
            widen_bounds(chunk.bounds, record.bounds);
        widen_bounds(bounds, chunk.bounds);
    }
}
