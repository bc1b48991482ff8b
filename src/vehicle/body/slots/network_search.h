// Searches the networks that a slot reaches, also through closed switches, gearboxes and tanks.
#pragma once

#include <algorithm>
#include <vector>

#include "foundation/containers/ring_queue.h"

// Returns whether `is_wanted` accepts a slot of the start's network or of one that is joined to it. `get_far_side`
// returns the slot that a component joins to the given one, or null.
template <class slot_type> bool reaches_slot(const slot_type& start, auto get_far_side, auto is_wanted)
{
    std::vector networks = {start.network};
    for (size_t i = 0; i < networks.size(); ++i)
    {
        if (!networks[i])
            continue;
        for (const slot_type* const slot : networks[i]->slots)
        {
            if (is_wanted(*slot))
                return true;
            const slot_type* const far_side = get_far_side(*slot);
            if (far_side && std::ranges::find(networks, far_side->network) == networks.end())
                networks.push_back(far_side->network);
        }
    }
    return false;
}
