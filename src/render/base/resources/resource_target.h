// Render targets: framebuffers with texture attachments. A target never changes its size.
#pragma once

#include <vector>

#include "foundation/math/vector.h"
#include "foundation/string.h"
#include "render/base/resources/resource.h"

enum class e_target_format : uint32_t
{
    none = 0,
    depth = 1,
    depth_comparison = 2, // For shadow maps.
    depth_stencil = 3,
    rgba8 = 4,
    rgba16f = 5,
    rgba32f = 6,
    r8 = 7,
    r16f = 8,
    rg8 = 9,
    rg16f = 10
};

class mm_resource_target_base : public mm_resource
{
public:
    struct attachment
    {
        e_target_format format;
        uint32_t gl_texture = 0;
    };

    void bind() const; // Also sets the viewport.
    // Binds the target and clears the chosen buffers, using the current clear color.
    void clear(bool clear_color, bool clear_depth, bool clear_stencil) const;
    // Copies this target's rectangle; null is the default framebuffer. Copying a depth-stencil attachment's depth also
    // copies its stencil.
    virtual void blit_to(const mm_resource_target_base* destination, bool copy_color, bool copy_depth,
                         bool copy_stencil) const;
    void copy_stencil_from(const mm_resource_target_base& source) const;

    void create(mm_file_system& files) override;
    void release() override;

    const uint32_t width, height;
    const mm_string name;
    uint32_t gl_framebuffer = 0;
    attachment depth;

protected:
    // A size of 0 becomes 1.
    mm_resource_target_base(uint32_t width, uint32_t height, e_target_format depth_format, const mm_string& name);

    virtual void create_color_attachments() = 0;                                 // Called with the framebuffer bound.
    void create_attachment(attachment& created, uint32_t color_index = 0) const; // Leaves the texture bound.
    static void release_attachment(attachment& released);
};

// At most one color and one depth attachment.
class mm_resource_target final : public mm_resource_target_base
{
public:
    mm_resource_target(uint32_t width, uint32_t height, e_target_format color_format, e_target_format depth_format,
                       const mm_string& name);

    void bind_and_clear(mm_color8 clear_color, bool clear_depth) const; // Leaves the clear color opaque black.
    void release() override;

    attachment color;

private:
    void create_color_attachments() override;
};

// Up to five color attachments; colors[i] receives fragment output i.
class mm_resource_target_multiple final : public mm_resource_target_base
{
public:
    static constexpr uint32_t max_colors = 5;

    mm_resource_target_multiple(uint32_t width, uint32_t height, const std::vector<e_target_format>& color_formats,
                                e_target_format depth_format, const mm_string& name);

    void release() override;

    std::vector<attachment> colors;

private:
    void create_color_attachments() override;
};

// One color attachment with a mip chain, and no depth.
class mm_resource_target_mipmapped final : public mm_resource_target_base
{
public:
    mm_resource_target_mipmapped(uint32_t width, uint32_t height, e_target_format color_format,
                                 uint32_t mip_level_count, const mm_string& name);

    void generate_mipmaps() const; // Leaves the texture bound to unit 0.
    void blit_to(const mm_resource_target_base* destination, bool copy_color, bool copy_depth,
                 bool copy_stencil) const override; // Copies only color.
    void release() override;

    attachment color;
    const uint32_t mip_level_count; // Levels below the full-size one.

private:
    void create_color_attachments() override;
};
