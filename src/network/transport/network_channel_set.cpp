#include "network/transport/network_channel_set.h"

#include "foundation/io/byte_stream.h"

void mm_network_channel_set::send_payload(mm_buffer payload, uint8_t channel)
{
    if (channel < data_channel_count)
        data()[channel].push_payload(std::move(payload), channel);
}

void mm_network_channel_set::clear_outgoing()
{
    for (mm_network_channel& channel : channels)
        channel.clear_outgoing();
    congestion.clear_flight();
}

uint64_t mm_network_channel_set::sum(uint64_t (mm_network_channel::*get_bytes)() const) const
{
    uint64_t total = 0;
    for (const mm_network_channel& channel : channels)
        total += (channel.*get_bytes)();
    return total;
}

bool mm_network_channel_set::is_backlog_too_large() const
{
    return channels[1].get_backlog_bytes() > max_update_backlog ||
           sum(&mm_network_channel::get_backlog_bytes) > max_backlog;
}

uint64_t mm_network_channel_set::get_received_bytes() const
{
    return sum(&mm_network_channel::get_received_bytes);
}

uint32_t mm_network_channel_set::build_packet(std::span<mm_network_channel> sent, mm_buffer& packet, uint32_t now,
                                              uint64_t token)
{
    mm_byte_stream stream(packet, true);
    stream.serialize_value(token);
    mm_packet_writer writer = {stream, congestion, now};
    for (mm_network_channel& channel : sent)
    {
        if (!channel.write_due_records(writer))
            break;
    }
    for (mm_network_channel& channel : sent)
        channel.write_repeated_acks(writer);
    return writer.written ? stream.bytes_used() : 0;
}

uint32_t mm_network_channel_set::build_primary_packet(mm_buffer& packet, uint32_t now, uint64_t token)
{
    return build_packet(std::span(channels).first<2>(), packet, now, token);
}

uint32_t mm_network_channel_set::build_secondary_packet(mm_buffer& packet, uint32_t now, uint64_t token)
{
    return build_packet(std::span(channels).subspan<2>(), packet, now, token);
}

bool mm_network_channel_set::receive_record(mm_network_record&& record, uint32_t now)
{
    congestion.on_received(now);
    const bool is_control = record.channel == mm_network_record::control_channel;
    if (!is_control && record.channel >= data_channel_count)
        return true;
    mm_network_channel& channel = is_control ? control() : data()[record.channel];
    if (record.type == e_network_record_type::ack)
    {
        channel.receive_ack(record.sequence, congestion, now);
        return true;
    }
    if (!record.is_numbered())
        return true;

    const uint16_t sequence = record.sequence;
    const uint8_t number = record.channel;
    const auto received = is_control ? mm_network_channel::e_received::acknowledge : channel.receive(std::move(record));
    if (received == mm_network_channel::e_received::acknowledge)
        channel.push_ack(sequence, number);
    return received != mm_network_channel::e_received::broken &&
           sum(&mm_network_channel::get_undelivered_bytes) <= max_undelivered_bytes;
}
