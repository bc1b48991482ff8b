#include "render/base/resources/resource_buffer.h"

#include "render/base/opengl.h"

mm_resource_buffer::mm_resource_buffer(e_buffer_target target, uint32_t count, uint32_t stride)
    : target(target), stride(stride)
{
    resize(count);
}

void mm_resource_buffer::resize(uint32_t new_count)
{
    count = new_count;
    data.resize(count * stride);
}

void mm_resource_buffer::bind() const
{
    glBindBuffer(static_cast<uint32_t>(target), gl_buffer);
}

void mm_resource_buffer::create(mm_file_system& files)
{
    glGenBuffers(1, &gl_buffer);
    bind();
    glBufferData(static_cast<uint32_t>(target), data.size, data.data, GL_STATIC_DRAW);
    glBindBuffer(static_cast<uint32_t>(target), 0);
    uploaded_count = count;
    gpu_bytes = data.size;
    ++g_gpu_statistics.buffer_count;
    g_gpu_statistics.buffer_bytes += gpu_bytes;
}

void mm_resource_buffer::release()
{
    glDeleteBuffers(1, &gl_buffer);
    gl_buffer = 0;
    --g_gpu_statistics.buffer_count;
    g_gpu_statistics.buffer_bytes -= std::exchange(gpu_bytes, 0);
}

void mm_resource_buffer::upload()
{
    bind();
    if (std::exchange(uploaded_count, count) == count)
        glBufferSubData(static_cast<uint32_t>(target), 0, data.size, data.data);
    else
        glBufferData(static_cast<uint32_t>(target), data.size, data.data, GL_STATIC_DRAW);
    glBindBuffer(static_cast<uint32_t>(target), 0);
    ++g_gpu_statistics.upload_count;
}

bool mm_resource_buffer_instance::update_range(uint32_t offset, const mm_buffer& bytes)
{
    if (uint64_t{offset} + bytes.size > data.size)
        return false;
    if (bytes.size != 0)
        std::memcpy(data.data + offset, bytes.data, bytes.size);
    if (gl_buffer != 0)
    {
        bind();
        glBufferSubData(GL_UNIFORM_BUFFER, offset, bytes.size, bytes.data);
        glBindBuffer(GL_UNIFORM_BUFFER, 0);
    }
    return true;
}
