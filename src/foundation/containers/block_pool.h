// A pool of small records that are all freed together. Records never move.
#pragma once

#include <cstdint>
#include <memory>

#include "foundation/containers/ring_queue.h"

template <class T> class mm_block_pool
{
public:
    // Members without a default value are left unset.
    T* allocate()
    {
        static_assert(std::is_trivially_destructible_v<T>);
        const uint32_t slot = slots_used % slots_per_block;
        if (slot == 0)
            blocks.emplace_back(new block);
        ++slots_used;
        return ::new (static_cast<void*>(blocks.back()->slots[slot])) T;
    }

    void clear()
    {
        blocks.clear();
        slots_used = 0;
    }

    uint32_t block_count() const { return blocks.size(); }
    uint32_t live_count() const { return slots_used; }

private:
    static constexpr uint32_t slots_per_block = 32;

    struct block
    {
        alignas(T) unsigned char slots[slots_per_block][sizeof(T)];
    };

    mm_ring_queue<std::unique_ptr<block>> blocks;
    uint32_t slots_used = 0;
};
