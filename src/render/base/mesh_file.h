// What the files of meshes consist of: blocks of vertices, the indices of the triangles, and the pieces that these
// form. Little-endian and packed: four bytes and u16, both ignored; u16 count of vertex blocks; for each u16 count of
// vertices, u32 format and the vertices; u32 count of indices, u16 each; u16 count of pieces.
#pragma once

#include <cstring>
#include <vector>

#include "foundation/byte_stream.h"
#include "foundation/geometry.h"
#include "render/base/geometry_data.h"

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
    void parse(mm_buffer& file); // takes what is there of a file that was cut off

    std::vector<std::vector<mm_vf_pos_clr_normal>> blocks;
    std::vector<uint16_t> indices;
    std::vector<mm_mesh_piece> pieces;
};

// All or, when the bytes end before, none.
template <class element> void read_mesh_elements(mm_byte_stream& stream, std::vector<element>& elements, uint64_t count)
{
    const uint64_t size = count * sizeof(element);
    if (size == 0 || size > stream.bytes_left)
        return;
    elements.resize(count);
    std::memcpy(elements.data(), stream.cursor, size);
    stream.cursor += size;
    stream.bytes_left -= static_cast<uint32_t>(size);
}
