#include "foundation/containers/aligned_memory.h"

#include <cstdlib>

#include "foundation/log.h"

static_assert(alignof(std::max_align_t) >= 16, "malloc must align blocks to 16 bytes");

void* mm_aligned_alloc(size_t size)
{
    return mm_aligned_realloc(nullptr, size);
}

void* mm_aligned_realloc(void* block, size_t size)
{
    if (size == 0)
    {
        std::free(block);
        return nullptr;
    }
    block = std::realloc(block, size);
    if (!block)
    {
        log_fatal("out of memory: %zu bytes", size);
    }
    return block;
}

void mm_aligned_free(void* block)
{
    std::free(block);
}
