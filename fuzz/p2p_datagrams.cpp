// Connects a client and a server through a man in the middle, which delays, drops, alters, replays and forges datagrams
// as the input directs. Neither side may read a packet that the other didn't send, or read one twice.
#include "platform/p2p/p2p_service.h"

#include <cstdlib>
#include <cstring>
#include <deque>
#include <filesystem>
#include <set>

#include <unistd.h>

namespace
{

constexpr uint32_t loopback_ip = 0x7F000001;

struct input_reader
{
    uint8_t next() { return at < data.size() ? data[at++] : 0; }
    std::span<const uint8_t> rest(size_t most)
    {
        const auto taken = data.subspan(at, std::min(most, data.size() - at));
        at += taken.size();
        return taken;
    }
    bool is_at_end() const { return at == data.size(); }

    std::span<const uint8_t> data;
    size_t at = 0;
};

void check(bool holds)
{
    if (!holds)
        std::abort();
}

template <class function> uint16_t open_port(function open)
{
    static uint16_t port = static_cast<uint16_t>(10000 + getpid() * 16 % 10000);
    do
        port = port > 20000 ? 10000 : port + 2;
    while (!open(port));
    return port;
}

// One endpoint. `owed` holds the numbers of packets that were sent but not yet read.
struct peer
{
    explicit peer(const uint64_t& time) : service({[&time] { return time; }, {}})
    {
        callback.open<&peer::accept>(service, e_p2p_event::session_request, *this);
    }

    void accept(const mm_p2p_event& event) { service.AcceptP2PSessionWithUser(event.account); }

    void send(uint64_t to, uint8_t size, std::set<uint32_t>& owed)
    {
        static uint32_t number = 0;
        std::array<uint8_t, 4 * 256> packet = {};
        std::memcpy(packet.data(), &++number, sizeof(number));
        if (service.SendP2PPacket(to, {packet.data(), 4 * (size + 1u)}, 7))
            owed.insert(number);
    }

    void read(uint64_t from, std::set<uint32_t>& owed)
    {
        service.GameServer_RunCallbacks();
        for (uint32_t size = 0; service.IsP2PPacketAvailable(size, 7);)
        {
            std::array<uint8_t, mm_p2p_service::max_packet_size> packet;
            uint64_t sender = 0;
            uint32_t number = 0;
            check(service.ReadP2PPacket(packet, size, sender, 7) && size >= sizeof(number));
            std::memcpy(&number, packet.data(), sizeof(number));
            check(sender == from && owed.erase(number) == 1);
        }
    }

    mm_p2p_service service;
    mm_p2p_callback callback;
};

// The datagrams traveling in one direction.
struct direction
{
    void pass_on()
    {
        if (waiting.empty())
            return;
        out.send(to, waiting.front());
        out.flush();
        if (seen.size() < 256)
            seen.push_back(std::move(waiting.front()));
        waiting.pop_front();
    }

    mm_udp_socket& out;
    mm_udp_address to;
    std::deque<std::vector<uint8_t>> waiting = {};
    std::vector<std::vector<uint8_t>> seen = {};
};

std::string key_file()
{
    static const std::string path =
        (std::filesystem::temp_directory_path() / ("fuzz_" + std::to_string(getpid()) + ".key")).string();
    static const int is_cleaned_up = std::atexit([] { std::filesystem::remove(path); });
    return static_cast<void>(is_cleaned_up), path;
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    input_reader input = {{data, size}};
    uint64_t time = 1000000;
    peer server(time);
    peer client(time);
    const uint16_t server_port =
        open_port([&](uint16_t port) { return server.service.start_server(loopback_ip, port); });
    check(client.service.start_client(key_file(), "Ada"));

    // The client connects to the man in the middle, so it identifies the server by that address.
    mm_udp_socket client_side;
    mm_udp_socket server_side;
    const uint16_t dialled_port = open_port([&](uint16_t port) { return client_side.open({loopback_ip, port}); });
    const uint64_t dialled = server.service.get_own_id() - server_port + dialled_port;
    check(server_side.open({loopback_ip, 0}));
    const uint64_t account = client.service.get_own_id();

    direction up = {server_side, {loopback_ip, server_port}};
    direction down = {client_side, {}};
    std::set<uint32_t> owed_to_server;
    std::set<uint32_t> owed_to_client;

    const auto turn = [&]
    {
        time += 10;
        server.read(account, owed_to_server);
        client.read(dialled, owed_to_client);
        for (const mm_udp_datagram& datagram : client_side.receive())
        {
            down.to = datagram.from;
            up.waiting.emplace_back(datagram.data.begin(), datagram.data.end());
        }
        for (const mm_udp_datagram& datagram : server_side.receive())
            down.waiting.emplace_back(datagram.data.begin(), datagram.data.end());
    };

    while (!input.is_at_end())
    {
        const uint8_t step = input.next();
        direction& line = step & 0x80 ? down : up;
        switch (step & 0x0F)
        {
        case 0:
            client.send(dialled, input.next(), owed_to_server);
            break;
        case 1:
            server.send(account, input.next(), owed_to_client);
            break;
        case 2:
            line.pass_on();
            break;
        case 3: // forward traffic unchanged for a while
            for (int i = 0; i < 8; ++i)
            {
                turn();
                up.pass_on();
                down.pass_on();
            }
            break;
        case 4:
            if (!line.waiting.empty())
                line.waiting.pop_front();
            break;
        case 5:
            if (!line.waiting.empty() && !line.waiting.front().empty())
            {
                std::vector<uint8_t>& changed = line.waiting.front();
                const size_t place = input.next() * 5 % changed.size();
                changed[place] ^= input.next();
                line.pass_on();
            }
            break;
        case 6:
            if (!line.seen.empty())
                line.waiting.push_front(line.seen[input.next() % line.seen.size()]);
            break;
        case 7:
        {
            const auto invented = input.rest(input.next() * 6);
            line.waiting.emplace_front(invented.begin(), invented.end());
            break;
        }
        case 8:
            time += input.next() * 100;
            break;
        case 9:
            client.service.CloseP2PSessionWithUser(dialled);
            break;
        case 10:
            server.service.CloseP2PSessionWithUser(account);
            break;
        case 11:
            if (!line.waiting.empty())
                line.waiting.front().resize(std::min<size_t>(line.waiting.front().size(), input.next() * 5));
            break;
        case 12: // a forged ticket
            check(server.service.BeginAuthSession(input.rest(104), account) != 0);
            break;
        default:
            turn();
        }
    }
    turn();
    return 0;
}
