#include "foundation/io/texture_file.h"

#include "foundation/io/byte_stream.h"
#include "foundation/io/file_system.h"
#include "support/test_folder.h"

#include <filesystem>
#include <gtest/gtest.h>

namespace
{

struct texture_row
{
    const char* what;
    const char* magic;
    uint32_t version, type;
    uint16_t width, height;
    uint32_t level_size;
    bool fails;
};

mm_buffer make_file(const texture_row& row, uint8_t srgb = 1)
{
    mm_buffer file, level;
    file.resize(row.level_size + 100);
    level.resize(row.level_size);
    mm_byte_stream stream(file, true);
    mm_texture_file_header header;
    std::memcpy(header.magic, row.magic, 4);
    header.version = row.version;
    uint32_t type = row.type;
    uint16_t width = row.width, height = row.height;
    mm_ring_queue<mm_buffer> levels;
    if (row.level_size)
        levels.push_back(level);
    stream.serialize(header, type, srgb, width, height, levels);
    file.resize(stream.bytes_used());
    return file;
}

} // namespace

TEST(texture_file, accepts_square_textures_whose_first_level_is_whole)
{
    const texture_row cases[] = {
        {"RGBA", "TXTR", 3, 2, 256, 256, 262144, false},
        {"grey", "TXTR", 3, 1, 16, 16, 256, false},
        {"DXT5 smaller than a block", "TXTR", 3, 3, 2, 2, 16, false},
        {"floats", "TXTR", 3, 5, 2, 2, 64, false},
        {"type 4, without a layout", "TXTR", 3, 4, 8, 8, 1, false},
        {"short RGBA", "TXTR", 3, 2, 256, 256, 262143, true},
        {"short DXT5", "TXTR", 3, 3, 8, 8, 63, true},
        {"other magic", "RTXT", 3, 2, 1, 1, 4, true},
        {"other version", "TXTR", 2, 2, 1, 1, 4, true},
        {"type 0", "TXTR", 3, 0, 1, 1, 4, true},
        {"type 6", "TXTR", 3, 6, 1, 1, 4, true},
        {"not square", "TXTR", 3, 2, 256, 128, 262144, true},
        {"no power of two", "TXTR", 3, 2, 3, 3, 36, true},
        {"nothing", "TXTR", 3, 2, 0, 0, 4, true},
        {"no level", "TXTR", 3, 2, 1, 1, 0, true},
    };
    for (const texture_row& row : cases)
    {
        SCOPED_TRACE(row.what);
        mm_buffer file = make_file(row);
        mm_texture_data texture;
        EXPECT_EQ(texture.parse(file), row.fails);
        if (!row.fails)
        {
            EXPECT_TRUE(texture.srgb);
            EXPECT_EQ(texture.levels[0].size, row.level_size);
        }
    }
    mm_buffer file = make_file(cases[0], 2);
    mm_texture_data texture;
    EXPECT_FALSE(texture.parse(file));
    EXPECT_FALSE(texture.srgb);
    for (uint32_t size = 0; size < 30; ++size)
    {
        mm_buffer part(file.data, size);
        EXPECT_TRUE(mm_texture_data().parse(part)) << size;
    }
}

// The sky had neither sun nor moon while the size of their textures was not a power of two.
TEST(texture_file, every_texture_of_the_game_can_be_read)
{
    uint32_t count = 0;
    for (const char* const folder : {"rom", "system"})
    {
        for (const auto& file : std::filesystem::recursive_directory_iterator(folder))
        {
            if (file.path().extension() != ".txtr")
                continue;
            mm_buffer content;
            ASSERT_FALSE(read_file_to_buffer(file.path().c_str(), content));
            EXPECT_FALSE(mm_texture_data().parse(content)) << file.path();
            ++count;
        }
    }
    EXPECT_GT(count, 50u);
}

TEST(image, rows_are_padded_to_four_bytes)
{
    mm_image image;
    image.allocate(e_image_format::rgb, 5, 2);
    EXPECT_EQ(image.row_stride, 16);
    EXPECT_EQ(image.data.size, 32u);
    image.allocate(e_image_format::grey, 6, 1);
    EXPECT_EQ(image.row_stride, 8);
    image.allocate(e_image_format::rgba, 65535, 65535); // a row's length has 16 bits
    EXPECT_TRUE(image.data.empty());
    EXPECT_EQ(image.width, 0);
}

TEST(image, a_png_file_gives_back_the_colors_of_every_format)
{
    const test_folder folder;
    server_directory_override() = folder.path + "/";
    mm_file_system files;
    const uint32_t pixel_sizes[] = {0, 1, 3, 4};
    for (const e_image_format format : {e_image_format::grey, e_image_format::rgb, e_image_format::rgba})
    {
        mm_image image;
        image.allocate(format, 3, 2);
        for (uint32_t i = 0; i < image.data.size; ++i)
            image.data.data[i] = static_cast<uint8_t>(10 * i);
        EXPECT_TRUE(files.write_user_png(image, "thumbnails/a.png"));

        mm_buffer pixels;
        uint32_t width = 0, height = 0;
        ASSERT_TRUE(files.load_png_image("thumbnails/a.png", pixels, width, height, mm_file_root::user));
        ASSERT_EQ(width * 10 + height, 32u);
        ASSERT_EQ(pixels.size, 24u);
        const uint32_t pixel_size = pixel_sizes[static_cast<uint32_t>(format)];
        for (uint32_t row = 0; row < 2; ++row)
            for (uint32_t column = 0; column < 3; ++column)
            {
                const uint8_t* const source = image.data.data + row * image.row_stride + column * pixel_size;
                const uint8_t* const read = pixels.data + (row * 3 + column) * 4;
                for (uint32_t i = 0; i < 3; ++i)
                    EXPECT_EQ(read[i], source[pixel_size == 1 ? 0 : i]);
                EXPECT_EQ(read[3], 255);
            }
    }

    mm_buffer untouched("old", 3);
    uint32_t width = 7, height = 8;
    ASSERT_TRUE(files.write_user_text_file("bad.png", "no image"));
    for (const char* path : {"bad.png", "missing.png"})
        EXPECT_FALSE(files.load_png_image(path, untouched, width, height, mm_file_root::user));
    EXPECT_EQ(untouched, mm_buffer("old", 3));
    EXPECT_EQ(width, 7u);
    server_directory_override() = mm_string();
}
