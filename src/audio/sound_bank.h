// The sound files that the wire and the components address by number, and one entry for each name of a sound in use.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/string.h"

class c_sound_bank
{
public:
    static constexpr uint32_t slot_count = 499;

    // The list's own form of a name, which is added when it's new. Case and separators count. One thread at a time.
    mm_string intern_sound_name(const mm_string& name);

    // The file of a slot, below the game's data. Empty for a number that no slot has: numbers come from the wire.
    const mm_string& get_slot(uint32_t index) const;

    mm_string slots[slot_count];
    mm_ring_queue<mm_string> names; // in the order in which they came; it only grows
};

// Gives each slot its file. Again and again is fine.
void fill_sound_bank(c_sound_bank& bank);
