#include "foundation/io/state_file.h"

#include "foundation/io/byte_stream.h"
#include "foundation/io/file_system.h"
#include "foundation/io/md5.h"
#include "support/near.h"
#include "support/test_folder.h"
#include "support/values.h"

#include <random>

namespace
{

std::string hex(const std::string& text)
{
    mm_md5 digest;
    digest.md5_update(reinterpret_cast<const uint8_t*>(text.data()), static_cast<uint32_t>(text.size()));
    mm_string out;
    digest.md5_hex(out);
    return out.c_str();
}

class state_file : public testing::Test
{
protected:
    state_file() { server_directory_override() = folder.path + "/"; }
    ~state_file() override { server_directory_override() = mm_string(); }

    test_folder folder;
    mm_file_system files;
};

} // namespace

TEST(md5, gives_the_published_digests)
{
    EXPECT_EQ(hex(""), "d41d8cd98f00b204e9800998ecf8427e");
    EXPECT_EQ(hex("abc"), "900150983cd24fb0d6963f7d28e17f72");
    EXPECT_EQ(hex("message digest"), "f96b697d7cb7938d525a2f31aaf161d0");
    EXPECT_EQ(hex("12345678901234567890123456789012345678901234567890123456789012345678901234567890"),
              "57edf4a22be3c955ac49da2e2107b67a");
    // One or two final blocks.
    EXPECT_EQ(hex(std::string(55, 'a')), "ef1772b6dff9a122358552954ad0df65");
    EXPECT_EQ(hex(std::string(56, 'a')), "3b0c8ac703f828b04c6c197006d17218");
    EXPECT_EQ(hex(std::string(63, 'a')), "b06521f39153d618550606be297466d5");
    EXPECT_EQ(hex(std::string(64, 'a')), "014842d480b571495a4a0363793f7367");
    EXPECT_EQ(hex(std::string(65, 'a')), "c743a45e0d2e6a95cb859adae0248435");
}

TEST_F(state_file, replaces_the_plain_file_and_reads_it_where_there_is_no_other)
{
    const mm_string text = std::string(100000, 'x') + "end";
    ASSERT_TRUE(files.write_user_text_file("scene.xml", "plain"));
    mm_string read;
    EXPECT_TRUE(files.read_user_text_file_bin("scene.xml", read));
    EXPECT_EQ(read, "plain");
    EXPECT_TRUE(files.write_user_text_file_bin("scene.xml", text));
    EXPECT_FALSE(files.user_file_exists("scene.xml"));
    EXPECT_TRUE(files.read_user_text_file_bin("scene.xml", read));
    EXPECT_EQ(read, text);

    // A write that fails must not take the plain file with it.
    ASSERT_TRUE(files.write_user_text_file("other.xml", "plain"));
    ASSERT_TRUE(files.write_user_text_file("other.xml.bin/file", "in the way"));
    EXPECT_FALSE(files.write_user_text_file_bin("other.xml", text));
    EXPECT_TRUE(files.user_file_exists("other.xml"));
}

TEST_F(state_file, a_damaged_file_fails_and_hides_the_plain_one)
{
    ASSERT_TRUE(files.write_user_text_file_bin("scene.xml", "the world, the world, the world"));
    ASSERT_TRUE(files.write_user_text_file("scene.xml", "plain"));
    mm_buffer sound;
    ASSERT_TRUE(files.read_user_file("scene.xml.bin", sound));
    for (uint32_t i = 0; i < sound.size; ++i)
    {
        mm_buffer damaged = sound;
        damaged.data[i] ^= 1;
        ASSERT_TRUE(files.write_user_file("scene.xml.bin", damaged));
        mm_string text = "before";
        EXPECT_FALSE(files.read_user_text_file_bin("scene.xml", text)) << i;
        EXPECT_EQ(text, "before");
    }
    for (const uint32_t length : {1u, 19u, 20u, sound.size - 1})
    {
        ASSERT_TRUE(files.write_user_file("scene.xml.bin", mm_buffer(sound.data, length)));
        mm_string text;
        EXPECT_FALSE(files.read_user_text_file_bin("scene.xml", text)) << length;
    }
}

TEST(state_buffer, twenty_bytes_are_an_empty_buffer_but_no_text)
{
    mm_buffer file = to_buffer(std::string(20, '\0')), out("old", 3);
    md5_digest(nullptr, 0, file.data);
    EXPECT_TRUE(unpack_verified_buffer(file.data, file.size, out));
    EXPECT_TRUE(out.empty());
    file.data[16] = 1;
    EXPECT_FALSE(unpack_verified_buffer(file.data, file.size, out));
}

TEST(state_buffer, inflates_exactly_the_stated_length)
{
    mm_buffer packed, out;
    const mm_buffer data = to_buffer(std::string(50000, 'x'));
    compress_buffer(data, packed);
    EXPECT_LT(packed.size, 1000u);
    EXPECT_TRUE(decompress_buffer(packed, out));
    EXPECT_EQ(out, data);
    EXPECT_FALSE(decompress_buffer(packed, out, 49999));
    EXPECT_TRUE(out.empty());
    for (const uint32_t stated : {0u, 49999u, 50001u, 0xffffffffu})
    {
        std::memcpy(packed.data, &stated, 4);
        EXPECT_FALSE(decompress_buffer(packed, out)) << stated;
        EXPECT_TRUE(out.empty());
    }
    compress_buffer({}, packed);
    EXPECT_TRUE(decompress_buffer(packed, out));
    EXPECT_TRUE(out.empty());
    EXPECT_FALSE(decompress_buffer({}, out));
}

