// Compares the transport with ENet's reliable channels over one simulated line, in simulated time.
//
// Both run as the network thread does: when a datagram arrives, when the game has queued data (wake_reader), and
// otherwise every 10 ms. ENet's clock and socket functions are replaced by the definitions in this file.
#include "network/transport/network_object_client.h"
#include "network/transport/network_object_host.h"
#include "network/transport/packet_carrier.h"

#include <deque>
#include <random>
#include <set>

#include <enet/enet.h>

namespace
{

constexpr uint32_t seed_count = 30;
constexpr uint32_t update_interval_ms = 16;
constexpr double never = std::numeric_limits<double>::infinity();

enum e_side : uint32_t
{
    server_side,
    client_side
};

struct line_settings
{
    double loss = 0;         // in each direction
    double bytes_per_ms = 0; // 0 for no limit
    double slowdown_ms = 0;  // added to the one-way delay after the first ten seconds
};

struct datagram
{
    double arrival_ms;
    uint16_t channel;
    std::vector<uint8_t> bytes;
};

// A line with a round trip of 50 ms and, if its rate is limited, a queue of 50 ms.
struct simulated_line
{
    static constexpr uint32_t ip_overhead = 28;

    simulated_line(const line_settings& used, uint32_t seed) : settings(used), random(seed) { current = this; }

    void send(uint32_t from, uint16_t channel, std::span<const uint8_t> bytes, uint32_t overhead)
    {
        sent_count += from == server_side;
        double departure = now;
        if (settings.bytes_per_ms > 0)
        {
            if (busy_until[from] - now > 50)
            {
                ++queue_drops;
                return;
            }
            departure = std::max(departure, busy_until[from]) + double(bytes.size() + overhead) / settings.bytes_per_ms;
            busy_until[from] = departure;
        }
        const double delay = 25 + (now > start + 10000 ? settings.slowdown_ms : 0);
        if (std::uniform_real_distribution(0.0, 1.0)(random) >= settings.loss)
            to[1 - from].push_back({departure + delay, channel, {bytes.begin(), bytes.end()}});
    }

    bool has_arrival(uint32_t side) const { return !to[side].empty() && to[side].front().arrival_ms <= now; }

    static inline simulated_line* current = nullptr;
    static constexpr uint32_t start = 1000;
    const line_settings settings;
    std::mt19937 random;
    uint32_t now = start;
    std::deque<datagram> to[2];
    double busy_until[2] = {};
    uint64_t sent_count = 0, queue_drops = 0;
};

struct received_payload
{
    uint32_t side;
    uint8_t channel;
    uint32_t size;
    uint32_t sent_ms;
};

// A payload starts with the time at which it was sent and its channel.
mm_buffer make_payload(uint32_t size, uint8_t channel)
{
    mm_buffer payload;
    payload.resize(size);
    std::memcpy(payload.data, &simulated_line::current->now, 4);
    payload.data[4] = channel;
    return payload;
}

received_payload read_payload(uint32_t side, const uint8_t* data, size_t size)
{
    received_payload payload = {side, data[4], static_cast<uint32_t>(size)};
    std::memcpy(&payload.sent_ms, data, 4);
    return payload;
}

class our_link
{
public:
    explicit our_link(simulated_line& used) : line(used)
    {
        host.post_start();
        client.post_connect(1);
    }

    void send(uint32_t from, uint32_t size, uint8_t channel)
    {
        if (from == server_side)
            host.post_send(1, make_payload(size, channel), channel);
        else
            client.post_send(make_payload(size, channel), channel);
    }

    void run(uint32_t side, std::vector<received_payload>& received)
    {
        for (; line.has_arrival(side); line.to[side].pop_front())
            carriers[side].unread[line.to[side].front().channel].push_back(std::move(line.to[side].front().bytes));
        if (side == server_side)
        {
            static_cast<void>(host.tick(line.now));
            for (std::unique_ptr<mm_network_host_event> event; host.poll_event(event);)
            {
                if (event->type == e_network_host_event::connected)
                    host.post_admit(event->connection_id);
                else if (event->type == e_network_host_event::data)
                    received.push_back(read_payload(side, event->payload.data, event->payload.size));
            }
            return;
        }
        static_cast<void>(client.tick(line.now));
        for (std::unique_ptr<mm_network_client_event> event; client.poll_event(event);)
        {
            is_connected |= event->type == e_network_client_event::connected;
            if (event->type == e_network_client_event::data)
                received.push_back(read_payload(side, event->payload.data, event->payload.size));
        }
    }

    // The server's bytes on the line, relative to sending every record and acknowledgement exactly once.
    double get_redundancy() const { return double(carriers[0].all_bytes) / double(carriers[0].necessary_bytes); }
    double get_sent_bytes() const { return double(carriers[0].all_bytes); }

    bool is_connected = false;

private:
    struct carrier final : mm_packet_carrier
    {
        static constexpr uint32_t overhead = simulated_line::ip_overhead + 27; // with the session's encryption

        explicit carrier(uint32_t own_side) : side(own_side) {}

