#include "platform/p2p/p2p_peers.h"

// Long datagrams of equal size are sent in one call, which must be invisible to the receiver.
TEST(udp_socket, keeps_sizes_order_and_addresses_of_datagrams_that_go_out_together)
{
    mm_udp_socket sender;
    std::array<mm_udp_socket, 2> receivers;
    std::array<uint16_t, 2> ports;
    ASSERT_TRUE(sender.open({loopback_ip, 0}));
    for (size_t i = 0; i < receivers.size(); ++i)
    {
        ports[i] = find_free_port([&](uint16_t port) { return receivers[i].open({loopback_ip, port}); });
    }

    std::array<std::vector<byte_list>, 2> sent;
    uint8_t number = 0;
    const auto send = [&](size_t to, size_t size, int count)
    {
        for (int i = 0; i < count; ++i)
        {
            sent[to].emplace_back(size, ++number);
            sender.send({loopback_ip, ports[to]}, sent[to].back());
        }
    };
    send(0, 1227, 20); // more than go out at once
    send(1, 1227, 2);
    send(0, 800, 3);
    send(0, 900, 2);
    send(0, 899, 1);
    send(1, 5, 2);
    send(1, 1000, 1);
    sender.flush();

    for (size_t i = 0; i < receivers.size(); ++i)
    {
        std::vector<byte_list> arrived;
        for (auto batch = receivers[i].receive(); !batch.empty(); batch = receivers[i].receive())
        {
            for (const mm_udp_datagram& datagram : batch)
            {
                arrived.emplace_back(datagram.data.begin(), datagram.data.end());
            }
        }
        EXPECT_EQ(arrived, sent[i]) << "receiver " << i;
    }
}

TEST(udp_socket, answers_from_the_address_that_was_written_to)
{
    constexpr uint32_t second_ip = loopback_ip + 1;
    mm_udp_socket server, client;
    const uint16_t port = find_free_port([&](uint16_t tried) { return server.open({0, tried}); });
    ASSERT_TRUE(client.open({}));
    for (const uint32_t ip : {loopback_ip, second_ip})
    {
        client.send({ip, port}, byte_list(1));
        client.flush();
        const auto questions = server.receive();
        ASSERT_EQ(questions.size(), 1);
        const mm_udp_address from = questions[0].from;
        for (const size_t size : {5, 1227, 1227, 1227}) // alone and together
            server.send(from, byte_list(size));
        server.flush();
        const auto answers = client.receive();
        EXPECT_EQ(answers.size(), 4);
        for (const mm_udp_datagram& answer : answers)
            EXPECT_EQ(answer.from.ip, ip);
    }
}
