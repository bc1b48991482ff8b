// Servers and clients on one machine, in simulated time.
#pragma once

#include "platform/p2p/p2p_service.h"
#include "platform/p2p/p2p_sessions.h"
#include "support/test_folder.h"

#include <unistd.h>

constexpr uint32_t loopback_ip = 0x7F000001;

using byte_list = std::vector<uint8_t>;

inline byte_list from_hexadecimal(const std::string& text)
{
    byte_list bytes(text.size() / 2);
    for (size_t i = 0; i < bytes.size(); ++i)
    {
        bytes[i] = static_cast<uint8_t>(std::stoi(text.substr(i * 2, 2), nullptr, 16));
    }
    return bytes;
}

inline mm_udp_socket::lose_function lose_every_third()
{
    return [sent = 0](std::span<const uint8_t>) mutable { return ++sent % 3 == 0; };
}

// Returns a key file that is cached in the build folder, since generating a key is slow.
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

// Records the service's events and, by default, accepts every session like the game's host.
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

// A participant that is updated as simulated time passes.
struct test_part
{
    virtual ~test_part() = default;
    virtual void turn() = 0;
};

inline void pass(uint64_t& time, uint64_t duration, std::initializer_list<test_part*> parts)
{
    for (uint64_t end = time + duration; time < end;)
    {
        time += 10;
        for (test_part* part : parts)
        {
            part->turn();
        }
    }
}

// A service and its listener.
struct test_peer : test_part
{
    explicit test_peer(const uint64_t& time, mm_udp_socket::lose_function lose = {})
        : service({[&time] { return time; }, std::move(lose), max_sessions}), owner(service)
    {
    }

    void turn() override
    {
        uint32_t size;
        EXPECT_FALSE(service.IsP2PPacketAvailable(size, unused_channel));
        service.GameServer_RunCallbacks();
        service.RunCallbacks();
    }

    static constexpr size_t max_sessions = 3; // few, because each test account takes a moment to generate
    static constexpr uint16_t unused_channel = 0xFFFF;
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

// A relay between one client and a server. The client connects to the relay's address.
struct test_relay : test_part
{
    explicit test_relay(const test_server& server, uint32_t client_ip = loopback_ip) // as the server sees it
        : server_address{loopback_ip, server.port},
          port(find_free_port(
              [this](uint16_t tried) {
                  return client_side.open({loopback_ip, tried});
              }))
    {
        EXPECT_TRUE(server_side.open({client_ip, 0}));
    }

    void turn() override
    {
        for (const mm_udp_datagram& datagram : client_side.receive())
        {
            client_address = datagram.from;
            to_server(datagram.data);
        }
        for (const mm_udp_datagram& datagram : server_side.receive())
        {
            to_client(datagram.data);
        }
        client_side.flush();
        server_side.flush();
    }

    virtual void to_server(std::span<const uint8_t> datagram) { server_side.send(server_address, datagram); }
    virtual void to_client(std::span<const uint8_t> datagram) { client_side.send(client_address, datagram); }

    mm_udp_address server_address;
    mm_udp_address client_address;
    mm_udp_socket client_side;
    mm_udp_socket server_side;
    const uint16_t port;
    const uint64_t id = make_server_id({loopback_ip, port});
};
