// Bounds work that grows with the number of pairs. If one tick can't test them all, each tick begins at another
// element, so that all get their share.
#pragma once

#include <cstddef>
#include <cstdint>

// Per tick and kind of pair. They take about 2 ms.
inline constexpr uint32_t max_pair_tests = 50'000;

// Returns the index of the element at which a tick begins.
inline size_t get_first_tested(size_t count, uint32_t tick)
{
    constexpr size_t large_prime = 2654435761;
    return count * count <= max_pair_tests ? 0 : tick * large_prime % count;
}
