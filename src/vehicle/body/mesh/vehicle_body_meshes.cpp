#include "vehicle/body/mesh/vehicle_body_meshes.h"

#include "vehicle/assembly/scene_vehicle.h"

#include <BulletCollision/CollisionShapes/btShapeHull.h>

namespace
{
// Returns the origins of all chunks that the body has voxels in.
std::vector<mm_vec3i> find_occupied_chunks(const c_scene_vehicle_body& body)
{
    c_vehicle_chunk_queue queue;
    body.voxel_map.for_each([&](const mm_vec3i& voxel, const c_vehicle_voxel_entry&)
                            { body.queue_chunks_in_box(queue, voxel, voxel); });
    std::vector<mm_vec3i> origins;
    for (const c_vehicle_chunk_queue::entry& entry : queue.entries)
        origins.push_back(entry.get_origin());
    return origins;
}

void replace_all_chunks(c_resource_manager_deferred& resources, c_vehicle_body_mesh_chunks& set,
                        const std::vector<c_vehicle_body_chunk_mesh>& built)
{
    set.release_all();
    for (const c_vehicle_body_chunk_mesh& chunk : built)
        set.replace_chunk(resources, chunk);
    set.update_bounds();
}
} // namespace

// ---- Chunks ----

c_vehicle_body_meshes& c_scene_vehicle_body::get_meshes()
{
    if (!meshes)
        meshes = std::make_unique<c_vehicle_body_meshes>();
    return *meshes;
}

void c_scene_vehicle_body::queue_chunks_in_box(c_vehicle_chunk_queue& queue, const mm_vec3i& min,
                                               const mm_vec3i& max) const
{
    constexpr int32_t size = c_vehicle_body_mesh_chunks::chunk_size;
    for (int32_t x = min.x & -size; x <= max.x; x += size)
        for (int32_t y = min.y & -size; y <= max.y; y += size)
            for (int32_t z = min.z & -size; z <= max.z; z += size)
                queue.entries.insert({this, x, y, z});
}

void c_scene_vehicle_body::queue_component_chunks(const c_scene_vehicle_component_base& component,
                                                  c_vehicle_chunk_queue& queue) const
{
    const mm_vec3i a = component.to_body_voxel(component.get_voxel_min());
    const mm_vec3i b = component.to_body_voxel(component.get_voxel_max());
    mm_vec3i low, high;
    for (uint32_t axis = 0; axis < 3; ++axis)
    {
        low[axis] = std::min(a[axis], b[axis]) - 1; // the neighbors' faces may have been uncovered
        high[axis] = std::max(a[axis], b[axis]) + 1;
    }
    queue_chunks_in_box(queue, low, high);
}

void c_scene_vehicle_body::build_chunk_meshes(bool editor_variant)
{
    c_vehicle_body_meshes& built = get_meshes();
    built.built_main_chunks.clear();
    built.built_damage_chunks.clear();
    for (const mm_vec3i& origin : find_occupied_chunks(*this))
    {
        built.built_main_chunks.push_back(build_main_chunk(*this, origin, editor_variant));
        built.built_damage_chunks.push_back(build_damage_chunk(*this, origin));
    }
}

void c_scene_vehicle_body::upload_chunk_meshes(c_resource_manager_deferred& resources)
{
    for (c_scene_vehicle_component_dynamic_base* component : dynamic_components)
        if (component->as_sign())
        {
            component->release_resources(resources);
            component->create_resources(resources);
        }
    c_vehicle_body_meshes& built = get_meshes();
    replace_all_chunks(resources, built.main_chunk_meshes, std::exchange(built.built_main_chunks, {}));
    replace_all_chunks(resources, built.damage_chunk_meshes, std::exchange(built.built_damage_chunks, {}));
}

void c_scene_vehicle_body::rebuild_main_chunk(c_resource_manager_deferred& resources, const mm_vec3i& origin,
                                              bool editor_variant)
{
    get_meshes().main_chunk_meshes.replace_chunk(resources, build_main_chunk(*this, origin, editor_variant));
    meshes->main_chunk_meshes.update_bounds();
}

