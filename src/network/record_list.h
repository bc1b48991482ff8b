// The wire format of message, event and request lists: u32 count, then each record's type id (u32) and fields.
//
// Records have no length, so a reader must parse each one completely to find the next.
#pragma once

#include <memory>
#include <utility>

#include "foundation/io/byte_stream.h"

// A record has a type_id and a serialize; a family that counts its traffic also has a wire_size, set when it is read.
template <class record> using record_list = mm_ring_queue<std::unique_ptr<record>>;

// Reading appends to the list. `create` returns null for an unknown type id; the bytes after that id are then read as
// the next record. A record that fails the stream is dropped if `drop_if_invalid` returns true for its type.
template <class record>
void serialize_record_list(record_list<record>& list, mm_byte_stream& stream,
                           std::unique_ptr<record> (*create)(uint32_t type_id),
                           bool (*drop_if_invalid)(uint32_t type_id) = nullptr)
{
    uint32_t count = stream.writing ? list.size() : 0;
    stream.serialize_value(count);
    if (stream.writing)
    {
        for (const std::unique_ptr<record>& written : list)
        {
            uint32_t type_id = static_cast<uint32_t>(written->type_id);
            stream.serialize_value(type_id);
            written->serialize(stream);
        }
        return;
    }
    uint32_t type_id = 0;
    for (; count > 0 && stream.bytes_left >= sizeof(type_id); --count)
    {
        if (stream.records_left == 0)
        {
            stream.failed = true;
            return;
        }
        --stream.records_left;
        const uint32_t start = stream.bytes_used();
        stream.serialize_value(type_id);
        std::unique_ptr<record> read = create(type_id);
        if (!read)
            continue;
        const bool had_failed = std::exchange(stream.failed, false);
        read->serialize(stream);
        const bool is_left_out = stream.failed && drop_if_invalid && drop_if_invalid(type_id);
        stream.failed |= had_failed;
        if (is_left_out)
            continue;
        if constexpr (requires { read->wire_size; })
            read->wire_size = static_cast<int32_t>(stream.bytes_used() - start);
        list.push_back(std::move(read));
    }
}
