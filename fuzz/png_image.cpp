// Reads any bytes as a picture of the interface, such as the thumbnail of a downloaded vehicle.
#include "foundation/io/file_system.h"
#include "require.h"
#include "world_folder.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    static const world_folder folder("png_image");
    static mm_file_system files;
    require(files.write_user_file("a.png", mm_buffer(data, static_cast<uint32_t>(size))));
    mm_buffer pixels;
    uint32_t width = 0, height = 0;
    if (files.load_png_image("a.png", pixels, width, height, mm_file_root::user))
        require(width > 0 && height > 0 && pixels.size == uint64_t(width) * height * 4);
    return 0;
}
