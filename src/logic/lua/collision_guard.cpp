#include "logic/lua/collision_guard.h"

#include <bit>
#include <cstring>
#include <string_view>
#include <utility>

#include "foundation/math/random.h"

static constexpr size_t node_size = 32; // of Lua's hash tables
static constexpr size_t min_watched_nodes = 512;

void c_lua_collision_guard::add_long_string(const char* block, size_t size)
{
    long_strings.emplace(block, size);
    string_memory += size;
    if (strings_until_check > 0)
        --strings_until_check;
}

void c_lua_collision_guard::on_free(const void* block, size_t size)
{
    if (size >= min_long_string_size && long_strings.erase(block) > 0)
        string_memory -= size;

    // Lua frees the old nodes once it has moved all keys, and does nothing else to its memory in between.
    const size_t new_size = std::exchange(growing_table_size, 0);
    if (growing_table && size > 0 && size == new_size / 2)
        has_colliding_numbers |= has_long_chains(static_cast<const char*>(growing_table), new_size / node_size);
}

bool c_lua_collision_guard::can_create_block(size_t size)
{
    growing_table_size = 0;
    if (size < min_watched_nodes * node_size || !std::has_single_bit(size))
        return true;
    if (strings_until_check == 0)
    {
        constexpr uint64_t max_growth_time = 50'000'000; // nanoseconds
        has_colliding_strings = estimate_growth_time() > max_growth_time;
        strings_until_check = 64 + long_strings.size() / 4;
    }
    if (has_colliding_strings || has_colliding_numbers)
        return false;
    growing_table_size = size;
    return true;
}

// Returns whether moving a key into this hash table took many steps on average. Time wouldn't tell: a busy machine
// would fail honest scripts. The samples are random, since a script could put harmless keys at places that it knows.
bool c_lua_collision_guard::has_long_chains(const char* nodes, size_t count)
{
    constexpr size_t samples = 256;             // less than the smallest watched table has
    constexpr size_t max_steps = samples * 700; // without collisions it takes about one step for each sample
    constexpr size_t distance_position = 28;    // where a node says how many nodes further its chain goes on
    const size_t pitch = count / samples;
    auto random_state = static_cast<uint32_t>(mm_rand());
    size_t steps = 0;
    for (size_t sample = 0; sample < samples && steps < max_steps; ++sample)
    {
        const size_t offset = static_cast<uint32_t>(random_lcg_next(random_state)) % pitch;
        for (size_t node = sample * pitch + offset; node < count && steps < max_steps; ++steps)
        {
            int32_t distance;
            std::memcpy(&distance, nodes + node * node_size + distance_position, sizeof(distance));
            if (distance == 0)
                break;
            node += static_cast<size_t>(ptrdiff_t{distance});
        }
    }
    return steps >= max_steps;
}

// Returns the nanoseconds that it would take to move the strings that collide most, if all are keys of one table.
uint64_t c_lua_collision_guard::estimate_growth_time() const
{
    constexpr size_t header_size = 24;
    struct c_chain
    {
        uint64_t strings = 0, nanoseconds = 0; // to compare a key with each string of the chain
    };
    std::unordered_map<uint32_t, c_chain> chains;
    uint64_t longest = 0;
    for (const auto& [block, size] : long_strings)
    {
        const std::string_view text(static_cast<const char*>(block) + header_size, size - header_size - 1);
        const size_t step = (text.size() >> 5) + 1;
        auto hash = static_cast<uint32_t>(text.size());
        for (size_t end = text.size(); end >= step; end -= step)
            hash ^= (hash << 5) + (hash >> 2) + static_cast<uint8_t>(text[end - 1]);
        c_chain& chain = chains[hash];
        ++chain.strings;
        chain.nanoseconds += 30 + size / 8;
        longest = std::max(longest, chain.strings * chain.nanoseconds / 2);
    }
    return longest;
}
