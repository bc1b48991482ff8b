#include "logic/lua/collision_guard.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstring>
#include <functional>
#include <string_view>
#include <utility>

#include "foundation/math/random.h"

namespace
{

// Node of Lua's hash tables. Two elements of an array take the same space.
struct c_node
{
    uint64_t value;
    uint32_t value_type; // 0 if the key was removed
    uint32_t padding;
    uint64_t key;
    uint32_t key_type; // 0 if the node was never used
    int32_t distance;  // how many nodes further its chain goes on, or 0 at the end
};

} // namespace

static constexpr size_t node_size = sizeof(c_node);
static_assert(node_size == 32);
static constexpr uint32_t float_type = 3, integer_type = 19; // of numbers in a node
static constexpr size_t min_watched_nodes = 512;
static constexpr size_t min_large_table_size = 8192 * node_size; // moving fewer keys is fast even if all collide

static c_node read_node(const char* nodes, size_t index)
{
    c_node node;
    std::memcpy(&node, nodes + index * node_size, node_size);
    return node;
}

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
    forget_table(block, size);

    // Lua frees the old nodes once it has moved all keys, and does nothing else to its memory in between.
    const size_t new_size = std::exchange(growing_table_size, 0);
    if (growing_table && size > 0 && size == new_size / 2)
        has_colliding_numbers |= has_long_chains(static_cast<const char*>(growing_table), new_size / node_size, false);
}

void c_lua_collision_guard::forget_table(const void* block, size_t size)
{
    if (size >= min_large_table_size)
        large_tables.erase(block);
}

void c_lua_collision_guard::set_created_block(const void* block)
{
    growing_table = block;
    if (block && growing_table_size >= min_large_table_size)
        large_tables.emplace(block, growing_table_size);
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
    // Lua may be about to move the keys of any full table, also to one of the same size.
    if (size >= min_large_table_size)
        for (const auto& [block, table_size] : large_tables)
        {
            const char* const nodes = static_cast<const char*>(block);
            has_colliding_numbers |= has_long_chains(nodes, table_size / node_size, true) ||
                                     will_collide(nodes, table_size / node_size, size / node_size);
        }
    if (has_colliding_strings || has_colliding_numbers)
        return false;
    growing_table_size = size;
    return true;
}

// Returns how many steps it may take on average to move a key of a full table. Without collisions it takes about one,
// and a few hundred if all keys are multiples of a power of two.
static size_t get_max_average_steps(size_t count)
{
    constexpr size_t max_steps = 40'000'000; // to move all keys, about a tenth of a second
    return std::max<size_t>(max_steps / count, 128);
}

// Returns whether moving the keys of this hash table takes many steps on average. Time wouldn't tell: a busy machine
// would fail honest scripts. The samples are random, since a script could put harmless keys at places that it knows.
// Returns false for an array, and with `must_be_full` for a table with unused nodes, which Lua doesn't rebuild.
bool c_lua_collision_guard::has_long_chains(const char* nodes, size_t count, bool must_be_full)
{
    constexpr size_t samples = 256; // less than the smallest watched table has
    const size_t max_steps = samples * (must_be_full ? get_max_average_steps(count) : 700);
    const size_t pitch = count / samples;
    auto random_state = static_cast<uint32_t>(mm_rand());
    size_t steps = 0;
    for (size_t sample = 0; sample < samples && steps < max_steps; ++sample)
    {
        size_t index = sample * pitch + static_cast<uint32_t>(random_lcg_next(random_state)) % pitch;
        const c_node first = read_node(nodes, index);
        if (must_be_full && first.key_type == 0)
            return false;
        if (first.value_type == 0)
            continue; // Lua moves only keys with a value
        for (c_node node = first; node.distance != 0 && steps < max_steps; ++steps)
        {
            index += static_cast<size_t>(ptrdiff_t{node.distance});
            if (index >= count)
                return false;
            node = read_node(nodes, index);
            // In an array, the distance is padding that was copied with a value. It can form long chains only if few
            // values repeat, while the keys of a table are distinct.
            if (node.key == first.key && node.key_type == first.key_type)
                return false;
        }
    }
    return steps >= max_steps;
}

static bool is_number(const c_node& node)
{
    return node.key_type == float_type || node.key_type == integer_type;
}

// Returns where the chain of a number begins in a table of this size.
static size_t get_number_position(const c_node& node, size_t count)
{
    if (node.key_type == integer_type)
        return node.key & (count - 1);
    int exponent = 0;
    const double mantissa = std::frexp(std::bit_cast<double>(node.key), &exponent) * 0x1p31;
    if (!std::isfinite(mantissa))
        return 0;
    const uint32_t hash = static_cast<uint32_t>(exponent) + static_cast<uint32_t>(static_cast<int64_t>(mantissa));
    return (hash <= INT32_MAX ? hash : ~hash) % ((count - 1) | 1);
}

// Returns whether a lookup of this node's number finds the node, as it does in a table, but hardly in an array.
static bool is_number_in_chain(const char* nodes, size_t count, size_t index)
{
    size_t position = get_number_position(read_node(nodes, index), count);
    for (size_t steps = 0; position != index; ++steps)
    {
        const int32_t distance = read_node(nodes, position).distance;
        position += static_cast<size_t>(ptrdiff_t{distance});
        if (distance == 0 || position >= count || steps == count)
            return false;
    }
    return true;
}

// Returns whether the numbers in this full table would collide in one of another size. In the present one they may not.
bool c_lua_collision_guard::will_collide(const char* nodes, size_t count, size_t new_count)
{
    constexpr size_t max_samples = 1024;
    constexpr uint64_t max_array_size = 1 << 24; // elements that fit into the memory of a script
    const size_t samples = std::clamp<size_t>(count / 256, 256, max_samples);
    const size_t pitch = count / samples;
    auto random_state = static_cast<uint32_t>(mm_rand());
    std::array<size_t, max_samples> positions;
    size_t numbers = 0;
    size_t certain = 0; // keys that Lua can't move to the array of the table instead
    for (size_t sample = 0; sample < samples; ++sample)
    {
        const size_t index = sample * pitch + static_cast<uint32_t>(random_lcg_next(random_state)) % pitch;
        const c_node node = read_node(nodes, index);
        if (node.key_type == 0)
            return false;
        if (node.value_type == 0)
            continue;
        certain += node.key_type != integer_type || node.key - 1 >= max_array_size;
        if (!is_number(node))
            continue;
        if (!is_number_in_chain(nodes, count, index))
            return false;
        positions[numbers++] = get_number_position(node, new_count);
    }
    // The new table is for another one if it is too small, with a tolerance for the samples.
    const size_t max_moved = samples * new_count / count;
    if (certain > max_moved + max_moved / 4 + 16)
        return false;

    // Counts the pairs of samples that collide, in the longest chains that fit into the new table.
    std::sort(positions.begin(), positions.begin() + numbers);
    std::array<size_t, max_samples> chains;
    size_t chain_count = 0;
    for (size_t i = 0; i < numbers; ++i)
        if (i > 0 && positions[i] == positions[i - 1])
            ++chains[chain_count - 1];
        else
            chains[chain_count++] = 1;
    std::sort(chains.begin(), chains.begin() + chain_count, std::greater());
    size_t pairs = 0, moved = 0;
    for (size_t i = 0; i < chain_count && moved < max_moved; ++i)
    {
        const size_t length = std::min(chains[i], max_moved - moved);
        pairs += length * (length - 1) / 2;
        moved += length;
    }
    return pairs * pitch * pitch > count * get_max_average_steps(count);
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
