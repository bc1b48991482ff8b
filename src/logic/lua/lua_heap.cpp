#include "logic/lua/lua_heap.h"

#include "foundation/math/values.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <optional>

#include <lua.h>

namespace
{

// Precedes each block.
struct alignas(uint64_t) c_block_header
{
    uint32_t type;
    uint32_t table_index; // in c_lua_heap::tables
};

// The following have the layout of Lua 5.3.
struct c_value
{
    uint64_t value;
    uint32_t type; // 0 for nil
    uint32_t padding;
};

struct c_node
{
    c_value value; // nil if the key was removed
    uint64_t key;
    uint32_t key_type; // 0 if the node was never used
    int32_t next;
};

struct c_table
{
    void* next_object;
    uint8_t type, mark, flags;
    uint8_t node_count_log2;
    uint32_t array_size;
    const c_value* array;
    const c_node* nodes;
    const c_node* last_free; // all nodes from here on are used; null for a table without nodes
    void* metatable;
    void* next_gray;

    size_t get_node_count() const { return size_t(1) << node_count_log2; }
};

struct c_long_string
{
    void* next_object;
    uint8_t type, mark, extra, short_length;
    uint32_t hash;
    uint64_t length; // of a long string
};

constexpr uint32_t boolean_type = 1, float_type = 3, integer_type = 19, short_string_type = 68, long_string_type = 84;
constexpr size_t longest_short_string = 40; // characters
constexpr size_t min_long_string_size = sizeof(c_long_string) + longest_short_string + 2;

// Costs in nanoseconds.
constexpr uint64_t longest_allowed_move = 80'000'000;
constexpr uint64_t step_cost = 2; // to go on to the next key of a chain
constexpr uint64_t bytes_compared_per_nanosecond = 12;

// Where the integer keys of a table go when it is rebuilt.
struct c_array_part
{
    size_t size = 0;
    size_t key_count = 0;
};

using c_integer_counts = std::array<size_t, 33>; // keys above 2^(i - 1) and up to 2^i

} // namespace

static_assert(sizeof(c_node) == 32 && sizeof(c_table) == 56 && sizeof(c_long_string) == 24);

// ---- Keys ----

// Returns the exponent of the smallest power of two that isn't below the key, or nothing for one that no array holds.
static std::optional<uint32_t> get_array_class(uint64_t key)
{
    if (key - 1 >= uint64_t(1) << 31)
        return {};
    return static_cast<uint32_t>(std::bit_width(key - 1));
}

// Returns the node where the chain of this key begins, in a table with this many nodes.
static size_t get_main_position(uint64_t key, uint32_t type, size_t node_count)
{
    const size_t odd_count = (node_count - 1) | 1;
    switch (type)
    {
    case integer_type:
    case boolean_type:
        return key & (node_count - 1);
    case short_string_type:
    case long_string_type:
        return reinterpret_cast<const c_long_string*>(key)->hash & (node_count - 1);
    case float_type:
    {
        int exponent = 0;
        const double mantissa = std::frexp(std::bit_cast<double>(key), &exponent) * 0x1p31;
        if (!std::isfinite(mantissa))
            return 0;
        const uint32_t hash = static_cast<uint32_t>(exponent) + static_cast<uint32_t>(static_cast<int64_t>(mantissa));
        return (hash <= INT32_MAX ? hash : ~hash) % odd_count;
    }
    default: // pointers
        return static_cast<uint32_t>(key) % odd_count;
    }
}

// ---- Moving keys ----

// Returns the array part that Lua chooses: the largest one of which more than half would be used.
static c_array_part choose_array_part(const c_integer_counts& counts)
{
    c_array_part best;
    size_t keys = 0;
    for (uint32_t i = 0; i < counts.size() - 1; ++i)
    {
        keys += counts[i];
        if (counts[i] > 0 && keys > (size_t(1) << i) / 2)
            best = {size_t(1) << i, keys};
    }
    return best;
}

