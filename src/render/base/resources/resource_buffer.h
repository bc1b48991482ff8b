// Vertex, index and instance buffers. Each keeps a CPU copy: write to it, then call mark_changed of the manager's
// `buffers`.
#pragma once

#include <span>

#include "foundation/string.h"
#include "render/base/resources/resource.h"

// The values are OpenGL's buffer targets.
enum class e_buffer_target : uint32_t
{
    vertex = 0x8892,
    index = 0x8893,
    uniform = 0x8A11
};

struct mm_gpu_statistics
{
    uint32_t buffer_count = 0;
    uint64_t buffer_bytes = 0; // As allocated when the buffers were created.
    uint64_t upload_count = 0;
};

inline mm_gpu_statistics g_gpu_statistics; // Render thread only.

class mm_resource_buffer : public mm_resource
{
public:
    mm_resource_buffer(e_buffer_target target, uint32_t count, uint32_t stride);

    void resize(uint32_t new_count); // Keeps the elements that fit. The next upload reallocates the OpenGL buffer.
    void bind() const;

    void create(mm_file_system& files) override;
    void release() override;
    void upload() override;

    const e_buffer_target target;
    const uint32_t stride; // Bytes per element.
    uint32_t count = 0;
    uint32_t uploaded_count = 0;
    mm_buffer data;
    uint32_t gl_buffer = 0;
};

template <e_buffer_target buffer_target> class mm_resource_buffer_type : public mm_resource_buffer
{
public:
    mm_resource_buffer_type(uint32_t count, uint32_t stride) : mm_resource_buffer(buffer_target, count, stride) {}
};

using mm_resource_buffer_vertex = mm_resource_buffer_type<e_buffer_target::vertex>;

template <class format> class mm_resource_buffer_vertex_type final : public mm_resource_buffer_vertex
{
public:
    explicit mm_resource_buffer_vertex_type(uint32_t count) : mm_resource_buffer_vertex(count, sizeof(format)) {}

    std::span<format> get_vertices() { return {reinterpret_cast<format*>(data.data), count}; }
};

class mm_resource_buffer_index final : public mm_resource_buffer_type<e_buffer_target::index>
{
public:
    explicit mm_resource_buffer_index(uint32_t count) : mm_resource_buffer_type(count, sizeof(uint16_t)) {}

    uint16_t* get_indices() { return reinterpret_cast<uint16_t*>(data.data); }
};

// A uniform buffer with one block for each instance of an instanced draw call.
class mm_resource_buffer_instance final : public mm_resource_buffer_type<e_buffer_target::uniform>
{
public:
    static constexpr uint32_t element_size = 64; // Bytes.

    explicit mm_resource_buffer_instance(uint32_t count) : mm_resource_buffer_type(count, element_size) {}

    // Updates a byte range at once. False if it reaches beyond the buffer.
    [[nodiscard]] bool update_range(uint32_t offset, const mm_buffer& bytes);
};
