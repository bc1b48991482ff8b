#include "network/transport/network_link.h"

#include "network/transport/packet_carrier.h"

#include <sodium.h>

bool mm_network_packet_buffer::receive(const mm_network_channel_pair& channel_pair)
{
    const std::span<uint8_t> buffer(bytes.data, bytes.size);
    uint32_t size = carrier.receive(buffer, sender, channel_pair.receive);
    if (size == 0)
        size = carrier.receive(buffer, sender, channel_pair.receive + mm_network_channel_pair::secondary);
    records = {bytes, false};
    records.bytes_left = size;
    token = 0;
    records.serialize_value(token);
    return size > 0;
}

uint64_t make_network_token()
{
    uint64_t token = 0;
    while (token == 0)
        randombytes_buf(&token, sizeof(token));
    return token;
}

void mm_network_link::send_primary_packet(mm_network_packet_buffer& packet, uint32_t now)
{
    if (const uint32_t size = channels.build_primary_packet(packet.bytes, now, remote_token))
        packet.carrier.send(account, {packet.bytes.data, size}, channel_pair.send);
}

void mm_network_link::send_due_packets(mm_network_packet_buffer& packet, uint32_t now)
{
    while (const uint32_t size = channels.build_primary_packet(packet.bytes, now, remote_token))
        packet.carrier.send(account, {packet.bytes.data, size}, channel_pair.send);
    while (const uint32_t size = channels.build_secondary_packet(packet.bytes, now, remote_token))
        packet.carrier.send(account, {packet.bytes.data, size}, channel_pair.send + mm_network_channel_pair::secondary);
}

void mm_network_link::push_disconnect(uint32_t now)
{
    channels.clear_outgoing();
    channels.control().push_disconnect();
    last_disconnect_ms = now;
}

void mm_network_link::repeat_disconnect(uint32_t now)
{
    constexpr uint32_t interval_ms = 100;
    if (now - last_disconnect_ms < interval_ms)
        return;
    last_disconnect_ms = now;
    channels.control().push_disconnect();
}

bool mm_network_link::is_disconnect_acknowledged(const mm_network_record& received)
{
    if (received.type != e_network_record_type::ack || received.channel != mm_network_record::control_channel)
        return false;
    const mm_network_record* acknowledged = channels.control().find_unacknowledged(received.sequence);
    const bool is_disconnect = acknowledged && acknowledged->type == e_network_record_type::disconnect;
    channels.control().remove_acknowledged(received.sequence);
    return is_disconnect;
}

void mm_network_link::acknowledge_disconnect(const mm_network_record& received, mm_network_packet_buffer& packet,
                                             uint32_t now)
{
    channels.clear_outgoing();
    channels.control().push_ack(received.sequence, received.channel);
    send_primary_packet(packet, now);
}
