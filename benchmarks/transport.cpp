// Compares the transport with ENet's reliable channels over one simulated line, in simulated time.
//
// Both run as the network thread does: when a datagram arrives, when the game has queued data (wake_reader), and
// otherwise every 10 ms. ENet's clock and socket functions are replaced by the definitions in this file.
#include "simulated_line.h"

#include <enet/enet.h>

namespace
{

constexpr uint32_t seed_count = 30;
constexpr uint32_t update_interval_ms = 16;
constexpr double never = std::numeric_limits<double>::infinity();

class enet_link
{
public:
    explicit enet_link(simulated_line&)
    {
        for (uint32_t side : {server_side, client_side})
        {
            hosts[side] = enet_host_create(nullptr, 1, 2, 0, 0);
            sockets[side] = hosts[side]->socket;
        }
        enet_host_connect(hosts[client_side], &address, 2, 0);
    }

    ~enet_link()
    {
        for (ENetHost* host : hosts)
            enet_host_destroy(host);
    }

    void send(uint32_t from, uint32_t size, uint8_t channel)
    {
        ENetPacket* const packet =
            enet_packet_create(make_payload(size, channel).data, size, ENET_PACKET_FLAG_RELIABLE);
        if (enet_peer_send(hosts[from]->peers, channel, packet) != 0)
            enet_packet_destroy(packet);
    }

    void run(uint32_t side, std::vector<received_payload>& received)
    {
        for (ENetEvent event; enet_host_service(hosts[side], &event, 0) > 0;)
        {
            is_connected |= side == client_side && event.type == ENET_EVENT_TYPE_CONNECT;
            if (event.type != ENET_EVENT_TYPE_RECEIVE)
                continue;
            received.push_back(read_payload(side, event.packet->data, event.packet->dataLength));
            enet_packet_destroy(event.packet);
        }
    }

    double get_redundancy() const { return 0; }
    double get_sent_bytes() const { return 0; }

