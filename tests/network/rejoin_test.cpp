#include "network/transport/network_object_client.h"
#include "network/transport/network_object_host.h"
#include "network/transport/packet_carrier.h"
#include "platform/p2p/p2p_peers.h"

#include <random>

namespace
{

struct bad_relay : test_relay
{
    bad_relay(const test_server& server, uint32_t seed) : test_relay(server), random(seed) {}

    void to_server(std::span<const uint8_t> datagram) override
    {
        if (random() % 10 != 0)
            test_relay::to_server(datagram);
    }
    void to_client(std::span<const uint8_t> datagram) override
    {
        if (random() % 10 != 0)
            test_relay::to_client(datagram);
    }

    std::mt19937 random;
};

// A server that tracks its connections, as admission does.
struct playing_server : test_part
{
    explicit playing_server(const uint64_t& passing) : time(passing), peer(passing)
    {
        host.listen_for_sessions(peer.service);
        host.post_start();
    }

    void turn() override
    {
        peer.service.GameServer_RunCallbacks();
        EXPECT_TRUE(host.tick(static_cast<uint32_t>(time)));
        for (std::unique_ptr<mm_network_host_event> event; host.poll_event(event);)
        {
            if (event->type == e_network_host_event::connected)
                players.push_back(event->connection_id);
            else if (event->type == e_network_host_event::disconnected)
                std::erase(players, event->connection_id);
            else if (event->type == e_network_host_event::data)
            {
                const std::span<const uint8_t> ticket(event->payload.data, event->payload.size);
                tickets.push_back(peer.service.BeginAuthSession(ticket, player));
            }
        }
    }

    const uint64_t& time;
    uint64_t player = 0;
    test_server peer;
    mm_p2p_packet_carrier carrier{peer.service};
    mm_network_object_host host{carrier};
    std::vector<uint16_t> players; // connection ids
    std::vector<uint32_t> tickets; // the results of the ticket checks
};

// A router that can give its client another port.
struct router : test_relay
{
    using test_relay::test_relay;

    void change_port() { EXPECT_TRUE(server_side.open({loopback_ip, 0})); }
    void to_server(std::span<const uint8_t> datagram) override
    {
        if (!is_line_cut)
            test_relay::to_server(datagram);
    }
    void to_client(std::span<const uint8_t> datagram) override
    {
        if (!is_line_cut)
            test_relay::to_client(datagram);
    }

    bool is_line_cut = false;
};

// One run of a client, which sends its ticket as soon as it is connected.
struct playing_client : test_part
{
    playing_client(const uint64_t& passing, uint64_t server_id, int account = 1)
        : time(passing), peer(passing, account), server(server_id)
    {
        client.post_connect(server);
    }

    void turn() override
    {
        if (is_talking)
        {
            mm_buffer payload;
            payload.resize(1);
            client.post_send(std::move(payload), 0);
        }
        is_finished = is_finished || !client.tick(static_cast<uint32_t>(time));
        for (std::unique_ptr<mm_network_client_event> event; client.poll_event(event);)
        {
            if (event->type == e_network_client_event::data)
                last_update_ms = time;
            if (event->type != e_network_client_event::connected)
                continue;
            const byte_list ticket = from_hexadecimal(peer.service.GetAuthSessionTicket(server));
            mm_buffer payload;
            payload.assign(ticket.data(), static_cast<uint32_t>(ticket.size()));
            client.post_send(std::move(payload), 0);
        }
    }

    const uint64_t& time;
    test_client peer;
    const uint64_t server;
    mm_p2p_packet_carrier carrier{peer.service};
    mm_network_object_client client{carrier};
    bool is_finished = false;
    uint64_t last_update_ms = 0;
    bool is_talking = false; // sends in every turn, like a player's game
};

} // namespace

