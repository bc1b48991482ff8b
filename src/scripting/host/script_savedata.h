// What a script keeps in its table "g_savedata", as the tree that goes into its file.
//
// Not everything comes back as it was: integers up to 2^53 come back as floats, strings end at their first zero byte,
// number keys become integers, and values other than numbers, strings, booleans and tables become 0.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/string.h"

#include <vector>

class mm_archive;
struct lua_State;

enum class e_script_savedata_type : int32_t
{
    number = 0,
    string = 2, // of a key: whatever is no number
    boolean = 3
};

struct c_script_savedata_value
{
    void serialize(mm_archive& archive);

    e_script_savedata_type key_type = e_script_savedata_type::string;
    e_script_savedata_type type = e_script_savedata_type::number;
    mm_string name;
    mm_string value;
};

struct c_script_savedata_table
{
    void serialize(mm_archive& archive);

    std::vector<c_script_savedata_table> tables;
    std::vector<c_script_savedata_value> values;
    e_script_savedata_type key_type = e_script_savedata_type::string;
    mm_string name;
};

inline constexpr uint32_t max_savedata_depth = 256;   // a table costs two levels of XML, of which 1024 are read
inline constexpr size_t max_savedata_size = 64 << 20; // about the bytes of the file

enum class e_savedata_result
{
    whole,
    tables_emptied, // those that hold themselves or lie too deep; where it would be too large, all but the first use
    too_large       // the tree is of no use
};

// Both only within a protected call.
e_savedata_result savedata_from_lua(lua_State* lua, c_script_savedata_table& root); // the table on top of the stack
void savedata_to_lua(lua_State* lua, const c_script_savedata_table& table);         // pushes it
