// Compressed data that another machine has sent. A few kilobytes of it can stand for a thousand times as much.
#pragma once

#include "foundation/io/state_file.h"

inline constexpr uint32_t max_peer_data_size = 64 << 20; // bytes, once inflated

// False, with out empty, for what is damaged or larger than that; the latter is never inflated.
[[nodiscard]] inline bool decompress_peer_data(const mm_buffer& compressed, mm_buffer& out)
{
    return decompress_buffer(compressed, out, max_peer_data_size);
}
