// The mesh file format: vertex blocks, triangle indices and pieces (submeshes). Little-endian and packed: four bytes
// and a u16, both ignored; u16 block count; per block a u16 vertex count, a u32 format and the vertices; u32 index
// count and the u16 indices; u16 piece count and the pieces.
#pragma once

#include <vector>

#include "foundation/io/byte_stream.h"
#include "foundation/math/geometry.h"
#include "render/base/resources/geometry_data.h"

struct mm_mesh_piece
{
    void serialize(mm_byte_stream& stream);

    uint32_t first_index = 0; // The indices refer to vertices of the piece's block.
    uint32_t index_count = 0;
    uint16_t block = 0;
    uint16_t tag = 0; // Selects the material.
    mm_aabb bounds;
};

struct mm_mesh_file
{
    // Parses as much as a truncated file holds. In a component's mesh only the first block has vertices, and only if
    // its format is mm_vf_pos_clr_normal.
    void parse(mm_buffer& file, bool is_of_component = false);

    std::vector<std::vector<mm_vf_pos_clr_normal>> blocks;
    std::vector<uint16_t> indices;
    std::vector<mm_mesh_piece> pieces;
};
