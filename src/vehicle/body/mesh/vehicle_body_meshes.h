// The render meshes of a vehicle body and their builders. A dedicated server has none.
//
// The main set holds the visible faces of all components in their paint. The damage set holds the damaged components,
// with the damage level in the red byte of each vertex.
#pragma once

#include "vehicle/body/mesh/vehicle_body_mesh_chunks.h"

#include <set>

class btConvexShape;
class c_scene_vehicle;
class c_scene_vehicle_body;
class c_scene_vehicle_component_base;
struct c_vehicle_component_surface;

// The chunks that need a rebuild, without duplicates.
class c_vehicle_chunk_queue
{
public:
    struct entry
    {
        auto operator<=>(const entry&) const = default;
        mm_vec3i get_origin() const { return {x, y, z}; }

        const c_scene_vehicle_body* body;
        int32_t x, y, z;
    };

    bool empty() const { return entries.empty(); }

    std::set<entry> entries;
};

// Collects the body's collision shapes as a mesh, each in its own palette color, for the debug view.
class c_vehicle_mesh_builder
{
public:
    // Shapes beyond the range of 16-bit indices are left out.
    void add_box(const mm_vec3& min, const mm_vec3& max);
    void add_triangle_mesh(const btConvexShape& shape, const mm_vec3& offset);
    void upload(c_resource_manager_deferred& resources) { upload_mesh(resources, mesh, geometry); }

    c_mesh_build_data mesh;
    c_owned_geometry geometry;

private:
    uint32_t shape_count = 0;
    bool is_full = false;
};

struct c_vehicle_body_meshes
{
    c_vehicle_body_mesh_chunks main_chunk_meshes;
    c_vehicle_body_mesh_chunks damage_chunk_meshes;
    c_vehicle_mesh_builder debug_mesh;

    // From build_chunk_meshes, which may run on the loading thread, until upload_chunk_meshes.
    std::vector<c_vehicle_body_chunk_mesh> built_main_chunks;
    std::vector<c_vehicle_body_chunk_mesh> built_damage_chunks;
};

// The editor variant outlines the faces.
c_vehicle_body_chunk_mesh build_main_chunk(const c_scene_vehicle_body& body, const mm_vec3i& origin,
                                           bool editor_variant);
c_vehicle_body_chunk_mesh build_damage_chunk(const c_scene_vehicle_body& body, const mm_vec3i& origin);

// Returns true if a facing surface of `neighbor` covers this surface of `component` completely.
bool is_surface_hidden_by_neighbour(const c_vehicle_component_surface& surface,
                                    const c_scene_vehicle_component_base& component,
                                    const c_scene_vehicle_component_base& neighbor);

// Rebuilds the queued chunks of the main sets, after an edit. Bodies that the vehicle no longer has are skipped.
void rebuild_queued_chunks(c_resource_manager_deferred& resources, const c_vehicle_chunk_queue& queue,
                           c_scene_vehicle& vehicle, bool editor_variant);
