#include "network/transport/network_channel.h"

#include "foundation/io/byte_stream.h"
#include "network/transport/congestion_control.h"

#include <algorithm>

// Returns the forward distance from a to b.
static uint32_t distance(uint16_t a, uint16_t b)
{
    return static_cast<uint16_t>(b - a);
}

bool mm_packet_writer::write(mm_network_record& record)
{
    if (!record.write(stream))
        return false;
    ++written;
    return true;
}

mm_network_record& mm_network_channel::push_numbered(e_network_record_type type, uint8_t channel)
{
    mm_network_record& record = outgoing.emplace_back();
    record.type = type;
    record.channel = channel;
    record.sequence = next_send_sequence++;
    return record;
}

void mm_network_channel::push_control(e_network_record_type type)
{
    backlog_bytes += push_numbered(type, mm_network_record::control_channel).wire_size();
}

void mm_network_channel::push_payload(mm_buffer payload, uint8_t channel)
{
    if (payload.empty())
        return;
    const uint32_t count = (payload.size + fragment_size - 1) / fragment_size;
    backlog_bytes += payload.size + count * mm_network_record::header_size;
    whole_payloads.push_back({std::move(payload), channel, count});
}

// Makes records of the payloads, no more than can be sent soon: 20,000 at once would delay all links.
void mm_network_channel::fragment_payloads()
{
    while (!whole_payloads.empty() && outgoing.size() < window)
    {
        whole_payload& next = whole_payloads.front();
        mm_network_record& record = push_numbered(e_network_record_type::data, next.channel);
        record.fragment_index = next.fragments_made;
        record.fragment_count = next.fragment_count;
        const uint32_t start = next.fragments_made * fragment_size;
        record.payload.assign(next.payload.data + start, std::min(fragment_size, next.payload.size - start));
        if (++next.fragments_made == next.fragment_count)
            whole_payloads.pop_front();
    }
}

void mm_network_channel::push_connect(uint64_t token)
{
    mm_network_record& record = once.emplace_back();
    record.type = e_network_record_type::connect;
    record.payload.assign(&token, sizeof(token));
}

void mm_network_channel::push_ack(uint16_t sequence, uint8_t channel)
{
    mm_network_record& record = once.emplace_back();
    record.type = e_network_record_type::ack;
    record.channel = channel;
    record.sequence = sequence;
}

// Searches only the records that were sent: a late duplicate acknowledgement must not match a queued record whose
// number has wrapped around.
uint32_t mm_network_channel::find_outgoing(uint16_t sequence) const
{
    for (uint32_t i = 0; i < outgoing.size(); ++i)
    {
        if (outgoing[i].send_count == 0)
            break;
        if (outgoing[i].sequence == sequence)
            return i;
    }
    return outgoing.size();
}

const mm_network_record* mm_network_channel::find_unacknowledged(uint16_t sequence) const
{
    const uint32_t i = find_outgoing(sequence);
    return i < outgoing.size() ? &outgoing[i] : nullptr;
}

bool mm_network_channel::remove_acknowledged(uint16_t sequence)
{
    uint32_t i = find_outgoing(sequence);
    if (i == outgoing.size())
        return false;
    backlog_bytes -= outgoing[i].wire_size();
    bytes_in_flight -= outgoing[i].wire_size();
    for (; i > 0; --i) // shift the few earlier records rather than the many later ones
        outgoing[i] = std::move(outgoing[i - 1]);
    outgoing.pop_front();
    return true;
}

void mm_network_channel::receive_ack(uint16_t sequence, mm_congestion_control& congestion, uint32_t now)
{
    const mm_network_record* const record = find_unacknowledged(sequence);
    if (!record)
        return;
    congestion.on_acknowledged(*record, now);
    remove_acknowledged(sequence);
}

void mm_network_channel::clear_outgoing()
{
    once.clear();
    repeated_acks.clear();
    outgoing.clear();
    whole_payloads.clear();
    backlog_bytes = 0;
    bytes_in_flight = 0;
}

