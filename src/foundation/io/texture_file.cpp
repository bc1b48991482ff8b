#include "foundation/io/texture_file.h"

#include "foundation/io/byte_stream.h"
#include "foundation/io/file_system.h"

#include <bit>
#include <lodepng.h>

// ---- Textures ----

void mm_texture_file_header::serialize(mm_byte_stream& stream)
{
    stream.serialize(magic[0], magic[1], magic[2], magic[3], version);
}

// Returns the minimum size of mip level 0 in bytes. Type 4 has no minimum.
static uint64_t get_level_size(uint32_t type, uint64_t side)
{
    constexpr uint64_t block_side = 4;
    const uint64_t blocks = std::max<uint64_t>(side / block_side, 1);
    const uint64_t pixels = side * side;
    const uint64_t sizes[] = {0, pixels, pixels * 4, blocks * blocks * 16, 0, pixels * 16};
    return sizes[type];
}

bool mm_texture_data::load_file(mm_file_system& file_system, mm_file_root kind, const mm_string& path)
{
    mm_buffer file;
    return file_system.read_file(kind, path, file) || parse(file);
}

bool mm_texture_data::parse(mm_buffer& file)
{
    mm_byte_stream stream(file, false);
    mm_texture_file_header header;
    stream.serialize(header);
    if (std::memcmp(header.magic, "TXTR", sizeof(header.magic)) != 0 || header.version != 3)
        return true;
    stream.serialize_value_or_zero(type);
    stream.serialize(srgb, width, height, levels);
    const bool is_sound = type >= 1 && type <= 5 && width == height && std::has_single_bit(width) && !levels.empty() &&
                          levels[0].size >= get_level_size(type, width);
    return !is_sound;
}

// ---- Images ----

static uint32_t get_pixel_size(e_image_format format)
{
    switch (format)
    {
    case e_image_format::grey:
        return 1;
    case e_image_format::rgb:
        return 3;
    case e_image_format::rgba:
        return 4;
    }
    return 0;
}

void mm_image::allocate(e_image_format new_format, uint16_t new_width, uint16_t new_height)
{
    format = new_format;
    width = new_width;
    height = new_height;
    const uint32_t pixel_size = get_pixel_size(format);
    if (pixel_size == 0)
        return;
    const uint32_t stride = (width * pixel_size + 3) / 4 * 4;
    if (stride > UINT16_MAX) // too wide: leave the image empty
        width = height = 0;
    row_stride = stride > UINT16_MAX ? 0 : static_cast<uint16_t>(stride);
    const uint32_t size = uint32_t(row_stride) * height;
    if (size != data.size)
        data.resize(size);
}

void mm_image::encode_png(const mm_image& image, mm_buffer& out)
{
    const uint32_t pixel_size = get_pixel_size(image.format);
    const bool is_whole =
        image.data.size >= uint64_t(image.row_stride) * image.height && image.row_stride >= image.width * pixel_size;
    std::vector<uint8_t> pixels;
    for (uint32_t row = image.height; is_whole && row-- > 0;)
        for (uint32_t column = 0; column < image.width; ++column)
        {
            uint8_t color[4] = {255, 255, 255, 255};
            if (pixel_size)
            {
                const uint8_t* const pixel = image.data.data + row * image.row_stride + column * pixel_size;
                for (uint32_t i = 0; i < 3; ++i)
                    color[i] = pixel[pixel_size == 1 ? 0 : i];
            }
            pixels.insert(pixels.end(), color, color + 4);
        }
    std::vector<uint8_t> file;
    if (pixels.empty() || lodepng::encode(file, pixels, image.width, image.height) != 0)
        file.clear();
    out.assign(file.data(), static_cast<uint32_t>(file.size()));
}

bool mm_file_system::load_png_image(const mm_string& path, mm_buffer& out_pixels, uint32_t& out_width,
                                    uint32_t& out_height, mm_file_root kind)
{
    constexpr uint64_t max_pixels = 1 << 26; // 8192 x 8192
    mm_buffer file;
    const bool is_read = kind == mm_file_root::user ? read_user_file(path, file) : !read_file(kind, path, file);
    lodepng::State state;
    uint32_t width = 0, height = 0;
    if (!is_read || lodepng_inspect(&width, &height, &state, file.data, file.size) != 0 ||
        uint64_t(width) * height > max_pixels)
        return false;
    std::vector<uint8_t> pixels;
    if (lodepng::decode(pixels, width, height, file.data, file.size) != 0)
        return false;

    const size_t row_size = size_t(width) * 4;
    out_pixels.resize(static_cast<uint32_t>(pixels.size()));
    for (uint32_t row = 0; row < height; ++row)
        std::memcpy(out_pixels.data + row * row_size, pixels.data() + (height - 1 - row) * row_size, row_size);
    out_width = width;
    out_height = height;
    return true;
}

bool mm_file_system::write_user_png(const mm_image& image, const mm_string& path)
{
    mm_buffer file;
    mm_image::encode_png(image, file);
    return !file.empty() && write_user_file(path, file);
}
