// Draws into a small picture with software rendering. Name the fixtures that follow from it ..._slow: the sanitizers
// would report its libraries.
#pragma once

#include "foundation/io/file_system.h"
#include "render/base/gl_context.h"
#include "render/base/resources/resource_manager.h"
#include "render/base/resources/resource_target.h"

class off_screen_test : public testing::Test
{
protected:
    static constexpr uint32_t side = 8;

    void SetUp() override { ASSERT_TRUE(context.is_current()); }
    void TearDown() override { EXPECT_EQ(glGetError(), 0u); }

    // Makes what waits, too.
    void bind_target()
    {
        const mm_resource_target& target =
            *resources.create_target(side, side, e_target_format::rgba8, e_target_format::depth, "picture");
        resources.create_pending(files);
        glBindFramebuffer(GL_FRAMEBUFFER, target.gl_framebuffer);
        glViewport(0, 0, side, side);
    }

    // Row by row from the top: a letter for each colour.
    static std::string read_picture()
    {
        uint8_t pixels[side][side][4];
        glReadPixels(0, 0, side, side, GL_RGBA, GL_UNSIGNED_BYTE, pixels);
        std::string picture;
        for (uint32_t y = side; y-- > 0; picture += '\n')
        {
            for (const auto& pixel : pixels[y])
                picture += ".rgybmcw"[(pixel[0] > 127) + 2 * (pixel[1] > 127) + 4 * (pixel[2] > 127)];
        }
        return picture;
    }

    gl_context context;
    mm_file_system files;
    mm_resource_manager resources;
};
