#include "foundation/aligned_memory.h"

#include <cstdio>
#include <cstdlib>

static_assert(alignof(std::max_align_t) >= 16, "malloc must align blocks to 16 bytes");

static void* checked(void* block, size_t size)
{
    if (!block && size)
    {
        std::fprintf(stderr, "out of memory: %zu bytes\n", size);
        std::abort();
    }
    return block;
}

void* mm_aligned_alloc(size_t size)
{
    return checked(std::malloc(size), size);
}

void* mm_aligned_realloc(void* block, size_t size)
{
    return checked(std::realloc(block, size), size);
}

void mm_aligned_free(void* block)
{
    std::free(block);
}
