// Unpacks arbitrary bytes as a compressed buffer and, with a corrected digest, as a state file.
#include "foundation/io/state_file.h"
#include "foundation/io/md5.h"
#include "require.h"

#include <cstring>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    constexpr uint32_t digest_size = 16;
    constexpr uint32_t header_size = 20;
    constexpr uint32_t max_size = 1 << 20;
    const mm_buffer input(data, static_cast<uint32_t>(size));
    mm_buffer unpacked, packed, again;
    if (decompress_buffer(input, unpacked, max_size))
    {
        require(unpacked.size <= max_size);
        compress_buffer(unpacked, packed);
        require(decompress_buffer(packed, again) && again == unpacked);
    }
    else
        require(unpacked.empty());

    mm_buffer file = input;
    if (file.size >= header_size)
        md5_digest(file.data + header_size, file.size - header_size, file.data);
    if (unpack_verified_buffer(file.data, file.size, unpacked))
    {
        uint32_t stated_size;
        std::memcpy(&stated_size, file.data + digest_size, sizeof(stated_size));
        require(unpacked.size == stated_size);
        require(pack_verified_buffer(unpacked.data, unpacked.size, packed));
        require(unpack_verified_buffer(packed.data, packed.size, again) && again == unpacked);
    }
    return 0;
}
