#include "foundation/io/md5.h"

#include "foundation/string.h"

#include <bit>
#include <cstring>

namespace
{

// The rotation amounts of the four rounds, and the integer part of 2^32 * abs(sin(i + 1)).
constexpr uint8_t turns[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};
constexpr uint32_t sines[64] = {
    0xd76aa478, 0xe8c7b756, 0x242070db, 0xc1bdceee, 0xf57c0faf, 0x4787c62a, 0xa8304613, 0xfd469501,
    0x698098d8, 0x8b44f7af, 0xffff5bb1, 0x895cd7be, 0x6b901122, 0xfd987193, 0xa679438e, 0x49b40821,
    0xf61e2562, 0xc040b340, 0x265e5a51, 0xe9b6c7aa, 0xd62f105d, 0x02441453, 0xd8a1e681, 0xe7d3fbc8,
    0x21e1cde6, 0xc33707d6, 0xf4d50d87, 0x455a14ed, 0xa9e3e905, 0xfcefa3f8, 0x676f02d9, 0x8d2a4c8a,
    0xfffa3942, 0x8771f681, 0x6d9d6122, 0xfde5380c, 0xa4beea44, 0x4bdecfa9, 0xf6bb4b60, 0xbebfbc70,
    0x289b7ec6, 0xeaa127fa, 0xd4ef3085, 0x04881d05, 0xd9d4d039, 0xe6db99e5, 0x1fa27cf8, 0xc4ac5665,
    0xf4292244, 0x432aff97, 0xab9423a7, 0xfc93a039, 0x655b59c3, 0x8f0ccc92, 0xffeff47d, 0x85845dd1,
    0x6fa87e4f, 0xfe2ce6e0, 0xa3014314, 0x4e0811a1, 0xf7537e82, 0xbd3af235, 0x2ad7d2bb, 0xeb86d391,
};

} // namespace

void mm_md5::md5_transform(const uint8_t* block)
{
    uint32_t input[16];
    std::memcpy(input, block, sizeof(input));
    uint32_t a = words[0], b = words[1], c = words[2], d = words[3];
    const auto step = [&](uint32_t i, uint32_t mixed, uint32_t word)
    {
        const uint32_t sum = a + mixed + sines[i] + input[word % 16];
        a = d;
        d = c;
        c = b;
        b += std::rotl(sum, turns[i / 16][i % 4]);
    };
    for (uint32_t i = 0; i < 16; ++i)
        step(i, d ^ (b & (c ^ d)), i);
    for (uint32_t i = 16; i < 32; ++i)
        step(i, c ^ (d & (b ^ c)), 5 * i + 1);
    for (uint32_t i = 32; i < 48; ++i)
        step(i, b ^ c ^ d, 3 * i + 5);
    for (uint32_t i = 48; i < 64; ++i)
        step(i, c ^ (b | ~d), 7 * i);
    words[0] += a;
    words[1] += b;
    words[2] += c;
    words[3] += d;
}

void mm_md5::md5_update(const uint8_t* data, uint32_t length)
{
    while (length)
    {
        if (held == 0 && length >= sizeof(block))
        {
            md5_transform(data);
            byte_count += sizeof(block);
            data += sizeof(block);
            length -= sizeof(block);
            continue;
        }
        const uint32_t count = std::min<uint32_t>(length, sizeof(block) - held);
        std::memcpy(block + held, data, count);
        held += count;
        data += count;
        length -= count;
        if (held == sizeof(block))
        {
            md5_transform(block);
            byte_count += sizeof(block);
            held = 0;
        }
    }
}

void mm_md5::md5_finish()
{
    const uint64_t bit_count = (byte_count + held) * 8;
    static constexpr uint8_t padding[64] = {0x80};
    // pad to offset 56, where the length is stored
    md5_update(padding, 1 + (sizeof(block) + 55 - held) % sizeof(block));
    uint8_t length[8];
    std::memcpy(length, &bit_count, sizeof(length));
    md5_update(length, sizeof(length));
}

void mm_md5::md5_read_digest(uint8_t* out) const
{
    mm_md5 finished = *this;
    finished.md5_finish();
    std::memcpy(out, finished.words, sizeof(words));
}

void mm_md5::md5_hex(mm_string& out) const
{
    uint8_t digest[16];
    md5_read_digest(digest);
    out = "";
    for (const uint8_t byte : digest)
    {
        out.append_char("0123456789abcdef"[byte >> 4]);
        out.append_char("0123456789abcdef"[byte & 15]);
    }
}

void md5_digest(const uint8_t* data, uint32_t length, uint8_t* out)
{
    mm_md5 digest;
    digest.md5_update(data, length);
    digest.md5_read_digest(out);
}
