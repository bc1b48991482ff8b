// Counts components by name, for example those that were rejected when a vehicle was loaded.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/string.h"

struct component_with_count
{
    mm_string name;
    int32_t count = 0;
};

class c_component_count_list
{
public:
    void add(const mm_string& name, int32_t count)
    {
        for (component_with_count& entry : entries)
            if (entry.name == name)
            {
                entry.count += count;
                return;
            }
        entries.push_back({name, count});
    }

    mm_ring_queue<component_with_count> entries; // in order of first appearance
};
