#include "network/transport/network_record.h"

#include "foundation/io/byte_stream.h"

bool mm_network_record::read(mm_byte_stream& stream)
{
    constexpr uint32_t max_length = max_packet_size - sizeof(uint64_t);
    uint16_t length = 0;
    stream.serialize(length, type, channel, sequence, fragment_index, fragment_count);
    if (length <= header_size)
        return true;
    if (length > max_length)
        return false;
    const uint32_t size = length - header_size;
    const bool is_whole = size <= stream.bytes_left;
    if (is_whole)
        payload.assign(stream.cursor, size);
    const uint32_t passed = is_whole ? size : stream.bytes_left;
    stream.cursor += passed;
    stream.bytes_left -= passed;
    return is_whole;
}

bool mm_network_record::write(mm_byte_stream& stream)
{
    if (wire_size() + free_after_record > stream.bytes_left)
        return false;
    uint16_t length = static_cast<uint16_t>(wire_size());
    stream.serialize(length, type, channel, sequence, fragment_index, fragment_count);
    std::copy_n(payload.data, payload.size, stream.cursor);
    stream.cursor += payload.size;
    stream.bytes_left -= payload.size;
    return true;
}