// Returns whether Lua needs long to move the keys of this table to new nodes. A new key costs as many steps as the
// chain has that occupies its main position: Lua walks the rest of that chain in search of the key, and if the key
// there belongs to another position, also the beginning, to move that key to a free node.
static bool is_move_long(const c_table& table, size_t array_size, size_t new_count)
{
    struct c_place
    {
        uint32_t chain = UINT32_MAX; // main position of the key in this node
        uint32_t chain_cost = 0;     // to walk the chain that begins here
    };
    std::vector<c_place> places(new_count);
    size_t last_free = new_count;
    uint64_t cost = 0;
    // Returns false once all nodes are used, so the new nodes aren't for this table.
    const auto add_key = [&](uint64_t key, uint32_t type)
    {
        const size_t position = get_main_position(key, type, new_count);
        const uint64_t length = type == long_string_type ? reinterpret_cast<const c_long_string*>(key)->length : 0;
        const auto key_cost = static_cast<uint32_t>(step_cost + length / bytes_compared_per_nanosecond);
        c_place& place = places[position];
        const uint32_t occupant = place.chain;
        if (occupant != UINT32_MAX)
        {
            cost += places[occupant].chain_cost;
            do
                if (last_free-- == 0)
                    return false;
            while (places[last_free].chain != UINT32_MAX);
            places[last_free].chain = occupant;
        }
        place.chain = static_cast<uint32_t>(position);
        place.chain_cost += key_cost;
        return cost <= longest_allowed_move;
    };
    for (size_t i = array_size; i < table.array_size; ++i)
        if (table.array[i].type != 0 && !add_key(i + 1, integer_type))
            return cost > longest_allowed_move;
    for (size_t i = table.get_node_count(); i-- > 0;)
    {
        const c_node& node = table.nodes[i];
        const bool is_in_array = node.key_type == integer_type && node.key - 1 < array_size;
        if (node.value.type != 0 && !is_in_array && !add_key(node.key, node.key_type))
            return cost > longest_allowed_move;
    }
    return false;
}

// Returns whether these new nodes are for this full table, and its keys collide in them.
static bool is_rebuild_long(const c_table& table, size_t new_count)
{
    c_integer_counts counts = {};
    size_t key_count = 1; // the one that doesn't fit in
    for (size_t i = 0; i < table.array_size; ++i)
        if (table.array[i].type != 0)
        {
            ++counts[*get_array_class(i + 1)];
            ++key_count;
        }
    for (size_t i = 0; i < table.get_node_count(); ++i)
    {
        const c_node& node = table.nodes[i];
        if (node.value.type == 0)
            continue;
        ++key_count;
        if (const auto integer_class = get_array_class(node.key); node.key_type == integer_type && integer_class)
            ++counts[*integer_class];
    }
    // The new key isn't known. The last class stands for one that isn't for an array.
    std::optional<size_t> checked_array_size;
    for (size_t& count_with_new_key : counts)
    {
        ++count_with_new_key;
        const c_array_part array = choose_array_part(counts);
        --count_with_new_key;
        if (array.size == checked_array_size || std::bit_ceil(key_count - array.key_count) != new_count)
            continue;
        if (is_move_long(table, array.size, new_count))
            return true;
        checked_array_size = array.size;
    }
    return false;
}

// Returns the time that moving this many keys takes if all of them collide, and the longest strings are among them.
uint64_t c_lua_heap::get_longest_move(size_t key_count) const
{
    uint64_t bytes = 0;
    size_t strings = key_count;
    for (size_t i = long_strings.counts.size(); i-- > 0 && strings > 0;)
    {
        const size_t count = min<size_t>(strings, long_strings.counts[i]);
        bytes += 2 * (count << i);
        strings -= count;
    }
    return key_count * (key_count * step_cost + bytes / bytes_compared_per_nanosecond) / 2;
}

bool c_lua_heap::can_create_nodes(size_t size)
{
    const size_t count = size / sizeof(c_node);
    if (size % sizeof(c_node) != 0 || !std::has_single_bit(count) || get_longest_move(count) <= longest_allowed_move)
        return true;
    for (const void* const block : tables)
    {
        const c_table& table = *static_cast<const c_table*>(block);
        if (!table.last_free)
            continue;
        // A constructor that ends with several values gets a larger array, and then new nodes of the same number.
        const bool is_constructed = table.array && table.array == last_vector && table.get_node_count() == count;
        if ((table.last_free == table.nodes && is_rebuild_long(table, count)) ||
            (is_constructed && is_move_long(table, table.array_size, count)))
            return false; // Lua then collects garbage and tries once more
    }
    return true;
}

