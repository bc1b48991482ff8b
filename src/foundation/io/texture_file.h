// Textures (.txtr files), the CPU image and its PNG form. PNG files are read and written by mm_file_system.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/string.h"

class mm_byte_stream;
class mm_file_system;
enum class mm_file_root : uint8_t;

// The first 8 bytes of a texture file.
struct mm_texture_file_header
{
    uint8_t magic[4] = {0, 0, 0, 0}; // "TXTR"
    uint32_t version = 0;            // 3

    void serialize(mm_byte_stream& stream);
};

struct mm_texture_data
{
    // 1: one 8-bit channel. 2: RGBA8. 3: DXT5 blocks, the only type that uses mip levels. 4: no defined layout. 5: four
    // 32-bit floats per pixel.
    uint32_t type = 0;
    bool srgb = false;
    uint16_t width = 0; // a power of two
    uint16_t height = 0;
    mm_ring_queue<mm_buffer> levels; // mip levels, starting at full size

    // Returns true on FAILURE. Call it on a new object. On success level 0 is large enough for the type and size.
    [[nodiscard]] bool load_file(mm_file_system& file_system, mm_file_root kind, const mm_string& path);
    [[nodiscard]] bool parse(mm_buffer& file); // true means FAILED
};

enum class e_image_format : uint32_t
{
    grey = 1, // 1, 3 and 4 bytes per pixel
    rgb = 2,
    rgba = 3
};

struct mm_image
{
    e_image_format format = {};
    mm_buffer data; // row after row, row_stride bytes each
    uint16_t width = 0;
    uint16_t height = 0;
    uint16_t row_stride = 0; // a multiple of 4

    void allocate(e_image_format format, uint16_t width, uint16_t height); // leaves the pixels unset

    // An opaque RGBA PNG whose first row is the image's last.
    static void encode_png(const mm_image& image, mm_buffer& out);
};
