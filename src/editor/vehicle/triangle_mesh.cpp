#include "editor/vehicle/triangle_mesh.h"

#include "editor/vehicle/editor_voxels.h"
#include "vehicle/body/mesh/vehicle_body_drawing.h"
#include "vehicle/body/mesh/vehicle_body_meshes.h"

// With `colors`, the vertices' paint keys are replaced.
static void append_mesh(c_triangle_mesh& out, const std::vector<mm_vf_pos_clr_normal>& vertices,
                        std::span<const uint16_t> indices, const mm_mat4d& transform, const c_component_colors* colors)
{
    const auto first = static_cast<uint32_t>(out.vertices.size());
    for (const mm_vf_pos_clr_normal& vertex : vertices)
    {
        mm_color8 c = vertex.color;
        if (colors && std::abs(c.g - 125) < 3 && c.b < 3)
            c = c.r > 252 ? colors->a : std::abs(c.r - 155) < 3 ? colors->b : std::abs(c.r - 55) < 3 ? colors->c : c;
        out.vertices.push_back({transform * vec3d_init_from_vec3(vertex.position),
                                vec3_normalized(mat4d_get_rotation(transform) * vertex.normal), c});
    }
    for (const uint16_t index : indices.first(indices.size() / 3 * 3))
        out.indices.push_back(first + index);
}

c_triangle_mesh build_triangle_mesh(c_scene_vehicle& vehicle)
{
    c_triangle_mesh out;
    for (const auto& body : vehicle.bodies)
    {
        const mm_mat4d transform = mat4d_init_from_mat4(body->local_transform);
        c_vehicle_chunk_queue chunks;
        for (const auto& component : body->components)
            body->queue_component_chunks(*component, chunks);
        for (const c_vehicle_chunk_queue::entry& entry : chunks.entries)
        {
            const c_vehicle_body_chunk_mesh chunk =
                build_main_chunk(*body, entry.get_origin(), /*editor_variant*/ false);
            for (const c_vehicle_mesh_part& part : chunk.parts)
                for (const uint32_t stream : {0, 2, 1})
                    append_mesh(out, part.streams[stream].vertices, part.streams[stream].indices, transform, nullptr);
        }
        c_mesh_render_list items;
        render_body(*body, items, transform, transform, {.is_forced = true});
        for (const c_mesh_render_instance& item : items)
            if (item.mesh && size_t{item.first_index} + item.index_count <= item.mesh->indices.size())
                append_mesh(out, item.mesh->vertices,
                            std::span(item.mesh->indices).subspan(item.first_index, item.index_count),
                            item.world_transform, &item.colors);
    }
    return out;
}
