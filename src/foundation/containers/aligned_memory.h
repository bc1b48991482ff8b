// Heap allocation and element relocation for the engine's containers.
#pragma once

#include <cstddef>
#include <cstring>
#include <new>
#include <type_traits>
#include <utility>

// Blocks are 16-byte aligned, and a size of 0 returns null. Running out of memory logs a message and aborts.
void* mm_aligned_alloc(size_t size);
void* mm_aligned_realloc(void* block, size_t size);
void mm_aligned_free(void* block);

// Whether an element may be moved to another place by copying its bytes, without running its move constructor and
// destructor. Types that own their memory through plain pointers and never point into themselves are marked so.
template <class T> inline constexpr bool mm_is_relocatable = std::is_trivially_copyable_v<T>;

// Moves the element at `from` into the uninitialized slot `to`, and leaves `from` uninitialized.
template <class T> void mm_relocate(T* to, T* from)
{
    if constexpr (mm_is_relocatable<T>)
    {
        std::memcpy(static_cast<void*>(to), static_cast<const void*>(from), sizeof(T));
    }
    else
    {
        ::new (static_cast<void*>(to)) T(std::move(*from));
        from->~T();
    }
}