        void send(uint64_t, std::span<const uint8_t> packet, uint16_t channel) override
        {
            simulated_line::current->send(side, channel, packet, overhead);
            if (side == client_side)
                return;
            mm_buffer records(packet.data() + 8, static_cast<uint32_t>(packet.size() - 8));
            uint32_t new_bytes = 0;
            mm_network_record record;
            for (mm_byte_stream stream(records, false); stream.bytes_left > 0 && record.read(stream); record = {})
            {
                if (seen.emplace(record.type, record.channel, record.sequence).second)
                    new_bytes += record.wire_size();
            }
            all_bytes += packet.size() + overhead;
            necessary_bytes += new_bytes > 0 ? new_bytes + 8 + overhead : 0;
        }

        uint32_t receive(std::span<uint8_t> buffer, uint64_t& sender, uint16_t channel) override
        {
            std::deque<std::vector<uint8_t>>& packets = unread[channel];
            if (packets.empty())
                return 0;
            const auto size = static_cast<uint32_t>(packets.front().size());
            std::ranges::copy(packets.front(), buffer.begin());
            packets.pop_front();
            sender = 2 - side;
            return size;
        }

        void accept_session(uint64_t) override {}
        void close_session(uint64_t) override {}

        const uint32_t side;
        std::array<std::deque<std::vector<uint8_t>>, 12> unread; // by channel
        std::set<std::tuple<e_network_record_type, uint8_t, uint16_t>> seen;
        uint64_t all_bytes = 0, necessary_bytes = 0;
    };

    simulated_line& line;
    carrier carriers[2] = {carrier(server_side), carrier(client_side)};
    mm_network_object_host host{carriers[server_side]};
    mm_network_object_client client{carriers[client_side]};
};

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

// Runs for 60 s, or until the download has ended. The client sends a small request with each frame.
template <class link_type> measurement measure(const line_settings& settings, const workload& work)
{
    std::vector<double> delays, join_times;
    double sent = 0, dropped = 0, redundancy = 0, server_bytes = 0;
    for (uint32_t seed = 1; seed <= seed_count; ++seed)
    {
        simulated_line line(settings, seed);
        link_type link(line);
        std::vector<received_payload> received;
        std::deque<uint32_t> updates_in_flight; // their send times
        uint32_t last_run[2] = {};
        bool is_joined = false;
        uint32_t bytes_missing = work.world_size + work.download_size;
        double join_time = never;
        for (; line.now < line.start + 60000 && join_time == never; ++line.now)
        {
            const bool is_frame[2] = {line.now % update_interval_ms == 0, line.now % update_interval_ms == 5};
            if (is_frame[client_side] && link.is_connected)
                link.send(client_side, 100, 0);
            if (is_frame[server_side] && is_joined)
            {
                link.send(server_side, work.update_size, 0);
                updates_in_flight.push_back(line.now);
            }
            for (const uint32_t side : {server_side, client_side})
            {
                if (!is_frame[side] && !line.has_arrival(side) && line.now - last_run[side] < 10)
                    continue;
                last_run[side] = line.now;
                link.run(side, received);
            }
            for (const received_payload& payload : received)
            {
                if (payload.side == server_side && !std::exchange(is_joined, true))
                {
                    if (work.world_size > 0)
                        link.send(server_side, work.world_size, 0);
                    for (uint32_t i = 0; i < 50 && work.download_size > 0; ++i)
                        link.send(server_side, work.download_size / 50, 1);
                }
                if (payload.side == server_side)
                    continue;
                if (payload.channel == 0 && payload.size == work.update_size)
                {
                    delays.push_back(line.now - payload.sent_ms);
                    updates_in_flight.pop_front();
                }
                else if ((bytes_missing -= payload.size) == 0)
                    join_time = (line.now - line.start) / 1000.0;
            }
            received.clear();
            if (work.download_size == 0 && updates_in_flight.size() > 625) // ten seconds behind
                return {.update_p99_ms = never};
        }
        for (const uint32_t sent_ms : updates_in_flight)
        {
            if (line.now - sent_ms > 1000)
                delays.push_back(never);
        }
        join_times.push_back(join_time);
        sent += double(line.sent_count);
        dropped += double(line.queue_drops);
        redundancy += link.get_redundancy() / seed_count;
        server_bytes += link.get_sent_bytes() / seed_count;
    }
    std::ranges::sort(delays);
    std::ranges::sort(join_times);
    return {delays.empty() ? never : delays[delays.size() * 99 / 100], join_times[seed_count / 2], 100 * dropped / sent,
            100 * (redundancy - 1), server_bytes};
}

bool has_failed = false;

void report(const std::string& name, const char* unit, double ours, double limit, std::optional<double> enet = {})
{
    has_failed |= !(ours <= limit);
    std::printf("%-58s %8.2f %-2s at most %6.1f", name.c_str(), ours, unit, limit);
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

    const measurement slowed = measure<our_link>({.slowdown_ms = 75}, {2048});
    report("round trip rises to 200 ms: updates, 99th percentile", "ms", slowed.update_p99_ms, 1000);
    report("round trip rises to 200 ms: redundant bytes", "%", slowed.extra_percent, 10);
    return has_failed ? 1 : 0;
}
