// Keeps a script from growing hash tables whose keys collide.
//
// Lua hashes only about 32 characters of a string with more than 40, and numbers without a seed, so a script can make
// all keys of a table collide. Each lookup then walks the whole chain, and moving the keys to a new table, when the old
// one is full, takes quadratic time within one instruction, which the time limit can't interrupt.
#pragma once

#include <cstddef>
#include <cstdint>
#include <unordered_map>

class c_lua_collision_guard
{
public:
    static constexpr size_t min_long_string_size = 66; // bytes of the block: a header, 41 characters and a zero

    void add_long_string(const char* block, size_t size);
    void on_free(const void* block, size_t size);

    // Call it before every allocation, with 0 for a string or a resized block. Returns false if the block may be for a
    // table that grows, and the keys collide.
    bool can_create_block(size_t size);
    // Call it after every allocation, with null if it failed.
    void set_created_block(const void* block);
    // Call it before a block is resized, which Lua does only with arrays.
    void forget_table(const void* block, size_t size);

    // A lookup compares the key with at most this many bytes.
    size_t get_string_memory() const { return string_memory; }

private:
    uint64_t estimate_growth_time() const;
    static bool has_long_chains(const char* nodes, size_t count, bool must_be_full);
    static bool will_collide(const char* nodes, size_t count, size_t new_count);

    std::unordered_map<const void*, size_t> long_strings; // sizes by block
    size_t string_memory = 0;
    size_t strings_until_check = 0;
    bool has_colliding_strings = false;
    bool has_colliding_numbers = false;
    size_t growing_table_size = 0; // bytes of the new nodes, while Lua moves the keys
    const void* growing_table = nullptr;
    std::unordered_map<const void*, size_t> large_tables; // sizes by block; some may be arrays
};
