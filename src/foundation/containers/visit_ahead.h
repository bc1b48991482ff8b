// A loop over pointers to many objects that are spread over the memory.
#pragma once

#include <cstddef>

// Calls the function with each pointer of the list, in order. Meanwhile the processor loads the next objects into its
// cache: waiting for each of a large vehicle's components would take an eighth of their update. It loads the start of
// each object and the fields that begin at `state_offset`.
template <class list, class function> void visit_ahead(const list& pointers, size_t state_offset, function visit)
{
    constexpr size_t distance = 4, cache_line = 64, state_size = 5 * cache_line;
    const size_t count = pointers.size();
    for (size_t i = 0; i < count; ++i)
    {
        if (i + distance < count)
        {
            const auto* const next = reinterpret_cast<const std::byte*>(&*pointers[i + distance]);
            __builtin_prefetch(next);
            for (size_t offset = 0; offset < state_size; offset += cache_line)
                __builtin_prefetch(next + state_offset + offset);
        }
        visit(pointers[i]);
    }
}
