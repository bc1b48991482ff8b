#include "network/transport/network_link.h"

#include "support/simulated/simulated_network.h"

#include <deque>

namespace
{

constexpr uint8_t control = mm_network_record::control_channel;

mm_network_record make_data(uint8_t channel, uint16_t sequence, uint32_t index = 0, uint32_t count = 1)
{
    mm_network_record record;
    record.type = e_network_record_type::data;
    record.channel = channel;
    record.sequence = sequence;
    record.fragment_index = index;
    record.fragment_count = count;
    return record;
}

mm_network_record make_ack(uint8_t channel, uint16_t sequence)
{
    mm_network_record record = make_data(channel, sequence);
    record.type = e_network_record_type::ack;
    return record;
}

// All records that the channels send now, on primary or on secondary packets.
std::vector<mm_network_record> send(mm_network_channel_set& channels, uint32_t now, bool primary = false)
{
    std::vector<mm_network_record> records;
    mm_buffer packet;
    packet.resize(max_packet_size);
    while (const uint32_t size = primary ? channels.build_primary_packet(packet, now, 1)
                                         : channels.build_secondary_packet(packet, now, 1))
    {
        mm_byte_stream stream(packet, false);
        stream.bytes_left = size;
        uint64_t token = 0;
        stream.serialize(token);
        while (stream.bytes_left > 0)
            EXPECT_TRUE(records.emplace_back().read(stream));
    }
    return records;
}

std::vector<uint32_t> sequences(const std::vector<mm_network_record>& records)
{
    std::vector<uint32_t> result;
    for (const mm_network_record& record : records)
        result.push_back(record.sequence);
    return result;
}

// Two sides of a link on a network that loses packets.
struct linked_pair
{
    linked_pair()
    {
        for (int i = 0; i < 2; ++i)
        {
            links[i].account = 2 - i;
            links[i].own_token = 10 + i;
            links[i].remote_token = 11 - i;
            links[i].channel_pair = {0, 0};
        }
    }

    void exchange()
    {
        for (int i = 0; i < 2; ++i)
        {
            while (packets[i].receive(links[i].channel_pair))
            {
                ASSERT_TRUE(links[i].owns(packets[i]));
                while (packets[i].records.bytes_left > 0)
                {
                    mm_network_record record;
                    ASSERT_TRUE(record.read(packets[i].records));
                    ASSERT_TRUE(
                        links[i].channels.receive_record(std::move(record), static_cast<uint32_t>(network.time)));
                }
            }
            links[i].send_due_packets(packets[i], static_cast<uint32_t>(network.time));
        }
    }

    simulated_network network;
    simulated_carrier carriers[2] = {{network, 1}, {network, 2}};
    mm_network_packet_buffer packets[2] = {mm_network_packet_buffer(carriers[0]),
                                           mm_network_packet_buffer(carriers[1])};
    mm_network_link links[2];
};

} // namespace

TEST(network_channels, deliver_once_whole_and_in_order_over_a_bad_line)
{
    linked_pair pair;
    simulated_network& network = pair.network;
    network.loss = 0.3;
    network.doubling = 0.2;
    network.max_delay_ms = 300;

    // 278 fragments a round: more than the sequence numbers there are.
    constexpr uint32_t sizes[] = {600, 1, 70000};
    constexpr uint32_t payload_count = 236 * 3;
    for (uint32_t i = 0; i < payload_count; ++i)
        pair.links[0].channels.send_payload(make_payload(sizes[i % 3], i), 2);

    uint32_t delivered = 0;
    for (; delivered < payload_count && network.time < 100'000'000; network.time += 100)
    {
        pair.exchange();
        pair.links[1].deliver(
            [&](mm_buffer&& payload)
            {
                ASSERT_EQ(payload, make_payload(sizes[delivered % 3], delivered)) << "payload " << delivered;
                ++delivered;
            });
    }
    EXPECT_EQ(delivered, payload_count);
}

TEST(network_channels, cut_payloads_into_fragments)
{
    mm_network_channel_set channels;
    channels.send_payload(make_payload(600, 1), 2);
    channels.send_payload({}, 2);
    channels.send_payload(make_payload(600, 1), 8);
    const std::vector<mm_network_record> records = send(channels, 0);
    ASSERT_EQ(sequences(records), (std::vector<uint32_t>{0, 1, 2}));
    for (uint32_t i = 0; i < 3; ++i)
    {
        EXPECT_EQ(records[i].fragment_index, i);
        EXPECT_EQ(records[i].fragment_count, 3);
        EXPECT_EQ(records[i].payload.size, i < 2 ? 256 : 88);
    }
    EXPECT_EQ(send(channels, 0, true).size(), 0);
}

