// Servers and clients on one machine, in simulated time.
#pragma once

#include "platform/p2p/p2p_service.h"
#include "support/test_folder.h"

#include <unistd.h>

constexpr uint32_t loopback_ip = 0x7F000001;

using byte_list = std::vector<uint8_t>;

// An account that stays with the build, since a key takes a moment to make.
inline std::string test_key_file(int number)
{
    return program_folder() + "/test_accounts/" + std::to_string(number) + ".key";
}

// Calls `start` with one port after another until it accepts one, and returns that.
template <class function> uint16_t find_free_port(function start)
{
    static uint32_t tried = getpid() * 16;
    for (;;)
    {
        const auto port = static_cast<uint16_t>(20000 + (tried += 2) % 12000);
        if (start(port))
        {
            return port;
        }
    }
}

struct received_packet
{
    uint64_t sender = 0;
    byte_list data;

    bool operator==(const received_packet&) const = default;
};

inline void PrintTo(const received_packet& packet, std::ostream* out)
{
    *out << packet.data.size() << " bytes from " << packet.sender << ": " << testing::PrintToString(packet.data);
}

// All packets that wait on a channel.
inline std::vector<received_packet> read_all(mm_p2p_service& service, uint16_t channel)
{
    std::vector<received_packet> result;
    for (uint32_t size = 0; service.IsP2PPacketAvailable(size, channel);)
    {
        received_packet packet = {0, byte_list(mm_p2p_service::max_packet_size)};
        EXPECT_TRUE(service.ReadP2PPacket(packet.data, size, packet.sender, channel));
        packet.data.resize(size);
        result.push_back(std::move(packet));
    }
    return result;
}

// Keeps the events that it hears, and accepts every session like the game's host, unless told otherwise.
struct test_owner
{
    explicit test_owner(mm_p2p_service& heard) : service(heard)
    {
        for (size_t i = 0; i < callbacks.size(); ++i)
        {
            callbacks[i].open<&test_owner::on_event>(service, ids[i], *this);
        }
    }

    void on_event(const mm_p2p_event& event)
    {
        events.push_back(event);
        if (event.id == e_p2p_event::session_request && accepts)
        {
            EXPECT_TRUE(service.AcceptP2PSessionWithUser(event.account));
        }
    }

    size_t count(e_p2p_event id) const
    {
        return std::count_if(events.begin(), events.end(), [id](const mm_p2p_event& event) { return event.id == id; });
    }

    static constexpr std::array ids = {e_p2p_event::servers_connected, e_p2p_event::auth_ticket_response,
                                       e_p2p_event::join_requested, e_p2p_event::session_request,
                                       e_p2p_event::session_connect_fail};
    mm_p2p_service& service;
    bool accepts = true;
    std::vector<mm_p2p_event> events;
    std::array<mm_p2p_callback, ids.size()> callbacks;
};

// A service with the owner that listens to it.
struct test_peer
{
    explicit test_peer(const uint64_t& time, mm_udp_socket::lose_function lose = {})
        : service({[&time] { return time; }, std::move(lose)}), owner(service)
    {
    }

    mm_p2p_service service;
    test_owner owner;
};

struct test_server : test_peer
{
    explicit test_server(const uint64_t& time, mm_udp_socket::lose_function lose = {})
        : test_peer(time, std::move(lose)),
          port(find_free_port([this](uint16_t tried) { return service.start_server(loopback_ip, tried); }))
    {
    }

    const uint16_t port;
    const uint64_t id = service.get_own_id();
};

struct test_client : test_peer
{
    explicit test_client(const uint64_t& time, int account, mm_udp_socket::lose_function lose = {})
        : test_peer(time, std::move(lose)), is_started(service.start_client(test_key_file(account), "Ada"))
    {
        EXPECT_TRUE(is_started);
    }

    const bool is_started;
    const uint64_t id = service.get_own_id();
};

// Lets `duration` ms pass, in steps of 10, with all peers doing their work. Channel 0xFFFF is never used.
inline void pass(uint64_t& time, uint64_t duration, std::initializer_list<test_peer*> peers)
{
    for (uint64_t end = time + duration; time < end;)
    {
        time += 10;
        for (test_peer* peer : peers)
        {
            uint32_t size;
            EXPECT_FALSE(peer->service.IsP2PPacketAvailable(size, 0xFFFF));
            peer->service.GameServer_RunCallbacks();
            peer->service.RunCallbacks();
        }
    }
}
