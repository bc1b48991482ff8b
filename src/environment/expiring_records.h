// Removal of expired records from a list.
#pragma once

#include "foundation/containers/ring_queue.h"

// Calls `has_ended` for each record in order and removes those for which it returns true. The rest keep their order.
template <class record, class function> void remove_ended(mm_ring_queue<record>& list, function has_ended)
{
    uint32_t kept = 0;
    for (uint32_t i = 0; i < list.size(); ++i)
    {
        if (has_ended(list[i]))
            continue;
        if (kept != i)
            list[kept] = std::move(list[i]);
        ++kept;
    }
    while (list.size() > kept)
        list.pop_back();
}
