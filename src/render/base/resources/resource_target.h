// A place to draw to, in colour, in depth or both, from which textures can be read.
#pragma once

#include "foundation/string.h"
#include "render/base/resources/resource.h"

enum class e_target_format : uint32_t
{
    none = 0,
    depth = 1,
    depth_comparison = 2, // for shadows
    depth_stencil = 3,
    rgba8 = 4,
    rgba16f = 5,
    rgba32f = 6,
    r8 = 7,
    r16f = 8,
    rg8 = 9,
    rg16f = 10
};

class mm_resource_target final : public mm_resource
{
public:
    // A size of 0 counts as 1.
    mm_resource_target(uint32_t width, uint32_t height, e_target_format colour_format, e_target_format depth_format,
                       const mm_string& name);

    void create(mm_file_system& files) override;
    void release() override;

    struct attachment
    {
        e_target_format format;
        uint32_t gl_texture = 0;
    };

    const uint32_t width, height;
    const mm_string name;
    uint32_t gl_framebuffer = 0;
    attachment colour, depth;

private:
    void create_attachment(attachment& created) const;
};
