#include "serialisation/characters/character_input.h"

#include "foundation/io/byte_stream.h"

#include <gmock/gmock.h>

using testing::Each;
using testing::ElementsAre;

static c_character_input make_input()
{
    c_character_input input;
    input.buttons = 0x0102030405060708;
    input.buttons_extra = 9;
    input.move = {1, 2};
    input.view = {3, 4};
    input.active = true;
    for (uint32_t i = 0; i < 8; ++i)
        input.axes[i] = i * 0.125f;
    return input;
}

TEST(character_input, serializes_to_65_bytes)
{
    mm_buffer bytes;
    bytes.resize(100);
    mm_byte_stream writer(bytes, true);
    c_character_input sent = make_input();
    sent.all_changed = true;
    sent.serialize(writer);
    EXPECT_EQ(writer.bytes_used(), 65u);
    EXPECT_EQ(bytes.data[0], 8);  // little-endian
    EXPECT_EQ(bytes.data[32], 1); // active

    c_character_input received;
    mm_byte_stream reader(bytes, false);
    received.serialize(reader);
    EXPECT_EQ(received.buttons, sent.buttons);
    EXPECT_EQ(received.buttons_extra, 9u);
    EXPECT_EQ(received.move, sent.move);
    EXPECT_EQ(received.view, sent.view);
    EXPECT_TRUE(received.active);
    EXPECT_THAT(received.axes, ElementsAre(0, 0.125f, 0.25f, 0.375f, 0.5f, 0.625f, 0.75f, 0.875f));
    EXPECT_FALSE(received.all_changed);
}

TEST(character_input, truncated_record_keeps_the_missing_fields)
{
    mm_buffer bytes;
    bytes.resize(20);
    bytes.data[16] = 1; // too few bytes are left for the vectors: this one is read as the flag
    c_character_input input = make_input();
    input.active = false;
    mm_byte_stream reader(bytes, false);
    input.serialize(reader);
    EXPECT_EQ(input.buttons, 0u);
    EXPECT_EQ(input.buttons_extra, 0u);
    EXPECT_EQ(input.move, (mm_vec2{1, 2}));
    EXPECT_TRUE(input.active);
    EXPECT_EQ(input.axes[7], 0.875f);
}

TEST(character_input, a_reset_releases_everything_and_sends_it)
{
    c_character_input input = make_input();
    input.reset();
    EXPECT_EQ(input.buttons | input.buttons_extra, 0u);
    EXPECT_THAT(input.axes, Each(0.0f));
    EXPECT_EQ(input.move, mm_vec2());
    EXPECT_TRUE(input.active);
    EXPECT_TRUE(input.buttons_changed && input.move_changed && input.all_changed);
    EXPECT_EQ(input.axes_changed, 0xFF);

    input.clear();
    EXPECT_FALSE(input.active || input.buttons_changed || input.axes_changed || input.all_changed);
}
