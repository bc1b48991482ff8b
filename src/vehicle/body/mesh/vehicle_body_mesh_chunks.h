// The uploaded static mesh of a vehicle body, in chunks of 16 voxels, so that a change only replaces a few buffers.
#pragma once

#include "render/base/resources/owned_resource.h"
#include "vehicle/framework/mesh/mesh_build_data.h"

// The geometry of one chunk before it is uploaded.
struct c_vehicle_body_chunk_mesh
{
    bool empty() const { return parts.empty() || parts[0].streams[0].vertices.empty(); }

    mm_vec3i origin;
    std::vector<c_vehicle_mesh_part> parts;
};

struct c_vehicle_body_mesh_record
{
    // Uploads nothing if stream 0 is empty.
    void upload(c_resource_manager_deferred& resources, const c_vehicle_mesh_part& part);

    c_owned_geometry geometry[c_vehicle_mesh_part::stream_count]; // unbound for an empty stream
    uint32_t index_counts[c_vehicle_mesh_part::stream_count] = {};
    mm_aabb bounds; // of stream 0, in the body
};

struct c_vehicle_body_mesh_chunk
{
    c_vehicle_body_mesh_record& add_record() { return records.emplace_back(); }
    void release() { records.clear(); }

    std::vector<c_vehicle_body_mesh_record> records;
    mm_aabb bounds;
    mm_vec3i origin; // its lowest voxel
};

class c_vehicle_body_mesh_chunks
{
public:
    static constexpr int32_t chunk_size = 16; // voxels

    c_vehicle_body_mesh_chunk& find_or_add_chunk(const mm_vec3i& origin);
    void remove_chunk(const mm_vec3i& origin);
    // Replaces the chunk at the mesh's origin, or removes it if the mesh is empty.
    void replace_chunk(c_resource_manager_deferred& resources, const c_vehicle_body_chunk_mesh& mesh);
    void release_all() { chunks.clear(); }
    // Without any geometry the bounds are inverted: the minimum is above the maximum.
    void update_bounds();

    std::vector<c_vehicle_body_mesh_chunk> chunks;
    mm_aabb bounds;
};

// Creates the geometry and queues its upload. Does nothing for a mesh without triangles.
void upload_mesh(c_resource_manager_deferred& resources, const c_mesh_build_data& mesh, c_owned_geometry& geometry);