// A repeatedly lost record delays all later ones, and over a long session that is bound to happen.
TEST(network_channels, never_hold_up_a_game_for_long)
{
    linked_pair pair;
    pair.network.loss = 0.1;
    pair.network.max_delay_ms = 50;
    constexpr uint64_t duration = 3'600'000;
    std::deque<uint64_t> under_way; // when they were sent
    uint64_t longest = 0;
    for (; pair.network.time < duration; pair.network.time += 16)
    {
        pair.links[0].channels.send_payload(make_payload(200, 0), 0);
        under_way.push_back(pair.network.time);
        pair.exchange();
        pair.links[1].deliver(
            [&](mm_buffer&&)
            {
                longest = std::max(longest, pair.network.time - under_way.front());
                under_way.pop_front();
            });
    }
    EXPECT_LT(longest, 1500u);
}

TEST(network_channels, resend_until_there_is_an_answer)
{
    mm_network_channel_set channels;
    channels.send_payload(make_payload(1, 0), 1);
    std::vector<uint32_t> sent;
    constexpr uint32_t start = 0xfffff000; // the clock wraps on the way
    for (uint32_t passed = 0; passed < 5000; ++passed)
    {
        if (!send(channels, start + passed).empty())
            sent.push_back(passed);
    }
    EXPECT_EQ(sent, (std::vector<uint32_t>{0, 250, 500, 750, 1250, 1750, 2250, 3250, 4250}));
}

TEST(network_channels, hold_back_what_is_too_far_ahead_of_the_oldest)
{
    mm_network_channel_set channels;
    for (uint32_t i = 0; i < 300; ++i)
        channels.send_payload(make_payload(1, i), 0);
    EXPECT_EQ(send(channels, 0, true).size(), 256);
    EXPECT_TRUE(channels.receive_record(make_ack(0, 5), 1));
    EXPECT_EQ(send(channels, 1, true).size(), 0);
    EXPECT_TRUE(channels.receive_record(make_ack(0, 0), 1));
    EXPECT_EQ(sequences(send(channels, 1, true)), (std::vector<uint32_t>{256}));
}

TEST(network_channels, keep_their_own_acknowledgements_apart_from_the_records_of_the_same_number)
{
    mm_network_channel_set channels;
    channels.send_payload(make_payload(1, 0), 0);
    EXPECT_EQ(send(channels, 0, true).size(), 1);
    EXPECT_TRUE(channels.receive_record(make_data(0, 0), 0));
    EXPECT_TRUE(channels.receive_record(make_ack(0, 0), 0));
    const std::vector<mm_network_record> records = send(channels, 10000, true);
    ASSERT_EQ(records.size(), 1);
    EXPECT_EQ(records[0].type, e_network_record_type::ack);
}

// What is acknowledged, and whether the link may go on, after all records were received.
TEST(network_channels, validate_received_records)
{
    const struct
    {
        const char* what;
        std::vector<mm_network_record> received;
        bool goes_on;
        uint32_t acknowledged;
        uint32_t delivered;
    } cases[] = {
        {"in order", {make_data(1, 0), make_data(1, 1)}, true, 2, 2},
        {"the wrong way round", {make_data(1, 1), make_data(1, 0)}, true, 2, 2},
        {"twice", {make_data(1, 0), make_data(1, 0)}, true, 2, 1},
        {"twice, with a gap before", {make_data(1, 3), make_data(1, 3), make_data(1, 0)}, true, 3, 1},
        {"incomplete", {make_data(1, 0, 0, 3), make_data(1, 2, 2, 3)}, true, 2, 0},
        {"complete", {make_data(1, 2, 2, 3), make_data(1, 0, 0, 3), make_data(1, 1, 1, 3)}, true, 3, 1},
        {"beyond the window", {make_data(1, 256), make_data(1, 0)}, true, 1, 1},
        {"unknown channel", {make_data(8, 0), make_data(254, 0)}, true, 0, 0},
        {"control channel", {make_data(control, 0)}, true, 1, 0},
        {"no fragments", {make_data(1, 0, 0, 0)}, false, 0, 0},
        {"fragment outside of its message", {make_data(1, 0, 1, 1)}, false, 0, 0},
        {"too many fragments", {make_data(1, 0, 0, 40961)}, false, 0, 0},
        {"no first fragment", {make_data(1, 0, 1, 2)}, false, 0, 0},
        {"fragments of two messages", {make_data(1, 0, 0, 3), make_data(1, 1, 1, 2)}, false, 1, 0},
        {"a message that never ends", {make_data(1, 0, 0, 3), make_data(1, 1, 0, 3)}, false, 1, 0},
    };
    for (const auto& test : cases)
    {
        mm_network_link link;
        bool goes_on = true;
        for (mm_network_record record : test.received)
            goes_on = link.channels.receive_record(std::move(record), 0);
        EXPECT_EQ(goes_on, test.goes_on) << test.what;
        EXPECT_EQ(send(link.channels, 0).size() + send(link.channels, 0, true).size(), test.acknowledged) << test.what;
        uint32_t delivered = 0;
        link.deliver([&](mm_buffer&&) { ++delivered; });
        EXPECT_EQ(delivered, test.delivered) << test.what;
    }
}

