// Decompresses data from peers, where a few kilobytes can inflate a thousandfold.
#pragma once

#include "foundation/io/state_file.h"

inline constexpr uint32_t max_peer_data_size = 64 << 20; // bytes, once inflated

// Returns false, with `out` empty, if the data is damaged or exceeds the limit. Oversized data is never inflated.
[[nodiscard]] inline bool decompress_peer_data(const mm_buffer& compressed, mm_buffer& out)
{
    return decompress_buffer(compressed, out, max_peer_data_size);
}
