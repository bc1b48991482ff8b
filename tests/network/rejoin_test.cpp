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

// One run of a client, which sends its ticket as soon as it is connected.
struct playing_client : test_part
{
    playing_client(const uint64_t& passing, uint64_t server_id) : time(passing), peer(passing, 1), server(server_id)
    {
        client.post_connect(server);
    }

    void turn() override
    {
        is_finished = is_finished || !client.tick(static_cast<uint32_t>(time));
        for (std::unique_ptr<mm_network_client_event> event; client.poll_event(event);)
        {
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
};

} // namespace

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
