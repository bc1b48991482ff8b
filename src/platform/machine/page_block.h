// Memory straight from the system, for whoever is about to fill much of it.
//
// The heap's memory is made real one small page at a time, when it is first written. That costs ten times as much as
// the writing, and on a virtual machine a hundred times. A block is real from the start, in one large page where the
// system has them.
#pragma once

#include <cstddef>
#include <span>

class mm_page_block
{
public:
    static constexpr size_t large_page_size = 2 << 20;

    /// Without memory the process ends with a message, as it does for the heap.
    explicit mm_page_block(size_t size);
    ~mm_page_block();
    mm_page_block(const mm_page_block&) = delete;
    mm_page_block& operator=(const mm_page_block&) = delete;

    std::span<std::byte> get_bytes() const { return bytes; }

private:
    std::span<std::byte> mapping; // with room to begin where a large page does
    std::span<std::byte> bytes;
};
