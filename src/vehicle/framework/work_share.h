// Bounds work that grows with the number of pairs, such as sensors and what they can detect. If one tick can't hold it
// all, the owners share the tick evenly, so that one player's vehicles can't keep everybody else's from working.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <map>
#include <vector>

// Per tick and kind of pair. They take about 2 ms.
inline constexpr uint32_t max_pair_tests = 50'000;

// Lets searchers take turns that each search through a long list. All searchers of an owner search in every tick while
// they need no more than the owner's share. Otherwise, each searches once in a number of ticks, at a random place among
// them, and keeps its last result in between.
class c_search_turns
{
public:
    static constexpr uint32_t tests_per_ray = 200; // a ray cast takes as long

    c_search_turns() = default;
    c_search_turns(const c_search_turns&) = delete;

    void begin_tick()
    {
        share = compute_share();
        std::erase_if(owners, [](const auto& owner) { return owner.second.searchers == 0; });
        for (auto& [key, use] : owners)
            use = {.period = static_cast<uint32_t>(std::min<size_t>(1 + use.wanted / (share + 1), UINT32_MAX))};
        current = nullptr;
        spent = 0;
        ++tick;
    }

    // Called once per searcher and tick, with c_scene_vehicle::get_owner_key, the account of the player who holds a
    // radio, or 0 for other characters. Returns whether it may search now, with this many tests.
    bool take(uint64_t owner_key, size_t tests)
    {
        if (!current || owner_key != current_key)
            current = &owners[current_key = owner_key];
        const uint32_t searcher = current->searchers++;
        current->wanted += tests;
        if (!is_turn(searcher, current->period) || current->spent >= 2 * share || spent >= max_tests)
            return false;
        current->spent += tests;
        spent += tests;
        return true;
    }

    // Counts work of the latest searcher that shows only during the search.
    void add_tests(size_t tests)
    {
        current->wanted += tests * current->period;
        current->spent += tests;
        spent += tests;
    }

private:
    struct usage
    {
        uint32_t period = 1; // each searcher gets one of this many ticks
        uint32_t searchers = 0;
        size_t wanted = 0, spent = 0; // tests in this tick, of all searchers and of those that had their turn
    };

    // One owner who suddenly needs more can't use this up.
    static constexpr size_t max_tests = 3 * max_pair_tests;

    // Returns the most tests that each owner can have if those that need less leave the rest to the others.
    size_t compute_share() const
    {
        std::vector<size_t> needs;
        for (const auto& [key, use] : owners)
            needs.push_back(use.wanted);
        std::ranges::sort(needs);
        size_t left = max_pair_tests, sharers = needs.size();
        for (const size_t need : needs)
        {
            if (need > left / sharers)
                return left / sharers;
            left -= need;
            --sharers;
        }
        return max_pair_tests;
    }

    bool is_turn(uint32_t searcher, uint32_t period) const
    {
        constexpr uint64_t large_prime = 0x9E3779B97F4A7C15;
        const uint64_t random = (uint64_t{tick / period} << 32 | searcher) * large_prime >> 32;
        return random % period == tick % period;
    }

    std::map<uint64_t, usage> owners;
    usage* current = nullptr; // of the latest searcher's owner
    uint64_t current_key = 0;
    uint32_t tick = 0;
    size_t share = max_pair_tests; // of each owner who needs as much
    size_t spent = 0;              // in this tick
};
