#include "network/transport/network_object_client.h"
#include "network/transport/network_object_host.h"

#include <gmock/gmock.h>

#include "support/captured_log.h"
#include "support/simulated/simulated_network.h"

namespace
{

constexpr uint64_t server_account = 1000;

struct test_host
{
    explicit test_host(simulated_network& network) : carrier(network, server_account) { host.post_start(); }

    void tick()
    {
        if (!is_finished)
            is_finished = !host.tick(static_cast<uint32_t>(carrier.network.time));
        std::unique_ptr<mm_network_host_event> event;
        while (host.poll_event(event))
        {
            if (event->type == e_network_host_event::connected && admits)
                host.post_admit(event->connection_id);
            events.push_back(std::move(*event));
        }
    }

    // The ids of the connections that had such an event.
    std::vector<uint16_t> ids(e_network_host_event type) const
    {
        std::vector<uint16_t> result;
        for (const mm_network_host_event& event : events)
        {
            if (event.type == type)
                result.push_back(event.connection_id);
        }
        return result;
    }

    simulated_carrier carrier;
    mm_network_object_host host{carrier};
    std::vector<mm_network_host_event> events;
    bool admits = true;
    bool is_finished = false;
};

struct test_client
{
    test_client(simulated_network& network, uint64_t account) : carrier(network, account)
    {
        client.post_connect(server_account);
    }

    void tick()
    {
        if (!is_finished)
            is_finished = !client.tick(static_cast<uint32_t>(carrier.network.time));
        std::unique_ptr<mm_network_client_event> event;
        while (client.poll_event(event))
        {
            is_connected |= event->type == e_network_client_event::connected;
            if (event->type == e_network_client_event::data)
                received.push_back(std::move(event->payload));
            if (event->type == e_network_client_event::disconnected)
                reason = event->reason;
        }
    }

    simulated_carrier carrier;
    mm_network_object_client client{carrier};
    bool is_connected = false;
    bool is_finished = false;
    std::vector<mm_buffer> received;
    std::optional<e_disconnect_reason> reason;
};

template <class... parts> void pass(simulated_network& network, uint32_t duration, parts&... ticked)
{
    for (const uint64_t end = network.time + duration; network.time < end; network.time += 10)
        (ticked.tick(), ...);
}

// Builds a raw packet.
byte_list make_packet(uint64_t token, e_network_record_type type, uint64_t content)
{
    mm_network_record record;
    record.type = type;
    record.payload.assign(&content, type == e_network_record_type::connect ? sizeof(content) : 0);
    mm_buffer bytes;
    bytes.resize(max_packet_size);
    mm_byte_stream stream(bytes, true);
    stream.serialize(token);
    EXPECT_TRUE(record.write(stream));
    return {bytes.data, bytes.data + stream.bytes_used()};
}

uint64_t read_u64(const byte_list& bytes, size_t position)
{
    uint64_t value;
    std::memcpy(&value, bytes.data() + position, sizeof(value));
    return value;
}

constexpr size_t payload_position = 8 + 14; // of a packet's first record

// The tokens of an account's link, read from the logged accept packet.
struct link_tokens
{
    link_tokens(const simulated_network& network, uint64_t account)
    {
        const auto accept = std::find_if(network.log.begin(), network.log.end(),
                                         [&](const sent_packet& packet) {
                                             return packet.sender == server_account && packet.receiver == account &&
                                                    packet.channel == 1;
                                         });
        client = read_u64(accept->bytes, 0);
        host = read_u64(accept->bytes, payload_position);
    }

    uint64_t client;
    uint64_t host;
};

} // namespace

class bad_line : public testing::TestWithParam<double>
{
};

