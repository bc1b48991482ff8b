// The records in a transport packet. On the wire, little-endian and unpadded:
//
//     packet: u64 token of the receiver, then records up to the end
//     record: u16 length with these 14 bytes, u8 type, u8 channel, u16 sequence, u32 fragment index, u32 fragment
//     count,
//             payload
#pragma once

#include "foundation/string.h"

class mm_byte_stream;

inline constexpr uint32_t max_packet_size = 1200;

enum class e_network_record_type : uint8_t
{
    ack = 1,        // `channel` and `sequence` are those of the acknowledged record
    connect = 2,    // payload: the client's token
    accept = 3,     // payload: the host's token, then the u16 channel that the client sends on from now on
    ping = 4,       // its acknowledgement measures the round trip and shows that the other side is alive
    disconnect = 5, // the sender then accepts only its acknowledgement
    data = 6        // a fragment of what the owner sends
};

struct mm_network_record
{
    static constexpr uint32_t header_size = 14;
    static constexpr uint8_t control_channel = 255;

    // Returns false for a record that must be ignored. The stream is then positioned at the next one.
    [[nodiscard]] bool read(mm_byte_stream& stream);
    // Writes nothing and returns false if fewer than free_after_record bytes would remain after the record.
    [[nodiscard]] bool write(mm_byte_stream& stream);
    static constexpr uint32_t free_after_record = 256;

    // Numbered records are sent until they are acknowledged, all others once.
    bool is_numbered() const { return type >= e_network_record_type::ping && type <= e_network_record_type::data; }
    uint32_t wire_size() const { return header_size + payload.size; }

    e_network_record_type type = {};
    uint8_t channel = control_channel;
    uint16_t sequence = 0;
    uint32_t fragment_index = 0;
    uint32_t fragment_count = 1; // of the message that this is a part of

    uint32_t send_count = 0;
    bool is_repeated = false; // sent twice at once, as a precaution, which counts as one sending
    uint32_t first_send_ms = 0;
    uint32_t last_send_ms = 0;
    uint64_t send_order = 0; // of the last sending, among all of the link's
    mm_buffer payload;
};

template <> inline constexpr bool mm_is_relocatable<mm_network_record> = true;
