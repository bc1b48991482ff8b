#include "foundation/threads/locked_queue.h"
#include "network/record_list.h"

namespace
{

struct counted_record
{
    virtual ~counted_record() = default;
    virtual void serialize(mm_byte_stream& stream) { stream.serialize(value); }
    uint32_t type_id = 5;
    int32_t wire_size = 0;
    uint32_t value = 0;
};

std::unique_ptr<counted_record> create_counted(uint32_t type_id)
{
    return type_id == 5 ? std::make_unique<counted_record>() : nullptr;
}

record_list<counted_record> read(std::vector<uint32_t> words)
{
    mm_buffer bytes(words.data(), static_cast<uint32_t>(words.size() * sizeof(uint32_t)));
    mm_byte_stream stream(bytes, false);
    record_list<counted_record> list;
    serialize_record_list(list, stream, create_counted);
    return list;
}

} // namespace

TEST(record_list, tolerates_wrong_counts_and_unknown_ids)
{
    const struct
    {
        std::vector<uint32_t> words;
        std::vector<uint32_t> values;
    } cases[] = {
        {{0}, {}},
        {{2, 5, 70, 5, 71}, {70, 71}},
        {{1, 5, 70, 5, 71}, {70}},         // more bytes than records
        {{3, 99, 5, 70, 98}, {70}},        // unknown ids take four bytes
        {{0xffffffff, 5, 70, 5}, {70, 0}}, // more records than bytes, the last one cut off
    };
    for (const auto& [words, values] : cases)
    {
        const record_list<counted_record> list = read(words);
        ASSERT_EQ(list.size(), values.size());
        for (uint32_t i = 0; i < list.size(); ++i)
        {
            EXPECT_EQ(list[i]->value, values[i]);
            EXPECT_EQ(list[i]->wire_size, values[i] ? 8 : 4);
        }
    }
}

TEST(locked_queue, hands_over_in_order_and_leaves_the_last_item_alone_when_empty)
{
    locked_queue<int> queue;
    for (int i = 0; i < 40; ++i)
        queue.push(std::make_unique<int>(i));
    std::unique_ptr<int> item;
    for (int i = 0; i < 40; ++i)
    {
        ASSERT_TRUE(queue.pop(item));
        EXPECT_EQ(*item, i);
    }
    EXPECT_FALSE(queue.pop(item));
    EXPECT_EQ(*item, 39);
}
