// The numbered sound slots used by components and the network protocol, and the interned sound names.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/string.h"

class c_sound_bank
{
public:
    static constexpr uint32_t slot_count = 499;

    // Returns the interned copy of a name, adding it if it is new. The comparison is exact. Not thread-safe.
    mm_string intern_sound_name(const mm_string& name);

    // Returns a slot's file relative to rom/, or an empty string for an invalid index (indices come from the network).
    const mm_string& get_slot(uint32_t index) const;

    mm_string slots[slot_count];
    mm_ring_queue<mm_string> names; // In insertion order; never shrinks.
};

// Assigns each slot its file. May be called repeatedly.
void fill_sound_bank(c_sound_bank& bank);