// Also starts shortly before the clock wraps.
TEST_P(bad_line, carries_payloads_both_ways_between_a_host_and_its_clients)
{
    simulated_network network;
    network.time = 0x100000000 - 2000;
    network.loss = GetParam();
    network.doubling = GetParam();
    network.max_delay_ms = 50;
    test_host host(network);
    test_client clients[] = {{network, 1}, {network, 2}};
    pass(network, 15000, host, clients[0], clients[1]);
    ASSERT_EQ(host.ids(e_network_host_event::connected).size(), 2);
    ASSERT_TRUE(clients[0].is_connected && clients[1].is_connected);

    const std::vector<uint16_t> ids = host.ids(e_network_host_event::connected);
    for (uint32_t i = 0; i < 20; ++i)
    {
        for (uint16_t id : ids)
            host.host.post_send(id, make_payload(3000, i + id), i % 8);
        for (test_client& client : clients)
            client.client.post_send(make_payload(3000, i + static_cast<uint32_t>(client.carrier.account)), 3);
    }
    host.events.clear();
    pass(network, 50000, host, clients[0], clients[1]);

    EXPECT_EQ(clients[0].received.size(), 20);
    EXPECT_EQ(clients[1].received.size(), 20);
    EXPECT_EQ(host.ids(e_network_host_event::data).size(), 40);
    EXPECT_FALSE(host.ids(e_network_host_event::round_trip).empty());
    EXPECT_EQ(host.ids(e_network_host_event::disconnected).size(), 0);

    clients[0].client.post_disconnect();
    pass(network, 2000, host, clients[0], clients[1]);
    EXPECT_EQ(clients[0].reason, e_disconnect_reason::requested);
    EXPECT_FALSE(clients[1].reason);
}
INSTANTIATE_TEST_SUITE_P(network_link, bad_line, testing::Values(0, 0.2));

TEST(network_link, tells_the_client_its_channels)
{
    simulated_network network;
    network.logs = true;
    test_host host(network);
    test_client client(network, 1);
    pass(network, 100, host, client);
    ASSERT_GE(network.log.size(), 3);
    const sent_packet& connect = network.log[0];
    EXPECT_EQ(connect.channel, 0);
    EXPECT_EQ(read_u64(connect.bytes, 0), 0);
    const sent_packet& accept = network.log[1];
    EXPECT_EQ(accept.channel, 1);
    EXPECT_EQ(read_u64(accept.bytes, 0), read_u64(connect.bytes, payload_position));
    EXPECT_EQ(accept.bytes.size(), payload_position + 10);
    EXPECT_EQ(accept.bytes[payload_position + 8], 8);

    network.log.clear();
    host.host.post_send(1, make_payload(1, 0), 1);
    client.client.post_send(make_payload(1, 0), 1);
    pass(network, 20, host, client);
    std::set<std::pair<uint64_t, uint16_t>> used;
    for (const sent_packet& packet : network.log)
        used.emplace(packet.sender, packet.channel);
    EXPECT_TRUE(used.contains({server_account, 11}));
    EXPECT_TRUE(used.contains({1, 10}));
}

TEST(network_link, joins_although_accepts_get_lost)
{
    simulated_network network;
    test_host host(network);
    test_client client(network, 1);
    network.loss = 1;
    pass(network, 1500, client);
    network.loss = 0;
    pass(network, 1000, client); // the repeated connect waits for the host
    network.loss = 1;
    host.tick(); // its accept gets lost
    EXPECT_EQ(host.ids(e_network_host_event::connected).size(), 1);
    network.loss = 0;
    pass(network, 2000, host, client);
    EXPECT_TRUE(client.is_connected);
    EXPECT_EQ(host.ids(e_network_host_event::connected).size(), 1);
}

TEST(network_link, gives_each_token_of_an_account_its_own_connection)
{
    simulated_network network;
    test_host host(network);
    for (const auto& [account, token] : std::vector<std::pair<uint64_t, uint64_t>>{{1, 5}, {1, 6}, {1, 5}, {2, 5}})
        network.send({account, server_account, 0, make_packet(0, e_network_record_type::connect, token)});
    pass(network, 10, host);
    EXPECT_EQ(host.ids(e_network_host_event::connected), (std::vector<uint16_t>{1, 2, 3}));

    // The session of the account serves its second connection still.
    host.host.post_close_connection(3);
    pass(network, 61000, host);
    EXPECT_EQ(host.ids(e_network_host_event::disconnected).size(), 3);
    EXPECT_EQ(std::count(host.carrier.closed_sessions.begin(), host.carrier.closed_sessions.end(), 1), 1);
}

