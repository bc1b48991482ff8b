// Payloads from a server to a client over the loopback address, beside the reliable channel of ENet. Both have a thread
// an end that waits for 1 ms at most, and both lose the same share of their datagrams. Ours are also encrypted, which
// is what makes the long payloads slower than ENet's; without it they are faster.
//
// With loss the two part ways. A record of ours is sent again after 500 ms, then every second, whatever the round
// trip. ENet measures the round trip and repeats within a few of them.
#include "network/network_api.h"

#include <enet/enet.h>

#include <filesystem>
#include <random>

#include <unistd.h>

namespace
{

constexpr uint32_t loopback_ip = 0x7F000001;
using bench_clock = std::chrono::steady_clock;

std::atomic<uint32_t> loss_percent = 0;
const std::string key_file =
    (std::filesystem::temp_directory_path() / ("bench_" + std::to_string(getpid()) + ".key")).string();

bool lose_one()
{
    thread_local std::minstd_rand random(1);
    return random() % 100 < loss_percent;
}

[[noreturn]] void fail(const char* what)
{
    std::fprintf(stderr, "%s\n", what);
    std::_Exit(1);
}

class our_line
{
public:
    our_line()
    {
        uint16_t port = 23000;
        while (!server_service.start_server(loopback_ip, port))
            port += 2;
        if (!client_service.start_client(key_file, "Ada"))
            fail("no client");
        client = client_api.create_client(server_service.get_own_id());
        std::unique_ptr<mm_network_host_event> event;
        while (!host->poll_event(event))
            server_service.GameServer_RunCallbacks();
        connection = event->connection_id;
    }

    void send(mm_buffer payload) { host->post_send(connection, std::move(payload), 0); }

    bool receive(mm_buffer& payload)
    {
        std::unique_ptr<mm_network_host_event> ignored;
        while (host->poll_event(ignored))
            if (ignored->type == e_network_host_event::disconnected)
                fail("the link has ended");
        std::unique_ptr<mm_network_client_event> event;
        while (client->poll_event(event))
        {
            if (event->type != e_network_client_event::data)
                continue;
            payload = std::move(event->payload);
            return true;
        }
        return false;
    }

private:
    static mm_p2p_options lossy()
    {
        return {{}, [](std::span<const uint8_t>) { return lose_one(); }};
    }

    mm_p2p_service server_service{lossy()};
    mm_p2p_service client_service{lossy()};
    mm_network_api server_api{server_service};
    mm_network_api client_api{client_service};
    mm_shared_ptr<mm_network_object_host> host = server_api.create_host();
    mm_shared_ptr<mm_network_object_client> client;
    uint16_t connection = 0;
};

class enet_line
{
public:
    enet_line()
    {
        ENetAddress address = {};
        enet_address_set_host_ip(&address, "127.0.0.1");
        address.port = 24000;
        while (!(hosts[0] = enet_host_create(&address, 1, 1, 0, 0)))
            ++address.port;
        hosts[1] = enet_host_create(nullptr, 1, 1, 0, 0);
        if (!hosts[1] || !enet_host_connect(hosts[1], &address, 1, 0))
            fail("no ENet client");
        for (int i = 0; i < 2; ++i)
        {
            hosts[i]->intercept = [](ENetHost*, ENetEvent*) { return lose_one() ? 1 : 0; };
            threads[i] = std::thread(&enet_line::run, this, i);
        }
        while (connected < 2)
            std::this_thread::yield();
    }
    ~enet_line()
    {
        stop = true;
        for (int i = 0; i < 2; ++i)
        {
            threads[i].join();
            enet_host_destroy(hosts[i]);
        }
    }

    void send(mm_buffer payload) { sent.push(std::make_unique<mm_buffer>(std::move(payload))); }