bool mm_network_channel::write_due_records(mm_packet_writer& packet)
{
    constexpr uint32_t examination_budget = 131072;

    while (!once.empty())
    {
        if (!packet.write(once.front()))
            return false;
        mm_network_record sent = once.pop_front();
        if (sent.type != e_network_record_type::ack)
            continue;
        sent.last_send_ms = packet.now;
        repeated_acks.push_back(std::move(sent));
        ++acks_in_packet;
    }
    fragment_payloads();
    for (mm_network_record& record : outgoing)
    {
        packet.examined += record.wire_size();
        if (packet.examined > examination_budget)
            return false;
        const bool is_new = record.send_count == 0;
        if (is_new && (distance(outgoing.front().sequence, record.sequence) >= window ||
                       !packet.congestion.may_send(record.channel, bytes_in_flight)))
            return true;
        if (!is_new && !packet.congestion.is_resend_due(record, packet.now))
        {
            if (packet.congestion.should_repeat(record, bytes_in_flight, packet.now))
                record.is_repeated = packet.write(record);
            continue;
        }
        if (!packet.write(record))
            return false;
        packet.congestion.on_sent(record, packet.now);
        if (is_new)
            bytes_in_flight += record.wire_size();
    }
    return true;
}

void mm_network_channel::write_repeated_acks(mm_packet_writer& packet)
{
    const uint32_t too_new = std::exchange(acks_in_packet, 0);
    while (repeated_acks.size() > too_new &&
           (packet.written > 0 || packet.now - repeated_acks.front().last_send_ms >= ack_repeat_ms) &&
           packet.write(repeated_acks.front()))
        repeated_acks.pop_front();
}

mm_network_channel::e_received mm_network_channel::receive(mm_network_record&& record)
{
    if (record.fragment_index >= record.fragment_count || record.fragment_count > max_fragment_count)
        return e_received::broken;
    const uint32_t ahead = distance(next_expected_sequence, record.sequence);
    if (ahead > UINT16_MAX / 2)
        return e_received::acknowledge; // received before: its acknowledgement got lost
    if (ahead >= window || incoming.size() >= max_undelivered)
        return e_received::ignore;

    uint32_t unbroken = unbroken_count();
    uint32_t place = incoming.size();
    while (place > unbroken && distance(next_expected_sequence, incoming[place - 1].sequence) > ahead)
        --place;
    if (place > unbroken && incoming[place - 1].sequence == record.sequence)
        return e_received::acknowledge;
    undelivered_bytes += record.wire_size();
    received_bytes += record.wire_size();
    incoming.push_back(std::move(record));
    for (uint32_t i = incoming.size() - 1; i > place; --i)
        std::swap(incoming[i], incoming[i - 1]);

    for (; unbroken < incoming.size() && incoming[unbroken].sequence == next_expected_sequence; ++unbroken)
    {
        if (!continues_message(unbroken))
            return e_received::broken;
        ++next_expected_sequence;
    }
    return e_received::acknowledge;
}

// Whether a record is what must follow the one before it: the next fragment of its message or the first of another.
bool mm_network_channel::continues_message(uint32_t i) const
{
    const mm_network_record& record = incoming[i];
    if (i == 0 || incoming[i - 1].fragment_index + 1 == incoming[i - 1].fragment_count)
        return record.fragment_index == 0;
    return record.fragment_index == incoming[i - 1].fragment_index + 1 &&
           record.fragment_count == incoming[i - 1].fragment_count;
}

bool mm_network_channel::deliver(mm_network_record& message)
{
    const uint32_t unbroken = unbroken_count();
    if (unbroken == 0 || unbroken < incoming.front().fragment_count)
        return false;
    const uint32_t count = incoming.front().fragment_count;
    if (count > 1)
    {
        uint32_t size = 0;
        for (uint32_t i = 0; i < count; ++i)
            size += incoming[i].payload.size;
        mm_buffer whole;
        whole.resize(size);
        uint32_t position = 0;
        for (uint32_t i = 0; i < count; ++i)
        {
            const mm_buffer& part = incoming[i].payload;
            std::copy_n(part.data, part.size, whole.data + position);
            position += part.size;
        }
        incoming.front().payload = std::move(whole);
    }
    message = incoming.pop_front();
    undelivered_bytes -= message.payload.size + count * mm_network_record::header_size;
    message.fragment_count = 1;
    for (uint32_t i = 1; i < count; ++i)
        incoming.pop_front();
    next_deliver_sequence += static_cast<uint16_t>(count);
    return true;
}
