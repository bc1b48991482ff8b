// A vertex and an index buffer on the GPU. The CPU copy is freed after each upload.
#pragma once

#include "foundation/string.h"
#include "render/base/resources/resource.h"

class mm_resource_geometry final : public mm_resource
{
public:
    void create(mm_file_system& files) override;
    void release() override;
    void upload() override;

    // Moves the arrays out of an mm_geometry_data. Mark the geometry as changed afterwards.
    template <class geometry_data> void take_data(geometry_data& data)
    {
        vertex_stride = sizeof(*data.get_vertices());
        vertices.pending.swap(data.vertices);
        vertices.pending_count = data.vertex_count;
        indices.pending.swap(data.indices);
        indices.pending_count = data.index_count;
    }

    struct buffer
    {
        mm_buffer pending; // Data to upload; empty if there is none.
        uint32_t pending_count = 0;
        uint32_t uploaded_size = 0; // bytes
        uint32_t uploaded_count = 0;
        uint32_t gl_buffer = 0;
    };

    buffer vertices;
    buffer indices;             // u16 indices; drawing uses the uploaded count.
    uint32_t vertex_stride = 0; // bytes
};
