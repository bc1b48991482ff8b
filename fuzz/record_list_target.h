// Reads outside bytes as one of the lists of the protocol, and holds what came out against what went in.
#pragma once

#include <cstdlib>

#include "network/record_list.h"

template <class record>
int fuzz_record_list(const uint8_t* data, size_t size, void (*serialize)(record_list<record>&, mm_byte_stream&))
{
    mm_buffer input(data, static_cast<uint32_t>(size));
    mm_byte_stream source(input, false);
    record_list<record> list;
    serialize(list, source);

    // What was read takes no more room than the bytes it came from, save for the missing end of the last record.
    constexpr uint32_t largest_missing_end = 1024;
    mm_buffer output;
    output.resize(input.size + largest_missing_end);
    mm_byte_stream copy(output, true);
    serialize(list, copy);
    if (copy.has_failed())
        std::abort();

    // The copy reads as the same list. Its bytes may differ: a rotation is rounded on each way.
    const uint32_t copy_size = copy.bytes_used();
    output.resize(copy_size);
    mm_byte_stream copy_source(output, false);
    record_list<record> copied;
    serialize(copied, copy_source);
    if (copied.size() != list.size() || copy_source.bytes_used() != copy_size || copy_source.has_failed())
        std::abort();
    return 0;
}
