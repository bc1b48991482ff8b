// The nine channels of one link, and the packets that carry them.
//
// Primary packets hold the control channel and data channel 0, secondary ones data channels 1 to 7: what is sent on
// those never keeps the routine traffic waiting.
#pragma once

#include "network/transport/network_channel.h"

#include <array>
#include <span>

class mm_network_channel_set
{
public:
    static constexpr uint8_t data_channel_count = 8;

    // Nothing happens with an empty payload or a channel that there isn't.
    void send_payload(const mm_buffer& payload, uint8_t channel);
    void clear_outgoing();

    // Into a buffer of max_packet_size; the length of the packet, or 0 when nothing is due.
    uint32_t build_primary_packet(mm_buffer& packet, uint32_t now, uint64_t token);
    uint32_t build_secondary_packet(mm_buffer& packet, uint32_t now, uint64_t token);

    // False when the other side breaks the rules, so that the link must end.
    [[nodiscard]] bool receive_record(mm_network_record&& record);

    mm_network_channel& control() { return channels.front(); }
    std::span<mm_network_channel, data_channel_count> data() { return std::span(channels).last<data_channel_count>(); }

private:
    std::array<mm_network_channel, 1 + data_channel_count> channels; // the control channel, then the data channels
};