// The server closes one of the connections, as admission does. Its client must learn of that and leave the other alone.
TEST(network_link, keeps_one_client_of_an_account_that_joins_twice)
{
    for (uint32_t seed = 0; seed < 20; ++seed)
    {
        SCOPED_TRACE(seed);
        const bool is_second_admitted = seed % 2 == 0;
        uint64_t time = 1000;
        playing_server server(time);
        bad_relay lines[] = {{server.peer, seed}, {server.peer, ~seed}};
        playing_client first(time, lines[0].id), second(time, lines[1].id);
        server.player = first.peer.id;
        const auto play_until = [&](const auto& is_reached, uint64_t duration)
        {
            for (const uint64_t end = time + duration; time < end && !is_reached();)
                pass(time, 10, {&first, &lines[0], &second, &lines[1], &server});
            return is_reached();
        };
        while (server.tickets.empty() && time < 20000)
            pass(time, 10, {&first, &lines[0], &server});
        server.host.post_admit(1);
        ASSERT_TRUE(play_until([&] { return server.tickets.size() == 2; }, 20000));
        if (is_second_admitted)
            server.host.post_admit(2);
        server.host.post_close_connection(is_second_admitted ? 1 : 2);

        first.is_talking = second.is_talking = true;
        const size_t sessions = server.peer.owner.count(e_p2p_event::session_request);
        const playing_client& leaving = is_second_admitted ? first : second;
        const playing_client& staying = is_second_admitted ? second : first;
        EXPECT_TRUE(play_until([&] { return leaving.is_finished; }, 10000));
        EXPECT_FALSE(play_until([&] { return staying.is_finished; }, 15000));
        EXPECT_EQ(server.players, (std::vector<uint16_t>{static_cast<uint16_t>(is_second_admitted ? 2 : 1)}));
        if (is_second_admitted)
        {
            EXPECT_EQ(server.peer.owner.count(e_p2p_event::session_request), sessions) << "the first took it back";
        }
        const size_t received = server.tickets.size();
        EXPECT_TRUE(play_until([&] { return server.tickets.size() > received; }, 1000));
    }
}

// Otherwise, many accounts that fall silent would leave the server far more connections than sessions.
TEST(network_link, connection_ends_with_its_evicted_session)
{
    uint64_t time = 1000;
    playing_server server(time);
    for (int account = 1; account <= 4; ++account)
    {
        playing_client client(time, server.peer.id, account);
        pass(time, 500, {&client, &server});
        EXPECT_EQ(server.players.size(), account);
    }
    pass(time, 3000, {&server});
    EXPECT_EQ(server.players, (std::vector<uint16_t>{2, 3, 4}));
}

// Despite packet loss, the server must learn that the player left, or it would refuse the rejoin as a duplicate.
TEST(network_link, lets_a_player_leave_and_come_back_at_once)
{
    for (uint32_t seed = 0; seed < 200; ++seed)
    {
        SCOPED_TRACE(seed);
        uint64_t time = 1000;
        playing_server server(time);
        bad_relay lines[] = {{server.peer, seed}, {server.peer, ~seed}};
        for (uint32_t visit = 1; visit <= 2; ++visit)
        {
            bad_relay& line = lines[visit * seed % 2]; // half of them come back from another address
            playing_client player(time, line.id);
            server.player = player.peer.id;
            const uint64_t start = time;
            while (server.tickets.size() < visit && time < start + 20000)
                pass(time, 10, {&player, &line, &server});
            ASSERT_EQ(server.tickets, std::vector<uint32_t>(visit, 0));
            ASSERT_EQ(server.players, std::vector<uint16_t>{static_cast<uint16_t>(visit)});
            player.client.post_disconnect();
            while (!player.is_finished)
                pass(time, 10, {&player, &line, &server});
        }
    }
}

TEST(network_link, continues_soon_after_the_line_changed_or_was_interrupted)
{
    const struct
    {
        const char* what;
        bool gets_new_port;
        uint64_t cut_ms, max_silence_ms;
        bool renews;
    } cases[] = {{"a router changes the port", true, 0, 1500, true},
                 {"an interruption of 700 ms", false, 700, 1200, false},
                 {"an interruption of 3 s", false, 3000, 3300, false},
                 {"an interruption of 3 s, and then another port", true, 3000, 3700, true}};
    for (const auto& line_case : cases)
    {
        SCOPED_TRACE(line_case.what);
        uint64_t time = 1000;
        playing_server server(time);
        router line(server.peer);
        playing_client player(time, line.id);
        server.player = player.peer.id;
        player.is_talking = true;
        uint64_t longest_silence = 0;
        const auto play = [&](uint64_t duration)
        {
            for (const uint64_t end = time + duration; time < end;)
            {
                mm_buffer update;
                update.resize(300);
                server.host.post_send(1, std::move(update), 0);
                pass(time, 10, {&player, &line, &server});
                longest_silence = std::max(longest_silence, time - player.last_update_ms);
            }
        };
        while (server.tickets.empty() && time < 20000)
            pass(time, 10, {&player, &line, &server});
        server.host.post_admit(1);
        play(2000);
        longest_silence = 0;
        const size_t sessions = server.peer.owner.count(e_p2p_event::session_request);

        line.is_line_cut = line_case.cut_ms > 0;
        play(line_case.cut_ms);
        line.is_line_cut = false;
        if (line_case.gets_new_port)
            line.change_port();
        play(5000);
        EXPECT_LE(longest_silence, line_case.max_silence_ms);
        EXPECT_EQ(server.peer.owner.count(e_p2p_event::session_request) > sessions, line_case.renews);
        EXPECT_FALSE(player.is_finished);
    }
}
