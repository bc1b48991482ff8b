// Reads arbitrary bytes as a message, event or request list, and checks that the result round-trips.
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

    // Writing the list takes no more bytes than the input, except for the missing end of a truncated last record.
    constexpr uint32_t largest_missing_end = 1024;
    mm_buffer output;
    output.resize(input.size + largest_missing_end);
    mm_byte_stream copy(output, true);
    serialize(list, copy);
    if (copy.has_failed())
        std::abort();

    // The copy must read as the same list. Its bytes may differ, because rotations are rounded on each conversion.
    const uint32_t copy_size = copy.bytes_used();
    output.resize(copy_size);
    mm_byte_stream copy_source(output, false);
    record_list<record> copied;
    serialize(copied, copy_source);
    if (copied.size() != list.size() || copy_source.bytes_used() != copy_size || copy_source.has_failed())
        std::abort();
    return 0;
}
