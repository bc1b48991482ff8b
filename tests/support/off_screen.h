// Off-screen OpenGL for tests: a 3.3 core context through EGL, a render target, and images read back from it.
//
// Give suites that use it a name ending in _slow: the sanitizers skip those, and would report leaks in Mesa.
#pragma once

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>

#include "foundation/io/texture_file.h"
#include "platform/platform.h"
#include "render/base/resources/resource_manager.h"
#include "render/base/resources/resource_target.h"
#include "support/gl_context.h"
#include "support/test_folder.h"

// Pixels read back from a framebuffer. Rows count from the bottom, and alpha is always 255.
struct test_image
{
    static test_image read_bound_framebuffer(int32_t width, int32_t height)
    {
        test_image image = {width, height, std::vector<mm_color8>(static_cast<size_t>(width * height))};
        glReadPixels(0, 0, width, height, GL_RGBA, GL_UNSIGNED_BYTE, image.pixels.data());
        for (mm_color8& pixel : image.pixels)
            pixel.a = 255;
        return image;
    }

    mm_color8 at(int32_t column, int32_t row) const { return pixels.at(static_cast<size_t>(row * width + column)); }
    int32_t count(mm_color8 color) const { return static_cast<int32_t>(std::ranges::count(pixels, color)); }
    bool operator==(const test_image&) const = default;

    // Compares every pixel with expected(column, row), allowing each channel to differ by `tolerance`.
    testing::AssertionResult matches(const std::function<mm_color8(int32_t, int32_t)>& expected,
                                     int tolerance = 0) const
    {
        for (int32_t i = 0; i < width * height; ++i)
        {
            const mm_color8 a = at(i % width, i / width), b = expected(i % width, i / width);
            if (std::max({std::abs(a.r - b.r), std::abs(a.g - b.g), std::abs(a.b - b.b)}) > tolerance)
                return testing::AssertionFailure()
                       << "column " << i % width << ", row " << i / width << " is " << +a.r << ' ' << +a.g << ' '
                       << +a.b << ", not " << +b.r << ' ' << +b.g << ' ' << +b.b;
        }
        return testing::AssertionSuccess();
    }

    // Writes images/NAME.png below the build folder.
    void save(const std::string& name) const
    {
        mm_image image;
        image.allocate(e_image_format::rgba, static_cast<uint16_t>(width), static_cast<uint16_t>(height));
        std::memcpy(image.data.data, pixels.data(), image.data.size);
        mm_buffer png;
        mm_image::encode_png(image, png);
        const std::string folder = program_folder() + "/images/";
        std::filesystem::create_directories(folder);
        std::ofstream(folder + name + ".png", std::ios::binary)
            .write(reinterpret_cast<const char*>(png.data), png.size);
    }

    int32_t width = 0, height = 0;
    std::vector<mm_color8> pixels;
};

// Stands in for a window: a context and a target of the platform's framebuffer size. The resource manager must outlive
// it, and must not be used with another context.
class off_screen
{
public:
    off_screen(mm_platform& platform, mm_resource_manager& resources, int32_t width, int32_t height)
        : platform(platform), resources(resources)
    {
        resize(width, height);
    }

    void resize(int32_t width, int32_t height)
    {
        platform.window_width = platform.framebuffer_width = width;
        platform.window_height = platform.framebuffer_height = height;
        platform.aspect_ratio = static_cast<float>(width) / static_cast<float>(height);
        resources.targets.release_resource(target);
        target = resources.create_target(static_cast<uint32_t>(width), static_cast<uint32_t>(height),
                                         e_target_format::rgba8, e_target_format::depth_stencil, "screen");
    }

    // Runs the manager's passes, then binds and clears the target.
    void begin_frame(mm_color8 background = {0, 0, 0, 255})
    {
        resources.create_pending(platform.file_system);
        resources.process_pending(platform.file_system);
        target->bind_and_clear(background, true);
    }

    test_image read() const
    {
        target->bind();
        return test_image::read_bound_framebuffer(platform.framebuffer_width, platform.framebuffer_height);
    }

    // Draws one frame, checks for OpenGL errors and returns the image.
    test_image capture(const std::function<void()>& draw, mm_color8 background = {0, 0, 0, 255})
    {
        if (!context.is_usable())
        {
            ADD_FAILURE() << "No OpenGL 3.3 context is available through EGL";
            return {};
        }
        begin_frame(background);
        draw();
        EXPECT_EQ(glGetError(), 0u);
        return read();
    }

    gl_context context;
    mm_resource_target* target = nullptr;

private:
    mm_platform& platform;
    mm_resource_manager& resources;
};
