// A reliable link to one account over the packet carrier, used by hosts and clients.
#pragma once

#include "foundation/io/byte_stream.h"
#include "network/transport/network_channel_set.h"

class mm_packet_carrier;

// The carrier channels of a link's primary packets. Secondary packets use the channel two above.
struct mm_network_channel_pair
{
    static constexpr uint16_t secondary = 2;

    uint16_t send = 0;
    uint16_t receive = 0;
};

// The buffer for the packet that a host or client is reading or building.
struct mm_network_packet_buffer
{
    explicit mm_network_packet_buffer(mm_packet_carrier& used) : carrier(used) { bytes.resize(max_packet_size); }

    // Packets read per link in one iteration of the network thread, so that a flood can't starve the other links.
    static constexpr uint32_t max_packets_per_iteration = 128;

    // Receives the next primary or secondary packet. Returns false if there is none.
    [[nodiscard]] bool receive(const mm_network_channel_pair& channel_pair);

    mm_packet_carrier& carrier;
    mm_buffer bytes;

    // These describe the last packet received.
    uint64_t sender = 0;
    uint64_t token = 0;
    mm_byte_stream records = {bytes, false}; // valid until the next packet is built
};

// Returns 64 unpredictable bits, never 0.
uint64_t make_network_token();

struct mm_network_link
{
    // Whether the packet just received belongs to this link.
    bool owns(const mm_network_packet_buffer& packet) const
    {
        return packet.sender == account && packet.token == own_token;
    }

    void send_primary_packet(mm_network_packet_buffer& packet, uint32_t now); // nothing when nothing is due
    void send_due_packets(mm_network_packet_buffer& packet, uint32_t now);

    // Discards all outgoing records and queues a disconnect.
    void push_disconnect(uint32_t now);
    // Repeats the disconnect every 100 ms, for a side that is about to exit. If it were lost, the other side would keep
    // the link for another minute.
    void repeat_disconnect(uint32_t now);
    [[nodiscard]] bool is_disconnect_acknowledged(const mm_network_record& received);
    // Answers the other side's disconnect.
    void acknowledge_disconnect(const mm_network_record& received, mm_network_packet_buffer& packet, uint32_t now);

    // Calls take(mm_buffer&& payload) for every complete message.
    template <class function> void deliver(function take);

    uint64_t account = 0;      // of the other side
    uint64_t own_token = 0;    // in front of each packet that we receive
    uint64_t remote_token = 0; // in front of each packet that we send
    mm_network_channel_pair channel_pair;
    mm_network_channel_set channels;
    uint32_t last_disconnect_ms = 0;
};

template <class function> void mm_network_link::deliver(function take)
{
    mm_network_record message;
    for (mm_network_channel& channel : channels.data())
    {
        while (channel.deliver(message))
        {
            if (message.type == e_network_record_type::data)
                take(std::move(message.payload));
        }
    }
}