    static constexpr ENetAddress address = {1, 1};
    static inline ENetSocket sockets[2];
    bool is_connected = false;

private:
    ENetHost* hosts[2];
};

struct workload
{
    uint32_t update_size;
    uint32_t world_size;    // on channel 0, before the first update
    uint32_t download_size; // on channel 1, as 50 vehicles
};

struct measurement
{
    double update_p99_ms = 0;
    double median_join_s = 0; // from the connect to the end of the download
    double drop_percent = 0;
    double extra_percent = 0;
    double server_bytes = 0; // mean of the seeds
};

template <class link_type> struct simulated_player
{
    simulated_player(const line_settings& settings, uint32_t seed, const std::shared_ptr<line_queue>& queue,
                     const workload& given)
        : work(given), line(settings, seed, queue)
    {
    }

    void run(std::vector<double>& delays)
    {
        const uint32_t now = line.now;
        const bool is_frame[2] = {now % update_interval_ms == 0, now % update_interval_ms == 5};
        if (is_frame[client_side] && link.is_connected)
            link.send(client_side, 100, 0);
        if (is_frame[server_side] && is_joined)
        {
            link.send(server_side, work.update_size, 0);
            updates_in_flight.push_back(now);
        }
        for (const uint32_t side : {server_side, client_side})
        {
            if (!is_frame[side] && !line.has_arrival(side) && now - last_run[side] < 10)
                continue;
            last_run[side] = now;
            link.run(side, received);
        }
        for (const received_payload& payload : received)
        {
            if (payload.side == server_side && !std::exchange(is_joined, true))
                send_world();
            if (payload.side == server_side)
                continue;
            if (payload.channel == 0 && payload.size == work.update_size)
            {
                delays.push_back(now - payload.sent_ms);
                updates_in_flight.pop_front();
            }
            else if ((bytes_missing -= payload.size) == 0)
                join_time = (now - line.start) / 1000.0;
        }
        received.clear();
    }

    void send_world()
    {
        if (work.world_size > 0)
            link.send(server_side, work.world_size, 0);
        for (uint32_t i = 0; i < 50 && work.download_size > 0; ++i)
            link.send(server_side, work.download_size / 50, 1);
    }

    const workload work;
    simulated_line line;
    link_type link{line};
    std::vector<received_payload> received;
    std::deque<uint32_t> updates_in_flight; // their send times
    uint32_t last_run[2] = {};
    bool is_joined = false;
    uint32_t bytes_missing = work.world_size + work.download_size;
    double join_time = never;
};

// Runs for 60 s, or until the downloads have ended. The clients send a small request with each frame.
template <class link_type>
measurement measure(const line_settings& settings, const workload& work, uint32_t player_count = 1)
{
    using player = simulated_player<link_type>;
    std::vector<double> delays, join_times;
    double sent = 0, dropped = 0, redundancy = 0, server_bytes = 0;
    const double link_count = seed_count * player_count;
    for (uint32_t seed = 1; seed <= seed_count; ++seed)
    {
        const auto queue = std::make_shared<line_queue>();
        std::vector<std::unique_ptr<player>> players;
        for (uint32_t i = 0; i < player_count; ++i)
            players.push_back(std::make_unique<player>(settings, seed + i * seed_count, queue, work));
        const auto has_joined = [](const auto& joining) { return joining->join_time != never; };
        for (uint32_t time = 0; time < 60000 && !std::ranges::all_of(players, has_joined); ++time)
        {
            for (const auto& playing : players)
            {
                playing->run(delays);
                if (work.download_size == 0 && playing->updates_in_flight.size() > 625) // ten seconds behind
                    return {.update_p99_ms = never};
            }
            for (const auto& playing : players)
                ++playing->line.now;
        }
        for (const auto& playing : players)
        {
            for (const uint32_t sent_ms : playing->updates_in_flight)
            {
                if (playing->line.now - sent_ms > 1000)
                    delays.push_back(never);
            }
            join_times.push_back(playing->join_time);
            sent += double(playing->line.sent_count);
            dropped += double(playing->line.queue_drops);
            redundancy += playing->link.get_redundancy() / link_count;
            server_bytes += playing->link.get_sent_bytes() / link_count;
        }
    }
    std::ranges::sort(delays);
    std::ranges::sort(join_times);
    return {delays.empty() ? never : delays[delays.size() * 99 / 100], join_times[join_times.size() / 2],
            100 * dropped / sent, 100 * (redundancy - 1), server_bytes};
}

bool has_failed = false;

void report(const std::string& name, const char* unit, double ours, double limit, std::optional<double> enet = {})
{
    has_failed |= !(ours <= limit);
    std::printf("%-66s %8.2f %-2s at most %6.1f", name.c_str(), ours, unit, limit);
    if (enet)
        std::printf("   ENet %8.2f", *enet);
    std::printf("%s\n", ours <= limit ? "" : "  TOO MUCH");
    std::fflush(stdout);
}

} // namespace

extern "C" enet_uint32 enet_time_get()
{
    return simulated_line::current->now;
}

extern "C" int enet_socket_send(ENetSocket socket, const ENetAddress*, const ENetBuffer* buffers, size_t count)
{
    std::vector<uint8_t> bytes;
    for (const ENetBuffer& buffer : std::span(buffers, count))
        bytes.insert(bytes.end(), static_cast<uint8_t*>(buffer.data),
                     static_cast<uint8_t*>(buffer.data) + buffer.dataLength);
    simulated_line::current->send(socket == enet_link::sockets[client_side], 0, bytes, simulated_line::ip_overhead);
    return static_cast<int>(bytes.size());
}

extern "C" int enet_socket_receive(ENetSocket socket, ENetAddress* sender, ENetBuffer* buffers, size_t)
{
    simulated_line& line = *simulated_line::current;
    const uint32_t side = socket == enet_link::sockets[client_side];
    if (!line.has_arrival(side))
        return 0;
    const std::vector<uint8_t> bytes = std::move(line.to[side].front().bytes);
    line.to[side].pop_front();
    *sender = enet_link::address;
    std::ranges::copy(bytes, static_cast<uint8_t*>(buffers->data));
    return static_cast<int>(bytes.size());
}

