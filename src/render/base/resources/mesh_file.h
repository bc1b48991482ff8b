// What the files of meshes consist of: blocks of vertices, the indices of the triangles, and the pieces that these
// form. Little-endian and packed: four bytes and u16, both ignored; u16 count of vertex blocks; for each u16 count of
// vertices, u32 format and the vertices; u32 count of indices, u16 each; u16 count of pieces.
#pragma once

#include <vector>

#include "foundation/io/byte_stream.h"
#include "foundation/math/geometry.h"
#include "render/base/resources/geometry_data.h"

struct mm_mesh_piece
{
    void serialize(mm_byte_stream& stream);

    uint32_t first_index = 0; // the indices name vertices of the piece's block
    uint32_t index_count = 0;
    uint16_t block = 0;
    uint16_t tag = 0; // how it's drawn
    mm_aabb bounds;
};

struct mm_mesh_file
{
    // Takes what is there of a file that was cut off. In the files of vehicle components only the first block has
    // vertices, and only in the format of mm_vf_pos_clr_normal.
    void parse(mm_buffer& file, bool is_of_component = false);

    std::vector<std::vector<mm_vf_pos_clr_normal>> blocks;
    std::vector<uint16_t> indices;
    std::vector<mm_mesh_piece> pieces;
};
