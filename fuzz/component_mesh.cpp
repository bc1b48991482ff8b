// Parses any bytes as the mesh of a component, picks it with a ray and merges it.
#include "vehicle/framework/mesh/component_mesh.h"
#include "require.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    mm_buffer file(data, static_cast<uint32_t>(size));
    c_component_mesh mesh;
    mesh.parse(file);
    require(mesh.indices.empty() || !mesh.vertices.empty());

    float distance;
    mm_color8 color;
    mesh.raycast({{0, 1, 0}, {0, -1, 0}}, {}, false, distance, color);
    c_mesh_build_data merged;
    c_mesh_render_list list;
    uint32_t piece_count = 0;
    for (uint32_t layer = 0; layer < c_component_mesh::layer_count; ++layer)
    {
        piece_count += static_cast<uint32_t>(mesh.pieces[layer].size());
        if (merged.vertices.size() < 100000)
            mesh.append_pieces_to_build_data(layer, {}, layer == 1, {}, merged);
    }
    require(merged.vertices.size() == merged.indices.size());
    if (piece_count < 1000)
    {
        mesh.add_all_pieces_to_render_list(list, {}, {}, false, {}, false, false);
        require(list.size() == piece_count);
    }
    return 0;
}
