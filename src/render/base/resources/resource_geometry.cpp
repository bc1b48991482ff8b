#include "render/base/resources/resource_geometry.h"

#include "render/base/opengl.h"

void mm_resource_geometry::create(mm_file_system& files)
{
    glGenBuffers(1, &vertices.gl_buffer);
    glGenBuffers(1, &indices.gl_buffer);
}

void mm_resource_geometry::release()
{
    for (buffer* deleted : {&vertices, &indices})
    {
        glDeleteBuffers(1, &deleted->gl_buffer);
        deleted->gl_buffer = 0;
    }
}

void mm_resource_geometry::upload()
{
    const auto send = [](uint32_t target, buffer& sent)
    {
        if (sent.pending.empty())
            return;
        glBindBuffer(target, sent.gl_buffer);
        if (sent.pending.size == sent.uploaded_size)
            glBufferSubData(target, 0, sent.pending.size, sent.pending.data);
        else
            glBufferData(target, sent.pending.size, sent.pending.data, GL_STATIC_DRAW);
        glBindBuffer(target, 0);
        sent.uploaded_size = sent.pending.size;
        sent.uploaded_count = sent.pending_count;
        sent.pending.free();
    };
    send(GL_ARRAY_BUFFER, vertices);
    send(GL_ELEMENT_ARRAY_BUFFER, indices);
}
