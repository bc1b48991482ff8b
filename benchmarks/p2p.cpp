// Compares sending packets through an encrypted session against plain UDP. Full-size packets dominate in the game,
// because world state fills them.
#include "platform/p2p/p2p_service.h"
#include "ratio.h"

#include <filesystem>

#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

namespace
{

constexpr int packets_per_batch = 32;
constexpr uint32_t loopback_ip = 0x7F000001;

void fail(const char* what)
{
    std::fprintf(stderr, "%s\n", what);
    std::exit(1);
}

struct session_ends
{
    session_ends()
    {
        uint16_t port = 21000;
        while (!server.start_server(loopback_ip, port))
        {
            port += 2;
        }
        const auto key_file = std::filesystem::temp_directory_path() / ("bench_" + std::to_string(getpid()) + ".key");
        if (!client.start_client(key_file.string(), "Ada"))
        {
            fail("no client");
        }
        std::filesystem::remove(key_file);
        callback.open<&session_ends::accept>(server, e_p2p_event::session_request, *this);
        client.SendP2PPacket(server.get_own_id(), std::array<uint8_t, 1>{}, 0);
        for (uint32_t size = 0; !server.IsP2PPacketAvailable(size, 0);)
        {
            server.GameServer_RunCallbacks();
            static_cast<void>(client.IsP2PPacketAvailable(size, 0));
        }
        read(server, 1);
    }

    void accept(const mm_p2p_event& event) { server.AcceptP2PSessionWithUser(event.account); }

    static void read(mm_p2p_service& receiver, int count)
    {
        std::array<uint8_t, mm_p2p_service::max_packet_size> buffer;
        uint32_t size = 0;
        uint64_t sender = 0;
        for (int i = 0; i < count; ++i)
        {
            if (!receiver.IsP2PPacketAvailable(size, 0) || !receiver.ReadP2PPacket(buffer, size, sender, 0))
            {
                fail("a packet is missing");
            }
        }
    }

    void turn(std::span<const uint8_t> packet)
    {
        for (int i = 0; i < packets_per_batch; ++i)
        {
            client.SendP2PPacket(server.get_own_id(), packet, 0);
        }
        read(server, packets_per_batch);
        for (int i = 0; i < packets_per_batch; ++i)
        {
            server.SendP2PPacket(client.get_own_id(), packet, 0);
        }
        read(client, packets_per_batch);
    }

    mm_p2p_service server;
    mm_p2p_service client;
    mm_p2p_callback callback;
};

struct bare_sockets
{
    bare_sockets()
    {
        for (int i = 0; i < 2; ++i)
        {
            sockets[i] = socket(AF_INET, SOCK_DGRAM | SOCK_NONBLOCK, 0);
            addresses[i].sin_family = AF_INET;
            addresses[i].sin_addr.s_addr = htonl(loopback_ip);
            socklen_t size = sizeof(addresses[i]);
            auto* address = reinterpret_cast<sockaddr*>(&addresses[i]);
            if (bind(sockets[i], address, size) != 0 || getsockname(sockets[i], address, &size) != 0)
            {
                fail("no socket");
            }
        }
    }

    void turn(std::span<const uint8_t> packet)
    {
        for (const int from : {0, 1})
        {
            const int to = 1 - from;
            for (int i = 0; i < packets_per_batch; ++i)
            {
                sendto(sockets[from], packet.data(), packet.size(), 0, reinterpret_cast<sockaddr*>(&addresses[to]),
                       sizeof(sockaddr_in));
            }
            for (int i = 0; i < packets_per_batch; ++i)
            {
                std::array<uint8_t, mm_p2p_service::max_packet_size> buffer;
                sockaddr_in sender;
                socklen_t size = sizeof(sender);
                if (recvfrom(sockets[to], buffer.data(), buffer.size(), 0, reinterpret_cast<sockaddr*>(&sender),
                             &size) <= 0)
                {
                    fail("a datagram is missing");
                }
            }
        }
    }

    int sockets[2];
    sockaddr_in addresses[2] = {};
};

} // namespace

int main()
{
    session_ends session;
    bare_sockets bare;
    ratio_report report;
    const std::vector<uint8_t> packet(mm_p2p_service::max_packet_size, 1);
    for (const size_t size : {size_t(100), packet.size()})
    {
        const std::string name = "packets of " + std::to_string(size) + " bytes, session / bare";
        report.compare(
            name.c_str(), 2.0,
            [&] {
                session.turn({packet.data(), size});
            },
            [&] {
                bare.turn({packet.data(), size});
            });
    }
    return report.exit_code();
}
