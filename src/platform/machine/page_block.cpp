#include "platform/machine/page_block.h"

#include <cstdlib>
#include <memory>

#include <sys/mman.h>

#include "foundation/log.h"

mm_page_block::mm_page_block(size_t size)
{
    size_t mapped_size = size + large_page_size;
    void* start = mmap(nullptr, mapped_size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (start == MAP_FAILED)
    {
        log_fatal("out of memory: %zu bytes", size);
    }
    mapping = {static_cast<std::byte*>(start), mapped_size};
    bytes = {static_cast<std::byte*>(std::align(large_page_size, size, start, mapped_size)), size};

    // A system that refuses these is only slower.
    madvise(bytes.data(), size, MADV_HUGEPAGE);
    madvise(bytes.data(), size, MADV_POPULATE_WRITE);
}

mm_page_block::~mm_page_block()
{
    munmap(mapping.data(), mapping.size());
}
