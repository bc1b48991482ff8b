// A network in simulated time that loses, duplicates, delays and reorders packets.
#pragma once

#include "network/transport/packet_carrier.h"

#include <gtest/gtest.h>
#include <map>
#include <random>
#include <set>
#include <vector>

using byte_list = std::vector<uint8_t>;

struct sent_packet
{
    uint64_t sender = 0;
    uint64_t receiver = 0;
    uint16_t channel = 0;
    byte_list bytes;
};

class simulated_network
{
public:
    // Probabilities per packet, 0 to 1.
    double loss = 0;
    double doubling = 0;
    uint32_t min_delay_ms = 0; // for each direction
    uint32_t max_delay_ms = 0;
    bool is_cut = false; // nothing arrives, and nothing is lost, until the line works again

    uint64_t time = 0; // milliseconds; hosts and clients see the low 32 bits
    std::vector<sent_packet> log;
    bool logs = false;

    void send(sent_packet packet)
    {
        if (logs)
            log.push_back(packet);
        const int copies = 1 + (happens(doubling) ? 1 : 0);
        for (int i = 0; i < copies; ++i)
        {
            const uint64_t arrival =
                time + min_delay_ms + random() % (std::max(max_delay_ms, min_delay_ms) - min_delay_ms + 1);
            if (!happens(loss) && accounts.contains(packet.receiver))
                under_way[{packet.receiver, packet.channel}].emplace(arrival, packet);
        }
    }

    std::optional<sent_packet> receive(uint64_t account, uint16_t channel)
    {
        const auto found = under_way.find({account, channel});
        if (is_cut || found == under_way.end() || found->second.begin()->first > time)
            return std::nullopt;
        sent_packet packet = std::move(found->second.begin()->second);
        found->second.erase(found->second.begin());
        if (found->second.empty())
            under_way.erase(found);
        return packet;
    }

    // Packets to an account without a carrier are dropped.
    void join(uint64_t account) { accounts.insert(account); }
    void leave(uint64_t account)
    {
        accounts.erase(accounts.find(account));
        if (!accounts.contains(account))
            std::erase_if(under_way, [&](const auto& queue) { return queue.first.first == account; });
    }

private:
    bool happens(double share) { return std::uniform_real_distribution(0.0, 1.0)(random) < share; }

    std::mt19937 random{1};           // fixed seed: the same packets are affected in every run
    std::multiset<uint64_t> accounts; // one for each carrier
    std::map<std::pair<uint64_t, uint16_t>, std::multimap<uint64_t, sent_packet>> under_way;
};

class simulated_carrier final : public mm_packet_carrier
{
public:
    simulated_carrier(simulated_network& joined, uint64_t own_account) : network(joined), account(own_account)
    {
        network.join(account);
    }
    simulated_carrier(const simulated_carrier&) = delete;
    ~simulated_carrier() { network.leave(account); }

    void send(uint64_t receiver, std::span<const uint8_t> packet, uint16_t channel) override
    {
        EXPECT_LE(packet.size(), 1200);
        network.send({account, receiver, channel, {packet.begin(), packet.end()}});
    }
    uint32_t receive(std::span<uint8_t> buffer, uint64_t& sender, uint16_t channel) override
    {
        const std::optional<sent_packet> packet = network.receive(account, channel);
        if (!packet)
            return 0;
        sender = packet->sender;
        std::copy(packet->bytes.begin(), packet->bytes.end(), buffer.begin());
        return static_cast<uint32_t>(packet->bytes.size());
    }
    void accept_session(uint64_t) override {}
    void close_session(uint64_t remote) override { closed_sessions.push_back(remote); }

    simulated_network& network;
    const uint64_t account;
    std::vector<uint64_t> closed_sessions;
};

inline byte_list bytes_of(const mm_buffer& buffer)
{
    return {buffer.begin(), buffer.end()};
}

// Returns test data that differs for every seed.
inline mm_buffer make_payload(uint32_t size, uint32_t seed)
{
    mm_buffer payload;
    payload.resize(size);
    for (uint32_t i = 0; i < size; ++i)
        payload.data[i] = static_cast<uint8_t>((i * 31 + seed * 7) ^ (i >> 8));
    return payload;
}