// Knowing somebody's token isn't enough.
TEST(network_link, ignores_packets_of_other_accounts)
{
    simulated_network network;
    network.logs = true;
    test_host host(network);
    test_client client(network, 1);
    test_client other(network, 2);
    pass(network, 100, host, client, other);
    const link_tokens tokens(network, 1);
    const uint16_t id = host.events[0].account == 1 ? 1 : 2;
    const auto host_channel = static_cast<uint16_t>(4 * id + 4);
    const byte_list to_host = make_packet(tokens.host, e_network_record_type::disconnect, 0);
    const byte_list to_client = make_packet(tokens.client, e_network_record_type::disconnect, 0);

    network.send({2, server_account, host_channel, to_host});
    network.send({2, 1, static_cast<uint16_t>(host_channel + 1), to_client});
    pass(network, 1000, host, client, other);
    EXPECT_EQ(host.ids(e_network_host_event::disconnected).size(), 0);
    EXPECT_FALSE(client.reason);

    network.send({1, server_account, host_channel, to_host}); // the same packet from the right account is accepted
    pass(network, 10, host);
    EXPECT_EQ(host.ids(e_network_host_event::disconnected), (std::vector<uint16_t>{id}));
}

TEST(network_link, ends_when_the_other_side_is_silent)
{
    simulated_network network;
    test_host host(network);
    test_client client(network, 1);
    test_client hopeless(network, 2);
    pass(network, 100, host, client);
    network.loss = 1;
    const captured_log log;
    pass(network, 59000, host, client, hopeless);
    EXPECT_FALSE(client.reason || hopeless.reason);
    EXPECT_EQ(host.ids(e_network_host_event::disconnected).size(), 0);
    pass(network, 2000, host, client, hopeless);
    EXPECT_EQ(client.reason, e_disconnect_reason::link_timeout);
    EXPECT_EQ(hopeless.reason, e_disconnect_reason::not_accepted);
    EXPECT_EQ(host.ids(e_network_host_event::disconnected).size(), 1);
    EXPECT_THAT(log.text(), testing::HasSubstr("Disconnecting peer 1: it hasn't answered"));
}

TEST(network_link, delivers_data_sent_before_a_disconnect)
{
    simulated_network network;
    test_host host(network);
    test_client client(network, 1);
    pass(network, 100, host, client);
    host.events.clear();
    client.client.post_send(make_payload(2000, 0), 0);
    client.tick();
    client.client.post_disconnect(); // both arrive in the same turn of the host
    client.tick();
    pass(network, 100, host, client);
    ASSERT_GE(host.events.size(), 2);
    EXPECT_EQ(host.events.end()[-2].payload, make_payload(2000, 0));
    EXPECT_EQ(host.events.back().type, e_network_host_event::disconnected);
    EXPECT_EQ(client.reason, e_disconnect_reason::requested);
}

TEST(network_link, ends_at_once_when_both_sides_want_it)
{
    simulated_network network;
    test_host host(network);
    test_client client(network, 1);
    pass(network, 100, host, client);
    host.host.post_close_connection(1);
    client.client.post_disconnect();
    pass(network, 100, host, client);
    EXPECT_EQ(host.ids(e_network_host_event::disconnected), (std::vector<uint16_t>{1}));
    EXPECT_TRUE(client.reason);
}

TEST(network_link, shuts_down_with_or_without_an_answer)
{
    for (const bool answers : {true, false})
    {
        simulated_network network;
        test_host host(network);
        test_client clients[] = {{network, 1}, {network, 2}};
        pass(network, 100, host, clients[0], clients[1]);
        network.loss = answers ? 0 : 1;
        host.host.post_shutdown();
        pass(network, 900, host, clients[0], clients[1]);
        EXPECT_EQ(host.is_finished, answers);
        EXPECT_EQ(clients[0].reason == e_disconnect_reason::by_server, answers);
        pass(network, 200, host);
        EXPECT_TRUE(host.is_finished);
        EXPECT_EQ(host.ids(e_network_host_event::closed).size(), 1);
        EXPECT_TRUE(host.host.is_closed());
    }
}

TEST(network_link, closes_on_a_protocol_violation)
{
    simulated_network network;
    network.logs = true;
    test_host host(network);
    test_client client(network, 1);
    pass(network, 100, host, client);
    byte_list packet = make_packet(link_tokens(network, 1).host, e_network_record_type::data, 0);
    packet[8 + 3] = 0;  // data channel 0
    packet[8 + 10] = 0; // of 0 fragments
    network.send({1, server_account, 8, packet});
    pass(network, 100, host, client);
    EXPECT_EQ(client.reason, e_disconnect_reason::by_server);
    EXPECT_EQ(host.ids(e_network_host_event::disconnected).size(), 1);
}