// ---- Memory ----

bool c_lua_heap::is_first_block(const void* memory) const
{
    const std::less<const void*> is_below;
    return first_blocks && !is_below(memory, first_blocks.get()) &&
           is_below(memory, first_blocks.get() + max_first_blocks_size);
}

void* c_lua_heap::resize_memory(void* memory, size_t old_size, size_t new_size)
{
    if (memory && !is_first_block(memory))
        return std::realloc(memory, new_size);
    if (memory && new_size <= old_size)
        return memory;
    if (!first_blocks)
        first_blocks = std::make_unique_for_overwrite<std::byte[]>(max_first_blocks_size);
    void* result = first_blocks.get() + first_blocks_size;
    const size_t aligned_size =
        (new_size + alignof(c_block_header) - 1) / alignof(c_block_header) * alignof(c_block_header);
    if (aligned_size <= max_first_blocks_size - first_blocks_size)
        first_blocks_size += aligned_size;
    else
        result = std::malloc(new_size);
    if (memory && result)
        std::memcpy(result, memory, old_size);
    return result;
}

void c_lua_heap::free_memory(void* memory) const
{
    if (!is_first_block(memory))
        std::free(memory);
}

void c_lua_heap::load_ahead() const
{
    constexpr size_t cache_line = 64; // bytes
    for (size_t i = script_begin; i < first_blocks_size; i += cache_line)
        __builtin_prefetch(first_blocks.get() + i);
}

// ---- Blocks ----

void c_lua_heap::c_size_counts::add(size_t size, int change)
{
    const int size_class = std::bit_width(size) - 1;
    uint32_t& count = counts[static_cast<size_t>(size_class)];
    count += static_cast<uint32_t>(change);
    const uint64_t bit = uint64_t(1) << size_class;
    classes = count > 0 ? classes | bit : classes & ~bit;
}

size_t c_lua_heap::c_size_counts::get_largest() const
{
    return size_t(3) << std::bit_width(classes) >> 2; // the middle of the class
}

void c_lua_heap::count_block(size_t type, size_t size, int change)
{
    if (type == 0)
        vectors.add(size, change);
    else if (type == LUA_TSTRING && size < min_long_string_size)
        short_strings += static_cast<size_t>(change);
    else if (type == LUA_TSTRING)
    {
        long_strings.add(size, change);
        long_string_memory += change > 0 ? size : -size;
    }
}

void* c_lua_heap::resize(void* block, size_t old_size, size_t new_size, size_t type)
{
    if (!block && type == 0 && !can_create_nodes(new_size))
        return nullptr;
    c_block_header* header = block ? static_cast<c_block_header*>(block) - 1 : nullptr;
    header = static_cast<c_block_header*>(
        resize_memory(header, sizeof(c_block_header) + old_size, sizeof(c_block_header) + new_size));
    if (!header)
        return nullptr;
    void* const result = header + 1;
    if (!block)
    {
        *header = {static_cast<uint32_t>(type), static_cast<uint32_t>(tables.size())};
        if (type == LUA_TTABLE)
            tables.push_back(result);
    }
    else
        count_block(header->type, old_size, -1);
    count_block(header->type, new_size, 1);
    if (header->type == 0)
        last_vector = result;
    return result;
}

void c_lua_heap::free(void* block, size_t size)
{
    if (!block)
        return;
    c_block_header* const header = static_cast<c_block_header*>(block) - 1;
    count_block(header->type, size, -1);
    if (header->type == LUA_TTABLE)
    {
        void* const last = tables.back();
        tables[header->table_index] = last;
        (static_cast<c_block_header*>(last) - 1)->table_index = header->table_index;
        tables.pop_back();
    }
    free_memory(header);
}

uint64_t c_lua_heap::get_longest_instruction() const
{
    constexpr uint64_t bytes_walked_per_nanosecond = 16, short_string_cost = 4;
    return std::max({get_longest_lookup() / bytes_walked_per_nanosecond, short_strings * short_string_cost,
                     long_strings.get_largest() * character_cost});
}
