// A texture, from a file or from memory.
#pragma once

#include "foundation/string.h"
#include "render/base/resources/resource.h"

struct mm_texture_data;
enum class mm_file_root : uint8_t;

enum class e_texture_filter : uint32_t
{
    nearest = 0,
    linear = 1,
    mipmapped = 2 // As a magnification filter it acts like nearest.
};

enum class e_texture_wrap : uint32_t
{
    repeat = 0,
    clamp = 1
};

struct mm_texture_modes
{
    e_texture_filter magnification = e_texture_filter::linear;
    e_texture_filter minification = e_texture_filter::mipmapped;
    e_texture_wrap wrap = e_texture_wrap::repeat;

    bool operator==(const mm_texture_modes&) const = default;
};

inline uint32_t g_anisotropy_level = 1; // Applies to textures created afterwards; 1 turns it off.

class mm_resource_texture final : public mm_resource
{
public:
    // With an empty path the texture is filled from memory.
    mm_resource_texture(mm_file_root root, const mm_string& path, const mm_texture_modes& modes);
    ~mm_resource_texture() override;

    void create(mm_file_system& files) override;
    void release() override;

    // Replaces the whole image. Rows are unpadded, bottom row first, and `type` is 1, 2 or 5 (see mm_texture_data).
    // Before creation the pixels are kept as the pending image. False if the buffer is too short.
    [[nodiscard]] bool set_texture_data(uint32_t type, uint32_t new_width, uint32_t new_height,
                                        const mm_buffer& pixels);
    // Updates a rectangle with one byte per pixel. False if the buffer is too short or the rectangle leaves the image.
    [[nodiscard]] bool set_texture_region(uint32_t x, uint32_t y, uint32_t region_width, uint32_t region_height,
                                          const mm_buffer& pixels);

    const mm_file_root root;
    const mm_string path;
    const mm_texture_modes modes;
    uint32_t gl_texture = 0; // 0 until an image is uploaded.
    uint32_t width = 1;
    uint32_t height = 1;
    std::unique_ptr<mm_texture_data> pending_image;

private:
    void send_image(const mm_texture_data& image);
};
