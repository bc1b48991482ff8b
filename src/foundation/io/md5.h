// The MD5 digest (RFC 1321) that guards state files against damage. No protection against forgery.
#pragma once

#include <cstdint>

class mm_string;

class mm_md5
{
public:
    void md5_update(const uint8_t* data, uint32_t length);
    void md5_read_digest(uint8_t* out) const; // 16 bytes, of all data so far; more may follow
    void md5_hex(mm_string& out) const;       // the digest as 32 lower-case hexadecimal characters

private:
    void md5_transform(const uint8_t* block);
    void md5_finish();

    uint32_t words[4] = {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476};
    uint64_t byte_count = 0; // of the blocks processed
    uint32_t held = 0;       // bytes in `block`
    uint8_t block[64];
};

// Safe from any thread.
void md5_digest(const uint8_t* data, uint32_t length, uint8_t* out);