TEST(network_link_slow, uses_an_id_again_only_after_all_others)
{
    constexpr uint16_t max_id = 16382;
    simulated_network network;
    network.logs = true;
    test_host host(network);
    for (uint64_t account = 1; account <= max_id + 1; ++account)
        network.send({account, server_account, 0, make_packet(0, e_network_record_type::connect, 5)});
    for (uint32_t i = 0; i <= max_id / 128; ++i)
        host.tick();
    const std::vector<uint16_t> ids = host.ids(e_network_host_event::connected);
    ASSERT_EQ(ids.size(), max_id); // none is left for the last one
    EXPECT_EQ(ids.front(), 1);
    EXPECT_EQ(ids.back(), max_id);

    const mm_network_host_event& left = host.events[6];
    network.send({left.account, server_account, static_cast<uint16_t>(4 * left.connection_id + 4),
                  make_packet(link_tokens(network, left.account).host, e_network_record_type::disconnect, 0)});
    host.tick();
    network.send({max_id + 1, server_account, 0, make_packet(0, e_network_record_type::connect, 5)});
    host.tick();
    EXPECT_EQ(host.ids(e_network_host_event::connected).back(), left.connection_id);
}

TEST(network_link, gives_an_account_at_most_three_connections)
{
    simulated_network network;
    test_host host(network);
    for (uint64_t token = 1; token <= 4; ++token)
        network.send({1, server_account, 0, make_packet(0, e_network_record_type::connect, token)});
    pass(network, 10, host);
    EXPECT_EQ(host.ids(e_network_host_event::connected).size(), 3);

    host.host.post_close_connection(2); // never acknowledged
    pass(network, 2100, host);
    network.send({1, server_account, 0, make_packet(0, e_network_record_type::connect, 4)});
    pass(network, 10, host);
    EXPECT_EQ(host.ids(e_network_host_event::connected).size(), 4);
}

TEST(network_link, limits_the_bytes_before_admission)
{
    constexpr uint32_t fitting = mm_network_object_host::max_bytes_before_admission / 270 * 256;
    for (const uint32_t size : {fitting, fitting + 256})
    {
        simulated_network network;
        test_host host(network);
        host.admits = false;
        test_client client(network, 1);
        pass(network, 100, host, client);
        client.client.post_send(make_payload(size, 0), 0);
        pass(network, 1000, host, client);
        EXPECT_EQ(client.reason.has_value(), size > fitting) << size;
    }
}

TEST(network_link, closes_when_the_backlog_passes_its_bound)
{
    constexpr uint32_t fitting = mm_network_channel_set::max_update_backlog / 270 / 2 * 256;
    simulated_network network;
    test_host host(network);
    test_client client(network, 1);
    pass(network, 100, host, client);
    mm_buffer payload;
    payload.resize(fitting);
    host.host.post_send(1, payload, 0);
    host.host.post_send(1, payload, 0);
    pass(network, 3000, host);
    EXPECT_EQ(host.ids(e_network_host_event::disconnected).size(), 0);
    host.host.post_send(1, make_payload(1000, 0), 0);
    pass(network, 3000, host);
    EXPECT_EQ(host.ids(e_network_host_event::disconnected).size(), 1);
}

TEST(network_link, a_flood_does_not_delay_other_connections)
{
    simulated_network network;
    network.logs = true;
    test_host host(network);
    test_client flooder(network, 1);
    pass(network, 100, host, flooder);
    test_client honest(network, 2);
    pass(network, 100, host, flooder, honest);
    const byte_list ping = make_packet(link_tokens(network, 1).host, e_network_record_type::ping, 0);
    for (int i = 0; i < 129; ++i)
        network.send({1, server_account, 8, ping});
    honest.client.post_send(make_payload(1, 0), 0);
    honest.tick();
    host.tick();
    EXPECT_EQ(host.ids(e_network_host_event::data), (std::vector<uint16_t>{2}));
    EXPECT_TRUE(network.receive(server_account, 8)) << "one packet is left for the next iteration";
}
