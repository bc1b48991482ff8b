#include "render/base/resources/resource_manager.h"

#include "foundation/io/file_system.h"
#include "render/base/resources/resource_buffer.h"
#include "render/base/resources/resource_geometry.h"
#include "render/base/resources/resource_target.h"
#include "render/base/resources/resource_texture.h"
#include "support/off_screen.h"

TEST(resource_manager, shares_textures_with_equal_path_and_modes)
{
    mm_resource_manager resources;
    const auto request = [&](const char* path, e_texture_wrap wrap)
    { return resources.create_texture(mm_file_root::rom, path, {.wrap = wrap}); };
    mm_resource_texture* const sand = request("sand.txtr", e_texture_wrap::repeat);
    EXPECT_EQ(request("sand.txtr", e_texture_wrap::repeat), sand);
    EXPECT_NE(request("sand.txtr", e_texture_wrap::clamp), sand);
    EXPECT_NE(request("", e_texture_wrap::repeat), request("", e_texture_wrap::repeat));
    EXPECT_EQ(sand->reference_count, 2);
    resources.textures.release_resource(sand);
    EXPECT_EQ(request("sand.txtr", e_texture_wrap::repeat), sand);
}

// Named _slow so that the sanitizers skip it: they would report leaks in Mesa.
class resource_manager_slow : public testing::Test
{
protected:
    void SetUp() override { ASSERT_TRUE(context.is_usable()); }
    void TearDown() override { EXPECT_EQ(glGetError(), 0u); }

    void pass()
    {
        resources.create_pending(files);
        is_more_left = resources.process_pending(files);
    }
    static std::vector<uint8_t> read_texture(const mm_resource_texture& texture)
    {
        std::vector<uint8_t> pixels(texture.width * texture.height);
        glBindTexture(GL_TEXTURE_2D, texture.gl_texture);
        glPixelStorei(GL_PACK_ALIGNMENT, 1);
        glGetTexImage(GL_TEXTURE_2D, 0, GL_RED, GL_UNSIGNED_BYTE, pixels.data());
        return pixels;
    }

    gl_context context;
    mm_file_system files;
    mm_resource_manager resources;
    bool is_more_left = false;
};

TEST_F(resource_manager_slow, sends_rows_of_any_width)
{
    const uint8_t pixels[] = {10, 20, 30, 40, 50, 60, 70, 80, 90};
    mm_resource_texture& texture = *resources.create_texture(mm_file_root::plain, "", {});
    ASSERT_TRUE(texture.set_texture_data(1, 3, 3, {pixels, 9}));
    pass();
    EXPECT_EQ(read_texture(texture), std::vector<uint8_t>(pixels, pixels + 9));
    ASSERT_TRUE(texture.set_texture_region(1, 1, 1, 2, {pixels, 2}));
    EXPECT_EQ(read_texture(texture), (std::vector<uint8_t>{10, 20, 30, 40, 10, 60, 70, 20, 90}));
    ASSERT_TRUE(texture.set_texture_data(1, 1, 2, {pixels, 2}));
    EXPECT_EQ(read_texture(texture), (std::vector<uint8_t>{10, 20}));
    EXPECT_FALSE(texture.set_texture_data(1, 4, 3, {pixels, 9}));
}

TEST_F(resource_manager_slow, deletes_one_texture_a_frame)
{
    mm_resource_texture* textures[3];
    for (mm_resource_texture*& texture : textures)
        texture = resources.create_texture(mm_file_root::rom, "", {});
    pass();
    EXPECT_FALSE(is_more_left);
    for (mm_resource_texture* texture : textures)
        resources.textures.release_resource(texture);
    for (int i = 0; i < 3; ++i)
    {
        pass();
        EXPECT_TRUE(is_more_left);
    }
    pass();
    EXPECT_FALSE(is_more_left);
}

TEST_F(resource_manager_slow, keeps_no_copy_of_geometry)
{
    mm_resource_geometry& geometry = *resources.create_geometry();
    for (const uint32_t size : {36u, 36u, 48u})
    {
        geometry.vertices.pending.resize(size);
        geometry.vertices.pending.data[size - 1] = static_cast<uint8_t>(size);
        geometry.vertices.pending_count = size / 12;
        resources.geometries.mark_changed(&geometry);
        resources.geometries.mark_changed(&geometry);
        pass();
        EXPECT_TRUE(geometry.vertices.pending.empty());
        EXPECT_EQ(geometry.vertices.uploaded_count, size / 12);
        uint8_t last = 0;
        glBindBuffer(GL_ARRAY_BUFFER, geometry.vertices.gl_buffer);
        glGetBufferSubData(GL_ARRAY_BUFFER, size - 1, 1, &last);
        EXPECT_EQ(last, size);
    }
    const uint32_t buffer = geometry.vertices.gl_buffer;
    resources.geometries.mark_changed(&geometry);
    resources.release_geometry(&geometry);
    pass();
    EXPECT_FALSE(glIsBuffer(buffer));
}

TEST_F(resource_manager_slow, changes_a_part_of_an_instance_buffer)
{
    const uint8_t bytes[] = {1, 2, 3};
    mm_resource_buffer_instance& buffer = *resources.create_instance_buffer(2);
    pass();
    EXPECT_TRUE(buffer.update_range(125, {bytes, 3}));
    EXPECT_FALSE(buffer.update_range(126, {bytes, 3}));
    uint8_t last = 0;
    glBindBuffer(GL_UNIFORM_BUFFER, buffer.gl_buffer);
    glGetBufferSubData(GL_UNIFORM_BUFFER, 127, 1, &last);
    EXPECT_EQ(last, 3);
}

TEST_F(resource_manager_slow, draws_to_targets_of_all_formats)
{
    for (uint32_t color = 0; color <= 10; color = std::max(color + 1, 4u))
        for (uint32_t depth = 0; depth <= 3; ++depth)
        {
            if (color + depth == 0)
                continue;
            mm_resource_target& target = *resources.create_target(0, 7, static_cast<e_target_format>(color),
                                                                  static_cast<e_target_format>(depth), "test");
            pass();
            EXPECT_EQ(target.width, 1u);
            glBindFramebuffer(GL_FRAMEBUFFER, target.gl_framebuffer);
            EXPECT_EQ(glCheckFramebufferStatus(GL_FRAMEBUFFER), static_cast<uint32_t>(GL_FRAMEBUFFER_COMPLETE))
                << color << ' ' << depth;
            glBindFramebuffer(GL_FRAMEBUFFER, 0);
            resources.targets.release_resource(&target);
        }
}