void c_scene_vehicle_body::rebuild_damage_chunk(c_resource_manager_deferred& resources, const mm_vec3i& origin)
{
    get_meshes().damage_chunk_meshes.replace_chunk(resources, build_damage_chunk(*this, origin));
    meshes->damage_chunk_meshes.update_bounds();
}

void c_scene_vehicle_body::rebuild_all_damage_chunks(c_resource_manager_deferred& resources)
{
    c_vehicle_chunk_queue queue;
    for (const std::unique_ptr<c_scene_vehicle_component_base>& component : components)
        if (component->damage > 0)
            queue_component_chunks(*component, queue);
    std::vector<c_vehicle_body_chunk_mesh> built;
    for (const c_vehicle_chunk_queue::entry& entry : queue.entries)
        built.push_back(build_damage_chunk(*this, entry.get_origin()));
    replace_all_chunks(resources, get_meshes().damage_chunk_meshes, built);
}

void c_scene_vehicle_body::rebuild_damage_chunks(const c_vehicle_chunk_queue& queue)
{
    if (c_resource_manager_deferred* const resources = vehicle->services->resources)
        for (const c_vehicle_chunk_queue::entry& entry : queue.entries)
            rebuild_damage_chunk(*resources, entry.get_origin());
}

void rebuild_queued_chunks(c_resource_manager_deferred& resources, const c_vehicle_chunk_queue& queue,
                           c_scene_vehicle& vehicle, bool editor_variant)
{
    for (const c_vehicle_chunk_queue::entry& entry : queue.entries)
        if (uint32_t index; vehicle.find_body_index(entry.body, index))
            vehicle.bodies[index]->rebuild_main_chunk(resources, entry.get_origin(), editor_variant);
}

// ---- The collision shapes' debug mesh ----

void c_vehicle_mesh_builder::add_box(const mm_vec3& min, const mm_vec3& max)
{
    // Bit i of a corner selects the maximum on axis i.
    constexpr uint32_t sides[6][4] = {{0, 4, 6, 2}, {3, 7, 5, 1}, {1, 5, 4, 0},
                                      {2, 6, 7, 3}, {0, 2, 3, 1}, {5, 7, 6, 4}};
    const mm_color8 color = color8_from_palette_index(++shape_count % 16);
    if (mesh.vertices.size() + 24 > c_vehicle_mesh_part::max_vertices)
        return;
    for (uint32_t side = 0; side < 6; ++side)
    {
        for (const uint32_t corner : {0, 3, 1, 1, 3, 2})
            mesh.indices.push_back(static_cast<uint16_t>(mesh.vertices.size() + corner));
        mm_vec3 normal;
        normal[side / 2] = side % 2 ? 1 : -1;
        for (const uint32_t corner : sides[side])
            mesh.vertices.push_back(
                {{(corner & 1 ? max : min).x, (corner & 2 ? max : min).y, (corner & 4 ? max : min).z}, color, normal});
    }
}

void c_vehicle_mesh_builder::add_triangle_mesh(const btConvexShape& shape, const mm_vec3& offset)
{
    const mm_color8 color = color8_from_palette_index(++shape_count % 16);
    if (is_full) // finding the hulls of thousands of wedges takes seconds
        return;
    btShapeHull hull(&shape);
    if (!hull.buildHull(0))
        return;
    is_full = mesh.vertices.size() + static_cast<size_t>(hull.numIndices()) > c_vehicle_mesh_part::max_vertices;
    if (is_full)
        return;
    for (int first = 0; first + 2 < hull.numIndices(); first += 3)
    {
        mm_vec3 corners[3];
        for (int i = 0; i < 3; ++i)
        {
            const btVector3& point = hull.getVertexPointer()[hull.getIndexPointer()[first + i]];
            corners[i] = vec3_init_from_vec3d({point.x(), point.y(), point.z()}) + offset;
        }
        const mm_vec3 normal = vec3_normalized(vec3_cross(corners[1] - corners[0], corners[2] - corners[0]));
        for (const uint32_t corner : {0, 2, 1})
            mesh.indices.push_back(static_cast<uint16_t>(mesh.vertices.size() + corner));
        for (const mm_vec3& corner : corners)
            mesh.vertices.push_back({corner, color, normal});
    }
}
