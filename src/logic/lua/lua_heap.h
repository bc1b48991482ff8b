// Memory of a Lua state. Refuses to let Lua move the keys of a hash table if that would take long.
//
// When a table is full, Lua moves its keys to new nodes, within one instruction, which the time limit can't interrupt.
// It takes quadratic time if the keys collide, and a script can choose such keys: Lua hashes only about 32 characters
// of a string, and numbers without a seed. Before Lua gets new nodes, the heap therefore looks for the table that they
// are for and calculates how many steps the move takes. Other memory is never refused.
//
// A state's first blocks are stored side by side. Most scripts run for a moment in each tick, and would mostly wait for
// memory that has left the processor's cache.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

class c_lua_heap
{
public:
    // Nanoseconds in which an instruction or a library function processes a character. The slowest are string.unpack,
    // and the comparison of a string of zeros with itself.
    static constexpr uint64_t character_cost = 6;

    // Work like realloc and free. `type` is what Lua passes for a new block: an object's type, or 0 for a vector.
    // Null means that there is no memory, or that the block is for a table whose keys collide.
    void* resize(void* block, size_t old_size, size_t new_size, size_t type);
    void free(void* block, size_t size);

    // Called once the state has its libraries, before the script is loaded.
    void end_libraries() { script_begin = first_blocks_size; }
    // Has the processor load the script's first blocks into its cache.
    void load_ahead() const;

    // Returns the nanoseconds that one instruction may take at most, apart from creating a block: to look up a key
    // whose chain holds all keys of the largest table, to process the largest string, or to find a short string among
    // all others.
    uint64_t get_longest_instruction() const;
    // Returns how many bytes a lookup may have to read.
    size_t get_longest_lookup() const { return vectors.get_largest() + long_string_memory; }

private:
    // Live blocks by the binary logarithm of their size.
    struct c_size_counts
    {
        std::array<uint32_t, 64> counts = {};
        uint64_t classes = 0; // a bit for each with blocks

        void add(size_t size, int change);
        size_t get_largest() const; // about; 0 if there are none
    };

    static constexpr size_t max_first_blocks_size = 32 << 10; // bytes; the libraries take 24 KB

    // Work like realloc and free. Memory among the first blocks isn't used again.
    void* resize_memory(void* memory, size_t old_size, size_t new_size);
    void free_memory(void* memory) const;
    bool is_first_block(const void* memory) const;

    bool can_create_nodes(size_t size);
    uint64_t get_longest_move(size_t key_count) const;
    void count_block(size_t type, size_t size, int change);

    std::unique_ptr<std::byte[]> first_blocks;
    size_t first_blocks_size = 0, script_begin = 0;
    std::vector<void*> tables;
    c_size_counts vectors, long_strings;
    size_t long_string_memory = 0;
    size_t short_strings = 0;
    const void* last_vector = nullptr; // the one that was created or resized last
};
