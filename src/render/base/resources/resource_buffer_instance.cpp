#include "render/base/resources/resource_buffer_instance.h"

#include "render/base/opengl.h"

mm_resource_buffer_instance::mm_resource_buffer_instance(uint32_t element_count)
{
    data.resize(element_count * element_size);
}

void mm_resource_buffer_instance::create(mm_file_system& files)
{
    glGenBuffers(1, &gl_buffer);
    glBindBuffer(GL_UNIFORM_BUFFER, gl_buffer);
    glBufferData(GL_UNIFORM_BUFFER, data.size, data.data, GL_STATIC_DRAW);
    glBindBuffer(GL_UNIFORM_BUFFER, 0);
}

void mm_resource_buffer_instance::release()
{
    glDeleteBuffers(1, &gl_buffer);
    gl_buffer = 0;
}

bool mm_resource_buffer_instance::update_range(uint32_t offset, const mm_buffer& bytes)
{
    if (uint64_t{offset} + bytes.size > data.size)
        return false;
    if (bytes.size != 0)
        std::memcpy(data.data + offset, bytes.data, bytes.size);
    if (gl_buffer != 0)
    {
        glBindBuffer(GL_UNIFORM_BUFFER, gl_buffer);
        glBufferSubData(GL_UNIFORM_BUFFER, offset, bytes.size, bytes.data);
        glBindBuffer(GL_UNIFORM_BUFFER, 0);
    }
    return true;
}
