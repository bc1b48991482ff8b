#include "render/base/resources/resource_texture.h"

#include <algorithm>
#include <limits>

#include "foundation/io/file_system.h"
#include "foundation/io/texture_file.h"
#include "render/base/opengl.h"

namespace
{

struct texture_format
{
    int32_t internal_format, srgb_format;
    uint32_t format, type;
    uint32_t pixel_size; // Bytes; 0 for compressed types and those without pixels.
};

constexpr int32_t compressed_srgb_alpha_dxt5 = 0x8C4F; // From EXT_texture_sRGB, which the core header lacks.

// Indexed by mm_texture_data::type.
constexpr texture_format texture_formats[] = {
    {},
    {GL_RED, GL_RED, GL_RED, GL_UNSIGNED_BYTE, 1},
    {GL_RGBA, GL_SRGB8_ALPHA8, GL_RGBA, GL_UNSIGNED_BYTE, 4},
    {GL_COMPRESSED_RGBA_S3TC_DXT5_EXT, compressed_srgb_alpha_dxt5, 0, 0, 0},
    {},
    {GL_RGBA16F, GL_RGBA16F, GL_RGBA, GL_FLOAT, 16},
};
constexpr uint32_t one_byte_type = 1, rgba_type = 2, compressed_type = 3;

const texture_format& format_of(uint32_t type)
{
    return texture_formats[type < std::size(texture_formats) ? type : 0];
}

// Applies to the bound texture.
void apply_anisotropy()
{
    if (g_anisotropy_level <= 1)
        return;
    int32_t count = 0;
    glGetIntegerv(GL_NUM_EXTENSIONS, &count);
    for (int32_t i = 0; i < count; ++i)
    {
        const auto* const name = reinterpret_cast<const char*>(glGetStringi(GL_EXTENSIONS, static_cast<uint32_t>(i)));
        if (std::string_view(name) != "GL_EXT_texture_filter_anisotropic")
            continue;
        float maximum = 1;
        glGetFloatv(GL_MAX_TEXTURE_MAX_ANISOTROPY, &maximum);
        glTexParameterf(GL_TEXTURE_2D, GL_TEXTURE_MAX_ANISOTROPY,
                        std::min(static_cast<float>(g_anisotropy_level), maximum));
        return;
    }
}
} // namespace

mm_resource_texture::mm_resource_texture(mm_file_root root, const mm_string& path, const mm_texture_modes& modes)
    : root(root), path(path), modes(modes)
{
}

mm_resource_texture::~mm_resource_texture() = default;

void mm_resource_texture::create(mm_file_system& files)
{
    if (!pending_image && !path.empty())
    {
        pending_image = std::make_unique<mm_texture_data>();
        if (pending_image->load_file(files, root, path))
            pending_image = nullptr;
    }
    // Later pixels can only replace an image, so a texture that has none yet starts as a transparent texel.
    if (!pending_image && path.empty())
    {
        constexpr uint8_t transparent[4] = {};
        [[maybe_unused]] const bool is_set =
            set_texture_data(rgba_type, 1, 1, mm_buffer(transparent, sizeof transparent));
        mm_assert(is_set);
    }
    if (pending_image)
        send_image(*std::exchange(pending_image, nullptr));
}

void mm_resource_texture::release()
{
    glDeleteTextures(1, &gl_texture);
    gl_texture = gpu_bytes = 0;
}

