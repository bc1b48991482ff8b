// The nine channels of one link, and the packets that carry them.
//
// Primary packets carry the control channel and data channel 0. Secondary packets carry data channels 1 to 7, so bulk
// transfers on those don't delay routine traffic.
#pragma once

#include "network/transport/congestion_control.h"
#include "network/transport/network_channel.h"

#include <array>
#include <span>

class mm_network_channel_set
{
public:
    static constexpr uint8_t data_channel_count = 8;

    // Limits in bytes. Channel 0 carries updates; the others carry downloads, which a client may request all at once.
    static constexpr uint64_t max_update_backlog = 16 << 20;
    static constexpr uint64_t max_backlog = 64 << 20;
    static constexpr uint64_t max_undelivered_bytes = 12 << 20; // one maximal message, and other traffic beside it

    // Ignores an empty payload or an invalid channel.
    void send_payload(mm_buffer payload, uint8_t channel);
    void clear_outgoing();

    // Returns whether more is waiting to be sent than any honest receiver lets accumulate.
    bool is_backlog_too_large() const;

    // Build a packet in a buffer of max_packet_size. Return its length, or 0 if nothing is due.
    uint32_t build_primary_packet(mm_buffer& packet, uint32_t now, uint64_t token);
    uint32_t build_secondary_packet(mm_buffer& packet, uint32_t now, uint64_t token);

    // Returns false on a protocol violation, after which the link must be closed.
    [[nodiscard]] bool receive_record(mm_network_record&& record, uint32_t now);
    uint64_t get_received_bytes() const;

    mm_network_channel& control() { return channels.front(); }
    std::span<mm_network_channel, data_channel_count> data() { return std::span(channels).last<data_channel_count>(); }

private:
    uint32_t build_packet(std::span<mm_network_channel> sent, mm_buffer& packet, uint32_t now, uint64_t token);
    uint64_t sum(uint64_t (mm_network_channel::*get_bytes)() const) const;

    mm_congestion_control congestion;
    std::array<mm_network_channel, 1 + data_channel_count> channels; // the control channel, then the data channels
};
