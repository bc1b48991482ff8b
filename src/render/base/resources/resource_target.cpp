#include "render/base/resources/resource_target.h"

#include <algorithm>

#include "render/base/opengl.h"

namespace
{

struct attachment_format
{
    int32_t internal_format;
    uint32_t format, type;
    int32_t filter;
    uint32_t attachment;
};

// By e_target_format.
constexpr attachment_format formats[] = {
    {},
    {GL_DEPTH_COMPONENT, GL_DEPTH_COMPONENT, GL_UNSIGNED_INT, GL_NEAREST, GL_DEPTH_ATTACHMENT},
    {GL_DEPTH_COMPONENT, GL_DEPTH_COMPONENT, GL_UNSIGNED_INT, GL_LINEAR, GL_DEPTH_ATTACHMENT},
    {GL_DEPTH24_STENCIL8, GL_DEPTH_STENCIL, GL_UNSIGNED_INT_24_8, GL_NEAREST, GL_DEPTH_STENCIL_ATTACHMENT},
    {GL_RGBA, GL_RGBA, GL_UNSIGNED_BYTE, GL_LINEAR, GL_COLOR_ATTACHMENT0},
    {GL_RGBA16F, GL_RGBA, GL_FLOAT, GL_LINEAR, GL_COLOR_ATTACHMENT0},
    {GL_RGBA32F, GL_RGBA, GL_FLOAT, GL_LINEAR, GL_COLOR_ATTACHMENT0},
    {GL_R8, GL_RED, GL_UNSIGNED_BYTE, GL_LINEAR, GL_COLOR_ATTACHMENT0},
    {GL_R16F, GL_RED, GL_FLOAT, GL_LINEAR, GL_COLOR_ATTACHMENT0},
    {GL_RG, GL_RG, GL_UNSIGNED_BYTE, GL_LINEAR, GL_COLOR_ATTACHMENT0},
    {GL_RG16F, GL_RG, GL_FLOAT, GL_LINEAR, GL_COLOR_ATTACHMENT0},
};

} // namespace

mm_resource_target::mm_resource_target(uint32_t width, uint32_t height, e_target_format colour_format,
                                       e_target_format depth_format, const mm_string& name)
    : width(std::max(width, 1u)), height(std::max(height, 1u)), name(name), colour{colour_format}, depth{depth_format}
{
}

void mm_resource_target::create_attachment(attachment& created) const
{
    const attachment_format& format = formats[static_cast<uint32_t>(created.format)];
    glGenTextures(1, &created.gl_texture);
    glActiveTexture(GL_TEXTURE0);
    glBindTexture(GL_TEXTURE_2D, created.gl_texture);
    const auto set = [](uint32_t parameter, int32_t value) { glTexParameteri(GL_TEXTURE_2D, parameter, value); };
    set(GL_TEXTURE_MAX_LEVEL, 0);
    glTexImage2D(GL_TEXTURE_2D, 0, format.internal_format, static_cast<int32_t>(width), static_cast<int32_t>(height), 0,
                 format.format, format.type, nullptr);
    set(GL_TEXTURE_MAG_FILTER, format.filter);
    set(GL_TEXTURE_MIN_FILTER, format.filter);
    set(GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
    set(GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
    if (created.format == e_target_format::depth_comparison)
    {
        set(GL_TEXTURE_COMPARE_MODE, GL_COMPARE_REF_TO_TEXTURE);
        set(GL_TEXTURE_COMPARE_FUNC, GL_LEQUAL);
    }
    glFramebufferTexture2D(GL_FRAMEBUFFER, format.attachment, GL_TEXTURE_2D, created.gl_texture, 0);
}

void mm_resource_target::create(mm_file_system& files)
{
    glGenFramebuffers(1, &gl_framebuffer);
    glBindFramebuffer(GL_FRAMEBUFFER, gl_framebuffer);
    for (attachment* created : {&colour, &depth})
    {
        if (created->format != e_target_format::none)
            create_attachment(*created);
    }
    if (colour.format == e_target_format::none)
    {
        glDrawBuffer(GL_NONE);
        glReadBuffer(GL_NONE);
    }
    glBindFramebuffer(GL_FRAMEBUFFER, 0);
}

void mm_resource_target::release()
{
    glDeleteFramebuffers(1, &gl_framebuffer);
    gl_framebuffer = 0;
    for (attachment* deleted : {&colour, &depth})
    {
        glDeleteTextures(1, &deleted->gl_texture);
        deleted->gl_texture = 0;
    }
}
