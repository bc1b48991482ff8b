#include "foundation/io/byte_stream.h"

#include "foundation/math/geometry.h"
#include "support/values.h"

#include <gtest/gtest.h>

namespace
{

enum class e_mode : uint32_t
{
    off,
    on
};

struct c_reward
{
    mm_string name;
    int32_t amount = 0;

    void serialize(mm_byte_stream& stream) { stream.serialize(name, amount); }
    bool operator==(const c_reward&) const = default;
};

struct c_everything
{
    uint16_t small = 0;
    bool flag = false;
    e_mode mode = e_mode::off;
    mm_vec3d position;
    mm_color8 color;
    mm_string text;
    mm_buffer bytes;
    mm_ring_queue<uint32_t> numbers;
    mm_ring_queue<c_reward> rewards;
    mm_array<int32_t> table;
    mm_mat4d transform;

    void serialize(mm_byte_stream& stream)
    {
        stream.serialize(small, flag, mode, position, color, text, bytes, numbers, rewards, table, transform);
    }
    bool operator==(const c_everything&) const = default;
};

c_everything make_everything()
{
    c_everything record{513,   true,         e_mode::on, {1, 2, 3}, {9, 8, 7, 6},
                        "abc", {"12345", 5}, {1, 2, 3},  {},        mm_array<int32_t>(2)};
    record.rewards.push_back({"first", 10});
    record.rewards.push_back({"", -1});
    record.table[1] = 77;
    return record;
}

template <class value_type> std::string write(value_type value, uint32_t room = 1000)
{
    mm_buffer buffer;
    buffer.resize(room);
    mm_byte_stream stream(buffer, true);
    stream.serialize(value);
    return {reinterpret_cast<char*>(buffer.data), stream.bytes_used()};
}

} // namespace

TEST(byte_stream, writes_each_type_in_its_wire_form)
{
    mm_array<int32_t> array(1);
    array[0] = -2;
    EXPECT_EQ(write(mm_string("abc")), bytes({3, 0, 'a', 'b', 'c'}));
    EXPECT_EQ(write(mm_string()), bytes({0, 0}));
    EXPECT_EQ(write(true) + write(false), bytes({1, 0}));
    EXPECT_EQ(write(mm_buffer("hello", 5)), bytes({5, 0, 0, 0, 'h', 'e', 'l', 'l', 'o'}));
    EXPECT_EQ(write(mm_ring_queue<uint32_t>{1, 2, 3}), bytes({3, 0, 1, 0, 0, 0, 2, 0, 0, 0, 3, 0, 0, 0}));
    EXPECT_EQ(write(array), bytes({1, 0, 0, 0, 0xfe, 0xff, 0xff, 0xff}));
    EXPECT_EQ(write(e_mode::on), bytes({1, 0, 0, 0}));
    const float corners[] = {1, 2, 3, 4, 5, 6};
    EXPECT_EQ(write(mm_aabb{{1, 2, 3}, {4, 5, 6}}), std::string(reinterpret_cast<const char*>(corners), 24));
}

TEST(byte_stream, reads_back_what_it_wrote)
{
    const c_everything written = make_everything();
    mm_buffer buffer = to_buffer(write(written));
    mm_byte_stream stream(buffer, false);
    c_everything read;
    read.numbers.push_back(99);
    stream.serialize(read);
    EXPECT_TRUE(read == written);
    EXPECT_EQ(stream.bytes_left, 0u);
    EXPECT_FALSE(stream.has_failed());
}

TEST(byte_stream, skips_values_that_do_not_fit)
{
    mm_buffer buffer;
    buffer.resize(3);
    mm_byte_stream stream(buffer, true);
    uint32_t wide = 0x01020304;
    uint16_t narrow = 0x0506;
    stream.serialize(wide, narrow);
    EXPECT_EQ(stream.bytes_used(), 2u);
    EXPECT_EQ(buffer.data[0], 6);
    EXPECT_TRUE(stream.has_failed());
}

// A length without its bytes would make the reader take all later fields for something else.
TEST(byte_stream, writes_length_zero_for_text_and_bytes_that_do_not_fit)
{
    EXPECT_EQ(write(mm_string("abcdef"), 7), bytes({0, 0}));
    EXPECT_EQ(write(mm_buffer("abcdef", 6), 9), bytes({0, 0, 0, 0}));
}

TEST(byte_stream, cuts_long_text_at_a_character_and_long_lists_at_the_readers_limit)
{
    mm_string text(std::string(8190, 'x') + "\xE2\x82\xAC");
    mm_ring_queue<uint8_t> list;
    for (uint32_t i = 0; i < 40000; ++i)
        list.push_back(1);
    const std::string written = write(text, 100000) + write(list, 100000);
    EXPECT_EQ(written.size(), 2 + 8190 + 2 + 32768);

    mm_buffer buffer = to_buffer(written);
    mm_byte_stream stream(buffer, false);
    stream.serialize(text, list);
    EXPECT_EQ(text, std::string(8190, 'x'));
    EXPECT_EQ(list.size(), 32768u);
}

TEST(byte_stream, reads_defaults_where_bytes_are_missing_or_refused)
{
    const struct
    {
        const char* what;
        std::string input;
        std::string text;    // read first
        uint32_t bytes_left; // after it
    } cases[] = {
        {"nothing", "", "", 0},
        {"a text longer than the limit", bytes({0x01, 0x20, 'a', 'b'}), "", 2},
        {"a text cut off by the end", bytes({5, 0, 'a', 'b'}), "ab", 0},
    };
    for (const auto& row : cases)
    {
        SCOPED_TRACE(row.what);
        mm_buffer buffer = to_buffer(row.input);
        mm_byte_stream stream(buffer, false);
        mm_string text = "before";
        stream.serialize(text);
        EXPECT_EQ(text, row.text);
        EXPECT_EQ(stream.bytes_left, row.bytes_left);
        EXPECT_TRUE(stream.has_failed());
    }

    mm_buffer nothing;
    mm_byte_stream stream(nothing, false);
    uint32_t number = 5;
    e_mode mode = e_mode::on;
    mm_aabb box{{1, 1, 1}, {2, 2, 2}};
    stream.serialize(number, mode, box);
    EXPECT_EQ(number, 5u);
    EXPECT_EQ(mode, e_mode::off);
    EXPECT_EQ(box, mm_aabb());
}

// Sizes come from peers: 4 bytes must not cost gigabytes, nor 2 bytes 32768 records.
TEST(byte_stream, limits_sizes_to_the_available_bytes)
{
    mm_buffer buffer = to_buffer(bytes({0xff, 0xff, 0xff, 0xff, 7, 0}));
    mm_byte_stream stream(buffer, false);
    mm_buffer block("old", 3);
    uint16_t next = 0;
    stream.serialize(block, next);
    EXPECT_TRUE(block.empty());
    EXPECT_EQ(next, 7);

    buffer = to_buffer(bytes({0, 0x80, 1, 0, 'x', 5}));
    stream = mm_byte_stream(buffer, false);
    mm_ring_queue<c_reward> rewards;
    stream.serialize(rewards);
    ASSERT_LE(rewards.size(), 2u);
    EXPECT_EQ(rewards[0].name, "x");

    buffer = to_buffer(bytes({1, 0x80, 9, 9}));
    stream = mm_byte_stream(buffer, false);
    mm_ring_queue<uint8_t> refused{1};
    stream.serialize(refused);
    EXPECT_TRUE(refused.empty());
    EXPECT_EQ(stream.bytes_left, 2u);
}
