// Compares packing, verifying and unpacking 20 MB of state against plain zlib calls and one MD5 digest.
#include "foundation/io/state_file.h"
#include "foundation/io/md5.h"
#include "foundation/math/random.h"
#include "ratio.h"

#include <vector>
#include <zlib.h>

int main()
{
    constexpr uint32_t size = 20'000'000;
    mm_buffer state;
    state.resize(size);
    for (uint32_t i = 0; i < size; ++i) // XML-like text with numbers, as in a save
        state.data[i] = static_cast<uint8_t>(i % 16 < 10 ? "<c x=\"1.\" d"[i % 16] : '0' + mm_rand() % 10);

    ratio_report report;
    report.compare(
        "pack, check and unpack", ratio_report::no_limit,
        [&]
        {
            mm_buffer file, unpacked;
            if (!pack_verified_buffer(state.data, state.size, file) ||
                !unpack_verified_buffer(file.data, file.size, unpacked))
                std::abort();
            keep(unpacked);
        },
        [&]
        {
            std::vector<uint8_t> packed(compressBound(size)), unpacked(size);
            uLongf packed_size = packed.size(), unpacked_size = size;
            uint8_t digest[16];
            if (compress(packed.data(), &packed_size, state.data, size) != Z_OK)
                std::abort();
            md5_digest(packed.data(), static_cast<uint32_t>(packed_size), digest);
            if (uncompress(unpacked.data(), &unpacked_size, packed.data(), packed_size) != Z_OK)
                std::abort();
            keep(digest);
            keep(unpacked);
        });
    return report.exit_code();
}
