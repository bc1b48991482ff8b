// A loop over pointers to many objects that are spread over the memory.
#pragma once

#include <cstddef>

// Calls the function with each pointer of the list, in order. Meanwhile the processor loads the next objects into its
// cache: waiting for each of a large vehicle's components would take an eighth of their update.
template <class list, class function> void visit_ahead(const list& pointers, function visit)
{
    constexpr size_t distance = 4;
    const size_t count = pointers.size();
    for (size_t i = 0; i < count; ++i)
    {
        if (i + distance < count)
            __builtin_prefetch(pointers[i + distance]);
        visit(pointers[i]);
    }
}
