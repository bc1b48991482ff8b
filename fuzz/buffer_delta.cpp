// Applies arbitrary bytes as a delta, and checks that encoding and applying the change gives the same result.
#include "foundation/io/state_file.h"
#include "require.h"

#include <algorithm>

// The first byte is the length of the old buffer, which follows; the rest is the delta.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    if (size == 0)
        return 0;
    const uint32_t base_size = static_cast<uint32_t>(std::min<size_t>(data[0], size - 1));
    const mm_buffer base(data + 1, base_size);
    mm_buffer changed, delta, again;
    apply_buffer_delta(base, data + 1 + base_size, static_cast<uint32_t>(size - 1 - base_size), changed);
    require(changed.size == base.size);
    encode_buffer_delta(base, changed, delta);
    apply_buffer_delta(base, delta.data, delta.size, again);
    require(again == changed);
    return 0;
}
