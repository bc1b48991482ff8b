// Test fixture that draws into an 8 x 8 image and reads it back as letters. See support/off_screen.h for larger images.
#pragma once

#include "support/off_screen.h"

class off_screen_test : public testing::Test
{
protected:
    static constexpr uint32_t side = 8;

    void SetUp() override { ASSERT_TRUE(screen.context.is_usable()); }
    void TearDown() override { EXPECT_EQ(glGetError(), 0u); }

    void bind_target() { screen.begin_frame(); } // Also creates the pending resources.

    // Returns the rows from the top, with one letter for each pixel's color.
    static std::string read_picture()
    {
        const test_image image = test_image::read_bound_framebuffer(side, side);
        std::string picture;
        for (int32_t row = side; row-- > 0; picture += '\n')
        {
            for (int32_t column = 0; column < image.width; ++column)
            {
                const mm_color8 pixel = image.at(column, row);
                picture += ".rgybmcw"[(pixel.r > 127) + 2 * (pixel.g > 127) + 4 * (pixel.b > 127)];
            }
        }
        return picture;
    }

    mm_platform platform;
    mm_file_system& files = platform.file_system;
    mm_resource_manager resources;
    off_screen screen = {platform, resources, side, side};
};