void mm_resource_texture::send_image(const mm_texture_data& image)
{
    width = image.width;
    height = image.height;
    gpu_bytes = 0;
    for (const mm_buffer& level : image.levels)
        gpu_bytes += level.size;
    const bool is_new = gl_texture == 0;
    if (is_new)
        glGenTextures(1, &gl_texture);
    glActiveTexture(GL_TEXTURE0);
    glBindTexture(GL_TEXTURE_2D, gl_texture);
    const bool has_levels = modes.minification == e_texture_filter::mipmapped;
    if (is_new)
    {
        if (!has_levels)
            glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAX_LEVEL, 0);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER,
                        modes.magnification == e_texture_filter::linear ? GL_LINEAR : GL_NEAREST);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER,
                        has_levels                                       ? GL_LINEAR_MIPMAP_LINEAR
                        : modes.minification == e_texture_filter::linear ? GL_LINEAR
                                                                         : GL_NEAREST);
        const int32_t wrap = modes.wrap == e_texture_wrap::clamp ? GL_CLAMP_TO_EDGE : GL_REPEAT;
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, wrap);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, wrap);
        apply_anisotropy();
    }

    const texture_format& format = format_of(image.type);
    const int32_t internal_format = image.srgb ? format.srgb_format : format.internal_format;
    if (image.type == compressed_type)
    {
        // A file may hold fewer levels than the whole chain, and an incomplete texture samples as black.
        if (has_levels && !image.levels.empty())
            glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAX_LEVEL, static_cast<int32_t>(image.levels.size()) - 1);
        int32_t level_width = image.width, level_height = image.height;
        for (uint32_t i = 0; i < image.levels.size(); ++i)
        {
            const mm_buffer& level = image.levels[i];
            glCompressedTexImage2D(GL_TEXTURE_2D, static_cast<int32_t>(i), static_cast<uint32_t>(internal_format),
                                   level_width, level_height, 0, static_cast<int32_t>(level.size), level.data);
            level_width = std::max(level_width / 2, 1);
            level_height = std::max(level_height / 2, 1);
        }
    }
    else if (format.pixel_size != 0 && !image.levels.empty())
    {
        glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
        glTexImage2D(GL_TEXTURE_2D, 0, internal_format, image.width, image.height, 0, format.format, format.type,
                     image.levels.front().data);
        if (has_levels)
            glGenerateMipmap(GL_TEXTURE_2D);
    }
    glBindTexture(GL_TEXTURE_2D, 0);
}

bool mm_resource_texture::set_texture_data(uint32_t type, uint32_t new_width, uint32_t new_height,
                                           const mm_buffer& pixels)
{
    constexpr uint32_t largest = std::numeric_limits<uint16_t>::max();
    const uint32_t pixel_size = format_of(type).pixel_size;
    const uint64_t size = uint64_t{new_width} * new_height * pixel_size;
    if (size == 0 || new_width > largest || new_height > largest || size > pixels.size)
        return false;
    auto image = std::make_unique<mm_texture_data>();
    image->type = type;
    image->width = static_cast<uint16_t>(new_width);
    image->height = static_cast<uint16_t>(new_height);
    image->levels.emplace_back(pixels.data, static_cast<uint32_t>(size));
    if (gl_texture != 0)
        send_image(*image);
    else
        pending_image = std::move(image);
    return true;
}

bool mm_resource_texture::set_texture_region(uint32_t x, uint32_t y, uint32_t region_width, uint32_t region_height,
                                             const mm_buffer& pixels)
{
    const bool is_sent = gl_texture != 0;
    if (!is_sent && (!pending_image || pending_image->type != one_byte_type))
        return false;
    const uint32_t image_width = is_sent ? width : pending_image->width;
    const uint32_t image_height = is_sent ? height : pending_image->height;
    if (uint64_t{x} + region_width > image_width || uint64_t{y} + region_height > image_height ||
        region_width * region_height > pixels.size)
        return false;
    if (is_sent)
    {
        glActiveTexture(GL_TEXTURE0);
        glBindTexture(GL_TEXTURE_2D, gl_texture);
        glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
        glTexSubImage2D(GL_TEXTURE_2D, 0, static_cast<int32_t>(x), static_cast<int32_t>(y),
                        static_cast<int32_t>(region_width), static_cast<int32_t>(region_height), GL_RED,
                        GL_UNSIGNED_BYTE, pixels.data);
        if (modes.minification == e_texture_filter::mipmapped)
            glGenerateMipmap(GL_TEXTURE_2D);
        glBindTexture(GL_TEXTURE_2D, 0);
        return true;
    }
    uint8_t* const image = pending_image->levels.front().data;
    for (uint32_t row = 0; row < region_height && region_width != 0; ++row)
        std::memcpy(image + (y + row) * image_width + x, pixels.data + row * region_width, region_width);
    return true;
}
