// UDP relays between players and a server that drop datagrams.
#pragma once

#include <atomic>
#include <memory>
#include <random>
#include <thread>
#include <vector>

#include "platform/p2p/udp_socket.h"

class lossy_lines
{
public:
    // Each relay has its own port, for one player. `loss` (0 to 1) applies to each direction.
    lossy_lines(uint16_t server_port, uint32_t count, double loss)
    {
        const auto lose = [this, loss](std::span<const uint8_t>)
        { return std::uniform_real_distribution<>()(random) < loss; };
        for (uint32_t i = 0; i < count; ++i)
        {
            lines.push_back(std::make_unique<line>(lose));
            line& added = *lines.back();
            while (!added.to_player.open({loopback, added.port = static_cast<uint16_t>(40000 + random() % 20000)}))
            {
            }
            EXPECT_TRUE(added.to_server.open({loopback, 0}));
        }
        carrier = std::thread(
            [this, server_port]
            {
                while (!is_over)
                {
                    for (const std::unique_ptr<line>& used : lines)
                        carry(*used, {loopback, server_port});
                    std::this_thread::sleep_for(std::chrono::milliseconds(1));
                }
            });
    }

    ~lossy_lines()
    {
        is_over = true;
        carrier.join();
    }

    uint16_t port(uint32_t index) const { return lines[index]->port; }

private:
    static constexpr uint32_t loopback = 0x7F000001;

    struct line
    {
        explicit line(const mm_udp_socket::lose_function& lose) : to_player(lose), to_server(lose) {}

        mm_udp_socket to_player, to_server;
        mm_udp_address player;
        uint16_t port = 0;
    };

    static void carry(line& used, mm_udp_address server)
    {
        for (const mm_udp_datagram& datagram : used.to_player.receive())
        {
            used.player = datagram.from;
            used.to_server.send(server, datagram.data);
        }
        for (const mm_udp_datagram& datagram : used.to_server.receive())
            used.to_player.send(used.player, datagram.data);
        used.to_player.flush();
        used.to_server.flush();
    }

    std::mt19937 random{std::random_device{}()}; // used only by the relay thread once it runs
    std::vector<std::unique_ptr<line>> lines;
    std::atomic<bool> is_over = false;
    std::thread carrier;
};
