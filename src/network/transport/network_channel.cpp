#include "network/transport/network_channel.h"

#include "foundation/io/byte_stream.h"

#include <algorithm>

// From a to b, going forwards.
static uint32_t distance(uint16_t a, uint16_t b)
{
    return static_cast<uint16_t>(b - a);
}

mm_network_record& mm_network_channel::push_numbered(e_network_record_type type, uint8_t channel)
{
    mm_network_record& record = outgoing.emplace_back();
    record.type = type;
    record.channel = channel;
    record.sequence = next_send_sequence++;
    return record;
}

void mm_network_channel::push_payload(const mm_buffer& payload, uint8_t channel)
{
    const uint32_t count = (payload.size + fragment_size - 1) / fragment_size;
    for (uint32_t i = 0; i < count; ++i)
    {
        mm_network_record& record = push_numbered(e_network_record_type::data, channel);
        record.fragment_index = i;
        record.fragment_count = count;
        const uint32_t start = i * fragment_size;
        record.payload.assign(payload.data + start, std::min(fragment_size, payload.size - start));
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

// Only among what has been sent: a late second acknowledgement must not hit the next record of that number, which may
// wait further back.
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
    for (; i > 0; --i) // moves the few records in front, not the thousands that may wait behind
        outgoing[i] = std::move(outgoing[i - 1]);
    outgoing.pop_front();
    return true;
}

void mm_network_channel::clear_outgoing()
{
    once.clear();
    outgoing.clear();
}

bool mm_network_channel::write_due_records(mm_byte_stream& packet, uint32_t now, uint32_t budget, uint32_t& examined,
                                           uint32_t& written)
{
    for (; !once.empty(); once.pop_front())
    {
        examined += once.front().wire_size();
        if (examined > budget || !once.front().write(packet))
            return false;
        ++written;
    }
    for (mm_network_record& record : outgoing)
    {
        examined += record.wire_size();
        if (examined > budget)
            return false;
        if (distance(outgoing.front().sequence, record.sequence) >= window)
            return true;
        const uint32_t wait = record.send_count == 1 ? first_resend_ms : later_resend_ms;
        if (record.send_count > 0 && now - record.last_send_ms <= wait)
            continue;
        if (!record.write(packet))
            return false;
        ++record.send_count;
        record.last_send_ms = now;
        ++written;
    }
    return true;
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
    message.fragment_count = 1;
    for (uint32_t i = 1; i < count; ++i)
        incoming.pop_front();
    next_deliver_sequence += static_cast<uint16_t>(count);
    return true;
}
