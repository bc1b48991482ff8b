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

// Indexed by e_target_format.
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

mm_resource_target_base::mm_resource_target_base(uint32_t width, uint32_t height, e_target_format depth_format,
                                                 const mm_string& name)
    : width(std::max(width, 1u)), height(std::max(height, 1u)), name(name), depth{depth_format}
{
}

void mm_resource_target_base::create_attachment(attachment& created, uint32_t color_index) const
{
    if (created.format == e_target_format::none)
        return;
    const attachment_format& format = formats[static_cast<uint32_t>(created.format)];
    glGenTextures(1, &created.gl_texture);
    bind_texture(0, created.gl_texture);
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
    glFramebufferTexture2D(GL_FRAMEBUFFER, format.attachment + color_index, GL_TEXTURE_2D, created.gl_texture, 0);
}

void mm_resource_target_base::release_attachment(attachment& released)
{
    glDeleteTextures(1, &released.gl_texture);
    released.gl_texture = 0;
}

void mm_resource_target_base::create(mm_file_system& files)
{
    glGenFramebuffers(1, &gl_framebuffer);
    glBindFramebuffer(GL_FRAMEBUFFER, gl_framebuffer);
    create_color_attachments();
    create_attachment(depth);
    glBindTexture(GL_TEXTURE_2D, 0);
    glBindFramebuffer(GL_FRAMEBUFFER, 0);
}

void mm_resource_target_base::release()
{
    glDeleteFramebuffers(1, &gl_framebuffer);
    gl_framebuffer = 0;
    release_attachment(depth);
}

void mm_resource_target_base::bind() const
{
    glBindFramebuffer(GL_FRAMEBUFFER, gl_framebuffer);
    glViewport(0, 0, static_cast<int32_t>(width), static_cast<int32_t>(height));
}

static uint32_t get_buffer_mask(bool color, bool depth, bool stencil)
{
    return (color ? GL_COLOR_BUFFER_BIT : 0) | (depth ? GL_DEPTH_BUFFER_BIT : 0) |
           (stencil ? GL_STENCIL_BUFFER_BIT : 0);
}

void mm_resource_target_base::clear(bool clear_color, bool clear_depth, bool clear_stencil) const
{
    if (clear_color)
        glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
    if (clear_depth)
        glDepthMask(GL_TRUE);
    if (clear_stencil)
    {
        glStencilMask(0xFF);
        glClearStencil(0);
    }
    bind();
    if (const uint32_t mask = get_buffer_mask(clear_color, clear_depth, clear_stencil))
        glClear(mask);
}

static void blit_framebuffer(uint32_t source, uint32_t destination, const mm_resource_target_base& sized, uint32_t mask)
{
    const auto width = static_cast<int32_t>(sized.width), height = static_cast<int32_t>(sized.height);
    glBindFramebuffer(GL_READ_FRAMEBUFFER, source);
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, destination);
    glBlitFramebuffer(0, 0, width, height, 0, 0, width, height, mask, GL_NEAREST);
}

void mm_resource_target_base::blit_to(const mm_resource_target_base* destination, bool copy_color, bool copy_depth,
                                      bool copy_stencil) const
{
    copy_stencil |= copy_depth && depth.format == e_target_format::depth_stencil;
    blit_framebuffer(gl_framebuffer, destination ? destination->gl_framebuffer : 0, *this,
                     get_buffer_mask(copy_color, copy_depth, copy_stencil));
}

void mm_resource_target_base::copy_stencil_from(const mm_resource_target_base& source) const
{
    blit_framebuffer(source.gl_framebuffer, gl_framebuffer, *this, GL_STENCIL_BUFFER_BIT);
}

// ---- Single target ----

mm_resource_target::mm_resource_target(uint32_t width, uint32_t height, e_target_format color_format,
                                       e_target_format depth_format, const mm_string& name)
    : mm_resource_target_base(width, height, depth_format, name), color{color_format}
{
}

void mm_resource_target::create_color_attachments()
{
    create_attachment(color);
    if (color.format != e_target_format::none)
        return;
    glDrawBuffer(GL_NONE);
    glReadBuffer(GL_NONE);
}

void mm_resource_target::release()
{
    mm_resource_target_base::release();
    release_attachment(color);
}

void mm_resource_target::bind_and_clear(mm_color8 clear_color, bool clear_depth) const
{
    set_clear_color(clear_color);
    clear(true, clear_depth, false);
    glClearColor(0, 0, 0, 1);
}

// ---- Multiple target ----

mm_resource_target_multiple::mm_resource_target_multiple(uint32_t width, uint32_t height,
                                                         const std::vector<e_target_format>& color_formats,
                                                         e_target_format depth_format, const mm_string& name)
    : mm_resource_target_base(width, height, depth_format, name)
{
    mm_assert(color_formats.size() <= max_colors);
    for (const e_target_format format : color_formats)
        colors.push_back({format});
}

void mm_resource_target_multiple::create_color_attachments()
{
    std::vector<uint32_t> draw_buffers;
    for (uint32_t i = 0; i < colors.size(); ++i)
    {
        create_attachment(colors[i], i);
        draw_buffers.push_back(colors[i].gl_texture != 0 ? GL_COLOR_ATTACHMENT0 + i : GL_NONE);
    }
    glDrawBuffers(static_cast<int32_t>(draw_buffers.size()), draw_buffers.data());
}

void mm_resource_target_multiple::release()
{
    mm_resource_target_base::release();
    for (attachment& color : colors)
        release_attachment(color);
}

// ---- Mipmapped target ----

mm_resource_target_mipmapped::mm_resource_target_mipmapped(uint32_t width, uint32_t height,
                                                           e_target_format color_format, uint32_t mip_level_count,
                                                           const mm_string& name)
    : mm_resource_target_base(width, height, e_target_format::none, name),
      color{color_format},
      mip_level_count(mip_level_count)
{
    mm_assert(color_format >= e_target_format::rgba8);
}

void mm_resource_target_mipmapped::create_color_attachments()
{
    create_attachment(color);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAX_LEVEL, static_cast<int32_t>(mip_level_count));
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR_MIPMAP_NEAREST);
    generate_mipmaps();
}

void mm_resource_target_mipmapped::generate_mipmaps() const
{
    bind_texture(0, color.gl_texture);
    glGenerateMipmap(GL_TEXTURE_2D);
}

void mm_resource_target_mipmapped::blit_to(const mm_resource_target_base* destination, bool copy_color, bool,
                                           bool) const
{
    mm_resource_target_base::blit_to(destination, copy_color, false, false);
}

void mm_resource_target_mipmapped::release()
{
    mm_resource_target_base::release();
    release_attachment(color);
}
