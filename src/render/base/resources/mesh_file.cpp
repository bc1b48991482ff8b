#include "render/base/resources/mesh_file.h"

#include <cstring>

static constexpr uint32_t position_color_normal = 19; // the format of mm_vf_pos_clr_normal

// Reads all elements, or none if the stream is too short.
template <class element>
static void read_elements(mm_byte_stream& stream, std::vector<element>& elements, uint64_t count)
{
    const uint64_t size = count * sizeof(element);
    if (size == 0 || size > stream.bytes_left)
        return;
    elements.resize(count);
    std::memcpy(elements.data(), stream.cursor, size);
    stream.cursor += size;
    stream.bytes_left -= static_cast<uint32_t>(size);
}

void mm_mesh_piece::serialize(mm_byte_stream& stream)
{
    mm_string unused_texts[2];
    mm_vec3 unused_numbers;
    stream.serialize(first_index, index_count, block, tag, bounds, unused_texts[0], unused_texts[1], unused_numbers);
}

void mm_mesh_file::parse(mm_buffer& file, bool is_of_component)
{
    *this = {};
    mm_byte_stream stream(file, false);
    uint32_t header = 0;
    uint16_t header_value = 0, block_count = 0;
    stream.serialize(header, header_value, block_count);
    for (uint32_t i = 0; i < block_count && !stream.has_failed(); ++i)
    {
        uint16_t vertex_count = 0;
        uint32_t format = 0;
        stream.serialize(vertex_count, format);
        std::vector<mm_vf_pos_clr_normal>& vertices = blocks.emplace_back();
        if (!is_of_component || (i == 0 && format == position_color_normal))
            read_elements(stream, vertices, vertex_count);
    }
    uint32_t index_count = 0;
    stream.serialize(index_count);
    read_elements(stream, indices, index_count);
    uint16_t piece_count = 0;
    stream.serialize(piece_count);
    for (uint32_t i = 0; i < piece_count; ++i)
    {
        mm_mesh_piece piece;
        stream.serialize(piece);
        if (stream.has_failed())
            break;
        pieces.push_back(piece);
    }
}