    bool receive(mm_buffer& payload)
    {
        std::unique_ptr<mm_buffer> taken;
        if (!received.pop(taken))
            return false;
        payload = std::move(*taken);
        return true;
    }

private:
    void run(int end)
    {
        ENetPeer& peer = hosts[end]->peers[0];
        std::unique_ptr<mm_buffer> payload;
        while (!stop)
        {
            while (end == 0 && sent.pop(payload))
                enet_peer_send(&peer, 0, enet_packet_create(payload->data, payload->size, ENET_PACKET_FLAG_RELIABLE));
            ENetEvent event;
            for (uint32_t wait = 1; enet_host_service(hosts[end], &event, wait) > 0; wait = 0)
            {
                if (event.type == ENET_EVENT_TYPE_CONNECT)
                    ++connected;
                else if (event.type == ENET_EVENT_TYPE_DISCONNECT)
                    fail("ENet's link has ended");
                else if (event.type == ENET_EVENT_TYPE_RECEIVE)
                {
                    received.push(std::make_unique<mm_buffer>(event.packet->data,
                                                              static_cast<uint32_t>(event.packet->dataLength)));
                    enet_packet_destroy(event.packet);
                }
            }
        }
    }

    std::array<ENetHost*, 2> hosts;
    std::array<std::thread, 2> threads;
    std::atomic<bool> stop = false;
    std::atomic<int> connected = 0;
    locked_queue<mm_buffer> sent;
    locked_queue<mm_buffer> received;
};

struct measurement
{
    double a_second = 0;
    double p99_ms = 0; // from the call that sends to the one that receives
};

// Keeps the same number of payloads under way all the time.
template <class line> measurement measure(uint32_t size, uint32_t under_way)
{
    using namespace std::chrono_literals;
    const bool is_lossy = loss_percent > 0;
    line measured;
    const auto send = [&]
    {
        const auto now = bench_clock::now();
        mm_buffer payload;
        payload.resize(size);
        std::memcpy(payload.data, &now, sizeof(now));
        measured.send(std::move(payload));
    };
    for (uint32_t i = 0; i < under_way; ++i)
        send();
    std::vector<double> times;
    const auto start = bench_clock::now();
    const auto passed = [&] { return bench_clock::now() - start; };
    while (passed() < 1s || (is_lossy && times.size() < 100 && passed() < 15s))
    {
        mm_buffer payload;
        if (!measured.receive(payload))
        {
            std::this_thread::yield();
            continue;
        }
        bench_clock::time_point sent;
        std::memcpy(&sent, payload.data, sizeof(sent));
        times.push_back(std::chrono::duration<double, std::milli>(bench_clock::now() - sent).count());
        send();
    }
    if (times.empty())
        return {};
    const double seconds = std::chrono::duration<double>(passed()).count();
    std::sort(times.begin(), times.end());
    return {static_cast<double>(times.size()) / seconds, times[times.size() * 99 / 100]};
}

measurement median(std::vector<measurement> all)
{
    measurement result;
    for (double measurement::*value : {&measurement::a_second, &measurement::p99_ms})
    {
        std::sort(all.begin(), all.end(), [&](const auto& a, const auto& b) { return a.*value < b.*value; });
        result.*value = all[all.size() / 2].*value;
    }
    return result;
}

} // namespace

int main()
{
    constexpr double limit = 2.5; // of the time that ENet takes, without loss
    bool too_slow = false;
    enet_initialize();
    std::printf("%-26s %10s %10s %7s %12s %12s\n", "", "ours / s", "ENet / s", "ratio", "ours, p99", "ENet, p99");
    for (const uint32_t loss : {0, 5, 20})
    {
        loss_percent = loss;
        for (const auto& [size, under_way] : {std::pair(1024u, 16u), std::pair(65536u, 4u)})
        {
            std::vector<measurement> our_rounds;
            std::vector<measurement> their_rounds;
            for (int round = 0; round < (loss ? 1 : 5); ++round)
            {
                our_rounds.push_back(measure<our_line>(size, under_way));
                their_rounds.push_back(measure<enet_line>(size, under_way));
            }
            const measurement ours = median(our_rounds);
            const measurement theirs = median(their_rounds);
            const double ratio = theirs.a_second / ours.a_second;
            const bool is_slow = loss == 0 && !(ratio <= limit);
            too_slow |= is_slow;
            std::printf("%2u KB, %2u %% lost, %2u at once %9.1f %10.1f %7.3f %9.1f ms %9.1f ms%s\n", size / 1024, loss,
                        under_way, ours.a_second, theirs.a_second, ratio, ours.p99_ms, theirs.p99_ms,
                        is_slow ? "  TOO SLOW" : "");
            std::fflush(stdout);
        }
    }
    std::filesystem::remove(key_file);
    return too_slow ? 1 : 0;
}