TEST(buffer_delta, holds_alternating_runs)
{
    const struct
    {
        std::string old_bytes, new_bytes, delta;
    } cases[] = {
        {"12345678", "12345678", bytes({0, 8, 0, 0, 0})},
        {bytes({1, 2, 3}), bytes({1, 9, 3}), bytes({0, 1, 0, 0, 0, 1, 1, 0, 0, 0, 9, 0, 1, 0, 0, 0})},
        {bytes({1, 2}), bytes({7, 2}), bytes({1, 1, 0, 0, 0, 7, 0, 1, 0, 0, 0})},
        {bytes({1, 2, 3}), bytes({7}), bytes({1, 1, 0, 0, 0, 7, 0, 2, 0, 0, 0})},
        {"", "", ""},
    };
    for (const auto& row : cases)
    {
        mm_buffer delta;
        encode_buffer_delta(to_buffer(row.old_bytes), to_buffer(row.new_bytes), delta);
        EXPECT_EQ(delta, to_buffer(row.delta));
    }
}

TEST(buffer_delta, finds_a_change_at_every_offset)
{
    constexpr uint32_t size = 200;
    const mm_buffer old_bytes = to_buffer(std::string(size, 'a'));
    for (uint32_t i = 1; i < size - 1; ++i)
    {
        mm_buffer new_bytes = old_bytes, delta;
        new_bytes.data[i] = 'b';
        EXPECT_TRUE(encode_buffer_delta(old_bytes, new_bytes, delta));
        const auto before = static_cast<uint8_t>(i), after = static_cast<uint8_t>(size - i - 1);
        EXPECT_EQ(delta, to_buffer(bytes({0, before, 0, 0, 0, 1, 1, 0, 0, 0, 'b', 0, after, 0, 0, 0}))) << i;
    }
}

// Changes that don't fit in one delta follow in the next, provided that the sender tracks the receiver's baseline.
TEST(buffer_delta, both_ends_agree_even_when_a_delta_is_full)
{
    std::mt19937 random(1);
    mm_buffer baseline = to_buffer(std::string(3000000, '\0')), target = baseline, delta;
    for (uint32_t i = 0; i < target.size; ++i)
        target.data[i] = random() % 7 ? static_cast<uint8_t>(random()) : 0;
    int rounds = 0;
    for (; !(baseline == target) && rounds < 100; ++rounds)
    {
        const bool is_complete = encode_buffer_delta(baseline, target, delta);
        EXPECT_LE(delta.size, 1u << 20);
        apply_buffer_delta(baseline, delta.data, delta.size, baseline);
        EXPECT_EQ(is_complete, baseline == target);
    }
    EXPECT_GT(rounds, 2);
    EXPECT_EQ(baseline, target);
}

TEST(buffer_delta, ignores_runs_beyond_the_end)
{
    mm_buffer out;
    for (const std::string& delta :
         {bytes({1, 4, 0, 0, 0, 9, 9, 9, 9}), bytes({0, 255, 255, 255, 255, 1, 1, 0, 0, 0, 9}),
          bytes({1, 2, 0, 0, 0, 9}), bytes({1, 2, 0})})
    {
        const mm_buffer input = to_buffer(delta);
        apply_buffer_delta(to_buffer("abc"), input.data, input.size, out);
        EXPECT_EQ(out, to_buffer("abc"));
    }
}

TEST(transform_stream, takes_40_bytes_and_tolerates_truncation)
{
    mm_mat4d transform;
    mat4d_set_rotation_euler(transform, 0.3, 1.2, -0.5);
    mat4d_get_translation(transform) = {1, 2, 3};
    mm_buffer buffer;
    buffer.resize(100);
    mm_byte_stream writer(buffer, true);
    serialize_transform(writer, transform);
    ASSERT_EQ(writer.bytes_used(), 40u);

    const auto read = [&](uint32_t size)
    {
        mm_buffer part(buffer.data, size);
        mm_byte_stream stream(part, false);
        mm_mat4d result;
        result[0] = 5;
        serialize_transform(stream, result);
        EXPECT_EQ(stream.bytes_left, size < 24 ? size : size < 40 ? size - 24 : 0);
        return result;
    };
    EXPECT_TRUE(near(read(40), transform, 1e-6));
    mm_mat4d moved;
    mat4d_get_translation(moved) = {1, 2, 3};
    EXPECT_EQ(read(30), moved);
    EXPECT_EQ(read(10), mm_mat4d());
    const double infinite = INFINITY;
    std::memcpy(buffer.data + 8, &infinite, 8);
    EXPECT_EQ(mat4d_get_translation(read(40)), mm_vec3d());
}
