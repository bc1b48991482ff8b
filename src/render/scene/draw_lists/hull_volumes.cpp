#include "render/scene/draw_lists/hull_volumes.h"

#include <algorithm>

#include "vehicle/body/hull/vehicle_hull.h"
#include "vehicle/body/mesh/vehicle_body_mesh_chunks.h"
#include "vehicle/body/voxels/voxel_face_table.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/framework/mesh/mesh_build_data.h"

namespace
{
// `outward` is 1 if the faces' normals point out of the volume, and -1 if they point into it.
c_volume_mesh build_volume_mesh(c_resource_manager_deferred& resources, std::span<const c_voxel_face> faces,
                                float outward)
{
    constexpr size_t faces_per_part = 16000; // A face has at most four corners.
    c_volume_mesh volume;
    volume.bounds = {{HUGE_VAL, HUGE_VAL, HUGE_VAL}, {-HUGE_VAL, -HUGE_VAL, -HUGE_VAL}};
    for (size_t start = 0; start < faces.size(); start += faces_per_part)
    {
        c_mesh_build_data mesh;
        for (const c_voxel_face& face : faces.subspan(start, std::min(faces_per_part, faces.size() - start)))
        {
            const mm_vec3 normal = voxel_face_kind_unit_normal(face.kind) * outward;
            const size_t first = mesh.vertices.size();
            for (const voxel_face_edge& edge : get_voxel_face_table().kinds[face.kind].edges)
            {
                const mm_vec3 corner = voxel_to_position(face.voxel()) + vec3i_to_vec3(edge.start) * (voxel_size / 2);
                mesh.vertices.push_back({.position = corner, .normal = normal});
                volume.bounds = {vec3d_min(volume.bounds.min, vec3d_init_from_vec3(corner)),
                                 vec3d_max(volume.bounds.max, vec3d_init_from_vec3(corner))};
            }
            const auto side = [&](size_t i)
            { return mesh.vertices[first + i].position - mesh.vertices[first].position; };
            const bool is_clockwise = vec3_dot(vec3_cross(side(2), side(1)), normal) > 0;
            for (size_t i = first + 1; i + 1 < mesh.vertices.size(); ++i)
                for (const size_t index : {first, is_clockwise ? i : i + 1, is_clockwise ? i + 1 : i})
                    mesh.indices.push_back(static_cast<uint16_t>(index));
        }
        upload_mesh(resources, mesh, volume.parts.emplace_back());
    }
    return volume;
}
} // namespace

c_hull_volume_meshes build_hull_volume_meshes(c_resource_manager_deferred& resources, const c_vehicle_hull& hull)
{
    c_hull_volume_meshes meshes;
    std::vector<c_voxel_face> walls;
    for (const std::unique_ptr<c_vehicle_compartment>& compartment : hull.compartments)
    {
        meshes.compartments.push_back(build_volume_mesh(resources, compartment->faces, -1));
        walls.insert(walls.end(), compartment->faces.begin(), compartment->faces.end());
    }
    std::sort(walls.begin(), walls.end());

    std::vector<c_voxel_face> outer;
    hull.elements.for_each(
        [&](const mm_vec3i& voxel, const c_vehicle_hull::element& element)
        {
            for (uint32_t kind = 0; kind < voxel_face_kind_count; ++kind)
                if ((element.walked >> kind & 1) &&
                    !std::binary_search(walls.begin(), walls.end(), c_voxel_face(voxel, kind)))
                    outer.emplace_back(voxel, kind);
        });
    meshes.outer = build_volume_mesh(resources, outer, 1);
    return meshes;
}
