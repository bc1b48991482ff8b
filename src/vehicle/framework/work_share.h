// Bounds work that grows with the number of pairs. If one tick can't test them all, each tick begins at another
// element, so that all get their share.
#pragma once

#include <algorithm>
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

// Lets searchers take turns that each search through a long list, such as sensors and what they can detect. If one tick
// can't hold all searches, each searcher gets a random share of the ticks, and keeps its last result in between.
class c_search_turns
{
public:
    static constexpr uint32_t tests_per_ray = 200; // a ray cast takes as long

    void begin_tick()
    {
        period = static_cast<uint32_t>(std::min<size_t>(1 + wanted / max_pair_tests, UINT32_MAX));
        wanted = spent = searchers = 0;
        ++tick;
    }

    // Called once per searcher and tick. Returns whether it may search now, with this many tests.
    bool take(size_t tests)
    {
        constexpr uint64_t large_prime = 0x9E3779B97F4A7C15;
        const uint64_t random = (uint64_t{tick} << 32 | searchers++) * large_prime >> 40;
        wanted += tests;
        if ((period > 1 && random % period != 0) || spent >= 2 * max_pair_tests)
            return false;
        spent += tests;
        return true;
    }

    // Counts work that shows only during the search.
    void add_tests(size_t tests)
    {
        wanted += tests * period;
        spent += tests;
    }

private:
    uint32_t tick = 0, searchers = 0;
    uint32_t period = 1;          // each searcher gets one of this many ticks, on average
    size_t wanted = 0, spent = 0; // tests in this tick, of all searchers and of those that had their turn
};