TEST(network_channels, keep_no_more_than_a_message_and_a_window)
{
    mm_network_link link;
    uint32_t acknowledged = 0;
    for (uint32_t i = 0; i < 50000; ++i)
    {
        ASSERT_TRUE(link.channels.receive_record(make_data(1, static_cast<uint16_t>(i)), 0));
        acknowledged += static_cast<uint32_t>(send(link.channels, 0).size());
    }
    EXPECT_EQ(acknowledged, 2 * 41216 - 1); // each is repeated with the next
    uint32_t delivered = 0;
    link.deliver([&](mm_buffer&&) { ++delivered; });
    EXPECT_EQ(delivered, 41216);
}

TEST(network_record, never_reads_past_the_packet)
{
    const struct
    {
        const char* what;
        byte_list bytes;
        bool is_good;
        uint32_t payload_size;
        uint32_t left; // for the next record
    } cases[] = {
        {"whole", {16, 0, 6, 1, 2, 0, 0, 0, 0, 0, 1, 0, 0, 0, 70, 71, 99}, true, 2, 1},
        {"without payload", {0, 0, 6, 1, 2, 0, 0, 0, 0, 0, 1, 0, 0, 0, 70}, true, 0, 1},
        {"payload past the end", {17, 0, 6, 1, 2, 0, 0, 0, 0, 0, 1, 0, 0, 0, 70, 71}, false, 0, 0},
        {"longer than any packet", {169, 4, 6, 1, 2, 0, 0, 0, 0, 0, 1, 0, 0, 0, 70, 71}, false, 0, 2},
        {"cut header", {14, 0, 4}, true, 0, 0},
    };
    for (const auto& test : cases)
    {
        mm_buffer bytes(test.bytes.data(), static_cast<uint32_t>(test.bytes.size()));
        mm_byte_stream stream(bytes, false);
        mm_network_record record;
        EXPECT_EQ(record.read(stream), test.is_good) << test.what;
        EXPECT_EQ(record.payload.size, test.payload_size) << test.what;
        EXPECT_EQ(stream.bytes_left, test.left) << test.what;
    }
}

TEST(network_channels, repeat_an_acknowledgement_once)
{
    mm_network_channel_set channels;
    ASSERT_TRUE(channels.receive_record(make_data(0, 0), 0));
    EXPECT_EQ(send(channels, 0, true).size(), 1);
    EXPECT_EQ(send(channels, 19, true).size(), 0);
    EXPECT_EQ(send(channels, 20, true).size(), 1); // alone
    ASSERT_TRUE(channels.receive_record(make_data(0, 1), 30));
    EXPECT_EQ(send(channels, 30, true).size(), 1);
    channels.send_payload(make_payload(1, 0), 0);
    EXPECT_EQ(send(channels, 31, true).size(), 2); // with the next packet
    EXPECT_EQ(send(channels, 100, true).size(), 0);
}

TEST(network_channels, bound_the_undelivered_bytes_of_all_channels_together)
{
    mm_network_channel_set channels;
    const auto receive = [&](uint32_t i)
    {
        mm_network_record record = make_data(i % 8, static_cast<uint16_t>(i / 8), i / 8, 40960);
        record.payload.resize(1024 - mm_network_record::header_size);
        return channels.receive_record(std::move(record), 0);
    };
    for (uint32_t i = 0; i < 12 * 1024; ++i)
        ASSERT_TRUE(receive(i));
    EXPECT_FALSE(receive(12 * 1024));
}
