// Parses any bytes as a texture. An accepted one is square, and its first level holds all pixels.
#include "foundation/io/texture_file.h"
#include "require.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    mm_buffer file(data, static_cast<uint32_t>(size));
    mm_texture_data texture;
    if (texture.parse(file))
        return 0;
    constexpr uint32_t bytes_a_pixel[] = {0, 1, 4, 1, 0, 16};
    require(texture.type >= 1 && texture.type <= 5 && texture.width > 0 && texture.width == texture.height);
    require(!texture.levels.empty());
    require(texture.levels[0].size >= uint64_t(texture.width) * texture.height * bytes_a_pixel[texture.type]);
    return 0;
}