int main()
{
    enet_initialize();
    const workload join = {300, 530'000, 365'000};
    const struct
    {
        uint32_t loss_percent;
        double p99_ms, join_s;
    } limits[] = {{0, 30, 1.5}, {1, 100, 2}, {5, 160, 3}, {25, 400, 7}};
    for (const auto& limit : limits)
    {
        const line_settings line = {.loss = limit.loss_percent / 100.0};
        const std::string name = std::to_string(limit.loss_percent) + " % loss: ";
        // The last number is what the server sent in this run when records were resent after fixed times.
        for (const auto& [size, bytes_with_fixed_times] : {std::pair(300u, 1'757'367.0), {2048u, 9'090'077.0}})
        {
            const measurement ours = measure<our_link>(line, {size});
            const std::string updates = name + "updates of " + std::to_string(size) + " B, ";
            report(updates + "99th percentile", "ms", ours.update_p99_ms, limit.p99_ms,
                   measure<enet_link>(line, {size}).update_p99_ms);
            if (limit.loss_percent == 0)
                report(updates + "bytes beyond fixed resending", "%",
                       100 * (ours.server_bytes / bytes_with_fixed_times - 1), 4);
        }
        report(name + "median join", "s", measure<our_link>(line, join).median_join_s, limit.join_s,
               measure<enet_link>(line, join).median_join_s);
    }

    const line_settings narrow = {.bytes_per_ms = 250};
    const measurement narrow_join = measure<our_link>(narrow, join);
    report("2 Mbit/s: median join", "s", narrow_join.median_join_s, 6, measure<enet_link>(narrow, join).median_join_s);
    report("2 Mbit/s: dropped by the queue during a join", "%", narrow_join.drop_percent, 1);
    for (const uint32_t size : {300, 2048})
    {
        const workload download = {size, 0, 2'000'000};
        const measurement ours = measure<our_link>(narrow, download);
        const std::string name = "2 Mbit/s: download beside updates of " + std::to_string(size) + " B, ";
        report(name + "99th", "ms", ours.update_p99_ms, 100, measure<enet_link>(narrow, download).update_p99_ms);
        report(name + "dropped", "%", ours.drop_percent, 1);
    }

    const line_settings jitter = {.jitter_ms = 30}, bad = {.loss = 0.25, .jitter_ms = 30};
    for (const uint32_t size : {300, 2048})
    {
        const std::string updates = "updates of " + std::to_string(size) + " B, ";
        report("30 ms of jitter: " + updates + "redundant bytes", "%", measure<our_link>(jitter, {size}).extra_percent,
               8);
        report("30 ms of jitter, 25 % loss: " + updates + "99th", "ms", measure<our_link>(bad, {size}).update_p99_ms,
               600, measure<enet_link>(bad, {size}).update_p99_ms);
    }
    report("30 ms of jitter, 25 % loss: median join", "s", measure<our_link>(bad, join).median_join_s, 5,
           measure<enet_link>(bad, join).median_join_s);

    const line_settings shared = {.jitter_ms = 30, .bytes_per_ms = 1250};
    const measurement together = measure<our_link>(shared, {2048}, /*player_count*/ 4);
    report("10 Mbit/s, 30 ms of jitter, 4 players: updates of 2048 B, 99th", "ms", together.update_p99_ms, 600);
    report("10 Mbit/s, 30 ms of jitter, 4 players: redundant bytes", "%", together.extra_percent, 8);
    report("10 Mbit/s, 30 ms of jitter, 4 players: median join", "s",
           measure<our_link>(shared, join, /*player_count*/ 4).median_join_s, 5);

    const measurement slowed = measure<our_link>({.slowdown_ms = 75}, {2048});
    report("round trip rises to 200 ms: updates, 99th percentile", "ms", slowed.update_p99_ms, 1000);
    report("round trip rises to 200 ms: redundant bytes", "%", slowed.extra_percent, 10);
    return has_failed ? 1 : 0;
}
