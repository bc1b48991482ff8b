// Our transport on a simulated line between a server and a client, in simulated time.
#pragma once

#include "network/transport/network_object_client.h"
#include "network/transport/network_object_host.h"
#include "network/transport/packet_carrier.h"

#include <deque>
#include <memory>
#include <random>
#include <set>

enum e_side : uint32_t
{
    server_side,
    client_side
};

struct line_settings
{
    double loss = 0; // in each direction
    double round_trip_ms = 50;
    double jitter_ms = 0;           // each datagram takes up to this much longer, so that some overtake others
    double silence_ms = 0;          // now and then nothing arrives for this long, and then everything at once
    double silence_interval_ms = 0; // the mean time between two silences
    double bytes_per_ms = 0;        // 0 for no limit
    double slowdown_ms = 0;         // added to the one-way delay after the first ten seconds
};

struct datagram
{
    double arrival_ms;
    uint16_t channel;
    std::vector<uint8_t> bytes;
};

// What several players share who use one line.
struct line_queue
{
    double busy_until[2] = {}; // by sender
};

// If its rate is limited, the line has a queue of 50 ms.
struct simulated_line
{
    static constexpr uint32_t ip_overhead = 28;

    simulated_line(const line_settings& used, uint32_t seed, std::shared_ptr<line_queue> shared = {})
        : settings(used), random(seed), queue(shared ? std::move(shared) : std::make_shared<line_queue>())
    {
        current = this;
    }

    void send(uint32_t from, uint16_t channel, std::span<const uint8_t> bytes, uint32_t overhead)
    {
        sent_count += from == server_side;
        double departure = now;
        if (settings.bytes_per_ms > 0)
        {
            double& busy_until = queue->busy_until[from];
            if (busy_until - now > 50)
            {
                ++queue_drops;
                return;
            }
            departure = std::max(departure, busy_until) + double(bytes.size() + overhead) / settings.bytes_per_ms;
            busy_until = departure;
        }
        const double delay = settings.round_trip_ms / 2 + (now > start + 10000 ? settings.slowdown_ms : 0) +
                             (settings.jitter_ms > 0 ? draw(settings.jitter_ms) : 0);
        if (draw(1) < settings.loss)
            return;
        std::deque<datagram>& arrivals = to[1 - from];
        datagram sent = {delay_by_silence(departure + delay), channel, {bytes.begin(), bytes.end()}};
        auto next = arrivals.end();
        while (next != arrivals.begin() && std::prev(next)->arrival_ms > sent.arrival_ms)
            --next;
        arrivals.insert(next, std::move(sent));
    }

    double draw(double end) { return std::uniform_real_distribution(0.0, end)(random); }

    double delay_by_silence(double arrival)
    {
        if (settings.silence_ms == 0)
            return arrival;
        while (arrival > silence_end)
        {
            silence_start = silence_end + draw(2 * settings.silence_interval_ms);
            silence_end = silence_start + settings.silence_ms;
        }
        return arrival > silence_start ? silence_end : arrival;
    }

    bool has_arrival(uint32_t side) const { return !to[side].empty() && to[side].front().arrival_ms <= now; }

    static inline simulated_line* current = nullptr;
    static constexpr uint32_t start = 1000;
    const line_settings settings;
    std::mt19937 random;
    uint32_t now = start;
    std::deque<datagram> to[2];
    const std::shared_ptr<line_queue> queue;
    double silence_start = 0, silence_end = start;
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

        carrier(simulated_line& used, uint32_t own_side) : line(used), side(own_side) {}

        void send(uint64_t, std::span<const uint8_t> packet, uint16_t channel) override
        {
            line.send(side, channel, packet, overhead);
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

        simulated_line& line;
        const uint32_t side;
        std::array<std::deque<std::vector<uint8_t>>, 12> unread; // by channel
        std::set<std::tuple<e_network_record_type, uint8_t, uint16_t>> seen;
        uint64_t all_bytes = 0, necessary_bytes = 0;
    };

    simulated_line& line;
    carrier carriers[2] = {carrier(line, server_side), carrier(line, client_side)};
    mm_network_object_host host{carriers[server_side]};
    mm_network_object_client client{carriers[client_side]};
};
